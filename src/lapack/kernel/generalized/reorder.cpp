// Swapping neighbouring blocks of a generalized Schur form, after Kagstrom. If (R, L) solves the Sylvester
// equation of the two blocks, the columns of (-L; I) and (-R; I) span the deflating subspaces of the second
// one, and orthogonal bases of them bring it to the front. The swap is made in a copy, and accepted only if
// what must be zero is negligible and if the copy, transformed back, is the pencil again.
#include "lapack/kernel/auxiliary/uncrowded.hpp"
#include "lapack/kernel/generalized/pencil.hpp"
#include "lapack/kernel/norms/norms.hpp"
#include "lapack/kernel/qr/qr.hpp"

namespace lapack {
namespace {

using namespace schur;

// A square matrix of order up to 4.
struct Small {
  idx n;
  double entries[16]{};

  DMat view() { return {entries, 4}; }
  CMat view() const { return {entries, 4}; }
  double& operator()(idx i, idx j) { return view()(i, j); }
  double operator()(idx i, idx j) const { return view()(i, j); }
  double norm() const { return dlange('F', n, n, view(), nullptr); }

  template <class Entry>
  static Small of(idx n, Entry entry) {
    Small a{n};
    for (idx j = 1; j <= n; ++j)
      for (idx i = 1; i <= n; ++i) a(i, j) = entry(i, j);
    return a;
  }
  static Small identity(idx n) {
    return of(n, [](idx i, idx j) { return i == j; });
  }
  Small transposed() const {
    return of(n, [&](idx i, idx j) { return view()(j, i); });
  }
  Small scaled(int exponent) const {
    return of(n, [&](idx i, idx j) { return std::scalbn(view()(i, j), exponent); });
  }
  Small operator-(const Small& b) const {
    return of(n, [&](idx i, idx j) { return view()(i, j) - b(i, j); });
  }
  Small operator*(const Small& b) const {
    return of(n, [&](idx i, idx j) {
      double sum = 0;
      for (idx k = 1; k <= n; ++k) sum += view()(i, k) * b(k, j);
      return sum;
    });
  }
};

// The orthogonal Q that makes Q' A triangular in its first k columns, and Z that does so to the last k rows
// of A Z.
Small left_basis(Small a, idx k) {
  double tau[4], work[4];
  dgeqr2(a.n, k, a.view(), tau, work);
  dorg2r(a.n, a.n, k, a.view(), tau, work);
  return a;
}
Small right_basis(Small a, idx k) {
  double tau[4], work[4];
  dgerq2(k, a.n, a.view().from(a.n - k + 1, 1), tau, work);
  dorgr2(a.n, a.n, k, a.view(), tau, work);
  return a.transposed();
}

// (S, T) = Q' (A, B) Z
struct Swapped {
  Small s, t, q = Small::identity(s.n), z = q;

  Swapped from_left(const Small& u) const { return {u.transposed() * s, u.transposed() * t, q * u, z}; }
  Swapped from_right(const Small& v) const { return {s * v, t * v, q, z * v}; }
  void turn_left(const Turn& turn, Block columns) {
    turn_rows(turn, s.view(), columns), turn_rows(turn, t.view(), columns),
        turn_columns(turn, q.view(), {1, s.n});
  }
  void turn_right(const Turn& turn, Block rows) {
    turn_columns(turn, s.view(), rows), turn_columns(turn, t.view(), rows),
        turn_columns(turn, z.view(), {1, s.n});
  }
  // Of S below a first block of order k.
  double corner(idx k) const { return dlange('F', s.n - k, k, s.view().from(k + 1, 1), nullptr); }

  void standardize(idx k) {
    double alphar[2], alphai[2], beta[2], csl, snl, csr, snr;
    dlagv2(s.view().from(k, k), t.view().from(k, k), alphar, alphai, beta, csl, snl, csr, snr);
    turn_left(rotation(k, csl, snl), {k + 2, s.n});
    turn_right(rotation(k, csr, snr), {1, k - 1});
  }
};

// Both ways tell how much is left of what should be zero.
double swap_single_values(Swapped& p) {
  const Small &s = p.s, &t = p.t;
  const Small& guide = std::abs(s(2, 2)) >= std::abs(t(2, 2)) ? s : t;
  double f = s(2, 2) * t(1, 1) - t(2, 2) * s(1, 1), g = s(2, 2) * t(1, 2) - t(2, 2) * s(1, 2);
  const Turn along = rotation_onto_first(1, f, g);
  p.turn_right(rotation(1, along.b, -along.a), {1, 2});
  double x = guide(1, 1), y = guide(2, 1);
  p.turn_left(rotation_onto_first(1, x, y), {1, 2});
  return std::abs(s(2, 1)) + std::abs(t(2, 1));
}

double swap_with_pairs(Swapped& p, idx n1, idx n2) {
  const idx n = n1 + n2;
  Small left{n}, right{n};  // (-L; scale I) in the first columns, (scale I, R) in the last rows
  const DMat l = left.view(), r = right.view().from(n2 + 1, n1 + 1);
  xdlacpy('A', n1, n2, p.s.view().from(1, n1 + 1), r);
  xdlacpy('A', n1, n2, p.t.view().from(1, n1 + 1), l);
  double scale;
  TwoPencils::within(n, n1, p.s.view(), p.t.view()).solve(NoTrans, r, l, scale);
  for (double& entry : left.entries) entry = -entry;
  for (idx k = 1; k <= n2; ++k) left(n1 + k, k) = scale;
  for (idx k = 1; k <= n1; ++k) right(n2 + k, k) = scale;
  p = p.from_left(left_basis(left, n2)).from_right(right_basis(right, n1));

  // T is made triangular from the side that leaves less in the corner of S.
  const Swapped by_rows = p.from_left(left_basis(p.t, n)), by_columns = p.from_right(right_basis(p.t, n));
  p = by_rows.corner(n2) <= by_columns.corner(n2) ? by_rows : by_columns;
  xdlaset('L', n - 1, n - 1, 0, 0, p.t.view().from(2, 1));
  return p.corner(n2);
}

// The powers of 2 by which the two matrices are divided. If they differ much in size each has its own, or the
// errors of the larger would count as small for both.
struct Levels {
  int a, b;

