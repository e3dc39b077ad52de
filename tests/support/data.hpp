// Operands for the tests.
#pragma once

#include <cstdint>
#include <vector>

// Small integers: whatever the order of a sum, it is exact.
inline std::vector<double> integers(std::size_t n, std::uint32_t seed = 1) {
  std::vector<double> v(n);
  for (double& x : v) x = int((seed = seed * 1664525 + 1013904223) >> 28) - 8;
  return v;
}
