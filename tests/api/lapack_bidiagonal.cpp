// Singular values of bidiagonal matrices by QR iteration and by dqds: each to a small relative error.
#include <gtest/gtest.h>

#include "support/bidiagonal.hpp"
#include "support/fortran.hpp"
#include "support/no_memory.hpp"

extern "C" void dlas2_(), dlasv2_(), dbdsqr_(), dlasdq_(), dlasq1_(), dlasq2_(), dlasq4_(), dlasq5_(),
    dlasq6_();

namespace {

using namespace dense;
using fortran::call;

TEST(TwoByTwo, BothValuesAreAccurateAndTheRotationsDiagonalise) {
  const double entries[]{0, 1, -1, 3, -0.7, 1e-20, -1e20, 1e-150, 1e150, 1e-170};
  for (const double f : entries)
    for (const double g : entries)
      for (const double h : entries) {
        SCOPED_TRACE(testing::Message() << f << " " << g << " " << h);
        const long double fa = std::abs(f), ha = std::abs(h);
        const long double large = (hypotl(fa + ha, g) + hypotl(fa - ha, g)) / 2;
        const long double small = large == 0 ? 0 : fa * ha / large;
        const auto expect_values = [&](double ssmin, double ssmax) {
          EXPECT_LE(std::abs(ssmax - large), 6 * epsilon * large);
          EXPECT_LE(std::abs(ssmin - small), 6 * epsilon * small + 1e-307);
        };
        double ssmin, ssmax, snr, csr, snl, csl;
        call(dlas2_, f, g, h, &ssmin, &ssmax);
        expect_values(ssmin, ssmax);
        call(dlasv2_, f, g, h, &ssmin, &ssmax, &snr, &csr, &snl, &csl);
        expect_values(std::abs(ssmin), std::abs(ssmax));
        Matrix left(2, 2), a(2, 2), right(2, 2);
        left.entries = {csl, -snl, snl, csl}, a.entries = {f, 0, g, h}, right.entries = {csr, snr, -snr, csr};
        EXPECT_LT(ratio(left * a * right - diagonal(2, 2, {ssmax, ssmin}), large), 15);
        EXPECT_LT(orthogonality(left) + orthogonality(right), 15);
      }
}

std::vector<std::pair<const char*, Bidiagonal>> hard_cases(int n) {
  const Matrix r = random(n, 2, n);
  const auto with = [&](auto size) {
    return Bidiagonal(n, [&](int i, int beside) { return (beside ? r(i, 1) : r(i, 0)) * size(i, beside); });
  };
  const double decades = 30.0 / n;
  return {
      {"random", with([](int, int) { return 1; })},
      {"graded down", with([&](int i, int) { return std::pow(10, -decades * i); })},
      {"graded up", with([&](int i, int) { return std::pow(10, decades * i); })},
      {"small in the middle", with([&](int i, int) { return std::pow(10, decades * std::abs(2 * i - n)); })},
      {"any exponents", with([&](int i, int k) { return std::pow(10, 15 * r((7 * i + 3) % n, 1 - k)); })},
      {"zeros in d", with([](int i, int beside) { return beside || i % 5 != 1; })},
      {"zeros in e", with([](int i, int beside) { return !beside || i % 7 > 1; })},
      {"huge", with([](int, int) { return 1e300; })},
      {"near underflow", Bidiagonal(n, [](int, int) { return 1e-305; })},
      {"ones", Bidiagonal(n, [](int, int) { return 1; })}};
}

// Values below 1e-150 of the largest are lost in the squares of dqds.
void expect_relatively_accurate(const std::vector<double>& got, const std::vector<long double>& wanted) {
  for (std::size_t i = 0; i < got.size(); ++i)
    ASSERT_LE(std::abs(got[i] - wanted[i]), 100 * got.size() * epsilon * wanted[i] + 1e-150L * wanted[0])
        << i;
}

TEST(Bidiagonal, EveryValueIsAccurateAndTheVectorsBelongToIt) {
  for (const int n : {1, 2, 3, 4, 9, 40, 75})
    for (const auto& [name, b] : hard_cases(n)) {
      SCOPED_TRACE(testing::Message() << name << ", order " << n);
      const auto wanted = b.singular_values();
      std::vector<double> work(4 * n);
      int info;
      Bidiagonal x = b;
      call(dlasq1_, n, x.d, x.e, work, &info);
      ASSERT_EQ(info, 0);
      expect_relatively_accurate(x.d, wanted);

      for (const char uplo : {'U', 'l'}) {
        std::optional<NoMemory> none;
        if (n == 9) none.emplace();
        Matrix u = identity(n), vt = u, c = random(n, uplo == 'U' ? n : 5);
        const Matrix given = c;
        x = b;
        call(dbdsqr_, uplo, n, n, n, c.n, x.d, x.e, vt, n, u, n, c, n, work, &info);
        ASSERT_EQ(info, 0);
        expect_relatively_accurate(x.d, wanted);
        expect_decomposition(uplo == 'U' ? b.upper() : transposed(b.upper()), u, x.d, vt);
        EXPECT_LT(ratio(transposed(u) * given - c, n * norm(given)), 30);
      }
    }
}

TEST(Bidiagonal, AnExtraColumnOrRowIsRotatedAwayAndTheValuesAscend) {
  const int n = 11;
  const Matrix r = random(n, 2);
  for (const char uplo : {'U', 'L'}) {
    Bidiagonal b(n, [&](int i, int beside) { return r(i, beside); }, 1);
    const Matrix a = uplo == 'U' ? b.upper() : transposed(b.upper());
    Matrix u = identity(a.m), vt = identity(a.n);
    int info;
    call(dlasdq_, uplo, 1, n, a.n, a.m, 0, b.d, b.e, vt, a.n, u, a.m, u, 1, std::vector<double>(4 * n),
         &info);
    EXPECT_EQ(info, 0);
    EXPECT_TRUE(std::ranges::is_sorted(b.d));
    expect_decomposition(a, u, b.d, vt);
  }
}

TEST(Bidiagonal, WhatIsNoNumberShows) {
  for (const double bad : {NAN, INFINITY})
    for (const int n : {2, 6})
      for (const int place : {0, 1, 2 * n - 2})
        for (const int vectors : {0, n})
          for (const double others : {0, 1}) {
            Bidiagonal b(n, [&](int i, int beside) {
              return 2 * i + beside == place ? bad : beside ? others : 1;
            });
            Matrix u = identity(n);
            int info;
            call(dbdsqr_, 'U', n, 0, vectors, 0, b.d, b.e, u, 1, u, n, u, 1, std::vector<double>(4 * n),
                 &info);
            EXPECT_TRUE(info > 0 || (info == 0 && shows_no_number(b.d)))
                << bad << n << place << vectors << others;
          }
}

TEST(Bidiagonal, ANaNEndsTheSweeps) {
  const int n = 100'000;  // as many sweeps as are allowed would take hours
  Bidiagonal b(n, [](int i, int) { return i == 0 ? NAN : 1; });
  int info;
  call(dbdsqr_, 'U', n, 0, 1, 0, b.d, b.e, 0, 1, std::vector<double>(n), 1, 0, 1, std::vector<double>(4 * n),
       &info);
  EXPECT_GT(info, 0);
}

TEST(Dqds, NegativeEntriesAreNamedAndTheWorkIsCounted) {
  const NoMemory keeps_the_reports;
  const auto run = [](int n, std::vector<double>& z) {
    int info;
    z.resize(4 * n);
    return call(dlasq2_, n, z, &info), info;
  };
  std::vector<double> z;
  int info;
  call(dlasq1_, -1, z, z, z, &info);
  EXPECT_EQ(info, -2);
  EXPECT_EQ(run(1, z = {-1}), -201);
  EXPECT_EQ(run(2, z = {1, 1, -1}), -2);
  EXPECT_EQ(run(4, z = {1, 1, 1, 1, -1, 1, -1}), -205);
  EXPECT_EQ(run(4, z = {1, 1, 1, 1, 1, 1, -1}), -207);
  EXPECT_EQ(run(3, z = {1, 0, 3, 0, 2}), 0);
  EXPECT_EQ(std::vector({z[0], z[1], z[2], z[4]}), std::vector({3.0, 2.0, 1.0, 6.0}));

  // Good shifts need few transforms for each value.
  const int n = 200;
  z = random(2 * n, 1).entries;
  for (double& x : z) x = 1.1 + x;
  EXPECT_EQ(run(n, z), 0);
  EXPECT_NEAR(z[2 * n], z[2 * n + 1], 1e-11);
  EXPECT_GT(z[2 * n + 2], n);
  EXPECT_LT(z[2 * n + 2], 12 * n);
}

TEST(Dqds, ShiftsThatNeedNoEstimate) {
  const std::vector<double> z(40, 1);
  const auto shift = [&](int deflated, double dmin, int type) {
    double tau = 9, g = 0.25;
    call(dlasq4_, 1, 6, z, 0, 6 + deflated, dmin, 2.0, 3.0, 4.0, 5.0, 6.0, &tau, &type, &g);
    return std::pair(type, tau);
  };
  EXPECT_EQ(shift(0, -0.5, 0), std::pair(-1, 0.5));
  EXPECT_EQ(shift(0, 1, -2), std::pair(-6, 0.25));
  EXPECT_EQ(shift(0, 1, -6), std::pair(-6, 0.25 + 0.333 * 0.75));
  EXPECT_EQ(shift(0, 1, -18), std::pair(-6, 0.08325));
  EXPECT_EQ(shift(1, 1, 0), std::pair(-9, 0.5));
  EXPECT_EQ(shift(2, 1, 0), std::pair(-11, 0.75));
  EXPECT_EQ(shift(3, 1, 0), std::pair(-12, 0.0));
}

// The driver takes only the first of these in all but the rarest cases.
TEST(Dqds, EveryTransformLowersTheEigenvaluesByItsShift) {
  const int n = 7;
  const Matrix r = random(4, n);
  for (const int variant : {0, 1, 2})
    for (const int pp : {0, 1}) {
      Matrix z = made_of(4, n, [&](int i, int k) { return (i < 2 ? 5 : 1.1) + r(i, k); });
      const auto values = [&](int set) {
        return Bidiagonal(n, [&](int k, int e) { return std::sqrt(z(2 * e + set, k)); }).singular_values();
      };
      const auto before = values(pp);
      double tau = variant < 2 ? 0.125 : 0, m[6];
      if (variant == 2) call(dlasq6_, 1, n, z, pp, m, m + 1, m + 2, m + 3, m + 4, m + 5);
      else call(dlasq5_, 1, n, z, pp, &tau, 0.0, m, m + 1, m + 2, m + 3, m + 4, m + 5, 1 - variant, 0x1p-52);
      const auto after = values(1 - pp);
      for (int i = 0; i < n; ++i) EXPECT_NEAR(after[i] * after[i], before[i] * before[i] - tau, 1e-13);
      EXPECT_TRUE(m[0] == std::min(m[1], m[3]) && m[1] == std::min(m[2], m[4]) && m[3] == z(1 - pp, n - 1));
    }
}

}  // namespace
