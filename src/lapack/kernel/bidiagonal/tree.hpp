// What the routines of divide.hpp share: the walk through the tree, the blocks above it, and their teams.
#pragma once

#include <cmath>
#include <utility>

#include "lapack/kernel/auxiliary/into_range.hpp"
#include "lapack/kernel/auxiliary/merging.hpp"
#include "lapack/kernel/bidiagonal/divide.hpp"
#include "serv/services.hpp"

namespace lapack {

// For work that grows with the square of the order. Teams of two or three between the larger ones of the
// products would cost more than they gain.
inline idx parts_for_order(idx n) { return n < 160 ? 1 : min<idx>(serv::get_max_threads(), n / 16); }

// Rows first to first + n - 1, and as many columns and sqre more. The blocks of one level lie side by side,
// columns and all, so each finds room for its work at a multiple of first - 1 in that of the root.
struct Block {
  idx first, n, sqre;

  idx m() const { return n + sqre; }
};
struct Node : Block {
  idx nl, nr, level, slot;  // slot: its number in the compact form

  idx centre() const { return first + nl; }
};

class Tree {
 public:
  // How many multiplications a leaf takes for each of its rows squared, and a node above them.
  struct Work {
    double leaf, node;
  };

  // Lies in 3n elements of iwork.
  Tree(idx n, idx sqre, idx leaf, Work work, Array<idx> iwork)
      : n_(n), sqre_(sqre), work_(work), centre_(iwork), nl_(iwork.from(n + 1)), nr_(iwork.from(2 * n + 1)) {
    idx nodes;
    if (n > leaf) dlasdt(n, levels_, nodes, centre_, nl_, nr_, leaf);
  }
  idx levels() const { return levels_; }

  template <class Visit>
  Info each_leaf(Visit visit) const {
    if (levels_ == 0) return visit(Block{1, n_, sqre_});
    return deal_tasks(parts_for_order(n_), idx{1} << levels_, work_.leaf, [&](idx i) {
      const Node parent = node(levels_, (i + 1) / 2);
      return visit(i % 2 ? Block{parent.first, parent.nl, 1}
                         : Block{parent.centre() + 1, parent.nr, parent.sqre});
    });
  }
  // Near the root there are too few nodes for the team, and each gets all of it in turn if it can use it.
  template <class Visit>
  Info each_node(idx level, Visit visit) const {
    const idx count = idx{1} << (level - 1), parts = parts_for_order(n_);
    const bool in_turn = count < parts && parts_for_order(n_ / count) > count;
    return deal_tasks(in_turn ? 1 : parts, count, work_.node, [&](idx i) { return visit(node(level, i)); });
  }
  template <class Leaf, class Merge>
  Info climb(Leaf leaf, Merge merge) const {
    idx info = each_leaf(leaf);
    for (idx level = levels_; level >= 1 && info == 0; --level) info = each_node(level, merge);
    return info;
  }

 private:
  // The result is that of the first task that failed.
  template <class Task>
  Info deal_tasks(idx parts, idx count, double work, Task task) const {
    const Array<idx> results = centre_.from(idx{1} << levels_);  // the nodes fill less than half of it
    work *= double(n_) * double(n_) / double(count);
    const idx failed = first_failure(parts, count, work, [&](idx i) {
      results(i) = task(i);
      return results(i) != 0;
    });
    return failed ? results(failed) : 0;
  }

  Node node(idx level, idx place) const {
    const idx count = idx{1} << (level - 1), i = count + place - 1, nl = nl_(i), nr = nr_(i);
    return {{centre_(i) - nl, nl + nr + 1, place == count ? sqre_ : 1}, nl, nr, level, 2 * count - place};
  }

  idx n_, sqre_, levels_ = 0;
  Work work_;
  Array<idx> centre_, nl_, nr_;
};

// Calls solve(first, size) for the blocks between the e below `tiny`, of a matrix that is scaled to 1. No d
// stays below it.
template <class Solve>
Info each_block(idx n, DArray d, CArray e, double tiny, Solve solve) {
  for (idx i = 1, first = 1; i <= n; ++i) {
    if (std::fabs(d(i)) < tiny) d(i) = sign(tiny, d(i));
    if (i < n && !(std::fabs(e(i)) < tiny)) continue;
    if (Info failure = solve(first, i - first + 1)) return failure;
    first = i + 1;
  }
  return 0;
}

}  // namespace lapack
