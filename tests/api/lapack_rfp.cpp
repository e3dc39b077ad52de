// Rectangular full packed storage, against full storage.
#include <gtest/gtest.h>

#include "support/fortran.hpp"
#include "support/progress_log.hpp"
#include "support/stored.hpp"

extern "C" {
void dtrttp_(), dtpttr_(), dtrttf_(), dtfttr_(), dtpttf_(), dtfttp_(), dpftrf_(), dpftrs_(), dpftri_(),
    dtftri_(), dtfsm_(), dsfrk_(), dpotrf_();
// These two return their result, so they are declared apart from the routines that return nothing.
double dlansf_(), dlange_();
}

namespace {

using namespace dense;
using namespace stored;
using fortran::call;
using Vector = std::vector<double>;

struct Rfp {
  char transr;
  Layout l;

  Vector store(const Matrix& a) const {
    // The n(n + 1) / 2 entries start as NaN, so a place that the conversion misses spoils whatever
    // is computed from the array.
    Vector array(l.n * (l.n + 1) / 2, NAN);
    int info;
    call(dtrttf_, transr, l.uplo, l.n, l.store(a), l.ld(), array, &info);
    return array;
  }
  // Gives full storage in which only the triangle named by uplo is filled. The other one stays
  // NaN, so the result has to go through triangle, lower or symmetric of the layout before it is
  // used.
  Vector unfolded(const Vector& array) const {
    Vector a(l.ld() * l.n, NAN);
    int info;
    call(dtfttr_, transr, l.uplo, l.n, array, a, l.ld(), &info);
    return a;
  }
};

template <class Test>
void every_layout(Test test) {
  // Odd and even orders fold differently, so both kinds are among the small ones.
  for (const int n : {1, 2, 3, 4, 5, 6, 37})
    for (const Layout& l : both({full(n)}))
      for (const char transr : {'N', 't'}) {
        SCOPED_TRACE(testing::Message() << transr << ' ' << l);
        test(Rfp{transr, l}, n, l.uplo);
      }
}

TEST(Rfp, TheLayoutIsTheStandardOne) {
  const struct {
    char uplo;
    int n;
    Vector rows;
  } cases[]{{'L', 5, {0, 33, 43, 10, 11, 44, 20, 21, 22, 30, 31, 32, 40, 41, 42}},
            {'U', 5, {2, 3, 4, 12, 13, 14, 22, 23, 24, 0, 33, 34, 1, 11, 44}},
            {'L', 6, {33, 43, 53, 0, 44, 54, 10, 11, 55, 20, 21, 22, 30, 31, 32, 40, 41, 42, 50, 51, 52}},
            {'U', 6, {3, 4, 5, 13, 14, 15, 23, 24, 25, 33, 34, 35, 0, 44, 45, 1, 11, 55, 2, 12, 22}}};
  for (const auto& [uplo, n, rows] : cases) {
    const Matrix a = made_of(n, n, [](int i, int j) { return 10 * i + j; });
    EXPECT_EQ((Rfp{'T', {Full, uplo, n}}.store(a)), rows);
    // rows lists the array row by row, which is the order in memory for 'T'; for 'N' it is put
    // into columns. The array has 5 rows for n = 5 and 7 for n = 6, which n | 1 gives, and 3
    // columns for both.
    EXPECT_EQ((Rfp{'N', {Full, uplo, n}}.store(a)),
              made_of(n | 1, 3, [&](int i, int j) { return rows[3 * i + j]; }).entries);
  }
}

TEST(Rfp, TheConvertersAgree) {
  every_layout([](const Rfp& r, int n, char uplo) {
    const Matrix a = random(n, n), triangle = r.l.triangle(r.l.store(a));
    const Vector ap = Layout{Packed, uplo, n}.store(a), arf = r.store(a);
    const auto result = [](std::size_t size, auto convert) {
      Vector to(size, NAN);
      // The comma runs the conversion first and then returns the vector it has filled.
      return convert(to), to;
    };
    int info;
    EXPECT_EQ(
        result(ap.size(), [&](Vector& to) { call(dtrttp_, uplo, n, r.l.store(a), r.l.ld(), to, &info); }),
        ap);
    EXPECT_EQ(result(ap.size(), [&](Vector& to) { call(dtfttp_, r.transr, uplo, n, arf, to, &info); }), ap);
    EXPECT_EQ(result(ap.size(), [&](Vector& to) { call(dtpttf_, r.transr, uplo, n, ap, to, &info); }), arf);
    EXPECT_TRUE(r.l.triangle(result(r.l.ld() * n, [&](Vector& to) {
      call(dtpttr_, uplo, n, ap, to, r.l.ld(), &info);
    })) == triangle);
    EXPECT_TRUE(r.l.triangle(r.unfolded(arf)) == triangle);
  });
}

TEST(Rfp, CholeskyFactorsSolvesAndInverts) {
  every_layout([](const Rfp& r, int n, char uplo) {
    Matrix a = definite(n, n);
    const Matrix b = random(n, 3);
    Matrix x = b;
    Vector f = r.store(a);
    int info = -99;
    call(dpftrf_, r.transr, uplo, n, f, &info);
    EXPECT_EQ(info, 0);
    const Matrix l = r.l.lower(r.unfolded(f));
    EXPECT_LT(ratio(a - l * transposed(l), norm(a)), 30);
    call(dpftrs_, r.transr, uplo, n, 3, f, x, n, &info);
    EXPECT_LT(residual(a, x, b), 30);
    call(dpftri_, r.transr, uplo, n, f, &info);
    EXPECT_LT(residual(a, r.l.symmetric(r.unfolded(f)), identity(n)), 30);
    // The zeros add up, so the last diagonal entry must go first. Then n is reported, and once the
    // first entry is zero as well, 1 is. dpftri reads the same array as a factor and reports the
    // zero on its diagonal.
    for (const int k : {n, 1}) {
      a(k - 1, k - 1) = 0;
      for (const auto routine : {dpftrf_, dpftri_}) {
        call(routine, r.transr, uplo, n, r.store(a), &info);
        EXPECT_EQ(info, k);
      }
    }
  });
}

TEST(Rfp, AStopInEitherTriangleIsNoSuccess) {
  int info;
  call(dpotrf_, 'L', 0, Vector(1), 1, &info);  // connects the handler
  // Order 256 is split into two triangles of 128, each with its own report. Stopping at the first
  // or the second report therefore tries the factorization of either triangle.
  for (const std::size_t stop : {1, 2}) {
    const ProgressLog log(1, stop);
    call(dpftrf_, 'N', 'L', 256, Rfp{'N', full(256)}.store(definite(256, 256)), &info);
    EXPECT_EQ(info, -1025);
    EXPECT_EQ(log.steps, std::vector<int>(stop, 128));
  }
}

TEST(Rfp, TrianglesAreInvertedAndSolvedWith) {
  every_layout([](const Rfp& r, int n, char uplo) {
    for (const char diag : {'N', 'U'}) {
      // The diagonal is about 2 and outweighs the rest, so the triangles are far from singular.
      // For diag = 'U' it must be ignored, which meant imitates by putting ones there.
      const Matrix given(1.0 / n * random(n, n) + 2 * identity(n));
      const auto meant = [&](const Vector& full) {
        Matrix t = r.l.triangle(full);
        for (int i = 0; i < n && diag == 'U'; ++i) t(i, i) = 1;
        return t;
      };
      const Matrix t = meant(r.l.store(given));
      Vector f = r.store(given);
      for (const char trans : {'N', 'T'}) {
        const Matrix op = trans == 'N' ? t : transposed(t), b = random(n, 2);
        Matrix x = b, y = transposed(b);
        call(dtfsm_, r.transr, 'L', uplo, trans, diag, n, 2, -2.0, f, x, n);
        EXPECT_LT(residual(op, x, -2 * b), 30) << trans << diag;
        call(dtfsm_, r.transr, 'R', uplo, trans, diag, 2, n, -2.0, f, y, 2);
        // Y op = -2 B' is transposed into op' Y' = -2 B, so that the same residual serves both
        // sides.
        EXPECT_LT(residual(transposed(op), transposed(y), -2 * b), 30) << trans << diag;
      }
      int info = -99;
      call(dtftri_, r.transr, uplo, diag, n, f, &info);
      EXPECT_LT(residual(t, meant(r.unfolded(f)), identity(n)), 30) << diag;
    }
    Matrix b(n, 2, NAN);
    // With alpha = 0 the result is zero whatever b held; multiplying its NaNs by 0 would keep
    // them. The triangle of zeros could not be divided by either.
    call(dtfsm_, r.transr, 'L', uplo, 'N', 'N', n, 2, 0.0, Vector(n * n), b, n);
    EXPECT_TRUE(b == Matrix(n, 2));
  });
}

TEST(Rfp, TheUpdateOfRankKIsThatOfFullStorage) {
  every_layout([](const Rfp& r, int n, char uplo) {
    for (const auto& [k, alpha, beta] :
         {std::tuple{3, 2.0, -0.5}, {3, 1.0, 0.0}, {0, 1.0, 0.0}, {0, 1.0, 3.0}, {3, 0.0, 0.0}})
      for (const char trans : {'N', 'T'}) {
        const Matrix x = random(n, k), c = symmetric(n), a = trans == 'N' ? x : transposed(x);
        // With beta = 0 the old contents must be overwritten and not scaled, which the NaNs show.
        // The cases with k = 0 leave beta times c alone.
        Vector f = r.store(beta == 0 ? Matrix(n, n, NAN) : c);
        call(dsfrk_, r.transr, uplo, trans, n, k, alpha, a, a.ld(), beta, f);
        EXPECT_LT(ratio(alpha * (x * transposed(x)) + beta * c - r.l.symmetric(r.unfolded(f)), n), 30);
      }
  });
}

TEST(Rfp, TheNormsAreThoseOfFullStorageAndHideNoNaN) {
  every_layout([](const Rfp& r, int n, char uplo) {
    const Matrix a = symmetric(n);
    for (const char kind : {'M', '1', 'I', 'F'}) {
      Vector array = r.store(a), sums(n, NAN);
      const double wanted = call(dlange_, kind, n, n, a, n, Vector(n));
      EXPECT_NEAR(call(dlansf_, kind, r.transr, uplo, n, array, sums), wanted, 1e-14 * wanted) << kind;
      // For '1' the work area is also looked at: it must hold the sum of magnitudes of each
      // column, so the folded halves have to be added to the right ones.
      for (int j = 0; kind == '1' && n > 1 && j < n; ++j)
        EXPECT_NEAR(sums[j], double(norm(part(a, 0, j, n, 1))), 1e-14 * wanted);
      // Each stored place in turn becomes NaN. A maximum found by plain comparisons could pass
      // over it, yet the norm must be NaN wherever it lies.
      for (std::size_t i = 0; n < 7 && i < array.size(); ++i) {
        Vector spoiled = array;
        spoiled[i] = NAN;
        EXPECT_TRUE(std::isnan(call(dlansf_, kind, r.transr, uplo, n, spoiled, sums))) << kind;
      }
    }
  });
}

}  // namespace
