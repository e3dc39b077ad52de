// Offload as a program meets it: its report, what happens without cards, and the life of the process.
#include <regex>
#include <thread>

#include "serv/services.hpp"
#include "support/coprocessor.hpp"
#include "support/data.hpp"
#include "support/fortran.hpp"
#include "support/plain.hpp"

// Calls the BLAS and LAPACK entry points as a program would and holds the products against plain
// reference loops, so that a result must be right whether or not a card took part. Most cases go
// through one small product, and the count of finished worker tasks tells who did the work.
// Settings arrive as environment variables, and the body of a case then steers the simulated
// runtime through control(), counters() and reservations(). Later cases follow the life of the
// process through exit, fork and a new start, and the last two send larger or composite calls the
// same way.
extern "C" void dgemm_(), dsyr2k_(), dpotrf_();

namespace {

using namespace coprocessor;
using offload::status;

const char* const worker = "jorv_blas_dgemm_ao_worker";
// The product below has only 8 by 512 results, so the threshold is lifted to let it reach the
// cards. The share of 0.5 is for all cards together: two of them get 0.25 each.
const Variables eager{"JORV_ORQ_THRESHOLDS_DGEMM=always", "JORV_ORQ_WORKDIVISION=0.5"};

Variables eager_and(Variables more) {
  more.insert(more.begin(), eager.begin(), eager.end());
  return more;
}

// The operands are small integers, so both results are exact and == is fair however the work was
// split. With beta = -1 the old C counts too, so a block updated twice or not at all shows up.
bool product_is_right() {
  constexpr int m = 8, n = 512, k = 16;
  const std::vector<double> a = integers(m * k, 1), b = integers(k * n, 2);
  std::vector<double> c = integers(m * n, 3), right = c;
  plain::xdgemm(Trans, NoTrans, m, n, k, 2, {a.data(), k}, {b.data(), k}, -1, {right.data(), m});
  fortran::call(dgemm_, 'c', 'n', m, n, k, 2.0, a, k, b, k, -1.0, c, m);
  return c == right;
}

// With its times blanked out.
std::string report_of_a_product() {
  testing::internal::CaptureStdout();
  const bool right = product_is_right();
  const std::string text = testing::internal::GetCapturedStdout();
  // Checked after the capture has ended, because a failure message printed earlier would become
  // part of the report.
  EXPECT_TRUE(right);
  // Asking for six decimals leaves the shares, which have two, and the byte counts as they are.
  return std::regex_replace(text, std::regex("\t[0-9]+\\.[0-9]{6} "), "\tT ");
}

TEST(Offload, ReportsEachCall) {
  with_cards({.engines = 2}, 4, eager_and({"OFFLOAD_REPORT=2", "JORV_ORQ_1_WORKDIVISION=0"}), [] {
    // Of the 0.5 each card would get 0.25, but card 1 is set to 0, so the host keeps 0.75. Card 0
    // computes 128 of the 512 columns: it receives A and its part of B, (8 * 16 + 16 * 128) * 8 =
    // 17408 bytes, and returns 8 * 128 * 8 = 8192. C is not sent, although beta is not zero.
    const std::string all =
        "[JORV] [ORQ --] [AO Function]\tDGEMM\n"
        "[JORV] [ORQ --] [AO DGEMM Workdivision]\t0.75 0.25 0.00\n"
        "[JORV] [ORQ 00] [AO DGEMM CPU Time]\tT seconds\n"
        "[JORV] [ORQ 00] [AO DGEMM ORQ Time]\tT seconds\n"
        "[JORV] [ORQ 00] [AO DGEMM CPU->ORQ Data]\t17408 bytes\n"
        "[JORV] [ORQ 00] [AO DGEMM ORQ->CPU Data]\t8192 bytes\n"
        "[JORV] [ORQ 01] [AO DGEMM CPU Time]\tT seconds\n"
        "[JORV] [ORQ 01] [AO DGEMM ORQ Time]\tT seconds\n"
        "[JORV] [ORQ 01] [AO DGEMM CPU->ORQ Data]\t0 bytes\n"
        "[JORV] [ORQ 01] [AO DGEMM ORQ->CPU Data]\t0 bytes\n";
    EXPECT_EQ(report_of_a_product(), all);
    EXPECT_EQ(report_of_a_product(), all);
    offload::set_report_level(1);
    EXPECT_EQ(report_of_a_product(), std::regex_replace(all, std::regex(".*bytes\n"), ""));
    EXPECT_EQ(offload::set_report_switch(0), 1);
    EXPECT_EQ(report_of_a_product(), "");
    // Four products, one task each on card 0. Silencing the report does not keep the work from the
    // card.
    EXPECT_EQ(clean_tasks(worker), 4);
    offload::set_report_switch(1);
    control().setup.fault_in = "HULBufferCreate";  // no card has worked
    EXPECT_EQ(report_of_a_product(), "");
  });
}

TEST(Offload, LeavesTheWorkToTheHostWithoutCards) {
  const std::function<void()> lacks[] = {
      [] {},  // no runtime
      [] { load<Control>("other_version/libhul_host.so.0", "coprocessor_control"); },
      [] { control().setup.engines = 0; }, [] { control(), unsetenv("JORVROOT"); }};
  for (const auto& lack : lacks) {
    alone(enabled(2, eager), [&] {
      lack();
      // The first product runs into the lack, the second finds the failure already recorded. Both
      // must be right.
      EXPECT_TRUE(product_is_right() && product_is_right());
      EXPECT_EQ(status, offload::Failed);
    });
    alone(enabled(2, eager_and({"JORV_ORQ_DISABLE_HOST_FALLBACK=1"})), [&] {
      lack();
      // A death test matches standard error, but the message goes to standard output, so
      // descriptor 1 is pointed at descriptor 2 first.
      EXPECT_EXIT((dup2(2, 1), product_is_right()), testing::KilledBySignal(SIGABRT),
                  "^AO library failed to initialize!\n");
    });
  }
}

TEST(Offload, AsksNothingOfTheCardsWhileItIsOff) {
  with_cards({}, 2, eager_and({"JORV_ORQ_ENABLE=0"}), [] {
    EXPECT_TRUE(product_is_right());
    EXPECT_EQ(counters().calls, 0);
  });
}

TEST(Offload, ReservesTheCardsThatItUses) {
  const Variables variables = eager_and({"OFFLOAD_ENABLE_YSEL=1", "JORV_ORQ_0_WORKDIVISION=0"});
  with_cards({.engines = 2}, 3, variables, [] {
    // A refusal sends only the product at hand to the host; the third round is on a card again.
    // Nothing may stay reserved after a call, and the card without a share is asked for with 0.
    for (const bool refuse : {false, true, false}) {
      reservations().refuse = refuse;
      EXPECT_TRUE(product_is_right());
      EXPECT_EQ(clean_tasks(worker), !refuse);
      EXPECT_EQ(reservations().held, 0);
      EXPECT_EQ(reservations().last_requests, (std::vector{0, 2}));
    }
  });
  with_cards({.engines = 2}, 3, variables, [] {  // nobody lends them
    EXPECT_TRUE(product_is_right());
    EXPECT_EQ(clean_tasks(worker), 1);
  });
}

TEST(Offload, TakesOneCallAtATime) {
  with_cards({}, 2, eager, [] {
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
      threads.emplace_back([] {
        for (int call = 0; call < 20; ++call) EXPECT_TRUE(product_is_right());
      });
    for (std::thread& thread : threads) thread.join();
    // How many of the 160 products reach the card depends on timing, so only one is demanded.
    EXPECT_GT(clean_tasks(worker), 0);
  });
}

// An offloaded factorization of pages that are never touched, up to its first report. Returns INFO.
int factor_until(void (*at_report)()) {
  // Static because the progress handler is a plain function pointer, and its lambda can capture
  // nothing.
  static void (*action)();
  action = at_report;
  serv::set_progress([](const int*, const int*, const char*, int) { return action(), 1; });
  constexpr int n = 6144;
  double* const a = static_cast<double*>(std::calloc(n * n, sizeof(double)));
  // Only the first 240 pivots are set. A factorization that ran on past them would meet a zero
  // pivot and end with a positive INFO, so the handler has to stop it by returning 1.
  for (int i = 0; i < 240; ++i) a[i * (n + 1)] = 4;
  int info = -99;
  fortran::call(dpotrf_, 'L', n, a, n, &info);
  // The pivot 4 becomes 2; a second pass over it would leave the root of 2.
  EXPECT_EQ(a[0], 2);  // nothing was factored twice
  std::free(a);
  return info;
}

TEST(Offload, LeavesACallFromTheProgressHandlerToTheHost) {
  with_cards({}, 2, eager_and({"JORV_ORQ_MAX_MEMORY=100"}), [] {
    static int reports = 0;
    const auto multiply = [] {
      ++reports;
      // Proves that the factorization holds card memory at this moment, so the inner product
      // really meets a card in use.
      EXPECT_EQ(control().device_buffers, 1);
      EXPECT_TRUE(product_is_right());
    };
    EXPECT_EQ(factor_until(multiply), 0);
    EXPECT_EQ(reports, 1);
    EXPECT_EQ(clean_tasks(worker), 0);
    EXPECT_TRUE(product_is_right());
    EXPECT_EQ(clean_tasks(worker), 1);
  });
}

TEST(Offload, EndsWithTheProcess) {
  const auto exit_with_cards_left = [](bool inside_a_call, const char* hangs = "") {
    // Exit handlers run in reverse order of registration, so this one must be registered before
    // the cards start. It replaces the codes 8 and 9 by the number of card processes still alive.
    std::atexit([] { std::_Exit(control().processes); });  // runs after the library's
    start_cards();
    // Set only after the start, so that the hang strikes the calls made while the process ends.
    control().setup.fault = Fault::Hang, control().setup.fault_in = hangs;
    if (inside_a_call) factor_until([] { std::exit(8); });
    std::exit(9);
  };
  with_cards({.engines = 2}, 1, {"JORV_ORQ_MAX_MEMORY=100"}, [&] {
    EXPECT_EXIT(exit_with_cards_left(false), testing::ExitedWithCode(0), "");
    for (const char* call : {"HULPipelineRunFunction", "HULEventWait", "HULPipelineDestroy"})
      EXPECT_EXIT(exit_with_cards_left(false, call), testing::ExitedWithCode(0), "") << call;
    // Leaving from inside a call does not take the cards down: both processes are still there,
    // hence 2.
    EXPECT_EXIT(exit_with_cards_left(true), testing::ExitedWithCode(2), "");
  });
}

TEST(Offload, SurvivesAForkAndANewStart) {
  with_cards({}, 1, eager_and({"JORV_ORQ_MAX_MEMORY=1"}), [] {
    // Registered before the fork, so the child inherits it and ends with 0 only if it made no call
    // to the cards of its parent.
    std::atexit([] { std::_Exit(counters().calls == 0 ? 0 : 1); });
    start_cards();
    EXPECT_EXIT(product_is_right() ? (offload::finalize(), std::exit(0)) : std::abort(),
                testing::ExitedWithCode(0), "");
    // The first round uses the cards started above. The second has only its own product to start
    // them again, which the status Requested allows.
    for (int start = 0; start < 2; ++start) {
      EXPECT_TRUE(product_is_right());
      EXPECT_EQ(clean_tasks(worker), 1);
      stop_cards();
      EXPECT_EQ(status, offload::Requested);
    }
  });
}

// Through the real thresholds, tiles and granules.
TEST(Offload, StreamsALargeProduct) {
  with_cards({}, 2, {"JORV_HOST_WORKDIVISION=0"}, [] {
    constexpr int m = 4100, n = 1300, k = 260;
    const std::vector<double> a = integers(m * k, 1), b = integers(k * n, 2), x = integers(n, 3);
    // With beta = 0 the old C must not be read; a NaN that survives would spread into cx and fail
    // the comparison.
    std::vector<double> c(m * n, NAN), bx(k), abx(m), cx(m);
    fortran::call(dgemm_, 'N', 'N', m, n, k, 1.0, a, m, b, k, 0.0, c, m);
    EXPECT_EQ(clean_tasks(worker), 2);
    // Compares C x with A (B x), which takes three matrix-vector products instead of a second full
    // product. Integers keep both sides exact.
    plain::xdgemv(NoTrans, k, n, 1, {b.data(), k}, {x.data()}, 0, {bx.data()});
    plain::xdgemv(NoTrans, m, k, 1, {a.data(), m}, {bx.data()}, 0, {abx.data()});
    plain::xdgemv(NoTrans, m, n, 1, {c.data(), m}, {x.data()}, 0, {cx.data()});
    EXPECT_TRUE(cx == abx);
  });
}

// An update is cut so that one product, and another one on the same block of C, may go to the cards.
TEST(Offload, SharesTheProductsOfAnUpdate) {
  with_cards({}, 2, eager_and({"JORV_DEBUG_CPU_TYPE=3"}), [] {
    constexpr int n = 600, k = 20;
    const std::vector<double> a = integers(n * k, 1), b = integers(n * k, 2);
    std::vector<double> c = integers(n * n, 3), right = c;
    plain::xdsyr2k(Lower, NoTrans, n, k, 2, {a.data(), n}, {b.data(), n}, -1, {right.data(), n});
    fortran::call(dsyr2k_, 'L', 'N', n, k, 2.0, a, n, b, n, -1.0, c, n);
    // The whole square is compared, so the upper triangle must have stayed as it was.
    EXPECT_TRUE(c == right);
    EXPECT_EQ(clean_tasks(worker), 2);
  });
}

}  // namespace
