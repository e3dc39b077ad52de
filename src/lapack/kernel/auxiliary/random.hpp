// Pseudo-random numbers, the same on every machine. The seed holds the four digits to base 4096 of an odd
// number of 48 bits, the highest first; a call moves it on.
#pragma once

#include "base/views.hpp"

namespace lapack {

// min(n, 128) numbers, evenly spread between 0 and 1.
void dlaruv(Array<idx> seed, idx n, DArray x);
// n numbers: evenly spread between 0 and 1 (distribution 1) or -1 and 1 (2), or standard normal (3).
void dlarnv(idx distribution, Array<idx> seed, idx n, DArray x);

}  // namespace lapack
