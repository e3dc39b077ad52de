// The words in which a kernel set says how its level 2 adds.
#pragma once

#include "blas/kernel/common/level2/sweep.hpp"

namespace {

// The whole vectors of a sum begin at the next multiple of `bytes` of an operand that the kernel names. They
// begin at its first term when bytes is 0 or it has fewer than `least` terms.
struct Alignment {
  int bytes;
  idx least;

  INLINE constexpr Alignment(int bytes = 0, idx least = 0) : bytes(bytes), least(least) {}
  INLINE idx lead(const double* p, idx terms) const { return terms < least ? 0 : lead_to(p, bytes); }
  INLINE idx lead(const double* p) const { return lead_to(p, bytes); }  // however few the terms
};
// With a reproducibility mode set no result may follow an address. Nor does that of a kernel's twin, ever.
template <bool twin = false, class Sums = Alignment>
INLINE Sums in_force(Sums sums) {
  if (twin || (sums.bytes != 0 && reproducible())) sums.bytes = 0;
  return sums;
}

// The last column first.
struct Backwards {
  template <class T, int K>
  INLINE static T add(T y, const T (&a)[K], const T (&t)[K]) {
    for (int k = K - 1; k >= 0; --k) y = madd(a[k], t[k], y);
    return y;
  }
};
// Two chains for four products: one goes on from y, the other stands alone until the end.
struct Paired {
  template <class T, int K>
  INLINE static T add(T y, const T (&a)[K], const T (&t)[K]) {
    if constexpr (K != 4) return Chain::add(y, a, t);
    else return madd(a[0], t[0], madd(a[2], t[2], y)) + madd(a[1], t[1], a[3] * t[3]);
  }
};
// Whole blocks of B rows take their products in one way, the rows before and behind them in another.
template <class InBlocks, class Others, idx B = Set::lanes>
struct Split {
  using Inside = InBlocks;
  using Outside = Others;
  static constexpr idx block = B;
  // In a sweep the blocks are the vectors.
  template <class T, int K>
  INLINE static T add(T y, const T (&a)[K], const T (&t)[K]) {
    if constexpr (sizeof(T) >= sizeof(V<Set::lanes>)) return Inside::add(y, a, t);
    else return Outside::add(y, a, t);
  }
};

constexpr int L = Set::lanes;
using GroupSum = Order<L, 1, L>;       // columns that share a pass, each with one vector
using HalfSum = Order<L, 2, 4 * L>;    // a symmetric column of its own
using SingleSum = Order<L, 4, 4 * L>;  // any other column of its own
using SecondSum = Order<L, 1, 4 * L>;  // the second of two columns; the first goes by halves
using PairSums = Orders<HalfSum, SecondSum>;

}  // namespace
