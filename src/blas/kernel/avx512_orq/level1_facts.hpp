// How the vector routines of avx512_orq differ from those of other sets.
#pragma once

#include "blas/kernel/common/reduction.hpp"

namespace {

struct Level1Facts : CommonLevel1 {
  static constexpr bool fuses_norm = true;
  // Short updates round twice when both vectors lie alike.
  INLINE static bool fuses_axpy(idx n, CVec x, DVec y) {
    return n >= 2048 || x.inc != 1 || y.inc != 1 || !same_phase(x.p, y.p, 32) || !on_grid(x.p) ||
           reproducible();
  }

  template <class X>
  INLINE static double two_vectors(const FusedProducts<X>& t, idx n, idx lead = 0) {
    Sums<8, 2> s{n};
    s.spread(t, lead).template blocks<32>([&](idx i) {
      s.sum[0] = t.template add<8>(t.template add<8>(s.sum[0], i + 16), i);
      s.sum[1] = t.template add<8>(t.template add<8>(s.sum[1], i + 24), i + 8);
    });
    return s.take(t, Into<0>{}).spread(t, 8).joined().total(t);
  }
  INLINE static double dot(const Products<Contiguous>& t, idx n) {
    const FusedProducts<Contiguous> fused{t.x, t.y};
    if (n >= 2048) return fused_chains(t, n).split<2, 4>().take(fused, Into<0>{}).joined().total(t);
    return two_vectors(fused, n, n < 561 || !on_grid(t.y.p) || reproducible() ? 0 : lead_to(t.y.p, 64));
  }
  INLINE static double dot(const Products<CVec>& t, idx n) {
    const FusedProducts<CVec> fused{t.x, t.y};
    return repeats(t) ? one_by_one(fused, n) : two_vectors(fused, n);
  }
  INLINE static double asum(const Magnitudes<Contiguous>& t, idx n) {
    const bool lead = !reproducible() && !same_phase(t.x.p, nullptr, 16);
    Sums<2> pair = paired_magnitudes(t, Sums<8>{n, 1 + lead});
    return pair.rest(t, (lead ? __builtin_fabs(*t.x.p) : 0) + fold<2>(pair.sum[0]));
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
      for (int r = 0; r < 2; ++r, i += 8)
        s.sum[r] = t.template add<8>(t.template add<8>(s.sum[r], i), i + 32) +
                   t.template add<8>(t.template add<8>(V<8>{}, i + 16), i + 48);
    });
    return s.take(t, Into<0>{}).spread(t, 8).joined().total(t);
  }
};

}  // namespace
