// Rank-1 and rank-2 updates of a symmetric matrix.
#pragma once

#include "blas/kernel/common/level2/sweep.hpp"
#include "blas/kernel/common/level2/triangle.hpp"
#include "level2_facts.hpp"

namespace {

// The update of k columns of a triangle. The rows that they have beyond their own triangle number `extra`:
// above it in the upper one, below it in the lower one.
struct Part {
  Uplo uplo;
  idx k, extra;

  INLINE idx length() const { return k + extra; }
  INLINE idx own(idx j) const { return uplo == Upper ? extra + j : j; }  // the element of x for column j
  INLINE Rows rows(idx j) const { return uplo == Upper ? Rows{1, extra + j} : Rows{j, k + extra}; }
};

// The rows that the K columns from j on share. Each column gains its multiples t[k] of the P vectors.
template <class Form, int K, int P, class X, class M>
INLINE void update_shared(Part part, const X (&x)[P], const double (&t)[K][P], M a, idx j, Rows rows,
                          idx lead = 0) {
  X own[P];
  Run<double> column[K];
  for (int p = 0; p < P; ++p) own[p] = x[p].from(rows.from);
  for (int k = 0; k < K; ++k) column[k] = down(a, rows.from, j + k);
  const bool far = rows.count() > 512 && j + 2 * K <= part.k + 1;
  const idx next = far ? &a(part.rows(j + K).from, j + K) - column[0].p - rows.count() : 0;
  update_columns<Form>(rows.count(), own, t, column, lead, next);
}
template <class Form, int P, class X, class M>
INLINE void update_one(Part part, const X (&x)[P], const double (&t)[P], M a, idx j, Rows rows,
                       Alignment at = {}) {
  const idx lead = at.lead(&a(rows.from, j), rows.count());
  update_shared<Form>(part, x, reinterpret_cast<const double(&)[1][P]>(t), a, j, rows, lead);
}

// One column after the other, four at once where nothing hangs on their neighbours. factors(j, t) gives
// those of column j, and whether it takes part: one whose own elements of the vectors are zero is left alone,
// whatever the others hold.
template <class Form, int P, class X, class M, class F>
void update_in_turn(Part part, const X (&x)[P], M a, Alignment at, F factors) {
  constexpr int most = requires { Form::block; } ? 1 : 4;
  for (idx j = 1; j <= part.k;) {
    double t[most][P];
    int count = 0;
    while (count < most && j + count <= part.k && factors(j + count, t[count])) ++count;
    Rows shared{1, 0};
    if (most > 1 && count == most)
      update_shared<Form>(part, x, t, a, j, shared = part.rows(part.uplo == Upper ? j : j + most - 1));
    for (int k = 0; k < count; ++k) {
      Rows rows = part.rows(j + k);
      if (shared.count() > 0) (part.uplo == Upper ? rows.from = shared.to + 1 : rows.to = shared.from - 1);
      update_one<Form>(part, x, t[k], a, j + k, rows, at);
    }
    j += max(count, 1);
  }
}
template <class M>
void rank1(Part part, double alpha, CVec x, M a) {
  if (alpha == 0) return;
  with_walk(x.first(part.length()), [&]<class X>(X x) {
    update_in_turn<Chain>(part, {x}, a, {}, [&](idx j, double(&t)[1]) {
      t[0] = alpha * x(part.own(j));
      return x(part.own(j)) != 0;
    });
  });
}

template <class X>
struct Rank2Factors {
  Part part;
  double alpha;
  X x, y;
  INLINE bool operator()(idx j, double (&t)[2]) const {
    const double own[]{x(part.own(j)), y(part.own(j))};
    t[0] = alpha * own[1], t[1] = alpha * own[0];
    return own[0] != 0 || own[1] != 0;
  }
};
// Full triangles with contiguous vectors take their columns in pairs. With both at work, the rows that they
// share take their two products in another order than the rest.
template <class X, class M>
void update_in_pairs(Rank2Factors<X> factors, M a) {
  const Part part = factors.part;
  const Alignment at = in_force(Level2Facts::syr2);
  const bool upper = part.uplo == Upper;
  const X x[]{factors.x, factors.y};
  for (idx j = 1; j <= part.k; j += 2) {
    const idx i = j + 1;
    double t[2][2];
    const bool first = factors(j, t[0]), second = i <= part.k && factors(i, t[1]);
    if (first && second) {
      const Rows both = part.rows(upper ? j : i);
      const idx longer = upper ? i : j, own = part.own(longer);
      update_shared<Level2Facts::SharedRank2>(part, x, t, a, j, both,
                                              at.lead(&a(both.from, upper ? j : i), both.count()));
      update_one<Chain>(part, x, t[longer - j], a, longer, {own, own});
    } else if (first && j == part.k && !upper) {
      a(j, j) = Level2Facts::last_rank2(a(j, j), factors.alpha, x[0](j), x[1](j));
      update_one<Chain>(part, x, t[0], a, j, {i, part.length()});
    } else {
      if (first) update_one<Chain>(part, x, t[0], a, j, part.rows(j));
      if (second) update_one<Chain>(part, x, t[1], a, i, part.rows(i));
    }
  }
}
template <bool in_pairs, class M>
void rank2(Part part, double alpha, CVec x, CVec y, M a) {
  if (alpha == 0) return;
  x = x.first(part.length()), y = y.first(part.length());
  const Run<const double> runs[]{{x.p}, {y.p}};
  const Rank2Factors<Run<const double>> factors{part, alpha, runs[0], runs[1]};
  if (x.inc != 1 || y.inc != 1)
    update_in_turn<Level2Facts::StridedRank2>(part, {x, y}, a, in_force(Level2Facts::syr2).always(),
                                              Rank2Factors<CVec>{part, alpha, x, y});
  else if (in_pairs) update_in_pairs(factors, a);
  else update_in_turn<Chain>(part, runs, a, {}, factors);
}

void xdsyr_in_thread(Uplo uplo, idx k, double alpha, CVec x, DMat a, idx extra) {
  rank1({uplo, k, extra}, alpha, x, a);
}
void xdsyr(Uplo uplo, idx n, double alpha, CVec x, DMat a) { rank1({uplo, n, 0}, alpha, x, a); }
void dspr(Uplo uplo, idx n, double alpha, CVec x, double* ap) {
  rank1({uplo, n, 0}, alpha, x, Packed<double>{ap, n, uplo});
}
void xdsyr2_in_thread(Uplo uplo, idx k, double alpha, CVec x, CVec y, DMat a, idx extra) {
  rank2<true>({uplo, k, extra}, alpha, x, y, a);
}
void xdsyr2(Uplo uplo, idx n, double alpha, CVec x, CVec y, DMat a) {
  rank2<true>({uplo, n, 0}, alpha, x, y, a);
}
void dspr2(Uplo uplo, idx n, double alpha, CVec x, CVec y, double* ap) {
  rank2<false>({uplo, n, 0}, alpha, x, y, Packed<double>{ap, n, uplo});
}

}  // namespace
