// The roots of the secular equation of the singular values, in every kernel set.
#include <gtest/gtest.h>

#include "lapack_ps/singular.hpp"
#include "support/dense.hpp"
#include "support/lapack_sets.hpp"

namespace {

using namespace dense;

// Computes the roots of secular equations through dlasd4 and judges them by the distances to the
// poles that come with them. Roots collects for root i the value sigma[i] and, in column i, the
// differences d[j] - sigma[i] and the sums d[j] + sigma[i]. From these expect_roots recovers the
// weights, which shows a lost digit even where sigma itself looks exact. The remaining tests take
// poles or weights so extreme that a difference formed from the rounded root would be wrong.
struct Roots {
  std::vector<double> sigma;
  Matrix delta, sum;

  Roots(const lapack::ps::Singular& set, const std::vector<double>& d, const std::vector<double>& z,
        double rho)
      : sigma(d.size()), delta(d.size(), d.size()), sum(delta) {
    // The kernel counts the roots from 1, the columns here from 0.
    for (int i = 0; i < delta.n; ++i)
      EXPECT_EQ(set.dlasd4(delta.n, i + 1, d.data(), z.data(), &delta(0, i), rho, sigma[i], &sum(0, i)), 0);
  }
};

// The computed roots are the exact ones for weights near the given ones.
void expect_roots(const std::vector<double>& d, const std::vector<double>& z, double rho) {
  const int n = d.size();
  const Roots plain(lapack::ps::def::singular, d, z, rho);
  for (const auto& set : SETS_OF(singular)) {
    SCOPED_TRACE(set.name);
    const Roots roots(*set.table, d, z, rho);
    for (int i = 0; i < n; ++i) {
      // The square of weight i is the product of all (d[i] - sigma[j]) (d[i] + sigma[j]), divided
      // by rho and by the differences of the squared poles. For a single pole 0 with rho = 4 and
      // root 2 it is -2 * 2 / 4 = -1; the sign is dropped and the weight is 1.
      long double square = 1 / (long double)rho;
      for (int j = 0; j < n; ++j) {
        square *= (long double)roots.delta(i, j) * roots.sum(i, j);
        if (j != i) square /= ((long double)d[i] - d[j]) * ((long double)d[i] + d[j]);
      }
      ASSERT_LT(std::abs(std::sqrt(std::abs(square)) - std::abs(z[i])), 30 * n * epsilon) << i;
      ASSERT_NEAR(roots.sigma[i], d[i] - roots.delta(i, i), 30 * epsilon * roots.sigma[n - 1]);
    }
    // The other sets must give the bits of the default one, not merely good roots.
    if (!std::string(set.name).starts_with("avx2") && !std::string(set.name).starts_with("avx512"))
      EXPECT_TRUE(roots.sigma == plain.sigma && roots.delta == plain.delta);
  }
}

TEST(SecularRoots, PolesAndWeightsOverFifteenDecades) {
  for (unsigned seed = 1; seed <= 600 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    // The seed sets the order and both spreads: 35 gives order 16, 3 decades for the gaps and 2
    // for the weights.
    const int n = 2 + seed % 21;
    const Matrix r = random(n, 3, seed);
    std::vector<double> d(n), z(n);
    double squares = 0;
    for (int i = 0; i < n; ++i) {
      // The relative step of 1e-14 keeps the poles apart and ascending however small the power is.
      // Converting to double before the minus matters, as the seed is unsigned. Entry r(0, 0) is
      // not used here and serves for rho below.
      if (i > 0) d[i] = d[i - 1] * (1 + 1e-14) + std::pow(10, -double(seed % 16) * std::abs(r(i, 0)));
      z[i] = std::copysign(std::pow(10, -double(seed / 16 % 16) * std::abs(r(i, 1))), r(i, 2));
      squares += z[i] * z[i];
    }
    for (double& x : z) x /= std::sqrt(squares);
    expect_roots(d, z, std::pow(10, 3 * r(0, 0)));
  }
}

TEST(SecularRoots, TheLargestLiesFarBeyondThePoles) { expect_roots({0, 1, 2}, {0.6, 0.48, 0.64}, 1e16); }

// The search for the second root begins up to a thousand times as far from the two poles as the root is.
TEST(SecularRoots, KeepTheirRelativeDistanceToEachPole) {
  for (const auto& set : SETS_OF(singular))
    for (const double gap : {1e-15, 1e-14})
      for (const double first : {1e-4, 1e-5, 1e-6})
        for (const double second : {1e-9, 1e-10, 1e-11}) {
          const Matrix delta = Roots(*set.table, {0, gap, 1}, {first, second, 1}, 1).delta;
          // Both distances belong to the second root, so their difference is the gap of the poles
          // whatever the root is.
          EXPECT_NEAR(delta(1, 1) - delta(0, 1), gap, 16 * epsilon * std::abs(delta(0, 1)))
              << set.name << ' ' << gap << ' ' << first << ' ' << second;
        }
}

TEST(SecularRoots, NeverEndOnAPole) {
  // The first root exceeds its pole by about 1e-24 / 2e-4 = 5e-21, less than half the spacing of
  // doubles near 1e-4. The root thus rounds to the pole, and the distance must come from the
  // iteration itself.
  for (const auto& set : SETS_OF(singular))
    EXPECT_NEAR(Roots(*set.table, {1e-4, 1e4, 2e4}, {1e-12, 0.6, 0.8}, 1).delta(0, 0), -5e-21, 1e-26)
        << set.name;
}

}  // namespace
