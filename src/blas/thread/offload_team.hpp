// What the offloaded level-3 routines share: the cut of a call among a team, and a card's pipeline.
#pragma once

#include "base/team.hpp"
#include "blas/thread/offload.hpp"
#include "offload/card.hpp"
#include "offload/frame.hpp"

namespace blas {

using offload::Card, offload::CardBuffer, offload::CardMat, offload::block_ld;

// Independent lines 0 .. n-1, divided by shares. The cards come first, with whole granules, and each has a
// part of the team that drives it. The other parts compute the rest:
//
//     | card 1 | card 3 |     rest      |
//       part 0   part 1   parts 2, 3, 4
class Division {
 public:
  struct Slab {
    Card card;
    Span lines;
  };

  Division() = default;
  // No more cards have a share than the team has parts.
  Division(const offload::Shares& shares, idx n, idx granule) : rest_{0, n} {
    for (int device = 1; device < offload::table_size; ++device) {
      if (!(shares[device] > 0)) continue;
      const idx lines = min(round_up(idx(min(shares[device], 1) * n), granule), rest_.n);
      slabs_[cards_++] = {{device}, {rest_.from, lines}};
      rest_ = {rest_.from + lines, rest_.n - lines};
    }
  }

  const Slab* begin() const { return slabs_; }
  const Slab* end() const { return slabs_ + cards_; }
  Span rest() const { return rest_; }
  Slab own_slab(Team team) const { return team.rank < cards_ ? slabs_[team.rank] : Slab{}; }

  // What a part does of the host's work. When all of them drive cards, all do some of it afterwards.
  Span own_part(Span all, Team team) const {
    const idx drivers = cards_ < team.size ? cards_ : 0, others = team.size - drivers;
    if (team.rank < drivers) return {};
    const idx step = round_up((all.n + others - 1) / others, 4);
    const idx from = min((team.rank - drivers) * step, all.n);
    return {all.from + from, min(step, all.n - from)};
  }

 private:
  Slab slabs_[offload::most_cards]{};
  idx cards_ = 0;
  Span rest_{};
};

// Takes `count` tiles through a card that has two slots for them. While it computes tile t, the result of
// t - 1 is fetched and the operands of t + 1 are sent. Stops at the first failure, and returns how many
// results have arrived.
template <class Send, class Start, class Fetch>
idx pipeline(Card card, idx count, Send send, Start start, Fetch fetch) {
  if (!send(0) || !start(0)) return 0;
  for (idx t = 0; t < count; ++t) {
    const bool last = t + 1 == count;
    if (!((last || send(t + 1)) && card.wait() && (last || start(t + 1)) && fetch(t))) return t;
  }
  return count;
}

// What a card has left of its product, in the order in which it must be computed.
class LeftProducts {
 public:
  void add(const GemmCall& g) {
    if (g.m > 0 && g.n > 0) products_[count_++] = g;
  }
  const GemmCall* begin() const { return products_; }
  const GemmCall* end() const { return products_ + count_; }

 private:
  GemmCall products_[4];
  idx count_ = 0;
};

// All of g on the card as far as that goes well. The driving thread would take long for the rest, so that is
// for the whole team.
void product_on_card(Card card, const GemmCall& g, const OffloadPlan& plan, LeftProducts& left);

}  // namespace blas
