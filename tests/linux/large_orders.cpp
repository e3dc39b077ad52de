// Orders at which a work area is longer than LWORK can tell. Queries touch no matrix, and a call touches
// little of one that consists of small blocks.
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cmath>
#include <numeric>

#include "support/fortran.hpp"
#include "support/system.hpp"

extern "C" {
extern void* (*tervam_malloc)(std::size_t);
extern void (*tervam_free)(void*);
void dgesdd_(), dgesvd_(), dgesvj_(), dstedc_(), dstevr_(), dsyevd_();
void jorv_lapack_dsyevd(), jorv_lapack_errchk_dsyevd();
}

namespace {

constexpr int most = INT32_MAX, ask = -1;

// Memory that only counts where it is touched.
void* reserve(std::size_t bytes) {
  void* p = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  return p == MAP_FAILED ? nullptr : p;
}

TEST(LargeOrders, NoAnswerIsMoreThanALengthCanTell) {
  const int m = 80000, n = 50000, one = 1, huge = 400'000'000;
  double none = 0, work = 0;
  int iwork = 0, info = 1;
  fortran::call(dgesvd_, 'S', 'S', m, n, &none, m, &none, &none, m, &none, n, &work, ask, &info);
  EXPECT_EQ(work, most);
  fortran::call(dgesdd_, 'S', n, n, &none, n, &none, &none, n, &none, n, &work, ask, &iwork, &info);
  EXPECT_EQ(work, most);
  fortran::call(dstevr_, 'N', 'A', huge, &none, &none, none, none, one, one, none, &iwork, &none, &none, one,
                &iwork, &work, ask, &iwork, ask, &info);
  EXPECT_EQ(work, most);
  EXPECT_EQ(iwork, most);
  EXPECT_EQ(info, 0);
}

// This one returns a factor in WORK(1).
TEST(LargeOrders, AScaleIsNoLength) {
  const int n = 2, none = 0, length = 6;
  double a[] = {1.5e308, 1.5e308, 1e300, -1e300}, values[n], v = 0, work[length]{};
  int info = 1;
  fortran::call(dgesvj_, 'G', 'N', 'N', n, n, a, n, values, none, &v, n, work, length, &info);
  EXPECT_EQ(info, 0);
  EXPECT_GT(work[0], 1e100);
  EXPECT_NEAR(values[0] / 1.5e308 * work[0], std::sqrt(2.), 1e-14);
}

// There is less memory than this order needs.
TEST(LargeOrders, AWrongArgumentBehindLworkIsFoundFirst) {
  const int n = 700'000, liwork = 1;
  double none = 0;
  int iwork = 0, info = 1;
  fortran::call(dsyevd_, 'V', 'L', n, &none, n, &none, &none, most, &iwork, liwork, &info);
  EXPECT_EQ(info, -10);
}

// Their lengths have 64 bits, so the largest one of 32 bits is a number like any other.
TEST(LargeOrders, TheInnerNamesRefuseAShortWork) {
  const std::int64_t n = 40000, lwork = most, liwork = 5 * n + 3;
  double none = 0;
  for (void (*const routine)() : {jorv_lapack_dsyevd, jorv_lapack_errchk_dsyevd}) {
    std::int64_t iwork = 0, info = 1;
    fortran::call(routine, 'V', 'L', n, &none, n, &none, &none, lwork, &iwork, liwork, &info);
    EXPECT_EQ(info, -8);
  }
}

TEST(LargeOrders, AnEmptyWorkIsNotRead) {
  const int none = 0, one = 1;
  double value = 0;
  double* const work = reinterpret_cast<double*>(fenced_pages(page_size) + page_size);
  int info = 1;
  fortran::call(dgesvd_, 'N', 'N', none, none, &value, one, &value, &value, one, &value, one, work, none,
                &info);
  EXPECT_EQ(info, 0);
}

TEST(LargeOrders, TheLibraryAddsWhatLworkCannotTell) {
  constexpr int n = 30000, order = 70, first = 20000;  // of the block
  const std::vector<int> answers = in_child({"JORV_NUM_THREADS=2"}, [&] {
    tervam_malloc = reserve, tervam_free = [](void*) {};
    std::vector<double> d(n), e(n - 1);
    std::iota(d.begin(), d.end(), 1);
    std::fill_n(&e[first], order - 1, 0.25);
    double* const z = static_cast<double*>(reserve(sizeof(double) * n * n));
    const auto column = [&](int j) { return z + std::size_t(n) * (first + j); };
    for (int j = 0; j < order; ++j) column(j)[first + j] = 1;

    double best = 0;
    int integers = 0, info = 1;
    fortran::call(dstedc_, 'V', n, d, e, z, n, &best, ask, &integers, ask, &info);
    // Whoever writes behind the caller's area ends this process.
    double* const work = reinterpret_cast<double*>(fenced_pages(page_size));
    std::vector<int> iwork(integers);
    fortran::call(dstedc_, 'V', n, d, e, z, n, work, int(best), iwork, integers, &info);

    double residual = 0;  // of T z = z d
    for (int j = 0; j < order; ++j)
      for (int i = 1; i < order - 1; ++i) {
        const double* x = column(j) + first + i;
        residual =
            std::max(residual, std::fabs(0.25 * (x[-1] + x[1]) + (first + i + 1 - d[first + j]) * x[0]));
      }
    return std::vector<int>{info, best == most, work[0] == most, residual < 1e-9, d[0] == 1, d[n - 1] == n};
  });
  EXPECT_EQ(answers, (std::vector<int>{0, 1, 1, 1, 1, 1}));
}

}  // namespace
