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
// cell arrives, and those of the second product wait for the end of the first. Where a thread doesn't come,
// for it may have lost its processor, those that wait for it take its steps over.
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

  static constexpr idx cell_width = 6;
  static constexpr int most_blocks = 4;  // of the depth, that a thread takes at a time
  static constexpr int Patience = 25;    // times 2 microseconds: about as long as the steps of a task take

  bool is_dot(Sum sum) const { return sum == InOne && first_.ta != NoTrans; }
  Sum beside(idx i, idx j) const;
  template <class F>
  void each(const Cell& cell, F f) const;
  void begin(Cell& cell) const;
  void end(const Cell& cell, const double (*sums)[panel_width * cell_width], const GemmCall& g,
           bool later) const;
  idx choose(idx task, Panels& panels) const;
  static void form(const Cell& cell, bool later, Sum sum, Span steps, Panels& panels, double* sums);
  void form_block(const Cell& cell, bool later, Sum sum, idx from, idx steps, Panels& panels, double* sums);
  template <class Await>
  void add(Cell& cell, idx task, Panels& panels, Await await);
  bool stand_in(Cell* cells, idx count, idx first, idx task, Panels& panels);
  template <class F>
  void each_of_second(const Cell& cell, Span steps, F f) const;
  void form_second(const Cell* cells, idx count, idx task, Panels& panels);
  void add_second(const Cell& cell) const;
  void go_on(Cell* cells, idx count, idx task, Panels& panels);
  void add_to_c() const;

  const GemmSums& kernel_ = *kernel_table<Gemm>().sums;
  const Uplo uplo_;
  const GemmCall first_, second_;
  Pieces in_squares_;
  idx squares_ = 0;
  Span square_[128];
  double* w_ = nullptr;  // what C takes in the end
  idx depth_ = 0, steps_ = 0, tasks_ = 0;
  bool at_once_ = false;  // both products
  Bell bell_;
};

}  // namespace blas
