// Symmetric products and updates of every kernel set against plain loops. Small integers make every order of
// summation exact; NaN stands wherever a routine must not read, and must still stand there afterwards.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <string>

#include "serv/services.hpp"
#include "support/plain.hpp"
#include "support/sets.hpp"

extern "C" void* (*tervam_malloc)(std::size_t);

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
        mat()(i, j) = double(seed >> 16) / 8192 - 4;
        mat()(i, j) = std::floor(mat()(i, j));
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
constexpr Factors factors[] = {{1, 0}, {-1, 1}, {2, -1}, {1, 3}, {0, 2}, {0, 0}, {0, 1}};

std::string at(const KernelSet& set, const char* letters, idx n, idx k, Factors f) {
  return std::string(set.name) + " " + letters + " " + std::to_string(n) + " x " + std::to_string(k) +
         ", alpha " + std::to_string(f.alpha) + ", beta " + std::to_string(f.beta);
}

TEST(Symmetric, Updates) {
  // Astride the cuts of a triangle: order 4, blocks of 32, 64 and 128, the first of two and of four levels.
  const idx orders[] = {1, 3, 4, 5, 13, 20, 33, 48, 70, 101, 129, 260}, depths[] = {1, 2, 6, 73, 150};
  idx turn = 0;
  for (const KernelSet& set : kernel_sets())
    for (idx n : orders)
      for (Uplo uplo : {Upper, Lower})
        for (Op trans : {NoTrans, Trans})
          for (const Factors& f : factors) {
            const idx k = depths[turn++ % std::size(depths)];
            const char letters[] = {uplo, trans, 0};
            SCOPED_TRACE(at(set, letters, n, k, f));
            Field a(trans == NoTrans ? n : k, trans == NoTrans ? k : n, 1), b = a, c(n, n, 3);
            for (double& x : b.x) x = 1 - x;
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
            Field result = c;
            set.level3.xdsyr2k(uplo, trans, n, k, f.alpha, a.mat(), b.mat(), f.beta, result.mat());
            ASSERT_TRUE(result == two);
          }
}

void check_product(const KernelSet& set, idx m, idx n) {
  for (Side side : {Left, Right})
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
  const idx sizes[][2] = {{1, 1}, {3, 7}, {129, 20}, {20, 129}, {257, 3}, {3, 514}, {5, 1001}};
  for (const KernelSet& set : kernel_sets())
    for (auto [m, n] : sizes) check_product(set, m, n);
}

int reports;

TEST(Symmetric, ProductWithoutWorkMemory) {
  const auto allocator = tervam_malloc;
  serv::free_buffers();
  tervam_malloc = [](std::size_t) -> void* { return nullptr; };
  const auto handler = serv::set_xerbla([](const char* name, const std::int32_t* code, std::int32_t) {
    reports += *code == 1089 && std::string(name) == "xsymm";
  });
  for (const KernelSet& set : kernel_sets()) {
    reports = 0;
    check_product(set, 41, 18);
    EXPECT_EQ(reports, 4 * std::size(factors)) << set.name;
  }
  serv::set_xerbla(handler);
  tervam_malloc = allocator;
}

// The same call on copies that begin at every place in a cache line. In a reproducibility mode the bits must
// agree; def, tolv and brak never serve one.
TEST(Symmetric, BitsDoNotDependOnTheAddress) {
  const idx n = 75, k = 90, ld = 97, size = ld * k;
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
          set.level3.dsyrk_4k(uplo, trans, 4, k, 0.3, x, 0.7, z);
          set.level3.xdsyr2k(uplo, trans, n, k, 0.3, x, y, 0.7, z);
          set.level3.xdsymm(trans == NoTrans ? Left : Right, uplo, n, n, 0.3, x, y, 0.7, z);
          const std::vector<double> result(&c[shift], &c[shift] + size);
          if (shift == 0) first = result;
          ASSERT_EQ(std::memcmp(result.data(), first.data(), size * sizeof(double)), 0);
        }
      }
  }
}

// 2^53 swallows every 1 that is added to it alone; what it gains tells which terms were summed before.
TEST(Symmetric, SumsKeepTheirOrder) {
  const struct {
    const char* set;
    double order4, tile;
  } gains[] = {{"brak", 4, 6}, {"brak3", 4, 6}, {"avx", 8, 10}, {"avx2", 8, 0}, {"avx512_orq", 12, 0}};
  const double big = 9007199254740992;
  std::vector<double> a(8 * 12, 1), c(64);
  a[0] = big;
  for (const KernelSet& set : kernel_sets())
    for (const auto& gain : gains) {
      if (std::string(set.name) != gain.set) continue;
      set.level3.dsyrk_4k(Upper, NoTrans, 4, 12, 1, {a.data(), 8}, 0, {c.data(), 8});
      EXPECT_EQ(c[8] - big, gain.order4) << set.name;
      if (gain.tile == 0) continue;  // free to choose
      set.level3.dsyrk_pst(Upper, NoTrans, 8, 12, 1, {a.data(), 8}, 0, {c.data(), 8});
      EXPECT_EQ(c[56] - big, gain.tile) << set.name;
    }
}

}  // namespace
