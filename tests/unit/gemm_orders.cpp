// How the matrix products of all sets and variants add, and what they do without memory.
#include <gtest/gtest.h>

#include <array>
#include <string>
#include <utility>

#include "support/data.hpp"
#include "support/ordered.hpp"
#include "support/plain.hpp"
#include "support/processors.hpp"
#include "support/sets.hpp"

extern "C" void* (*tervam_malloc)(std::size_t);

namespace {

// Whatever maker the build is tuned for: on the processors of others `def` hands over to their own products.
[[maybe_unused]] const char* const tuned_for_all = serv::processor->tuned_vendor = "";

using Xdgemm = void (*)(GEMM_ARGUMENTS);

constexpr Op letters[][2]{{NoTrans, NoTrans}, {NoTrans, Trans}, {Trans, NoTrans}, {Trans, Trans}};

// A matrix that begins `offset` doubles behind a 16-byte boundary.
class Matrix {
 public:
  Matrix(Op op, idx m, idx n, std::vector<double> v, int offset = 0)
      : op_(op), ld_((op == NoTrans ? m : n) + 2 + offset), v_(std::move(v)) {
    v_.resize(ld_ * (op == NoTrans ? n : m) + 2);
    p_ = v_.data() + offset;
  }
  Matrix(const Matrix& other)
      : op_(other.op_), ld_(other.ld_), v_(other.v_), p_(v_.data() + (other.p_ - other.v_.data())) {}
  DMat view() { return {p_, ld_}; }
  double& operator()(idx i, idx j) { return op_ == NoTrans ? view()(i, j) : view()(j, i); }

