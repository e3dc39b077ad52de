// The QL and QR iterations, the secular equation, and divide and conquer.
#include <numeric>

#include "base/views.hpp"
#include "support/fortran.hpp"
#include "support/no_memory.hpp"
#include "support/spectra.hpp"
#include "support/threads.hpp"

extern "C" {
void dlaev2_(), dsteqr_(), dsterf_(), dpteqr_(), dstedc_(), dlaed0_(), dlaed1_(), dlaed2_(), dlaed3_(),
    dlaed4_(), dlaed7_(), jorv_lapack_dlaq5(), jorv_lapack_dlaq6();
}

namespace {

using namespace spectra;
using fortran::call;
using Integers = std::vector<int>;

// Z comes in as the matrix of V; work areas have their least lengths.
int steqr(char compz, Tridiagonal& t, Matrix& z) {
  int info;
  call(dsteqr_, compz, t.n(), t.d, t.e, z, z.ld(), Values(std::max(1, 2 * t.n() - 2)), &info);
  return info;
}
int stedc(char compz, Tridiagonal& t, Matrix& z) {
  int info, liwork;
  double lwork;
  call(dstedc_, compz, t.n(), t.d, t.e, z, z.ld(), &lwork, -1, &liwork, -1, &info);
  call(dstedc_, compz, t.n(), t.d, t.e, z, z.ld(), Values(lwork), int(lwork), Integers(liwork), liwork,
       &info);
  return info;
}

void expect_solves(int (*solver)(char, Tridiagonal&, Matrix&), const Matrix& a, const char* jobs = "NIV") {
  for (; *jobs; ++jobs) {
    SCOPED_TRACE(testing::Message() << "order " << a.n << ", job " << *jobs);
    Tridiagonal t(a);
    const Matrix q = *jobs == 'V' ? dense::orthogonal(a.n) : Matrix(a.n, a.n, NAN);
    Matrix z = q;
    ASSERT_EQ(solver(*jobs, t, z), 0);
    if (*jobs == 'N') expect_values(t.d, eigenvalues(a));
    else expect_pairs(a, t.d, *jobs == 'V' ? Matrix(transposed(q) * z) : z);
  }
}

TEST(TridiagonalEigen, OrderTwoHasItsOrderAndSigns) {
  const double r = std::sqrt(0.5);
  const double cases[][7]{{2, 0, 2, 2, 2, 0, 1},     {-2, 0, -2, -2, -2, 1, 0},
                          {0, 1, 0, 1, -1, r, r},    {3, 2, 0, 4, -1, -2 / std::sqrt(5), -1 / std::sqrt(5)},
                          {-1, 1, -1, -2, 0, r, -r}, {1, 0, 1e-300, 1, 1e-300, -1, 0}};
  for (const auto& c : cases) {
    double got[4];
    call(dlaev2_, c[0], c[1], c[2], got, got + 1, got + 2, got + 3);
    for (int i = 0; i < 4; ++i) EXPECT_DOUBLE_EQ(got[i], c[3 + i]) << c[0] << ", result " << i;
  }
}

TEST(TridiagonalEigen, BothMethodsSolveHardMatrices) {
  for (const int n : {1, 2, 3, 25, 26, 51, 110})
    for (const auto& [name, a] : with_extreme_scales(n)) {
      SCOPED_TRACE(name);
      expect_solves(steqr, banded(a, 1), n > 51 ? "I" : "NIV");
      expect_solves(stedc, banded(a, 1), n > 51 ? "I" : "NIV");
    }
  const NoMemory refused;
  expect_solves(steqr, banded(random_symmetric(40), 1));
}

// In the first the squares underflow, in the second the bulge.
TEST(TridiagonalEigen, AValleyOfTinyEntriesDoesNoHarm) {
  for (const Values& e : {Values{1.3e-65, 1.5e-21, 5.9e-47, 4.1e-169, 3.3e-162, 1.7e-32, 0.94},
                          Values{4.9e40, 6e55, 9e25, 1.7e-112, 3.4e-141, 1.2e-139, 297}})
    for (const auto solver : {steqr, stedc}) expect_solves(solver, Tridiagonal(Values(8), e).full());
}

// Now and then a deflating rotation makes two of these values change places.
TEST(TridiagonalEigen, NearlyEqualValuesAreSorted) {
  for (unsigned seed = 1; seed <= 1500; ++seed) {
    Tridiagonal t(dense::random(56, 1, seed).entries, Values(56, 1e-3));
    for (double& x : t.d) x = std::floor(1.5 * (x + 1));
    Matrix z(56, 56);
    ASSERT_EQ(stedc('I', t, z), 0);
    ASSERT_TRUE(std::ranges::is_sorted(t.d)) << seed;
  }
}

TEST(TridiagonalEigen, ATeamDividesAndConquers) {
  use_threads(3);
  expect_solves(stedc, banded(random_symmetric(420), 1), "I");
  expect_solves(stedc, glued(400, 1e-8), "I");
  expect_solves(stedc, banded(random_symmetric(200), 1), "V");
}

TEST(TridiagonalEigen, ANaNIsAFailure) {
  for (const int n : {25, 26}) {
    Tridiagonal t(random_symmetric(n));
    Matrix z(n, n);
    t.e[12] = NAN;
    Tridiagonal copy = t;
    EXPECT_GT(stedc('N', copy, z), 0);
    const int info = stedc('I', t, z);
    EXPECT_TRUE(n == 25 ? info > 0 : info == 2 * n + 1) << info;
  }
}

TEST(TridiagonalEigen, SizesOfDivideAndConquer) {
  for (const auto [compz, n, work, iwork] :
       {std::array{+'I', 100, 10401, 503}, {'V', 100, 41701, 4106}, {'V', 25, 48, 1}, {'N', 100, 1, 1}}) {
    double lwork, none;
    int liwork, info;
    call(dstedc_, char(compz), n, &none, &none, &none, n, &lwork, -1, &liwork, 0, &info);
    EXPECT_EQ((Values{lwork, 1. * liwork, 1. * info}), (Values{1. * work, 1. * iwork, 0}));
  }
}

TEST(TridiagonalEigen, ASweepIsTheSimilarityThatItRecords) {
  const idx n = 6, yes = 1;
  for (const bool ql : {true, false}) {
    Tridiagonal t(random_symmetric(n));
    const Matrix before = t.full();
    Matrix cs(n, 2);
    call(ql ? jorv_lapack_dlaq6 : jorv_lapack_dlaq5, yes, n - 1, t.d, t.e, cs, n);
    Exact q(dense::identity(n));
    for (int step = 0; step < n - 1; ++step) {
      const int i = ql ? n - 2 - step : step;
      Matrix g = dense::identity(n);
      g(i, i) = g(i + 1, i + 1) = cs(i, 0), g(i + 1, i) = cs(i, 1), g(i, i + 1) = -cs(i, 1);
      q = q * g;
    }
    EXPECT_LT(ratio(before * q - q * t.full(), n * norm(before)), 30);
    EXPECT_NE(t.full(), before);
  }
}

TEST(TridiagonalEigen, DefiniteMatricesKeepTheirSmallEigenvalues) {
  const int n = 30;
  const Matrix a = graded(Tridiagonal(Values(n, 2), Values(n, 1)).full(), 60);
  Tridiagonal t(a), indefinite({1, 1, 1}, {0.5, 1});
  Matrix z(n, n);
  int info;
  call(dpteqr_, 'I', n, t.d, t.e, z, n, Values(4 * n), &info);
  ASSERT_EQ(info, 0);
  EXPECT_TRUE(std::is_sorted(t.d.rbegin(), t.d.rend()));
  EXPECT_LT(std::max(residual(a, t.d, z), orthogonality(z)), 30);
  long double determinant = 1;  // of the matrix before it was graded: n + 1
  for (int i = 0; i < n; ++i) determinant *= t.d[i] / (a(i, i) / 2);
  EXPECT_NEAR(double(determinant), n + 1, 1e-11);
  call(dpteqr_, 'N', 3, indefinite.d, indefinite.e, z, 1, Values(12), &info);
  EXPECT_EQ(info, 3);
}

// The three-pole step stalls for some of these.
TEST(TridiagonalEigen, RootsBetweenClosePolesAreFound) {
  for (int a = 1; a < 100; a += 3)
    for (int b = 1; b < 100; b += 3)
      for (int c = 1; c < 20; c += 3) {
        const Values d{0, 1e-7, 1e-7 + a * 1e-13, 0.05}, z{1, b * 1e-6, 1e-4, c * 1e-6};
        double delta[4], root;
        int info;
        call(dlaed4_, 4, 3, d, z, delta, 1e-4, &root, &info);
        ASSERT_EQ(info, 0);
        long double f = 1e4, size = 1e4;
        for (int j = 0; j < 4; ++j) f += z[j] * z[j] / delta[j], size += std::abs(z[j] * z[j] / delta[j]);
        ASSERT_LT(std::abs(f), 1e-14 * size);
        ASSERT_TRUE(d[2] < root && root < d[3]);
      }
}

TEST(TridiagonalEigen, AnUnreducedBlockForEachJob) {
  const int n = 70, rows = 90;
  const Matrix a = banded(random_symmetric(n), 1), q = part(dense::orthogonal(rows), 0, 0, rows, n);
  for (const int job : {0, 1, 2}) {
    Tridiagonal t(a);
    Matrix z = job == 1 ? q : Matrix(n, n, NAN);
    int info;
    call(dlaed0_, job, rows, n, t.d, t.e, z, z.ld(), Matrix(n, n), n,
         Values(n * (4 + (job == 1 ? 2 : 1) * n)), Integers(3 + 5 * n), &info);
    ASSERT_EQ(info, 0);
    expect_values(t.d, eigenvalues(a));
    if (job > 0) expect_pairs(a, t.d, job == 1 ? Matrix(transposed(q) * z) : z);
  }
}

// T torn into leaves of equal order, each solved.
struct Torn : Tridiagonal {
  Matrix q;
  Integers order;

