// Reflectors, rotations, sorting and random numbers.
#include <gtest/gtest.h>

#include <cstdint>
#include <numeric>

#include "base/views.hpp"
#include "support/fortran.hpp"
#include "support/reflectors.hpp"

// Checks the small building blocks of the factorizations against values worked out by hand or
// products formed in full. Single reflectors and rotations are tried on numbers whose squares
// would overflow or vanish, with the signs fixed as well. Blocks of reflectors and sequences of
// rotations are then compared with the explicit product of their members, from the left and from
// the right. Sorting, merging, moving columns and the random numbers are compared with lists or
// formulas. The tests share no state, but within one the outputs of a call are often the inputs of
// the next.
extern "C" void dlarfg_(), dlarfp_(), dlarf_(), dlarft_(), dlarfb_(), jorv_lapack_dlarf1(),
    jorv_lapack_dlarfgn(), jorv_lapack_dcheckvec(), dlartg_(), dlargv_(), dlar2v_(), dlasr_(), dlasrt_(),
    dlamrg_(), dlapmt_(), dlaruv_(), dlarnv_();

namespace {

using namespace dense;
using fortran::call;
using Doubles = std::vector<double>;

TEST(Reflectors, AreMadeWithTheirSignsAtEveryScale) {
  struct Case {
    void (*routine)();
    double alpha, x, beta, tau, v;
  };
  // dlarfg gives beta the sign opposite to alpha: 3 and 4 make beta = -5, tau = (5 + 3) / 5 = 1.6
  // and v = 4 / (3 + 5) = 0.5. dlarfp keeps beta positive: tau = (5 - 3) / 5 = 0.4 and v = 4 / (3
  // - 5) = -2. With 9 and 12 times 2^1020 the result 15 still fits, but 9 + 15 = 24 does not.
  const Case cases[]{{dlarfg_, 3, 4, -5, 1.6, 0.5},
                     {dlarfg_, -3, 4, 5, 1.6, -0.5},
                     {dlarfg_, -0.0, 4, -4, 1, 1},
                     {dlarfg_, -3, 0, -3, 0, 0},
                     {dlarfg_, 0x3p-1070, 0x4p-1070, -0x5p-1070, 1.6, 0.5},
                     {dlarfg_, 3e300, 4e300, -5e300, 1.6, 0.5},
                     {dlarfg_, 0x9p1020, 0xcp1020, -0xfp1020, 1.6, 0.5},
                     {dlarfp_, 3, 4, 5, 0.4, -2},
                     {dlarfp_, -3, 4, 5, 1.6, -0.5},
                     {dlarfp_, -3, 0, 3, 2, 0},
                     {dlarfp_, 3, 0, 3, 0, 0},
                     {dlarfp_, 0x3p-1070, 0x4p-1070, 0x5p-1070, 0.4, -2},
                     {dlarfp_, 0x9p1020, 0xcp1020, 0xfp1020, 0.4, -2},
                     {dlarfp_, -0x9p1020, 0xcp1020, 0xfp1020, 1.6, -0.5},
                     {dlarfp_, 1, 1e-200, 1, 0, 1e-200},
                     {dlarfp_, 1e-200, 1e-256, 1e-200, 5e-113, -2e56}};
  // The case is copied because the call overwrites alpha with beta and x with v.
  for (Case c : cases) {
    SCOPED_TRACE(testing::Message() << c.alpha << ' ' << c.x);
    double tau = NAN;
    call(c.routine, 2, &c.alpha, &c.x, 1, &tau);
    EXPECT_DOUBLE_EQ(c.alpha, c.beta);
    EXPECT_DOUBLE_EQ(tau, c.tau);
    EXPECT_DOUBLE_EQ(c.x, c.v);
  }
}

TEST(Reflectors, TheFastWayLeavesTheScalingToItsCaller) {
  for (const double squares : {16.0, 1e-40, double(INFINITY), double(NAN)}) {
    idx unsafe = -1;
    call(jorv_lapack_dcheckvec, idx{2}, Doubles{1, squares}, 1e-30, &unsafe);
    EXPECT_EQ(unsafe, squares != 16);
    // r brings in the sum of squares of the tail. If it can be used, x stays 4 and r returns the
    // factor 1 / (3 + 5) = 0.125 that the caller still has to apply; otherwise x is scaled here
    // and r returns 1.
    double alpha = 3, x = 4, r = squares, tau;
    call(jorv_lapack_dlarfgn, idx{2}, &alpha, &x, idx{1}, &r, &tau, unsafe);
    EXPECT_EQ((Doubles{alpha, tau, x, r}), (unsafe ? Doubles{-5, 1.6, 0.5, 1} : Doubles{-5, 1.6, 4, 0.125}));
  }
  // alpha - beta is 2^1024, beyond double, yet its reciprocal 2^-1024 can be represented and must
  // come out. The tail is not touched this way, so its pointer may be null.
  double alpha = 0x1p1023, r = 16, tau;
  call(jorv_lapack_dlarfgn, idx{2}, &alpha, nullptr, idx{1}, &r, &tau, idx{0});
  EXPECT_EQ((Doubles{alpha, tau, r}), (Doubles{-0x1p1023, 2, 0x1p-1024}));
}

TEST(Reflectors, OneIsAppliedFromEitherSide) {
  Matrix v(5, 1), c = random(5, 5);
  v.entries = {0.5, 1, -2, 0, 0};
  for (int i = 0; i < 5; ++i) c(i, 4) = c(4, i) = 0;
  const Exact h = identity(5) - 0.3 * (v * transposed(v));
  for (const char side : {'L', 'R'}) {
    Matrix up = c, down = c, without_unit = c;
    Doubles work(5);
    call(dlarf_, side, 5, 5, v, 1, 0.3, up, 5, work);
    // With increment -1 the vector is read from its far end, so the reversed copy stands for the
    // same v.
    call(dlarf_, side, 5, 5, Doubles(v.entries.rbegin(), v.entries.rend()), -1, 0.3, down, 5, work);
    // The 2 is the place, counted from 1, of an element taken as 1; the NaN stored there must not
    // be read.
    call(jorv_lapack_dlarf1, side, idx{5}, idx{5}, idx{2}, Doubles{0.5, NAN, -2, 0, 0}, idx{1}, 0.3,
         without_unit, idx{5}, work);
    for (const Matrix& got : {up, down, without_unit})
      EXPECT_LT(ratio(got - (side == 'L' ? h * c : c * h), 5), 30);
  }
}

// T stands between the columns of the work area, and whatever is not stored is NaN.
TEST(Reflectors, ABlockIsTheProductOfItsMembers) {
  for (const Storage& form : storages)
    for (const auto [n, k] : {std::pair{1, 1}, {7, 7}, {20, 5}, {90, 75}}) {
      SCOPED_TRACE(testing::Message() << form.name << ' ' << n << ' ' << k);
      const char direct = form.forward ? 'F' : 'B', storev = form.columnwise ? 'C' : 'R';
      RandomReflectors given(n, k);
      for (int j = 0; j < k && n == 20; ++j) given.v(n - 1, j) = 0;
      const Matrix v = form.from_qr(given.v), c = random(n, 9);
      const Exact h = form.reversed(given.product());
      Matrix work(k + c.n, k, NAN);
      call(dlarft_, direct, storev, n, k, v, v.m, form.reversed(given.tau), work, work.m);
      // T is upper triangular for forward and lower for backward forms, and the corner of the
      // other triangle must be left as it was.
      if (k > 1) EXPECT_TRUE(std::isnan(form.forward ? work(k - 1, 0) : work(0, k - 1)));
      for (const char trans : {'N', 'T'}) {
        Matrix left = c, right = transposed(c);
        call(dlarfb_, 'L', trans, direct, storev, n, c.n, k, v, v.m, work, work.m, left, n, &work(k, 0),
             work.m);
        call(dlarfb_, 'R', trans, direct, storev, c.n, n, k, v, v.m, work, work.m, right, c.n, &work(k, 0),
             work.m);
        const Exact op = trans == 'N' ? h : transposed(h);
        EXPECT_LT(ratio(left - op * c, n), 30);
        EXPECT_LT(ratio(right - transposed(c) * op, n), 30);
      }
    }
}

TEST(Rotations, AreMadeWithTheirSignsAtEveryScale) {
  const double half = std::sqrt(0.5);
  // Each row is f, g, then c, s and r. Where f is the larger, c is positive and r has the sign of
  // f: -4 and 3 give 0.8, -0.6, -5. Where g is the larger, r is positive: -3 and 4 give -0.6, 0.8,
  // 5.
  const Doubles cases[]{{3, 4, 0.6, 0.8, 5},
                        {-3, 4, -0.6, 0.8, 5},
                        {-4, 3, 0.8, -0.6, -5},
                        {4, -3, 0.8, -0.6, 5},
                        {-5, 0, 1, 0, -5},
                        {0, -2, 0, 1, -2},
                        {1e300, 1e300, half, half, 1e300 / half},
                        {0x3p-1074, -0x4p-1074, 0.6, -0.8, 0x5p-1074}};
  Doubles got(3);
  for (const Doubles& c : cases) {
    call(dlartg_, c[0], c[1], &got[0], &got[1], &got[2]);
    for (int i = 0; i < 3; ++i) EXPECT_DOUBLE_EQ(got[i], c[i + 2]) << c[0] << ' ' << c[1];
  }
  call(dlartg_, double(INFINITY), 1.0, &got[0], &got[1], &got[2]);
  EXPECT_TRUE(std::isnan(got[0]) && got[2] == INFINITY);

  // x returns r and y the sines. The signs differ from those of dlartg: r follows the larger
  // number, so 3 and -4 give -5.
  Doubles x{-4, 3, 0, 7}, y{3, -4, 5, 0}, c(4);
  call(dlargv_, 4, x, 1, y, 1, c, 1);
  const Doubles r{-5, -5, 5, 7}, cosines{0.8, -0.6, 0, 1}, sines{-0.6, 0.8, 1, 0};
  for (int i = 0; i < 4; ++i)
    EXPECT_LT(std::abs(x[i] - r[i]) + std::abs(c[i] - cosines[i]) + std::abs(y[i] - sines[i]), 1e-15);
}

TEST(Rotations, TurnSymmetricMatricesFromBothSides) {
  Doubles x{1, 9, 1}, y{2, 9, 2}, z{3, 9, 3};
  // The stride 2 must skip the nines. The second pair, 2 and 3, is no true rotation but makes each
  // term count: x = 4 * 1 + 2 * 6 * 3 + 9 * 2 = 58.
  call(dlar2v_, 2, x, y, z, 2, Doubles{0, 2}, Doubles{1, 3}, 1);
  EXPECT_EQ(x, (Doubles{2, 9, 58}));
  EXPECT_EQ(y, (Doubles{1, 9, -19}));
  EXPECT_EQ(z, (Doubles{-3, 9, -9}));
}

TEST(Rotations, ASequenceIsTheProductOfItsMembers) {
  const int n = 21;
  const Matrix a = random(n, n), angles = random(n - 1, 1, 2);
  const Matrix c = made_of(n - 1, 1, [&](int i, int) { return std::cos(3 * angles(i, 0)); });
  const Matrix s = made_of(n - 1, 1, [&](int i, int) { return std::sin(3 * angles(i, 0)); });
  for (const char pivot : {'V', 'T', 'b'})
    for (const char direct : {'F', 'B'}) {
      Exact p(identity(n));
      for (int k = 0; k < n - 1; ++k) {
        const int x = pivot == 'T' ? 0 : k, y = pivot == 'b' ? n - 1 : k + 1;
        Matrix one = identity(n);
        one(x, x) = one(y, y) = c(k, 0), one(x, y) = s(k, 0), one(y, x) = -s(k, 0);
        // Forward, later rotations multiply from the left, so the first one acts first on the rows
        // of a; backward, the last one does.
        p = direct == 'F' ? one * p : p * one;
      }
      Matrix left = a, right = a;
      call(dlasr_, 'L', pivot, direct, n, n, c, s, left, n);
      call(dlasr_, 'R', pivot, direct, n, n, c, s, right, n);
      EXPECT_LT(ratio(left - p * a, n), 30) << pivot << direct;
      EXPECT_LT(ratio(right - a * transposed(p), n), 30) << pivot << direct;
    }
}

TEST(Order, SortingEndsAndLosesNothingEvenWithNans) {
  for (const int n : {2, 21, 22, 500})
    for (const char id : {'I', 'd'})
      for (const int nan_every : {0, 2, 3, 11}) {
        Doubles d = random(n, 1).entries;
        for (int i = 0; i < n; ++i) d[i] = nan_every && i % nan_every == 0 ? NAN : std::round(40 * d[i]);
        Doubles wanted = d;
        int info;
        call(dlasrt_, id, n, d, &info);
        // NaN is unequal to itself and has no place in the order, so only the other numbers are
        // compared, and with NaNs present only that none is lost.
        for (Doubles* numbers : {&d, &wanted})
          std::erase_if(*numbers, [](double x) { return std::isnan(x); });
        if (id == 'd') std::ranges::reverse(d);
        if (nan_every) std::ranges::sort(d);
        std::ranges::sort(wanted);
        EXPECT_EQ(d, wanted);
      }
}

TEST(Order, ListsAreMergedAndColumnsMoved) {
  std::vector<int> index(5);
  // The first list is read backwards, as 1, 3, 5, the second as 3, 4. Of the two threes the one of
  // the first list comes first, so the places are 3, 2, 4, 5, 1.
  call(dlamrg_, 3, 2, Doubles{5, 3, 1, 3, 4}, -1, 1, index);
  EXPECT_EQ(index, (std::vector<int>{3, 2, 4, 5, 1}));
  Doubles x{1, 2, 3, 4, 5};
  call(dlapmt_, 1, 1, 5, x, 1, index);
  EXPECT_EQ(x, (Doubles{3, 2, 4, 5, 1}));
  call(dlapmt_, 0, 1, 5, x, 1, index);
  EXPECT_EQ(x, (Doubles{1, 2, 3, 4, 5}));
}

TEST(RandomNumbers, FollowOneSequence) {
  std::vector<int> seed{0, 0, 0, 1};
  Doubles u(200, -1), x(64);
  call(dlaruv_, seed, 200, u);
  EXPECT_EQ(seed, (std::vector<int>{545, 2366, 3801, 1537}));
  EXPECT_EQ(u[0], 0.12062469795087694);
  // One call yields 128 numbers at most, even if 200 are asked for, so the next entry keeps its
  // -1.
  EXPECT_EQ(u[128], -1);
  call(dlarnv_, 2, seed = {0, 0, 0, 1}, 64, x);
  EXPECT_EQ(x[63], 2 * u[63] - 1);
  call(dlarnv_, 3, seed = {0, 0, 0, 1}, 64, x);
  // Each normal number uses up two uniform ones, so the 64th comes from the 127th and 128th.
  EXPECT_DOUBLE_EQ(x[63], std::sqrt(-2 * std::log(u[126])) * std::cos(6.283185307179586 * u[127]));
}

}  // namespace
