// Small results in many pieces. A promised cut makes a piece for each thread, and each of them reads the same
// operands again and fills no tile: together they can take ten times as long as the whole. Here they are
// formed as one. What fixes the bits of an element is how its own piece sums it. So each element is marked
// with that, and lines that are summed alike go together, whatever pieces they are from.
#pragma once

#include "blas/thread/panels.hpp"
#include "serv/helpers.hpp"

namespace blas {

constexpr idx most_sums = 1 << 19;  // that stand apart from C at a time
// total += the arrays one after the other, each of `size` numbers.
void add_in_turn(idx parts, idx count, idx size, const double* arrays, double* total);

class Pieces {
 public:
  // Whether the pieces of an m x n result can be formed here.
  static bool suit(idx m, idx n);

  Pieces(idx m, idx n);
  // What xdgemm forms from element (i, j) on, counted from 0, over more than 128 steps; or, `cut`, what
  // xdgemm_par forms. False: the set doesn't tell how it is summed.
  bool add(const GemmCall& piece, idx i, idx j, bool cut = false);
  Sum sum_of(idx i, idx j) const { return Sum(marks_[i + j * m_] & ~Signed); }
  // What stands for beta C before a dot product is added, when beta is 0.
  double zero_of(idx i, idx j) const { return marks_[i + j * m_] & Signed ? -0.0 : 0; }

  // The elements of C that lie in pieces. False: there is no memory, and C is as it was.
  bool multiply(idx parts, double saving, const GemmCall& g) { return form(parts, saving, &g, 1, nullptr); }

  // C := beta C + W + W' in a triangle, where W is the product `first` and W' the `second`. The pieces lie
  // beside its diagonal blocks, which are even shares.
  bool update(idx parts, double saving, const GemmCall& first, const GemmCall& second, Uplo uplo);

 private:
  static constexpr idx most = 1 << 14, most_lines = Panels::most_lines;
  static constexpr idx deep = 2048;  // steps, from which on sums apart from C pay
  // More marks: a sum of -0 stays -0 when beta is 0; and what a sum is multiplied by in a diagonal block.
  static constexpr int Signed = 16, Square = 32;
  static constexpr int in_one = InOne * (1 + Square), in_blocks = (InBlocks | InHalves) * (1 + Square),
                       any_sum = in_one | in_blocks;

  struct Order;
  struct Job;
  class Worker;

  // For the copies of a thread.
  idx room(const GemmCall& g) const { return Panels::room(max(m_, n_), kernel_.depth(g.k), g.alpha); }
  bool form(idx parts, double saving, const GemmCall* products, int count, double* squares);
  bool share_depth(idx parts, double saving, const Job& job, double* copies) const;

  const GemmSums& kernel_;
  const idx m_, n_;
  idx below_ = 0;             // the pieces lie below each other, or else side by side
  std::uint8_t marks_[most];  // of each element
};

}  // namespace blas
