// The BLAS as plain loops over the definitions, with the signatures of the kernel tables: what every
// kernel is compared with. Reads nothing that the standard leaves unread.
#pragma once

#include <cmath>
#include <utility>
#include <vector>

#include "base/views.hpp"

namespace plain {

// --- level 1 ---

inline idx idamax(idx n, CVec x) {
  // Only a strictly greater element replaces the best, so the first of equals wins: -3, 3 gives 1.
  // A NaN in the first place stays the answer and one further on is passed over, because
  // comparisons with it are false.
  if (n < 1 || x.inc < 1) return 0;
  idx best = 1;
  for (idx i = 2; i <= n; ++i)
    if (std::fabs(x(i)) > std::fabs(x(best))) best = i;
  return best;
}
inline void dscal(idx n, double alpha, DVec x) {
  if (x.inc < 1) return;
  for (idx i = 1; i <= n; ++i) x(i) *= alpha;
}
inline double dnrm2(idx n, CVec x) {
  x = x.first(n);
  // scale * scale * sum is the sum of squares so far, without squaring a large element itself. For
  // 3 and 4 the scale goes from 3 to 4, sum becomes 1 + 9 / 16 = 1.5625, and the result is 4 *
  // 1.25 = 5.
  double scale = 0, sum = 1;
  for (idx i = 1; i <= n; ++i) {
    const double v = std::fabs(x(i));
    // A zero as the first element would otherwise divide 0 by 0.
    if (v == 0) continue;
    if (scale < v) sum = 1 + sum * (scale / v) * (scale / v), scale = v;
    else sum += (v / scale) * (v / scale);
  }
  return scale * std::sqrt(sum);
}
inline double dasum(idx n, CVec x) {
  double sum = 0;
  if (x.inc > 0)
    for (idx i = 1; i <= n; ++i) sum += std::fabs(x(i));
  return sum;
}
inline void xdswap(idx n, DVec x, DVec y) {
  x = x.first(n), y = y.first(n);
  for (idx i = 1; i <= n; ++i) std::swap(x(i), y(i));
}
inline void xdcopy(idx n, CVec x, DVec y) {
  x = x.first(n), y = y.first(n);
  for (idx i = 1; i <= n; ++i) y(i) = x(i);
}
inline void xdaxpy(idx n, double alpha, CVec x, DVec y) {
  // x is not read for alpha = 0, so a NaN in it does not reach y.
  if (alpha == 0) return;
  x = x.first(n), y = y.first(n);
  for (idx i = 1; i <= n; ++i) y(i) += alpha * x(i);
}
template <class T>
double dot(idx n, Vec<const T> x, Vec<const T> y) {
  x = x.first(n), y = y.first(n);
  double sum = 0;
  // Widens before it multiplies, so the product of two floats is exact and only the additions
  // round.
  for (idx i = 1; i <= n; ++i) sum += double(x(i)) * double(y(i));
  return sum;
}
inline double xddot(idx n, CVec x, CVec y) { return dot(n, x, y); }
inline double xdsdot(idx n, Vec<const float> x, Vec<const float> y) { return dot(n, x, y); }
inline void xdrot(idx n, DVec x, DVec y, double c, double s) {
  x = x.first(n), y = y.first(n);
  for (idx i = 1; i <= n; ++i) {
    // The new x(i) waits, because y(i) needs the old one.
    const double t = c * x(i) + s * y(i);
    y(i) = c * y(i) - s * x(i);
    x(i) = t;
  }
}

// --- matrices by their elements: which ones there are, and where one is stored ---

struct Full {
  idx m, n;
  CMat a;
  bool has(idx i, idx j) const { return i >= 1 && i <= m && j >= 1 && j <= n; }
  double operator()(idx i, idx j) const { return a(i, j); }
};
// The diagonal is row ku + 1 of the storage: with ku = 1, (2, 2) is in row 2 and (1, 2) in row 1.
// has knows only the band, so callers keep i and j inside the matrix.
struct Band {
  idx kl, ku;
  CMat a;
  bool has(idx i, idx j) const { return i - j <= kl && j - i <= ku; }
  double operator()(idx i, idx j) const { return a(ku + 1 + i - j, j); }
};
// Element (i, j) of one triangle of order n.
struct FullTriangle {
  CMat a;
  double operator()(idx i, idx j) const { return a(i, j); }
  bool has(idx, idx) const { return true; }
};
struct BandTriangle {
  Uplo uplo;
  idx k;
  CMat a;
  double operator()(idx i, idx j) const { return uplo == Upper ? a(k + 1 + i - j, j) : a(1 + i - j, j); }
  bool has(idx i, idx j) const { return i - j <= k && j - i <= k; }
};
// Counts from 1, so storage is indexed with one less. For n = 4, upper (2, 3) is 2 + 3 = 5 and
// lower (3, 2) is 3 + 6 / 2 = 6.
inline idx packed(Uplo uplo, idx n, idx i, idx j) {
  return uplo == Upper ? i + j * (j - 1) / 2 : i + (j - 1) * (2 * n - j) / 2;
}
struct PackedTriangle {
  Uplo uplo;
  idx n;
  const double* ap;
  double operator()(idx i, idx j) const { return ap[packed(uplo, n, i, j) - 1]; }
  bool has(idx, idx) const { return true; }
};
// Answers for both halves by swapping the indices of an element that is not stored.
template <class T>
struct Symmetric {
  Uplo uplo;
  T t;
  bool stored(idx i, idx j) const { return uplo == Upper ? i <= j : i >= j; }
  bool has(idx i, idx j) const { return stored(i, j) ? t.has(i, j) : t.has(j, i); }
  double operator()(idx i, idx j) const { return stored(i, j) ? t(i, j) : t(j, i); }
};
// Off the diagonal, callers ask has before they read, since the other half may hold anything. A
// unit diagonal is 1 without a look at the storage.
template <class T>
struct Triangular {
  Uplo uplo;
  Diag diag;
  T t;
  bool has(idx i, idx j) const { return (uplo == Upper ? i <= j : i >= j) && t.has(i, j); }
  double operator()(idx i, idx j) const { return i == j && diag == Unit ? 1.0 : t(i, j); }
};
template <class A>
struct Transposed {
  A a;
  bool has(idx i, idx j) const { return a.has(j, i); }
  double operator()(idx i, idx j) const { return a(j, i); }
};

// --- level 2 ---

inline void scale(double beta, double& y) { y = beta == 0 ? 0 : beta * y; }

// One row of a at a time: y(i) is scaled, then takes alpha times the whole sum. With beta = 0 its
// old content does not count, not even a NaN, and with alpha = 0 neither a nor x has an element
// read.
template <class A>
void multiply_add(idx rows, idx columns, double alpha, A a, CVec x, double beta, DVec y) {
  x = x.first(columns), y = y.first(rows);
  for (idx i = 1; i <= rows; ++i) {
    scale(beta, y(i));
    if (alpha == 0) continue;
    double sum = 0;
    for (idx j = 1; j <= columns; ++j)
      if (a.has(i, j)) sum += a(i, j) * x(j);
    y(i) += alpha * sum;
  }
}
template <class A>
void multiply_add(Op trans, idx m, idx n, double alpha, A a, CVec x, double beta, DVec y) {
  // An empty matrix leaves y as it is, without even the scaling by beta.
  if (m < 1 || n < 1) return;
  if (trans == NoTrans) multiply_add(m, n, alpha, a, x, beta, y);
  else multiply_add(n, m, alpha, Transposed<A>{a}, x, beta, y);
}
inline void xdgemv(Op trans, idx m, idx n, double alpha, CMat a, CVec x, double beta, DVec y) {
  multiply_add(trans, m, n, alpha, Full{m, n, a}, x, beta, y);
}
inline void dgbmv(Op trans, idx m, idx n, idx kl, idx ku, double alpha, CMat a, CVec x, double beta, DVec y) {
  multiply_add(trans, m, n, alpha, Band{kl, ku, a}, x, beta, y);
}
inline void xdsymv(Uplo uplo, idx n, double alpha, CMat a, CVec x, double beta, DVec y) {
  multiply_add(n, n, alpha, Symmetric<FullTriangle>{uplo, {a}}, x, beta, y);
}
inline void dsbmv(Uplo uplo, idx n, idx k, double alpha, CMat a, CVec x, double beta, DVec y) {
  multiply_add(n, n, alpha, Symmetric<BandTriangle>{uplo, {uplo, k, a}}, x, beta, y);
}
inline void dspmv(Uplo uplo, idx n, double alpha, const double* ap, CVec x, double beta, DVec y) {
  multiply_add(n, n, alpha, Symmetric<PackedTriangle>{uplo, {uplo, n, ap}}, x, beta, y);
}

template <class A>
void multiply(idx n, A a, DVec x) {
  x = x.first(n);
  // The product reads all of x while it writes the result, so both get vectors of their own.
  std::vector<double> old(n), now(n);
  for (idx i = 1; i <= n; ++i) old[i - 1] = x(i);
  multiply_add(n, n, 1, a, {old.data()}, 0, {now.data()});
  for (idx i = 1; i <= n; ++i) x(i) = now[i - 1];
}
// Substitution: each unknown loses the terms of those already solved and is then divided. upper
// describes the matrix as it is passed, after any transposition, and sets the direction.
template <class A>
void solve(idx n, bool upper, A a, DVec x) {
  x = x.first(n);
  for (idx step = 1; step <= n; ++step) {
    const idx i = upper ? n + 1 - step : step;
    for (idx j = upper ? i + 1 : 1; j <= (upper ? n : i - 1); ++j)
      if (a.has(i, j)) x(i) -= a(i, j) * x(j);
    x(i) /= a(i, i);
  }
}
template <class T>
void triangular(bool inverse, Uplo uplo, Op trans, Diag diag, idx n, T t, DVec x) {
  const Triangular<T> a{uplo, diag, t};
  // Transposing swaps the triangles: a lower matrix that is transposed is solved as an upper one,
  // from the last row up.
  const bool upper = (uplo == Upper) == (trans == NoTrans);
  if (trans == NoTrans) inverse ? solve(n, upper, a, x) : multiply(n, a, x);
  else
    inverse ? solve(n, upper, Transposed<Triangular<T>>{a}, x) : multiply(n, Transposed<Triangular<T>>{a}, x);
}
inline void xdtrmv(Uplo u, Op t, Diag d, idx n, CMat a, DVec x) {
  triangular(false, u, t, d, n, FullTriangle{a}, x);
}
inline void xdtrsv(Uplo u, Op t, Diag d, idx n, CMat a, DVec x) {
  triangular(true, u, t, d, n, FullTriangle{a}, x);
}
inline void dtbmv(Uplo u, Op t, Diag d, idx n, idx k, CMat a, DVec x) {
  triangular(false, u, t, d, n, BandTriangle{u, k, a}, x);
}
inline void dtbsv(Uplo u, Op t, Diag d, idx n, idx k, CMat a, DVec x) {
  triangular(true, u, t, d, n, BandTriangle{u, k, a}, x);
}
inline void dtpmv(Uplo u, Op t, Diag d, idx n, const double* ap, DVec x) {
  triangular(false, u, t, d, n, PackedTriangle{u, n, ap}, x);
}
inline void dtpsv(Uplo u, Op t, Diag d, idx n, const double* ap, DVec x) {
  triangular(true, u, t, d, n, PackedTriangle{u, n, ap}, x);
}

inline void xdger(idx m, idx n, double alpha, CVec x, CVec y, DMat a) {
  if (alpha == 0) return;
  x = x.first(m), y = y.first(n);
  // A zero y(j) skips its column, so a NaN in x stays out of it.
  for (idx j = 1; j <= n; ++j)
    for (idx i = 1; i <= m && y(j) != 0; ++i) a(i, j) += alpha * x(i) * y(j);
}
// With y = x both products are equal, and half = 0.5 turns the doubled update into alpha * x(i) *
// x(j) for the rank-one routines. at gives a reference to the stored element, so one loop serves
// full and packed storage.
template <class At>
void rank2(Uplo uplo, idx n, double alpha, CVec x, CVec y, At at, double half = 1) {
  if (alpha == 0) return;
  x = x.first(n), y = y.first(n);
  for (idx j = 1; j <= n; ++j)
    for (idx i = uplo == Upper ? 1 : j; i <= (uplo == Upper ? j : n); ++i)
      if (x(j) != 0 || y(j) != 0) at(i, j) += half * alpha * (x(i) * y(j) + y(i) * x(j));
}
inline void xdsyr(Uplo u, idx n, double alpha, CVec x, DMat a) { rank2(u, n, alpha, x, x, a, 0.5); }
inline void xdsyr2(Uplo u, idx n, double alpha, CVec x, CVec y, DMat a) { rank2(u, n, alpha, x, y, a); }
inline void dspr(Uplo u, idx n, double alpha, CVec x, double* ap) {
  rank2(u, n, alpha, x, x, [=](idx i, idx j) -> double& { return ap[packed(u, n, i, j) - 1]; }, 0.5);
}
inline void dspr2(Uplo u, idx n, double alpha, CVec x, CVec y, double* ap) {
  rank2(u, n, alpha, x, y, [=](idx i, idx j) -> double& { return ap[packed(u, n, i, j) - 1]; });
}

// --- level 3 ---

// C := alpha A B + beta C on the elements that `wanted` names.
template <class A, class B, class Wanted>
void product(idx m, idx n, idx k, double alpha, A a, B b, double beta, DMat c, Wanted wanted) {
  for (idx j = 1; j <= n; ++j)
    for (idx i = 1; i <= m; ++i) {
      if (!wanted(i, j)) continue;
      if (beta != 1) scale(beta, c(i, j));
      // Scaling comes before this test, so alpha = 0 or k = 0 still gives beta * C.
      if (alpha == 0 || k == 0) continue;
      double sum = 0;
      for (idx l = 1; l <= k; ++l)
        if (a.has(i, l) && b.has(l, j)) sum += a(i, l) * b(l, j);
      c(i, j) += alpha * sum;
    }
}
struct Operand {  // op(A), rows x columns
  Op op;
  CMat a;
  bool has(idx, idx) const { return true; }
  double operator()(idx i, idx j) const { return op == NoTrans ? a(i, j) : a(j, i); }
};
inline void xdgemm(Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c) {
  product(m, n, k, alpha, Operand{ta, a}, Operand{tb, b}, beta, c, [](idx, idx) { return true; });
}
inline void xdsymm(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta, DMat c) {
  const Symmetric<FullTriangle> s{uplo, {a}};
  const auto all = [](idx, idx) { return true; };
  // On the right the symmetric matrix has order n, so the inner dimension changes with the side.
  if (side == Left) product(m, n, m, alpha, s, Operand{NoTrans, b}, beta, c, all);
  else product(m, n, n, alpha, Operand{NoTrans, b}, s, beta, c, all);
}
inline void xdsyrk(Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, double beta, DMat c) {
  product(n, n, k, alpha, Operand{trans, a}, Operand{other(trans), a}, beta, c,
          [=](idx i, idx j) { return uplo == Upper ? i <= j : i >= j; });
}
inline void xdsyr2k(Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c) {
  const auto wanted = [=](idx i, idx j) { return uplo == Upper ? i <= j : i >= j; };
  product(n, n, k, alpha, Operand{trans, a}, Operand{other(trans), b}, beta, c, wanted);
  // beta has been applied by the first product; passing it again would scale C twice.
  product(n, n, k, alpha, Operand{trans, b}, Operand{other(trans), a}, 1, c, wanted);
}
// One column (left) or row (right) of B after the other.
template <class F>
void each_side(Side side, idx m, idx n, double alpha, DMat b, F f) {
  for (idx j = 1; j <= n; ++j)
    for (idx i = 1; i <= m; ++i) scale(alpha, b(i, j));
  if (alpha == 0) return;
  for (idx i = 1; i <= (side == Left ? n : m); ++i) f(side == Left ? b.down(1, i) : b.right(i, 1));
}
// From the right, a row r of B becomes r * op(A), which as a column is the transposed op(A) times
// r; hence other(t) and the order n.
inline void xdtrmm(Side side, Uplo u, Op t, Diag d, idx m, idx n, double alpha, CMat a, DMat b) {
  each_side(side, m, n, alpha, b,
            [&](DVec x) { xdtrmv(u, side == Left ? t : other(t), d, side == Left ? m : n, a, x); });
}
inline void xdtrsm(Side side, Uplo u, Op t, Diag d, idx m, idx n, double alpha, CMat a, DMat b) {
  each_side(side, m, n, alpha, b,
            [&](DVec x) { xdtrsv(u, side == Left ? t : other(t), d, side == Left ? m : n, a, x); });
}

}  // namespace plain
