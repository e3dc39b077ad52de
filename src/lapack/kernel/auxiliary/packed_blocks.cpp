// Blocks of packed triangles in full storage, where the matrix products can reach them.
#include "blas/blas.hpp"
#include "lapack/base/triangle.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"

namespace lapack {
namespace {

// copy(how many, place in the packed triangle, row and column in the block) for each column of the block.
template <class Copy>
void stored_columns(Uplo uplo, idx n, idx row, idx column, idx rows, idx columns, Copy copy) {
  for (idx j = column; j < column + columns; ++j) {
    const idx first = uplo == Upper ? row : max(row, j), last = min(row + rows - 1, uplo == Upper ? j : n);
    if (first <= last)
      copy(last - first + 1, packed_place(uplo, n, first, j), first - row + 1, j - column + 1);
  }
}

}  // namespace

void dppunpack(Uplo uplo, CArray ap, idx n, idx row, idx column, idx rows, idx columns, DMat a) {
  stored_columns(uplo, n, row, column, rows, columns,
                 [&](idx count, idx at, idx i, idx j) { blas::xdcopy(count, ap.from(at), a.down(i, j)); });
}

void dpppack(Uplo uplo, DArray ap, idx n, idx row, idx column, idx rows, idx columns, CMat a) {
  stored_columns(uplo, n, row, column, rows, columns,
                 [&](idx count, idx at, idx i, idx j) { blas::xdcopy(count, a.down(i, j), ap.from(at)); });
}

}  // namespace lapack
