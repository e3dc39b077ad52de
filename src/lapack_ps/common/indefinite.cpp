// The Bunch-Kaufman factorization for one processor. Each step takes a pivot of order 1 or 2 out of the
// active block, by a rule that reads two columns at most and lets no entry grow by more than 2.57 a column:
//
//   [ D  C' ]   [ I     ] [ D              ] [ I  L' ]
//   [ C  B  ] = [ L   I ] [     B - L C'   ] [    I  ],   L = C inv(D)
//
// An upper triangle is not a lower one backwards: ties go to the lowest row in both.
#include "lapack_ps/indefinite.hpp"
#include "blas/kernel/kernels.hpp"
#include "lapack/base/machine.hpp"
#include "lapack_ps/common/factor_facts.hpp"
#include "lapack_ps/common/largest.hpp"

namespace {

using lapack::WritableTriangle, lapack::ps::Factored;

constexpr int W = Set::lanes;
constexpr double alpha = 0.6403882032022076;  // (1 + sqrt(17)) / 8
using lapack::safe_minimum;
constexpr auto& level1 = blas::SET::level1;
constexpr auto& level2 = blas::SET::level2;

// f<L>(i) for the L entries from i on, over 0 to n - 1.
template <class F>
INLINE void each(idx n, F f) {
  idx i = 0;
#pragma clang loop unroll(disable)
  for (; i + W <= n; i += W) [[clang::always_inline]]
    f.template operator()<W>(i);
#pragma clang loop vectorize(disable) unroll(disable)
  for (; i < n; ++i) [[clang::always_inline]]
    f.template operator()<1>(i);
}

struct Range {
  idx first, last;

  INLINE idx n() const { return last - first + 1; }
};

// The rows and columns that are still to be factored.
struct Active : Range {
  bool lower;

  INLINE Active(const WritableTriangle& a, idx left)
      : Range{a.uplo == Lower ? Range{a.n - left + 1, a.n} : Range{1, left}}, lower(a.uplo == Lower) {}
  // The column that is `steps` behind the next one, and all that remains behind so many.
  INLINE idx column(idx steps = 0) const { return lower ? first + steps : last - steps; }
  INLINE Range behind(idx steps) const {
    return lower ? Range{first + steps, last} : Range{first, last - steps};
  }
  INLINE Range stored(idx j) const { return lower ? Range{j, last} : Range{first, j}; }
  INLINE void drop(idx steps) { Range::operator=(behind(steps)); }
};

// --- The choice of the pivot ---

struct Largest {
  double size;
  idx row;
};

// The first of the largest x[0], x[1], ..., which stand in those rows.
INLINE Largest search(Range rows, const double* x, bool past_nans = false) {
  if (rows.n() <= 0) return {0, 0};
  idx at = 0;
  if (!past_nans) {
    at = level1.idamax(rows.n(), {x}) - 1;
  } else {
    const double largest = largest_of(rows.n(), x);
    if (largest <= 0) return {0, rows.first};
    while (__builtin_fabs(x[at]) != largest) ++at;
  }
  return {__builtin_fabs(x[at]), rows.first + at};
}

struct Pivot {
  idx order;  // 0 for a column of zeros
  idx row;    // changes places with the last column of the pivot
};

// What the rule wants to know of the row in which the next column has its largest entry.
struct Rival {
  double diagonal, beside;
};

template <class Examine>
INLINE Pivot choose(idx k, double own, Largest beside, Examine examine) {
#pragma clang fp exceptions(maytrap)
  const double diagonal = __builtin_fabs(own);
  if ((diagonal > beside.size ? diagonal : beside.size) == 0) return {0, k};
  if (diagonal >= alpha * beside.size) return {1, k};
  const Rival rival = examine(beside.row);
  if (diagonal >= alpha * beside.size * (beside.size / rival.beside)) return {1, k};
  return {__builtin_fabs(rival.diagonal) >= alpha * rival.beside ? 1 : 2, beside.row};
}

INLINE void record(Pivot pivot, Active& active, Array<idx> ipiv, Factored& done) {
  if (pivot.order == 0 && done.zero == 0) done.zero = active.column();
  const idx steps = max<idx>(pivot.order, 1);
  for (idx s = 0; s < steps; ++s) ipiv(active.column(s)) = steps == 2 ? -pivot.row : pivot.row;
  active.drop(steps);
  done.columns += steps;
}

// --- The multipliers ---

// l := x / pivot
INLINE void divide(idx n, const double* x, double pivot, double* l) {
#pragma clang fp exceptions(maytrap)
  if (__builtin_fabs(pivot) < safe_minimum) {  // its reciprocal could overflow
    for (idx i = 0; i < n; ++i) l[i] = x[i] / pivot;
    return;
  }
  const double reciprocal = 1 / pivot;
  each(n, [&]<int L>(idx i) { store<L>(l + i, load<L>(x + i) * reciprocal); });
}

// The inverse of a pivot [low beside; beside high]. All is divided by `beside`, which is never small against
// the root of the product of the others.
class Inverse {
 public:
  INLINE Inverse(double low, double beside, double high)
      : low_(low / beside), high_(high / beside), lift_(__builtin_fabs(beside) < safe_minimum ? 0x1p54 : 1) {
    scale_ = follows_the_blas ? 1 / madd(high_, low_, -1.0) / (beside * lift_)
                              : 1 / madd(low * lift_, high_, -beside * lift_);
  }
  // The multipliers of a row that has x in the lower-numbered column and y in the other.
  template <int L>
  INLINE V<L> low(V<L> x, V<L> y) const {
    return scale_ * madd(splat<L>(high_), x * lift_, -y * lift_);
  }
  template <int L>
  INLINE V<L> high(V<L> x, V<L> y) const {
    return scale_ * madd(splat<L>(low_), y * lift_, -x * lift_);
  }

