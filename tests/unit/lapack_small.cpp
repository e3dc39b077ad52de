// The factorizations of small systems, by the kernels of each processor.
#include <gtest/gtest.h>

#include <vector>

#include "lapack_ps/lu.hpp"
#include "lapack_ps/small.hpp"
#include "support/lapack_sets.hpp"

namespace {

// Checks the small factorizations against factors known beforehand and compares them exactly.
// Complete pivoting runs through a table of matrices with ties and vanishing pivots, for which
// this constant is the replacement when the whole matrix is zero. The LU kernels get products of
// chosen factors, which they have to take apart again.
constexpr double smallest = 0x1p-970;

TEST(SmallKernels, CompletePivotingTakesTheLastOfTheLargest) {
  struct Case {
    idx n;
    std::vector<double> a;
    idx info;
    std::vector<double> factors;
    std::vector<idx> ipiv, jpiv;
  };
  // Matrices are stored by columns. For {1, 3, 2, 4} the pivot 4 moves to the front by exchanging
  // both rows and both columns, the multiplier is 2 / 4 = 0.5 and the last pivot 1 - 0.5 * 3 =
  // -0.5. In the last case 1 is too small beside 0x1p60 and is raised to 0x1p8, which info reports
  // by its position.
  const Case cases[]{
      {0, {}, 0, {}, {}, {}},
      {1, {0}, 1, {smallest}, {1}, {1}},
      {2, {1, 3, 2, 4}, 0, {4, 0.5, 3, -0.5}, {2, 2}, {2, 2}},
      {2, {1, -1, 1, 1}, 0, {1, 1, -1, 2}, {2, 2}, {2, 2}},
      {3, std::vector<double>(9), 3, {smallest, 0, 0, 0, smallest, 0, 0, 0, smallest}, {3, 3, 3}, {3, 3, 3}},
      {2, {0x1p60, 0, 0, 1}, 2, {0x1p60, 0, 0, 0x1p8}, {1, 2}, {1, 2}}};
  for (const auto& set : SETS_OF(small))
    for (const Case& c : cases) {
      SCOPED_TRACE(testing::Message() << set.name << " case " << &c - cases);
      std::vector<double> a = c.a;
      std::vector<idx> ipiv(c.n), jpiv(c.n);
      EXPECT_EQ(set->dgetc2(c.n, {a.data(), c.n}, ipiv.data(), jpiv.data()), c.info);
      EXPECT_EQ(a, c.factors);
      EXPECT_EQ(ipiv, c.ipiv);
      EXPECT_EQ(jpiv, c.jpiv);
    }
}

// L holds eighths and U small integers with powers of two on its diagonal, so every step is exact. The rows
// of L U are turned round, which the pivots must undo.
TEST(SmallKernels, LeavesAndUpdatesFindExactFactors) {
  // The multipliers stay at or below 6/8 in size, so each pivot is the strict maximum of its
  // column and there is only one right choice.
  const auto factor = [](idx i, idx j) {
    return i > j    ? double((i * i + 3 * j) % 13 - 6) / 8
           : i == j ? (i % 2 ? 2 : -4)
                    : double((i + 2 * j) % 5 - 2);
  };
  struct Case {
    idx m, k, n;  // rows; columns of the panel and beside it
  };
  for (const auto& set : SETS_OF(lu))
    for (const auto [m, k, n] :
         {Case{1, 1, 0}, {10, 10, 0}, {45, 7, 0}, {8, 8, 3}, {71, 8, 13}, {463, 96, 21}}) {
      SCOPED_TRACE(testing::Message() << set.name << ' ' << m << " x " << k << " and " << n);
      // One more row than needed, filled with zeros, shows writes below the matrix.
      std::vector<double> memory((m + 1) * (k + n));
      const DMat a{memory.data(), m + 1};
      const bool leaf = n == 0;
      for (idx j = 1; j <= k + n; ++j)
        for (idx i = 1; i <= m; ++i) {
          // The unit diagonal of L contributes the entry of U itself. Right of the panel the start
          // is what the update must leave: U in the first k rows, the remainder below.
          double sum = i <= j || j > k ? factor(i, j) : 0;
          for (idx q = 1; q <= min(min(i - 1, j), k); ++q) sum += factor(i, q) * factor(q, j);
          a(leaf ? m + 1 - i : i, j) = leaf || j > k ? sum : factor(i, j);
        }
      std::vector<idx> ipiv(k), row(m);
      // Tells which row of the factors lies at each position. For m = 10 it begins 10, 9, 8, and
      // the first pivot 10 brings row 1 to the top.
      for (idx i = 0; i < m; ++i) row[i] = leaf ? m - i : i + 1;
      if (leaf) EXPECT_EQ(set->lu_leaf(m, k, a, ipiv.data()), 0);
      else set->lu_update(m, n, k, a, a.from(1, k + 1));
      // The interchanges are replayed in order, since each one refers to the positions left by
      // those before.
      for (idx j = 0; leaf && j < k; ++j) std::swap(row[j], row.at(ipiv[j] - 1));
      int wrong = 0;
      for (idx j = 1; j <= k + n; ++j)
        for (idx i = 1; i <= m + 1; ++i) wrong += a(i, j) != (i <= m ? factor(row[i - 1], j) : 0);
      EXPECT_EQ(wrong, 0);
    }
}

}  // namespace
