// Operands at chosen addresses, for results that may follow them.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <vector>

// From -1 to 1, with all bits at work.
inline std::vector<double> full_mantissas(std::size_t n, std::uint64_t seed) {
  std::vector<double> v(n);
  for (double& x : v) x = std::int64_t(seed = seed * 6364136223846793005 + 1442695040888963407) * 0x1p-63;
  return v;
}

// Four bytes put doubles off the 8-byte grid. The processor does not mind, but the sanitizer does.
constexpr int off_grid = __has_feature(undefined_behavior_sanitizer) ? 0 : 4;

inline int phase(const void* p, int bytes) { return reinterpret_cast<std::uintptr_t>(p) % bytes; }

// A copy of v that begins `bytes` behind a multiple of 64.
class Placed {
 public:
  Placed(const std::vector<double>& v, int bytes) : memory_(8 * v.size() + 128), size_(v.size()) {
    p = static_cast<double*>(
        std::memcpy(&memory_[64 - phase(memory_.data(), 64) + bytes], v.data(), 8 * size_));
  }
  Placed(const Placed&) = delete;

  std::vector<double> values() const {
    std::vector<double> v(size_);
    std::memcpy(v.data(), p, 8 * size_);
    return v;
  }
  double* p;

 private:
  std::vector<char> memory_;
  std::size_t size_;
};

// Tells zeros of different signs apart, and no two NaNs.
inline std::vector<std::uint64_t> bits(const std::vector<double>& v) {
  std::vector<std::uint64_t> all;
  for (const double x : v) all.push_back(std::isnan(x) ? -1 : std::bit_cast<std::uint64_t>(x));
  return all;
}
