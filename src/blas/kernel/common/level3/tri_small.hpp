// Products with a triangle of order 10 at most. Alpha is rounded into the triangle, and each new element is
// one expression of the old ones, different for each number of terms.
#pragma once

#include "blas/kernel/common/level3/tri_block.hpp"

namespace {

namespace tri {

// The diagonal of a small product: a coefficient like the others; that, in the trees of a leaf with a unit
// diagonal; or 1, with alpha 1, so that the old element itself is the term.
enum class Own { stored, alpha, one };

// The terms of position P, counted from 1 by rising index: f(i) is a product, f(i, s) adds it to s. The
// diagonal term is the last where the positions rise, else the first; `Own::one` does not count it.
template <int P, bool rising, Own own>
struct SmallTerms {
  static constexpr int count = own == Own::one ? P : P + 1;
  const double* a;
  const V<W>* x;

  static constexpr int position(int i) { return rising ? i - 1 : count - i; }
  INLINE V<W> operator()(int i) const { return x[position(i)] * a[position(i)]; }
  INLINE V<W> operator()(int i, V<W> sum) const {
    return madd(x[position(i)], splat<W>(a[position(i)]), sum);
  }
  // Terms `first` to `last` are added to the sum, one after the other.
  INLINE V<W> operator()(int first, int last, V<W> sum) const {
    for (int i = first; i <= last; ++i) sum = (*this)(i, sum);
    return sum;
  }
};

// From the first term to the last.
template <int P, bool rising, Own own>
INLINE V<W> small_chain(SmallTerms<P, rising, own> f) {
  if (own != Own::one) return f(2, f.count, f(1));
  return rising ? f(2, P, f(1)) + f.x[P] : f(1, P, f.x[P]);
}

// Short chains side by side, which wait less for each other.
template <int P, bool rising, Own own>
INLINE V<W> small_tree(SmallTerms<P, rising, own> f) {
  constexpr bool turned = own == Own::alpha && rising;  // alpha times the old element is not rounded alone
  switch (f.count) {
    case 1: return f(1);
    case 7: return f(1, f(2, f(3))) + (f(4, f(6)) + (turned ? f(7, f(5)) : f(5, f(7))));
    case 8: return (f(1, f(3)) + f(2, f(4))) + (f(5, f(7)) + (turned ? f(8, f(6)) : f(6, f(8))));
    case 9: return f(2, f(1, f(4)) + f(3, f(5))) + (f(6, f(8)) + f(7, f(9)));
    case 10: return f(1, f(2)) + ((f(3, f(5)) + f(4, f(6))) + (f(7, f(9)) + f(8, f(10))));
    default: return f(3, f.count, f(1, f(2)));
  }
}
template <int P, bool rising>
INLINE V<W> small_tree(SmallTerms<P, rising, Own::one> f) {
  V<W> own = f.x[P];
  switch (P) {
    case 6: return f(1, f(3, f(5))) + f(2, f(4, f(6, own)));
    case 7: return (f(4, f(6, own)) + f(5, f(7))) + f(1, f(2, f(3)));
    case 8: return (f(1, f(3)) + f(2, f(4))) + (f(5, f(7, own)) + f(6, f(8)));
    case 9:
      return (f(6, f(8, own)) + f(7, f(9))) +
             (rising ? f(2, f(1, f(4)) + f(3, f(5))) : f(1, f(2, f(4)) + f(3, f(5))));
    default:
      if (rising && P == 4) return own + f(3, 4, f(1, f(2)));
      for (int k = 1; k <= P; ++k) own = f(rising ? P + 1 - k : k, own);  // away from the diagonal
      return own;
  }
}

using SmallTriangle = double[short_column][short_column];

// The positions from P on. `old` holds those before it.
template <bool trees, bool rising, Own own, int P = 0, class X>
INLINE void small_positions(idx order, const SmallTriangle& a, X x, V<W>* old) {
  old[P] = x[P];
  if constexpr (own != Own::one || P > 0) {
    const SmallTerms<P, rising, own> terms{a[P], old};
    x.set(P, trees ? small_tree(terms) : small_chain(terms));
  }
  if constexpr (P + 1 < short_column)
    if (P + 1 < order) small_positions<trees, rising, own, P + 1>(order, a, x, old);
}

template <bool trees, bool rising, Own own>
void multiply_small(const Block& __restrict t, const SmallTriangle& a) {
  const auto strip = [&](auto x) {
    V<W> old[short_column];
    small_positions<trees, rising, own>(t.order, a, x, old);
  };
  if (t.left) each_strip_of_columns<W>(t, own == Own::one, strip);
  else each_strip_of_rows<W>(t, strip);
}

// `leaf`: the triangle is a block of a larger one.
template <bool trees>
void multiply_small(const Block& t, double alpha, bool leaf) {
  SmallTriangle a;
  for (idx p = 0; p < t.order; ++p) {
    for (idx q = 0; q < p; ++q) a[p][q] = alpha * t.a(p, q);
    a[p][p] = alpha * t.own(p);
  }
  if (t.unit && alpha == 1) {
    if (t.order == 1) return;
    return t.rising ? multiply_small<trees, true, Own::one>(t, a)
                    : multiply_small<trees, false, Own::one>(t, a);
  }
  if (!t.rising) return multiply_small<trees, false, Own::stored>(t, a);
  if constexpr (trees)
    if (leaf && t.unit) return multiply_small<trees, true, Own::alpha>(t, a);
  multiply_small<trees, true, Own::stored>(t, a);
}

}  // namespace tri

}  // namespace