  Torn(const Matrix& a, int leaf) : Tridiagonal(a), q(a.n, a.n), order(a.n) {
    for (int i = leaf; i < a.n; i += leaf) d[i - 1] -= std::abs(e[i - 1]), d[i] -= std::abs(e[i - 1]);
    for (int i = 0, info; i < a.n; i += leaf) {
      call(dsteqr_, 'I', leaf, &d[i], &e[i], &q(i, i), a.n, Values(2 * leaf), &info);
      std::iota(&order[i], &order[i] + leaf, 1);
    }
  }
  void expect_solves(const Matrix& a) const {
    Values w;
    for (const int j : order) w.push_back(d[j - 1]);
    expect_pairs(a, w, dense::made_of(a.n, a.n, [&](int i, int j) { return q(i, order[j] - 1); }));
  }
};

TEST(TridiagonalEigen, AMergeIsItsTwoSteps) {
  for (const Matrix& a : {banded(random_symmetric(42), 1), glued(42, -1e-3), random_symmetric(2)}) {
    const int n = a.n, half = n / 2;
    Torn whole(a, half), steps = whole;
    int info, k;
    call(dlaed1_, n, whole.d, whole.q, n, whole.order, &whole.e[half - 1], half, Values(4 * n + n * n),
         Integers(4 * n), &info);
    whole.expect_solves(a);

    Values z(n), poles(n), w(n), q2(n * n);
    Integers indxc(n), types(n);
    for (int j = 0; j < n; ++j) z[j] = steps.q(j < half ? half - 1 : half, j);
    double* const rho = &steps.e[half - 1];
    call(dlaed2_, &k, n, half, steps.d, steps.q, n, steps.order, rho, z, poles, w, q2, Integers(n), indxc,
         Integers(n), types, &info);
    if (n > 3) {
      EXPECT_EQ(types[0] + types[1] + types[2], k);
      EXPECT_EQ(types[3], n - k);
    }
    EXPECT_TRUE(std::is_sorted(steps.d.rbegin(), steps.d.rend() - k));
    call(dlaed3_, k, n, half, steps.d, steps.q, n, rho, poles, q2, indxc, types, w, Values((half + 1) * k),
         &info);
    EXPECT_EQ(steps.d, whole.d);
    EXPECT_LT(norm(steps.q - whole.q), 1e-13);
  }
}

TEST(TridiagonalEigen, ATreeOfRecordedMerges) {
  const int levels = 4, leaf = 7, leaves = 1 << levels, n = leaf * leaves;
  for (const Matrix& a : {banded(random_symmetric(n), 1), glued(n, 1e-8), glued(n, 0)})
    for (const int job : {0, 1}) {
      Torn t(a, leaf);
      Values store, angles(2 * n * levels);
      Integers starts(2 * leaves), permutations(2 * leaves, 1), rotations(2 * leaves, 1), perm(n * levels),
          planes(2 * n * levels);
      for (int i = 0; i <= leaves; ++i) starts[i] = 1 + i * leaf * leaf;
      for (int j = 0; j < n; ++j)
        for (int i = 0; i < leaf; ++i) store.push_back(t.q(j / leaf * leaf + i, j));
      store.resize(n * n + 1);
      for (int level = 1, info; level <= levels; ++level)
        for (int m = leaf << level, i = 0; i < n; i += m) {
          call(dlaed7_, job, m, n, levels, level, i / m, &t.d[i], &t.q(0, i), n, &t.order[i],
               &t.e[i + m / 2 - 1], m / 2, store, starts, permutations, perm, rotations, planes, angles,
               Values(m * (3 + n + m)), Integers(4 * m), &info);
          ASSERT_EQ(info, 0);
        }
      if (job == 1) t.expect_solves(a);
      std::sort(t.d.begin(), t.d.end());
      expect_values(t.d, eigenvalues(a));
    }
}

}  // namespace
