// What the drivers leave when the QR iteration gives up. No finite matrix is known with which it does, so
// they are compiled here once more, with an iteration that always does.
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "lapack/kernel/schur/schur.hpp"

namespace lapack {
namespace {

// Finds what balancing has isolated, and the last eigenvalue of the active block: half the largest entry.
Info give_up(char, char, idx n, idx ilo, idx ihi, DMat h, DArray wr, DArray wi, DMat, DArray work,
             idx lwork) {
  work(1) = double(n);
  if (lwork == -1) return 0;
  double largest = 0;
  for (idx j = 1; j <= n; ++j)
    for (idx i = 1; i <= j; ++i) largest = max(largest, std::abs(h(i, j)));
  for (idx i = 1; i <= n; ++i) wr(i) = i < ilo || i > ihi ? h(i, i) : std::nan(""), wi(i) = 0;
  wr(ihi) = largest / 2;
  return ihi - 1;
}

}  // namespace
}  // namespace lapack

#define dhseqr give_up
#define dgeev unconverged_dgeev
#define dgeevx unconverged_dgeevx
#include "lapack/kernel/schur/dgeev.cpp"

namespace {

using namespace lapack;

TEST(Unconverged, TheEigenvaluesThatThereAreHaveTheScaleOfTheMatrix) {
  constexpr idx n = 6, ilo = 3, ihi = 5;
  for (const double size : {0x1p-1000, 1.0, 0x1p1000})
    for (const bool expert : {false, true}) {
      SCOPED_TRACE(testing::Message() << size << (expert ? " by dgeevx" : " by dgeev"));
      std::vector<double> entries(n * n), wr(n), wi(n), scale(n), work(100 * n);
      const DMat a{entries.data(), n};
      for (idx j = 1; j <= n; ++j)
        for (idx i = 1; i <= n; ++i)
          a(i, j) = i == j ? double(i) * size : i < j || (j >= ilo && i <= ihi) ? size : 0;
      a(1, n) = 8 * size;
      const DMat none{nullptr, 1};
      Info info = 0;
      if (expert) {
        idx first, last;
        double norm;
        info = dgeevx('P', 'N', 'N', 'N', n, a, wr.data(), wi.data(), none, none, first, last, scale.data(),
                      norm, nullptr, nullptr, work.data(), 100 * n, nullptr);
      } else {
        info = dgeev('N', 'N', n, a, wr.data(), wi.data(), none, none, work.data(), 100 * n);
      }
      EXPECT_EQ(info, ihi - 1);
      const double wanted[]{1, 2, 0, 0, 4, 6};
      for (const int k : {0, 1, 4, 5}) EXPECT_EQ(wr[k], wanted[k] * size) << k;
    }
}

}  // namespace
