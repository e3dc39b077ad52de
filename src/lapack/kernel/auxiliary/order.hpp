// Putting numbers and columns into order.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// Sorts increasingly (I) or decreasingly (D). With NaNs it still ends, and stays within the array.
Info dlasrt(char id, idx n, DArray d);
// The places of a(1 : n1 + n2) in increasing order. Its two parts are sorted: increasingly if their step is
// 1, decreasingly if it is -1. Of equal numbers those of the first part come first.
void dlamrg(idx n1, idx n2, CArray a, idx step1, idx step2, Array<idx> index);
// Column k(j) moves to column j (forward), or column j to k(j). k is changed meanwhile.
void dlapmt(bool forward, idx m, idx n, DMat x, Array<idx> k);

}  // namespace lapack
