// Words for the lines of routines that take a positive definite matrix in packed or band storage.
#pragma once

#include "support/lapack_routines.hpp"

namespace lapack_call {

inline double dominant_entry(long distance) {
  return distance == 0 ? 5 : 1 / double(1 + distance * distance);
}

// The upper triangle, packed.
inline Argument packed_upper(long n) {
  return vector(n * (n + 1) / 2).filled([](long place, long) {
    const long column = long((std::sqrt(8 * double(place) + 1) - 1) / 2);
    return dominant_entry(column * (column + 3) / 2 - place);
  });
}
// A band with its diagonal in that row, counted from 0.
inline Argument band_matrix(long rows, long n, long diagonal) {
  return matrix(rows, n).filled([=](long row, long) { return dominant_entry(row - diagonal); });
}

}  // namespace lapack_call
