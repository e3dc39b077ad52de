// Rectangular full packed storage. A triangle is cut into two triangles and the block between them, and one
// triangle is turned over so that the three fill a rectangle:
//
//   lower, n = 5          upper, n = 6
//     11 44 54              14 15 16
//     21 22 55              24 25 26
//     31 32 33              34 35 36
//     41 42 43              44 45 46
//     51 52 53              11 55 56
//                           12 22 66
//                           13 23 33
//
// The routines think of a lower triangle L alone, the transpose of an upper one. Each of its blocks knows
// whether it is held transposed, and all the letters that the BLAS needs follow from that.
#pragma once

#include "base/letters.hpp"

namespace lapack::rfp {

// The matrix op(held).
template <class T>
struct Block {
  Mat<T> held;
  Op op = NoTrans;
  Uplo uplo = op == NoTrans ? Lower : Upper;  // of a triangle: the one that is held

  Block transposed() const { return {held, other(op), uplo}; }
  T& operator()(idx i, idx j) const { return op == NoTrans ? held(i, j) : held(j, i); }
  Block from(idx i, idx j) const { return {op == NoTrans ? held.from(i, j) : held.from(j, i), op}; }
  operator Block<const T>() const
    requires(!std::is_const_v<T>)
  {
    return {held, op, uplo};
  }
};

//   L = [ first          ]  n1 rows
//       [ between  last  ]  n2 rows
template <class T>
struct Layout {
  bool lower, turned;  // turned: the whole rectangle is transposed
  idx n1, n2;
  idx rows, columns;  // of the rectangle before it is turned
  Block<T> first, between, last;

  Layout(char transr, char uplo, idx n, Array<T> a)
      : lower(!is(uplo, 'U')),
        turned(is(transr, 'T')),
        n1((n + lower) / 2),
        n2(n - n1),
        rows(n | 1),
        columns((n + 1) / 2) {
    const Block<T> rectangle{{a.p, max<idx>(1, turned ? columns : rows)}, turned ? Trans : NoTrans};
    const auto at = [&](idx i, idx j, Op op) {
      return Block<T>{n > 0 ? rectangle.from(i, j).held : rectangle.held, turned ? other(op) : op};
    };
    const idx spare = rows - n;  // an even order has a row more
    first = lower ? at(1 + spare, 1, NoTrans) : at(n1 + 2, 1, NoTrans);
    between = lower ? at(n1 + 1 + spare, 1, NoTrans) : at(1, 1, Trans);
    last = lower ? at(1, 2 - spare, Trans) : at(n1 + 1, 1, Trans);
  }

  // An entry of the caller's triangle.
  T& operator()(idx row, idx column) const {
    const idx i = max(row, column), j = min(row, column);
    return j > n1 ? last(i - n1, j - n1) : i > n1 ? between(i - n1, j) : first(i, j);
  }
};

}  // namespace lapack::rfp
