#include "lapack/kernel/schur/complex.hpp"

#include "blas/blas.hpp"

namespace lapack::schur {

void Parts::scale(idx first, idx last, double factor) const {
  for (idx part = 1; part <= count; ++part) blas::dscal(last - first + 1, factor, columns.down(first, part));
}

}  // namespace lapack::schur
