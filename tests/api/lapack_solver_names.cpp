// The inner names of the linear solvers: the twins and the forms that go column by column, with integers of
// the library's own width.
#include <gtest/gtest.h>

#include <cstddef>

#include "support/fortran.hpp"
#include "support/progress_log.hpp"
#include "support/stored.hpp"

extern "C" void dpotrf_(), jorv_lapack_xdpptrf(), jorv_lapack_xdpptrs(), jorv_lapack_dpbtrf(),
    jorv_lapack_xdpbtrs(), jorv_lapack_dpbts2(), jorv_lapack_xdgbtrf(), jorv_lapack_xdgbtrs(),
    jorv_lapack_dgbts2(), jorv_lapack_xdlasyf(), jorv_lapack_dsytf2(), jorv_lapack_xdsytrs(),
    jorv_lapack_dsyts2(), jorv_lapack_dlaspf(), jorv_lapack_xdlaspf(), jorv_lapack_dsptf2(),
    jorv_lapack_xdsptrs(), jorv_lapack_dspts2(), jorv_lapack_dpttrf(), jorv_lapack_xdpttrs(),
    jorv_lapack_dgttrf(), jorv_lapack_xdgttrs(), jorv_lapack_dlagtm();
extern "C" std::ptrdiff_t jorv_lapack_xdpotrf(), jorv_lapack_dpotrf_local();

