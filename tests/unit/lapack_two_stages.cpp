// The methods of the drivers, where no matrix of a test leads to. They take two stages with vectors only from
// order 7800 on, and are given a band here; and inverse iteration does not fail.
#include "lapack/kernel/symmetric_eigen/methods.hpp"
#include "support/spectra.hpp"

namespace {

using namespace spectra;

TEST(TwoStages, ServeBothMethodsForAllVectors) {
  const idx n = 70, kd = 8, length = 4 * n * n;
  const Matrix a = random_symmetric(n);
  for (const char uplo : {'U', 'L'})
    for (const bool by_halves : {false, true}) {
      Matrix z = a;
      Values w(n), work(length, NAN);
      std::vector<idx> iwork(3 + 5 * n);
      const DMat in_place{z.data(), n};
      const lapack::InFull storage('V', uplo, n, in_place, kd);
      const lapack::Work area{work.data(), length};
      EXPECT_EQ(by_halves ? all_by_halves(storage, w.data(), in_place, area, iwork.data(), iwork.size())
                          : all_by_ql(storage, w.data(), in_place, area),
                0);
      expect_pairs(a, w, z);
    }
}

TEST(SelectedPairs, AreSortedTogetherWithTheirFailures) {
  Values w{3, 1, 2}, z{30, 10, 20};
  std::vector<idx> failed{1, 3};
  lapack::sort_pairs(1, 3, w.data(), {z.data(), 1}, 2, failed.data());
  EXPECT_EQ(w, (Values{1, 2, 3}));
  EXPECT_EQ(z, (Values{10, 20, 30}));
  EXPECT_EQ(failed, (std::vector<idx>{2, 3}));
}

}  // namespace
