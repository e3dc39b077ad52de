// The public names reach the kernels.
#include <gtest/gtest.h>

// Multiplies two 2 x 2 matrices through the exported Fortran symbol, with B transposed by a
// lower-case letter and a C that may start uninitialized because beta is 0.
extern "C" void dgemm_(const char*, const char*, const int*, const int*, const int*, const double*,
                       const double*, const int*, const double*, const int*, const double*, double*,
                       const int*);

TEST(Entries, MultipliesTwoMatrices) {
  const double a[]{1, 2, 3, 4}, b[]{5, 6, 7, 8}, one = 1, zero = 0;
  double c[4];
  const int n = 2;
  dgemm_("N", "t", &n, &n, &n, &one, a, &n, b, &n, &zero, c, &n);
  // Columns lie side by side, so row 0 of A is {1, 3} and row 0 of B is {5, 7}: 26.
  EXPECT_EQ(c[0], 1 * 5 + 3 * 7);
  EXPECT_EQ(c[1], 2 * 5 + 4 * 7);
  EXPECT_EQ(c[2], 1 * 6 + 3 * 8);
  EXPECT_EQ(c[3], 2 * 6 + 4 * 8);
}
