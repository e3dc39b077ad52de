// The diagonal blocks of a real Schur form. A block of order 1 is a real eigenvalue, one of order 2 a pair of
// complex ones. An entry below the diagonal that is not zero makes a pair, and so does a NaN.
#pragma once

#include <cmath>
#include <cstdlib>

#include "lapack/base/check.hpp"
#include "lapack/base/machine.hpp"

namespace lapack::schur {

// The rows, or the columns, from the first to the last.
struct Block {
  idx first, last;

  idx order() const { return last - first + 1; }
  bool pair() const { return last > first; }
  bool empty() const { return last < first; }
};

inline Block block_from(CMat t, idx k, idx last) { return {k, k + (k < last && t(k + 1, k) != 0)}; }
inline Block block_up_to(CMat t, idx k, idx first = 1) { return {k - (k > first && t(k, k - 1) != 0), k}; }

// Of the eigenvalues of the pair at row k, in its standard form.
inline double imaginary_part(CMat t, idx k) {
  return std::sqrt(std::abs(t(k, k + 1))) * std::sqrt(std::abs(t(k + 1, k)));
}

enum Direction : bool { Upwards, Downwards };

// for (Block block : Blocks(t, {1, n}, Downwards)). The body may change the rows that have been met.
class Blocks {
 public:
  Blocks(CMat t, Block rows, Direction direction = Downwards) : t_(t), rest_(rows), direction_(direction) {
    look();
  }

  Blocks begin() const { return *this; }
  std::nullptr_t end() const { return nullptr; }
  bool operator!=(std::nullptr_t) const { return !rest_.empty(); }
  Block operator*() const { return block_; }
  void operator++() {
    if (direction_ == Downwards) rest_.first = block_.last + 1;
    else rest_.last = block_.first - 1;
    look();
  }

 private:
  void look() {
    block_ = direction_ == Downwards ? block_from(t_, rest_.first, rest_.last)
                                     : block_up_to(t_, rest_.last, rest_.first);
  }

  CMat t_;
  Block rest_, block_;
  Direction direction_;
};

// The caller's choice of eigenvalues. Either half selects a pair.
struct Selection {
  Array<const idx> flags;
  bool all = false;

  bool has(Block block) const { return all || flags(block.first) != 0 || flags(block.last) != 0; }
  idx count(idx n, CMat t) const {
    if (all) return n;
    idx rows = 0;
    for (const Block block : Blocks(t, {1, n}))
      if (has(block)) rows += block.order();
    return rows;
  }
};

// Moves the block at row `from` to row `to` by swaps with its neighbours; swap(j, n1, n2) exchanges the block
// of order n1 at row j with the next one, or refuses. Both rows become the first of their blocks, and `to`
// tells where the block has come. Rounding may split a pair on its way: its halves then travel together.
template <class Swap>
Info move_block(idx n, CMat t, idx& from, idx& to, Swap swap) {
  from = block_up_to(t, from).first;
  to = block_up_to(t, to).first;
  const idx order = block_from(t, from, n).order();
  const bool down = from < to;
  const idx goal = down ? to + block_from(t, to, n).order() - order : to;

  // Takes `part` over its next neighbour and tells how far that was, or 0.
  const auto step = [&](Block part) -> idx {
    const Block next = down ? block_from(t, part.last + 1, n) : block_up_to(t, part.first - 1);
    if (down) return swap(part.first, part.order(), next.order()) ? 0 : next.order();
    return swap(next.first, next.order(), part.order()) ? 0 : -next.order();
  };
  for (to = from; down ? to < goal : to > goal;) {
    const bool split = order == 2 && t(to + 1, to) == 0;
    const idx ahead = down ? 1 : 0, behind = 1 - ahead;
    const idx way = step(split ? Block{to + ahead, to + ahead} : Block{to, to + order - 1});
    if (way == 0) return 1;
    if (!split) to += way;
    else
      for (const idx end = to + way; to != end;) {
        const idx followed = step({to + behind, to + behind});
        // It can go further than the first half only if blocks touch, as they do in no Schur form.
        if (followed == 0 || std::abs(followed) > std::abs(end - to)) return 1;
        to += followed;
      }
  }
  return 0;
}

// Brings the selected blocks to the top, in their order; 1 when a swap was refused.
template <class Swap>
Info collect(idx n, CMat t, Selection selection, Swap swap) {
  idx top = 1;
  for (const Block block : Blocks(t, {1, n})) {
    if (!selection.has(block)) continue;
    idx from = block.first;
    if (from != top && move_block(n, t, from, top, swap)) return 1;
    top += block.order();
  }
  return 0;
}

}  // namespace lapack::schur
