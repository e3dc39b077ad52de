// Recorded sweeps against rotations applied one by one, and what else of the bidiagonal iterations has no
// public name.
#include "lapack/kernel/bidiagonal/bidiagonal.hpp"
#include "lapack/kernel/bidiagonal/dqds.hpp"
#include "lapack/kernel/rotations/sweeps.hpp"
#include "lapack_ps/sweeps.hpp"
#include "support/bidiagonal.hpp"
#include "support/lapack_sets.hpp"
#include "support/no_memory.hpp"
#include "support/threads.hpp"

namespace {

using namespace dense;

// Applies sequences of plane rotations one at a time in higher precision and holds the fast
// routines to the result, from the kernels of each set to the routines above them. A matrix of
// sweeps has one row for each rotation and a pair of columns, cosines and sines, for each sweep;
// sweeps makes such matrices and rotated applies them to the columns. The same replay verifies the
// rotations recorded by bidiagonal steps. Transposition and an interrupted dqds iteration are
// tested by themselves.
DMat view(Matrix& a) { return {a.data(), a.ld()}; }

// k sweeps of order n; those that are padded have identities at both ends.
Matrix sweeps(int n, int k, bool padded) {
  const Matrix angles = random(n, k);
  return made_of(n - 1, 2 * k, [&](int i, int j) {
    // Sweep q = j / 2 begins with q % 5 + 1 identities and ends with q + 1 of them. For n = 12 and
    // q = 6 only the rotations 2 and 3 are left, and late sweeps have none at all.
    const double angle = padded && (i < j / 2 % 5 + 1 || i > n - 3 - j / 2) ? 0 : 3 * angles(i, j / 2);
    return j % 2 ? std::sin(angle) : std::cos(angle);
  });
}

// On columns; rotation i of sweep j only if takes(i, j).
template <class Takes>
Exact rotated(const Matrix& given, const Matrix& cs, bool backward, Takes takes) {
  Exact a(given);
  for (int j = 0; j < cs.n / 2; ++j)
    for (int t = 0; t < cs.m; ++t) {
      // The direction concerns the rotations within a sweep; the sweeps themselves are taken in
      // ascending order.
      const int i = backward ? cs.m - 1 - t : t;
      // The condition does not depend on the row, so a rotation acts on all rows or on none.
      for (int r = 0; r < a.m && takes(i, j); ++r) {
        // Both old entries are read before either is replaced.
        const long double c = cs(i, 2 * j), s = cs(i, 2 * j + 1), x = a(r, i), y = a(r, i + 1);
        a(r, i) = c * x + s * y, a(r, i + 1) = c * y - s * x;
      }
    }
  return a;
}
Exact rotated(const Matrix& a, const Matrix& cs, bool backward) {
  return rotated(a, cs, backward, [](int, int) { return true; });
}

TEST(Sweeps, EverySetAppliesThemInTheirOrder) {
  for (const int n : {2, 3, 5, 12, 19})
    for (const int k : {1, 2, 3, 4, 7, 300})
      for (const bool padded : {false, true})
        for (const bool backward : {false, true}) {
          Matrix cs = sweeps(n, k, padded);
          const Matrix given = random(53, n);
          const Exact wanted = rotated(given, cs, backward);
          for (const auto& set : SETS_OF(sweeps)) {
            SCOPED_TRACE(testing::Message() << set.name << " " << n << " " << k << " " << padded << backward);
            // The work area grows with the order and with a unit that each set chooses for itself.
            std::vector<double> strip(n * set->strip_unit());
            Matrix a = given, at = transposed(given);
            set->apply_sweeps(Right, backward, a.m, n, k, view(cs), view(a), strip.data());
            // The arguments still give 53 vectors of order n, although here they are the columns
            // of the matrix.
            set->apply_sweeps(Left, backward, a.m, n, k, view(cs), view(at), strip.data());
            EXPECT_LT(ratio(a - wanted, k * norm(given)), 5);
            // Left and right must agree in every bit, not just within the bound.
            EXPECT_EQ(a, transposed(at));
          }
        }
}

TEST(Sweeps, TeamsGiveTheSameBitsAndNoMemoryTheSameResult) {
  use_threads(3);
  Matrix cs = sweeps(60, 20, true);
  for (const char side : {'L', 'R'}) {
    const Matrix given = random(301, 60);
    Matrix team = side == 'L' ? transposed(given) : given, alone = team, poor = team;
    lapack::dlasr3(side, 'V', 'B', team.m, team.n, 20, view(cs), view(team));
    lapack::xdlasr3(side, 'V', 'B', team.m, team.n, 20, view(cs), view(alone));
    EXPECT_EQ(team, alone);
    // Declared after the first two calls, so only the last one has to manage without memory. It
    // may round differently and is held to the error bound alone.
    const NoMemory none;
    lapack::dlasr3(side, 'V', 'B', team.m, team.n, 20, view(cs), view(poor));
    for (const Matrix& a : {team, poor})
      EXPECT_LT(ratio((side == 'L' ? transposed(a) : a) - rotated(given, cs, true), norm(given)), 30);
  }
}

TEST(Sweeps, AParallelogramLeavesTheOtherRotationsOut) {
  for (const int p : {2, 3, 4})
    for (const bool backward : {false, true}) {
      Matrix cs = sweeps(2 * p, p, false), a = random(5, 2 * p);
      const Exact wanted = rotated(a, cs, backward, [&](int i, int j) {
        // For p = 3 going forward, sweep 0 takes the rotations 2 and 3 and sweep 1 the rotations 1
        // and 2. Going backward they are 2, 1 and then 3, 2. An odd p leaves out its last sweep,
        // and since no rotation in cs is an identity by design, applying one too many shows.
        const int t = backward ? p - 1 + j - i : i - (p - 1 - j);
        return j < p / 2 * 2 && t >= 0 && t < p / 2 * 2;
      });
      lapack::dlasr1('R', 'V', backward ? 'B' : 'F', a.m, nullptr, p, view(cs), view(a));
      EXPECT_LT(ratio(a - wanted, norm(a)), 10);
    }
}

TEST(Sweeps, TheRecordedRotationsAreThoseThatChangedTheMatrix) {
  const int n = 6;
  const Bidiagonal given(n, [](int i, int beside) { return 3 - i * beside + 0.1 * i; });
  for (const int which : {1, 2, 3, 4}) {
    Bidiagonal b = given;
    Matrix cs(n - 1, 4);
    // The second pair of columns, counted from 1. Two of the routines start from it with -1 and
    // two from the first pair with 1, but the left rotations end up in the first pair in each
    // case.
    const DMat last = view(cs).from(1, 3);
    if (which == 1) lapack::dlaq1(n - 1, b.d.data(), b.e.data(), 0.5, last, -1);
    if (which == 2) lapack::dlaq2(n, b.d.data(), b.e.data(), 0.5, view(cs), 1);
    if (which == 3) lapack::dlaq3(n - 1, b.d.data(), b.e.data(), last, -1);
    if (which == 4) lapack::dlaq4(n, b.d.data(), b.e.data(), view(cs), 1);
    const auto product = [&](int j) {
      // The routines 2 and 4 work from the bottom up, so their rotations are replayed backward.
      return rotated(identity(n), part(cs, 0, j, n - 1, 2), which % 2 == 0);
    };
    // A step that did nothing would satisfy the product below with identities.
    EXPECT_NE(b.d, given.d);
    EXPECT_LT(ratio(transposed(product(0)) * given.upper() * product(2) - b.upper(), norm(b.upper())), 30);
  }
}

TEST(Transposition, InPlaceExchangedAndCopied) {
  const Matrix square = random(35, 35), tall = random(37, 18), wide = random(18, 37, 2);
  Matrix a = square, b = wide;
  lapack::dlatsp('T', 35, 0, view(a), {});
  EXPECT_EQ(a, transposed(square));
  // The assignment gives a the shape of tall before the view is taken. Each matrix then receives
  // the transpose of the other.
  lapack::dlatsp('E', 37, 18, view(a = tall), view(b));
  EXPECT_TRUE(a == transposed(wide) && b == transposed(tall));
  // Copying back turns b into wide again and must leave a alone.
  lapack::dlatsp('C', 37, 18, view(a), view(b));
  EXPECT_TRUE(a == transposed(wide) && b == wide);
}

// What comes back has the same eigenvalues, though blocks with shifts of their own had split off.
TEST(Dqds, AnIterationThatIsCutShortGivesTheRestBack) {
  const int n = 60;
  for (unsigned seed = 1; seed <= 10; ++seed) {
    const Matrix r = random(2, n, seed);
    // The tiny entries beside the diagonal at 4, 13, 22 and so on nearly cut the matrix into
    // blocks of nine.
    const Bidiagonal given(n,
                           [&](int i, int beside) { return beside && i % 9 == 4 ? 1e-9 : 2 + r(beside, i); });
    std::vector<double> z(4 * n);
    // Squares alternate in z: d[0], e[0], d[1], e[1] and so on, which the reading below relies on.
    for (int i = 0; i < 2 * n - 1; ++i) z[i] = std::pow((i % 2 ? given.e : given.d)[i / 2], 2);
    // The limit of 2 is too low to finish, and the result 2 says that the iteration was cut short.
    ASSERT_EQ(lapack::dqds(n, z.data(), 2), 2);
    const Bidiagonal rest(n, [&](int i, int beside) { return std::sqrt(z[2 * i + beside]); });
    const auto got = rest.singular_values(), wanted = given.singular_values();
    // The bound is relative to each value, so a shift that was not added back would show in the
    // small ones as well.
    for (int i = 0; i < n; ++i)
      ASSERT_LE(std::abs(got[i] - wanted[i]), 100 * n * epsilon * wanted[i]) << seed;
  }
}

}  // namespace
