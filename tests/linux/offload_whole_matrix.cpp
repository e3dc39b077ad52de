// Whole routines on a simulated card, mostly below their size tests. The host's routines tell what is right.
#include <deque>
#include <span>

#include "lapack/kernel/bidiagonal/reduction.hpp"
#include "lapack/kernel/cholesky/cholesky.hpp"
#include "lapack/kernel/hessenberg/hessenberg.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/qr/qr.hpp"
#include "lapack/kernel/schur/schur.hpp"
#include "lapack/kernel/svd/svd.hpp"
#include "lapack/kernel/symmetric_eigen/symmetric_eigen.hpp"
#include "lapack/kernel/symmetric_reduction/symmetric_reduction.hpp"
#include "lapack/kernel/whole_matrix/calls.hpp"
#include "support/coprocessor.hpp"
#include "support/dense.hpp"
#include "support/guarded.hpp"
#include "support/no_memory.hpp"

extern "C" {
void jorv_lapack_ao_dorgqr_offload(int32_t, const idx*, const idx*, const idx*, double*, const idx*, double*,
                                   double*, const idx*, idx*);
idx jorv_lapack_ao_dpotrf_offload(int32_t, const char*, const idx*, double*, const idx*, idx*);
}

namespace {

using namespace coprocessor;
using lapack::Info;
namespace whole = lapack::whole;
using Values = std::vector<double>;

constexpr idx plenty = 40000;

// The arrays of one call, the same each time. Each ends at a page that nobody may touch.
struct Arrays {
  DMat matrix(idx m, idx n, double diagonal = 0) {
    const DMat a{vector((n - 1) * (m + 3) + m).p, m + 3};
    for (idx i = 1; i <= min(m, n); ++i) a(i, i) += diagonal;
    return a;
  }
  // With one complex pair. An iteration would find the eigenvalues in an order that the last bits decide.
  DMat nearly_schur(idx n) {
    const DMat a = matrix(n, n);
    for (idx j = 1; j <= n; ++j) std::fill_n(&a(j + 1, j), n - j, 0), a(j, j) = j;
    return a(1, 2) = 2, a(2, 1) = -3, a;
  }
  DMat singular(idx n) {
    const DMat a = matrix(n, n);
    return std::fill_n(&a(1, 20), n, 0), a;
  }
  // Small, so that any of them will do as reflectors.
  DArray vector(idx n) {
    const Values values = (0.2 * dense::random(n, 1, unsigned(n))).entries;
    return all.emplace_back(memory.emplace_back(n).hold(values), n).data();
  }
  Array<idx> integers(idx n) { return pivots.resize(n), pivots.data(); }

  std::deque<Guarded> memory;
  std::vector<std::span<double>> all;
  std::vector<idx> pivots, iwork = std::vector<idx>(plenty);
  Values work = Values(plenty);
};

struct Case {
  std::string name;
  std::function<Info(Arrays&)> on_host;
  std::function<whole::Call(Arrays&)> describe;

  std::string worker() const { return "jorv_lapack_ao_" + name + "_card"; }

