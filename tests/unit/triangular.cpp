// Triangular solves and products with many right-hand sides, in every kernel set.
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <string>

#include "serv/services.hpp"
#include "support/plain.hpp"
#include "support/sets.hpp"

extern "C" void* (*tervam_malloc)(std::size_t);

namespace {

class Triangular : public testing::TestWithParam<KernelSet> {};
INSTANTIATE_TEST_SUITE_P(, Triangular, testing::ValuesIn(kernel_sets()),
                         [](const auto& info) { return std::string(info.param.name); });

constexpr double nan = std::numeric_limits<double>::quiet_NaN();

struct Matrix {
  idx m, n, ld;
  std::vector<double> v;
  Matrix(idx m, idx n) : m(m), n(n), ld(m + 3), v(ld * n, nan) {}
  DMat mat() { return {v.data(), ld}; }
};
int small(int limit) {
  static std::uint32_t seed = 1;
  return int((seed = seed * 1664525 + 1013904223) >> 8) % (2 * limit + 1) - limit;
}
// Small integers beside powers of two: every order of summation is exact. All that must stay unread is NaN.
Matrix triangle(idx n, Uplo uplo, Diag diag) {
  Matrix a(n, n);
  for (idx j = 1; j <= n; ++j)
    for (idx i = 1; i <= n; ++i)
      if (i == j ? diag == NonUnit : (i < j) == (uplo == Upper))
        a.mat()(i, j) = i == j ? std::ldexp(small(1) < 0 ? -1 : 1, small(1)) : small(2);
  return a;
}
Matrix integers(idx m, idx n) {
  Matrix b(m, n);
  for (idx j = 1; j <= n; ++j)
    for (idx i = 1; i <= m; ++i) b.mat()(i, j) = small(4);
  return b;
}
// The first difference, counted from 1; 0: none. NaN equals NaN.
std::size_t difference(const std::vector<double>& a, const std::vector<double>& b) {
  for (std::size_t i = 0; i < a.size(); ++i)
    if (a[i] != b[i] && !(std::isnan(a[i]) && std::isnan(b[i]))) return i + 1;
  return 0;
}

template <class F>
void each_case(F f) {
  for (const Side side : {Left, Right})
    for (const Uplo uplo : {Upper, Lower})
      for (const Op op : {NoTrans, Trans})
        for (const Diag diag : {NonUnit, Unit}) {
          const char letters[]{side, uplo, op, diag, 0};
          SCOPED_TRACE(letters);
          f(side, uplo, op, diag);
        }
}

// Sizes on both sides of the cuts of every set: within a block of registers, a leaf, one level and two.
TEST_P(Triangular, ProductAndSolveAreExactOnIntegers) {
  const blas::Level3& kernels = GetParam().level3;
  for (const auto& [order, others] : {std::pair{1, 1},
                                      {3, 30},
                                      {8, 24},
                                      {10, 7},
                                      {33, 50},
                                      {65, 13},
                                      {131, 9},
                                      {300, 5},
                                      {515, 2},
                                      {5, 1030}})
    each_case([&](Side side, Uplo uplo, Op op, Diag diag) {
      Matrix a = triangle(order, uplo, diag);
      Matrix x = side == Left ? integers(order, others) : integers(others, order);
      Matrix expected = x, b = x;
      plain::xdtrmm(side, uplo, op, diag, x.m, x.n, 2, a.mat(), expected.mat());
      kernels.xdtrmm(side, uplo, op, diag, x.m, x.n, 2, a.mat(), b.mat());
      ASSERT_EQ(difference(b.v, expected.v), 0) << "product " << x.m << "x" << x.n;
      kernels.xdtrsm(side, uplo, op, diag, x.m, x.n, 0.5, a.mat(), b.mat());
      ASSERT_EQ(difference(b.v, x.v), 0) << "solve " << x.m << "x" << x.n;
    });
}

// The reciprocal of a subnormal number overflows where the quotient does not. Zero divides as it does.
TEST_P(Triangular, DiagonalsBesideTheOrdinary) {
  for (const Side side : {Left, Right})
    for (const auto& [own, b, x] : {std::tuple{0x1p-1060, 0x1p-1000, 0x1p60},
                                    {-0x1p-1074, 0x1p-1074, -1.0},
                                    {0.0, 1.0, HUGE_VAL},
                                    {nan, 1.0, nan}}) {
      Matrix a(2, 2), c(2, 2);
      a.mat()(1, 1) = 2, a.mat()(1, 2) = 0, a.mat()(2, 2) = own;
      for (idx i = 1; i <= 2; ++i)
        for (idx j = 1; j <= 2; ++j) c.mat()(i, j) = b;
      GetParam().level3.xdtrsm(side, Upper, Trans, NonUnit, 2, 2, 1, a.mat(), c.mat());
      const double found = c.mat()(2, 2);
      EXPECT_TRUE(found == x || (std::isnan(found) && std::isnan(x))) << char(side) << own << ": " << found;
    }
}

TEST_P(Triangular, AlphaZeroClearsAndReadsNothing) {
  Matrix a(3, 3), b(3, 2), zero = b;
  for (idx j = 1; j <= 2; ++j)
    for (idx i = 1; i <= 3; ++i) zero.mat()(i, j) = 0;
  for (const auto kernel : {GetParam().level3.xdtrsm, GetParam().level3.xdtrmm}) {
    Matrix c = b;
    kernel(Left, Upper, NoTrans, NonUnit, 3, 2, -0.0, a.mat(), c.mat());
    EXPECT_EQ(difference(c.v, zero.v), 0);
  }
}

TEST_P(Triangular, SameBitsAtAnyAddress) {
  for (const std::string replaced : {"def", "tolv", "brak"})
    if (replaced == GetParam().name) GTEST_SKIP() << "cnr_def takes its place where bits count";
  const idx n = 150, others = 31;
  std::vector<double> a(n * n + 1), b(n * others + 1);
  for (double& v : a) v = small(1000) / 7e5;
  for (idx i = 0; i < n; ++i) a[i * (n + 1)] = 1.1;
  for (double& v : b) v = small(1000) / 7.0;
  for (const auto kernel : {GetParam().level3.xdtrsm, GetParam().level3.xdtrmm})
    each_case([&](Side side, Uplo uplo, Op op, Diag diag) {
      const idx rows = side == Left ? n : others;
      std::vector<double> here = b, there(b.size() + 1), a_there(a.size() + 1);
      std::copy(b.begin(), b.end(), there.begin() + 1);
      std::copy(a.begin(), a.end(), a_there.begin() + 1);
      kernel(side, uplo, op, diag, rows, n * others / rows, 3, {a.data(), n}, {here.data(), rows});
      kernel(side, uplo, op, diag, rows, n * others / rows, 3, {&a_there[1], n}, {&there[1], rows});
      there.erase(there.begin());
      ASSERT_EQ(difference(here, there), 0);
    });
}

std::string reports;

TEST_P(Triangular, RefusedMemoryIsReportedOnceAndTheSolutionComplete) {
  Matrix a = triangle(150, Upper, NonUnit), x = integers(7, 150), b = x;
  plain::xdtrmm(Right, Upper, NoTrans, NonUnit, 7, 150, 1, a.mat(), b.mat());
  serv::free_buffers();
  const auto malloc = std::exchange(tervam_malloc, [](std::size_t) -> void* { return nullptr; });
  const auto handler = serv::set_xerbla([](const char* name, const int* code, int length) {
    const std::string report = std::string(name, length) + std::to_string(*code);
    if (report.starts_with("xtr")) reports += report;  // matrix products report for themselves
  });
  reports.clear();
  GetParam().level3.xdtrsm(Right, Upper, NoTrans, NonUnit, 7, 150, 1, a.mat(), b.mat());
  tervam_malloc = malloc;
  serv::set_xerbla(handler);
  EXPECT_EQ(difference(b.v, x.v), 0);
  // The two sets that cut into blocks of 32 need no memory.
  EXPECT_EQ(reports, std::string(GetParam().name).starts_with("brak") ? "" : "xtrsm1089");
}

}  // namespace
