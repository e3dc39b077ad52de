// What the routines for pencils share.
#pragma once

#include <algorithm>
#include <optional>
#include <utility>

#include "lapack/base/worker.hpp"
#include "lapack/kernel/generalized/generalized.hpp"
#include "lapack/kernel/schur/turns.hpp"
#include "serv/helpers.hpp"
#include "serv/scratch.hpp"

namespace lapack::schur {

// What dlag2 tells of the block at row k.
struct PairOfValues {
  double scale1, scale2, wr1, wr2, wi;

  PairOfValues(CMat a, CMat b, idx k, double least) {
    dlag2(a.from(k, k), b.from(k, k), least, scale1, scale2, wr1, wr2, wi);
  }
};

// Turns that wait, so that many meet a strip of a matrix while it is in the cache. Without memory there is
// room for a few.
class Record {
 public:
  static constexpr idx Few = 80;

  explicit Record(idx wanted) {
    if (wanted > Few && memory_.emplace(wanted)) turns_ = memory_->get(), capacity_ = wanted;
  }

  idx capacity() const { return capacity_; }
  bool has_room(idx more) const { return count_ + more <= capacity_; }
  bool empty() const { return count_ == 0; }
  std::span<Turn> append(idx more) {
    return {turns_ + std::exchange(count_, count_ + more), std::size_t(more)};
  }
  Turns take() { return {turns_, std::size_t(std::exchange(count_, 0))}; }

 private:
  std::optional<Scratch<Turn>> memory_;
  Turn few_[Few];
  Turn* turns_ = few_;
  idx capacity_ = Few, count_ = 0;
};

// On the first m rows of A, which the threads share.
inline void turn_columns_together(Turns turns, DMat a, idx m) {
  const double work = 4 * double(turns.size()) * double(m);
  parallel(min(parts_for(work), m / 32), work, [&](Team team) {
    const Span rows = deal(m, team, 8);
    turn_columns(turns, a, {rows.from + 1, rows.end()});
  });
}

// (A, D) and (B, E) of dtgsyl.
struct TwoPencils {
  idx m, n;
  CMat a, b, d, e;

  // The diagonal parts of a pencil of order n with k rows in the first.
  static TwoPencils within(idx n, idx k, CMat a, CMat b) {
    return {k, n - k, a, a.from(k + 1, k + 1), b, b.from(k + 1, k + 1)};
  }
  TwoPencils exchanged() const { return {n, m, b, a, e, d}; }

  Info solve(Op op, DMat c, DMat f, double& scale) const;
  // dif := an upper bound of their separation, by strategy 1 or 2 of dlatdf. C and F are work areas.
  Info estimate(idx strategy, DMat c, DMat f, double& dif) const;
};

}  // namespace lapack::schur
