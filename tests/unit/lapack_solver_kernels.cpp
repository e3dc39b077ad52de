// The small factorizations and tridiagonal solutions of every set, against plain loops with the set's
// roundings.
#include <gtest/gtest.h>

#include <cfenv>
#include <optional>

#include "lapack_ps/cholesky.hpp"
#include "lapack_ps/indefinite.hpp"
#include "lapack_ps/tridiagonal.hpp"
#include "support/lapack_sets.hpp"
#include "support/no_memory.hpp"
#include "support/stored.hpp"

namespace {

using dense::Matrix, stored::Layout;
using Vector = std::vector<double>;

// Compares Cholesky, symmetric indefinite and tridiagonal kernels with plain loops that repeat
// their arithmetic. Facts turns the name of a set into the choices that affect the bits, and the
// loops of PlainBunchKaufman and PlainTridiagonal ask it for each of them. Those two are compared
// bit for bit, which makes the grouping of their products as binding as the result. The Cholesky
// factors are judged by their residual, together with what a failure leaves in the matrix.
struct Facts {
  std::string name;
  bool fused = fuses(name);
  // These sets follow another order of operations in several places below. A new set takes the
  // other branches unless its name is added here.
  bool follows_the_blas = name == "def" || name == "tolv" || name == "avx512_orq";

  double less(double x, double y, double z) const { return fused ? std::fma(-y, z, x) : x - y * z; }
};

TEST(CholeskyKernels, FactorEveryOrderAndLeaveWhatFollowsAFailure) {
  for (const auto& set : SETS_OF(cholesky))
    for (const int n : {1, 2, 3, 7, 8, 9, 18, 33, 128, 129})
      for (const Layout& l : stored::both({stored::full(n)}))
        for (const int failing : {0, 1, (n + 1) / 2, n}) {
          SCOPED_TRACE(testing::Message() << set.name << ' ' << l << " failing " << failing);
          Matrix a = stored::definite(n, n);
          // The leading part before this entry stays definite, so the failure comes exactly at
          // this order.
          if (failing) a(failing - 1, failing - 1) = -1;
          Vector array = l.store(a);
          // Success must leave info alone, so a value that no failure can give is put in.
          idx info = -7;
          std::feclearexcept(FE_ALL_EXCEPT);
          (l.uplo == 'U' ? set->dpotrf_u_small : set->dpotrf_l_small)('?', n, {array.data(), l.ld()}, info);
          // A negative pivot has to be noticed before a square root or a division raises a flag.
          EXPECT_EQ(std::fetestexcept(FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW), 0);
          ASSERT_EQ(info, failing ? failing : -7);
          const int good = failing ? failing - 1 : n;
          const Matrix got = l.lower(array), factor = part(got, 0, 0, n, good);
          // With the finished columns alone this is the rounding error in their part and the
          // reduced remainder behind them.
          const dense::Exact rest = a - factor * transposed(factor);
          // For n = 8 and a failure at 4 the columns 0 to 2 hold the factor. Column 3 has its
          // diagonal reduced, and below it only in the sets that do not follow the BLAS. The later
          // columns are still the given ones.
          const dense::Exact wanted = dense::made_of<long double>(n, n, [&](int i, int j) -> long double {
            if (i < j || j < good) return i < j ? 0 : got(i, j) + rest(i, j);
            return j == good && (i == j || !Facts{set.name}.follows_the_blas) ? rest(i, j) : a(i, j);
          });
          EXPECT_LT(dense::ratio(got - wanted, norm(a)), 30);
        }
}

// Counted from 0, on the stored triangle of a full matrix.
struct PlainBunchKaufman {
  Facts facts;
  const KernelSet& blas;
  bool lower;
  Matrix a;
  std::vector<idx> ipiv = std::vector<idx>(a.n);
  int first = 0, last = a.n - 1;  // of the rest

  // Either order of the indices leads to the one entry that is stored.
  double& at(int i, int j) {
    return lower ? a(std::max(i, j), std::min(i, j)) : a(std::min(i, j), std::max(i, j));
  }
  // The lower triangle is consumed from the front and the upper one from the end; the rest no
  // longer contains the index returned.
  int take() { return lower ? first++ : last--; }
  // The first of the largest beside the diagonal.
  int search(int j, int from, int to) {
    // Remains -1 if there is no other index, which the caller must check before using it.
    int best = -1;
    for (int i = from; i <= to; ++i)
      if (i != j && (best < 0 || std::abs(at(i, j)) > std::abs(at(best, j)))) best = i;
    return best;
  }

