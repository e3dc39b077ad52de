// What a kernel set offers for matrix copies, and what its kernels share with the teams.
#pragma once

#include <cstdint>

#include "base/dispatch.hpp"
#include "base/letters.hpp"
#include "serv/sets.hpp"
#include "trans/trans.hpp"

namespace trans {

template <class T>
struct Routines {
  void (*omatcopy)(char, char, idx, idx, T, const T*, idx, T*, idx);
  void (*omatcopy2_seq)(char, char, idx, idx, T, const T*, idx, idx, T*, idx, idx);
  void (*omatadd)(char, char, char, idx, idx, T, const T*, idx, T, const T*, idx, T*, idx);
  void (*imatcopy)(char, char, idx, idx, T, T*, idx, idx);
};

struct Precisions {
  Routines<float> s;
  Routines<double> d;
  Routines<Complex<float>> c;
  Routines<Complex<double>> z;
};
#define TRANS_SET(set, ...)         \
  namespace set {                   \
  extern const Precisions routines; \
  }
PROCESSOR_SETS(TRANS_SET)
#undef TRANS_SET

// The elements in a cache line. A tile is a square with this edge.
template <class T>
inline constexpr idx tile = 64 / sizeof(T);

INLINE constexpr bool transposes(char op) { return is(op, 'T') || is(op, 'C'); }
INLINE constexpr bool conjugates(char op) { return is(op, 'R') || is(op, 'C'); }
INLINE constexpr bool is_operation(char op) { return is(op, 'N') || transposes(op) || conjugates(op); }
INLINE constexpr bool is_ordering(char ordering) { return is(ordering, 'R') || is(ordering, 'C'); }

// One thread's share of the transposition of a square of whole tiles.
template <class T>
using SquareShare = void (*)(idx n, T* ab, idx ld, std::int32_t rank, std::int32_t threads);

// Transposes on a team and returns 1, or returns 0 with nothing touched: unless the lines of all tiles are
// cache lines, and two or more threads get the same number of tile rows each.
#define TRANS_SQUARE_TEAM(p, T)                                                  \
  std::int32_t imatcopy_square_t_par(idx n, T* ab, idx ld, SquareShare<T> share) \
      API("jorv_trans_jorv_" #p "imatcopy_square_t_par");
TRANS_PRECISIONS(TRANS_SQUARE_TEAM)
#undef TRANS_SQUARE_TEAM

}  // namespace trans
