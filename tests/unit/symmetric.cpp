// Symmetric products and updates of every kernel set against plain loops. Small integers make every order of
// summation exact; NaN stands wherever a routine must not read, and must still stand there afterwards.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <string>

#include "support/plain.hpp"
#include "support/sets.hpp"

namespace {

constexpr double nan = std::numeric_limits<double>::quiet_NaN();

// A matrix of small integers inside a field of NaN: two rows below each column, one column at the end.
struct Field {
  idx ld;
  std::vector<double> x;

  Field(idx m, idx n, unsigned seed) : ld(m + 2), x(ld * (n + 1), nan) {
    for (idx j = 1; j <= n; ++j)
      for (idx i = 1; i <= m; ++i) {
        seed = seed * 1664525u + 1013904223u;
        mat()(i, j) = double(seed >> 16) / 8192 - 4;
        mat()(i, j) = std::floor(mat()(i, j));
      }
  }
  DMat mat() { return {x.data(), ld}; }
  void forget() { std::fill(x.begin(), x.end(), nan); }
  void forget_other(Uplo uplo, idx n) {
    for (idx j = 1; j <= n; ++j)
      for (idx i = 1; i <= n; ++i)
        if (uplo == Upper ? i > j : i < j) mat()(i, j) = nan;
  }
  bool operator==(const Field& o) const {
    for (std::size_t i = 0; i < x.size(); ++i)
      if (!(x[i] == o.x[i] || (std::isnan(x[i]) && std::isnan(o.x[i])))) return false;
    return true;
  }
};

struct Factors {
  double alpha, beta;
};
constexpr Factors factors[] = {{1, 0}, {-1, 1}, {2, -1}, {1, 3}, {0, 2}, {0, 0}, {0, 1}};

std::string at(const KernelSet& set, const char* letters, idx n, idx k, Factors f) {
  return std::string(set.name) + " " + letters + " " + std::to_string(n) + " x " + std::to_string(k) +
         ", alpha " + std::to_string(f.alpha) + ", beta " + std::to_string(f.beta);
}

TEST(Symmetric, Updates) {
  // Astride the cuts of a triangle: order 4, blocks of 32, 64 and 128, the first of two and of four levels.
  const idx orders[] = {1, 3, 4, 5, 13, 20, 33, 48, 70, 101, 129, 260}, depths[] = {1, 2, 6, 73, 150};
  idx turn = 0;
  for (const KernelSet& set : kernel_sets())
    for (idx n : orders)
      for (Uplo uplo : {Upper, Lower})
        for (Op trans : {NoTrans, Trans})
          for (const Factors& f : factors) {
            const idx k = depths[turn++ % std::size(depths)];
            const char letters[] = {uplo, trans, 0};
            SCOPED_TRACE(at(set, letters, n, k, f));
            Field a(trans == NoTrans ? n : k, trans == NoTrans ? k : n, 1), b = a, c(n, n, 3);
            for (double& x : b.x) x = 1 - x;
            if (f.beta == 0) c.forget();
            c.forget_other(uplo, n);
            Field one = c, two = c;
            plain::xdsyrk(uplo, trans, n, k, f.alpha, a.mat(), f.beta, one.mat());
            plain::xdsyr2k(uplo, trans, n, k, f.alpha, a.mat(), b.mat(), f.beta, two.mat());
            if (f.alpha == 0) a.forget(), b.forget();

            for (auto update : {set.level3.xdsyrk, set.level3.dsyrk_pst, set.level3.dsyrk_4k}) {
              if (update == set.level3.dsyrk_4k && n != 4) continue;
              Field result = c;
              update(uplo, trans, n, k, f.alpha, a.mat(), f.beta, result.mat());
              ASSERT_TRUE(result == one);
            }
            Field result = c;
            set.level3.xdsyr2k(uplo, trans, n, k, f.alpha, a.mat(), b.mat(), f.beta, result.mat());
            ASSERT_TRUE(result == two);
          }
}

TEST(Symmetric, Products) {
  const idx sizes[][2] = {{1, 1}, {3, 7}, {5, 4}, {129, 20}, {20, 129}, {257, 3}, {3, 514}, {2, 1001}};
  for (const KernelSet& set : kernel_sets())
    for (auto [m, n] : sizes)
      for (Side side : {Left, Right})
        for (Uplo uplo : {Upper, Lower})
          for (const Factors& f : factors) {
            const char letters[] = {side, uplo, 0};
            const idx order = side == Left ? m : n;
            if (order > 600) continue;
            SCOPED_TRACE(at(set, letters, m, n, f));
            Field a(order, order, 1), b(m, n, 2), c(m, n, 3);
            a.forget_other(uplo, order);
            if (f.beta == 0) c.forget();
            Field expected = c;
            plain::xdsymm(side, uplo, m, n, f.alpha, a.mat(), b.mat(), f.beta, expected.mat());
            if (f.alpha == 0) a.forget(), b.forget();
            set.level3.xdsymm(side, uplo, m, n, f.alpha, a.mat(), b.mat(), f.beta, c.mat());
            ASSERT_TRUE(c == expected);
          }
}

}  // namespace
