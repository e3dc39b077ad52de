// What the drivers do alike to a tall matrix and, with rows and columns exchanged, to a wide one.
#pragma once

#include <algorithm>
#include <cstdint>

#include "lapack/base/work_area.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/bidiagonal/reduction.hpp"
#include "lapack/kernel/qr/qr.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {

// The lengths of work areas: they may be asked for where no such area could be had.
using Length = std::int64_t;
inline Length longest(std::initializer_list<Length> lengths) { return std::max(lengths); }

// The answer of routine(query), which passes query.p and query.length on.
template <class Routine>
Length asked(Routine routine) {
  double answer = 0;
  routine(Work{&answer, -1});
  return Length(answer);
}

inline Length tuned_block(const char* name, char option, idx n1, idx n2, idx n3 = -1) {
  return ilaenv(BlockSize, name, option, n1, n2, n3);
}

struct SvdShape {
  idx m, n;
  bool tall = m >= n;
  idx k = min(m, n), l = max(m, n);

  SvdShape square() const { return {k, k}; }
  // QR or LQ, and the first `count` long vectors of its Q.
  Info factor(DMat a, DArray tau, Work work) const {
    return (tall ? ao_dgeqrf : dgelqf)(m, n, a, tau, work.p, work.length);
  }
  void generate(idx count, DMat q, CArray tau, Work work) const {
    if (tall) dorgqr(m, count, k, q, tau, work.p, work.length);
    else dorglq(count, n, k, q, tau, work.p, work.length);
  }
  // B := the triangle alone, k x k; B may be A.
  void isolate_triangle(CMat a, DMat b) const {
    if (a.p != b.p) dlacpy(tall ? 'U' : 'L', k, k, a, b);
    dlaset(tall ? 'L' : 'U', k - 1, k - 1, 0, 0, tall ? b.from(2, 1) : b.from(1, 2));
  }

  // For queries.
  DMat none() const { return {nullptr, l}; }
  Length to_factor() const {
    return asked([&](Work query) { factor(none(), {}, query); });
  }
  Length to_reduce() const {
    return asked([&](Work query) { dgebrd(m, n, none(), {}, {}, {}, {}, query.p, query.length); });
  }
  // For `count` columns of Q (Left) or rows of P'.
  Length to_form(Side side, idx count) const {
    return asked([&](Work query) { form(side, count, none(), {}, query); });
  }
  void form(Side side, idx count, DMat a, CArray tau, Work work) const {
    if (side == Left) dorgbr('Q', m, count, n, a, tau, work.p, work.length);
    else dorgbr('P', count, n, m, a, tau, work.p, work.length);
  }
};

// A reduced to bidiagonal form; e, tauq and taup stand at the head of the work area.
struct Reduced {
  SvdShape shape;
  DMat a;
  Work rest;
  DArray e = rest.take(shape.k), tauq = rest.take(shape.k), taup = rest.take(shape.k);

  Reduced(SvdShape shape, DMat a, DArray d, Work work) : shape(shape), a(a), rest(work) {
    dgebrd(shape.m, shape.n, a, d, e, tauq, taup, rest.p, rest.length);
  }
  char uplo() const { return shape.tall ? 'U' : 'L'; }
  // C := op(Q) C, or with P from the given side.
  void apply_q(char trans, idx columns, DMat c, Work work) const {
    dormbr('Q', 'L', trans, shape.m, columns, shape.n, a, tauq, c, work.p, work.length);
  }
  void apply_p(Side side, idx others, DMat c, Work work) const {
    if (side == Left) dormbr('P', 'L', 'N', shape.n, others, shape.m, a, taup, c, work.p, work.length);
    else dormbr('P', 'R', 'T', others, shape.n, shape.m, a, taup, c, work.p, work.length);
  }
};

}  // namespace lapack