  Levels(double a_norm, double b_norm) {
    const auto exponent = [](double x) { return x > 0 && std::isfinite(x) ? std::ilogb(x) : 0; };
    a = exponent(a_norm), b = exponent(b_norm);
    if (a_norm / 1024 <= b_norm && b_norm / 1024 <= a_norm) a = b = max(a, b);
  }
};

// op(X) := op(X) U for the first m rows of op(X).
void multiply(Op op, idx m, DMat x, const Small& u, DArray work) {
  if (m < 1) return;
  if (op == NoTrans) {
    xdlacpy('A', m, u.n, x, {work.p, m});
    blas::xdgemm(NoTrans, NoTrans, m, u.n, u.n, 1, {work.p, m}, u.view(), 0, x);
  } else {
    xdlacpy('A', u.n, m, x, {work.p, u.n});
    blas::xdgemm(Trans, NoTrans, u.n, m, u.n, 1, u.view(), {work.p, u.n}, 0, x);
  }
}

}  // namespace

Info dtgex2(bool wantq, bool wantz, idx n, DMat a, DMat b, DMat q, DMat z, idx j1, idx n1, idx n2,
            DArray work, idx lwork) {
  if (n <= 1 || n1 <= 0 || n2 <= 0 || n1 > n || j1 + n1 > n) return 0;
  const idx m = n1 + n2;
  if (const idx least = max(n * m, 2 * m * m); lwork < least) {
    work(1) = double(least);
    return -16;
  }
  const Small a_blocks = Small::of(m, a.from(j1, j1));
  const Small b_blocks = Small::of(m, [&](idx i, idx j) { return i <= j ? b.from(j1, j1)(i, j) : 0; });
  const Levels levels(a_blocks.norm(), b_blocks.norm());
  const Swapped before{a_blocks.scaled(-levels.a), b_blocks.scaled(-levels.b)};
  const double tolerance = max(20 * ulp * dlapy2(before.s.norm(), before.t.norm()), safe_minimum / ulp);

  Swapped p = before;
  if (!((m == 2 ? swap_single_values(p) : swap_with_pairs(p, n1, n2)) <= tolerance)) return 1;
  const auto error = [&](const Small& was, const Small& is) {
    return (was - p.q * is * p.z.transposed()).norm();
  };
  if (!(dlapy2(error(before.s, p.s), error(before.t, p.t)) <= tolerance)) return 1;
  for (Small* x : {&p.s, &p.t}) xdlaset('A', n1, n2, 0, 0, x->view().from(n2 + 1, 1));
  if (n2 == 2) p.standardize(1);
  if (n1 == 2) p.standardize(n2 + 1);

  xdlacpy('A', m, m, p.s.scaled(levels.a).view(), a.from(j1, j1));
  xdlacpy('A', m, m, p.t.scaled(levels.b).view(), b.from(j1, j1));
  for (const DMat x : {a, b}) {
    multiply(Trans, n - j1 - m + 1, x.from(j1, j1 + m), p.q, work);
    multiply(NoTrans, j1 - 1, x.from(1, j1), p.z, work);
  }
  if (wantq) multiply(NoTrans, n, q.from(1, j1), p.q, work);
  if (wantz) multiply(NoTrans, n, z.from(1, j1), p.z, work);
  return 0;
}

Info dtgexc(bool wantq, bool wantz, idx n, DMat a, DMat b, DMat q, DMat z, idx& ifst, idx& ilst, DArray work,
            idx lwork) {
  if (Info bad = first_wrong("DTGEXC",
                             {size(n, 3), holds(a, n, 5), holds(b, n, 7), holds(q, wantq ? n : 0, 9),
                              holds(z, wantz ? n : 0, 11), between(ifst, 1, n, 12), between(ilst, 1, n, 13)}))
    return bad;
  const idx least = n <= 1 ? 1 : 4 * n + 16;
  work(1) = double(least);
  if (Info bad = first_wrong("DTGEXC", {enough(lwork, least, 15)})) return bad;
  if (lwork == -1) return 0;
  const idx moved = rows_to_move(n, min(ifst, ilst), max(ifst, ilst));
  const Uncrowded roomy_a(moved, n, a, 'H'), roomy_b(moved, n, b, 'H');
  const Info refused = move_block(n, a, ifst, ilst, [&](idx j, idx n1, idx n2) {
    return dtgex2(wantq, wantz, n, a, b, q, z, j, n1, n2, work, lwork);
  });
  work(1) = double(least);
  return refused;
}

}  // namespace lapack
