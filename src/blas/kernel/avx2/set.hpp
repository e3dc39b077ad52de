// AVX2 with fused multiply-add.
#pragma once

namespace {

struct Set {
  static constexpr int lanes = 4;              // doubles in a vector
  static constexpr bool fused = true;          // a * b + c rounds once
  static constexpr bool aligned_sums = false;  // the order of some sums follows the 16-byte alignment
};

}  // namespace
