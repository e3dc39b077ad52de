// The sort for values that have something heavy attached, such as eigenvectors: at most n - 1 exchanges.
#pragma once

#include <functional>
#include <utility>

#include "base/views.hpp"

namespace lapack {

// Sorts d(1) ... d(n), ascending unless `before` says otherwise, and calls exchanged(i, k), i < k, for each
// exchange. Of equal candidates the first is taken.
template <class Exchanged, class Before = std::less<>>
void selection_sort(idx n, DArray d, Exchanged exchanged, Before before = {}) {
  for (idx i = 1; i < n; ++i) {
    idx k = i;
    double best = d(i);
    for (idx j = i + 1; j <= n; ++j)
      if (before(d(j), best)) best = d(k = j);
    if (k == i) continue;
    std::swap(d(i), d(k));
    exchanged(i, k);
  }
}

}  // namespace lapack
