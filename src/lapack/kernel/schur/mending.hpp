// What scaling has spoiled is found, mended, or reported.
#pragma once

#include "lapack/kernel/schur/eigenvalue.hpp"
#include "lapack/kernel/schur/unscaled.hpp"

namespace lapack::schur {

// Finds again, by inverse iteration with the pencil as it was, which vectors of one side scaling has spoiled.
// A few eigenvalues that are too sensitive for the scaled pencil are corrected, unless they are fixed since
// the vectors of the other side go with them. Answers 0, `spoiled` if the eigenvalues are wrong, or
// `no_memory` where that was refused and nobody can tell.
Info mend(const Unscaled& pencil, Side side, Values values, DMat v, bool fixed = false);

// Only vectors tell whether scaling has spoiled eigenvalues. So where it can have, a driver that was asked
// for none finds some in this memory.
struct OwnVectors {
  OwnVectors(bool asked, const Unscaled& pencil);

  const bool needed;
  const Scratch<double> memory;
  const bool refused;
  const DMat v;       // null if not needed
  const DArray rest;  // three numbers for each row
};

// Solves with the balancing that was asked for and, if that spoils eigenvalues, again without scaling.
template <class Solve>
Info solve_balanced(char job, Solve solve) {
  const Info result = solve(job);
  return result == spoiled ? solve(is(job, 'B') ? 'P' : 'N') : result;
}

// Passes a driver's result on, and lets the host hear of refused memory.
Info reported(std::string_view driver, Info result);

}  // namespace lapack::schur
