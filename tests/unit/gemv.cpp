// The general matrix-vector product and the rank-1 update of every kernel set.
#include <gtest/gtest.h>

#include "support/plain.hpp"
#include "support/sets.hpp"

namespace {

class Gemv : public testing::TestWithParam<KernelSet> {};
INSTANTIATE_TEST_SUITE_P(, Gemv, testing::ValuesIn(kernel_sets()),
                         [](const auto& info) { return std::string(info.param.name); });

// Small integers: every order of summation is exact.
std::vector<double> integers(std::size_t n) {
  std::vector<double> v(n);
  std::uint32_t seed = 1;
  for (double& x : v) x = int((seed = seed * 1664525 + 1013904223) >> 28) - 8;
  return v;
}

TEST_P(Gemv, MatchesTheDefinition) {
  const blas::Level2& kernels = GetParam().level2;
  for (const auto& [m, n] : {std::pair{1, 1}, {3, 2}, {17, 13}, {30, 7}, {64, 5}, {1003, 131}})
    for (const idx ld : {m, m + 1})
      for (const auto& [incx, incy] : {std::pair{1, 1}, {1, -2}, {3, 1}, {-1, -1}})
        for (const Op trans : {NoTrans, Trans})
          for (const auto& [alpha, beta] : {std::pair{1., 1.}, {-2., 0.}, {0., 3.}, {3., 2.}}) {
            const std::vector<double> a = integers(ld * n), x = integers(3 * (m + n));
            std::vector<double> expected = integers(3 * (m + n));
            std::vector<double> y = expected;
            plain::xdgemv(trans, m, n, alpha, {a.data(), ld}, {x.data(), incx}, beta,
                          {expected.data(), incy});
            kernels.xdgemv(trans, m, n, alpha, {a.data(), ld}, {x.data(), incx}, beta, {y.data(), incy});
            ASSERT_EQ(y, expected) << m << "x" << n << " " << char(trans) << " ld " << ld << " incx " << incx
                                   << " incy " << incy << " alpha " << alpha << " beta " << beta;

            std::vector<double> b = a, updated = a;
            plain::dger(m, n, alpha, {x.data(), incx}, {y.data(), incy}, {updated.data(), ld});
            kernels.dger(m, n, alpha, {x.data(), incx}, {y.data(), incy}, {b.data(), ld});
            ASSERT_EQ(b, updated) << "dger " << m << "x" << n << " incx " << incx;
          }
}

}  // namespace
