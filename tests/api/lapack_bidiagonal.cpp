// Singular values of bidiagonal matrices by QR iteration and by dqds: each to a small relative error.
#include <gtest/gtest.h>

#include "support/dense.hpp"
#include "support/fortran.hpp"

extern "C" void dlas2_(), dlasv2_();

namespace {

using namespace dense;
using fortran::call;

TEST(TwoByTwo, BothValuesAreAccurateAndTheRotationsDiagonalise) {
  const double entries[]{0, 1, -1, 3, -0.7, 1e-20, -1e20, 1e-150, 1e150, 1e-170};
  for (const double f : entries)
    for (const double g : entries)
      for (const double h : entries) {
        SCOPED_TRACE(testing::Message() << f << " " << g << " " << h);
        const long double fa = std::abs(f), ha = std::abs(h);
        const long double large = (hypotl(fa + ha, g) + hypotl(fa - ha, g)) / 2;
        const long double small = large == 0 ? 0 : fa * ha / large;
        const auto expect_values = [&](double ssmin, double ssmax) {
          EXPECT_LE(std::abs(ssmax - large), 6 * epsilon * large);
          EXPECT_LE(std::abs(ssmin - small), 6 * epsilon * small + 1e-307);
        };
        double ssmin, ssmax, snr, csr, snl, csl;
        call(dlas2_, f, g, h, &ssmin, &ssmax);
        expect_values(ssmin, ssmax);
        call(dlasv2_, f, g, h, &ssmin, &ssmax, &snr, &csr, &snl, &csl);
        expect_values(std::abs(ssmin), std::abs(ssmax));
        Matrix left(2, 2), a(2, 2), right(2, 2);
        left.entries = {csl, -snl, snl, csl}, a.entries = {f, 0, g, h}, right.entries = {csr, snr, -snr, csr};
        EXPECT_LT(ratio(left * a * right - diagonal(2, 2, {ssmax, ssmin}), large), 15);
        EXPECT_LT(orthogonality(left) + orthogonality(right), 15);
      }
}

}  // namespace