  // INFO, if the card did the call. If it did not, the arrays are as they were.
  std::optional<idx> check() const {
    SCOPED_TRACE(name);
    Arrays got, right;
    const whole::Call call = describe(got);
    const std::optional<Info> info = whole::run(1, call);
    if (info && *info == whole::card_unreachable) return *info;
    if (info && *info >= 0) EXPECT_EQ(*info, on_host(right));
    else describe(right);
    // The card's arrays are aligned otherwise, and the last bits decide the signs of an iteration's vectors.
    const bool any_sign = name == "dsyevd" || name == "dgesvd";
    const auto near = [&](double x, double y) {
      return std::abs(x - y) < 1e-9 || (any_sign && std::abs(x + y) < 1e-9);
    };
    for (std::size_t k = 0; k < got.all.size(); ++k) {
      EXPECT_TRUE(std::ranges::equal(got.all[k], right.all[k], near)) << "array " << k;
    }
    EXPECT_EQ(got.pivots, right.pivots);
    EXPECT_EQ(got.iwork[0], right.iwork[0]);
    if (call.padded_rows == 0) EXPECT_EQ(got.work[0], right.work[0]);
    return info ? std::optional<idx>(*info) : std::nullopt;
  }
};

#define CASE(name, ...)                                         \
  Case {                                                        \
    #name, [](Arrays& x) { return lapack::name(__VA_ARGS__); }, \
        [](Arrays& x) { return whole::name(__VA_ARGS__); }      \
  }
#define WORK x.work.data(), plenty

// clang-format off
const Case cases[] = {
    CASE(dpotrf, 'L', 50, x.matrix(50, 50, 9)),
    CASE(dpotrf, 'u', 50, x.matrix(50, 50, -9)),
    CASE(dgetrf, 50, 50, x.matrix(50, 50), x.integers(50)),
    CASE(dgetrf, 50, 50, x.singular(50), x.integers(50)),
    CASE(dgetrf, 64, 64, x.matrix(64, 64), x.integers(64)),
    CASE(dgetrf, 70, 50, x.matrix(70, 50), x.integers(50)),
    CASE(dgetrf, 50, 70, x.matrix(50, 70), x.integers(50)),
    CASE(dgeqrf, 70, 50, x.matrix(70, 50), x.vector(50), WORK),
    CASE(dgeqrf, 50, 70, x.matrix(50, 70), x.vector(50), WORK),
    CASE(dgeqlf, 70, 50, x.matrix(70, 50), x.vector(50), WORK),
    CASE(dgelqf, 50, 70, x.matrix(50, 70), x.vector(50), WORK),
    CASE(dormqr, 'L', 'T', 70, 50, 40, x.matrix(70, 40), x.vector(40), x.matrix(70, 50), WORK),
    CASE(dormql, 'r', 'N', 70, 50, 40, x.matrix(50, 40), x.vector(40), x.matrix(70, 50), WORK),
    CASE(dorgqr, 70, 50, 40, x.matrix(70, 50), x.vector(40), WORK),
    CASE(dsytrd, 'U', 50, x.matrix(50, 50), x.vector(50), x.vector(49), x.vector(49), WORK),
    CASE(dsygst, 2, 'L', 62, x.matrix(62, 62), x.matrix(62, 62, 2)),
    CASE(dsyevd, 'V', 'L', 50, x.matrix(50, 50), x.vector(50), WORK, x.iwork.data(), plenty),
    CASE(dgehrd, 50, 3, 45, x.matrix(50, 50), x.vector(49), WORK),
    CASE(dorghr, 50, 3, 45, x.matrix(50, 50), x.vector(49), WORK),
    CASE(dgeev, 'N', 'V', 50, x.nearly_schur(50), x.vector(50), x.vector(50), {nullptr, 1}, x.matrix(70, 50), WORK),
    CASE(dgeev, 'V', 'N', 50, x.nearly_schur(50), x.vector(50), x.vector(50), x.matrix(70, 50), x.matrix(50, 50), WORK),
    CASE(dgebrd, 70, 50, x.matrix(70, 50), x.vector(50), x.vector(49), x.vector(50), x.vector(50), WORK),
    CASE(dgesvd, 'A', 'O', 70, 50, x.matrix(70, 50), x.vector(50), x.matrix(70, 70), {nullptr, 1}, WORK),
    CASE(dgesvd, 'S', 'A', 50, 70, x.matrix(50, 70), x.vector(50), x.matrix(50, 50), x.matrix(70, 70), WORK),
    CASE(dgesvd, 'N', 'S', 50, 70, x.matrix(50, 70), x.vector(50), x.matrix(50, 50), x.matrix(50, 70), WORK)};
// clang-format on

using Reports = std::vector<std::pair<std::string, int>>;
Reports reports;
void keep_reports() {
  serv::set_xerbla([](const char* name, const int32_t* code, int32_t length) {
    reports.emplace_back(std::string(name, length), *code);
  });
}
Reports failure_of(const std::string& name) { return {{name + '\0', 1212}}; }

TEST(OffloadWholeMatrix, GivesTheHostsResults) {
  with_cards({}, 1, {}, [] {
    start_cards();
    for (const Case& c : cases) {
      EXPECT_GE(c.check(), 0) << c.name;
      EXPECT_EQ(clean_tasks(c.worker()), 1) << c.name;
    }
  });
}

// Only a result that cannot be read is a failure; before that the host is left an untouched call.
TEST(OffloadWholeMatrix, RefusesOrReportsWhateverFails) {
  with_cards({}, 1, {}, [] {
    keep_reports();
    const Case qr = CASE(dgeqrf, 20, 10, x.matrix(20, 10), x.vector(10), WORK);
    int refusals = 0, lost = 0;
    sweep_faults([&] {
      const std::optional<idx> info = qr.check();
      refusals += !info, lost += info == whole::card_unreachable;
      EXPECT_EQ(std::exchange(reports, {}),
                info == whole::card_unreachable ? failure_of("DGEQRF") : Reports{});
    });
    EXPECT_GT(refusals, 20);
    EXPECT_GE(lost, 9);
  });
}

// A result that has failed to come may still be on its way.
TEST(OffloadWholeMatrix, LeavesNoCardThatCouldWriteLater) {
  with_cards({}, 1, {}, [] {
    start_cards();
    keep_reports();
    control().setup.fault_in = "HULBufferRead";
    CASE(dgeqlf, 20, 10, x.matrix(20, 10), x.vector(10), WORK).check();
    EXPECT_EQ(counters().faults, 1);
    EXPECT_EQ(control().processes, 0);
  });
}

TEST(OffloadWholeMatrix, WaitsForATallMatrixNoLongerThanItsWorkAsks) {
  with_cards({.fault_in = "jorv_lapack_ao_dgeqlf_card", .fault = Fault::Hang}, 1, {}, [] {
    start_cards();
    offload::usual_patience = 0.05;
    const Case tall = CASE(dgeqlf, 50000, 2, x.matrix(50000, 2), x.vector(2), WORK);
    EXPECT_EQ(tall.check(), std::nullopt);
  });
}

TEST(OffloadWholeMatrix, PassesComplaintsOnOrLeavesThemToTheHost) {
  // clang-format off
  const std::tuple<Case, std::optional<idx>, Reports> table[] = {
      {CASE(dgehrd, 9, 1, 9, x.matrix(9, 9), x.vector(8), x.work.data(), 1), -8, failure_of("DGEHRD")},
      {CASE(dgehrd, 9, 0, 9, x.matrix(9, 9), x.vector(8), WORK), -2, {}},
      {CASE(dsyevd, 'V', 'L', 9, x.matrix(9, 9), x.vector(9), WORK, x.iwork.data(), 1), -10, failure_of("DSYEVD")},
      {CASE(dsyevd, 'V', 'L', 9, x.matrix(9, 9), x.vector(9), WORK, x.iwork.data(), -1), {}, {}},
      {CASE(dsyevd, 'V', 'L', 9, x.matrix(9, 9), x.vector(9), x.work.data(), -1, x.iwork.data(), plenty), {}, {}},
      {CASE(dgeqrf, 9, 9, x.matrix(9, 9), x.vector(9), x.work.data(), 9), {}, {}},  // too short once it is padded
      {CASE(dpotrf, 'X', 9, x.matrix(9, 9)), {}, {}}};
  // clang-format on
  with_cards({}, 1, {}, [&] {
    start_cards(), keep_reports();
    for (const auto& [c, info, reported] : table) {
      EXPECT_EQ(c.check(), info) << c.name;
      EXPECT_EQ(std::exchange(reports, {}), reported) << c.name;
    }
    const Case padded = CASE(dgetrf, 9, 9, x.matrix(9, 9), x.integers(9));
    const NoMemory refused;
    EXPECT_EQ(padded.check(), std::nullopt);
    clean_tasks("");
  });
}

TEST(OffloadWholeMatrix, PadsItsLeadingDimensions) {
  for (const auto [rows, ld] :
       {std::pair{2000, 2560}, {6144, 6720}, {8000, 8064}, {8192, 9024}, {10048, 10624}})
    EXPECT_EQ(whole::card_ld(rows), ld);
}

TEST(OffloadWholeMatrix, PaysFromItsSizeAndRateOn) {
  using namespace whole;
  const auto ld = [](idx rows) { return DMat{nullptr, rows}; };
  const idx big = 9000;
  // clang-format off
  const std::pair<idx, std::function<Call(idx)>> sizes[] = {
      {6144, [&](idx n) { return dpotrf('L', n, {}); }},
      {8192, [&](idx n) { return dgetrf(big, n, {}, {}); }},
      {8192, [&](idx n) { return dgeqrf(n, big, {}, {}, {}, 1); }},
      {2000, [&](idx n) { return dgelqf(n, big, {}, {}, {}, 1); }},
      {2000, [&](idx n) { return dormqr('L', 'N', big, big, n, ld(big), {}, {}, {}, 1); }},
      {2000, [&](idx n) { return dormql('L', 'N', big, big, big, ld(n), {}, {}, {}, 1); }},
      {2000, [&](idx n) { return dorgqr(big, n, 1, {}, {}, {}, 1); }},
      {2000, [&](idx n) { return dsytrd('L', n, {}, {}, {}, {}, {}, 1); }},
      {2000, [&](idx n) { return dsygst(1, 'L', big, {}, ld(n)); }},
      {2000, [&](idx n) { return dsyevd('N', 'L', n, {}, {}, {}, 1, {}, 1); }},
      {2000, [&](idx n) { return dgehrd(n, 1, n, {}, {}, {}, 1); }},
      {2000, [&](idx n) { return dorghr(n, 1, n, {}, {}, {}, 1); }},
      {2000, [&](idx n) { return dgeev('N', 'N', n, {}, {}, {}, {}, {}, {}, 1); }},
      {2000, [&](idx n) { return dgebrd(n, big, {}, {}, {}, {}, {}, {}, 1); }},
      {2000, [&](idx n) { return dgesvd('N', 'N', big, n, {}, {}, {}, {}, {}, 1); }}};
  // clang-format on
  with_cards({.megahertz = 9000, .threads = 240}, 1, {}, [&] {
    EXPECT_FALSE(pays(1, dpotrf('L', big, {})));  // nobody has started the cards
    start_cards();
    for (const auto& [least, call] : sizes)
      EXPECT_TRUE(pays(1, call(least)) && !pays(1, call(least - 1))) << call(1).name;
    for (const int32_t device : {-1, 0, 2, 33}) EXPECT_FALSE(pays(device, dpotrf('L', big, {})));
  });
  // A card with four times the host's rate pays for Cholesky from order 6608 on.
  for (const double times : {1.68, 1.72, 4.0})
    with_cards({}, 1, {"ORQ_OMP_NUM_THREADS=1"}, [&] {
      control().setup.megahertz = unsigned(times * offload::peak_rate(0, 0, 1) / 4e6);
      start_cards();
      EXPECT_EQ(pays(1, dgehrd(big, 1, big, {}, {}, {}, 1)), times > 1.7);
      EXPECT_FALSE(pays(1, dpotrf('L', 6500, {})));
      EXPECT_EQ(pays(1, dpotrf('L', 6700, {})), times == 4);
    });
}

// One reflector keeps a call of full size cheap: Q = I - v v' with v = e1 + e2 exchanges and negates them.
TEST(OffloadWholeMatrix, EntriesUseTheCardOrTheHost) {
  with_cards({.megahertz = 9000, .threads = 240}, 1, {"JORV_ORQ_MAX_MEMORY=64"}, [] {
    start_cards();
    for (const auto [n, fault, tasks] :
         {std::tuple<idx, const char*, int>{2000, "", 1}, {1999, "", 0}, {2000, "HULEventWait", 1}}) {
      Values a(n * n), work(n);
      double tau = a[1] = 1;
      idx k = 1, info = 7;
      control().setup.fault_in = fault;
      jorv_lapack_ao_dorgqr_offload(1, &n, &n, &k, a.data(), &n, &tau, work.data(), &n, &info);
      EXPECT_EQ((Values{double(info), a[0], a[1], a[n], a.back()}), (Values{0, 0, -1, -1, 1}));
      EXPECT_EQ(std::exchange(counters().tasks["jorv_lapack_ao_dorgqr_card"], 0), tasks);
    }
    const idx n = 6144;  // more than the card may hold
    idx info = 7;
    EXPECT_EQ(jorv_lapack_ao_dpotrf_offload(1, "L", &n, nullptr, &n, &info), -1);
    EXPECT_EQ(info, 7);
  });
}

}  // namespace
