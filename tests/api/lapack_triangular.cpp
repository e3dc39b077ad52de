// Solutions and inverses with triangular matrices.
#include <gtest/gtest.h>

#include <cstdint>

#include "base/views.hpp"
#include "support/fortran.hpp"
#include "support/lapack_matrices.hpp"
#include "support/threads.hpp"

extern "C" {
void dtrtrs_(), dtptrs_(), dtbtrs_(), dtrtri_(), dtrti2_(), dtptri_();
void jorv_lapack_xdtptrs(), jorv_lapack_xdtbtrs(), jorv_lapack_dtbts2();
void jorv_lapack_dppunpack(), jorv_lapack_dpppack();
}

namespace {

using fortran::call;
using namespace matrices;

template <class Test>
void each_triangle(Triangle::Storage storage, int n, int kd, Test test) {
  for (const char uplo : {'U', 'L'})
    for (const char diag : {'N', 'U'}) {
      SCOPED_TRACE(testing::Message() << "storage " << storage << ' ' << uplo << diag << n << " band " << kd);
      test(Triangle(storage, uplo, diag, matrix(n, Random), kd));
    }
}

// By the public routine for the storage.
int solve(const Triangle& t, char trans, int nrhs, Vector& b) {
  const int n = t.a.n;
  int info = 99;
  if (t.storage == t.Full) call(dtrtrs_, t.uplo, trans, t.diag, n, nrhs, t.stored, n, b, n, &info);
  if (t.storage == t.Packed) call(dtptrs_, t.uplo, trans, t.diag, n, nrhs, t.stored, b, n, &info);
  if (t.storage == t.Band)
    call(dtbtrs_, t.uplo, trans, t.diag, n, t.kd, nrhs, t.stored, t.kd + 1, b, n, &info);
  return info;
}

// The columns are multiples of one vector, so that one product checks them all.
template <class Solve>
void expect_solves(const Triangle& t, char trans, int nrhs, Solve solve) {
  const int n = t.a.n;
  const Vector x = right_side(t.a);
  const auto b = product(trans != 'N', t.a, x);
  Vector all;
  for (int k = 1; k <= nrhs; ++k)
    for (const long double entry : b) all.push_back(double(entry * k));
  EXPECT_EQ(solve(all), 0);
  const long double allowed = 30 * n * epsilon * largest(x);
  int wrong = 0;
  for (int i = 0; i < n * nrhs; ++i) wrong += !(std::abs(all[i] / (i / n + 1) - x[i % n]) <= allowed);
  EXPECT_EQ(wrong, 0) << trans << " for " << nrhs;
}

// Packed triangles go by blocks of 256 from 12 right-hand sides on, bands of 12 and more by up to 128 from 8.
TEST(Triangular, SolvesBothWaysInEveryStorage) {
  struct Case {
    Triangle::Storage storage;
    int n, kd, nrhs;
  };
  const Case cases[]{
      {Triangle::Full, 1, 0, 1},     {Triangle::Full, 150, 0, 3},    {Triangle::Packed, 2, 0, 1},
      {Triangle::Packed, 60, 0, 40}, {Triangle::Packed, 300, 0, 37}, {Triangle::Band, 9, 0, 2},
      {Triangle::Band, 60, 4, 4},    {Triangle::Band, 100, 64, 7},   {Triangle::Band, 50, 3, 30},
      {Triangle::Band, 50, 12, 30},  {Triangle::Band, 101, 23, 30},  {Triangle::Band, 30, 45, 30},
      {Triangle::Band, 400, 150, 25}};
  for (const Case& c : cases)
    each_triangle(c.storage, c.n, c.kd, [&](const Triangle& t) {
      for (const char trans : {'N', 't'})
        for (const int threads : {1, 3}) {
          use_threads(threads);
          expect_solves(t, trans, c.nrhs, [&](Vector& b) { return solve(t, trans, c.nrhs, b); });
        }
    });
}

// Also where some right-hand sides are solved together with copies of the last.
TEST(Triangular, ANaNStaysInItsRightHandSide) {
  const int n = 40;
  for (const auto storage : {Triangle::Full, Triangle::Packed, Triangle::Band})
    each_triangle(storage, n, 3, [&](const Triangle& t) {
      for (const char trans : {'N', 'T'})
        for (const int nrhs : {3, 5, 7, 8, 13})
          for (const int bad : {0, nrhs - 1}) {
            Vector wanted(n * nrhs, 1), got = wanted;
            got[bad * n + n / 2] = NAN;
            solve(t, trans, nrhs, wanted);
            solve(t, trans, nrhs, got);
            EXPECT_TRUE(std::isnan(got[bad * n + n / 2]));
            std::copy_n(&wanted[bad * n], n, &got[bad * n]);
            EXPECT_EQ(got, wanted) << trans << nrhs;
          }
    });
}

TEST(Triangular, SolvesWithoutATeam) {
  const idx n = 70, kd = 20, nrhs = 13;
  for (const auto routine : {jorv_lapack_xdtptrs, jorv_lapack_xdtbtrs, jorv_lapack_dtbts2}) {
    const bool packed = routine == jorv_lapack_xdtptrs;
    each_triangle(packed ? Triangle::Packed : Triangle::Band, n, kd, [&](const Triangle& t) {
      expect_solves(t, 'C', nrhs, [&](Vector& b) {
        idx info = 99;
        if (packed) call(routine, t.uplo, 'C', t.diag, n, nrhs, t.stored, b, n, &info);
        else call(routine, t.uplo, 'C', t.diag, n, kd, nrhs, t.stored, kd + 1, b, n, &info);
        return info;
      });
    });
  }
}

TEST(Triangular, InversesInPlace) {
  for (const auto routine : {dtrtri_, dtrti2_, dtptri_})
    for (const int n : {1, 2, 64, 100})
      each_triangle(routine == dtptri_ ? Triangle::Packed : Triangle::Full, n, 0, [&](Triangle t) {
        Matrix rounded(n);
        const Exact exact = inverse(t.a);
        rounded.entries.assign(exact.entries.begin(), exact.entries.end());
        const Vector wanted = Triangle(t.storage, t.uplo, t.diag, rounded).stored;
        int info = 99, wrong = 0;
        if (routine == dtptri_) call(routine, t.uplo, t.diag, n, t.stored, &info);
        else call(routine, t.uplo, t.diag, n, t.stored, n, &info);
        EXPECT_EQ(info, 0);
        for (std::size_t i = 0; i < wanted.size(); ++i)
          wrong += std::isnan(wanted[i]) ? !std::isnan(t.stored[i])
                                         : !(std::abs(t.stored[i] - wanted[i]) <= 30 * n * epsilon);
        EXPECT_EQ(wrong, 0);
      });
}

TEST(Triangular, AZeroOnTheDiagonalChangesNothing) {
  Matrix a = matrix(5, Random);
  a(0, 0) = NAN;  // is no zero
  a(2, 2) = -0.0;
  a(4, 4) = 0;
  const auto same = [](double x, double y) { return x == y || (std::isnan(x) && std::isnan(y)); };
  for (const auto storage : {Triangle::Full, Triangle::Packed, Triangle::Band})
    for (const char uplo : {'U', 'L'}) {
      const Triangle t(storage, uplo, 'N', a);
      Vector b(10, 1), x = t.stored;
      for (const int nrhs : {0, 2}) EXPECT_EQ(solve(t, 'N', nrhs, b), 3);
      EXPECT_EQ(b, Vector(10, 1));
      if (storage == t.Band) continue;
      int info = 99;
      if (storage == t.Full) call(dtrtri_, uplo, 'N', 5, x, 5, &info);
      else call(dtptri_, uplo, 'N', 5, x, &info);
      EXPECT_EQ(info, 3);
      EXPECT_TRUE(std::equal(x.begin(), x.end(), t.stored.begin(), same));
    }
}

// The rows 2 to 4 of the columns 1 to 3, of a triangle of order 4 that holds 1 to 10.
TEST(Triangular, PackedBlocksMoveOnlyWhatIsStored) {
  struct Case {
    char uplo;
    Vector block, packed_back;
  };
  const Case cases[]{{'u', {0, 0, 0, 3, 0, 0, 5, 6, 0}, {0, 0, 3, 0, 5, 6, 0, 0, 0, 0}},
                     {'X', {2, 3, 4, 5, 6, 7, 0, 8, 9}, {0, 2, 3, 4, 5, 6, 7, 8, 9, 0}}};
  const idx one = 1, two = 2, three = 3, four = 4;
  for (const Case& c : cases) {
    Vector block(9), packed(10);
    call(jorv_lapack_dppunpack, c.uplo, Vector{1, 2, 3, 4, 5, 6, 7, 8, 9, 10}, four, two, one, three, three,
         block, three);
    EXPECT_EQ(block, c.block);
    call(jorv_lapack_dpppack, c.uplo, packed, four, two, one, three, three, block, three);
    EXPECT_EQ(packed, c.packed_back);
  }
}

}  // namespace
