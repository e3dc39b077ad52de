// An update of rank 2k of a small triangle over a great many steps. Where one chain of sums goes through the
// whole depth, no thread can begin in its middle. So the sums travel instead: each thread takes some steps of
// the depth and packs them, and the cells of the result come by one after the other, from the thread that has
// the steps before.
//
//     steps      thread    cells, as time goes on
//     0 .. 383      1      a b c d e f
//   384 .. 767      2        a b c d e f
//   768 .. 1151     3          a b c d e f
//
// Every step is read by one thread. Blocks of the depth that have a sum of their own are summed before the
// cell arrives.
#pragma once

#include "blas/thread/pieces.hpp"

namespace blas {

class Relay {
 public:
  // C := beta C + W + W' in one triangle, where W is the product `first`, and W' the `second`.
  Relay(Uplo uplo, const GemmCall& first, const GemmCall& second)
      : rectangles(first.n, first.n),
        uplo_(uplo),
        first_(first),
        second_(second),
        in_squares_(first.n, first.n) {}

  // The triangle is cut into diagonal blocks, whose W is formed as a square, and the rectangles beside them.
  // False: the set doesn't tell how such a square is summed.
  bool add_square(Span block);
  Pieces rectangles;

  // False: C is as it was, for there is no memory or nothing to be gained.
  bool run(idx parts, double saving);

 private:
  struct Cell;
  struct Area;

  static constexpr int most_blocks = 4;  // of the depth, that a thread takes at a time

  bool is_dot(Sum sum) const { return sum == InOne && first_.ta != NoTrans; }
  template <class F>
  void each(const Cell& cell, F f) const;
  void begin(Cell& cell) const;
  void end(Cell& cell, const GemmCall& g, bool last) const;
  void go_on(Cell* cells, idx count, idx task, const Area& area);

  const GemmSums& kernel_ = *kernel_table<Gemm>().sums;
  const Uplo uplo_;
  const GemmCall first_, second_;
  Pieces in_squares_;
  idx squares_ = 0;
  Span square_[128];
  double* w_ = nullptr;  // of the squares
  idx depth_ = 0, steps_ = 0, tasks_ = 0;
  Bell bell_;
};

}  // namespace blas
