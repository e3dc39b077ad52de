// Triangular matrices in full, packed and band storage, so that one algorithm serves all three.
#pragma once

#include "blas/blas.hpp"
#include "lapack/kernel/norms/norms.hpp"

namespace lapack {

// The entries of one column in the rows row ... row + n - 1.
struct Column {
  const double* p;
  idx row, n;
};

// What an algorithm sees of the storage. The entries beside a diagonal one stand just before it in an upper
// triangle and just after it in a lower one.
struct Triangle {
  Uplo uplo;
  Diag diag;
  idx n;
  idx width;            // how many entries there are beside a diagonal one, at most
  const double* first;  // the first diagonal entry
  idx step, bend;       // from diagonal entry j to the next one: step + j * bend

  const double& diagonal(idx j) const { return first[(j - 1) * step + j * (j - 1) / 2 * bend]; }
  double pivot(idx j) const { return diag == Unit ? 1 : diagonal(j); }
  Column beside(idx j) const {
    const idx length = min(width, uplo == Upper ? j - 1 : n - j);
    return uplo == Upper ? Column{&diagonal(j) - length, j - length, length}
                         : Column{&diagonal(j) + 1, j + 1, length};
  }
};

struct FullTriangle : Triangle {
  CMat a;

  FullTriangle(Uplo uplo, Diag diag, idx n, CMat a)
      : Triangle{uplo, diag, n, n - 1, a.p, a.ld + 1, 0}, a(a) {}
  void multiply(Op op, DArray x) const { blas::xdtrmv(uplo, op, diag, n, a, x); }
  void solve(Op op, DArray x) const { blas::dtrsv(uplo, op, diag, n, a, x); }
  double norm(char kind, DArray work) const { return dlantr(kind, uplo, diag, n, n, a, work); }
};

struct PackedTriangle : Triangle {
  CArray ap;

  PackedTriangle(Uplo uplo, Diag diag, idx n, CArray ap)
      : Triangle{uplo, diag, n, n - 1, ap.p, uplo == Upper ? 1 : n + 1, uplo == Upper ? 1 : -1}, ap(ap) {}
  void multiply(Op op, DArray x) const { blas::dtpmv(uplo, op, diag, n, ap.p, x); }
  void solve(Op op, DArray x) const { blas::dtpsv(uplo, op, diag, n, ap.p, x); }
  double norm(char kind, DArray work) const { return dlantp(kind, uplo, diag, n, ap, work); }
};

struct BandTriangle : Triangle {
  CMat ab;

  BandTriangle(Uplo uplo, Diag diag, idx n, idx kd, CMat ab)
      : Triangle{uplo, diag, n, kd, ab.p + (uplo == Upper ? kd : 0), ab.ld, 0}, ab(ab) {}
  void multiply(Op op, DArray x) const { blas::dtbmv(uplo, op, diag, n, width, ab, x); }
  void solve(Op op, DArray x) const { blas::dtbsv(uplo, op, diag, n, width, ab, x); }
  double norm(char kind, DArray work) const { return dlantb(kind, uplo, diag, n, width, ab, work); }
};

}  // namespace lapack
