// The matrix product of every kernel set.
#include <gtest/gtest.h>

#include <bit>
#include <cstdint>
#include <limits>
#include <random>

#include "support/plain.hpp"
#include "support/sets.hpp"

namespace {

constexpr double nan = std::numeric_limits<double>::quiet_NaN();

// A matrix of small integers, whose products are exact in any order. All around it is NaN.
class Matrix {
 public:
  Matrix(idx rows, idx columns, int seed, idx offset = 1)
      : offset_(offset), ld_(rows + 3), v_(offset + ld_ * (columns + 1), nan) {
    std::minstd_rand random(seed + 1);
    for (idx j = 1; j <= columns; ++j)
      for (idx i = 1; i <= rows; ++i) view()(i, j) = int(random() % 17) - 8;
  }
  DMat view() { return {v_.data() + offset_, ld_}; }
  void forget() { v_.assign(v_.size(), nan); }
  // The same numbers, and not a bit changed around them.
  bool operator==(const Matrix& other) const {
    for (std::size_t i = 0; i < v_.size(); ++i)
      if (v_[i] != other.v_[i] &&
          std::bit_cast<std::uint64_t>(v_[i]) != std::bit_cast<std::uint64_t>(other.v_[i]))
        return false;
    return true;
  }

 private:
  idx offset_, ld_;
  std::vector<double> v_;
};

struct Case {
  Op ta, tb;
  idx m, n, k;
  double alpha, beta;
};
std::ostream& operator<<(std::ostream& out, const Case& c) {
  return out << char(c.ta) << char(c.tb) << ' ' << c.m << " x " << c.n << " x " << c.k << ", alpha "
             << c.alpha << ", beta " << c.beta;
}

void check(const Case& q, void (*xdgemm)(GEMM_ARGUMENTS)) {
  Matrix a = q.ta == NoTrans ? Matrix(q.m, q.k, 1) : Matrix(q.k, q.m, 1);
  Matrix b = q.tb == NoTrans ? Matrix(q.k, q.n, 2) : Matrix(q.n, q.k, 2);
  Matrix c(q.m, q.n, 3);
  if (q.alpha == 0) a.forget(), b.forget();
  if (q.beta == 0) c.forget();
  Matrix expected = c;
  plain::xdgemm(q.ta, q.tb, q.m, q.n, q.k, q.alpha, a.view(), b.view(), q.beta, expected.view());
  xdgemm(q.ta, q.tb, q.m, q.n, q.k, q.alpha, a.view(), b.view(), q.beta, c.view());
  ASSERT_TRUE(c == expected) << q;
}

class Gemm : public testing::TestWithParam<KernelSet> {
 protected:
  const blas::Gemm& gemm = GetParam().gemm;
};
INSTANTIATE_TEST_SUITE_P(, Gemm, testing::ValuesIn(kernel_sets()),
                         [](const auto& set) { return std::string(set.param.name); });

constexpr Op letters[][2]{{NoTrans, NoTrans}, {NoTrans, Trans}, {Trans, NoTrans}, {Trans, Trans}};
constexpr double scalars[][2]{{1, 1}, {1, 0}, {-1, 1}, {3, -2}, {0, 3}, {0, 0}, {0, 1}, {2, 0}};

// Every height and width up to beyond the widest tile, over the edges of the depth.
TEST_P(Gemm, IsExactAroundTheTile) {
  int turn = 0;
  for (idx m = 0; m <= 34; ++m)
    for (idx n = 0; n <= 34; ++n)
      for (auto [ta, tb] : letters) {
        const auto [alpha, beta] = scalars[++turn % 8];
        check({ta, tb, m, n, turn % 23, alpha, beta}, gemm.xdgemm);
        if (HasFatalFailure()) return;
      }
}

// Sizes on both sides of the cache blocks.
TEST_P(Gemm, IsExactAroundTheBlocks) {
  constexpr idx sizes[][3]{{5, 5, 129},   {13, 11, 257},  {61, 121, 337}, {65, 193, 385}, {37, 257, 513},
                           {385, 30, 80}, {641, 9, 300},  {513, 7, 113},  {5011, 4, 3},   {4099, 31, 5},
                           {3, 5003, 49}, {1, 2001, 130}, {2001, 1, 130}, {2, 3, 6001},   {129, 61, 1}};
  int turn = 0;
  for (auto [m, n, k] : sizes)
    for (auto [ta, tb] : letters) {
      const auto [alpha, beta] = scalars[++turn % 4];
      check({ta, tb, m, n, k, alpha, beta}, gemm.xdgemm);
      if (HasFatalFailure()) return;
    }
}

// The product by its descriptor, with operands that several hands packed in slices.
TEST_P(Gemm, TakesPackedOperands) {
  if (!gemm.dgemm_api_support()) GTEST_SKIP();
  for (int version : {0, 2, 4, 8, 16, 32, 64, 128, 256, 7})
    for (auto [ta, tb] : letters) {
      GemmDescriptor desc;
      gemm.dgemm_zero_desc(desc);
      gemm.dgemm_get_optimal_kernel(desc);
      const idx m = version == 8 ? 3 * desc.mr : 5 * desc.mr + 3, n = 3 * desc.nr + 1, k = 77;
      const idx depth = round_up(k, desc.kr);
      const idx alpha = 3, a_panel = desc.mr * depth, b_panel = desc.nr * depth;
      desc.get_blks_size(m, n, k, desc);
      Matrix a = ta == NoTrans ? Matrix(m, k, 1) : Matrix(k, m, 1);
      Matrix b = tb == NoTrans ? Matrix(k, n, 2) : Matrix(n, k, 2);
      Matrix c(m, n, 3), expected = c;
      const auto block = [](Op op, CMat x, idx i, idx j) {
        return op == NoTrans ? x.from(i + 1, j + 1) : x.from(j + 1, i + 1);
      };
      CMat given_a = a.view(), given_b = b.view();
      std::vector<double> packed_a(round_up(m, desc.mr) * depth, nan);
      std::vector<double> packed_b(round_up(n, desc.nr) * depth, nan);
      if (version == 8 || version == 16 || version == 64) {
        const idx cut = 2 * desc.mr;
        const auto pack = [&](idx i, idx rows, idx l, idx steps) {
          desc.pack_a[ta == Trans](rows, steps, block(ta, a.view(), i, l),
                                   packed_a.data() + i * depth + l * desc.mr, a_panel, alpha);
        };
        // Where the depth has a unit, it can be cut as well.
        const idx half = desc.kr > 1 ? 10 * desc.kr : k;
        pack(0, cut, 0, k);
        pack(cut, m - cut, 0, half);
        pack(cut, m - cut, half, k - half);
        given_a = {packed_a.data(), a_panel};
      }
      if (version == 32 || version == 64) {
        const idx cut = desc.nr;
        desc.pack_b[tb == Trans](k, cut, b.view(), packed_b.data(), b_panel);
        desc.pack_b[tb == Trans](k, n - cut, block(tb, b.view(), 0, cut), packed_b.data() + cut * depth,
                                 b_panel);
        given_b = {packed_b.data(), b_panel};
      }
      const int status =
          gemm.xdgemm_par(ta, tb, m, n, k, alpha, given_a, given_b, 1, c.view(), version, desc);
      EXPECT_EQ(status, version == 7);
      if (version != 7) plain::xdgemm(ta, tb, m, n, k, alpha, a.view(), b.view(), 1, expected.view());
      ASSERT_TRUE(c == expected) << "version " << version << ' ' << char(ta) << char(tb);
    }
}

}  // namespace
