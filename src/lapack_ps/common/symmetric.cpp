// Symmetric products and updates on a block of columns, for one processor.
//
// The first and the last set go column by column. The five between them take the columns in groups and begin
// their vectors at a 16-byte boundary where all operands allow it; which rows then fall into a vector, and
// which before or behind, shows in how they are rounded. A reproducibility mode turns that off.
#include "lapack_ps/symmetric.hpp"
#include "lapack_ps/common/factor_facts.hpp"
#include "level2_facts.hpp"

namespace {

// Which rows of all operands lie on 16-byte boundaries.
enum Aligned { Unrelated, OddRows, EvenRows };
INLINE Aligned aligned_rows(idx leading_dimensions, const double* a, const double* b, const double* c) {
  if (leading_dimensions % 2 != 0 || !on_grid(a) || !same_phase(a, b, 16) || !same_phase(a, c, 16))
    return Unrelated;
  return lead_to(a, 16) == 0 ? OddRows : EvenRows;
}
// 1 if a row must be taken aside before the vectors can begin.
INLINE idx peel(Aligned aligned, idx row) { return aligned == (row % 2 == 0 ? OddRows : EvenRows); }

// Column number t of a block, from 0 at its long end, with its rows top to bottom.
struct BlockColumn {
  idx j, top, bottom;

  INLINE BlockColumn(Uplo uplo, idx m, idx t)
      : j(uplo == Upper ? m - t : t + 1), top(uplo == Upper ? 1 : j), bottom(uplo == Upper ? j : m) {}
  INLINE void drop_diagonal(Uplo uplo) { uplo == Upper ? --bottom : ++top; }
  INLINE idx rows() const { return bottom - top + 1; }
  // Where the whole vectors begin and end.
  INLINE idx begin(Aligned aligned) const { return top + min(rows(), peel(aligned, top)); }
  INLINE idx end(Aligned aligned) const {
    return begin(aligned) + round_down(bottom + 1 - begin(aligned), L);
  }
};

// f(Width<w>, i) for the rows from `begin` up to `end`.
template <class F>
INLINE void rows(idx begin, idx end, F f) {
  each<2 * L>(end - 1, f, begin);
}

// --- y := beta y + alpha A x ---

// Two vectors of sums, each taking the later of its two products first; the last rows go to the first.
struct LaterFirst {
  template <class Update, int, class X>
  INLINE static void pass(idx n, const X (&column)[1], const double (&t)[1], Run<double> y, X x,
                          double (&s)[1], idx) {
    const X a = column[0];
    V<L> sum[2]{};
    idx i = 1;
    for (; i + 4 * L <= n + 1; i += 4 * L) UNROLLED for (int e = 3; e >= 0; --e) {
        sum[e % 2] = madd(load<L>(a, i + e * L), load<L>(x, i + e * L), sum[e % 2]);
        update_rows<Update, L>(i + e * L, column, t, y);
      }
    each<L>(n, [&]<int W>(Width<W>, idx i) INLINED { update_rows<Update, W>(i, column, t, y); }, i);
    for (; i <= n; i += L)
      sum[0] = madd(load_first<L>(&a(i), n - i + 1), load_first<L>(&x(i), n - i + 1), sum[0]);
    s[0] = fold<L>(sum[0] + sum[1]);
  }
};
using ColumnSum = std::conditional_t<L == 8, LaterFirst, decltype(Level2Facts::symv)::First>;

// The first column last.
struct Rotated {
  INLINE static double add(double y, const double (&a)[4], const double (&t)[4]) {
    for (int k = 1; k <= 4; ++k) y = madd(a[k % 4], t[k % 4], y);
    return y;
  }
};
using SingleRows = std::conditional_t<Set::fused, Paired, Chain>;

struct Product {
  Uplo uplo;
  idx m;
  double alpha;
  CMat a;
  Contiguous x;
  Run<double> y;
  Aligned aligned;

