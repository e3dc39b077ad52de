// Who takes a step of a factorization.
#pragma once

#include "base/views.hpp"

namespace lapack {

struct Worker {
  idx thread = 0;      // its rank in the team, which the progress handler hears
  bool alone = false;  // keeps even large steps from the threaded BLAS, as every member of a team must

  // Whether a step of m n k multiplications goes to the threaded BLAS. At orders 40 to 100 that is up to
  // eight times slower than one thread.
  bool shares(idx m, idx n, idx k) const { return !alone && double(m) * double(n) * double(k) > 4e6; }
};

// For a reduction that passes over its m x n matrix for every column. While that fits one core's caches a
// team only moves it about: at order 200 eight threads took five times as long as one.
inline bool outgrows_one_core(idx m, idx n) { return double(m) * double(n) > 2e5; }

}  // namespace lapack
