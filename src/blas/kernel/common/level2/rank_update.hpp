// A += alpha x x' and A += alpha (x y' + y x') in one triangle of a symmetric matrix.
#pragma once

#include "blas/kernel/common/level2/triangle.hpp"

namespace {

// The update of k columns by P vectors. The rows that these columns have beyond their own triangle number
// `extra`: above it in the upper triangle, below it in the lower one. A whole matrix has none.
template <int P, class X, class M>
struct RankUpdate {
  Uplo uplo;
  idx k, extra;
  double alpha;
  X x[P];
  M a;

  INLINE idx diagonal(idx j) const { return uplo == Upper ? extra + j : j; }  // its row in column j
  INLINE Rows rows(idx j) const { return uplo == Upper ? Rows{1, extra + j} : Rows{j, k + extra}; }
  // A column whose own elements of the vectors are zero is left alone, whatever the others hold.
  INLINE bool takes_part(idx j, int columns = 1) const {
    bool all = j + columns - 1 <= k;
    for (int c = 0; c < columns && all; ++c)
      all = x[0](diagonal(j + c)) != 0 || x[P - 1](diagonal(j + c)) != 0;
    return all;
  }
};

// K neighbouring columns of an update with their factors.
template <int K, int P, class X>
struct UpdatedColumns {
  X x[P];
  Run<double> column[K];
  double t[K][P];

  template <class M>
  INLINE UpdatedColumns(const RankUpdate<P, X, M>& u, idx j) {
    for (int p = 0; p < P; ++p) x[p] = u.x[p];
    for (int k = 0; k < K; ++k) {
      column[k] = down(u.a, 1, j + k);
      for (int p = 0; p < P; ++p) t[k][p] = u.alpha * x[P - 1 - p](u.diagonal(j + k));
    }
  }
  template <class Form, int W>
  INLINE void updated(idx i, V<W> (&result)[K]) const {
    V<W> xi[P], factor[P];
    for (int p = 0; p < P; ++p) xi[p] = load<W>(x[p], i);
    for (int k = 0; k < K; ++k) {
      for (int p = 0; p < P; ++p) factor[p] = splat<W>(t[k][p]);
      result[k] = Form::add(load<W>(column[k], i), xi, factor);
    }
  }
  template <int W>
  INLINE void put(idx i, const V<W> (&result)[K]) const {
    for (int k = 0; k < K; ++k) store<W>(column[k], i, result[k]);
  }
  template <class Form, int W>
  INLINE void update(idx i) const {
    V<W> result[K];
    updated<Form, W>(i, result);
    put<W>(i, result);
  }
  template <class Form>
  INLINE void update_element(idx i, int k) const {
    double xi[P];
    for (int p = 0; p < P; ++p) xi[p] = x[p](i);
    column[k](i) = Form::add(column[k](i), xi, t[k]);
  }

