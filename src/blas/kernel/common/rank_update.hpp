// Rank-1 and rank-2 updates of a symmetric matrix.
#pragma once

#include "blas/kernel/common/sweep.hpp"
#include "blas/kernel/common/triangle.hpp"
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

// A column whose x is zero is left alone, whatever the other elements hold.
template <class M>
void rank1(Part part, double alpha, CVec x, M a) {
  if (alpha == 0) return;
  with_walk(x.first(part.length()), [&](auto x) {
    for (idx j = 1; j <= part.k; ++j) {
      const double own = x(part.own(j));
      if (own == 0) continue;
      const Rows rows = part.rows(j);
      add_columns<Chain>(rows.count(), {x.from(rows.from)}, {alpha * own}, down(a, rows.from, j));
    }
  });
}

// Full triangles take their columns in pairs when both vectors are contiguous. That decides how an element
// adds its two products: with both columns at work, the rows that they share take them in another order.
template <bool in_pairs, class X, class M>
void rank2_columns(Part part, double alpha, X x, X y, M a) {
  const Alignment at = in_force(Level2Facts::syr2);
  const bool upper = part.uplo == Upper;
  const auto active = [&](idx j) { return x(part.own(j)) != 0 || y(part.own(j)) != 0; };
  const auto update = [&]<class Form>(Form, idx j, Rows rows, idx lead = 0) {
    const double t[]{alpha * y(part.own(j)), alpha * x(part.own(j))};
    add_in_blocks<Form>(rows.count(), {x.from(rows.from), y.from(rows.from)}, t, down(a, rows.from, j), lead);
  };
  for (idx j = 1; j <= part.k; j += in_pairs ? 2 : 1) {
    const idx i = j + 1;
    const bool first = active(j), second = in_pairs && i <= part.k && active(i);
    if (first && second) {
      const Rows both = part.rows(upper ? j : i);
      const idx lead = at.lead(&a(both.from, upper ? j : i), both.count());
      update(Level2Facts::SharedRank2{}, j, both, lead);
      update(Level2Facts::SharedRank2{}, i, both, lead);
      const idx longer = upper ? i : j;
      update(Chain{}, longer, {part.own(longer), part.own(longer)});
    } else if (first && in_pairs && j == part.k && !upper) {
      a(j, j) = Level2Facts::last_rank2(a(j, j), alpha, x(j), y(j));
      update(Chain{}, j, {j + 1, part.length()});
    } else {
      using Form = std::conditional_t<__is_same(X, CVec), Level2Facts::StridedRank2, Chain>;
      const auto alone = [&](idx j) {
        const Rows rows = part.rows(j);
        update(Form{}, j, rows, Alignment{at.bytes}.lead(&a(rows.from, j), rows.count()));
      };
      if (first) alone(j);
      if (second) alone(i);
    }
  }
}
template <bool in_pairs, class M>
void rank2(Part part, double alpha, CVec x, CVec y, M a) {
  if (alpha == 0) return;
  x = x.first(part.length()), y = y.first(part.length());
  if (x.inc == 1 && y.inc == 1)
    rank2_columns<in_pairs>(part, alpha, Run<const double>{x.p}, Run<const double>{y.p}, a);
  else rank2_columns<false>(part, alpha, x, y, a);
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
