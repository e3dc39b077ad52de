// The product of a triangle with its transpose, in its place: the second half of an inverse from a Cholesky
// factor. For a lower triangle, and transposed for an upper one:
//
//   [ P    ]' [ P    ]   [ P' P + Q' Q        ]
//   [ Q  R ]  [ Q  R ] = [ R' Q          R' R ]
#include "blas/blas.hpp"
#include "lapack/kernel/triangular/triangular.hpp"

namespace lapack {
namespace {

constexpr idx by_columns = 16;  // up to this order

void multiply_small(Uplo uplo, idx n, DMat a) {
  const bool lower = uplo == Lower;
  for (idx i = 1; i <= n; ++i) {
    const double diagonal = a(i, i);
    const DVec before = lower ? a.right(i, 1) : a.down(1, i), own = lower ? a.down(i, i) : a.right(i, i);
    a(i, i) = blas::xddot(n - i + 1, own, own);
    if (i == n) blas::dscal(i - 1, diagonal, before);
    else if (lower) blas::xdgemv(Trans, n - i, i - 1, 1, a.from(i + 1, 1), own.from(2), diagonal, before);
    else blas::xdgemv(NoTrans, i - 1, n - i, 1, a.from(1, i + 1), own.from(2), diagonal, before);
  }
}

void multiply(Uplo uplo, idx n, DMat a) {
  if (n <= by_columns) return multiply_small(uplo, n, a);
  const idx half = round_up(n / 2, by_columns), rest = n - half;
  const bool lower = uplo == Lower, shared = n >= inverse_worth_parts;
  const DMat q = lower ? a.from(half + 1, 1) : a.from(1, half + 1), r = a.from(half + 1, half + 1);
  const auto trmm = shared ? blas::dtrmm : blas::xdtrmm.call;
  multiply(uplo, half, a);
  (shared ? blas::dsyrk : blas::xdsyrk.call)(uplo, lower ? Trans : NoTrans, half, rest, 1, q, 1, a);
  if (lower) trmm(Left, Lower, Trans, NonUnit, rest, half, 1, r, q);
  else trmm(Right, Upper, Trans, NonUnit, half, rest, 1, r, q);
  multiply(uplo, rest, r);
}

}  // namespace

Info dlauum(char uplo, idx n, DMat a) {
  if (Info bad = first_wrong("DLAUUM", {letter<Uplo>(uplo, 1), size(n, 2), holds(a, n, 4)})) return bad;
  multiply(as<Uplo>(uplo), n, a);
  return 0;
}

Info dlauu2(char uplo, idx n, DMat a) {
  if (Info bad = first_wrong("DLAUU2", {letter<Uplo>(uplo, 1), size(n, 2), holds(a, n, 4)})) return bad;
  multiply_small(as<Uplo>(uplo), n, a);
  return 0;
}

}  // namespace lapack
