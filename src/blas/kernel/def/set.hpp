// SSE2.
#pragma once

namespace {

struct Set {
  static constexpr int lanes = 2;             // doubles in a vector
  static constexpr bool fused = false;        // a * b + c rounds once
  static constexpr bool aligned_sums = true;  // the order of some sums follows the 16-byte alignment
};

}  // namespace
