// SSSE3.
#pragma once

namespace {

struct Set {
  static constexpr int lanes = 2;             // doubles in a vector
  static constexpr bool fused = false;        // a * b + c rounds once
  static constexpr bool aligned_sums = true;  // the order of some sums follows the 16-byte alignment

  // For speed alone: as many numbers of A stay in the second cache, as many columns of B in the third.
  static constexpr int cached_of_a = 160 * 256, cached_columns = 4080;
};

}  // namespace
