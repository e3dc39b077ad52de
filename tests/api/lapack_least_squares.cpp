// Least squares by orthogonal factorizations, and the factorization of trapezoids beneath them.
#include <gtest/gtest.h>

#include <string>

#include "support/dense.hpp"
#include "support/error_log.hpp"
#include "support/with_work.hpp"

extern "C" void dtzrzf_(), dtzrqf_(), dormrz_(), dormr3_(), dlatzm_(), dlarzt_(), dgels_(), dgelsy_(),
    dgelsx_(), dgelss_(), dgelsd_(), dlaic1_(), dgglse_(), dggglm_();

namespace {

using namespace dense;
using fortran::call, fortran::with_work;

// With more rows, which no routine may read.
Matrix with_room(const Matrix& b, int rows) {
  return made_of(rows, b.n, [&](int i, int j) { return i < b.m ? b(i, j) : NAN; });
}

// The residual of the best X is orthogonal to the columns of A.
double optimality(const Matrix& a, const Matrix& x, const Matrix& b) {
  return ratio(transposed(a) * (a * x - b), std::max(a.m, a.n) * norm(a) * (norm(a) * norm(x) + norm(b)));
}

TEST(Trapezoids, AreATriangleTimesZ) {
  for (const auto [m, n] :
       {std::pair{1, 4}, {5, 5}, {33, 34}, {100, 150}, {40, 200}, {3, 70000}, {4, 110000}}) {
    SCOPED_TRACE(testing::Message() << m << " x " << n);
    const Matrix a = band(random(m, n), 0, n);
    Matrix blocked = a, plain = a, tau(m, 1), plain_tau(m, 1), work(n, 1);
    int info;
    with_work(dtzrzf_, m, n, blocked, m, tau);
    call(dtzrqf_, m, n, plain, m, plain_tau, &info);
    EXPECT_LT(ratio(blocked - plain, n * norm(a)), 30);
    const Matrix r = made_of(m, n, [&](int i, int j) { return j < m ? blocked(i, j) : 0; });
    for (const bool forth : {true, false}) {
      const Matrix& wanted = forth ? a : r;
      Matrix right = forth ? r : a, left = transposed(right), singly = right;
      with_work(dormrz_, 'R', forth ? 'N' : 'T', m, n, m, n - m, blocked, m, tau, right, m);
      with_work(dormrz_, 'L', forth ? 'T' : 'N', n, m, m, n - m, blocked, m, tau, left, n);
      call(dormr3_, 'R', forth ? 'N' : 'T', m, n, m, n - m, blocked, m, tau, singly, m, work, &info);
      for (const Matrix& got : {right, transposed(left), singly})
        EXPECT_LT(ratio(got - wanted, n * norm(a)), 30);
    }
    Matrix some = transposed(a), singly = some;  // by the first reflectors, whose tails lie further apart
    with_work(dormrz_, 'L', 'T', n, m, (m + 1) / 2, n - m, blocked, m, tau, some, n);
    call(dormr3_, 'L', 'T', n, m, (m + 1) / 2, n - m, blocked, m, tau, singly, n, work, &info);
    EXPECT_LT(ratio(some - singly, n * norm(a)), 30);
  }
}

TEST(Trapezoids, TheirReflectorsWorkOnPartsThatLieApart) {
  Matrix left(2, 2), right(2, 2), work(2, 1), t(2, 2, NAN);
  left.entries = right.entries = {1, 2, 3, 4};
  call(dlatzm_, 'L', 2, 2, 1.0, 1, 1.0, &left(1, 0), left, 2, work);
  call(dlatzm_, 'R', 2, 2, 1.0, 1, 1.0, &right(0, 1), right, 2, work);
  EXPECT_EQ(left.entries, (std::vector<double>{-2, -1, -4, -3}));
  EXPECT_EQ(right.entries, (std::vector<double>{-3, -4, -1, -2}));
  call(dlarzt_, 'B', 'R', 0, 2, left, 2, Matrix(2, 1, 2), t, 2);  // without tails
  EXPECT_TRUE(t(0, 0) == 2 && t(1, 0) == 0 && t(1, 1) == 2);
}

// Every driver on matrices of known rank and null space, at the ends of the range too.
TEST(LeastSquares, TheSolutionIsTheShortestOfTheBest) {
  for (const auto [m, n, rank] :
       {std::tuple{1, 1, 1}, {2, 2, 2}, {90, 50, 50}, {50, 90, 50}, {90, 70, 41}, {60, 90, 41}})
    for (const auto [of_a, of_b] :
         {std::pair{1.0, 1.0}, {1e300, 1e300}, {1e-300, 1e-300}, {1e300, 1.0}, {1.0, 1e-300}}) {
      std::vector<double> values(std::min(m, n));
      for (int i = 0; i < rank; ++i) values[i] = 1 + i % 5;
      const Matrix v = orthogonal(n, 2), unscaled(orthogonal(m) * diagonal(m, n, values) * transposed(v));
      const Matrix a = of_a * unscaled, b = of_b * random(m, 6), null = part(v, 0, rank, n, n - rank);
      for (const char driver : {'N', 'T', 'Y', 'X'}) {
        if (rank < std::min(m, n) && (driver == 'N' || driver == 'T')) continue;
        SCOPED_TRACE(testing::Message() << driver << ' ' << m << " x " << n << ' ' << of_a << ' ' << of_b);
        const int k = std::min(m, n), least = k + std::max({2 * k, n + 1, k + b.n});
        Matrix f = driver == 'T' ? transposed(a) : a, x = with_room(b, std::max(m, n));
        std::vector<int> jpvt(n);
        int found = rank, info = 0;
        if (driver == 'Y')
          call(dgelsy_, m, n, b.n, f, m, x, x.m, jpvt, 1e-8, &found, Matrix(least, 1), least, &info);
        else if (driver == 'X')
          call(dgelsx_, m, n, b.n, f, m, x, x.m, jpvt, 1e-8, &found,
               Matrix(std::max(k + 3 * n, 2 * k + b.n), 1), &info);
        else with_work(dgels_, driver, f.m, f.n, b.n, f, f.m, x, x.m);
        EXPECT_EQ(info, 0);
        EXPECT_EQ(found, rank);
        x = part(x, 0, 0, n, b.n);
        EXPECT_LT(optimality(a, x, b), 30);
        EXPECT_LT(ratio(transposed(null) * x, n * norm(x)), 30);
      }
    }
}

// A right side that is orthogonal to the one column of A is all residual.
TEST(LeastSquares, WhatFollowsTheSolutionHasTheSizeOfTheResidual) {
  const Matrix a = made_of(2, 1, [](int i, int) { return 3 + i; });
  for (const double scale : {1.0, 1e300, 1e-300})
    for (const char driver : {'N', 'T', 'Y', 'X', 'S', 'D'}) {
      Matrix f = a, x = made_of(2, 1, [&](int i, int) { return scale * (i == 0 ? 4 : -3); });
      Matrix work(999, 1);
      double s = 0;
      int rank, info = -99, jpvt = 0, iwork[99];
      if (driver == 'N') call(dgels_, driver, 2, 1, 1, f, 2, x, 2, work, 999, &info);
      if (driver == 'T') call(dgels_, driver, 1, 2, 1, f, 1, x, 2, work, 999, &info);
      if (driver == 'Y') call(dgelsy_, 2, 1, 1, f, 2, x, 2, &jpvt, 1e-8, &rank, work, 999, &info);
      if (driver == 'X') call(dgelsx_, 2, 1, 1, f, 2, x, 2, &jpvt, 1e-8, &rank, work, &info);
      if (driver == 'S') call(dgelss_, 2, 1, 1, f, 2, x, 2, &s, 1e-8, &rank, work, 999, &info);
      if (driver == 'D') call(dgelsd_, 2, 1, 1, f, 2, x, 2, &s, 1e-8, &rank, work, 999, iwork, &info);
      EXPECT_EQ(info, 0);
      EXPECT_NEAR(std::abs(x(1, 0)) / scale, 5, 1e-14) << driver << ' ' << scale;
    }
}

TEST(LeastSquares, OddMatricesHaveTheirOwnAnswers) {
  struct Case {
    double corner, last, b;
    int of_dgels, of_dgelsy, rank;
  };
  const Case cases[]{{0, 0, 1, 0, 0, 0},
                     {1, 0, 1, 2, 0, 1},
                     {1, NAN, 1, -5, -4, -1},
                     {1, INFINITY, 1, -5, -4, -1},
                     {1, 1, NAN, -7, -6, -1}};
  for (const Case& c : cases) {
    const Matrix a = diagonal(2, 2, {c.corner, c.last});
    Matrix x(2, 1, c.b), work(99, 1);
    int info, rank = -1;
    const ErrorLog log;
    call(dgels_, 'N', 2, 2, 1, Matrix(a), 2, Matrix(x), 2, work, 99, &info);
    EXPECT_EQ(info, c.of_dgels);
    EXPECT_EQ(log.reports, (info < 0 ? ErrorLog::Reports{{"DGELS", -info}} : ErrorLog::Reports{}));
    call(dgelsy_, 2, 2, 1, Matrix(a), 2, x, 2, std::vector<int>(2), 1e-8, &rank, work, 99, &info);
    EXPECT_EQ(info, c.of_dgelsy);
    EXPECT_EQ(rank, c.rank);
    if (info == 0) EXPECT_EQ(x.entries, (std::vector<double>{c.corner, 0}));
  }
}

// For order 2 the estimate is exact: the two values are those of [sest 0; alpha gamma], each with its vector.
TEST(LeastSquares, TheConditionEstimateFindsBothSingularValuesOfOrderTwo) {
  for (const double sest : {0.0, 1e-20, 0.3, 1.0, 1e20})
    for (const double alpha : {0.0, -1e-20, 0.1, -2.0})
      for (const double gamma : {0.0, 1e-20, -0.7, 3.0}) {
        SCOPED_TRACE(testing::Message() << sest << ' ' << alpha << ' ' << gamma);
        double value[2], s, c;
        for (const int job : {1, 2}) {
          call(dlaic1_, job, 1, 1.0, sest, alpha, gamma, &value[job - 1], &s, &c);
          EXPECT_NEAR(s * s + c * c, 1, 1e-15);
          EXPECT_NEAR(std::hypot(s * sest, s * alpha + c * gamma), value[job - 1], 1e-15 * value[0]);
        }
        EXPECT_NEAR(value[0] * value[1], std::abs(sest * gamma), 1e-15 * value[0] * value[0]);
      }
}

// Problems that are built from their solutions and multipliers.
TEST(LeastSquares, WithEqualityConstraints) {
  for (const auto [m, n, p] : {std::tuple{80, 50, 20}, {40, 50, 20}, {30, 50, 20}, {9, 5, 0}, {3, 5, 5}}) {
    SCOPED_TRACE(testing::Message() << m << ' ' << n << ' ' << p);
    // A'r = B' lambda, with a first row of B that makes it so.
    const Matrix a = random(m, n), wanted = random(n, 1, 2),
                 r = p > 0 && m + p > n ? random(m, 1, 3) : Matrix(m, 1);
    Matrix b = random(p, n, 4), x(n, 1);
    const Exact gradient = transposed(a) * r;
    for (int j = 0; j < n && norm(r) > 0; ++j) b(0, j) = double(gradient(j, 0));
    Matrix c(a * wanted + r);
    with_work(dgglse_, m, n, p, Matrix(a), m, Matrix(b), b.ld(), c, Matrix(b * wanted), x);
    EXPECT_LT(ratio(x - wanted, 10 * n * norm(wanted)), 30);
    const Matrix left = part(c, n - p, 0, m - n + p, 1);
    EXPECT_NEAR(double((transposed(left) * left - transposed(r) * r)(0, 0)), 0, 1e-12);
  }
}

TEST(LeastSquares, OfALinearModel) {
  for (const auto [n, m, p] : {std::tuple{50, 20, 80}, {50, 20, 40}, {5, 0, 9}, {5, 5, 3}, {0, 0, 3}}) {
    SCOPED_TRACE(testing::Message() << n << ' ' << m << ' ' << p);
    // y = B' lambda with A' lambda = 0.
    const Matrix q = orthogonal(n), a(part(q, 0, 0, n, m) * (random(m, m) + 9 * identity(m))),
                 b = random(n, p, 2);
    const Matrix wanted_x = random(m, 1, 3),
                 wanted_y(transposed(b) * (part(q, 0, m, n, n - m) * random(n - m, 1, 4)));
    Matrix x(m, 1, NAN), y(p, 1, NAN);
    with_work(dggglm_, n, m, p, Matrix(a), a.ld(), Matrix(b), b.ld(), Matrix(a * wanted_x + b * wanted_y), x,
              y);
    EXPECT_LT(ratio(x - wanted_x, n * (norm(wanted_x) + norm(wanted_y))), 30);
    EXPECT_LT(ratio(y - wanted_y, n * norm(wanted_y)), 30);
  }
}

TEST(LeastSquares, ConstrainedProblemsTellWhichTriangleIsSingular) {
  for (const int singular : {1, 2}) {
    const double a = singular == 2 ? 0 : 1, b = singular == 1 ? 0 : 1;
    Matrix u(2, 1, 1), v(2, 1, 1), x(2, 1), work(99, 1);
    int info;
    call(dgglse_, 2, 2, 1, a * identity(2), 2, Matrix(1, 2, b), 1, u, v, x, work, 99, &info);
    EXPECT_EQ(info, singular);
    call(dggglm_, 2, 1, 2, Matrix(2, 1, a), 2, b * identity(2), 2, u, v, x, work, 99, &info);
    EXPECT_EQ(info, singular);
  }
}

}  // namespace