 private:
  double low_, high_;
  double lift_;  // keeps the scale of a subnormal pivot finite
  double scale_;
};

// --- Column by column ---

class ByColumns {
 public:
  INLINE ByColumns(const WritableTriangle& a, idx left, bool past_nans)
      : a(a), active_(a, left), past_nans_(past_nans) {}

  Factored factor(Array<idx> ipiv, bool nan_is_zero) {
    Factored done{};
    while (active_.n() > 0) {
      const idx k = active_.column();
      const Range rest = active_.behind(1);
      const Pivot pivot = nan_is_zero && a(k, k) != a(k, k)
                              ? Pivot{0, k}
                              : choose(k, a(k, k), search(rest, &a(k, k) + (rest.first - k), past_nans_),
                                       [&](idx row) { return rival(row); });
      if (pivot.order > 0)
        a.interchange(active_.column(pivot.order - 1), pivot.row, active_.first, active_.last);
      if (pivot.order == 1 && active_.n() > 1) eliminate_one();
      if (pivot.order == 2 && active_.n() > 2) eliminate_two();
      record(pivot, active_, ipiv, done);
    }
    return done;
  }

 private:
  INLINE Rival rival(idx i) const {
    const Range before{active_.first, i - 1}, after{i + 1, active_.last};
    const Range across = active_.lower ? before : after, down = active_.lower ? after : before;
    double largest = 0;
    for (idx j = across.first; j <= across.last; ++j) largest = max(largest, __builtin_fabs(a(i, j)));
    const double in_column = search(down, &a(i, i) + (down.first - i), past_nans_).size;
    return {a(i, i), largest > in_column ? largest : in_column};
  }

  INLINE void eliminate_one() const {
#pragma clang fp exceptions(maytrap)
    const idx k = active_.column();
    const Range rest = active_.behind(1);
    const double pivot = a(k, k);
    double* const x = &a(rest.first, k);
    if (__builtin_fabs(pivot) < safe_minimum) {
      for (idx j = rest.first; j <= rest.last; ++j) subtract(stored(j, rest), j, k, a(j, k) / pivot);
    } else if (const double reciprocal = 1 / pivot; follows_the_blas) {
      double* const block = &a(rest.first, rest.first);
      if (a.bend == 0) level2.xdsyr(a.uplo, rest.n(), -reciprocal, {x}, {block, a.step - 1});
      else level2.dspr(a.uplo, rest.n(), -reciprocal, {x}, block);
    } else {
      for (idx j = rest.first; j <= rest.last; ++j) update_by_one(j, rest, reciprocal);
    }
    divide(rest.n(), x, pivot, x);
  }

