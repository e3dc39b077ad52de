// The public factorizations at the orders from which they ask for cards.
#include "serv/services.hpp"
#include "support/coprocessor.hpp"
#include "support/dense.hpp"
#include "support/fortran.hpp"

extern "C" {
void dpotrf_(), dgesv_(), dgetrf_(), dgeqrf_(), dormqr_(), dtrmv_(), dgemv_(), dsymv_();
void jorv_lapack_dpotrf_host_pack();
idx jorv_lapack_hao_dag_dpotrf_offload(), jorv_lapack_hao_dag_dgetrf_offload(),
    jorv_lapack_hao_dag_dgeqrf_offload();
idx jorv_lapack_hao_dgetrf_offload(int, const idx&, const idx&, double*, const idx&, idx*, idx&);
idx jorv_lapack_hao_dgeqrf_offload(int, const idx&, const idx&, double*, const idx&, double*, double*,
                                   const idx&, idx&);
}

namespace {

using namespace coprocessor;
using dense::Matrix;
using fortran::call;

// Pages that are never touched cost nothing: the first report, or a query, ends each call.
TEST(OffloadedFactorizations, AskForCardsFromTheirThresholdsOn) {
  with_cards({}, 2, {"OFFLOAD_ENABLE_YSEL=1"}, [] {
    reservations().refuse = true;
    serv::set_progress([](const int*, const int*, const char*, int) { return 1; });
    double* const a = static_cast<double*>(std::calloc(8193 * 8193, sizeof(double)));
    std::vector<int> ipiv(8193);
    int info;
    double length;
    const auto asked = [] { return std::exchange(reservations().tries, 0); };
    for (const int n : {6143, 6144}) {
      call(dpotrf_, 'U', n, a, n, &info);
      EXPECT_EQ(asked(), n == 6144);
    }
    for (const auto& [m, n] : {std::pair{8191, 8191}, {8192, 8193}, {8192, 8192}}) {
      call(dgetrf_, m, n, a, m, ipiv, &info);
      EXPECT_EQ(asked(), n == 8192);
      call(dgeqrf_, m, n, a, m, a, &length, -1, &info);
      EXPECT_EQ(asked(), n == 8192);
      EXPECT_GE(length, n);
    }
    std::free(a);
  });
}

// The inner names have no threshold, but the tuning keeps some columns on the host. A card that is asked
// refuses its memory here, and the host's Cholesky ends at its first pivot.
TEST(OffloadedFactorizations, InnerNamesUseCardsOnceAColumnIsLeftForThem) {
  const struct {
    int cards;
    idx cholesky, lu, qr;
  } cases[]{{1, 2641, 449, 1665}, {2, 3601, 449, 4545}};
  for (const auto& c : cases)
    with_cards({.engines = c.cards}, 2, {}, [&] {
      start_cards();
      double* const a = static_cast<double*>(std::calloc(4545 * 4545, sizeof(double)));
      std::vector<double> work(1);
      idx info;
      const auto status = [&](auto routine, const auto&... arguments) {
        control().setup.fault_in = "HULBufferCreate";
        return call(routine, arguments..., &info);
      };
      for (const idx less : {0, 1}) {
        idx n = c.cholesky - less;
        EXPECT_EQ(status(jorv_lapack_hao_dag_dpotrf_offload, 'u', n, a, n), less ? 1 : -107);
        n = c.lu - less;
        EXPECT_EQ(status(jorv_lapack_hao_dag_dgetrf_offload, n, n, a, n, a), less ? -110 : -107);
        n = c.qr - less;
        EXPECT_EQ(status(jorv_lapack_hao_dag_dgeqrf_offload, n, n, a, n, a, work, idx{1}),
                  less ? -110 : -107);
        EXPECT_EQ(work[0], (64 + 2 * 64 + 4) * n + 1);
      }
      std::free(a);
    });
}

TEST(OffloadedFactorizations, InnerNamesGiveTheFactorsOfTheHost) {
  with_cards({.engines = 2}, 2, {}, [] {
    start_cards();
    constexpr int n = 449;
    const idx order = n;
    const Matrix given = dense::random(n, n);
    Matrix a = given, lu = given, qr = given;
    std::vector<int> pivots(n);
    std::vector<idx> ipiv(n);
    std::vector<double> tau(n), work(n);
    int ignored;
    idx info = -99;
    call(dgetrf_, n, n, lu, n, pivots, &ignored);
    call(dgeqrf_, n, n, qr, n, tau, work, n, &ignored);
    const auto expect = [&](idx status, const Matrix& factors, const char* worker) {
      EXPECT_EQ(status | std::exchange(info, -99), 0);
      EXPECT_LT(dense::norm(std::exchange(a, given) - factors), 1e-9 * dense::norm(factors));
      EXPECT_GT(clean_tasks(worker), 0);
    };
    expect(call(jorv_lapack_hao_dag_dgetrf_offload, order, order, a, order, ipiv, &info), lu,
           "jorv_lapack_dgetrf_worker");
    expect(jorv_lapack_hao_dgetrf_offload(2, n, n, a.data(), n, ipiv.data(), info), lu,
           "jorv_lapack_dgetrf_worker");
    EXPECT_TRUE(std::ranges::equal(ipiv, pivots));
    expect(jorv_lapack_hao_dgeqrf_offload(1, n, n, a.data(), n, tau.data(), work.data(), n, info), qr,
           "jorv_lapack_dlarfb_worker");
    EXPECT_EQ(work[0], 128 * n * 2 + 16385);
  });
}

TEST(OffloadedFactorizations, PackersFillOnlyTheirSlots) {
  std::vector<std::int64_t> block(32, -7), wanted = block;
  const std::int64_t n[]{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
  call(jorv_lapack_dpotrf_host_pack, block, n[1], n[2], n[3], 'n', '\xff', 'U', n[7], n[8], n[9], n[10],
       n[11], n[12]);
  std::ranges::copy(std::vector{int('U'), int('n'), -1, 3, 7, 8, 9, 10, 11, 2, 1}, wanted.begin());
  wanted[16] = 12;
  EXPECT_EQ(block, wanted);
}

// With the real tuning and one card, judged by a product with a vector. Too slow under a sanitizer.
#if !__has_feature(address_sanitizer) && !__has_feature(thread_sanitizer)
template <class Test>
void at_full_size(const char* worker, int n, Test test) {
  with_cards({.real_threads = 3}, 4, {}, [&] {
    Matrix a = dense::random(n, n), x = dense::random(n, 1, 2), b(n, 1);
    int info = -99;
    const Matrix got = test(n, a, x, b, info);
    EXPECT_EQ(info, 0);
    EXPECT_LT(dense::ratio(got - b, n * dense::norm(b)), 30);
    EXPECT_GT(clean_tasks(worker), 0);
  });
}

TEST(OffloadedFactorizations, Cholesky) {
  at_full_size("dpotrf_worker", 6144, [](int n, Matrix& a, Matrix& x, Matrix& b, int& info) {
    for (int i = 0; i < n; ++i) a(i, i) = 200;
    call(dsymv_, 'L', n, 1.0, a, n, x, 1, 0.0, b, 1);
    call(dpotrf_, 'L', n, a, n, &info);
    for (const char trans : {'T', 'N'}) call(dtrmv_, 'L', trans, 'N', n, a, n, x, 1);
    return x;
  });
}

TEST(OffloadedFactorizations, Lu) {
  at_full_size("jorv_lapack_dgetrf_worker", 8192, [](int n, Matrix& a, Matrix& x, Matrix& b, int& info) {
    call(dgemv_, 'N', n, n, 1.0, a, n, x, 1, 0.0, b, 1);
    x = b;
    call(dgesv_, n, 1, a, n, std::vector<int>(n), x, n, &info);
    Matrix product(n, 1);
    call(dgemv_, 'N', n, n, 1.0, dense::random(n, n), n, x, 1, 0.0, product, 1);
    return product;
  });
}

TEST(OffloadedFactorizations, Qr) {
  at_full_size("jorv_lapack_dlarfb_worker", 8192, [](int n, Matrix& a, Matrix& x, Matrix& b, int& info) {
    std::vector<double> tau(n), work(n);
    call(dgemv_, 'N', n, n, 1.0, a, n, x, 1, 0.0, b, 1);
    call(dgeqrf_, n, n, a, n, tau, work, n, &info);
    call(dtrmv_, 'U', 'N', 'N', n, a, n, x, 1);
    int applied;
    call(dormqr_, 'L', 'N', n, 1, n, a, n, tau, x, n, work, n, &applied);
    return x;
  });
}
#endif

}  // namespace
