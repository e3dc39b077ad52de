// The drivers for symmetric eigenproblems.
#include <numbers>

#include "serv/sets.hpp"
#include "support/symmetric_drivers.hpp"
#include "support/threads.hpp"

namespace {

using namespace symmetric_drivers;

TEST(SymmetricEigen, EveryDriverSolvesHardMatrices) {
  for (const int n : {1, 2, 5, 44})
    for (const auto& [name, full] : with_extreme_scales(n)) {
      SCOPED_TRACE(name + " " + std::to_string(n));
      expect_every_driver_solves(full, name.size() % 2 ? 3 : 12);
    }
}

TEST(SymmetricEigen, EveryDriverSolvesPencils) {
  for (const int n : {1, 2, 33})
    for (const double scale : {1., 1e-170, 1e170})
      for (const int type : {1, 2, 3}) {
        const Matrix a = scale * band(random_symmetric(n), 3, 3), b = stored::definite(n, 3);
        const Values all = solve({.driver = "sygv", .type = type}, a, b).w;
        for (const std::string& driver : drivers(true))
          for (const Problem& p : variants({.driver = driver, .type = type}, all)) {
            if (p.storage() == 'b' && type > 1) continue;
            SCOPED_TRACE(testing::Message() << n << " " << scale << " " << type << " " << describe(p));
            const Solution x = solve(p, a, b);
            ASSERT_EQ((Integers{x.info, x.m}), (Integers{0, p.iu - p.il + 1}));
            expect_values(x.w, all, p.il - 1);
            if (p.job == 'N') continue;
            const Exact scaled = x.z * dense::diagonal(x.m, x.m, x.w);
            const Exact error =
                type == 1 ? a * x.z - b * scaled : (type == 2 ? a * (b * x.z) : b * (a * x.z)) - scaled;
            EXPECT_LT(ratio(error, n * norm(a) * norm(x.z) * (type == 1 ? 1 : norm(b))), 30);
            // For type 3 inv(B) Z = A Z inv(W).
            const Exact gram = transposed(x.z) * (type == 3 ? a * x.z : b * x.z);
            EXPECT_LT(type == 3 ? ratio(gram - dense::diagonal(x.m, x.m, x.w), n * norm(a) * norm(b))
                                : ratio(gram - dense::identity(x.m), n),
                      30);
          }
      }
}

TEST(SymmetricEigen, ASecondMatrixThatIsNotDefiniteIsTold) {
  Matrix b = dense::identity(6);
  b(2, 2) = -1;
  for (const std::string& driver : drivers(true))
    EXPECT_EQ(solve({driver}, dense::identity(6), b).info, 6 + 3) << driver;
}

TEST(SymmetricEigen, WhatIsNotFiniteDoesNotVanish) {
  for (const double bad : {NAN, INFINITY})
    for (const int n : {2, 30})
      for (const int distance : {0, 1}) {
        Matrix a = band(random_symmetric(n), 1, 1);
        a(n / 2, n / 2 - distance) = a(n / 2 - distance, n / 2) = bad;
        for (const bool general : {false, true})
          for (const std::string& driver : drivers(general))
            for (const Problem& p : variants({driver}, Values(n, 1))) {
              const Solution x = solve(p, a, dense::identity(n));
              EXPECT_TRUE(x.info > 0 || (x.info == 0 && !std::ranges::all_of(
                                                            x.w, [](double w) { return std::isfinite(w); })))
                  << describe(p) << " " << bad << " " << n << " " << distance;
            }
      }
}

TEST(SymmetricEigen, BisectionSeesSmallEntriesOfATinyMatrix) {
  const Matrix a = Tridiagonal({1e-160, 1e-160}, {1e-169}).full();
  for (const char* driver : {"syevx", "syevr", "spevx", "sbevx", "stevx", "stevr"}) {
    expect_values(solve({.driver = driver, .range = 'I', .il = 1, .iu = 1}, a).w, eigenvalues(a));
    const Solution none = solve({.driver = driver, .range = 'V', .vl = 1e300, .vu = 2e300}, a);
    EXPECT_EQ((Integers{none.info, none.m}), (Integers{0, 0}));
  }
}

// All values lie within a hundred tolerances or so.
TEST(SymmetricEigen, ARoughToleranceDoesNotMixVectors) {
  constexpr int n = 60;
  Matrix a = random_symmetric(n);
  for (int i = 0; i < n; ++i)
    for (int j = 0; j < n; ++j) a(i, j) = (i == j) + 1e-8 * a(i, j);
  const Solution x = solve({.driver = "syevx", .abstol = 1e-9}, a);
  EXPECT_EQ(x.info, 0);
  EXPECT_LT(residual(a, x.w, x.z), 30);
}

// For a few of these the representations give vectors that are not orthogonal; then no vector is sparse.
// Their clusters are hard for inverse iteration too.
TEST(SymmetricEigen, InverseIterationTakesOverFromPoorRepresentations) {
  int taken_over = 0;
  for (unsigned seed = 1; seed <= 300; ++seed) {
    const int n = 25 + seed % 36;
    Tridiagonal signs(random_symmetric(n, seed)), loose = signs;
    for (int i = 0; i < n; ++i) {
      signs.d[i] = signs.d[i] < 0 ? -1 : 1, signs.e[i] *= 0.49;
      loose.d[i] = loose.d[i] > 0, loose.e[i] = loose.e[i] > 0 ? 1 : std::pow(1e16, loose.e[i]);
    }
    for (const Matrix& a : {graded(signs.full(), n), loose.full()}) {
      const Solution x = solve({seed % 2 ? "syevr" : "stevr"}, a);
      ASSERT_EQ(x.info, 0);
      EXPECT_LT(residual(a, x.w, x.z), 200) << seed;
      EXPECT_LT(orthogonality(x.z), 5000) << seed;
      int whole = 0;
      for (int j = 0; j < n; ++j) whole += x.list[2 * j] == 1 && x.list[2 * j + 1] == n;
      taken_over += whole == n;
    }
  }
  EXPECT_TRUE(taken_over > 0 && taken_over < 60) << taken_over;
}

// Vectors of close eigenvalues come from representations that share only some of their digits.
TEST(SymmetricEigen, NoTwoVectorsOfADistanceMatrixOverlap) {
  const int n = 27;
  for (unsigned seed = 1; seed <= 60; ++seed) {
    const Matrix points = dense::random(n, 2, seed);
    const auto distance = [&](int i, int j) {
      return std::hypot(points(i, 0) - points(j, 0), points(i, 1) - points(j, 1));
    };
    const Solution x = solve({"syevr"}, dense::made_of(n, n, distance));
    ASSERT_EQ(x.info, 0);
    for (const long double overlap : Exact(transposed(x.z) * x.z - dense::identity(n)).entries)
      EXPECT_LT(std::abs(overlap), 60 * n * dense::epsilon) << seed;
  }
}

// From this order on, with the length that it asks for, the driver takes two stages.
TEST(SymmetricEigen, ALargeMatrixGoesThroughABand) {
  use_threads(1);
  const int n = serv::cpu_detect() >= Code::Avx ? 2700 : 1100;
  Values all;
  for (int k = n; k >= 1; --k)
    all.push_back(0.25 / std::pow(std::sin((2 * k - 1) * std::numbers::pi / (4 * n + 2)), 2));
  const Matrix a = dense::made_of(n, n, [](int i, int j) { return 1 + std::min(i, j); });
  const Solution x = solve({.driver = "syev", .job = 'N', .best_work = true}, a);
  EXPECT_EQ(x.lwork, (2 + 3 * 40 + 3 + 1) * n);
  expect_values(x.w, all, 0, 1);
}

}  // namespace
