// The norm kernels of each processor.
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>
#include <string>

#include "lapack_ps/norms.hpp"
#include "support/lapack_sets.hpp"

namespace {

struct Full {
  idx m, n;
  std::vector<double> a;
  Full(idx m, idx n) : m(m), n(n), a((m + 1) * n) {
    std::mt19937 random(7);
    std::uniform_real_distribution<double> entry(-1, 1);
    for (double& x : a) x = entry(random);
  }
  CMat view() const { return {a.data(), m + 1}; }
};

// By one loop over all entries; `entry` knows which half of a symmetric matrix is stored.
template <class Entry>
double plain_norm(char norm, idx m, idx n, Entry entry) {
  std::vector<long double> rows(m), columns(n);
  long double largest = 0, squares = 0;
  for (idx j = 1; j <= n; ++j)
    for (idx i = 1; i <= m; ++i) {
      const long double x = std::abs(entry(i, j));
      rows[i - 1] += x;
      columns[j - 1] += x;
      squares += x * x;
      largest = std::max(largest, x);
    }
  if (norm == 'M') return double(largest);
  if (norm == 'F') return double(std::sqrt(squares));
  const auto& sums = norm == 'I' ? rows : columns;
  return double(*std::max_element(sums.begin(), sums.end()));
}

TEST(NormKernels, AgreeWithAPlainLoop) {
  for (const auto& set : SETS_OF(norms))
    for (const idx m : {1, 2, 7, 16, 33, 200}) {
      const Full full(m, 5), square(m, m);
      std::vector<double> work(m + 1, 99);
      for (const char norm : {'M', '1', 'I', 'F'}) {
        SCOPED_TRACE(std::string(set.name) + " norm " + norm + " of order " + std::to_string(m));
        const auto close = [](double got, double wanted) { EXPECT_NEAR(got / wanted, 1, 1e-14); };
        close(set->xdlange(norm, m, 5, full.view(), work.data()), plain_norm(norm, m, 5, full.view()));
        for (const char uplo : {'U', 'L'})
          close(set->xdlansy(norm, uplo, m, square.view(), work.data()),
                plain_norm(norm, m, m, [&](idx i, idx j) {
                  return (i < j) == (uplo == 'U') ? square.view()(i, j) : square.view()(j, i);
                }));
        EXPECT_EQ(work[m], 99);
      }
      EXPECT_EQ(set->xdlange('X', m, 5, full.view(), work.data()), 0);
    }
}

TEST(NormKernels, KeepANaN) {
  constexpr double nan = std::numeric_limits<double>::quiet_NaN(),
                   infinite = std::numeric_limits<double>::infinity();
  for (const auto& set : SETS_OF(norms))
    for (const idx place : {1, 20, 41}) {
      Full square(41, 41);
      std::vector<double> work(41);
      square.a[0] = infinite;
      EXPECT_EQ(set->xdlange('M', 41, 41, square.view(), work.data()), infinite);
      DMat{square.a.data(), 42}(place, place) = nan;
      for (const char norm : {'M', '1', 'I', 'F'}) {
        EXPECT_TRUE(std::isnan(set->xdlange(norm, 41, 41, square.view(), work.data())));
        for (const char uplo : {'U', 'L'})
          EXPECT_TRUE(std::isnan(set->xdlansy(norm, uplo, 41, square.view(), work.data())))
              << set.name << ' ' << norm << uplo << ' ' << place;
      }
    }
}

TEST(NormKernels, AddAColumnInTheOrderOfTheirSet) {
  Full columns(6, 50);
  for (double& x : columns.a) x = std::abs(x);
  for (const auto& set : SETS_OF(norms))
    for (idx j = 1; j <= 50; ++j) {
      const std::string name = set.name;
      const double* e = &columns.view()(1, j);
      const double wanted = name == "avx512_orq"      ? ((e[0] + e[4]) + e[2]) + ((e[1] + e[5]) + e[3])
                            : name.starts_with("avx") ? ((e[0] + e[2]) + (e[1] + e[3])) + (e[4] + e[5])
                                                      : ((e[0] + e[2]) + e[4]) + ((e[1] + e[3]) + e[5]);
      EXPECT_EQ(set->xdlange('O', 6, 1, columns.view().from(1, j), nullptr), wanted) << name;
    }
}

}  // namespace
