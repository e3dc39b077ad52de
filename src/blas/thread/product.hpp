// A matrix product as one thing, so that a thread can be given a part of it.
#pragma once

#include "base/team.hpp"
#include "blas/blas.hpp"
#include "blas/kernel/gemm_region.hpp"

// op(A)'s or op(B)'s block whose first element is (row, column), counted from 0.
inline CMat block(Op op, CMat a, idx row, idx column) {
  return op == NoTrans ? a.from(row + 1, column + 1) : a.from(column + 1, row + 1);
}

struct Product : blas::GemmCall {
  Product part(Span i, Span j, Span depth) const {
    return {rows(i.from, i.n).columns(j.from, j.n).steps(depth.from, depth.n)};
  }
  // This thread's part of C := beta C.
  void scale_c(Team team) const {
    const bool tall = m > n * team.size;
    const Span own = share(tall ? m : n, team);
    const GemmCall g = tall ? rows(own.from, own.n) : columns(own.from, own.n);
    if (own.n > 0) blas::dgemm_mscale(g.m, g.n, beta, g.c);
  }
  // For the routines that a plan names.
  template <class Routine, class... More>
  auto by_address(Routine* routine, More... more) const {
    Product p = *this;
    return routine(&p.ta, &p.tb, &p.m, &p.n, &p.k, &p.alpha, const_cast<double*>(a.p), &p.a.ld,
                   const_cast<double*>(b.p), &p.b.ld, &p.beta, c.p, &p.c.ld, more...);
  }
};
