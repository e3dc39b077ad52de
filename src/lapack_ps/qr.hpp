// The innermost step of the QR factorization; it has no outer form.
#pragma once

#include "lapack_ps/table.hpp"

// One pass over m rows of n <= qr_leaf_columns columns, which count from 0: column j is multiplied by
// `scale`, and y[c] times the result is added to every column c behind it. sums[c] then gets the product of
// the columns c and j + 1, if there is one, over all but the first `unsummed` rows.
#define QR_KERNELS(K) \
  K(qr_pass, void, idx m, idx unsummed, idx n, idx j, DMat a, double scale, const double* y, double* sums)

LAPACK_TABLE(Qr, qr, QR_KERNELS)

namespace lapack::ps {

inline constexpr int qr_leaf_columns = 8;

}  // namespace lapack::ps