 private:
  Op op_;
  idx ld_;
  std::vector<double> v_;
  double* p_;
};
std::vector<double> fractions(std::size_t n) {
  std::vector<double> v(n);
  for (double& x : v) x = fraction();
  return v;
}

struct Tiled {
  const char* set;
  Xdgemm blas::Gemm::* product;
  idx k;
  std::vector<std::pair<idx, idx>> blocks;  // of the depth, in their order: from where, how many steps
  idx rows, columns;                        // the tiles take whole multiples of these
  bool chained;                             // the steps are fused and go on from C
  bool fused = false;                       // the steps are fused
};

// One element: every block has a sum of its own, which C takes at the end.
double element(const Tiled& q, double alpha, const Terms& terms, double c) {
  for (auto [from, steps] : q.blocks) {
    double sum = 0;
    for (idx l = from; l < from + steps; ++l) {
      const double a = alpha * terms[l].a;
      if (q.chained) c = std::fma(a, terms[l].x, c);
      else sum = q.fused ? std::fma(a, terms[l].x, sum) : sum + a * terms[l].x;
    }
    c += sum;
  }
  return c;
}

TEST(GemmOrders, TilesCutTheDepthWhereTheSetSays) {
  constexpr auto own = &blas::Gemm::xdgemm, bdz = &blas::Gemm::xdgemm_bdz, brc = &blas::Gemm::xdgemm1_1_brc;
  const Tiled cases[]{
      {"def", own, 128, {{0, 128}}, 2, 4, false},
      {"def", own, 129, {{0, 64}, {64, 64}, {128, 1}}, 2, 4, false},
      {"cnr_def", own, 256, {{0, 128}, {128, 128}}, 2, 4, false},
      {"cnr_def", own, 300, {{0, 128}, {128, 128}, {256, 44}}, 2, 4, false},
      {"tolv", own, 113, {{112, 1}, {0, 56}, {56, 56}}, 1, 1, false},
      {"tolv", own, 224, {{112, 112}, {0, 112}}, 1, 1, false},
      {"tolv", own, 300, {{224, 76}, {0, 112}, {112, 112}}, 1, 1, false},
      {"brak", own, 300, {{0, 152}, {152, 148}}, 4, 4, false},
      {"brak3", own, 600, {{0, 256}, {256, 256}, {512, 88}}, 2, 8, false},
      {"avx", own, 300, {{0, 150}, {150, 150}}, 8, 4, false},
      {"avx2", own, 400, {{0, 192}, {192, 192}, {384, 16}}, 12, 4, false, true},
      {"avx512_orq", own, 400, {{0, 336}, {336, 64}}, 1, 1, false, true},
      {"def", brc, 255, {{0, 255}}, 1, 1, false},
      {"cnr_def", brc, 257, {{0, 128}, {128, 128}, {256, 1}}, 1, 1, false},
      {"def", &blas::Gemm::xdgemm0_brc, 300, {{0, 152}, {152, 148}}, 4, 1, false},
      {"def", bdz, 600, {{0, 600}}, 12, 4, true},
      {"avx512_orq", &blas::Gemm::xdgemm_hi_thr_bdz, 600, {{0, 600}}, 12, 4, true},
  };
  const idx m = 27, n = 31;
  for (const Tiled& q : cases)
    for (const KernelSet& set : kernel_sets())
      if (q.set == std::string(set.name))
        for (auto [ta, tb] : letters) {
          Matrix a(ta, m, q.k, fractions(m * (q.k + 2))), b(tb, q.k, n, fractions((q.k + 2) * n));
          Matrix c(NoTrans, m, n, fractions((m + 2) * n)), result = c;
          const double alpha = fraction(), beta = fraction();
          (set.gemm.*q.product)(ta, tb, m, n, q.k, alpha, a.view(), b.view(), beta, result.view());
          for (idx j = 1; j <= n / q.columns * q.columns; ++j)
            for (idx i = 1; i <= m / q.rows * q.rows; ++i) {
              Terms terms;
              for (idx l = 1; l <= q.k; ++l) terms.push_back({a(i, l), b(l, j)});
              ASSERT_EQ(result(i, j), element(q, alpha, terms, beta * c(i, j)))
                  << set.name << " k " << q.k << ' ' << char(ta) << char(tb) << " at " << i << ", " << j;
            }
        }
}

// Seven rows are too few for the tiles of xdgemm_bdz, and each kind of row is among them.
TEST(GemmOrders, ThinProductsAddInTheSetsOwnOrders) {
  const idx m = 7, n = 9;
  for (const KernelSet& set : kernel_sets())
    for (idx k : {2, 7, 8, 9, 18, 45, 150})
      for (int offset : {0, 1})
        for (auto [ta, tb] : letters) {
          const Style& style = styles.at(set.name);
          if (style.trees || style.fuses) continue;  // these two are free to add as they like
          const int bytes =
              style.lanes == 2 && !style.aligned.empty() && set.name != std::string("brak3") ? 16 : 0;
          Matrix a(ta, m, k, fractions(400 * 9), offset), b(tb, k, n, fractions(400 * 9), offset);
          Matrix c(NoTrans, m, n, fractions(200), offset), result = c;
          const double alpha = fraction();
          set.gemm.xdgemm_bdz(ta, tb, m, n, k, alpha, a.view(), b.view(), 1, result.view());
          for (idx j = 1; j <= n; ++j)
            for (idx i = 1; i <= m; ++i) {
              Terms terms;
              double expected = c(i, j);
              if (ta == NoTrans) {
                for (idx l = 1; l <= k; ++l) terms.push_back({a(i, l), alpha * b(l, j)});
                idx l = 0;
                if (i == 1 && bytes && reinterpret_cast<std::uintptr_t>(&result(1, j)) % 16)
                  for (; l + 8 <= k; l += 8) {
                    const auto t = terms.begin() + l;
                    expected = Sum(style, 0, expected).one({t, t + 4}) + Sum(style, 0, 0).one({t + 4, t + 8});
                  }
                expected = Sum(style, 0, expected).one({terms.begin() + l, terms.end()});
              } else {
                for (idx l = 1; l <= k; ++l) terms.push_back({a(i, l), b(l, j)});
                const bool grouped = tb == NoTrans && i <= 4;
                const double* at = tb == NoTrans ? &b(1, j) : &a(i + (i % 2 && i < m), 1);
                Sum sum(style, bytes, 0);
                if (grouped) sum.group(terms, at);
                else if (i == m) sum.single(terms, at);
                else if (i % 2) sum.first(terms, at);
                else sum.second(terms, at);
                expected += alpha * sum;
              }
              ASSERT_EQ(result(i, j), expected) << set.name << " k " << k << ' ' << char(ta) << char(tb)
                                                << " offset " << offset << " at " << i << ", " << j;
            }
        }
}

constexpr Xdgemm blas::Gemm::* products[]{&blas::Gemm::xdgemm, &blas::Gemm::xdgemm_bdz,
                                          &blas::Gemm::xdgemm_hi_thr_bdz, &blas::Gemm::xdgemm0_brc,
                                          &blas::Gemm::xdgemm1_1_brc};

// Of the sets that can serve a reproducibility mode; cnr_def has variants, too.
TEST(GemmOrders, ReproducibleProductsForgetAddresses) {
  std::vector<std::pair<const blas::Gemm*, Xdgemm blas::Gemm::*>> reproducible;
  for (auto product : products) reproducible.push_back({&blas::cnr_def::gemm, product});
  for (const KernelSet& set : kernel_sets())
    if (std::string("def cnr_def tolv brak").find(set.name) == std::string::npos)
      reproducible.push_back({&set.gemm, products[0]});
  for (auto [gemm, product] : reproducible)
    for (auto [m, n, k] : {std::array<idx, 3>{1, 9, 33}, {9, 1, 33}, {2, 3, 150}, {31, 19, 150}})
      for (auto [ta, tb] : letters) {
        const auto values = fractions(200 * 31);
        const auto run = [&](int offset) {
          const auto filled = [&](Op op, idx rows, idx columns) {
            Matrix x(op, rows, columns, {}, offset);
            for (idx j = 1; j <= columns; ++j)
              for (idx i = 1; i <= rows; ++i) x(i, j) = values[i + j * rows];
            return x;
          };
          Matrix a = filled(ta, m, k), b = filled(tb, k, n), c = filled(NoTrans, m, n);
          (gemm->*product)(ta, tb, m, n, k, 0.7, a.view(), b.view(), 0.3, c.view());
          std::vector<double> result;
          for (idx j = 1; j <= n; ++j)
            for (idx i = 1; i <= m; ++i) result.push_back(c(i, j));
          return result;
        };
        ASSERT_EQ(run(0), run(1)) << m << " x " << n << " x " << k << ' ' << char(ta) << char(tb);
      }
}

std::string reports;

// With memory and without, every variant gives the whole product.
TEST(GemmOrders, RefusedMemoryIsReportedOnceAndTheProductComplete) {
  const auto handler = serv::set_xerbla([](const char* name, const int* code, int length) {
    reports += std::string(name, length) + std::to_string(*code);
  });
  for (const KernelSet& set : kernel_sets())
    for (auto product : products) {
      // The other sets answer with their own product for all but xdgemm_bdz.
      const bool bdz = product == &blas::Gemm::xdgemm_bdz || product == &blas::Gemm::xdgemm_hi_thr_bdz;
      const bool lent = !bdz && set.gemm.dgemm_api_support();
      if (lent && product != &blas::Gemm::xdgemm) continue;
      for (const bool refused : {false, true})
        for (auto [m, n, k] : {std::array<idx, 3>{31, 18, 5}, {13, 7, 260}, {513, 33, 130}, {12, 5003, 6}})
          for (auto [ta, tb] : letters) {
            Matrix a(ta, m, k, integers((m + 2) * (k + 2), 1)), b(tb, k, n, integers((k + 2) * (n + 2), 2));
            Matrix c(NoTrans, m, n, integers((m + 2) * n, 3)), expected = c;
            plain::xdgemm(ta, tb, m, n, k, 2, a.view(), b.view(), -3, expected.view());
            reports.clear();
            serv::free_buffers();
            const auto malloc = tervam_malloc;
            if (refused) tervam_malloc = [](std::size_t) -> void* { return nullptr; };
            (set.gemm.*product)(ta, tb, m, n, k, 2, a.view(), b.view(), -3, c.view());
            tervam_malloc = malloc;
            idx wrong = 0;
            for (idx j = 1; j <= n; ++j)
              for (idx i = 1; i <= m; ++i) wrong += c(i, j) != expected(i, j);
            ASSERT_EQ(wrong, 0) << set.name << ' ' << m << " x " << n << " x " << k << ' ' << char(ta)
                                << char(tb);
            // Small blocks need none.
            const char* const report = !refused ? "" : lent ? "xgemm1089" : "xdgemm1089";
            if (m >= 513 || !reports.empty()) ASSERT_EQ(reports, report) << set.name;
          }
    }
  serv::set_xerbla(handler);
}

TEST(GemmOrders, BlocksAreProposedWhereNoneAreGiven) {
  const blas::Gemm& gemm = blas::def::gemm;
  const struct {
    decltype(gemm.dgemm_blk_info_bdz) propose;
    idx m, n, k, mb, nb, kb, mr;
  } cases[]{
      {gemm.dgemm_blk_info_bdz, 25, 3, 129, 36, 4, 130, 12},
      {gemm.dgemm_blk_info_bdz, 1000, 5000, 303, 504, 5000, 152, 12},
      {gemm.dgemm_blk_info_hi_thr_bdz, 12, 77, 50, 12, 77, 128, 12},
      {gemm.dgemm_blk_info_hi_thr_bdz, 12, 77, 103, 12, 77, 52, 12},
      {gemm.dgemm_blk_info_1_brc, 130, 500, 258, 128, 384, 132, 4},
      {gemm.dgemm_blk_info_0_brc, 9999, 500, 300, 400, 500, 152, 4},
  };
  for (const auto& q : cases) {
    idx mb = 0, nb = 0, kb = 0, mr, nr, kr;
    q.propose(q.m, q.n, q.k, mb, nb, kb, mr, nr, kr);
    EXPECT_EQ((std::array{mb, nb, kb, mr}), (std::array{q.mb, q.nb, q.kb, q.mr})) << q.k;
  }
  idx mb = 7, nb = 8, kb = 9, mr, nr, kr;
  gemm.dgemm_blk_info_bdz(100, 100, 100, mb, nb, kb, mr, nr, kr);
  EXPECT_EQ((std::array{mb, nb, kb, mr, nr, kr}), (std::array<idx, 6>{7, 8, 9, 12, 4, 2}));
}

// On processors of other makers the baseline set uses what these have.
TEST(GemmOrders, TheBaselineSetFusesWhereTheProcessorCan) {
  const idx n = 24;
  const auto values = fractions(n * n);
  const auto run = [&](Xdgemm product) {
    std::vector<double> c(n * n);
    product(NoTrans, NoTrans, n, n, n, 1, {values.data(), n}, {values.data(), n}, 0, {c.data(), n});
    return c;
  };
  Cpu cpu = cpu_of_code(5);
  const auto here = run(blas::def::gemm.xdgemm), fused = run(blas::def::gemm.xdgemm_bdz);
  cpu.vendor = Cpu::OtherVendor;
  const UseCpu use(cpu);
  EXPECT_EQ(run(blas::def::gemm.xdgemm), fused);
  EXPECT_NE(here, fused);
}

}  // namespace
