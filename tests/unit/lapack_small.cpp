// The factorizations of small systems, by the kernels of each processor.
#include <gtest/gtest.h>

#include <vector>

#include "support/lapack_sets.hpp"

namespace {

constexpr double smallest = 0x1p-970;

TEST(SmallKernels, CompletePivotingTakesTheLastOfTheLargest) {
  struct Case {
    idx n;
    std::vector<double> a;
    idx info;
    std::vector<double> factors;
    std::vector<idx> ipiv, jpiv;
  };
  const Case cases[]{
      {0, {}, 0, {}, {}, {}},
      {1, {0}, 0, {0}, {1}, {1}},
      {2, {1, 3, 2, 4}, 0, {4, 0.5, 3, -0.5}, {2, 2}, {2, 2}},
      {2, {1, -1, 1, 1}, 0, {1, 1, -1, 2}, {2, 2}, {2, 2}},
      {3, std::vector<double>(9), 3, {smallest, 0, 0, 0, smallest, 0, 0, 0, smallest}, {3, 3, 3}, {3, 3, 3}},
      {2, {0x1p60, 0, 0, 1}, 2, {0x1p60, 0, 0, 0x1p8}, {1, 2}, {1, 2}}};
  for (const LapackKernelSet& set : lapack_kernel_sets())
    for (const Case& c : cases) {
      SCOPED_TRACE(testing::Message() << set.name << " case " << &c - cases);
      std::vector<double> a = c.a;
      std::vector<idx> ipiv(c.n), jpiv(c.n);
      EXPECT_EQ(set.small.dgetc2(c.n, {a.data(), c.n}, ipiv.data(), jpiv.data()), c.info);
      EXPECT_EQ(a, c.factors);
      EXPECT_EQ(ipiv, c.ipiv);
      EXPECT_EQ(jpiv, c.jpiv);
    }
}

}  // namespace
