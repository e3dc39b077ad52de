// What scaling has spoiled is found, mended, or reported. Both answer 0, `spoiled` if the eigenvalues are
// wrong, or `no_memory` where that was refused and nobody can tell.
#pragma once

#include "lapack/kernel/schur/unscaled.hpp"

namespace lapack::schur {

// In units of the order times eps, beside norms of 1: what may be left of |beta A x - w B x| / |x|, and what
// shows that w is wrong.
inline constexpr double good_error = 10, most_error = 100;

// Finds again, by inverse iteration with the pencil as it was, which vectors of one side scaling has spoiled.
Info mend(const Unscaled& pencil, Side side, Values values, DMat v);

// For drivers that find no vectors.
Info check(Unscaled& pencil, Values values);

// Passes a driver's result on, and lets the host hear of refused memory.
Info reported(std::string_view driver, Info result);

}  // namespace lapack::schur