  // Stores that straddle no cache lines gain a third. The first and the last vector overlap the aligned ones
  // between them: they are formed before those and stored afterwards.
  template <class Form>
  INLINE void update(Form, Rows rows, idx next) const {
    if (rows.count() < L) {
      SINGLY for (idx i = rows.from; i <= rows.to; ++i) update<Form, 1>(i);
      return;
    }
    const idx last = rows.to - L + 1;
    V<L> head[K], tail[K];
    updated<Form, L>(rows.from, head), updated<Form, L>(last, tail);
    idx i = rows.from + L - reinterpret_cast<std::uintptr_t>(&column[0](rows.from)) / 8 % L;
    SINGLY for (; i + 8 - L < last; i += 8) {
      fetch_ahead(i, rows.to, column, next);
      UNROLLED for (int r = 0; r < 8; r += L) update<Form, L>(i + r);
    }
    SINGLY for (; L < 8 && i < last; i += L) update<Form, L>(i);
    put<L>(rows.from, head), put<L>(last, tail);
  }
};

// The K columns from j on. The rows that they share take their products in the way of Shared, the corner
// that only some of them reach in that of Corner.
template <int K, class Shared, class Corner = Shared, int P, class X, class M>
INLINE void update_group(const RankUpdate<P, X, M>& u, idx j, Alignment at = {}) {
  const UpdatedColumns<K, P, X> columns(u, j);
  const idx shortest = u.uplo == Upper ? j : j + K - 1;
  const Rows shared = u.rows(shortest);
  // Columns this long do not fit into a second-level cache together.
  const bool far = u.k + u.extra >= 512 && j + 2 * K <= u.k + 1;
  const idx next = far ? &u.a(shared.from, j + K) - &u.a(shared.to + 1, j) : 0;
  each_stretch<Shared>(shared, at.lead(&u.a(shared.from, shortest), shared.count()),
                       [&](auto form, Rows rows) INLINED { columns.update(form, rows, next); });
  if constexpr (K > 1) {
    UNROLLED for (int c = 1; c < K; ++c) UNROLLED for (int r = 1; r <= c; ++r) {
      if (u.uplo == Upper) columns.template update_element<Corner>(shared.to + r, c);
      else columns.template update_element<Corner>(shared.from - r, K - 1 - c);
    }
  }
}
template <class Form, int P, class X, class M>
void update_column(const RankUpdate<P, X, M>& u, idx j, Alignment at = {}) {
  if (u.takes_part(j)) update_group<1, Form>(u, j, at);
}

// Where every element takes its products alike, four columns share the loads of the vectors.
template <class Form, int P, class X, class M>
void update_in_turn(const RankUpdate<P, X, M> u, Alignment at = {}) {
  for (idx j = 1; j <= u.k; ++j) {
    if constexpr (!requires { Form::block; })
      for (; u.takes_part(j, 4); j += 4) update_group<4, Form>(u, j);
    update_column<Form>(u, j, at);
  }
}

// A full triangle with contiguous vectors takes its columns in fixed pairs.
template <class X>
void update_in_pairs(const RankUpdate<2, X, DMat> u, bool twin) {
  const Alignment at = twin ? Alignment{} : Level2Facts::syr2;
  for (idx j = 1; j <= u.k; j += 2) {
    if (u.takes_part(j, 2)) {
      update_group<2, Level2Facts::SharedRank2, Chain>(u, j, at);
    } else if (j == u.k && u.uplo == Lower && u.takes_part(j)) {
      const double last = Level2Facts::last_rank2(u.a(j, j), u.alpha, u.x[0](j), u.x[1](j), twin);
      update_column<Chain>(u, j);
      u.a(j, j) = last;
    } else {
      update_column<Chain>(u, j), update_column<Chain>(u, j + 1);
    }
  }
}

template <class M>
void rank1(Uplo uplo, idx k, double alpha, CVec x, M a, idx extra) {
  if (k < 1 || alpha == 0) return;
  with_walk(x.first(k + extra),
            [&]<class X>(X x) { update_in_turn<Chain>(RankUpdate<1, X, M>{uplo, k, extra, alpha, {x}, a}); });
}
constexpr auto xdsyr_in_thread = rank1<DMat>;
void xdsyr(Uplo uplo, idx n, double alpha, CVec x, DMat a) { rank1(uplo, n, alpha, x, a, 0); }
void dspr(Uplo uplo, idx n, double alpha, CVec x, double* ap) {
  rank1(uplo, n, alpha, x, Packed<double>{ap, n, uplo}, 0);
}

template <bool twin>
void syr2_in_thread(Uplo uplo, idx k, double alpha, CVec x, CVec y, DMat a, idx extra) {
  if (k < 1 || alpha == 0) return;
  with_walks(x.first(k + extra), y.first(k + extra), [&]<class X>(X x, X y) {
    const RankUpdate<2, X, DMat> u{uplo, k, extra, alpha, {x, y}, a};
    if constexpr (strided<X>)
      update_in_turn<Level2Facts::StridedRank2>(u, in_force<twin>(Level2Facts::syr2).bytes);
    else update_in_pairs(u, twin || reproducible());
  });
}
template <bool twin>
void syr2(Uplo uplo, idx n, double alpha, CVec x, CVec y, DMat a) {
  syr2_in_thread<twin>(uplo, n, alpha, x, y, a, 0);
}
constexpr auto xdsyr2_in_thread = syr2_in_thread<false>;
constexpr auto xdsyr2 = syr2<false>;

void dspr2(Uplo uplo, idx n, double alpha, CVec x, CVec y, double* ap) {
  if (n < 1 || alpha == 0) return;
  with_walks(x.first(n), y.first(n), [&]<class X>(X x, X y) {
    using Form = std::conditional_t<strided<X>, Level2Facts::StridedPackedRank2, Chain>;
    update_in_turn<Form>(RankUpdate<2, X, Packed<double>>{uplo, n, 0, alpha, {x, y}, {ap, n, uplo}});
  });
}

}  // namespace
