// Promised: how the vector routines of avx512_orq differ from those of other sets.
#pragma once

#include "blas/kernel/common/level1/facts.hpp"

namespace {

// Decides for each vector routine how many running vectors it keeps, where its blocks start and
// whether it fuses. Dot products and dsdot mostly feed two vectors of eight, which finished folds
// together with the terms left over. Length, stride, alignment and reproducible() choose between
// the paths, and a changed choice can change the last bits of a result.
struct Level1Facts : CommonLevel1 {
  static constexpr bool fuses_norm = true;
  static constexpr bool asum_needs_grid = true;
  static constexpr NanScale nan_scale = NanScale::flagged;

  // Short updates round twice when both vectors lie alike.
  INLINE static auto fuses_axpy(idx n, CVec x) {
    // What depends on x is settled once, and the returned test adds only what depends on y. It
    // captures by value because it outlives this call.
    const bool always = n >= 2048 || x.inc != 1 || !on_grid(x.p) || reproducible();
    return [=](DVec y) { return always || y.inc != 1 || !same_phase(x.p, y.p, 32); };
  }

  // What the blocks have left goes to the first of two vectors.
  template <class T>
  INLINE static double finished(const T& t, Sums<8, 2> s) {
    return s.take(t, Into<0>{}).spread(t, 8).joined().total(t);
  }
  template <class X>
  INLINE static double two_vectors(const FusedProducts<X>& t, idx n, idx lead = 0) {
    Sums<8, 2> s{n};
    s.spread(t, lead).template blocks<32>([&](idx i) {
      // Within a block the later eight terms go in first: the first vector takes terms 17 to 24,
      // then 1 to 8. Swapping them would change the rounding.
      s.sum[0] = t.template add<8>(t.template add<8>(s.sum[0], i + 16), i);
      s.sum[1] = t.template add<8>(t.template add<8>(s.sum[1], i + 24), i + 8);
    });
    return finished(t, s);
  }
  INLINE static double dot(const Products<Contiguous>& t, idx n) {
    const FusedProducts<Contiguous> fused{t.x, t.y};
    if (n >= 2048) return fused_chains(t, n).split<2, 4>().take(fused, Into<0>{}).joined().total(t);
    // With reproducible() the address of y has no say below 2048 terms. Otherwise, from 561 on, a
    // y off the grid can reach no boundary, so the whole vectors all go into the first sum.
    if (n < 561 || reproducible()) return two_vectors(fused, n);
    // The blocks begin at a 64-byte boundary of y, if there is one.
    return on_grid(t.y.p) ? two_vectors(fused, n, lead_to(t.y.p, 64)) : finished(fused, {n});
  }
  INLINE static double dot(const Products<CVec>& t, idx n) {
    const FusedProducts<CVec> fused{t.x, t.y};
    return repeats(t) ? one_by_one(fused, n) : two_vectors(fused, n);
  }
  INLINE static double asum(const Magnitudes<Contiguous>& t, idx n) {
    // One element is set aside when that brings x to a 16-byte boundary. The sums then start at
    // term 2, and the first magnitude is added back at the end.
    const bool lead = lead_to(t.x.p, 16) == 1 && !reproducible();
    Sums<2> pair = paired_magnitudes(t, Sums<8>{n, 1 + lead});
    return pair.rest(t, (lead ? magnitude(*t.x.p) : 0) + fold<2>(pair.sum[0]));
  }
  INLINE static double asum(const Magnitudes<CVec>& t, idx n) {
    return Sums<8, 8>{n}
        .take(t, Into<0, 1, 2, 3, 4, 5, 6, 7>{})
        .joined()
        .take(t, Into<0>{})
        .spread(t, 8)
        .total(t);
  }
  template <class T>
  INLINE static double dsdot(const T& t, idx n) {
    if (repeats(t)) return one_by_one(t, n);
    Sums<8, 2> s{n};
    s.template blocks<64>([&](idx i) {
      // Each of the two vectors takes four loads a block in two chains: one goes on from the
      // running sum, the other starts from zero, and then they are joined. The step of 8 in i
      // moves the second vector to its own terms.
      for (int r = 0; r < 2; ++r, i += 8)
        s.sum[r] = t.template add<8>(t.template add<8>(s.sum[r], i), i + 32) +
                   t.template add<8>(t.template add<8>(V<8>{}, i + 16), i + 48);
    });
    return finished(t, s);
  }
};

}  // namespace