  void column(idx number) const {
    BlockColumn c(uplo, m, number);
    c.drop_diagonal(uplo);
    const idx j = c.j;
    const double t[]{x(j) * alpha};
    double s[]{0};
    sweep<Chain, ColumnSum>(c.rows(), {Contiguous{&a(c.top, j)}}, t, y.from(c.top), x.from(c.top), s,
                            peel(aligned, c.top));
    y(j) = uplo == Upper ? madd(a(j, j), t[0], madd(alpha, s[0], y(j)))
                         : madd(alpha, s[0], madd(a(j, j), t[0], y(j)));
  }

  // The columns j to j + 3.
  void quad(idx j) const {
    const idx top = uplo == Upper ? 1 : j + 4, bottom = uplo == Upper ? j - 1 : m;
    const idx begin = top <= bottom ? top + peel(aligned, top) : top;
    double t[4], s[4]{}, row[4];
    Contiguous columns[4];
    for (int k = 0; k < 4; ++k) t[k] = x(j + k) * alpha, columns[k] = {&a(begin, j + k)};
    if (begin > top) {
      for (int k = 0; k < 4; ++k) row[k] = a(top, j + k), s[k] = x(top) * row[k];
      y(top) = uplo == Upper && !Set::fused ? SumFirst::add(y(top), row, t) : SingleRows::add(y(top), row, t);
    }
    sweep<Split<Chain, SingleRows>, Order<L, 1, L, false>>(bottom - begin + 1, columns, t, y.from(begin),
                                                           x.from(begin), s);
    for (idx i = j; i < j + 4; ++i) {
      for (idx k = j; k < j + 4; ++k) row[k - j] = (uplo == Upper) == (i < k) ? a(i, k) : a(k, i);
      const double sum = s[i - j];
      if (uplo == Lower) y(i) = madd(alpha, sum, SingleRows::add(y(i), row, t));
      else if (aligned == OddRows) y(i) = Rotated::add(madd(alpha, sum, y(i)), row, t);
      else if (aligned == EvenRows) y(i) = SingleRows::add(madd(alpha, sum, y(i)), row, t);
      else y(i) = Chain::add(madd(alpha, sum, y(i)), row, t);
    }
  }
};

void dsymv_nb(Uplo uplo, idx m, idx n, double alpha, CMat a, CVec x, double beta, DVec y) {
  if (m <= 0 || n <= 0) return;
  n = min(n, m);
  if (beta == 0)
    for (idx i = 0; i < m; ++i) y.p[i] = 0;
  else if (beta != 1)
    for (idx i = 0; i < m; ++i) y.p[i] *= beta;
  const bool grouped = groups_columns && !reproducible();
  const Product product{
      uplo, m, alpha, a, {x.p}, {y.p}, grouped ? aligned_rows(a.ld, a.p, x.p, y.p) : Unrelated};
  idx done = 0;
  for (; grouped && done + 4 <= n; done += 4) product.quad(uplo == Upper ? m - done - 3 : done + 1);
  for (; done < n; ++done) product.column(done);
}

// --- updates of rank 2 and 2k. Of a pair of columns the longer has its diagonal entry to itself ---

void dsyr2_nb(Uplo uplo, idx m, idx n, double alpha, CVec x, CVec y, DMat a) {
  if (m <= 0 || n <= 0) return;
  n = min(n, m);
  const idx paired = groups_columns && !reproducible() ? round_down(n, 2) : 0;
  const Aligned aligned = aligned_rows(a.ld, a.p, x.p, y.p);
  const bool upper_aligned = uplo == Upper && aligned != Unrelated;
  using XFirst = Chain;
  using YFirst = Backwards;
  using Beside = std::conditional_t<Set::fused, XFirst, SumFirst>;
  for (idx number = 0; number < n; ++number) {
    BlockColumn c(uplo, m, number);
    const Contiguous vectors[]{{x.p}, {y.p}};
    const double t[]{alpha * y.p[c.j - 1], alpha * x.p[c.j - 1]};
    const auto update = [&]<class Form>(Form, idx begin, idx end) INLINED {
      rows(begin, end, [&]<int W>(Width<W>, idx i) INLINED {
        update_rows<Form, W>(i, vectors, t, Run<double>{&a(1, c.j)});
      });
    };
    if (number >= paired) {
      update(XFirst{}, c.top, c.bottom + 1);
      continue;
    }
    if (number % 2 == 0) {
      const double row[]{x.p[c.j - 1], y.p[c.j - 1]};
      double& own = a(c.j, c.j);
      own = upper_aligned                 ? XFirst::add(own, row, t)
            : uplo == Upper || Set::fused ? YFirst::add(own, row, t)
                                          : SumFirst::add(own, row, t);
      c.drop_diagonal(uplo);
    }
    const idx begin = c.begin(aligned), end = c.end(aligned);
    update(Beside{}, c.top, begin);
    if (upper_aligned) update(std::conditional_t<Set::fused, YFirst, SumFirst>{}, begin, end);
    else update(XFirst{}, begin, end);
    update(Beside{}, end, c.bottom + 1);
  }
}

// What K terms take from column j of C: the rows of A times b[], and the rows of B times a[].
template <int K>
struct Terms {
  Contiguous of_a[K], of_b[K];
  double a[K], b[K];

