// Who takes a step of a factorization.
#pragma once

#include "base/views.hpp"

namespace lapack {

struct Worker {
  idx thread = 0;      // its rank in the team, which the progress handler hears
  bool alone = false;  // keeps even large steps from the threaded BLAS, as every member of a team must
};

}  // namespace lapack
