// The passes over a general matrix that find its scale factors and apply them. The maxima pass over NaNs.
#pragma once

#include "lapack/base/band.hpp"
#include "lapack_ps/table.hpp"

#define SCALING_KERNELS(K)                                                  \
  /* r(i) := the largest |a(i, j)| */                                       \
  K(row_maxima, void, const Banded<const double>& a, DArray r)              \
  /* c(j) := the largest r(i) |a(i, j)| */                                  \
  K(column_maxima, void, const Banded<const double>& a, CArray r, DArray c) \
  /* a(i, j) := r(i) a(i, j) c(j); a null array stands for factors of 1 */  \
  K(scale_rows_and_columns, void, const Banded<double>& a, CArray r, CArray c)

LAPACK_TABLE(Scaling, scaling, SCALING_KERNELS)
