// The walk through a Sylvester equation whose coefficients A and B are Schur forms. Each block of the
// solution follows from a small equation with one diagonal block of A and one of B, once the blocks before it
// in its row and in its column have been taken into the right-hand side. So the larger dimension is halved,
// never within a pair: one half is solved, a matrix product passes it on to the other, and then that is
// solved.
#pragma once

#include <cmath>

#include "lapack/kernel/schur/blocks.hpp"

namespace lapack::schur {

// The equation has a and b, the directions in which it takes their blocks (through_a, through_b), and
//   solve(rows, columns)                for one block
//   pass_rows(solved, open, columns)    takes some solved rows into the open ones
//   pass_columns(rows, solved, open)
template <class Equation>
void solve_by_halves(Equation& e, Block rows, Block columns) {
  const auto can_be_cut = [](CMat t, Block all) {
    return block_from(t, all.first, all.last).last < all.last;
  };
  struct Halves {
    Block solved, open;
  };
  const auto halves = [](CMat t, Block all, Direction direction) {
    idx middle = block_from(t, all.first, all.last).last;
    while (middle < all.first + all.order() / 2 - 1) middle = block_from(t, middle + 1, all.last).last;
    const Block upper{all.first, middle}, lower{middle + 1, all.last};
    return direction == Downwards ? Halves{upper, lower} : Halves{lower, upper};
  };
  const bool by_rows = can_be_cut(e.a, rows), by_columns = can_be_cut(e.b, columns);
  if (by_rows && (!by_columns || rows.order() >= columns.order())) {
    const auto [solved, open] = halves(e.a, rows, e.through_a);
    solve_by_halves(e, solved, columns);
    e.pass_rows(solved, open, columns);
    solve_by_halves(e, open, columns);
  } else if (by_columns) {
    const auto [solved, open] = halves(e.b, columns, e.through_b);
    solve_by_halves(e, rows, solved);
    e.pass_columns(rows, solved, open);
    solve_by_halves(e, rows, open);
  } else {
    e.solve(rows, columns);
  }
}

template <class T>
Mat<T> at(Mat<T> a, Block rows, Block columns) {
  return a.from(rows.first, columns.first);
}
// Where these rows and columns of op(A) begin.
inline CMat at(Op op, CMat a, Block rows, Block columns) {
  return op == NoTrans ? at(a, rows, columns) : at(a, columns, rows);
}

// 1 / sqrt(1 + |X|^2) for a solution X = x / scale: the reciprocal norm of the projection that it defines.
inline double projection_bound(double norm_of_x, double scale) {
  if (norm_of_x == 0) return 1;
  return scale / (std::sqrt(scale * scale / norm_of_x + norm_of_x) * std::sqrt(norm_of_x));
}

}  // namespace lapack::schur
