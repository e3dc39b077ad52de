// A division that a test guards is not executed: hosts that trap exceptions would die of it.
#include <gtest/gtest.h>

#include <cfenv>

#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/condition/condition.hpp"
#include "lapack/kernel/triangular/scaled.hpp"
#include "support/sets.hpp"

namespace {

// Each test runs its calls through raised_by, which clears every floating-point flag, makes the
// call and returns whichever of invalid, division by zero and overflow it raised, so 0 is a pass.
// Underflow and inexact are not looked at, since ordinary rounding sets them. The inputs are those
// where a plain division would meet a zero divisor or a ratio too large for a double.
template <class Call>
int raised_by(Call call) {
  std::feclearexcept(FE_ALL_EXCEPT);
  call();
  return std::fetestexcept(FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW);
}

TEST(Exceptions, RotationsOfZerosRaiseNone) {
  for (const KernelSet& set : kernel_sets())
    for (const auto [x, y] : {std::pair{0.0, 2.0}, {2.0, 0.0}, {0.0, 0.0}}) {
      double a = x, b = y, c, s, d1 = 1, d2 = 1, x1 = x, param[5];
      EXPECT_EQ(raised_by([&] { set.level1.drotg(&a, &b, &c, &s); }), 0) << set.name << ' ' << x << ' ' << y;
      EXPECT_EQ(raised_by([&] { set.level1.drotmg(&d1, &d2, &x1, y, param); }), 0)
          << set.name << ' ' << x << ' ' << y;
    }
}

TEST(Exceptions, ASingularTriangleRaisesNone) {
  for (const char uplo : {'U', 'L'})
    for (const char trans : {'N', 'T'})
      for (const int zero : {0, 4, 8}) {
        double a[]{1, 2, 3, 2, 4, 5, 3, 5, 6}, x[]{1, 1, 1}, norms[3], work[9], scale = 1, rcond = 1;
        idx signs[3];
        // Elements 0, 4 and 8 are the diagonal of a 3 by 3 matrix, so either triangle is singular.
        a[zero] = 0;
        EXPECT_EQ(raised_by([&] {
                    lapack::dlatrs(uplo, trans, 'N', 'N', 3, {a, 3}, x, scale, norms);
                    lapack::dtrcon(trans == 'N' ? '1' : 'I', uplo, 'N', 3, {a, 3}, rcond, work, signs);
                  }),
                  0)
            << uplo << trans << zero;
        EXPECT_EQ(scale, 0);
        EXPECT_EQ(rcond, 0);
      }
}

TEST(Exceptions, ScalingByARatioOutOfRangeRaisesNone) {
  double x = 1e-300;
  // The ratio 1e300 / 1e-300 is 1e600, beyond a double, so x has to reach 1e300 by smaller
  // factors.
  EXPECT_EQ(raised_by([&] { lapack::dlascl('G', 0, 0, 1e-300, 1e300, 1, 1, {&x, 1}); }), 0);
  EXPECT_DOUBLE_EQ(x, 1e300);
}

}  // namespace