  // The reciprocal joins the column's factor. Only above the whole squares of 8 on the diagonal of an upper
  // triangle it joins the row's, in the sets that do not fuse.
  INLINE void update_by_one(idx j, Range rest, double reciprocal) const {
    const idx k = active_.column();
    Range rows = stored(j, rest);
    if (!Set::fused && !active_.lower && j <= round_down(rest.last, 8)) {
      rows.first = round_down(j - 1, 8) + 1;
      double *const y = &a(1, j), *const x = &a(1, k), factor = a(j, k);
      each(rows.first - 1,
           [&]<int L>(idx i) { store<L>(y + i, load<L>(y + i) - factor * (reciprocal * load<L>(x + i))); });
    }
    subtract(rows, j, k, reciprocal * a(j, k));
  }

  INLINE void eliminate_two() const {
    const idx k = active_.column(), partner = active_.column(1), low = min(k, partner), high = low + 1;
    const Range rest = active_.behind(2);
    const Inverse inverse(a(low, low), a(partner, k), a(high, high));
    const bool low_first = active_.lower || !follows_the_blas;
    for (idx step = 2; step < active_.n(); ++step) {
      const idx j = active_.column(step);
      const Range rows = stored(j, rest);
      const double l_low = inverse.low<1>(a(j, low), a(j, high)),
                   l_high = inverse.high<1>(a(j, low), a(j, high));
      const double f = low_first ? -l_low : -l_high, g = low_first ? -l_high : -l_low;
      const double *const x = &a(rows.first, low_first ? low : high), *const y = &a(rows.first,
                                                                                    low_first ? high : low);
      double* const z = &a(rows.first, j);
      each(rows.n(), [&]<int L>(idx i) {
        store<L>(z + i, madd(load<L>(y + i), splat<L>(g), madd(load<L>(x + i), splat<L>(f), load<L>(z + i))));
      });
      a(j, low) = l_low, a(j, high) = l_high;
    }
  }

  INLINE Range stored(idx j, Range rest) const {
    return active_.lower ? Range{j, rest.last} : Range{rest.first, j};
  }
  // Column j -= factor column k
  INLINE void subtract(Range rows, idx j, idx k, double factor) const {
    double *const y = &a(rows.first, j), *const x = &a(rows.first, k);
    each(rows.n(),
         [&]<int L>(idx i) { store<L>(y + i, madd(load<L>(x + i), splat<L>(-factor), load<L>(y + i))); });
  }

  const WritableTriangle a;
  Active active_;
  const bool past_nans_;
};

// --- In panels: a column takes its updates only when the rule asks for it, and in W ---

class Panel {
 public:
  INLINE Panel(const WritableTriangle& a, idx left, idx nb, DMat l, DMat w)
      : a(a),
        l_(l),
        w_(w),
        active_(a, left),
        nb_(nb),
        before_(active_.lower ? active_.first - 1 : left - min(nb, left)) {}

  Factored factor(Array<idx> ipiv) {
    const bool all = nb_ >= active_.n();
    while (active_.n() > 0 && (all || done_.columns + 1 < nb_)) {  // W needs a column for the rival
      const idx k = active_.column();
      const Range rest = active_.behind(1);
      update(k, k);
      const Pivot pivot =
          choose(k, *w(k, k), search(rest, w(rest.first, k)), [&](idx row) { return rival(row); });
      if (pivot.order == 1 && pivot.row != k)
        level1.xdcopy(active_.n(), {w(active_.first, active_.column(1))}, {w(active_.first, k)});
      if (pivot.order > 0) interchange(pivot);
      store_factors(pivot.order);
      record(pivot, active_, ipiv, done_);
    }
    return done_;
  }

 private:
  // By the rows and columns of A.
  INLINE double* l(idx i, idx j) const { return l_.from(i, j - before_).p; }
  INLINE double* w(idx i, idx j) const { return w_.from(i, j - before_).p; }
  INLINE idx first_factored() const {
    return active_.lower ? active_.first - done_.columns : active_.last + 1;
  }

