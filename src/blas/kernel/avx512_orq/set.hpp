// AVX-512 Foundation.
#pragma once

namespace {

struct Set {
  static constexpr int lanes = 8;      // doubles in a vector
  static constexpr bool fused = true;  // a * b + c rounds once
};

}  // namespace
