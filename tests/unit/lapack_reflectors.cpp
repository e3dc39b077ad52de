// Small reflectors and rotations by the kernels of each processor, bit for bit against a scalar replay.
#include <gtest/gtest.h>

#include <string>

#include "lapack_ps/qr.hpp"
#include "lapack_ps/reflectors.hpp"
#include "lapack_ps/rotations.hpp"
#include "lapack_ps/trapezoids.hpp"
#include "support/dense.hpp"
#include "support/lapack_sets.hpp"

namespace {

using namespace dense;

// Replays small reflectors, plane rotations, a scaled triangle addition and a QR panel pass with
// scalar loops, and compares the kernels of each set with the result. A Rounding made from the
// name of the set decides whether a product and a sum share one rounding and which trailing
// entries follow a different grouping. The wanted matrix is computed from a copy of the input
// before the kernel overwrites its own. Equality is exact, so the order of operations in the loops
// is part of what is tested; only the reflectors of order 11 are held to an error bound instead.
struct Rounding {
  bool avx2, fused;

  explicit Rounding(const std::string& set) : avx2(set == "avx2"), fused(fuses(set)) {}
  double madd(double a, double b, double c) const { return fused ? std::fma(a, b, c) : a * b + c; }
  // Whether entry i of n is one that the vectors of AVX2 leave over.
  bool rest(int i, int n, int width = 4) const { return avx2 && i >= n / width * width; }
};

DMat view(Matrix& a) { return {a.data(), a.m}; }

// A sum in postfix, with the terms 1 to 9 and A: a term after '(' begins a chain, another one is added to it
// with one rounding, and '+' adds two chains.
double grouped(const char* formula, const double* v, const double* c, Rounding rounding) {
  // The chains form a stack of which only the last can grow. In "(64(75+(321+" the products 6 and
  // 4 make one chain, 7 and 5 a second that '+' adds to the first, and 3, 2 and 1 another that the
  // final '+' adds, so a single chain is left to return.
  std::vector<double> chains;
  // The digits 1 to 9 map to the indices 0 to 8, and A stands for the tenth term at index 9.
  const auto term = [](char digit) { return digit == 'A' ? 9 : digit - '1'; };
  // A '(' also consumes the character after it, whose product is rounded by itself. A formula has
  // to begin with '(' because the other branches need a chain to work on.
  for (const char* p = formula; *p; ++p)
    if (*p == '(') ++p, chains.push_back(v[term(*p)] * c[term(*p)]);
    else if (*p == '+') chains.end()[-2] += chains.back(), chains.pop_back();
    else chains.back() = rounding.madd(v[term(*p)], c[term(*p)], chains.back());
  return chains[0];
}

TEST(SmallReflectors, KeepTheGroupingOfTheirSet) {
  // Entry k - 2 belongs to order k, from 2 to 10, here and in the table below.
  const char* const in_vectors[]{"(21",
                                 "(213",
                                 "(2134",
                                 "(21345",
                                 "(213456",
                                 "(64(75+(321+",
                                 "(75(86+(31(42++",
                                 "(41(53+2(86(97++",
                                 "(97(A8+(53(64++(21+"};
  const char* const in_rest[]{"(21",
                              "(213",
                              "(41(32+",
                              "(21345",
                              "(641(532+",
                              "(46(57+(213+",
                              "(23(14+(57(68++",
                              "(14(35+2(68(79++",
                              "(35(46+(79(8A++(21+"};
  // Vectors of four cover the columns 0 to 19 of 23, so that the columns 20 to 22 reach the
  // formulas for the rest.
  const int length = 23;
  const double tau = 1.3;
  for (const auto& set : SETS_OF(reflectors))
    for (int k = 1; k <= 10; ++k) {
      const Rounding rounding(set.name);
      const Matrix v = random(k, 1, 2);
      Matrix left = random(k, length), right = transposed(left), wanted = left;
      for (int j = 0; j < length; ++j) {
        if (k == 1) {
          // Order 1 is a mere scaling by 1 - tau v v. The factor is rounded before it meets the
          // entry, which a sum and an update would not reproduce.
          wanted(0, j) *= rounding.madd(-(tau * v(0, 0)), v(0, 0), 1);
          continue;
        }
        // Without fusion the terms are added in ascending order in one chain: order 3 gives
        // "(123".
        const std::string plain = std::string("(123456789A").substr(0, k + 1);
        const char* formula =
            !rounding.fused ? plain.c_str() : (rounding.rest(j, length) ? in_rest : in_vectors)[k - 2];
        // The sum needs the whole old column, so it is finished before the loop below changes the
        // first entry.
        const double sum = grouped(formula, v.data(), &wanted(0, j), rounding);
        for (int i = 0; i < k; ++i) wanted(i, j) = rounding.madd(-(tau * v(i, 0)), sum, wanted(i, j));
      }
      // These orders must do without a work area, hence the null pointer. The right side gets the
      // transposed problem and has to give the same bits.
      set->dlarfx(Left, k, length, v.data(), tau, view(left), nullptr);
      set->dlarfx(Right, length, k, v.data(), tau, view(right), nullptr);
      EXPECT_TRUE(left == wanted && transposed(right) == wanted) << set.name << " order " << k;
    }
}

TEST(SmallReflectors, LargerOrdersUseTheWorkArea) {
  const Matrix v = random(11, 1, 2), c = random(11, 5);
  // The reference applies the formula of the reflector in higher precision. Order 11 lies beyond
  // the tables of groupings, so only the error is bounded.
  const Exact wanted = c - 1.3 * (v * (transposed(v) * c));
  for (const auto& set : SETS_OF(reflectors)) {
    // One entry of work for each of the 5 columns on the left, or 5 rows on the right, is what
    // both calls get.
    Matrix left = c, right = transposed(c), work(5, 1);
    set->dlarfx(Left, 11, 5, v.data(), 1.3, view(left), work.data());
    set->dlarfx(Right, 5, 11, v.data(), 1.3, view(right), work.data());
    EXPECT_LT(ratio(left - wanted, 11) + ratio(transposed(right) - wanted, 11), 30) << set.name;
  }
}

TEST(SmallReflectors, OfOrderThreeNeverFuse) {
  const int n = 23;
  const double tau = 1.3, v2 = 0.7, v3 = -0.3;
  for (const auto& set : SETS_OF(reflectors)) {
    const Rounding rounding(set.name);
    Matrix a = random(n, 5), wanted = a;
    for (int i = 0; i < n; ++i) {
      // Each product and sum is rounded separately here, even for sets that fuse elsewhere, so
      // madd must not be used.
      const double s = ((v2 * a(i, 1) + a(i, 0)) + v3 * a(i, 2)) * tau;
      wanted(i, 0) -= s, wanted(i, 1) -= v2 * s, wanted(i, 2) -= v3 * s;
      const double sum = rounding.madd(v2, a(i, 4), a(i, 3));
      // In vectors the product of sum and tau goes unrounded into the subtraction; in the entries
      // that AVX2 leaves over it is rounded first. The next column uses the rounded product in
      // both cases.
      wanted(i, 3) = rounding.rest(i, n) ? a(i, 3) - sum * tau : rounding.madd(-sum, tau, a(i, 3));
      wanted(i, 4) = rounding.madd(-(sum * tau), v2, a(i, 4));
    }
    set->drot3(n, {&a(0, 0), 7}, {&a(0, 1), 7}, {&a(0, 2), 7}, tau, v2, v3);
    set->drot2(n, {&a(0, 3), 7}, {&a(0, 4), 7}, tau, v2);
    EXPECT_TRUE(a == wanted) << set.name;
  }
}

// `sine` tells in which result the product with the sine is the fused one: x, y or neither.
void rotate(double c, double s, double& x, double& y, Rounding rounding, char sine = ' ') {
  // The second result needs x as it was before the first assignment.
  const double old = x;
  x = sine == 'x' ? rounding.madd(s, y, c * x) : rounding.madd(c, x, s * y);
  y = sine == 'y' ? rounding.madd(-s, old, c * y) : rounding.madd(c, y, -(s * old));
}

TEST(RotationKernels, SequencesKeepTheRoundingOfTheirSet) {
  using lapack::ps::Rotations;
  struct Case {
    decltype(Rotations::dlasr_lvf) Rotations::* kernel;
    // The plane of rotation i holds the rows i and i + 1 for V, 0 and i + 1 for T, and i and m - 1
    // for B.
    char pivot;
    bool forward;
    // The result whose sine product is fused in the columns left over by AVX2, as rotate expects
    // it.
    char in_rest;
  };
  const Case cases[]{{&Rotations::dlasr_lvf, 'V', true, 'y'}, {&Rotations::dlasr_lvb, 'V', false, 'x'},
                     {&Rotations::dlasr_ltf, 'T', true, ' '}, {&Rotations::dlasr_ltb, 'T', false, ' '},
                     {&Rotations::dlasr_lbf, 'B', true, 'x'}, {&Rotations::dlasr_lbb, 'B', false, 'x'}};
  // The width is 16 here, so the columns 32 to 46 count as the rest.
  const int n = 47;
  for (const auto& set : SETS_OF(rotations))
    for (const Case& k : cases)
      for (const int m : {1, 2, 9, 20}) {
        const Rounding rounding(set.name);
        // With m = 1 there are no rotations, and the kernel must leave the single row as it is.
        const Matrix c = random(m - 1, 1, 2), s = random(m - 1, 1, 3);
        Matrix a = random(m, n), wanted = a;
        for (int step = 0; step < m - 1; ++step)
          for (int j = 0, i = k.forward ? step : m - 2 - step; j < n; ++j)
            rotate(c(i, 0), s(i, 0), wanted(k.pivot == 'T' ? 0 : i, j),
                   wanted(k.pivot == 'B' ? m - 1 : i + 1, j), rounding,
                   rounding.rest(j, n, 16) ? k.in_rest : ' ');
        (set.table->*k.kernel)(m, n, c.data(), s.data(), view(a));
        EXPECT_TRUE(a == wanted) << set.name << ' ' << k.pivot << k.forward << ' ' << m;
      }
}

TEST(RotationKernels, VectorsOfRotationsDoNotDependOnTheIncrements) {
  const int n = 23;
  for (const auto& set : SETS_OF(rotations)) {
    Matrix a = random(n, 4), rows = transposed(a), wanted = a;
    for (int i = 0; i < n; ++i) rotate(a(i, 2), a(i, 3), wanted(i, 0), wanted(i, 1), Rounding(set.name));
    // The cosines come as a bare pointer and share the increment given with the sines. In the
    // transposed copy below all four vectors therefore have increment 4.
    set->dlartv(n, {&a(0, 0)}, {&a(0, 1)}, &a(0, 2), {&a(0, 3)});
    set->dlartv(n, {&rows(0, 0), 4}, {&rows(1, 0), 4}, &rows(2, 0), {&rows(3, 0), 4});
    EXPECT_TRUE(a == wanted && transposed(rows) == wanted) << set.name;
  }
}

TEST(TrapezoidKernels, AddOneTriangleAndNeverAll) {
  for (const auto& set : SETS_OF(trapezoids))
    for (const auto [m, n] : {std::pair{19, 25}, {25, 19}})
      for (const char uplo : {'U', 'l', 'A'}) {
        const Matrix a = random(m, n, 2);
        Matrix b = random(m, n);
        // The diagonal belongs to both triangles, and 'A' selects neither, so there b has to stay
        // unchanged. The product with a is rounded first and the one with b may be fused to it.
        const Matrix wanted = made_of(m, n, [&](int i, int j) {
          return (uplo == 'U' && i <= j) || (uplo == 'l' && i >= j)
                     ? Rounding(set.name).madd(0.7, b(i, j), 1.3 * a(i, j))
                     : b(i, j);
        });
        set->dlacpy2(uplo, m, n, {a.data(), m}, 1.3, view(b), 0.7);
        EXPECT_TRUE(b == wanted) << set.name << ' ' << uplo;
      }
}

// Small integers make every order of the sums exact.
TEST(QrKernels, APassScalesUpdatesAndSums) {
  const int m = 21;
  // One factor per column, so qr_leaf_columns may not exceed the 8 entries here.
  const double y[]{1, -2, 3, -1, 2, -3, 1, 2};
  for (const auto& set : SETS_OF(qr))
    for (int n = 1; n <= lapack::ps::qr_leaf_columns; ++n)
      for (int j = 0; j < n; ++j) {
        Matrix a = made_of(m, n, [](int i, int c) { return (3 * i + c * c + i * c) % 7 - 3; }), sums(n, 1);
        const Matrix wanted = made_of(m, n, [&](int i, int c) {
          // The later columns receive multiples of column j after its scaling by 2: an entry 3
          // becomes 6, and with y[2] = 3 column 2 gains 18.
          return c == j ? 2 * a(i, j) : a(i, c) + (c > j) * y[c] * 2 * a(i, j);
        });
        set->qr_pass(m, 1, n, j, view(a), 2, y, sums.data());
        EXPECT_TRUE(a == wanted) << set.name << ' ' << n << ' ' << j;
        // The sums are products of the next column with all columns, taken after the update and
        // without row 0. The last column has no successor, so its sums are not looked at.
        if (j + 1 < n)
          EXPECT_TRUE(sums == Matrix(transposed(part(a, 1, 0, m - 1, n)) * part(a, 1, j + 1, m - 1, 1)));
      }
}

}  // namespace