namespace {

using namespace dense;
using namespace stored;
using fortran::call;
using Vector = std::vector<double>;
using Wide = std::ptrdiff_t;
using Pivots = std::vector<Wide>;
using Steps = std::vector<int>;

constexpr Wide n = 70, nrhs = 9;

// routine(leading..., X, its leading dimension, INFO) solves with A.
template <class... Leading>
void expect_solved(const Matrix& a, void (*routine)(), const Leading&... leading) {
  const Matrix b = random(n, nrhs, 2);
  Matrix x = b;
  Wide info = -99;
  call(routine, leading..., x, n, &info);
  EXPECT_EQ(info, 0);
  EXPECT_LT(residual(a, x, b), 30);
}

TEST(SolverNames, ABlockOfCholeskyTellsItsColumnsInTheWholeMatrixAndAStopApartFromInfo) {
  const Wide order = 129, offset = 1000;
  Wide info = -99;
  int none;
  call(dpotrf_, 'L', 0, Vector(1), 1, &none);  // connects the handler
  for (const auto& [stop, pivot] : {std::pair{2, 1.0}, {0, -1.0}}) {
    const ProgressLog log(1, stop);
    Matrix a = identity(order);
    a(30, 30) = pivot;
    EXPECT_EQ(call(jorv_lapack_dpotrf_local, 'U', order, a, order, &info, 5, offset), stop > 0);
    EXPECT_EQ(info, pivot < 0 ? 31 : 0);
    EXPECT_EQ(log.steps, (Steps{1024, 1048}));
  }
  const ProgressLog log;
  EXPECT_EQ(call(jorv_lapack_xdpotrf, 'L', Wide(0), Vector(), Wide(1), &info), 0);
  EXPECT_TRUE(info == 0 && log.steps == Steps{0});
}

TEST(SolverNames, DefiniteSystemsAreSolved) {
  for (const Layout& l : both({packed(n), banded(n, 13)})) {
    const Matrix a = definite(l.n, l.kd);
    const Wide kd = l.kd, ld = l.ld();
    Vector f = l.store(a);
    Wide info;
    if (l.scheme == Packed) {
      call(jorv_lapack_xdpptrf, l.uplo, n, f, &info);
      expect_solved(a, jorv_lapack_xdpptrs, l.uplo, n, nrhs, f);
    } else {
      call(jorv_lapack_dpbtrf, l.uplo, n, kd, f, ld, &info);
      for (const auto routine : {jorv_lapack_xdpbtrs, jorv_lapack_dpbts2})
        expect_solved(a, routine, l.uplo, n, kd, nrhs, f, ld);
    }
  }
}

TEST(SolverNames, BandSystemsAreSolved) {
  const BandLayout l{n, n, 17, 9};
  const Matrix a = band(random(n, n), l.kl, l.ku);
  const Wide kl = l.kl, ku = l.ku, ld = l.ld();
  Vector f = l.store(a);
  Pivots ipiv(n);
  Wide info;
  call(jorv_lapack_xdgbtrf, n, n, kl, ku, f, ld, ipiv, &info);
  for (const auto routine : {jorv_lapack_xdgbtrs, jorv_lapack_dgbts2}) {
    expect_solved(a, routine, 'n', n, kl, ku, nrhs, f, ld, ipiv);
    expect_solved(transposed(a), routine, 'C', n, kl, ku, nrhs, f, ld, ipiv);
  }
}

// What a panel leaves is a matrix of its own, whose pivots count from its corner.
TEST(SolverNames, APanelAndTheColumnsAfterItFactorAnIndefiniteMatrix) {
  const ProgressLog log(2);
  const Matrix a = symmetric(n);
  for (const Layout& l : both({full(n), packed(n)}))
    for (const auto packed_panel : {jorv_lapack_dlaspf, jorv_lapack_xdlaspf}) {
      const Wide nb = 12, ld = l.ld();
      Vector f = l.store(a), w(n * nb * 4, NAN);
      Pivots ipiv(n);
      Wide kb = -99, info;
      if (l.scheme == Full) call(jorv_lapack_xdlasyf, l.uplo, n, nb, &kb, f, ld, ipiv, w, n, &info);
      else call(packed_panel, l.uplo, n, nb, &kb, f, ipiv, w, n, &info);
      ASSERT_TRUE(kb == nb || kb == nb - 1) << l;
      const Wide before = l.uplo == 'L' ? kb : 0;
      double* const rest = &f[l.place(before, before)];
      if (l.scheme == Full) call(jorv_lapack_dsytf2, l.uplo, n - kb, rest, ld, &ipiv[before], &info);
      else call(jorv_lapack_dsptf2, l.uplo, n - kb, rest, &ipiv[before], &info);
      for (Wide k = before; k < n; ++k) ipiv[k] += ipiv[k] > 0 ? before : -before;

      for (const auto& [of_full, of_packed] :
           {std::pair{&jorv_lapack_xdsytrs, &jorv_lapack_xdsptrs}, {jorv_lapack_dsyts2, jorv_lapack_dspts2}})
        if (l.scheme == Full) expect_solved(a, of_full, l.uplo, n, nrhs, f, ld, ipiv);
        else expect_solved(a, of_packed, l.uplo, n, nrhs, f, ipiv);
    }
}

TEST(SolverNames, TridiagonalSystemsAreSolved) {
  const Matrix a = band(random(n, n), 1, 1), positive = definite(n, 1);
  Vector dl = diagonal_of(a, -1), d = diagonal_of(a, 0), du = diagonal_of(a, 1), du2(n - 2);
  Pivots ipiv(n);
  Wide info;
  call(jorv_lapack_dgttrf, n, dl, d, du, du2, ipiv, &info);
  expect_solved(transposed(a), jorv_lapack_xdgttrs, 't', n, nrhs, dl, d, du, du2, ipiv);
  d = diagonal_of(positive, 0), du = diagonal_of(positive, 1);
  call(jorv_lapack_dpttrf, n, d, du, &info);
  expect_solved(positive, jorv_lapack_xdpttrs, n, nrhs, d, du);
}

TEST(SolverNames, TheTridiagonalProductKnowsOnlySignsAndZero) {
  const struct {
    char trans;
    double alpha, beta;
    Vector b, wanted;
  } cases[]{{'N', 1, 0, {NAN, NAN}, {32, 51}},
            {'X', -1, 2, {100, 100}, {88, 47}},
            {'n', 0.5, -1, {7, 8}, {-7, -8}}};
  const Wide order = 2;
  for (const auto& c : cases) {
    Vector b = c.b;
    call(jorv_lapack_dlagtm, c.trans, order, Wide(1), c.alpha, Vector{1}, Vector{2, 5}, Vector{3},
         Vector{1, 10}, order, c.beta, b, order);
    EXPECT_EQ(b, c.wanted) << c.trans;
  }
}

}  // namespace
