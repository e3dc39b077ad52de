// The inverse from the Bunch-Kaufman factors. It grows by a block of D at a time, from the one that was
// factored last. With X the inverse of the rest and L the block's multipliers:
//
//   [ inv(D) + L' X L       ]
//   [      -X L           X ]
#include <cmath>

#include "lapack/kernel/indefinite/indefinite.hpp"
#include "lapack/kernel/indefinite/pivots.hpp"
#include "lapack/kernel/triangular/storage.hpp"

namespace lapack {
namespace {

void invert_block(const WritableTriangle& a, const PivotBlock& block) {
  double &low = a(block.low(), block.low()), &high = a(block.high(), block.high()),
         &beside = a(block.inner, block.outer);
  if (block.single()) {
    low = 1 / low;
    return;
  }
  const double size = std::abs(beside), p = low / size, q = high / size;
  const double divisor = size * (1 - p * q);  // the determinant is -size times it
  low = 0 - q / divisor;                      // never -0
  high = 0 - p / divisor;
  beside = beside / size / divisor;
}

template <class Storage>
Info invert(const Storage& factor, Array<const idx> ipiv, DArray work) {
  const WritableTriangle a(factor);
  const Pivots pivots{a.uplo, a.n, ipiv};
  if (const idx zero = pivots.first_zero(a)) return zero;
  pivots.each_block(pivots.all(), Trans, [&](const PivotBlock& block) {
    invert_block(a, block);
    const Span rest = pivots.rest(block.columns());
    if (rest.n == 0) return;
    const auto column = [&](idx k) { return DVec{&a(rest.from + 1, k)}; };
    const auto border = [&](idx k) {
      blas::xdcopy(rest.n, column(k), work);
      factor.part(rest.from + 1, rest.n).subtract_symmetric(work, 0, column(k));
      a(k, k) -= blas::xddot(rest.n, work, column(k));
    };
    border(block.inner);
    if (!block.single()) {
      a(block.inner, block.outer) -= blas::xddot(rest.n, column(block.inner), column(block.outer));
      border(block.outer);
    }
    a.interchange(block.inner, block.partner, min(block.low(), rest.from + 1), max(block.high(), rest.end()));
  });
  return 0;
}

}  // namespace

Info dsytri(char uplo, idx n, DMat a, Array<const idx> ipiv, DArray work) {
  if (Info bad = first_wrong("DSYTRI", {letter<Uplo>(uplo, 1), size(n, 2), holds(a, n, 4)})) return bad;
  return invert(FullTriangle(as<Uplo>(uplo), NonUnit, n, a), ipiv, work);
}

Info dsptri(char uplo, idx n, DArray ap, Array<const idx> ipiv, DArray work) {
  if (Info bad = first_wrong("DSPTRI", {letter<Uplo>(uplo, 1), size(n, 2)})) return bad;
  return invert(PackedTriangle(as<Uplo>(uplo), NonUnit, n, ap), ipiv, work);
}

}  // namespace lapack
