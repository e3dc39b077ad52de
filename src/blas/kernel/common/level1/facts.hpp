// Promised: what the vector routines of several sets have in common. Each set's level1_facts.hpp picks one of
// these lists and states what it does otherwise. reduction.hpp explains how the orders are written.
#pragma once

#include "blas/kernel/common/reduction.hpp"

namespace {

template <class T>
INLINE T magnitude(T x) {
  return __builtin_elementwise_abs(x);
}
template <class Comparison>
INLINE bool any(Comparison lanes) {
  return __builtin_reduce_or(lanes) != 0;
}

// An increment of 0 names one element again and again.
template <class T>
INLINE bool repeats(const Products<Vec<T>>& t) {
  return t.x.inc == 0 || t.y.inc == 0;
}
template <class T>
INLINE bool repeats(const Products<Run<T>>&) {
  return false;
}

// Blocks of eight terms to eight sums, the rest one by one.
template <class T>
INLINE double eight_sums(const T& t, idx n) {
  return repeats(t) ? one_by_one(t, n)
                    : Sums<8>{n}.take(t, Into<0>{}).template split<2, 4>().joined().total(t);
}

// What ROTMG does when a scale factor has become NaN.
enum class NanScale {
  stepped,  // gives H in full and rescales once, as for a small factor
  flagged,  // gives H in full
  left,
};

// A set adds its own dot() and asum(), for contiguous and for strided vectors.
struct CommonLevel1 {
  static constexpr bool scales_by_one = false;   // SCAL multiplies even by 1
  static constexpr bool skips_zero_axpy = true;  // AXPY returns for a zero factor
  static constexpr bool fuses_norm = false;      // NRM2 adds its squares unrounded
  // Whether AXPY rounds once: a test of y, which GER applies to each of its columns.
  INLINE static auto fuses_axpy(idx /*n*/, CVec /*x*/) {
    return [](DVec) { return Set::fused; };
  }

  // Which vectors count as contiguous in a sum, apart from those with increments of 1.
  static constexpr bool upwards = false;          // increments of -1 do
  static constexpr bool singles_upwards = false;  // DSDOT drops the signs of two negative increments
  static constexpr bool dot_needs_grid = false;   // no vector off the 8-byte grid does
  static constexpr bool asum_needs_grid = false;

  // Where NaNs go.
  static constexpr bool idamax_in_lanes = false;  // IDAMAX may point at one (largest.hpp)
  static constexpr bool nan_in_z = false;         // ROTG hands one on to z, else z is 1
  static constexpr NanScale nan_scale = NanScale::stepped;

  template <class T>
  INLINE static double dsdot(const T& t, idx n) {
    return eight_sums(t, n);
  }
};

// The orders of def, cnr_def and tolv: four pairs of sums, joined one after the other.
struct OrdersInTurn : CommonLevel1 {
  static constexpr bool upwards = true;
  static constexpr bool asum_needs_grid = Set::aligned_sums;

  INLINE static double dot(const Products<Contiguous>& t, idx n) {
    Sums<2, 4> pairs = Sums<8>{n}.ones(t, sse_lead(t.y.p)).take(t, Into<0>{}).split<2, 4>();
    return pairs.take(t, Into<0>{}).ones(t).joined_in_turn().total(t);
  }
  INLINE static double dot(const Products<CVec>& t, idx n) {
    return Sums<2>{n}.take(t, Into<0>{}).ones(t).total(t);
  }
  INLINE static double asum(const Magnitudes<Contiguous>& t, idx n) {
    Sums<2, 4> pairs = Sums<4>{n}.ones(t, sse_lead(t.x.p)).take(t, Into<0, 0, 0, 0>{}).split<2, 4>();
    pairs.take(t, Into<0, 1, 3, 2>{}).take(t, Into<0, 1>{}).take(t, Into<0>{}).ones(t);
    return pairs.joined_in_turn().total(t);
  }
  INLINE static double asum(const Magnitudes<CVec>& t, idx n) { return one_by_one(t, n); }
};

// The orders of brak3, and of avx for long vectors: blocks go to four pairs of sums, the pairs of terms left
// over to the first.
struct OrdersByPairs : CommonLevel1 {
  static constexpr bool nan_in_z = true;
  static constexpr NanScale nan_scale = NanScale::flagged;

  template <class T, int... Block>
  INLINE static double by_pairs(const T& t, idx n, Into<Block...> block) {
    return Sums<8>{n}.take(t, block).template split<2, 4>().take(t, Into<0>{}).joined().total(t);
  }
  INLINE static double dot(const Products<Contiguous>& t, idx n) {
    return by_pairs(t, n, Into<0, 0, 0, 0>{});
  }
  INLINE static double dot(const Products<CVec>& t, idx n) { return eight_sums(t, n); }
  INLINE static double asum(const Magnitudes<Contiguous>& t, idx n) { return by_pairs(t, n, Into<0, 0>{}); }
  INLINE static double asum(const Magnitudes<CVec>& t, idx n) {
    return Sums<2, 8>{n}.take(t, Into<0, 1, 2, 3, 4, 5, 6, 7>{}).joined().take(t, Into<0>{}).total(t);
  }
};

// What avx2 and avx512_orq do with contiguous vectors. Blocks of 32 products become eight chains of four,
// fused; blocks of 16 magnitudes eight pairs. Each is then added to its sum.
INLINE Sums<8> fused_chains(const Products<Contiguous>& t, idx n) {
  const auto in_vectors_of = [&]<int W>(Width<W>) INLINED {
    Sums<W, 8 / W> s{n};
    s.template blocks<32>([&](idx i) {
      for (int r = 0; r < 8 / W; ++r, i += W) {
        V<W> chain = load<W>(t.x, i + 24) * load<W>(t.y, i + 24);
        for (int from = 16; from >= 0; from -= 8)
          chain = madd<true>(load<W>(t.x, i + from), load<W>(t.y, i + from), chain);
        s.sum[r] = chain + s.sum[r];
      }
    });
    return s.template split<8, 1>();
  };
  // Beyond the second-level cache, unaligned loads of 64 bytes lose a fifth of the speed. The bits are the
  // same.
  return Set::lanes == 8 && n < 65536 ? in_vectors_of(Width<8>{}) : in_vectors_of(Width<4>{});
}
INLINE Sums<2> paired_magnitudes(const Magnitudes<Contiguous>& t, Sums<8> s) {
  s.blocks<16>([&](idx i) { s.sum[0] = t.add<8>(magnitude(load<8>(t.x, i)), i + 8) + s.sum[0]; });
  return s.split<2, 4>().take(t, Into<0>{}).joined();
}

}  // namespace
