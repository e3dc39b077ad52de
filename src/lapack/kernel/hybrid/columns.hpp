// LU and QR, whose cards hold the columns themselves, by the scheduler and in lockstep. Their Steps are:
//
//   bool factor(Span panel, Worker)                           false when the host wants no more
//   void update(Span panel, Span columns, Worker)
//   idx extra(), double reserved()                            as in run.hpp
//   bool send(Card, Span panel, CardMat slot, Handle extra)
//   bool start(Card, Span panel, CardMat slot, idx n, CardMat columns, Handle extra)
#pragma once

#include "lapack/kernel/hybrid/run.hpp"
#include "offload/frame.hpp"
#include "serv/helpers.hpp"

namespace lapack::hybrid {

// The Routine of some Steps.
template <class Steps>
struct ByColumns {
  const ao_dag_context& dag;
  Steps& steps;
  DMat a;

  double reserved() const { return steps.reserved(); }
  idx extra() const { return steps.extra(); }
  bool first_panel() { return steps.factor(dag.span(0), {}); }

  // A column is factored as soon as it has its last update.
  bool work(ao_task& task, Worker worker) {
    steps.update(dag.span(task.stage), dag.span(task.column), worker);
    return ++task.stage < task.column || steps.factor(dag.span(task.column), worker);
  }

  bool load(const Site& site, const ao_card_record& c) const {
    idx slot = 0;
    for (idx b = c.bundle_cursor - 1; b < c.bundles_sent; ++b)
      for (idx column = c.bundles[b].from; column < c.bundles[b].end(); ++column)
        if (!send_rows(site.card, {0, dag.m}, dag.span(column), a, in(site.columns, slot++))) return false;
    return true;
  }
  bool send_factor(const Site& site, idx factor, idx slot) const {
    return steps.send(site.card, dag.span(factor), in(site.slots, slot), site.extra);
  }
  bool apply(const Site& site, const ao_card_record& c, idx slot) const {
    return steps.start(site.card, dag.span(c.applied), in(site.slots, slot), dag.nb * c.resident_columns,
                       in(site.columns, c.copyback_slot), site.extra);
  }
  bool fetch(Card card, idx column, CardMat place) const {
    return on_the_device([&] { return card.fetch(dag.m, dag.nb, place, 0, a.from(1, column * dag.nb + 1)); });
  }

  CardMat in(Handle area, idx slot) const { return column_slot(area, a.ld, dag.nb, slot); }
};

// Of a square matrix; returns the status.
template <class Steps>
idx factor_by_columns(Steps& steps, idx n, DMat a, const Tuning& tuning, idx parts) {
  ao_dag_context dag(n, n, a.ld, tuning, false);
  ByColumns<Steps> routine{dag, steps, a};
  HybridRun run(dag, routine);
  if (const idx refused = run.prepare()) return refused == Unsuitable ? NotShared : refused;
  return run.factor(parts) ? 0 : stopped;
}

// With one card, which holds the last columns. For each panel: factor it, update on both, wait, and take back
// a column so that the host's share stays. For m >= n > nb; returns the status.
template <class Steps>
class Lockstep {
 public:
  Lockstep(Steps& steps, Card card, idx m, idx n, DMat a, idx nb, idx parts)
      : steps_(steps), card_(card), m_(m), n_(n), nb_(nb), tiles_((n - 1) / nb + 1), parts_(parts), a_(a) {}

  // The two numbers tell what each reaches of its peak rate.
  idx factor(double host_efficiency, double card_efficiency) {
    if (!load(host_efficiency, card_efficiency)) return Unsuitable;
    for (idx p = 0; p < tiles_; ++p) {
      if (!steps_.factor(tile(p), {})) return stopped;
      const bool started = on_host_ < tiles_ && start(p);
      update_on_the_host(p, p, {p + 1, on_host_ - p - 1});
      if (on_host_ == tiles_ || (started && card_.wait() && take_back(p))) continue;
      update_on_the_host(0, p, {on_host_, tiles_ - on_host_});
      on_host_ = tiles_;
    }
    return 0;
  }

 private:
  Span tile(idx t) const { return {t * nb_, min(nb_, n_ - t * nb_)}; }
  CardMat place(idx t) const { return column_slot(buffer_.handle(), a_.ld, nb_, 1 + t - first_on_card_); }

  bool load(double host_efficiency, double card_efficiency) {
    const std::optional<double> bytes = card_.usable_bytes();
    if (!bytes) return false;
    const double host = host_efficiency * offload::peak_rate(0, 0, int(parts_));
    const double card = card_efficiency * offload::peak_rate(card_.device, 0, 236);
    const double host_share = host > 0 && card >= 0 ? host / (host + card) : 0;
    const idx wanted = tiles_ + 1 - max(parts_, idx(host_share * double(tiles_)));
    const idx fitting =
        idx((*bytes / sizeof(double) - double(steps_.extra())) / (double(nb_) * double(a_.ld))) - 1;
    const idx count = max(0, min(min(max(1, wanted), fitting), tiles_ - 1));
    first_on_card_ = on_host_ = tiles_ - count;
    if (count == 0) return true;
    if (!buffer_.take(card_, a_.ld, nb_ * (count + 1)) || !extra_.take(card_, steps_.extra(), 1))
      return false;
    for (idx t = on_host_; t < tiles_; ++t)
      if (!send_rows(card_, {0, m_}, tile(t), a_, place(t))) return false;
    return true;
  }

  bool start(idx p) {
    return steps_.send(card_, tile(p), buffer_, extra_.handle()) &&
           steps_.start(card_, tile(p), buffer_, n_ - on_host_ * nb_, place(on_host_), extra_.handle());
  }

  void update_on_the_host(idx first_panel, idx last_panel, Span tiles) {
    const double panels = last_panel - first_panel + 1;
    const double work = panels * double(tiles.n) * double(m_) * double(nb_) * double(nb_);
    parallel(min(parts_, tiles.n), work, [&](Team team) {
      const Span own = deal(tiles.n, team);
      for (idx t = tiles.from + own.from; t < tiles.from + own.end(); ++t)
        for (idx p = first_panel; p <= last_panel; ++p) steps_.update(tile(p), tile(t), {team.rank, true});
    });
  }

  // The card's last few all at once. While the host has more columns than parts, one for every other panel.
  bool take_back(idx p) {
    const idx left = tiles_ - on_host_;
    const bool host_has_enough = on_host_ - p > parts_ && (tiles_ - p) % 2 == 1;
    const idx end = on_host_ + (left < parts_ / 2 ? left : host_has_enough ? 0 : 1);
    for (; on_host_ < end; ++on_host_)
      if (!card_.fetch(m_, tile(on_host_).n, place(on_host_), 0, a_.from(1, on_host_ * nb_ + 1)))
        return false;
    return true;
  }

  Steps& steps_;
  const Card card_;
  const idx m_, n_, nb_, tiles_, parts_;
  const DMat a_;
  idx first_on_card_ = 0, on_host_ = 0;  // tile columns: how many the host had at first, and has now
  offload::CardBuffer buffer_, extra_;   // the first begins with the slot of the panel
};

}  // namespace lapack::hybrid
