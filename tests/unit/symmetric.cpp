// Symmetric products and updates of every kernel set against plain loops. Small integers make every order of
// summation exact; NaN stands wherever a routine must not read, and must still stand there afterwards.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <string>

#include "support/guarded.hpp"
#include "support/no_memory.hpp"
#include "support/plain.hpp"
#include "support/sets.hpp"
#include "support/system.hpp"

namespace {

constexpr double nan = std::numeric_limits<double>::quiet_NaN();

// A matrix of small integers inside a field of NaN: two rows below each column, one column at the end.
struct Field {
  idx ld;
  std::vector<double> x;

  Field(idx m, idx n, unsigned seed) : ld(m + 2), x(ld * (n + 1), nan) {
    for (idx j = 1; j <= n; ++j)
      for (idx i = 1; i <= m; ++i) {
        seed = seed * 1664525u + 1013904223u;
        mat()(i, j) = int(seed >> 29) - 4;
      }
  }
  DMat mat() { return {x.data(), ld}; }
  void forget() { std::fill(x.begin(), x.end(), nan); }
  void forget_other(Uplo uplo, idx n) {
    for (idx j = 1; j <= n; ++j)
      for (idx i = 1; i <= n; ++i)
        if (uplo == Upper ? i > j : i < j) mat()(i, j) = nan;
  }
  bool operator==(const Field& o) const {
    for (std::size_t i = 0; i < x.size(); ++i)
      if (!(x[i] == o.x[i] || (std::isnan(x[i]) && std::isnan(o.x[i])))) return false;
    return true;
  }
};

struct Factors {
  double alpha, beta;
};
constexpr Factors factors[] = {{1, 0}, {-1, 1}, {2, -1}, {1, 3}, {-2, -0.0}, {-0.0, 2}, {0, 0}, {0, 1}};

std::string at(const KernelSet& set, const char* letters, idx n, idx k, Factors f) {
  return std::string(set.name) + " " + letters + " " + std::to_string(n) + " x " + std::to_string(k) +
         ", alpha " + std::to_string(f.alpha) + ", beta " + std::to_string(f.beta);
}

void check_updates(const KernelSet& set, Uplo uplo, Op trans, idx n, idx k, Factors f) {
  const char letters[] = {uplo, trans, 0};
  SCOPED_TRACE(at(set, letters, n, k, f));
  const idx rows = trans == NoTrans ? n : k, columns = n + k - rows;
  Field a(rows, columns, 1), b(rows, columns, 2), c(n, n, 3);
  if (f.beta == 0) c.forget();
  c.forget_other(uplo, n);
  Field one = c, two = c;
  plain::xdsyrk(uplo, trans, n, k, f.alpha, a.mat(), f.beta, one.mat());
  plain::xdsyr2k(uplo, trans, n, k, f.alpha, a.mat(), b.mat(), f.beta, two.mat());
  if (f.alpha == 0) a.forget(), b.forget();

  for (auto update : {set.level3.xdsyrk, set.level3.dsyrk_pst, set.level3.dsyrk_4k}) {
    if (update == set.level3.dsyrk_4k && n != 4) continue;
    Field result = c;
    update(uplo, trans, n, k, f.alpha, a.mat(), f.beta, result.mat());
    ASSERT_TRUE(result == one);
  }
  set.level3.xdsyr2k(uplo, trans, n, k, f.alpha, a.mat(), b.mat(), f.beta, c.mat());
  ASSERT_TRUE(c == two);
}

template <class F>
void each_update(F f) {
  for (const KernelSet& set : kernel_sets())
    for (Uplo uplo : {Upper, Lower})
      for (Op trans : {NoTrans, Trans}) f(set, uplo, trans);
}

TEST(Symmetric, Updates) {
  // Astride the cuts of a triangle: order 4, blocks of 32, 64 and 128, the first and the second level.
  const idx orders[] = {0, 1, 3, 4, 5, 12, 13, 20, 27, 33, 48, 70, 101, 129, 260};
  const idx depths[] = {1, 2, 6, 0, 73, 150, 9};
  idx turn = 0;
  each_update([&](const KernelSet& set, Uplo uplo, Op trans) {
    for (idx n : orders)
      for (const Factors& f : factors)
        check_updates(set, uplo, trans, n, depths[turn++ % std::size(depths)], f);
    // Without columns nothing is added, whatever alpha is.
    for (idx n : {1, 4, 140}) check_updates(set, uplo, trans, n, 0, {INFINITY, 3});
  });
}

void check_product(const KernelSet& set, Side side, idx m, idx n) {
  for (Uplo uplo : {Upper, Lower})
    for (const Factors& f : factors) {
      const char letters[] = {side, uplo, 0};
      const idx order = side == Left ? m : n;
      SCOPED_TRACE(at(set, letters, m, n, f));
      Field a(order, order, 1), b(m, n, 2), c(m, n, 3);
      a.forget_other(uplo, order);
      if (f.beta == 0) c.forget();
      Field expected = c;
      plain::xdsymm(side, uplo, m, n, f.alpha, a.mat(), b.mat(), f.beta, expected.mat());
      if (f.alpha == 0) a.forget(), b.forget();
      set.level3.xdsymm(side, uplo, m, n, f.alpha, a.mat(), b.mat(), f.beta, c.mat());
      ASSERT_TRUE(c == expected);
    }
}

TEST(Symmetric, Products) {
  const idx sizes[][2] = {{0, 2}, {1, 1}, {3, 7}, {14, 9}, {129, 20}, {20, 129}, {257, 3}, {3, 514}};
  for (const KernelSet& set : kernel_sets()) {
    for (Side side : {Left, Right})
      for (auto [m, n] : sizes) check_product(set, side, m, n);
    // More than one strip of B.
    check_product(set, Left, 5, 5001), check_product(set, Right, 5001, 5);
  }
}

TEST(Symmetric, ProductWithoutWorkMemory) {
  for (const KernelSet& set : kernel_sets())
    for (Side side : {Left, Right})
      for (idx m : {0, 4, 41}) {
        const NoMemory refusal;
        check_product(set, side, m, 18);
        EXPECT_EQ(refusal.reports, std::vector<std::string>(2 * std::size(factors), "xsymm")) << set.name;
      }
}

// They ask for none themselves, but their matrix products do.
TEST(Symmetric, UpdatesWithoutWorkMemory) {
  each_update([](const KernelSet& set, Uplo uplo, Op trans) {
    const NoMemory refusal;
    check_updates(set, uplo, trans, 203, 140, {2, -1});
    EXPECT_FALSE(refusal.reports.empty()) << set.name;
  });
}

// Without memory the first row that is done has an empty sum. Some sets leave it out at orders 3 to 5.
TEST(Symmetric, InfiniteAlphaMeetsTheEmptySum) {
  const std::vector<double> ones(36, 1);
  for (const KernelSet& set : kernel_sets())
    for (idx m : {2, 3, 5, 6}) {
      const std::string name = set.name;
      const bool left_out = m >= 3 && m <= 5 && (name.ends_with("def") || name == "brak" || name == "avx");
      double c[6];
      const NoMemory refusal;
      set.level3.xdsymm(Left, Upper, m, 1, INFINITY, {ones.data(), 6}, {ones.data(), 6}, 0, {c, 6});
      EXPECT_EQ(std::isnan(c[0]), !left_out) << name << " " << m;
    }
}

// NaN is neither 0 nor 1, and no zero of A is skipped.
TEST(Symmetric, NanSpreads) {
  each_update([](const KernelSet& set, Uplo uplo, Op trans) {
    for (idx n : {4, 37})
      for (Factors f : {Factors{nan, 1}, {nan, 0}, {1, nan}, {0, nan}, {INFINITY, 1}}) {
        const std::vector<double> zeros(n * n);
        const CMat a{zeros.data(), n};
        Field one(n, n, 1), two = one, product = one, expected = one;
        set.level3.xdsyrk(uplo, trans, n, n, f.alpha, a, f.beta, one.mat());
        set.level3.xdsyr2k(uplo, trans, n, n, f.alpha, a, a, f.beta, two.mat());
        set.level3.xdsymm(trans == NoTrans ? Left : Right, uplo, n, n, f.alpha, a, a, f.beta, product.mat());
        expected.forget_other(other(uplo), n);
        for (idx i = 1; i <= n; ++i) expected.mat()(i, i) = nan;
        EXPECT_TRUE(one == expected && two == expected) << at(set, "updates", n, n, f);
        expected.forget();
        EXPECT_TRUE(product == expected) << at(set, "product", n, n, f);
      }
  });
}

// The operands touch a forbidden page, at their end or at their beginning.
TEST(Symmetric, NothingBeyondTheOperandsIsTouched) {
  Guarded for_a(40 * 75), for_c(40 * 40);
  each_update([&](const KernelSet& set, Uplo uplo, Op trans) {
    for (idx n = 1; n <= 39; ++n)
      for (bool at_end : {true, false}) {
        const idx k = n + 35;
        const CMat a{for_a.hold(std::vector<double>(n * k, 1), at_end), trans == NoTrans ? n : k};
        const DMat c{for_c.hold(std::vector<double>(n * n, 1), at_end), n};
        set.level3.xdsyrk(uplo, trans, n, k, 1, a, 1, c);
        set.level3.dsyrk_pst(uplo, trans, n, k, 1, a, 1, c);
        set.level3.xdsyr2k(uplo, trans, n, k, 1, a, a, 1, c);
        ASSERT_EQ(c(n, n), 1 + 4 * k) << set.name;
        set.level3.xdsymm(Left, uplo, n, k, 1, c, {a.p, n}, 0, Field(n, k, 1).mat());
      }
  });
}

// Hosts call from threads with small stacks. The square of an update takes 128 KiB.
TEST(Symmetric, UpdatesFitAStackOf256KiB) {
#if __has_feature(address_sanitizer) || __has_feature(thread_sanitizer)
  GTEST_SKIP() << "a sanitizer enlarges every frame";
#endif
  on_stack_of(256 * 1024, [] {
    each_update(
        [](const KernelSet& set, Uplo uplo, Op trans) { check_updates(set, uplo, trans, 131, 40, {2, 1}); });
  });
}

// The same call on copies that begin at every place in a cache line. In a reproducibility mode the bits must
// agree; def, tolv and brak never serve one.
TEST(Symmetric, BitsDoNotDependOnTheAddress) {
  const idx n = 135, k = 140, ld = 141, deep = 1203, size = ld * k;
  std::vector<double> a(size + 8), b(a), c(a);
  for (const KernelSet& set : kernel_sets()) {
    if (&set.level3 == &blas::def::level3 || &set.level3 == &blas::tolv::level3 ||
        &set.level3 == &blas::brak::level3)
      continue;
    for (Uplo uplo : {Upper, Lower})
      for (Op trans : {NoTrans, Trans}) {
        std::vector<double> first;
        for (idx shift = 0; shift < 8; ++shift) {
          SCOPED_TRACE(std::string(set.name) + char(uplo) + char(trans) + std::to_string(shift));
          for (idx i = 0; i < size; ++i) {
            a[i + shift] = std::sin(i), b[i + shift] = std::cos(3 * i), c[i + shift] = std::sin(5 * i);
          }
          const DMat x{&a[shift], ld}, y{&b[shift], ld}, z{&c[shift], ld};
          set.level3.xdsyrk(uplo, trans, n, k, 0.3, x, 0.7, z);
          set.level3.dsyrk_4k(uplo, trans, 4, deep, 0.3, {x.p, trans == NoTrans ? 5 : deep}, 0.7, z);
          set.level3.xdsyr2k(uplo, trans, n, k, 0.3, x, y, 0.7, z);
          set.level3.xdsymm(trans == NoTrans ? Left : Right, uplo, n, n, 0.3, x, y, 0.7, z);
          const NoMemory refusal;
          set.level3.xdsymm(Left, uplo, n, 3, 0.3, x, y, 0.7, z);
          const std::vector<double> result(&c[shift], &c[shift] + size);
          if (shift == 0) first = result;
          ASSERT_EQ(std::memcmp(result.data(), first.data(), size * sizeof(double)), 0);
        }
      }
  }
}

}  // namespace
