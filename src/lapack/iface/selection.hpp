// For the table lines of routines that select eigenvalues.
#pragma once

#include "lapack/iface/border.hpp"

// IL at `position` and IU behind it are read only when the letter at `range` is I.
#define NUMBERS(position, range) IN(position, 1, a.is(range, "I")), IN(position + 1, 1, a.is(range, "I"))
