// What the kernels of triangular, symmetric and band matrices share: where the elements lie, and the ways
// through the columns.
#pragma once

#include "blas/kernel/common/level2/facts.hpp"
#include "level2_facts.hpp"

namespace {

template <class T>
struct Packed {
  T* p;
  idx n;
  Uplo uplo;

  INLINE T& operator()(idx i, idx j) const {
    return p[(i - 1) + ((j - 1) * (uplo == Upper ? j : 2 * n - j) >> 1)];
  }
};
// A stored band reads like a full matrix whose columns lie one element closer together.
INLINE CMat band(CMat a, idx above) { return {a.p + above, a.ld - 1}; }

// Column j of any of them from row i on, downwards or upwards. The empty asm hides how the columns follow
// each other: else clang keeps a pointer of its own for each in every loop, and short columns lose up to a
// fifth.
template <class M>
INLINE auto down(M a, idx i, idx j) {
  auto* first = &a(i, j);
  asm("" : "+r"(first));
  return Run<std::remove_pointer_t<decltype(first)>>{first};
}
template <class M>
INLINE Back<const double> up(M a, idx i, idx j) {
  return {down(a, i, j).p};
}

// A vector from element i back to its first.
template <class T>
INLINE Back<T> upwards(Run<T> x, idx i) {
  return {&x(i)};
}
template <class T>
INLINE Vec<T> upwards(Vec<T> x, idx i) {
  return {&x(i), -x.inc};
}

// Only an increment of exactly 1 makes a vector contiguous. Many orders differ for the others.
template <class X>
constexpr bool strided = requires(X x) { x.inc; };
template <class T, class F>
INLINE void with_walk(Vec<T> x, F f) {
  if (x.inc == 1) f(Run<T>{x.p});
  else f(x);
}
template <class T, class F>
INLINE void with_walks(CVec x, Vec<T> y, F f) {
  if (x.inc == 1 && y.inc == 1) f(Contiguous{x.p}, Run<T>{y.p});
  else f(x, y);
}

// f(Triangle<uplo>{}): kernels whose orders differ from one triangle to the other know theirs at compile
// time.
template <Uplo>
struct Triangle {};
template <class F>
INLINE void with_triangle(Uplo uplo, F f) {
  if (uplo == Upper) f(Triangle<Upper>{});
  else f(Triangle<Lower>{});
}
template <class F>
INLINE void with_case(Uplo uplo, DVec x, F f) {
  with_walk(x, [&](auto x) INLINED { with_triangle(uplo, [&](auto triangle) INLINED { f(triangle, x); }); });
}

struct Rows {
  idx from, to;
  INLINE idx count() const { return to - from + 1; }
};
// The rows that a triangle of order n has beside its diagonal block of the rows `own`.
INLINE Rows beside(Uplo uplo, idx n, Rows own) {
  return uplo == Upper ? Rows{1, own.from - 1} : Rows{own.to + 1, n};
}
// The same when it has only k diagonals beside the main one: the rows that all columns of the block reach.
INLINE Rows beside(Uplo uplo, idx n, idx k, Rows own) {
  return uplo == Upper ? Rows{max(1, own.to - k), own.from - 1} : Rows{own.to + 1, min(n, own.from + k)};
}

// Some elements of a vector that stands at element 1, as the BLAS hands them over.
template <class T>
INLINE Vec<T> section(Vec<T> x, Rows rows) {
  return {&x(x.inc < 0 ? rows.to : rows.from), x.inc};
}

// f(Form{}, rows) for the stretches of rows that take their products alike. The blocks of a Split begin
// behind the first `lead` rows.
template <class Update, class F>
INLINE void each_stretch(Rows rows, idx lead, F f) {
  if constexpr (requires { Update::block; }) {
    if (rows.count() >= lead + Update::block) {
      const idx from = rows.from + lead, to = from + round_down(rows.count() - lead, Update::block) - 1;
      if (lead > 0) f(typename Update::Outside{}, Rows{rows.from, from - 1});
      f(typename Update::Inside{}, Rows{from, to});
      rows.from = to + 1;
    }
    f(typename Update::Outside{}, rows);
  } else {
    f(Update{}, rows);
  }
}

// x(i) += a(i, j[0]) t[0] + ... for some rows of a band. Each call begins a little further on than the one
// before, and a vector that is read across two fresh stores waits some 20 cycles for them: a narrow band is
// faster row by row.
template <int K, class X>
INLINE void add_band_columns(Rows rows, CMat a, const idx (&j)[K], const double (&t)[K], X x) {
  Contiguous column[K];
  for (int k = 0; k < K; ++k) column[k] = down(a, rows.from, j[k]);
  if (rows.count() >= 16) add_columns<Chain>(rows.count(), column, t, x.from(rows.from));
  else SINGLY for (idx i = 1; i <= rows.count(); ++i) update_rows<Chain, 1>(i, column, t, x.from(rows.from));
}

// f(rows) for every diagonal block of B rows, from the first row or from the last; the short one comes last.
template <idx B, class F>
INLINE void each_block(idx n, bool upwards, F f) {
  for (idx done = 0; done < n; done += B) {
    const idx size = min(B, n - done), from = upwards ? n - done - size + 1 : done + 1;
    f(Rows{from, from + size - 1});
  }
}

// f(Width<4>{}, first column) for groups of four columns and f(Width<1>{}, column) for the n mod 4 others,
// which come first or last.
template <bool upwards, bool singles_first, class F>
INLINE void in_fours(idx n, F f) {
  idx done = 0;
  const auto take = [&]<int K>(Width<K> width, idx until) {
    SINGLY for (; done + K <= until; done += K) f(width, upwards ? n - done - K + 1 : done + 1);
  };
  if constexpr (singles_first) take(Width<1>{}, n % 4), take(Width<4>{}, n);
  else take(Width<4>{}, n), take(Width<1>{}, n);
}

// Members of a group of four, as the digits 0 to 3, in the order in which a result takes their products.
using Turns = char[5];
// One such list for each result of a group.
struct GroupTurns {
  Turns of[4];
};
constexpr GroupTurns from_the_diagonal_on{"0123", "123", "23", "3"},
    from_the_diagonal_back{"0", "10", "210", "3210"}, up_to_the_diagonal{"0", "01", "012", "0123"},
    before_the_diagonal{"", "0", "01", "012"};
// f(member) for each of them.
template <class F>
INLINE void each_turn(const Turns& turns, F f) {
  UNROLLED for (int k = 0; k < 4; ++k) if (turns[k] != 0) f(turns[k] - '0');
}
// The start of a sum that is to begin with its first term: adding to it changes nothing, not even a zero's
// sign.
constexpr double nothing = -0.0;

// For fetch_ahead(): from the end of a column beside the group of K from j on to its successor in the group
// from `then` on. 0 when the triangle fits into a second-level cache of 1 MB.
template <int K, class M>
INLINE idx next_group(Uplo uplo, idx n, M a, idx j, idx then) {
  if (n < 512 || then < 1 || then + K - 1 > n) return 0;
  const Rows now = beside(uplo, n, {j, j + K - 1}), later = beside(uplo, n, {then, then + K - 1});
  return &a(later.from, then) - &a(now.from, j) - now.count();
}

}  // namespace
