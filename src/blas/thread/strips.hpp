// Where the right-hand sides of a triangular solve can be cut without a change of bits.
#pragma once

#include "base/views.hpp"

namespace blas {

// Some kernel sets solve a small triangle in one leaf, which goes through the right-hand sides in strips of
// so many. Cut where these end, each keeps its bits. 0: there are no strips, or not only these.
idx strip_of_solve(idx order, idx sides);

}  // namespace blas