  void eliminate(int k) {
    // Expects that k has been taken, so that first to last spans just the part to update.
    const double r = 1 / a(k, k);
    if (facts.follows_the_blas)
      blas.level2.xdsyr(lower ? Lower : Upper, last - first + 1, -r, {&a(first, k)}, {&a(first, first), a.n});
    else
      for (int j = first; j <= last; ++j)
        for (int i = lower ? j : first; i <= (lower ? last : j); ++i) {
          // The reciprocal joins the other factor in these blocks, which changes the rounding.
          // With k = 20 and j = 10 this holds for the rows 0 to 7.
          const bool by_row = !facts.fused && !lower && j < k / 8 * 8 && i < j / 8 * 8;
          a(i, j) = by_row ? a(i, j) - a(j, k) * (r * a(i, k)) : facts.less(a(i, j), r * a(j, k), a(i, k));
        }
    // Scaled last, because the update reads the unscaled column.
    for (int i = first; i <= last; ++i) a(i, k) *= r;
  }

  void eliminate(int p, int q) {  // p < q
    const double d = at(p, q), ep = a(p, p) / d, eq = a(q, q) / d;
    // Both forms are the same number but round differently. With diagonals 1 and 1 and d = 2 the
    // first is 1 / -0.75 / 2 and the second 1 / -1.5, both -2/3.
    const double s =
        facts.follows_the_blas ? 1 / -facts.less(1, ep, eq) / d : 1 / -facts.less(d, a(p, p), eq);
    // In the upper triangle the rows i < j already hold multipliers when column j needs their
    // former entries, hence the copy.
    const Matrix old = a;
    for (int j = first; j <= last; ++j) {
      const double lp = a(j, p) = s * -facts.less(old(j, q), eq, old(j, p)),
                   lq = a(j, q) = s * -facts.less(old(j, p), ep, old(j, q));
      // The two subtractions round one after the other, so their order counts: q comes before p
      // only in the upper triangle of the sets that follow the BLAS.
      for (int i = lower ? j : first; i <= (lower ? last : j); ++i)
        a(i, j) = !lower && facts.follows_the_blas
                      ? facts.less(facts.less(a(i, j), old(i, q), lq), old(i, p), lp)
                      : facts.less(facts.less(a(i, j), old(i, p), lp), old(i, q), lq);
    }
  }