  // Column `into` of W := column j of the active block as it would be with all its updates.
  void update(idx j, idx into) const {
    const Range down = active_.stored(j),
                across = active_.lower ? Range{active_.first, j - 1} : Range{j + 1, active_.last};
    level1.xdcopy(down.n(), {&a(down.first, j)}, {w(down.first, into)});
    for (idx i = across.first; i <= across.last; ++i) *w(i, into) = a(j, i);
    if (done_.columns == 0) return;
    level2.xdgemv(NoTrans, active_.n(), done_.columns, -1, {l(active_.first, first_factored()), l_.ld},
                  {w(j, first_factored()), w_.ld}, 1, {w(active_.first, into)});
  }

  INLINE Rival rival(idx i) const {
    const idx k = active_.column(), into = active_.column(1);
    update(i, into);
    // The entry that both columns share was rounded in two ways. Were it 0 here, a column of zeros could
    // become the pivot.
    *w(k, into) = *w(i, k);
    const double before = search({active_.first, i - 1}, w(active_.first, into)).size;
    const double after = search({i + 1, active_.last}, w(i + 1, into)).size;
    return {*w(i, into), before > after ? before : after};
  }

  INLINE void interchange(Pivot pivot) const {
    const idx own = active_.column(pivot.order - 1);
    if (own == pivot.row) return;
    a.interchange(own, pivot.row, active_.first, active_.last);
    const idx in_l = first_factored(), in_w = min(in_l, own);
    level1.xdswap(done_.columns, {l(own, in_l), l_.ld}, {l(pivot.row, in_l), l_.ld});
    level1.xdswap(done_.columns + pivot.order, {w(own, in_w), w_.ld}, {w(pivot.row, in_w), w_.ld});
  }

  // Into A, and the multipliers into L too.
  void store_factors(idx order) const {
    const idx steps = max<idx>(order, 1), k = active_.column(), last = active_.column(steps - 1);
    const idx low = min(k, last), high = max(k, last);
    const Range rest = active_.behind(steps);
    a(k, k) = *w(k, k), a(last, k) = *w(last, k), a(last, last) = *w(last, last);
    if (rest.n() == 0) return;
    const double *const x = w(rest.first, low), *const y = w(rest.first, high);
    double *const to_low = &a(rest.first, low), *const to_high = &a(rest.first, high);
    if (order < 2) {
      divide(rest.n(), x, order == 0 ? 1 : a(k, k), to_low);
    } else {
      const Inverse inverse(a(low, low), a(last, k), a(high, high));
      each(rest.n(), [&]<int L>(idx i) {
        const V<L> u = load<L>(x + i), v = load<L>(y + i);
        store<L>(to_low + i, inverse.low<L>(u, v));
        store<L>(to_high + i, inverse.high<L>(u, v));
      });
    }
    if (to_low == l(rest.first, low)) return;
    for (idx j = low; j <= high; ++j) level1.xdcopy(rest.n(), {&a(rest.first, j)}, {l(rest.first, j)});
  }

  const WritableTriangle a;
  const DMat l_, w_;
  Active active_;
  const idx nb_, before_;  // the columns of A before those of L and W
  Factored done_{};
};

template <Uplo uplo>
void dsytrf_small(char, idx n, DMat a, Array<idx> ipiv, idx& info) {
  if (follows_the_blas) info = 0;
  const WritableTriangle triangle(lapack::full(uplo, NonUnit, n, a));
  const idx zero = ByColumns(triangle, n, !follows_the_blas).factor(ipiv, false).zero;
  if (info == 0) info = zero;
}

Factored indefinite_columns(const WritableTriangle& a, idx left, Array<idx> ipiv, bool nan_is_zero) {
  return ByColumns(a, left, false).factor(ipiv, nan_is_zero);
}

Factored indefinite_panel(const WritableTriangle& a, idx left, idx nb, Array<idx> ipiv, DMat l, DMat w) {
  return Panel(a, left, nb, l, w).factor(ipiv);
}

}  // namespace

constinit const lapack::ps::Indefinite lapack::ps::SET::indefinite{.dsytrf_u_small = dsytrf_small<Upper>,
                                                                   .dsytrf_l_small = dsytrf_small<Lower>,
                                                                   .indefinite_columns = ::indefinite_columns,
                                                                   .indefinite_panel = ::indefinite_panel};
