// The orders in which the kernels of triangular, symmetric and band matrices add.
#pragma once

#include "blas/kernel/common/sweep.hpp"

namespace {

// The whole vectors of a sum begin at the next multiple of `bytes` of an operand that the kernel names, at
// its first term when bytes is 0 or the sum has fewer than `least` terms.
struct Alignment {
  int bytes;
  idx least = 0;

  INLINE idx lead(const double* p, idx terms) const { return terms < least ? 0 : lead_to(p, bytes); }
};
// With a reproducibility mode set no result may follow an address.
INLINE Alignment in_force(Alignment at) { return at.bytes != 0 && !reproducible() ? at : Alignment{0}; }

constexpr int L = Set::lanes;
using GroupSum = Order<L, 1, L>;       // columns that share a pass, each with one vector
using HalfSum = Order<L, 2, 4 * L>;    // a symmetric column of its own
using SingleSum = Order<L, 4, 4 * L>;  // any other column of its own
using PairSums = Orders<HalfSum, Order<L, 1, 4 * L>>;
using Alternating = Order<2, 1, 2>;
using Sequential = Order<1, 1, 1>;

// Two chains for four products: one goes on from y, the other stands alone until the end.
struct Paired {
  template <class T, int K>
  INLINE static T add(T y, const T (&a)[K], const T (&t)[K]) {
    if constexpr (K != 4) return Chain::add(y, a, t);
    else return madd(a[0], t[0], madd(a[2], t[2], y)) + madd(a[1], t[1], a[3] * t[3]);
  }
};
// The last column first.
struct Backwards {
  template <class T, int K>
  INLINE static T add(T y, const T (&a)[K], const T (&t)[K]) {
    for (int k = K - 1; k >= 0; --k) y = madd(a[k], t[k], y);
    return y;
  }
};
// Whole vectors add their products in one way, single rows in another.
template <class Vectors, class Rows>
struct Split {
  template <class T, int K>
  INLINE static T add(T y, const T (&a)[K], const T (&t)[K]) {
    if constexpr (sizeof(T) == sizeof(V<L>)) return Vectors::add(y, a, t);
    else return Rows::add(y, a, t);
  }
};

}  // namespace
