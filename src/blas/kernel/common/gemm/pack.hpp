// Copies of op(A) and op(B) in the order in which the register tile reads them: panels of some lines (rows of
// op(A), columns of op(B)), and in a panel one group of its lines after the other along the depth.
#pragma once

#include "blas/kernel/common/lanes.hpp"

namespace {

// A panel of `width` lines in memory, taken while at least `least` lines are left; the tile computes the
// first `used` of them. Lines that the matrix does not have are zero.
struct Panel {
  int width, least = width, used = width;
};

// The panels that a dimension is cut into, widest first; the last ones take every rest.
template <Panel... P>
struct Panels {
  static constexpr Panel all[]{P...}, widest = all[0];

  // f.operator()<Panel>(first line, lines there)
  template <class F>
  INLINE static void each(idx lines, F f) {
    idx from = 0;
    const auto take = [&]<Panel Q>() INLINED {
      for (; lines - from >= Q.least; from += Q.width)
        f.template operator()<Q>(from, min(lines - from, Q.width));
    };
    (take.template operator()<P>(), ...);
  }
};

// A block of lines along the depth: its neighbours in a line or in a step of the depth are next to each
// other.
struct Lines {
  const double* p;
  idx ld;
  bool across;  // the lines lie side by side; else each is contiguous

  INLINE Lines from(idx line, idx depth) const {
    return {across ? p + line + depth * ld : p + depth + line * ld, ld, across};
  }
};

// Calls f.operator()<L>(first) for the vectors that W lines fill.
template <int W, int From = 0, class F>
INLINE void each_vector(F f) {
  if constexpr (From < W) {
    constexpr int left = W - From, L = left >= Set::lanes ? Set::lanes : left >= 4 ? 4 : left >= 2 ? 2 : 1;
    f.template operator()<L>(From);
    each_vector<W, From + L>(f);
  }
}

// W lines of a panel whose groups are `stride` doubles long. Scaled zeros stand for those beyond the first
// `there`.
template <int W, class Scale>
INLINE void pack_lines(idx depth, Lines a, double* packed, idx stride, Scale scale, idx there = W) {
  if (a.across) {
#pragma clang loop unroll(disable)
    for (idx l = 0; l < depth; ++l)
      each_vector<W>([&]<int L>(int i) INLINED {
        const double* const p = a.p + l * a.ld + i;
        store<L>(packed + l * stride + i, scale(there >= i + L ? load<L>(p) : load_first<L>(p, there - i)));
      });
    return;
  }
  each_vector<W>([&]<int L>(int i) INLINED {
    // Squares of L lines and L steps are transposed in registers.
    const auto square = [&](idx l, idx steps) INLINED {
      V<L> v[L]{};
      for (int q = 0; q < L; ++q) {
        const double* const p = a.p + l + (i + q) * a.ld;
        if (i + q < there) v[q] = steps == L ? load<L>(p) : load_first<L>(p, steps);
      }
      if constexpr (L > 1) transpose<L>(v);
      for (int q = 0; q < L; ++q)
        if (q < steps) store<L>(packed + (l + q) * stride + i, scale(v[q]));
    };
    idx l = 0;
#pragma clang loop unroll(disable)
    for (; l + L <= depth; l += L) square(l, L);
    if (l < depth) square(l, (depth - l) % L);
  });
}

// A panel that has `there` lines of the matrix.
template <Panel Q, class Scale>
INLINE void pack_panel(idx there, idx depth, Lines a, double* panel, Scale scale) {
  __builtin_assume(there >= Q.least);
  if (there >= Q.width) return pack_lines<Q.width>(depth, a, panel, Q.width, scale);
  pack_lines<Q.width>(depth, a, panel, Q.width, scale, there);
  if constexpr (Set::lanes == 2)  // these sets promise +0, whatever the factor
    for (idx l = 0; l < depth; ++l)
      for (idx z = there; z < Q.width; ++z) panel[l * Q.width + z] = 0;
}

// Packs `lines` of op(A) or op(B). The panel that starts at line i lies at i * packed_depth.
template <class P, class Scale>
INLINE void pack(idx lines, idx depth, Lines a, double* packed, idx packed_depth, Scale scale) {
  P::each(lines, [&]<Panel Q>(idx from, idx there) {
    pack_panel<Q>(there, depth, a.from(from, 0), packed + from * packed_depth, scale);
  });
}

}  // namespace
