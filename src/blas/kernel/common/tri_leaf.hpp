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

#include "blas/kernel/common/lanes.hpp"
#include "tri_facts.hpp"

namespace {

enum class Job { solve, multiply };

namespace tri {

constexpr int W = Set::lanes, U = TriFacts::unknowns, R = TriFacts::vectors;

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

constexpr idx packed_size(idx order) { return round_up(order, U) * (round_up(order, U) + 1) / 2; }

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

// --- kernels over a panel of N vectors a position ---

template <int N>
struct Tile {
  V<W> x[U][N];
};

// Adds the terms of `count` positions, one after the other.
template <bool fused, int N>
INLINE const double* add_terms(Tile<N>& sum, idx count, const double* t, const double* panel) {
  for (; count > 0; --count, t += U, panel += N * W) {
    V<W> y[N];
    for (int r = 0; r < N; ++r) y[r] = load<W>(panel + r * W);
    for (int u = 0; u < U; ++u)
      for (int r = 0; r < N; ++r) sum.x[u][r] = madd<fused>(splat<W>(t[u]), y[r], sum.x[u][r]);
  }
  return t;
}

template <int N, bool divide>
void solve(idx order, const double* t, double* panel) {
  for (idx s = 0; s < order; s += U) {
    double* const here = panel + s * N * W;
    const auto old = [&](int u, int r) { return load<W>(here + (u * N + r) * W); };
    Tile<N> sum;
    for (int u = 0; u < U; ++u)
      for (int r = 0; r < N; ++r) sum.x[u][r] = TriFacts::sums_apart ? V<W>{} : old(u, r);
    t = add_terms<Set::fused>(sum, s, t, panel);
    for (int v = 0; v < U; ++v) {
      const V<W> own = splat<W>(*t++);
      for (int r = 0; r < N; ++r) {
        const V<W> rest = TriFacts::sums_apart ? old(v, r) + sum.x[v][r] : sum.x[v][r];
        sum.x[v][r] = divide ? rest / own : rest * own;
        store<W>(here + (v * N + r) * W, sum.x[v][r]);
      }
      for (int u = v + 1; u < U; ++u, ++t)
        for (int r = 0; r < N; ++r) sum.x[u][r] = madd(splat<W>(*t), sum.x[v][r], sum.x[u][r]);
    }
  }
}

// Each sum begins with the diagonal and goes away from it.
template <int N, bool fused>
void multiply(idx order, const double* t, double* panel) {
  for (idx s = 0; s < order; s += U) {
    double* const here = panel + s * N * W;
    Tile<N> sum;
    for (int v = 0; v < U; ++v) {
      V<W> y[N];
      for (int r = 0; r < N; ++r) {
        y[r] = load<W>(here + (v * N + r) * W);
        sum.x[v][r] = splat<W>(*t) * y[r];
      }
      ++t;
      for (int u = 0; u < v; ++u, ++t)
        for (int r = 0; r < N; ++r) sum.x[u][r] = madd<fused>(splat<W>(*t), y[r], sum.x[u][r]);
    }
    t = add_terms<fused>(sum, order - s - U, t, here + U * N * W);
    for (int u = 0; u < U; ++u)
      for (int r = 0; r < N; ++r) store<W>(here + (u * N + r) * W, sum.x[u][r]);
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

template <int N, bool in>
void move(idx order, idx count, Sides b, double* panel) {
  const auto vector = [](double* to, const double* from) { store<W>(to, load<W>(from)); };
  idx s = 0;
  if (count == N * W && b.column == 1) {
    for (; s < order; ++s)
      for (int r = 0; r < N * W; r += W) {
        double *const inside = panel + s * N * W + r, *const outside = &b(s, r);
        in ? vector(inside, outside) : vector(outside, inside);
      }
  } else if (count == N * W) {
    for (; s + W <= order; s += W)
      for (int r = 0; r < N * W; r += W) {
        // Positions may run against the memory: line i of it is then position W - 1 - i.
        double* const outside = &b(b.row > 0 ? s : s + W - 1, r);
        const auto inside = [&](int i) { return panel + (s + (b.row > 0 ? i : W - 1 - i)) * N * W + r; };
        V<W> v[W];
        for (int i = 0; i < W; ++i) v[i] = load<W>(in ? outside + i * b.column : inside(i));
        transpose(v);
        for (int i = 0; i < W; ++i) store<W>(in ? inside(i) : outside + i * b.column, v[i]);
      }
  }
  for (; s < order; ++s)
    for (idx r = 0; r < N * W; ++r) {
      double& inside = panel[s * N * W + r];
      if (r >= count) inside = 0;
      else if (in) inside = b(s, r);
      else b(s, r) = inside;
    }
  // Terms of the positions that fill the last block add nothing: x + 0 (-0.0) is x, also for x = -0.0.
  if (in)
    for (; s < round_up(order, U); ++s)
      for (int r = 0; r < N * W; ++r) panel[s * N * W + r] = -0.0;
}

// op(A)^-1 B or op(A) B on one triangle. The triangle from the left is multiplied without fusing.
struct Leaf {
  double *packed, *panel;
  bool unit, left;
  double alpha;

  template <Job job>
  void run(idx order, idx count, Triangle a, Sides b) const {
    bool divide = TriFacts::divides(left);
    if (job == Job::solve && !unit)
      for (idx s = 0; s < order; ++s) divide |= __builtin_fabs(a(s, s)) < 0x1p-1022 && a(s, s) != 0;
    pack<job>(order, a, unit, divide, alpha, packed);
    for (; count >= R * W; count -= R * W, b.p += R * W * b.column) strip<job, R>(order, R * W, b, divide);
    for (; count > 0; count -= W, b.p += W * b.column) strip<job, 1>(order, min(count, W), b, divide);
  }

 private:
  template <Job job, int N>
  void strip(idx order, idx count, Sides b, bool divide) const {
    move<N, true>(order, count, b, panel);
    if constexpr (job == Job::solve) (divide ? solve<N, true> : solve<N, false>)(order, packed, panel);
    else (left ? multiply<N, false> : multiply<N, Set::fused>)(order, packed, panel);
    move<N, false>(order, count, b, panel);
  }
};

}  // namespace tri

}  // namespace
