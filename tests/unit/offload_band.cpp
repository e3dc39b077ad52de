// The reduction to band form with the rest of the matrix on a simulated card.
#include "lapack/kernel/band_reduction/two_stages.hpp"
#include "support/coprocessor.hpp"
#include "support/dense.hpp"
#include "support/fortran.hpp"
#include "support/guarded.hpp"
#include "support/no_memory.hpp"

extern "C" {
// The parameter lists are left empty and the arguments go through fortran::call, so the compiler
// checks neither their number nor their types against the routines.
int32_t jorv_lapack_dsyrdb_offload(), jorv_lapack_ao_dsyrdb(), jorv_lapack_ao_dsyrdb2();
void dsterf_();
}

namespace {

using namespace coprocessor;
using dense::Matrix;
using Values = std::vector<double>;

const char* const worker = "dsyrdb_worker";

// One reduction of order n to band width kd. A width below kd means a work area that only holds
// that smaller band, which the routine has to accept.
struct Reduction {
  char jobz, uplo;
  int n, kd, width = kd, gap = 3;

  // The eigenvalues are the host's, Q' A Q is the tridiagonal matrix, and nothing beside A is touched.
  void check() const {
    SCOPED_TRACE(testing::Message() << jobz << uplo << " n " << n << " kd " << kd << " width " << width);
    const Matrix half = dense::random(n, n, n), a(half + transposed(half));
    const idx ld = n + gap, best = idx(lapack::best_work_of_dsyrdb(jobz != 'N', n, kd));
    // For n = 46 and width 6 this gives (3 * 6 + 5) * 46 = 1058 numbers. The routine still has to
    // report the best size for kd in work[0].
    const idx lwork = width < kd ? (3 * width + 5) * n : best;
    // Everything but the named triangle is NaN, work area included, so reading the other triangle
    // or the gap would spoil the results.
    Values stored((n - 1) * ld + n, NAN), d(n), e(n), tau(n), work(lwork, NAN);
    for (int j = 0; j < n; ++j)
      for (int i = uplo == 'L' ? j : 0; i <= (uplo == 'L' ? n - 1 : j); ++i) stored[i + j * ld] = a(i, j);
    Guarded memory(stored.size());
    double* const r = memory.hold(stored);
    // For 'U' the transformations are applied to what Q holds, so starting from the identity
    // yields Q itself. For 'V' it comes back in place of A.
    Matrix q = dense::identity(n);
    idx info = 7;
    const int32_t result = fortran::call(jorv_lapack_dsyrdb_offload, jobz, uplo, idx(n), idx(kd), r, ld, d, e,
                                         tau, q, idx(n), work, lwork, &info);
    EXPECT_EQ((Values{double(result), double(info), work[0]}), (Values{0, 0, double(best)}));
    // The gap between columns must stay NaN for each jobz. The other triangle must too, except for
    // 'V', where Q fills the square.
    for (idx i = 0; i < idx(stored.size()); ++i)
      if (i % ld >= n || (jobz != 'V' && std::isnan(stored[i]))) ASSERT_TRUE(std::isnan(r[i])) << i;

    if (jobz == 'V') q = dense::made_of(n, n, [&](int i, int j) { return r[i + j * ld]; });
    // Built before dsterf_ runs, because that overwrites d and e with its own results.
    const Matrix t = dense::made_of(n, n, [&](int i, int j) {
      return i == j ? d[i] : std::abs(i - j) == 1 ? e[min(i, j)] : 0;
    });
    if (jobz != 'N') EXPECT_LT(ratio(a * q - q * t, n * norm(a)) + orthogonality(q), 30);
    Values host_d(n), host_e(n);
    // The host works in `stored` itself, so this has to follow the comparison with it above. It
    // reuses tau and work, which have been judged by then.
    lapack::dsyrdb('N', uplo, n, kd, {stored.data(), ld}, host_d.data(), host_e.data(), tau.data(), {},
                   work.data(), lwork);
    int failed;
    // dsterf_ returns the eigenvalues in ascending order, so they can be compared one by one.
    fortran::call(dsterf_, n, d, e, &failed), fortran::call(dsterf_, n, host_d, host_e, &failed);
    for (int i = 0; i < n; ++i) ASSERT_NEAR(d[i], host_d[i], 1e-12);
  }
};

TEST(OffloadBand, GivesTheHostsEigenvalues) {
  // For the five shapes n - kd - 1 is 32 = 4 * 8, 51 = 4 * 12 + 3, 36 = 6 * 6, 40 = 5 * 7 + 5, and
  // 1.
  for (const Variables& variables : {Variables{}, Variables{"JORV_ORQ_MAX_MEMORY=1"}})
    with_cards({}, 2, variables, [] {
      start_cards();
      // n - kd - 1 is a multiple of the width or not; the last case has one panel.
      for (const auto [n, kd, width, gap] :
           {std::array{41, 8, 8, 3}, {64, 12, 12, 0}, {46, 9, 6, 1}, {50, 9, 7, 3}, {30, 28, 28, 2}})
        for (const char uplo : {'L', 'U'})
          for (const char jobz : {'N', 'V', 'U'}) {
            ++control().setup.seed;
            Reduction{jobz, uplo, n, kd, width, gap}.check();
            // One task serves the whole reduction, and panels and updates are exchanged while it
            // runs.
            EXPECT_EQ(clean_tasks(worker), 1);
          }
      EXPECT_GT(counters().transfers_during_task, 0);
    });
}

TEST(OffloadBand, LeavesACardWithoutAShareAlone) {
  with_cards({.engines = 2}, 1, {"JORV_ORQ_0_WORKDIVISION=0"}, [] {
    start_cards();
    Reduction{'V', 'L', 41, 8}.check();
    // The share of card 0 decides: at zero the reduction stays on the host, and card 1 is not
    // taken instead.
    EXPECT_EQ(counters().calls, 0);
  });
}

TEST(OffloadBand, EndsRightWhateverFails) {
  // The lower bound guards the sweep itself, which would otherwise pass if it ended after a few
  // faults.
  for (const Reduction& reduction : {Reduction{'V', 'L', 25, 6}, Reduction{'U', 'U', 20, 6, 5}})
    with_cards({}, 1, {}, [&] { EXPECT_GT(sweep_faults([&] { reduction.check(); }), 90); });
}

TEST(OffloadBand, AbandonsACardWhoseTaskHasEnded) {
  with_cards({.skip = true}, 1, {}, [] {
    // With `skip` the task does none of its work, so the host has to notice its end instead of
    // waiting for data, and still finish the reduction.
    start_cards();
    Reduction{'V', 'U', 30, 8}.check();
    EXPECT_FALSE(offload::is_running_card(1));
  });
}

TEST(OffloadBand, StaysOnTheHostWithoutMemory) {
  // A matrix of order 60 takes 60 * 60 * 8 = 28800 bytes and exceeds 16K, while order 20 takes
  // 3200 and fits.
  with_cards({}, 1, {"JORV_ORQ_MAX_MEMORY=16K"}, [] {
    start_cards();
    Reduction{'V', 'L', 60, 8}.check();
    {
      const NoMemory refused;
      Reduction{'N', 'U', 20, 4}.check();
    }
    EXPECT_EQ(clean_tasks(worker), 0);
    // The same reduction as under NoMemory now reaches the card, so a refused allocation has no
    // lasting effect.
    Reduction{'N', 'U', 20, 4}.check();
    EXPECT_EQ(clean_tasks(worker), 1);
  });
}

TEST(OffloadBand, KeepsItsOwnProductsFromTheBusyCard) {
  // These settings make the small products inside the reduction eligible for the card that is
  // already running its task.
  with_cards({}, 2, {"JORV_ORQ_THRESHOLDS_DGEMM=always", "JORV_ORQ_WORKDIVISION=1"}, [] {
    start_cards();
    Reduction{'U', 'L', 100, 20}.check();
    EXPECT_EQ(clean_tasks(worker), 1);
  });
}

TEST(OffloadBand, EntriesOpenAFrameFromTheirSizesOn) {
  with_cards({}, 2, {"OFFLOAD_ENABLE_YSEL=1"}, [] {
    // A query with lwork = -1 writes only the best size, so `best` can stand in for all the
    // arrays. The size is (3 * band + 5) * n: 520000 for n = 8000 means 65, hence band 20.
    const auto band_of_query = [](int32_t (*entry)(), idx n, idx kd) {
      double best = 0;
      idx info = 7;
      EXPECT_EQ(fortran::call(entry, 'N', 'L', n, kd, &best, n, &best, &best, &best, &best, n, &best, idx(-1),
                              &info),
                0);
      return (best / n - 5) / 3;
    };
    reservations();
    for (const auto entry : {jorv_lapack_ao_dsyrdb, jorv_lapack_ao_dsyrdb2})
      EXPECT_EQ((Values{band_of_query(entry, 7999, 20), band_of_query(entry, 8000, 19)}), (Values{20, 19}));
    EXPECT_EQ(reservations().tries, 0);
    // Both limits are met from here on, 8000 for n and 20 for kd. The first entry keeps the
    // caller's band, the second answers with 64 unless the reservation is refused. Each of the
    // three queries tries once.
    EXPECT_EQ(band_of_query(jorv_lapack_ao_dsyrdb, 8000, 20), 20);
    EXPECT_EQ(band_of_query(jorv_lapack_ao_dsyrdb2, 8000, 20), 64);
    reservations().refuse = true;
    EXPECT_EQ(band_of_query(jorv_lapack_ao_dsyrdb2, 8000, 20), 20);
    EXPECT_EQ(reservations().tries, 3);
  });
}

// The card's own band is 40 here. The query and the call may meet different answers of the frame.
TEST(OffloadBand, NeverTakesABandThatTheWorkAreaCannotHold) {
  with_cards({}, 1, {"OFFLOAD_ENABLE_YSEL=1"}, [] {
    const idx n = 150;
    // First the query met a frame and the call does not: the area holds band 40, (3 * 40 + 5) *
    // 150 = 18750 numbers, though kd = 100 would need 45750. Then the reverse: 9750 numbers for
    // band 20, too few for the card's 40.
    for (const auto [kd, refused] : {std::pair<idx, bool>{100, true}, {20, false}}) {
      reservations().refuse = refused;
      const idx lwork = idx(lapack::best_work_of_dsyrdb(false, n, min(kd, 40)));
      Guarded memory(lwork);
      double* const work = memory.hold(Values(lwork));
      Matrix a = dense::random(n, n);
      Values d(n), e(n), tau(n);
      const lapack::TwoStageProblem problem{'N',      Lower,      n,  kd,   {a.data(), n}, d.data(),
                                            e.data(), tau.data(), {}, work, lwork};
      EXPECT_EQ(lapack::offload_two_stages(problem, true), 0);
      EXPECT_EQ(work[0], lwork);
      EXPECT_EQ(clean_tasks(worker), !refused);
    }
  });
}

TEST(OffloadBand, PacksNineSlots) {
  std::vector<int64_t> block(10, 77);
  EXPECT_EQ(lapack::dsyrdb_host_pack(block.data(), 'v', char(-56), 3, 4, 5, 6, 7, 8, 9), 0);
  // The fourth argument lands in the ninth slot, the negative character keeps its sign when
  // widened, and the 77 shows that nothing is written past the ninth.
  EXPECT_EQ(block, (std::vector<int64_t>{'v', -56, 3, 5, 6, 7, 8, 9, 4, 77}));
}

}  // namespace
