// A matrix product as one thing, so that a thread can be given a part of it.
#pragma once

#include "base/team.hpp"
#include "blas/blas.hpp"

// op(A)'s or op(B)'s block whose first element is (row, column), counted from 0.
inline CMat block(Op op, CMat a, idx row, idx column) {
  return op == NoTrans ? a.from(row + 1, column + 1) : a.from(column + 1, row + 1);
}

struct Product {
  Op ta, tb;
  idx m, n, k;
  double alpha;
  CMat a, b;
  double beta;
  DMat c;

  Product part(Span rows, Span columns, Span depth) const {
    return {ta,
            tb,
            rows.n,
            columns.n,
            depth.n,
            alpha,
            block(ta, a, rows.from, depth.from),
            block(tb, b, depth.from, columns.from),
            beta,
            c.from(rows.from + 1, columns.from + 1)};
  }
  template <class Kernel>
  void by(Kernel kernel) const {
    if (m > 0 && n > 0) kernel(ta, tb, m, n, k, alpha, a, b, beta, c);
  }
  // This thread's part of C := beta C.
  void scale_c(Team team) const {
    const bool tall = m > n * team.size;
    const Span rows = tall ? share(m, team) : Span{0, m}, columns = tall ? Span{0, n} : share(n, team);
    if (rows.n > 0 && columns.n > 0)
      blas::dgemm_mscale(rows.n, columns.n, beta, c.from(rows.from + 1, columns.from + 1));
  }
  // For the routines that a plan names.
  template <class Routine, class... More>
  auto by_address(Routine* routine, More... more) const {
    Product p = *this;
    return routine(&p.ta, &p.tb, &p.m, &p.n, &p.k, &p.alpha, const_cast<double*>(a.p), &p.a.ld,
                   const_cast<double*>(b.p), &p.b.ld, &p.beta, c.p, &p.c.ld, more...);
  }
};