  idx factor() {
    const double alpha = (1 + std::sqrt(17.0)) / 8;
    idx zero = 0;
    while (first <= last) {
      // The bounds are kept from before take, as the searches and the exchange still include k.
      const int from = first, to = last, k = take(), r = search(k, from, to);
      const double own = std::abs(a(k, k)), column = r < 0 ? 0 : std::abs(at(r, k));
      const double row = r < 0 ? 0 : std::abs(at(search(r, from, to), r));
      ipiv[k] = k + 1;
      if (own == 0 && column == 0) {
        // Only the first zero column met is reported, counted from 1; it needs no elimination.
        if (zero == 0) zero = k + 1;
        continue;
      }
      int inner = k;
      // If the column is zero the first comparison fails, so column / row is never 0 / 0.
      // Otherwise row is at least column, since it includes the entry at k.
      if (own < alpha * column && own < alpha * column * (column / row)) {
        // A diagonal entry r that is large enough becomes a pivot of order 1; otherwise a second
        // index is taken for a block of order 2.
        if (std::abs(a(r, r)) < alpha * row) inner = take();
        // A block of order 2 is marked by the same negative number in both places.
        ipiv[k] = ipiv[inner] = inner == k ? r + 1 : -(r + 1);
        std::swap(a(inner, inner), a(r, r));
        // Entry (inner, r) stays where it is under the exchange, and columns factored earlier are
        // not touched.
        for (int i = from; i <= to; ++i)
          if (i != inner && i != r) std::swap(at(i, inner), at(i, r));
      }
      // Nothing is left to update, and in the lower triangle first would lie outside the matrix.
      if (first > last) break;
      if (inner == k) eliminate(k);
      else eliminate(std::min(k, inner), std::max(k, inner));
    }
    return zero;
  }
};

TEST(IndefiniteKernels, GiveTheBitsOfAPlainLoop) {
  for (const auto& set : SETS_OF(indefinite)) {
    // Kept in a variable, because the search returns an iterator into it.
    const auto sets = kernel_sets();
    const KernelSet blas =
        *std::ranges::find_if(sets, [&](const KernelSet& s) { return Facts{s.name}.name == set.name; });
    for (const int n : {1, 2, 3, 5, 9, 17, 45})
      for (const bool lower : {false, true})
        for (int kind = 0; kind < 6; ++kind) {
          SCOPED_TRACE(testing::Message()
                       << set.name << " n " << n << " lower " << lower << " kind " << kind);
          const Matrix r = stored::symmetric(n, kind + 1);
          Matrix a = dense::made_of(n, n, [&](int i, int j) {  // random, a zero diagonal, and ties
            return kind == 0 ? r(i, j) : kind == 1 ? r(i, j) * (i != j) : (r(i, j) > 0.4) - (r(i, j) < -0.4);
          });
          PlainBunchKaufman plain{{set.name}, blas, lower, a};
          std::vector<idx> ipiv(n);
          idx info = 0;
          std::feclearexcept(FE_ALL_EXCEPT);
          (lower ? set->dsytrf_l_small : set->dsytrf_u_small)('?', n, {a.data(), n}, ipiv.data(), info);
          // Tested before the plain loop runs, whose own operations could raise flags.
          EXPECT_EQ(std::fetestexcept(FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW), 0);
          // This call also fills plain.ipiv and plain.a, so it has to precede the two comparisons
          // after it.
          EXPECT_EQ(info, plain.factor());
          EXPECT_EQ(ipiv, plain.ipiv);
          EXPECT_TRUE(a == plain.a);
        }
  }
}

// Factors of any kind with random numbers, and plain loops for one column; counted from 0.
struct PlainTridiagonal {
  Facts facts;
  int n;
  Vector dl = dense::random(n, 1, 1).entries, d = dense::random(n, 1, 2).entries,
         du = dense::random(n, 1, 3).entries, du2 = dense::random(n, 1, 4).entries;
  std::vector<idx> ipiv{};
  bool multiplies = false;

  // x * (1 / d) rounds twice and can differ from x / d in the last bit.
  double divide(double x, int i) const { return multiplies ? x * (1 / d[i]) : x / d[i]; }

