// A reflector on the blocks of a band, for one processor. The blocks are too small for the level-2 BLAS:
// their calls and edges would take as long as the arithmetic, and each block would come twice from the second
// cache.
#include "lapack_ps/bulge.hpp"
#include "blas/kernel/common/level2/orders.hpp"

namespace {

// C := C - v (tau C' v)' on K columns.
template <int K>
INLINE void from_the_left(idx n, double tau, Contiguous v, DMat c) {
  V<L> sum[K]{};
  idx i = 1;
  for (; i + L <= n + 1; i += L)
    UNROLLED for (int k = 0; k < K; ++k) sum[k] = madd(load<L>(&c(i, k + 1)), load<L>(v, i), sum[k]);
  if (i <= n) {
    const V<L> last = load_first<L>(&v(i), n - i + 1);
    UNROLLED for (int k = 0; k < K; ++k) sum[k] = madd(load_first<L>(&c(i, k + 1), n - i + 1), last, sum[k]);
  }
  double t[K];
  UNROLLED for (int k = 0; k < K; ++k) t[k] = -tau * fold<L>(sum[k]);
  each<L>(n, [&]<int W>(Width<W>, idx i) INLINED {
    const V<W> x = load<W>(v, i);
    UNROLLED for (int k = 0; k < K; ++k)
        store<W>(&c(i, k + 1), madd(x, splat<W>(t[k]), load<W>(&c(i, k + 1))));
  });
}

// C := C - (tau C v) v' on R vectors of rows.
template <int W, int R>
INLINE void from_the_right(idx n, double tau, Contiguous v, DMat c) {
  V<W> sum[R]{};
  for (idx j = 1; j <= n; ++j)
    UNROLLED for (int r = 0; r < R; ++r) sum[r] = madd(load<W>(&c(1 + r * W, j)), splat<W>(v(j)), sum[r]);
  UNROLLED for (int r = 0; r < R; ++r) sum[r] *= -tau;
  for (idx j = n; j >= 1; --j) {
    const V<W> x = splat<W>(v(j));
    UNROLLED for (int r = 0; r < R; ++r)
        store<W>(&c(1 + r * W, j), madd(sum[r], x, load<W>(&c(1 + r * W, j))));
  }
}

// The columns j to j + K - 1 of a lower triangle in y := y + A v.
template <int K>
INLINE void multiply(idx n, idx j, CMat a, Contiguous v, Run<double> y) {
  Contiguous columns[K];
  double t[K], s[K];
  UNROLLED for (int k = 0; k < K; ++k) columns[k] = {&a(j + K, j + k)}, t[k] = v(j + k), s[k] = 0;
  if (j + K <= n) sweep<Chain, GroupSum>(n - j - K + 1, columns, t, y.from(j + K), v.from(j + K), s);
  UNROLLED for (int k = 0; k < K; ++k) {
    double own = y(j + k);
    UNROLLED for (int i = 0; i < K; ++i) own = madd(i < k ? a(j + k, j + i) : a(j + i, j + k), t[i], own);
    y(j + k) = own + s[k];
  }
}
// The same columns in A := A + v w' + w v'.
template <int K>
INLINE void update(idx n, idx j, DMat a, Contiguous v, Run<double> w) {
  double vj[K], wj[K];
  UNROLLED for (int k = 0; k < K; ++k) vj[k] = v(j + k), wj[k] = w(j + k);
  UNROLLED for (int k = 0; k < K; ++k) {
    UNROLLED for (int i = k; i < K; ++i) {
      a(j + i, j + k) = madd(wj[i], vj[k], madd(vj[i], wj[k], a(j + i, j + k)));
    }
  }
  each<L>(
      n,
      [&]<int W>(Width<W>, idx i) INLINED {
        const V<W> x = load<W>(v, i), y = load<W>(w, i);
        UNROLLED for (int k = 0; k < K; ++k)
            store<W>(&a(i, j + k), madd(y, splat<W>(vj[k]), madd(x, splat<W>(wj[k]), load<W>(&a(i, j + k)))));
      },
      j + K);
}

void reflect_bulge(idx n, idx left, idx below, double tau, CArray vector, DMat a, DArray work) {
  if (tau == 0) return;
  const Contiguous v{vector.p};
  const Run<double> w{work.p};
  each<8>(left, [&]<int K>(Width<K>, idx j) INLINED { from_the_left<K>(n, tau, v, a.from(1, j - left)); });

  for (idx i = 1; i <= n; ++i) w(i) = 0;
  each<4>(n, [&]<int K>(Width<K>, idx j) INLINED { multiply<K>(n, j, a, v, w); });
  const double alpha = -0.5 * tau * ordered_sum<GroupSum>(n, w, v, 0);
  for (idx i = 1; i <= n; ++i) w(i) = -tau * madd(alpha, v(i), w(i));
  each<4>(n, [&]<int K>(Width<K>, idx j) INLINED { update<K>(n, j, a, v, w); });

  each<8 * L>(below, [&]<int Rows>(Width<Rows>, idx i) INLINED {
    from_the_right<min(Rows, L), max(Rows / L, 1)>(n, tau, v, a.from(n + i, 1));
  });
}

}  // namespace

constinit const lapack::ps::Bulge lapack::ps::SET::bulge{.reflect_bulge = ::reflect_bulge};
