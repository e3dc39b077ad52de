// The largest of some numbers. A NaN replaces every number and no number replaces it.
#pragma once

namespace lapack {

struct Largest {
  double value = 0;

  void take(double candidate) {
    if (value < candidate || candidate != candidate) value = candidate;
  }
};

}  // namespace lapack
