// The secular equation 1 / rho + sum z(j)^2 / (d(j)^2 - sigma^2) = 0, whose roots are the singular values of
// a merge (kernel/bidiagonal/divide.hpp). The poles ascend from d(1) >= 0, and rho > 0.
#pragma once

#include "lapack_ps/table.hpp"

#define SINGULAR_KERNELS(K)                                                                                 \
  /* Root i, with delta = d - sigma and sum = d + sigma free of cancellation. 1: it does not converge. */   \
  K(dlasd4, Info, idx n, idx i, CArray d, CArray z, DArray delta, double rho, double& sigma, DArray sum)    \
  /* The rest have no outer forms. Rows first to last of the z^2 for which the computed roots are exact: */ \
  /* from the delta and sum of all k roots, and the factor of root j alone. */                              \
  K(squared_weights, void, idx k, idx first, idx last, CArray d, CMat delta, CMat sum, DArray w)            \
  K(weigh_by_root, void, idx j, idx first, idx last, CArray d, CArray delta, CArray sum, DArray w)          \
  /* Turns delta and sum of a root into its left and right vector, not normalised. */                       \
  K(vectors_of_root, void, idx k, CArray d, CArray z, DArray delta, DArray sum)                             \
  /* Either vector of root j from its distances to d(j) and d(j+1). */                                      \
  K(vector_from_gaps, void, Side side, idx k, idx j, CArray d, CArray z, double sigma, double difl,         \
    double difr, DArray x)                                                                                  \
  K(divide_by, void, idx n, double divisor, DArray x)

LAPACK_TABLE(Singular, singular, SINGULAR_KERNELS)
