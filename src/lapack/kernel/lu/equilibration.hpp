// Scale factors that bring the largest entry of every row and column of diag(r) A diag(c) near 1.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// rowcnd and colcnd are the smallest factor divided by the largest, amax the largest entry of A. A positive
// result i tells a row of zeros, or m + i a column of zeros.
Info dgeequ(idx m, idx n, CMat a, DArray r, DArray c, double& rowcnd, double& colcnd, double& amax);
// The same with powers of two, which round nothing.
Info dgeequb(idx m, idx n, CMat a, DArray r, DArray c, double& rowcnd, double& colcnd, double& amax);

// Scales A where that is worth it; equed tells whether its rows (R), columns (C), both (B) or none (N).
void dlaqge(idx m, idx n, DMat a, CArray r, CArray c, double rowcnd, double colcnd, double amax, char& equed);

// The same three in band storage, with kl diagonals below the main one and ku above it.
Info dgbequ(idx m, idx n, idx kl, idx ku, CMat ab, DArray r, DArray c, double& rowcnd, double& colcnd,
            double& amax);
Info dgbequb(idx m, idx n, idx kl, idx ku, CMat ab, DArray r, DArray c, double& rowcnd, double& colcnd,
             double& amax);
void dlaqgb(idx m, idx n, idx kl, idx ku, DMat ab, CArray r, CArray c, double rowcnd, double colcnd,
            double amax, char& equed);

}  // namespace lapack
