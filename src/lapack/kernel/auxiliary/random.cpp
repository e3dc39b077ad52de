#include "lapack/kernel/auxiliary/random.hpp"

#include <cmath>
#include <cstdint>
#include <numbers>

namespace lapack {
namespace {

// The multiplicative congruential generator modulo 2^48.
double next(Array<idx> seed) {
  std::uint64_t state = 0;
  for (idx i = 1; i <= 4; ++i) state = state * 4096 + std::uint64_t(seed(i));
  state = state * 33952834046453 % (std::uint64_t{1} << 48);
  for (idx i = 1; i <= 4; ++i) seed(i) = idx(state >> 12 * (4 - i) & 4095);
  return double(state) * 0x1p-48;
}

}  // namespace

void dlaruv(Array<idx> seed, idx n, DArray x) { dlarnv(1, seed, min(n, 128), x); }

void dlarnv(idx distribution, Array<idx> seed, idx n, DArray x) {
  for (idx i = 1; i <= n; ++i) {
    const double u = next(seed);
    if (distribution == 1) x(i) = u;
    if (distribution == 2) x(i) = 2 * u - 1;
    if (distribution == 3) x(i) = std::sqrt(-2 * std::log(u)) * std::cos(2 * std::numbers::pi * next(seed));
  }
}

}  // namespace lapack
