// One triangle against many right-hand sides: the innermost step of every triangular solve and product.
//
// The triangle and the right-hand sides are numbered by position, in the order of work: position s of a
// solve needs the solved positions before it, position s of a product the unchanged ones after it. So both
// walk upwards, whatever the side, the triangle and the transposition.
//
// A strip of right-hand sides is copied into a panel, position after position, and worked on there. The
// sums do not depend on where a right-hand side stands in its strip.
#pragma once

#include <utility>

#include "blas/kernel/common/gemm_tile.hpp"
#include "tri_facts.hpp"

namespace {

enum class Job { solve, multiply };

namespace tri {

constexpr int W = Set::lanes, U = TriFacts::unknowns, width = TriFacts::vectors * W;

// Elements by position, at signed distances from the first.
template <class T>
struct Positions {
  T* p;
  idx row, column;

  INLINE T& operator()(idx i, idx j) const { return p[i * row + j * column]; }
};
using Triangle = Positions<const double>;  // (position, position)
using Sides = Positions<double>;           // (position, right-hand side)

// --- the triangle as the kernels read it: blocks of U positions, each term for all of them at once ---

constexpr idx packed_size(idx order) {
  const idx all = round_up(order, U);
  return round_up(all * (all + 1) / 2, 8);  // the panel behind it begins with a cache line
}

// A solve adds the negative of its terms and multiplies by the reciprocal of the diagonal, or divides.
template <Job job>
void pack(idx order, Triangle a, bool unit, bool divide, double alpha, double* to) {
  const double scale = job == Job::solve ? -1 : alpha;
  for (idx s = 0; s < order; s += U) {
    const idx here = min(order - s, U);
    const auto terms = [&](idx from, idx end) {
      for (idx t = from; t < end; ++t, to += U)
        for (int u = 0; u < U; ++u) to[u] = u < here ? scale * a(s + u, t) : 0;
    };
    if constexpr (job == Job::solve) terms(0, s);
    for (int v = 0; v < U; ++v) {
      const double own = unit || v >= here ? 1 : a(s + v, s + v);
      *to++ = job == Job::multiply ? alpha * own : divide ? own : 1 / own;
      for (int u = job == Job::solve ? v + 1 : 0; u < (job == Job::solve ? U : v); ++u)
        *to++ = max(u, v) < here ? scale * a(s + u, s + v) : 0;
    }
    if constexpr (job == Job::multiply) terms(s + U, order);
  }
}

// --- kernels over a panel of H right-hand sides a position ---

template <int H, bool divide>
void solve(idx order, const double* t, double* panel, idx step) {
  using Sums = Tile<H, U>;
  for (idx s = 0; s < order; s += U) {
    double* const here = panel + s * step;
    const auto old = [&](int u, int r) { return load<W>(here + u * step + r * W); };
    Sums x;
    for (int u = 0; u < U; ++u)
      for (int r = 0; r < Sums::vectors; ++r) x.sum[u][r] = TriFacts::sums_apart ? V<W>{} : old(u, r);
    multiply(x, s, panel, step, t, U, 1);
    t += s * U;
#pragma clang loop unroll(full)
    for (int v = 0; v < U; ++v) {
      const V<W> own = splat<W>(*t++);
      for (int r = 0; r < Sums::vectors; ++r) {
        const V<W> rest = TriFacts::sums_apart ? old(v, r) + x.sum[v][r] : x.sum[v][r];
        x.sum[v][r] = divide ? rest / own : rest * own;
        store<W>(here + v * step + r * W, x.sum[v][r]);
      }
      for (int u = v + 1; u < U; ++u, ++t)
        for (int r = 0; r < Sums::vectors; ++r) x.sum[u][r] = madd(splat<W>(*t), x.sum[v][r], x.sum[u][r]);
    }
  }
}

// Each sum begins with the diagonal and goes away from it.
template <int H, bool fused>
void product(idx order, const double* t, double* panel, idx step) {
  using Sums = Tile<H, U>;
  for (idx s = 0; s < order; s += U) {
    double* const here = panel + s * step;
    Sums x;
#pragma clang loop unroll(full)
    for (int v = 0; v < U; ++v) {
      V<W> y[Sums::vectors];
      for (int r = 0; r < Sums::vectors; ++r) {
        y[r] = load<W>(here + v * step + r * W);
        x.sum[v][r] = splat<W>(*t) * y[r];
      }
      ++t;
      for (int u = 0; u < v; ++u, ++t)
        for (int r = 0; r < Sums::vectors; ++r) x.sum[u][r] = madd<fused>(splat<W>(*t), y[r], x.sum[u][r]);
    }
    const idx rest = max(order - s - U, 0);
    multiply<fused>(x, rest, here + U * step, step, t, U, 1);
    t += rest * U;
    for (int u = 0; u < U; ++u)
      for (int r = 0; r < Sums::vectors; ++r) store<W>(here + u * step + r * W, x.sum[u][r]);
  }
}

// --- strips of right-hand sides, in and out of the panel ---

template <int S, std::size_t... L>
INLINE void exchange(V<W>& a, V<W>& b, std::index_sequence<L...>) {
  const V<W> low = __builtin_shufflevector(a, b, (L & S ? W + L - S : L)...);
  b = __builtin_shufflevector(a, b, (L & S ? W + L : L + S)...);
  a = low;
}
template <int S = 1>
INLINE void transpose(V<W> (&v)[W]) {
  if constexpr (S < W) {
    for (int i = 0; i < W; ++i)
      if (!(i & S)) exchange<S>(v[i], v[i + S], std::make_index_sequence<W>{});
    transpose<2 * S>(v);
  }
}

template <int H, bool in>
void move(idx order, idx count, Sides b, double* panel) {
  const auto line = [=](idx s, int r) { return panel + s * H + r; };
  if (count == H && b.column == 1) {
    for (idx s = 0; s < order; ++s)
      for (int r = 0; r < H; r += W) {
        double* const outside = &b(s, r);
        store<W>(in ? line(s, r) : outside, load<W>(in ? outside : line(s, r)));
      }
  } else if (count == H && order >= W) {
    for (idx next = 0; next < order; next += W)
      for (int r = 0; r < H; r += W) {
        const idx s = min(next, order - W);  // the last block overlaps the one before
        // Positions may run against the memory: value i of a column is then position W - 1 - i.
        double* const outside = &b(b.row > 0 ? s : s + W - 1, r);
        const auto inside = [&](int i) { return line(s + (b.row > 0 ? i : W - 1 - i), r); };
        V<W> v[W];
        for (int i = 0; i < W; ++i) v[i] = load<W>(in ? outside + i * b.column : inside(i));
        transpose(v);
        for (int i = 0; i < W; ++i) store<W>(in ? inside(i) : outside + i * b.column, v[i]);
      }
  } else {
    for (idx s = 0; s < order; ++s)
      for (int r = 0; r < H; ++r)
        if (in) *line(s, r) = r < count ? b(s, r) : 0;
        else if (r < count) b(s, r) = *line(s, r);
  }
  // Terms of the positions that fill the last block add nothing: x + 0 (-0.0) is x, also for x = -0.0.
  if (in)
    for (idx s = order; s < round_up(order, U); ++s)
      for (int r = 0; r < H; ++r) *line(s, r) = -0.0;
}

// op(A)^-1 B or op(A) B on one triangle. The triangle from the left is multiplied without fusing.
struct Leaf {
  double *packed, *panel;
  bool unit, left;
  double alpha;