  void definite(double* b) const {
    for (int i = 1; i < n; ++i) b[i] = facts.less(b[i], b[i - 1], dl[i - 1]);
    // A single equation is multiplied by the reciprocal in either mode.
    b[n - 1] = n == 1 ? b[0] * (1 / d[0]) : divide(b[n - 1], n - 1);
    // The sign is turned round so that the product with the reciprocal is the one that may be
    // fused; when dividing, it is the product with dl.
    for (int i = n - 2; i >= 0; --i)
      b[i] = multiplies ? -facts.less(b[i + 1] * dl[i], b[i], 1 / d[i])
                        : facts.less(b[i] / d[i], b[i + 1], dl[i]);
  }
  void upper(double* b) const {
    for (int i = n - 1; i >= 0; --i) {
      if (i + 1 < n) b[i] = facts.less(b[i], du[i], b[i + 1]);
      if (i + 2 < n) b[i] = facts.less(b[i], du2[i], b[i + 2]);
      b[i] = divide(b[i], i);
    }
  }
  void general(double* b) const {
    for (int i = 0; i + 1 < n; ++i) {
      // The pivot is either this row or the next one, and the exchange must come before the
      // elimination.
      std::swap(b[i], b[ipiv[i] - 1]);
      b[i + 1] = facts.less(b[i + 1], dl[i], b[i]);
    }
    upper(b);
  }
  void transposed(double* b) const {
    for (int i = 0; i < n; ++i) {
      if (i >= 1) b[i] = facts.less(b[i], du[i - 1], b[i - 1]);
      if (i >= 2) b[i] = facts.less(b[i], du2[i - 2], b[i - 2]);
      b[i] = divide(b[i], i);
    }
    // The steps of general in reverse: last row first, and the exchange after the subtraction.
    for (int i = n - 2; i >= 0; --i) {
      b[i] = facts.less(b[i], dl[i], b[i + 1]);
      std::swap(b[i], b[ipiv[i] - 1]);
    }
  }
  // dl, d and du are a matrix before.
  void factor() {
    for (int i = 0; i + 1 < n; ++i) {
      // The two rows as they meet in column i; the third place takes the fill that an exchange
      // brings.
      double own[3]{d[i], du[i], 0}, next[3]{dl[i], d[i + 1], du[i + 1]};
      const bool kept = std::abs(own[0]) >= std::abs(next[0]);
      if (!kept) std::swap(own, next);
      // Counts from 1: i + 1 if the row was kept, i + 2 if the next one moved up. Equal sizes keep
      // the row.
      ipiv[i] = i + 2 - kept, dl[i] = next[0] / own[0];
      d[i] = own[0], du[i] = own[1], du2[i] = own[2];
      d[i + 1] = facts.less(next[1], dl[i], own[1]);
      // One of the two terms is zero, so there is no second rounding that fusing could save.
      if (i + 2 < n) du[i + 1] = next[2] - dl[i] * own[2];
    }
  }
};

TEST(TridiagonalKernels, GiveTheBitsOfPlainLoops) {
  for (const auto& set : SETS_OF(tridiagonal))
    for (const int n : {1, 2, 3, 20})
      for (const int nrhs : {1, 3, 4, 7})
        for (const bool memory : {true, false}) {
          SCOPED_TRACE(testing::Message() << set.name << ' ' << n << " x " << nrhs << " memory " << memory);
          std::optional<NoMemory> refusal;
          if (!memory) refusal.emplace();
          PlainTridiagonal p{{set.name}, n};
          // Exchanges at every index except those with i % 3 == 1. The loops do not read the last
          // entry.
          for (int i = 0; i < n; ++i) p.ipiv.push_back(i + 1 + (i % 3 != 1));
          // The right sides have a spare row that must survive. The loops read p by reference and
          // so see the later changes to it.
          const auto expect = [&](void (PlainTridiagonal::*loop)(double*) const, auto kernel) {
            Matrix got = dense::random(n + 1, nrhs), wanted = got;
            kernel(DMat{got.data(), n + 1});
            for (int j = 0; j < nrhs; ++j) (p.*loop)(&wanted(0, j));
            EXPECT_TRUE(got == wanted);
          };
          // Reciprocals are expected only with memory to be had and at least four right sides.
          p.multiplies = memory && nrhs >= 4;
          expect(&PlainTridiagonal::definite,
                 [&](DMat b) { set->dptts2(n, nrhs, p.d.data(), p.dl.data(), b); });
          for (const bool trans : {false, true})
            expect(trans ? &PlainTridiagonal::transposed : &PlainTridiagonal::general, [&](DMat b) {
              set->dgtts2(trans, n, nrhs, p.dl.data(), p.d.data(), p.du.data(), p.du2.data(), p.ipiv.data(),
                          b);
            });
          // The kernel factors this copy itself, while p is factored by the plain loop and then
          // serves as the reference.
          PlainTridiagonal a = p;
          p.multiplies = false;
          p.factor();
          // The kernel leaves the second superdiagonal in dl, which has n - 2 entries; the places
          // behind keep what they held.
          for (int i = std::max(0, n - 2); i < n; ++i) p.du2[i] = a.dl[i];
          expect(&PlainTridiagonal::general, [&](DMat b) {
            EXPECT_EQ(set->dgtsv_small(n, nrhs, a.dl.data(), a.d.data(), a.du.data(), b).code, 0);
          });
          EXPECT_TRUE(a.d == p.d && a.du == p.du && a.dl == p.du2);
        }
}

TEST(TridiagonalKernels, DivideWhereAReciprocalWouldOverflow) {
  for (const auto& set : SETS_OF(tridiagonal))
    for (const int n : {1, 3}) {
      // The reciprocal 0x1p1024 is beyond the range of double, while the quotient 0x1p-1023 /
      // 0x1p-1024 is exactly 2. Four right sides are the number from which reciprocals are
      // otherwise used.
      const Vector d(n, 0x1p-1024), zeros(n);
      const idx ipiv[]{1, 2, 3};
      Matrix x(n, 4, 0x1p-1023), y = x;
      set->dptts2(n, 4, d.data(), zeros.data(), {x.data(), n});
      set->dgtts2(false, n, 4, zeros.data(), d.data(), zeros.data(), zeros.data(), ipiv, {y.data(), n});
      EXPECT_TRUE(x == Matrix(n, 4, 2) && y == x) << set.name;
    }
}

}  // namespace
