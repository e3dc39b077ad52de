// The reductions to bidiagonal form: Q B P' gives A back.
#include "support/bidiagonal.hpp"
#include "support/fortran.hpp"
#include "support/no_memory.hpp"
#include "support/threads.hpp"

extern "C" void dgebrd_(), dgebd2_(), dlabrd_(), dgbbrd_();

namespace {

using namespace dense;
using fortran::call;
using Doubles = std::vector<double>;

// A := H A for the reflector whose unit stands in row `first` of column j of V.
void reflect(Exact& a, const Matrix& v, int first, int j, double tau) {
  for (int c = 0; c < a.n; ++c) {
    long double dot = a(first, c);
    for (int i = first + 1; i < a.m; ++i) dot += v(i, j) * a(i, c);
    for (int i = first; i < a.m; ++i) a(i, c) -= tau * dot * (i == first ? 1 : v(i, j));
  }
}

struct Reduced {
  Matrix a;
  int k = std::min(a.m, a.n), lower = a.m < a.n;
  Doubles d = Doubles(k), e = Doubles(k - 1), tauq = Doubles(k, NAN), taup = tauq;

  // Q B P' with the first `count` reflectors of each side.
  Exact undone(Exact b, int count) const {
    for (int j = std::min(count, a.m - lower) - 1; j >= 0; --j) reflect(b, a, j + lower, j, tauq[j]);
    b = transposed(b);
    const Matrix rows = transposed(a);
    for (int j = std::min(count, a.n - !lower) - 1; j >= 0; --j) reflect(b, rows, j + !lower, j, taup[j]);
    return transposed(b);
  }
  double entry(int i, int j) const {
    return i == j ? d[i] : (lower ? i - j : j - i) == 1 ? e[std::min(i, j)] : 0;
  }
};

void expect_reduced(const Matrix& given, bool blocked) {
  Reduced r{given};
  const int m = given.m, n = given.n;
  Doubles work(std::max(m, n));
  int info;
  if (blocked) call(dgebrd_, m, n, r.a, m, r.d, r.e, r.tauq, r.taup, work, int(work.size()), &info);
  else call(dgebd2_, m, n, r.a, m, r.d, r.e, r.tauq, r.taup, work, &info);
  ASSERT_EQ(info, 0);
  const Matrix b = made_of(m, n, [&](int i, int j) { return r.entry(i, j); });
  EXPECT_EQ(band(r.a, r.lower, !r.lower), b);
  EXPECT_EQ((r.lower ? r.tauq : r.taup).back(), 0);
  EXPECT_LT(ratio(r.undone(Exact(b), r.k) - given, std::max(m, n) * norm(given)), 3);
}

TEST(Reduction, OfEveryShapeOnAnyTeam) {
  for (const auto [m, n] :
       {std::pair{1, 1}, {1, 4}, {5, 1}, {25, 25}, {41, 42}, {340, 300}, {300, 340}, {3800, 27}, {27, 3800}})
    for (const int threads : {1, 3}) {
      SCOPED_TRACE(testing::Message() << m << " x " << n << " on " << threads);
      use_threads(threads);
      expect_reduced(random(m, n), threads == 3 || m > 5);
    }
}

// Products of two entries would overflow or vanish, or a row has nothing to clear.
TEST(Reduction, OfMatricesThatNeedTwoPasses) {
  for (const auto [m, n] : {std::pair{70, 60}, {60, 70}}) {
    const Matrix a = random(m, n);
    for (const double scale : {1e300, 1e160, 1e-160, 1e-290, 0.0}) expect_reduced(scale * a, true);
    expect_reduced(band(a, 0, 1), true), expect_reduced(band(a, 3, 0), true);
  }
}

TEST(Reduction, APanelTellsWhatTheRestLacks) {
  use_threads(3);
  for (const auto [m, n, nb] :
       {std::array{320, 315, 5}, {315, 320, 5}, {9, 6, 6}, {6, 9, 6}, {6, 6, 6}, {4, 1, 1}})
    for (const bool memory : {true, false}) {
      SCOPED_TRACE(testing::Message() << m << " x " << n << (memory ? "" : " without memory"));
      std::optional<NoMemory> none;
      if (!memory) none.emplace();
      const Matrix given = random(m, n);
      Reduced r{given};
      Matrix x(m, nb), y(n, nb);
      call(dlabrd_, m, n, nb, r.a, m, r.d, r.e, r.tauq, r.taup, x, m, y, n);
      EXPECT_EQ(r.a(nb - 1, nb - 1), nb == r.k ? r.d[nb - 1] : 1);
      const Exact rest = r.a - part(r.a, 0, 0, m, nb) * transposed(y) - x * part(r.a, 0, 0, nb, n);
      const Exact b = made_of<long double>(
          m, n, [&](int i, int j) { return i < nb || j < nb ? r.entry(i, j) : rest(i, j); });
      EXPECT_LT(ratio(r.undone(b, nb) - given, std::max(m, n) * norm(given)), 3);
    }
}

TEST(Reduction, OfBands) {
  for (const int m : {1, 2, 5, 9, 14})
    for (const int n : {1, 2, 6, 9})
      for (const int kl : {0, 1, 2, 4, 15})
        for (const int ku : {0, 1, 2, 3, 10}) {
          SCOPED_TRACE(testing::Message() << m << " x " << n << ", " << kl << " and " << ku);
          const Matrix a = band(random(m, n), kl, ku), given = random(m, 2);
          Matrix ab = made_of(kl + ku + 1, n, [&](int i, int j) {
            return i + j - ku >= 0 && i + j - ku < m ? a(i + j - ku, j) : NAN;
          });
          Matrix q(m, m), pt(n, n), c = given;
          Bidiagonal x(std::min(m, n), [](int, int) { return NAN; });
          int info;
          call(dgbbrd_, 'B', m, n, 2, kl, ku, ab, ab.m, x.d, x.e, q, m, pt, n, c, m,
               Doubles(2 * std::max(m, n)), &info);
          ASSERT_EQ(info, 0);
          EXPECT_LT(
              ratio(a - part(q, 0, 0, m, x.n) * x.upper() * part(pt, 0, 0, x.n, n), std::max(m, n) * norm(a)),
              30);
          EXPECT_LT(orthogonality(q) + orthogonality(pt), 30);
          EXPECT_LT(ratio(q * c - given, m * norm(given)), 30);
        }
}

}  // namespace
