// While a few columns come from the memory for their dot products, the ones before them, which are still in
// the cache, are added to the sum.
#include "lapack_ps/bidiagonal.hpp"
#include "blas/kernel/common/lanes.hpp"

namespace {

constexpr int W = Set::lanes, Together = 4;

// dots := the New columns from `a` on times v;  sum += the Old columns before them times their weights.
template <int New, int Old>
INLINE void pass(idx m, const double* a, idx ld, const double* v, const double* weights, double* sum,
                 double* dots) {
  V<W> lanes[2][New + 1]{}, weight[Old + 1];
  for (int j = 0; j < Old; ++j) weight[j] = splat<W>(weights[j]);
  const auto step = [&](idx i, V<W>* into, auto get, auto put) INLINED {
    const V<W> x = get(v + i);
    for (int j = 0; j < New; ++j) into[j] = madd(get(a + j * ld + i), x, into[j]);
    if constexpr (Old > 0) {
      V<W> s = get(sum + i);
      for (int j = 0; j < Old; ++j) s = madd(get(a + (j - Old) * ld + i), weight[j], s);
      put(sum + i, s);
    }
  };
  idx i = 0;
  for (; i + 2 * W <= m; i += 2 * W) {
    // The next columns come into the second cache meanwhile: a fifth faster from the memory.
    for (int j = 0; j < New; ++j)
      for (int line = 0; line < 2 * W; line += 8) __builtin_prefetch(a + (j + New) * ld + i + line, 0, 2);
    step(i, lanes[0], load<W>, store<W>), step(i + W, lanes[1], load<W>, store<W>);
  }
  for (; i < m; i += W)
    step(
        i, lanes[0], [&](const double* p) INLINED { return load_first<W>(p, m - i); },
        [&](double* p, V<W> s) INLINED { store_first<W>(p, s, m - i); });
  for (int j = 0; j < New; ++j) dots[j] = fold<W>(lanes[0][j] + lanes[1][j]);
}

// n is a multiple of G.
template <int G>
void in_groups(idx m, idx n, CMat a, CArray v, double tau, DVec y, DVec row, DArray sum) {
  if (n == 0) return;
  double dots[G], weights[G];
  for (idx first = 1; first <= n; first += G) {
    if (first == 1) pass<G, 0>(m, a.p, a.ld, v.p, weights, sum.p, dots);
    else pass<G, G>(m, &a(1, first), a.ld, v.p, weights, sum.p, dots);
    for (idx j = first; j < first + G; ++j) {
      y(j) = tau * (y(j) + dots[j - first]);
      weights[j - first] = row(j) += a(1, j) - y(j);
    }
  }
  pass<0, G>(m, &a(1, n + 1), a.ld, v.p, weights, sum.p, dots);
}

void both_products(idx m, idx n, CMat a, CArray v, double tau, DVec y, DVec row, DArray sum) {
  const idx whole = round_down(n, Together);
  in_groups<Together>(m, whole, a, v, tau, y, row, sum);
  in_groups<1>(m, n - whole, a.from(1, whole + 1), v, tau, y.from(whole + 1), row.from(whole + 1), sum);
}

}  // namespace

constinit const lapack::ps::Bidiagonal lapack::ps::SET::bidiagonal{.both_products = ::both_products};
