// Sequences of small orthogonal transformations, as the QR and QZ iterations make them. An entry is computed
// by one formula wherever it stands in a loop, so its bits do not depend on how much of a matrix is
// transformed, on whether that is done at once or later, or on who does it.
#pragma once

#include "lapack_ps/table.hpp"

namespace lapack::ps {

// A transformation of neighbouring rows or columns x, y, z, the first of which has the index `at`.
struct Turn {
  enum Kind : std::int32_t {
    Negation,    // x := -x
    Rotation,    // (x, y) := (a x + b y, a y - b x)
    Reflector2,  // I - a v v' with v = (1, b)
    Reflector3,  // v = (1, b, c)
    Reversed3,   // v = (c, b, 1)
  } kind;
  std::int32_t at;
  double a, b, c;

  INLINE constexpr idx order() const { return kind == Negation ? 1 : kind < Reflector3 ? 2 : 3; }
  INLINE constexpr idx last() const { return at + order() - 1; }
};

}  // namespace lapack::ps

// The turns in their order, on the rows of the first n columns of A, or on the columns of its first m rows.
#define TURN_KERNELS(K)                                           \
  K(turn_rows, void, const Turn* turns, idx count, idx n, DMat a) \
  K(turn_columns, void, const Turn* turns, idx count, idx m, DMat a)

LAPACK_TABLE(Turns, turns, TURN_KERNELS)
