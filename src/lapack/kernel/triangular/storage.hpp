// Triangular matrices in their storage schemes with what the BLAS and the norms do to each, so that one
// algorithm serves all of them. The symmetric members take the triangle for half of a symmetric matrix.
#pragma once

#include "blas/blas.hpp"
#include "lapack/base/triangle.hpp"
#include "lapack/kernel/norms/norms.hpp"

namespace lapack {

// The first zero on the diagonal, or 0.
inline idx first_zero(const Triangle& t) {
  for (idx j = 1; t.diag == NonUnit && j <= t.n; ++j)
    if (t.diagonal(j) == 0) return j;
  return 0;
}

// Between any two storage schemes.
inline void copy(const Triangle& from, const WritableTriangle& to) {
  for (idx j = 1; j <= from.n; ++j) {
    const Column column = from.column(j);
    blas::xdcopy(column.n, {column.p}, {&to(column.row, j)});
  }
}

struct FullTriangle : Triangle {
  CMat a;

  FullTriangle(Uplo uplo, Diag diag, idx n, CMat a) : Triangle(full(uplo, diag, n, a)), a(a) {}
  void multiply(Op op, DArray x) const { blas::xdtrmv(uplo, op, diag, n, a, x); }
  void solve(Op op, DArray x) const { blas::dtrsv(uplo, op, diag, n, a, x); }
  double norm(char kind, DArray work) const { return dlantr(kind, uplo, diag, n, n, a, work); }
  // y := beta y - A x
  void subtract_symmetric(CVec x, double beta, DVec y) const { blas::xdsymv(uplo, n, -1, a, x, beta, y); }
  FullTriangle part(idx first, idx order) const { return {uplo, diag, order, a.from(first, first)}; }
};

struct PackedTriangle : Triangle {
  CArray ap;

  PackedTriangle(Uplo uplo, Diag diag, idx n, CArray ap) : Triangle(packed(uplo, diag, n, ap)), ap(ap) {}
  void multiply(Op op, DArray x) const { blas::dtpmv(uplo, op, diag, n, ap.p, x); }
  void solve(Op op, DArray x) const { blas::dtpsv(uplo, op, diag, n, ap.p, x); }
  double norm(char kind, DArray work) const { return dlantp(kind, uplo, diag, n, ap, work); }
  void subtract_symmetric(CVec x, double beta, DVec y) const { blas::dspmv(uplo, n, -1, ap.p, x, beta, y); }
  // It must begin an upper triangle or end a lower one.
  PackedTriangle part(idx first, idx order) const { return {uplo, diag, order, &diagonal(first)}; }
};

struct BandTriangle : Triangle {
  CMat ab;
  bool in_strips = false;  // in a reproducibility mode: it solves for many right-hand sides by padded panels

  BandTriangle(Uplo uplo, Diag diag, idx n, idx kd, CMat ab)
      : Triangle(band(uplo, diag, n, kd, ab)), ab(ab) {}
  void multiply(Op op, DArray x) const { blas::dtbmv(uplo, op, diag, n, width, ab, x); }
  void solve(Op op, DArray x) const { blas::dtbsv(uplo, op, diag, n, width, ab, x); }
  double norm(char kind, DArray work) const { return dlantb(kind, uplo, diag, n, width, ab, work); }
  void subtract_symmetric(CVec x, double beta, DVec y) const {
    blas::dsbmv(uplo, n, width, -1, ab, x, beta, y);
  }
};

}  // namespace lapack
