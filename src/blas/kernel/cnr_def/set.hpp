// SSE2, with sums that do not follow the alignment of the data.
#pragma once

namespace {

struct Set {
  static constexpr int lanes = 2;              // doubles in a vector
  static constexpr bool fused = false;         // a * b + c rounds once
  static constexpr bool aligned_sums = false;  // the order of some sums follows the 16-byte alignment
  static constexpr bool leaves_columns_to_driver = true;  // of a matrix product, beyond its last four
};

}  // namespace
