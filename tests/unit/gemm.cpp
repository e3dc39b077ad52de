// The matrix product of every kernel set.
#include <gtest/gtest.h>

#include <bit>
#include <cstdint>
#include <limits>
#include <random>

#include "serv/services.hpp"
#include "support/plain.hpp"
#include "support/sets.hpp"

namespace {

// Runs the product of every kernel set beside plain::xdgemm and asks for the same C. Operands come
// from fixed seeds, C is copied before the call, and each product writes its own copy; then the
// whole buffers are compared. NaN fills all that is not an element, so a stray value read into a
// sum spoils C and a stray write shows. The tests that use a descriptor must let
// dgemm_get_optimal_kernel fill it before they use its slots or its mr, nr and kr.
constexpr double nan = std::numeric_limits<double>::quiet_NaN();

// A matrix of small integers, whose products are exact in any order. All around it is NaN.
class Matrix {
 public:
  // One NaN stands before the first element, three below each column and a spare column after the
  // last. A 2 by 2 matrix thus takes 1 + 5 * 3 = 16 doubles, 4 of them numbers.
  Matrix(idx rows, idx columns, int seed, idx offset = 1)
      : offset_(offset), ld_(rows + 3), v_(offset + ld_ * (columns + 1), nan) {
    std::minstd_rand random(seed + 1);
    for (idx j = 1; j <= columns; ++j)
      for (idx i = 1; i <= rows; ++i) view()(i, j) = int(random() % 17) - 8;
  }
  DMat view() { return {v_.data() + offset_, ld_}; }
  // For operands that a product must not read: the elements become NaN as well.
  void forget() { v_.assign(v_.size(), nan); }
  // The same numbers, and not a bit changed around them.
  bool operator==(const Matrix& other) const {
    // NaN differs from itself, so for the frame the bits decide. Numbers compare by value, which
    // lets 0 and -0 pass as equal.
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
  // With alpha 0 the operands must not be read, and with beta 0 C must be overwritten unread: 0 *
  // NaN is NaN and would show in the result.
  if (q.alpha == 0) a.forget(), b.forget();
  if (q.beta == 0) c.forget();
  // Copied after forget, so that both products start from the same C.
  Matrix expected = c;
  plain::xdgemm(q.ta, q.tb, q.m, q.n, q.k, q.alpha, a.view(), b.view(), q.beta, expected.view());
  xdgemm(q.ta, q.tb, q.m, q.n, q.k, q.alpha, a.view(), b.view(), q.beta, c.view());
  // A fatal failure returns from this function only, so the long loops ask HasFatalFailure to
  // stop.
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
        // One counter draws both scalars and depth: turn 30 gives scalars[6], which is alpha 0 and
        // beta 1, and a depth of 7.
        const auto [alpha, beta] = scalars[++turn % 8];
        check({ta, tb, m, n, turn % 23, alpha, beta}, gemm.xdgemm);
        if (HasFatalFailure()) return;
      }
}

// An infinite alpha times an empty sum would be NaN, so with k = 0 the product may only scale C by
// beta.
TEST_P(Gemm, AddsNothingWithoutStepsWhateverAlphaIs) {
  for (auto [m, n] : {std::pair<idx, idx>{3, 5}, {30, 40}, {150, 7}})
    for (auto [ta, tb] : letters)
      for (const double beta : {0., 1., -2.})
        check({ta, tb, m, n, 0, std::numeric_limits<double>::infinity(), beta}, gemm.xdgemm);
}

// Sizes on both sides of the cache blocks.
TEST_P(Gemm, IsExactAroundTheBlocks) {
  constexpr idx sizes[][3]{{5, 5, 129},    {13, 11, 257}, {61, 121, 337}, {65, 193, 385},
                           {37, 257, 513}, {385, 30, 80}, {641, 9, 300},  {513, 7, 113},
                           {5011, 4, 3},   {4099, 31, 5}, {3, 5003, 49},  {1, 2001, 130},
                           {2001, 1, 130}, {2, 3, 6001},  {129, 61, 1},   {416, 135, 203}};
  int turn = 0;
  for (auto [m, n, k] : sizes)
    for (auto [ta, tb] : letters) {
      // Only the first four pairs are drawn. Their alpha is not 0, so every one of these sizes is
      // really multiplied.
      const auto [alpha, beta] = scalars[++turn % 4];
      check({ta, tb, m, n, k, alpha, beta}, gemm.xdgemm);
      if (HasFatalFailure()) return;
    }
}

// The product by its descriptor, with operands that several hands packed in parts.
TEST_P(Gemm, TakesPackedOperands) {
  if (!gemm.dgemm_api_support()) GTEST_SKIP();
  for (int version : {0, 2, 4, 8, 16, 32, 64, 128, 256, 7, 1, 512})
    for (auto [ta, tb] : letters) {
      GemmDescriptor desc{};
      gemm.dgemm_get_optimal_kernel(desc);
      // Version 8 gets whole tiles of rows, the others 301 rows. The last panel of B is always one
      // column short.
      const idx m = version == 8 ? 3 * desc.mr : 301, n = 4 * desc.nr - 1, k = 77;
      // Steps are padded to a multiple of kr: with kr 4 the 77 steps take 80, and a panel of A
      // takes mr * 80 doubles.
      const idx depth = round_up(k, desc.kr), a_panel = desc.mr * depth, b_panel = desc.nr * depth;
      const double alpha = 3, beta = version == 64 ? 1 : -2;
      // Blocks that end inside tiles.
      if (version == 128) gemm.dgemm_set_blks_size(101, 11, 30, desc);
      Matrix a = ta == NoTrans ? Matrix(m, k, 1) : Matrix(k, m, 1);
      Matrix b = tb == NoTrans ? Matrix(k, n, 2) : Matrix(n, k, 2);
      Matrix c(m, n, 3), expected = c;
      // The address of element (i, j) of op(x), both counted from 0.
      const auto block = [](Op op, CMat x, idx i, idx j) {
        return op == NoTrans ? &x(i + 1, j + 1) : &x(j + 1, i + 1);
      };
      CMat given_a = a.view(), given_b = b.view();
      std::vector<double> packed_a(round_up(m, desc.mr) * depth, nan);
      std::vector<double> packed_b(round_up(n, desc.nr) * depth, nan);
      if (version == 8 || version == 16 || version == 64) {
        const idx cut = 2 * desc.mr;
        // Rows before i fill i * depth doubles, which holds because i is a multiple of mr; steps
        // before l fill l * mr doubles of each panel. Alpha goes into A here, so the product must
        // not apply it again.
        const auto pack = [&](idx i, idx rows, idx l, idx steps) {
          (ta == NoTrans ? desc.copyan : desc.copyat)(rows, steps, block(ta, a.view(), i, l), a.view().ld,
                                                      packed_a.data() + i * depth + l * desc.mr, a_panel,
                                                      &alpha);
        };
        // The SSE sets can cut the depth as well.
        const idx half = desc.kr == 4 ? 40 : k;
        pack(0, cut, 0, k);
        pack(cut, m - cut, 0, half);
        if (half < k) pack(cut, m - cut, half, k - half);
        given_a = {packed_a.data(), a_panel};
      }
      if (version == 32 || version == 64) {
        const auto pack = [&](idx j, idx columns) {
          (tb == NoTrans ? desc.copybn : desc.copybt)(k, columns, block(tb, b.view(), 0, j), b.view().ld,
                                                      packed_b.data() + j * depth, b_panel, nullptr);
        };
        pack(0, desc.nr);
        pack(desc.nr, n - desc.nr);
        given_b = {packed_b.data(), b_panel};
      }
      // An unknown version has to return 1 and leave C alone, so expected stays the untouched
      // copy.
      const bool known = version != 7 && version != 1 && version != 512;
      EXPECT_EQ(gemm.xdgemm_par(ta, tb, m, n, k, alpha, given_a, given_b, beta, c.view(), version, desc),
                !known);
      if (known) plain::xdgemm(ta, tb, m, n, k, alpha, a.view(), b.view(), beta, expected.view());
      ASSERT_TRUE(c == expected) << "version " << version << ' ' << char(ta) << char(tb);
    }
}

// A host's own product: areas, packing and kernel through the slots, B packed or as it is. Only the SSE sets
// look at the form of B.
TEST_P(Gemm, LendsAllThatAProductNeeds) {
  if (!gemm.dgemm_api_support()) GTEST_SKIP();
  for (const int b_form : {packing::PackedB, packing::SourceB})
    for (const double beta : {0., 5.}) {
      GemmDescriptor desc{};
      gemm.dgemm_get_optimal_kernel(desc);
      const idx m = 35, n = 67, k = 13;
      const double alpha = -2;
      desc.get_blks_size(m, n, 100, desc);
      void* block;
      ASSERT_EQ(desc.get_bufs_size(packing::AllAreas, packing::ClippedBlocks, m, n, 100, desc), 0);
      ASSERT_EQ(desc.get_bufs(packing::AllAreas, block, desc), 0);
      Matrix a(m, k, 1), b(n, k, 2), c(m, n, 3), expected = c;
      // A set whose kr is not 4 gets B packed under either form.
      const bool packed = b_form == packing::PackedB || desc.kr != 4;
      desc.copyan(m, k, a.view().p, a.view().ld, desc.a.area, desc.a.panel_size, &alpha);
      if (packed) desc.copybc(k, n, b.view().p, b.view().ld, desc.b.area, desc.b.panel_size, nullptr);
      // Only a packed B has the padded steps: with kr 4, k = 13 becomes 16, but the source has
      // just 13 columns to read.
      desc.ker("n", "c", m, n, packed ? round_up(k, desc.kr) : k, nullptr, desc.a.area, desc.a.panel_size,
               packed ? desc.b.area : b.view().p, packed ? desc.b.panel_size : b.view().ld, beta, c.view().p,
               c.view().ld, desc.ext.area, b_form);
      serv::deallocate(block);
      // The kernel does not multiply C by beta. It overwrites C for 0 and adds to it otherwise, so
      // 5 counts as 1 here.
      plain::xdgemm(NoTrans, Trans, m, n, k, alpha, a.view(), b.view(), beta != 0, expected.view());
      EXPECT_TRUE(c == expected) << b_form << ' ' << beta;
    }
}

}  // namespace