  INLINE Terms(CMat left, CMat right, idx j, idx first) {
    for (int t = 0; t < K; ++t)
      of_a[t] = {&left(1, first + t)}, of_b[t] = {&right(1, first + t)}, a[t] = of_a[t](j), b[t] = of_b[t](j);
  }
  template <int W, bool InVector>
  INLINE V<W> taken_from(V<W> c, idx i) const {
    const auto ab = [&](int t) INLINED { return load<W>(of_a[t], i) * b[t]; };
    const auto ba = [&](int t) INLINED { return load<W>(of_b[t], i) * a[t]; };
    const auto plus_ab = [&](int t, V<W> v, double sign = 1)
                             INLINED { return madd(load<W>(of_a[t], i), splat<W>(sign * b[t]), v); };
    const auto plus_ba = [&](int t, V<W> v, double sign = 1)
                             INLINED { return madd(load<W>(of_b[t], i), splat<W>(sign * a[t]), v); };
    if constexpr (K == 1 || !Set::fused || !groups_columns) {
      for (int t = 0; t < K; ++t) c = plus_ba(t, plus_ab(t, c, -1), -1);
      return c;
    } else if constexpr (InVector) {
      return (-plus_ab(2, plus_ab(3, -c)) - plus_ba(2, ba(3))) - (plus_ab(0, ab(1)) + plus_ba(0, ba(1)));
    } else {
      return (-plus_ba(3, plus_ba(2, -c)) - plus_ab(3, ab(2))) - (plus_ba(1, ba(0)) + plus_ab(1, ab(0)));
    }
  }
  // On the diagonal the two products of a term are equal.
  INLINE double twice_taken_from(double c) const {
    if constexpr (K == 4 && Set::fused) {
      const double sum = madd(a[1], b[1], madd(a[2], b[2], a[3] * b[3]));
      return madd(-a[0], 2 * b[0], (c - sum) - sum);
    }
    for (int t = K - 1; t >= 0; --t) c = madd(-a[t], 2 * b[t], c);
    return c;
  }
};

void dsyr2k_nb(Uplo uplo, const char*, idx m, idx k, idx n, const double*, CMat a, CMat b, const double*,
               DMat c) {
  n = min(n, m);
  const Aligned aligned = groups_columns ? aligned_rows(a.ld | b.ld | c.ld, a.p, b.p, c.p) : Unrelated;
  for (idx number = 0; number < n; ++number) {
    BlockColumn column(uplo, m, number);
    const bool own_diagonal = aligned != Unrelated && number % 2 == 0 && number + 1 < n;
    if (own_diagonal) column.drop_diagonal(uplo);
    const idx j = column.j, begin = column.begin(aligned), end = column.end(aligned);
    const auto take = [&](const auto& terms) INLINED {
      const auto singly = [&](idx from, idx to) INLINED {
        SINGLY for (idx i = from; i < to; ++i) c(i, j) = terms.template taken_from<1, false>(c(i, j), i);
      };
      if (own_diagonal) c(j, j) = terms.twice_taken_from(c(j, j));
      singly(column.top, begin);
      for (idx i = begin; i < end; i += L)
        store<L>(&c(i, j), terms.template taken_from<L, true>(load<L>(&c(i, j)), i));
      singly(end, column.bottom + 1);
    };
    idx t = 1;
    for (; t + 3 <= k; t += 4) take(Terms<4>(a, b, j, t));
    for (; t <= k; ++t) take(Terms<1>(a, b, j, t));
  }
}

// --- the product of the blocked reductions, which is half their work and reads the whole matrix ---

// Column j, as if it began at row 1.
INLINE Contiguous whole_column(const lapack::Triangle& a, idx j) {
  return {a.p + a.first + (j - 1) * (a.step - 1) + j * (j - 1) / 2 * a.bend};
}

// The columns j to j + K - 1. Those from `next` on will follow, unless that is 0.
template <int K>
INLINE void add_columns_twice(const lapack::Triangle& a, idx j, idx next, bool by_address, Contiguous x,
                              Run<double> y) {
  const auto top_of = [&](idx j) { return a.uplo == Upper ? 1 : j + K; };
  const idx top = top_of(j), count = a.uplo == Upper ? j - 1 : a.n - top + 1;
  Contiguous whole[K], beside[K];
  double t[K], s[K];
  for (int k = 0; k < K; ++k)
    whole[k] = whole_column(a, j + k), beside[k] = whole[k].from(top), t[k] = x(j + k);
  UNROLLED for (int k = 0; k < K; ++k) {
    s[k] = y(j + k);
    UNROLLED for (int i = 0; i < K; ++i) {
      s[k] = madd((a.uplo == Upper) == (i < k) ? whole[k](j + i) : whole[i](j + k), t[i], s[k]);
    }
  }
  const idx lead = by_address ? lead_for_speed(count, beside[0].p) : 0;
  Sweep<Chain, GroupSum, 1, K, Contiguous, Run<double>, Contiguous> pass(count, beside, t, y.from(top),
                                                                         x.from(top), s, lead, 0);
  if (next > 0) {
    const idx jump = &whole_column(a, next)(top_of(next)) - &beside[0](count + 1);
    for (idx i = 1; pass.has_step(); i += 8) {
      fetch_ahead(i, count, beside, jump);
      pass.step();
    }
  }
  pass.finish(s);
  for (int k = 0; k < K; ++k) y(j + k) = s[k];
}

void add_product(const lapack::Triangle& a, idx first, idx last, bool backwards, CArray x, DArray y) {
  constexpr int K = 4;
  const bool by_address = !reproducible();
  const idx groups = (last - first + 1) / K, left_over = (last - first + 1) % K;
  // The columns that are left over are the shortest.
  const idx grouped = a.uplo == Upper ? first + left_over : first,
            single = a.uplo == Upper ? first : first + groups * K;
  // Asking ahead gains a third once the triangle has outgrown the nearer caches. The lines are to stay there.
  const bool far = a.n > 1000;
  const idx step = backwards ? -K : K;
  for (idx g = 1, j = grouped + (backwards ? K * (groups - 1) : 0); g <= groups; ++g, j += step)
    add_columns_twice<K>(a, j, g < groups && far ? j + step : 0, by_address, {x.p}, {y.p});
  SINGLY for (idx j = single; j < single + left_over; ++j) add_columns_twice<1>(a, j, 0, false, {x.p}, {y.p});
}

}  // namespace

constinit const lapack::ps::Symmetric lapack::ps::SET::symmetric{
    .dsymv_nb = ::dsymv_nb, .dsyr2_nb = ::dsyr2_nb, .dsyr2k_nb = ::dsyr2k_nb, .add_product = ::add_product};
