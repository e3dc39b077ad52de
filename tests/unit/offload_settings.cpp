// What decides whether a call is offloaded, and who gets how much of it.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "blas/drivers.hpp"
#include "blas/thread/offload.hpp"
#include "offload/card.hpp"
#include "support/coprocessor.hpp"

namespace {

using namespace coprocessor;
using namespace offload;

TEST(OffloadSettings, AreReadFromTheEnvironment) {
  using Ask = std::vector<double> (*)();
  const Ask shares = [] { return std::vector{fraction(0), fraction(1), fraction(2)}; };
  const Ask kib = [] { return std::vector{double(memory_limit(1)), double(memory_limit(2))}; };
  const Ask gib = [] {
    return std::vector{*Card{1}.usable_bytes() / 0x1p30, *Card{2}.usable_bytes() / 0x1p30};
  };
  const Ask threads = [] { return std::vector{double(thread_count(1)), double(thread_count(2))}; };
  const Ask state = [] { return std::vector{double(status), double(report_level())}; };
  const struct {
    Variables variables;
    Ask ask;
    std::vector<double> answer;
  } cases[] = {{{"JORV_ORQ_ENABLE=0x1", "OFFLOAD_REPORT=2"}, state, {Requested, 2}},
               {{"JORV_ORQ_ENABLE=4294967296", "OFFLOAD_REPORT=3"}, state, {Requested, 0}},
               {{"JORV_ORQ_ENABLE=1x", "OFFLOAD_REPORT=1"}, state, {Off, 0}},
               {{"JORV_ORQ_ENABLE=" + std::string(63, '0') + "1"}, state, {Off, 0}},
               {{"JORV_ORQ_WORKDIVISION=0.5"}, shares, {-1, 0.25, 0.25}},
               {{"JORV_ORQ_WORKDIVISION=0.5", "JORV_ORQ_1_WORKDIVISION=0.5"}, shares, {-1, 0.25, 0.5}},
               {{"JORV_ORQ_WORKDIVISION=0.5", "JORV_ORQ_0_WORKDIVISION=half"}, shares, {-1, -1, 0.25}},
               {{"JORV_ORQ_WORKDIVISION=nan", "JORV_HOST_WORKDIVISION=-0.5"}, shares, {-1, -1, -1}},
               {{"JORV_HOST_WORKDIVISION=2", "JORV_ORQ_0_WORKDIVISION=0.5"}, shares, {1, 0, -1}},
               {{"JORV_HOST_WORKDIVISION=0.25", "JORV_ORQ_1_WORKDIVISION=inf"}, shares, {-1, -1, 1}},
               {{"JORV_HOST_WORKDIVISION=0.75", "JORV_ORQ_0_WORKDIVISION=0.5"}, shares, {0.75, 0.25, -1}},
               {{"JORV_HOST_WORKDIVISION=0.25", "JORV_ORQ_WORKDIVISION=0.25"}, shares, {-1, 0.125, 0.125}},
               {{"JORV_ORQ_MAX_MEMORY=8Gb", "JORV_ORQ_1_MAX_MEMORY=512"}, kib, {8 << 20, 512 << 10}},
               {{"JORV_ORQ_0_MAX_MEMORY=0x10k", "JORV_ORQ_1_MAX_MEMORY=1t"}, kib, {16, 1 << 30}},
               {{"JORV_ORQ_MAX_MEMORY=G", "JORV_ORQ_1_MAX_MEMORY=0"}, kib, {-1, -1}},
               {{"JORV_ORQ_0_MAX_MEMORY=16777216T", "JORV_ORQ_1_MAX_MEMORY=-1"}, gib, {6, 6}},
               {{"JORV_ORQ_0_MAX_MEMORY=1G"}, gib, {1, 6}},
               {{"ORQ_0_OMP_NUM_THREADS=120"}, threads, {120, 60}},
               {{"ORQ_OMP_NUM_THREADS=010", "ORQ_1_OMP_NUM_THREADS=7 "}, threads, {8, 60}}};
  for (const auto& c : cases)
    with_cards({.engines = 2}, 1, c.variables, [&] {
      read_environment();
      EXPECT_EQ(c.ask(), c.answer);
    });
}

TEST(OffloadSettings, ReachTheCardsAtTheirStart) {
  const auto told = [](int engine) {
    Threading threading;
    std::memcpy(&threading, &control().last_worker_message.at(engine)[264], 1028);
    return std::pair(std::string(threading.setting), threading.threads);
  };
  const std::string list(1023, 'x');
  with_cards({.engines = 3}, 1, {"ORQ_1_KMP_AFFINITY=compact", "ORQ_2_KMP_AFFINITY=" + list}, [&] {
    EXPECT_EQ(set_thread_count(9, 2), 0);
    set_fraction(1, 0.5), set_memory_limit(64, 1);
    start_cards();
    EXPECT_EQ(told(0),
              std::pair(std::string("KMP_AFFINITY=explicit,proclist=[1-60:1],granularity=fine"), 60));
    EXPECT_EQ(told(1), std::pair(std::string("KMP_AFFINITY=compact"), 9));
    EXPECT_EQ(told(2).first, ("KMP_AFFINITY=" + list).substr(0, 1023));
    EXPECT_EQ(set_thread_count(5, 2), -1);
    EXPECT_EQ(fraction(1), automatic);  // the environment has replaced it, even unset
    EXPECT_EQ(memory_limit(1), 64);
  });
}

TEST(OffloadDivision, EstimatesTransfersAndRates) {
  EXPECT_EQ(transfer_time(1, 0, false), 0);
  EXPECT_DOUBLE_EQ(transfer_time(1, 100, true), 1024 / 1e7);
  EXPECT_DOUBLE_EQ(transfer_time(1, 1536, false), 1536 / 2e7 + 1536 / 4e9);
  EXPECT_NEAR(transfer_time(1, 1 << 30, true), 0x1p30 / 3.7e9, 1e-9);
  EXPECT_EQ(transfer_time(1, UINT64_MAX, false), INFINITY);
  with_cards({.megahertz = 1100, .threads = 244}, 1, {}, [] {
    EXPECT_EQ((std::vector{peak_rate(1, 0, -1), peak_rate(1, 1, 1), peak_rate(1, 2, 1), peak_rate(2, 0, 1)}),
              (std::vector{1.056e12, 8.8e9, 0.0, 0.0}));
  });
}

TEST(OffloadDivision, LetsTheAutomaticDevicesFinishTogether) {
  constexpr double untouched = 9;
  const struct {
    std::vector<double> fractions, rates;
    int limit;
    double transfer;
    std::vector<double> shares;
  } cases[] = {{{-1, -1, 0}, {4, 4, 9}, 2, 1, {0.625, 0.375, untouched}},  // 10 / 4 = 6 / 4 + 1 seconds
               {{-1, -1, -1}, {4, 4, 4}, 3, 4, {1, 0, 0}},
               {{0.5, -1, -1}, {1, 3, 1}, 3, 4, {0.5, 0.375, 0.125}},
               {{-1, 0.25, -1}, {1, 1, 3}, 3, 4, {0.375, 0.25, 0.375}},
               {{-1, -1, -1}, {1, 2, 6}, 2, 1, {untouched, 0.25, 0.75}},
               {{-1, -1, -1}, {1, 2, 2}, 1, 1, {untouched, 1, untouched}}};
  for (const auto& c : cases)
    with_cards({.engines = 2}, 1, {}, [&] {
      for (int device = 0; device < 3; ++device) set_fraction(device, c.fractions[device]);
      const int32_t enabled[table_size] = {1, 1, 1};
      std::vector<double> shares(3, untouched);
      calculate_shares(c.limit, enabled, c.rates.data(), shares.data(), 16, c.transfer);
      EXPECT_EQ(shares, c.shares);
    });
}

// A card that computes nothing returns NaN, which shows its share of a product that nobody has set fractions
// for.
TEST(OffloadDivision, BalancesAProductWithItsTransfers) {
  with_cards({.skip = true}, 3, {}, [] {
    constexpr idx n = 1024;
    const std::vector<double> zeros(n * n);
    std::vector<double> c(n * n);
    const CMat a{zeros.data(), n};
    EXPECT_TRUE(blas::offload_dgemm({NoTrans, NoTrans, n, n, n, 1, a, a, 0, {c.data(), n}},
                                    {blas::OffloadPlan::ColumnStream, 4, 0.25}));
    const double share = double(std::ranges::count_if(c, [](double x) { return std::isnan(x); })) / (n * n);
    const double flops = 2.0 * n * n * n, host = 0.9 * peak_rate(0, 0, 1), card = 0.25 * 240e9;
    const double transfers = time_to_move(n * n) + 2 * time_to_move(4 * n);
    const double card_is_later = share * flops / card + transfers - (1 - share) * flops / host;
    EXPECT_NEAR(card_is_later, 0, 4.0 / n * flops * (1 / card + 1 / host));  // one granule
  });
}

// The report tells the shares before they are rounded to granules. Their transfers are only estimated.
TEST(OffloadDivision, BalancesTheRoutinesWithASquareOnOneSide) {
  with_cards({}, 3, {"OFFLOAD_REPORT=1"}, [] {
    constexpr idx k = 1024, n = 1024;
    std::vector<double> zeros(k * n), result(k * n);
    const CMat a{zeros.data(), k};
    const DMat b{result.data(), k};
    const auto expect_balanced = [](auto call, double flops, double of_host, double of_card, int moves) {
      testing::internal::CaptureStdout();
      const bool shared = call();
      const std::string report = testing::internal::GetCapturedStdout();
      ASSERT_TRUE(shared && report.find("Workdivision]") != report.npos);
      const double share = 1 - std::atof(&report[report.find("Workdivision]") + 13]);
      const double on_host = flops / (of_host * peak_rate(0, 0, 2)), on_card = flops / (of_card * 240e9);
      const double transfers = time_to_move(k * k) + moves * time_to_move(share * k * n);
      EXPECT_NEAR(share, (on_host - transfers) / (on_host + on_card), 0.03) << report;
    };
    expect_balanced([&] { return blas::offload_dtrsm(Left, Lower, NoTrans, Unit, k, n, 0, a, b); }, k * k * n,
                    0.9, 0.125, 2);
    expect_balanced([&] { return blas::offload_dtrmm(Left, Lower, NoTrans, Unit, k, n, 0, a, b); }, k * k * n,
                    0.9, 0.15, 2);
    expect_balanced([&] { return blas::offload_dsymm(Left, Lower, k, n, 0, a, a, 1, b); }, 2 * k * k * n, 0.8,
                    0.5, 3);
  });
}

// The reservation library sees each frame, and refuses it. All columns of an operand are the same zeros.
TEST(OffloadThresholds, AreMetFromBothSides) {
  static std::vector<double> in(6000), out(6000);
  const CMat a{in.data(), 0};
  const DMat c{out.data(), 0};
  using Call = std::function<void()>;
  const auto gemm = [&](idx m, idx n, idx k, Op ta = NoTrans, double alpha = 1) -> Call {
    return [=] { blas::dgemm(ta, NoTrans, m, n, k, alpha, a, a, 1, c); };
  };
  const auto sided = [&](auto routine, Side side, idx m, idx n) -> Call {
    return [=] { routine(side, Lower, NoTrans, Unit, m, n, 0, a, c); };
  };
  const auto symm = [&](idx m, idx n, double alpha) -> Call {
    return [=] { blas::dsymm(Left, Lower, m, n, alpha, a, a, 1, c); };
  };
  using blas::dtrmm, blas::dtrsm;
  const struct {
    std::string thresholds;
    std::vector<Call> tried, not_tried;
  } cases[] = {
      {"",
       {gemm(1281, 1281, 257), gemm(2049, 2049, 257, Trans)},
       {gemm(1280, 1281, 257), gemm(1281, 1280, 257), gemm(1281, 1281, 256), gemm(2048, 2049, 257, Trans)}},
      {"never",
       {sided(dtrsm, Right, 3072, 3072), sided(dtrmm, Left, 5120, 5120), sided(dtrmm, Right, 4096, 4096),
        symm(2048, 2048, 1)},
       {gemm(1281, 1281, 257), sided(dtrsm, Left, 3071, 3072), sided(dtrsm, Left, 3072, 3071),
        sided(dtrmm, Left, 5120, 5119), sided(dtrmm, Right, 4095, 4096), symm(2047, 2048, 1),
        symm(2048, 2048, 0)}},
      {"ALWAYS", {gemm(1, 1, 1)}, {gemm(2, 2, 0), gemm(2, 2, 2, NoTrans, 0)}},
      {"10, 20,3 and more", {gemm(11, 21, 4, Trans)}, {gemm(10, 21, 4), gemm(11, 20, 4), gemm(11, 21, 3)}},
      {"1,1", {}, {gemm(9, 9, 9)}},
      {"1,-1,1", {}, {gemm(9, 9, 9)}},
      {"1,1,4294967297", {}, {gemm(9, 9, 9)}},
      {"1,1,1" + std::string(123, ' '), {}, {gemm(9, 9, 9)}}};
  for (const auto& [thresholds, tried, not_tried] : cases)
    with_cards({}, 1, {"OFFLOAD_ENABLE_YSEL=1", "JORV_ORQ_THRESHOLDS_DGEMM=" + thresholds}, [&] {
      reservations().refuse = true;
      for (const Call& call : not_tried) call();
      EXPECT_EQ(reservations().tries + counters().calls, 0);
      for (const Call& call : tried) call();
      EXPECT_EQ(reservations().tries, int(tried.size()));
    });
}

}  // namespace
