// Many numbers folded into one, as every norm does it.
#pragma once

#include "base/views.hpp"

namespace lapack {

// The largest of some numbers. A NaN replaces every number and no number replaces it.
struct Largest {
  double value = 0;

  INLINE void take(double candidate) {
    if (value < candidate || candidate != candidate) value = candidate;
  }
};

// Lets scale^2 * sum grow by the squares of x(1) ... x(n), none of which is formed by itself.
void dlassq(idx n, CVec x, double& scale, double& sum);

}  // namespace lapack
