// The reductions to tridiagonal and to standard form, of full, packed and band matrices.
#include <algorithm>

#include "base/views.hpp"
#include "support/child_rows.hpp"
#include "support/fortran.hpp"
#include "support/no_memory.hpp"
#include "support/spectra.hpp"
#include "support/threads.hpp"

extern "C" {
void dsytrd_(), dsytd2_(), dlatrd_(), dsptrd_(), dorgtr_(), dsygst_(), dsygs2_(), dspgst_(), dsbtrd_(),
    dsbgst_(), dpbstf_();
void jorv_lapack_dsytd3(), jorv_lapack_dlatdp(), jorv_lapack_dsyrdb(), jorv_lapack_dsbrdb(),
    jorv_lapack_dsbrdbm(), jorv_lapack_dlaeh2(), jorv_lapack_dlaewyc(), jorv_lapack_dlaewyi();
}

namespace {

using namespace spectra;
using fortran::call;

// The first test, since its children must be the first to use OpenMP.
TEST(ThreadLimit, TheChaseMakesDoWithASmallerTeam) {
  const auto same_bits = [] {
    const auto reduced = [](char vect, int n, int threads) {
      serv::set_dynamic(0), serv::set_num_threads(threads);
      const int kd = 17;
      Values de(2 * n);
      int info;
      call(dsbtrd_, vect, 'L', n, kd, dense::random(kd + 1, n), kd + 1, de, &de[n], Matrix(n, n), n,
           Values(n), &info);
      return de;
    };
    return Answers{reduced('N', 900, 8) == reduced('N', 900, 1),
                   reduced('V', 250, 8) == reduced('V', 250, 1)};
  };
  check({{{"OMP_THREAD_LIMIT=1", "KMP_WARNINGS=0"}, same_bits, {1, 1}},
         {{"OMP_THREAD_LIMIT=3", "KMP_WARNINGS=0"}, same_bits, {1, 1}}});
}

struct Reduction : testing::Test {
  Reduction() { use_threads(3); }
};

// A Q = Q T and Q' Q = I, tried on a few random vectors.
void expect_similar(const Matrix& a, const Matrix& q, const Matrix& t) {
  const Matrix x = dense::random(a.n, 3);
  EXPECT_LT(ratio(a * (q * x) - q * (t * x), a.n * norm(a) * norm(x)), 1);
  EXPECT_LT(ratio(transposed(q) * (q * x) - x, a.n * norm(x)), 3);
}
void expect_reduced(const Matrix& a, char uplo, Matrix reflectors, const Tridiagonal& t, const Values& tau) {
  EXPECT_EQ(band(symmetric(uplo == 'U' ? transposed(reflectors) : reflectors), 1, 1), t.full());
  int info;
  call(dorgtr_, uplo, a.n, reflectors, a.n, tau, Values(a.n), a.n, &info);
  expect_similar(a, reflectors, t.full());
}

TEST_F(Reduction, OfFullAndPackedMatrices) {
  for (const int n : {1, 2, 31, 65, 81, 201, 520})
    for (const char uplo : {'U', 'L'})
      for (const std::string_view way :
           {"team", "alone", "packed", "packed alone", "no memory", "no work", "dsytd3"}) {
        SCOPED_TRACE(testing::Message() << n << uplo << " " << way);
        use_threads(way.ends_with("alone") ? 1 : 3);
        Matrix a = random_symmetric(n);
        for (int i = 2; i < n; ++i)
          a(i, 0) = a(0, i) = a(n - 1 - i, n - 1) = a(n - 1, n - 1 - i) = 0;  // tau = 0
        const Layout layout{way.starts_with("packed") ? stored::Packed : stored::Full, uplo, n};
        Tridiagonal t{Values(n), {}};
        Values tau(n - 1), r = layout.store(a);
        const int lwork = way == "no work" ? 1 : 7 * n;
        idx info = 0;
        {
          std::optional<NoMemory> refused;
          if (way.starts_with("no")) refused.emplace();
          if (layout.scheme == stored::Packed) call(dsptrd_, uplo, n, r, t.d, t.e, tau, &info);
          else if (way == "dsytd3")
            call(jorv_lapack_dsytd3, uplo, idx(n), r, idx(layout.ld()), t.d, t.e, tau, &info);
          else call(dsytrd_, uplo, n, r, layout.ld(), t.d, t.e, tau, Values(lwork), lwork, &info);
        }
        ASSERT_EQ(info, 0);
        expect_reduced(a, uplo, layout.triangle(r), t, tau);
      }
}

// What is still owed to the rest makes it what the unblocked reduction goes on with.
TEST_F(Reduction, APanelLeavesTheUpdateOfTheRest) {
  for (const auto [n, nb] : {std::pair{9, 9}, {40, 7}, {340, 70}})
    for (const char uplo : {'U', 'L'}) {
      const Matrix a = random_symmetric(n);
      const int m = n - nb, rest = uplo == 'U' ? 0 : nb, first = uplo == 'U' ? m : 0;
      const Layout packed{stored::Packed, uplo, n};
      Matrix r = packed.triangle(packed.store(a)), w(n, nb, NAN), both(n, 2 * nb);
      Tridiagonal t{Values(n), {}}, other = t;
      Values tau(n), ap = packed.store(a);
      call(dlatrd_, uplo, n, nb, r, n, t.e, tau, w, n);
      call(jorv_lapack_dlatdp, uplo, idx(n), idx(nb), ap, other.e, Values(n), both, idx(n));
      EXPECT_LT(norm(packed.triangle(ap) - r), 1e-9);
      EXPECT_LT(norm(part(both, rest, 0, m, nb) - part(w, rest, 0, m, nb)), 1e-9);

      const Exact half = part(r, rest, first, m, nb) * transposed(part(w, rest, 0, m, nb));
      for (int j = 0; j < m; ++j)
        for (int i = 0; i < m; ++i) r(rest + i, rest + j) -= double(half(i, j) + half(j, i));
      int info;
      if (m > 0) call(dsytd2_, uplo, m, &r(rest, rest), n, &t.d[rest], &t.e[rest], &tau[rest], &info);
      for (int i = 0; i < n; ++i) t.d[i] = r(i, i);
      for (int i = 0; i + 1 < n; ++i) (uplo == 'U' ? r(i, i + 1) : r(i + 1, i)) = t.e[i];
      expect_reduced(a, uplo, r, t, tau);
    }
}

TEST_F(Reduction, ToStandardForm) {
  for (const int n : {1, 5, 64, 65, 200})
    for (const char uplo : {'U', 'L'})
      for (const int type : {1, 2}) {
        const Matrix a = random_symmetric(n), x = dense::random(n, 3);
        const Matrix l(band(dense::random(n, n, 2), n, 0) + (2 + n / 4) * dense::identity(n));
        for (const auto routine : {dsygst_, dsygs2_, dspgst_}) {
          SCOPED_TRACE(testing::Message() << n << uplo << type << (routine == dspgst_ ? " packed" : ""));
          const Layout layout{routine == dspgst_ ? stored::Packed : stored::Full, uplo, n};
          Values r = layout.store(a), b = layout.store(symmetric(l));
          int info;
          if (routine == dspgst_) call(routine, type, uplo, n, r, b, &info);
          else call(routine, type, uplo, n, r, layout.ld(), b, layout.ld(), &info);
          const Matrix c = layout.symmetric(r);
          const Exact error =
              type == 1 ? l * (c * (transposed(l) * x)) - a * x : transposed(l) * (a * (l * x)) - c * x;
          EXPECT_LT(ratio(error, n * norm(type == 1 ? a : c) * norm(x)), 10);
        }
      }
}

// In the same place, since last bits can depend on that.
TEST_F(Reduction, ToStandardFormOfSmallOrdersWithTheBitsOfDsygs2) {
  for (const int n : {5, 41, 64})
    for (const char uplo : {'U', 'L'})
      for (const int type : {1, 3}) {
        const Matrix a = random_symmetric(n), l(dense::random(n, n, 2) + (2 + n / 4) * dense::identity(n));
        Matrix r = a;
        int info;
        call(dsygst_, type, uplo, n, r, n, l, n, &info);
        const Matrix blocked = r;
        std::ranges::copy(a.entries, r.entries.begin());
        call(dsygs2_, type, uplo, n, r, n, l, n, &info);
        EXPECT_EQ(r, blocked) << n << uplo << type;
      }
}

TEST_F(Reduction, OfBands) {
  for (const int n : {1, 2, 3, 13, 50, 300})
    for (const int kd : {0, 1, 2, 3, 10, 11, 37, n - 1, n + 1})
      for (const std::string_view job : {"VU", "VL", "UU", "NL", "VU without memory"}) {
        if (n == 300 && kd != 2 && kd != 37) continue;
        SCOPED_TRACE(testing::Message() << n << " " << kd << job);
        const Matrix a = band(random_symmetric(n), kd, kd),
                     given = job[0] == 'U' ? dense::orthogonal(std::min(n, 50)) : Matrix();
        const Layout layout{stored::Band, job[1], n, kd};
        Values ab = layout.store(a);
        Matrix start = dense::identity(n);
        for (int j = 0; j < given.n; ++j) std::copy_n(&given.entries[j * given.n], given.n, &start(0, j));
        Matrix q = job[0] == 'U' ? start : Matrix(n, n, NAN);
        Tridiagonal t{Values(n), {}};
        int info;
        {
          std::optional<NoMemory> refused;
          if (job.size() > 2) refused.emplace();
          call(dsbtrd_, job[0], job[1], n, kd, ab, layout.ld(), t.d, t.e, q, n, Values(n), &info);
        }
        ASSERT_EQ(info, 0);
        EXPECT_EQ(band(layout.symmetric(ab), 1, 1), t.full());
        if (job[0] != 'N') expect_similar(a, job[0] == 'U' ? Matrix(transposed(start) * q) : q, t.full());
        else if (n < 300) expect_values(eigenvalues(t.full()), eigenvalues(a));
      }
}

TEST_F(Reduction, OfBandPencils) {
  for (const int n : {1, 2, 7, 30})
    for (const auto [ka, kb] :
         {std::pair{0, 0}, {3, 0}, {1, 1}, {4, 4}, {5, 2}, {n - 1, n - 1}, {n + 3, n + 2}})
      for (const char uplo : {'U', 'L'}) {
        SCOPED_TRACE(testing::Message() << n << " " << ka << " " << kb << uplo);
        const Matrix a = band(random_symmetric(n), ka, ka), b = stored::definite(n, kb);
        const Layout wide{stored::Band, uplo, n, ka}, narrow{stored::Band, uplo, n, kb};
        Values ab = wide.store(a), alone = ab, bb = narrow.store(b);
        Matrix x(n, n, NAN);
        int info;
        call(dpbstf_, uplo, n, kb, bb, narrow.ld(), &info);
        call(dsbgst_, 'V', uplo, n, ka, kb, ab, wide.ld(), bb, narrow.ld(), x, n, Values(2 * n), &info);
        call(dsbgst_, 'N', uplo, n, ka, kb, alone, wide.ld(), bb, narrow.ld(), nullptr, 1, Values(2 * n),
             &info);
        const Matrix c = wide.symmetric(ab);
        EXPECT_EQ(wide.symmetric(alone), c);
        EXPECT_LT(ratio(transposed(x) * b * x - dense::identity(n), n), 30);
        EXPECT_LT(ratio(transposed(x) * a * x - c, n * norm(c)), 30);
      }
}

TEST_F(Reduction, InTwoStages) {
  for (const auto [n, kd] :
       {std::pair<idx, idx>{61, 2}, {61, 5}, {60, 5}, {60, 24}, {49, 24}, {7, 9}, {530, 24}})
    for (const char uplo : {'U', 'L'})
      for (const std::string_view job : {"V", "U", "N", "V in narrow panels", "V without memory"}) {
        if (n > 100 && job != "V") continue;
        SCOPED_TRACE(testing::Message() << n << " " << kd << uplo << job);
        const Matrix a = random_symmetric(n);
        const idx ld = n + 2;
        Matrix r(ld, n), q = dense::identity(n);
        r.entries = Layout{stored::Full, uplo, int(n)}.store(a);
        Tridiagonal t{Values(n), {}};
        double best;
        idx info;
        call(jorv_lapack_dsyrdb, job[0], uplo, n, kd, r, ld, t.d, t.e, &best, q, n, &best, idx(-1), &info);
        EXPECT_EQ(best, (3 * kd + 6) * n + (job == "N" ? 0 : 2 * ((kd + 2) * n + 5 * kd * (n + kd))));
        const idx lwork = job.ends_with("panels") ? (2 * kd + 2) * n : idx(best);
        {
          std::optional<NoMemory> refused;
          if (job.ends_with("memory")) refused.emplace();
          call(jorv_lapack_dsyrdb, job[0], uplo, n, kd, r, ld, t.d, t.e, Values(n, NAN), q, n,
               Values(lwork, NAN), lwork, &info);
        }
        ASSERT_EQ(info, 0);
        if (job == "N") expect_values(eigenvalues(t.full()), eigenvalues(a));
        else expect_similar(a, job == "U" ? q : part(r, 0, 0, n, n), t.full());
      }
}

TEST_F(Reduction, TheChaseGivesTheSameBitsOnAnyTeam) {
  const idx n = 900, kd = 17;
  const Matrix a = band(random_symmetric(n), kd, kd);
  const auto chase = [&](void (*routine)(), char uplo) {
    const Layout layout{stored::Band, uplo, n, kd};
    const Values tight = layout.store(a);
    Matrix ab(2 * kd, n, NAN);
    for (int j = 0; j < n; ++j)
      std::copy_n(&tight[j * layout.ld()], kd + 1, &ab(uplo == 'U' ? kd - 1 : 0, j));
    Values de(2 * n);
    idx info;
    call(routine, 'N', uplo, n, kd, ab, 2 * kd, de, &de[n], nullptr, idx(1), Values(8 * kd), 8 * kd, &info);
    EXPECT_EQ(info, 0);
    return de;
  };
  use_threads(1);
  const Values wanted = chase(jorv_lapack_dsbrdb, 'L');
  for (const int threads : {2, 3, 8}) {
    use_threads(threads);
    EXPECT_EQ(chase(jorv_lapack_dsbrdb, 'U'), wanted);
    EXPECT_EQ(chase(jorv_lapack_dsbrdbm, 'L'), wanted);
  }
  // Inside the host's region a team is smaller than it was asked to be.
#pragma omp parallel num_threads(2)
  EXPECT_EQ(chase(jorv_lapack_dsbrdbm, 'U'), wanted);
}

TEST_F(Reduction, LayersAreTheProductOfTheirSweeps) {
  for (const auto [n, m, kd] : {std::array<idx, 3>{5, 2, 3}, {70, 14, 4}, {70, 69, 9}, {9, 6, 8}}) {
    const Matrix start = dense::random(n, m, 2), tau = dense::random(m, 1, 3), v = 0.3 * dense::random(n, kd);
    Exact wanted(start);
    for (int sweep = 0; sweep < kd; ++sweep)
      for (int p = sweep; p < m - 1; p += kd) {
        const Matrix x =
            dense::made_of(m, 1, [&](int i, int) { return i >= p && i < p + kd ? v(i, sweep) : 0; });
        wanted = wanted - tau(p, 0) * (wanted * x) * transposed(x);
      }
    Matrix at_once = start, singly = start, in_steps = start;
    call(jorv_lapack_dlaeh2, n, m, kd, tau, v, n, at_once, n, Values(n));
    {
      const NoMemory refused;
      call(jorv_lapack_dlaeh2, n, m, kd, tau, v, n, singly, n, Values(n));
    }
    Values buffer(5 * kd * (kd + n), NAN);
    for (idx layer = 1; layer <= (m - 2) / kd + 2; ++layer) {
      call(jorv_lapack_dlaewyc, layer, n, m, kd, tau, v, n, buffer, Values(m));
      for (idx chunk = 1; chunk <= (n - 1) / kd + 1; ++chunk)
        call(jorv_lapack_dlaewyi, layer, chunk, n, m, kd, v, n, buffer, in_steps, n);
    }
    for (const Matrix& q : {at_once, singly, in_steps}) EXPECT_LT(ratio(q - wanted, norm(wanted)), 30);
  }
}

}  // namespace
