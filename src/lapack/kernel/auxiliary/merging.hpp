// What the divide-and-conquer methods for eigenvalues and for singular values share.
#pragma once

#include <array>
#include <atomic>
#include <limits>

#include "lapack/base/worker.hpp"
#include "serv/helpers.hpp"

namespace lapack {

// What a secular equation takes for each pair of a root and a pole, in multiplications: to find the root, and
// then for each pass over all pairs.
inline constexpr double work_of_root = 200, work_of_pair = 32;

// Deals the tasks 1 ... n, such as roots or the merges of a level, in turn to a team. task(i) tells whether
// it failed; the first that did is returned, or 0. `work` is that of all.
template <class Task>
idx first_failure(idx parts, idx n, double work, Task task) {
  constexpr idx None = std::numeric_limits<idx>::max();
  std::atomic<idx> first = None;
  parallel(min(parts, n), work, [&](Team team) {
    for (idx i = 1 + team.rank; i <= n; i += team.size)
      if (task(i)) {
        for (idx seen = first; i < seen && !first.compare_exchange_weak(seen, i);) {
        }
        break;
      }
  });
  return first == None ? 0 : first.load();
}

// Calls place(j, position) for the columns first ... last, so that those of type(j) = 1 come first, then
// those of the types 2, 3 and 4, each in their old order. Returns how many there are of each type.
template <class Type, class Place>
std::array<idx, 4> group_by_type(idx first, idx last, Type type, Place place) {
  std::array<idx, 4> count{}, next{first};
  for (idx j = first; j <= last; ++j) ++count[type(j) - 1];
  for (int t = 1; t < 4; ++t) next[t] = next[t - 1] + count[t - 1];
  for (idx j = first; j <= last; ++j) place(j, next[type(j) - 1]++);
  return count;
}

}  // namespace lapack
