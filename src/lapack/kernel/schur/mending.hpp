// What scaling has spoiled is found, mended, or reported. Both answer 0, `spoiled` if the eigenvalues are
// wrong, or `no_memory` where that was refused and nobody can tell.
#pragma once

#include "lapack/kernel/schur/eigenvalue.hpp"
#include "lapack/kernel/schur/unscaled.hpp"

namespace lapack::schur {

// Finds again, by inverse iteration with the pencil as it was, which vectors of one side scaling has spoiled.
// A few eigenvalues that are too sensitive for the scaled pencil are corrected, unless they are fixed since
// the vectors of the other side go with them.
Info mend(const Unscaled& pencil, Side side, Values values, DMat v, bool fixed = false);

// For drivers that find no vectors.
Info check(const Unscaled& pencil, Values values);

// Solves with the balancing that was asked for and, if that spoils eigenvalues, again without scaling.
template <class Solve>
Info solve_balanced(char job, Solve solve) {
  const Info result = solve(job);
  return result == spoiled ? solve(is(job, 'B') ? 'P' : 'N') : result;
}

// Passes a driver's result on, and lets the host hear of refused memory.
Info reported(std::string_view driver, Info result);

}  // namespace lapack::schur
