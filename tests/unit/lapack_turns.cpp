// Sequences of rotations and small reflectors, in every set.
#include <gtest/gtest.h>

#include "lapack_ps/rotations.hpp"
#include "lapack_ps/turns.hpp"
#include "support/dense.hpp"
#include "support/lapack_sets.hpp"

namespace {

using namespace dense;
using lapack::ps::Turn;

// A G is what the turn makes of the columns of A.
Matrix matrix_of(const Turn& t) {
  if (t.kind == Turn::Negation) return Matrix(1, 1, -1);
  if (t.kind == Turn::Rotation)
    return made_of(2, 2, [&](int i, int j) { return i == j ? t.a : i > j ? t.b : -t.b; });
  const double v[]{t.kind == Turn::Reversed3 ? t.c : 1, t.b, t.kind == Turn::Reversed3 ? 1 : t.c};
  return made_of(t.order(), t.order(), [&](int i, int j) { return (i == j) - t.a * v[i] * v[j]; });
}

// All kinds, down more lines than a tile has and up again.
std::vector<Turn> sequence(int lines) {
  std::vector<Turn> turns;
  for (int k = 0; k < 2 * (lines - 2); ++k) {
    const double b = std::sin(k), c = std::cos(k);
    const auto kind = Turn::Kind(k % 5);
    const double a = kind == Turn::Rotation ? c : 2 / (1 + b * b + (kind == Turn::Reflector2 ? 0 : c * c));
    turns.push_back({kind, 1 + std::min(k, 2 * (lines - 2) - 1 - k), a, b, c});
  }
  return turns;
}

TEST(Turns, GiveTheSameBitsInEveryPlaceAndCompany) {
  const int lines = 75, length = 111;
  const std::vector<Turn> turns = sequence(lines);
  const Matrix given = dense::random(length, lines);
  Exact wanted(given);
  for (const Turn& t : turns) {
    const Exact turned = part(wanted, 0, t.at - 1, length, t.order()) * matrix_of(t);
    std::ranges::copy(turned.entries, &wanted(0, t.at - 1));
  }
  for (const auto& set : SETS_OF(turns)) {
    SCOPED_TRACE(set.name);
    Matrix columns = given, rows = transposed(given), single_rows = rows;
    set->turn_columns(turns.data(), turns.size(), length, {columns.data(), length});
    set->turn_rows(turns.data(), turns.size(), length, {rows.data(), lines});
    for (const Turn& t : turns) set->turn_rows(&t, 1, length, {single_rows.data(), lines});
    EXPECT_LT(ratio(columns - wanted, norm(given)), 30);
    EXPECT_TRUE(transposed(rows) == columns);
    EXPECT_TRUE(rows == single_rows);
  }
}

// The reduction of a band takes either, as the number of threads has it.
TEST(Rotations, BackwardGivesTheBitsOfDrot) {
  const int rows = 75, count = 9;  // blocks of vectors, vectors and single rows in every set
  const Matrix given = dense::random(rows, count + 1);
  std::vector<double> c, s;
  for (int k = 0; k < count; ++k) c.push_back(std::cos(k)), s.push_back(std::sin(k));
  for (const auto& set : SETS_OF(rotations)) {
    SCOPED_TRACE(set.name);
    Matrix together = given, apart = given;
    set->rotate_backward(rows, count, {c.data()}, {s.data()}, {together.data(), rows});
    for (const KernelSet& kernels : kernel_sets())
      if (kernels.name == std::string(set.name))
        for (int k = count - 1; k >= 0; --k)
          kernels.level1.xdrot(rows, {&apart(0, k)}, {&apart(0, k + 1)}, c[k], s[k]);
    EXPECT_TRUE(together == apart);
    EXPECT_FALSE(together == given);
  }
}

}  // namespace