  template <Job job>
  void run(idx order, idx count, Triangle a, Sides b) const {
    bool divide = left && TriFacts::divides_left;
    if (job == Job::solve && !unit)
      for (idx s = 0; s < order; ++s) divide |= __builtin_fabs(a(s, s)) < 0x1p-1022 && a(s, s) != 0;
    pack<job>(order, a, unit, divide, alpha, packed);
    for (; count >= width; count -= width, b.p += width * b.column)
      strip<job, width>(order, width, b, divide);
    for (; count > 0; count -= W, b.p += W * b.column) strip<job, W>(order, min(count, W), b, divide);
  }

 private:
  template <Job job, int H>
  void strip(idx order, idx count, Sides b, bool divide) const {
    // A few columns of B are a panel already.
    const bool in_place = !left && count == H && order <= 32 && order % U == 0;
    double* const x = in_place ? b.p : panel;
    const idx step = in_place ? b.row : H;
    if (!in_place) move<H, true>(order, count, b, panel);
    if constexpr (job == Job::solve) (divide ? solve<H, true> : solve<H, false>)(order, packed, x, step);
    else (left ? product<H, false> : product<H, Set::fused>)(order, packed, x, step);
    if (!in_place) move<H, false>(order, count, b, panel);
  }
};

}  // namespace tri

}  // namespace
