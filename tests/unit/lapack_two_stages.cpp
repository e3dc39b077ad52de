// The drivers take two stages with vectors only from order 7800 on. Here their methods are given a band at
// once.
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

}  // namespace
