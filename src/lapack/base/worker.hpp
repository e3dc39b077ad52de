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

}  // namespace lapack
