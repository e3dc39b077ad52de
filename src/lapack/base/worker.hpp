// Who takes a step of a factorization.
#pragma once

#include "base/views.hpp"

namespace lapack {

// Work of fewer multiplications stays on one thread. At orders 40 to 100 the threaded BLAS is up to eight
// times slower.
inline constexpr double least_for_a_team = 4e6;

// How many of the threads such work pays for. Each needs some 50 microseconds of it.
inline idx threads_for(double multiplications, idx most) {
  return multiplications < least_for_a_team ? 1 : idx(min(double(most), multiplications / 1e6));
}

// So many multiplications take as long as to copy an entry, or to add it to its row's sum.
inline constexpr double work_of_entry = 4;

struct Worker {
  idx thread = 0;      // its rank in the team, which the progress handler hears
  bool alone = false;  // keeps even large steps from the threaded BLAS, as every member of a team must

  // Whether a step of m n k multiplications goes to the threaded BLAS.
  bool shares(idx m, idx n, idx k) const {
    return !alone && double(m) * double(n) * double(k) > least_for_a_team;
  }
};

// For a reduction that passes over its m x n matrix for every column. While that fits one core's caches a
// team only moves it about: at order 200 eight threads took five times as long as one.
inline bool outgrows_one_core(idx m, idx n) { return double(m) * double(n) > 2e5; }

}  // namespace lapack
