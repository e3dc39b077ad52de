// How GEMV and GER go through a matrix: by groups of columns, and by strips of rows where a vector is
// strided.
#pragma once

#include "blas/kernel/common/level2/orders.hpp"
#include "blas/kernel/common/reduction.hpp"

namespace {

// For fetch_ahead: from the end of a column to its successor in the next group of K. 0 when the matrix fits
// into a second-level cache of 1 MB. A few long columns are taken for a part of a larger triangle. Of short
// ones that lie apart several groups go by before what is asked for comes.
template <int K>
INLINE idx next_column(idx m, idx n, idx ld) {
  constexpr idx ahead = 1024 / K;
  if (std::int64_t(m) * max(n, m / 2) <= 1 << 17) return 0;
  return m < ahead && ld > 2 * m ? (ahead / m + 1) * K * ld - ahead : K * ld - m;
}

// fetch_ahead() for every whole cache line of a step.
template <int Rows, class T, int K>
INLINE void fetch_lines(idx i, idx m, const Run<T> (&column)[K], idx next) {
  for (int line = 0; line + 8 <= Rows; line += 8) fetch_ahead(i + line, m, column, next);
}
// The rows of one step. Four cache lines a column come faster from memory than one, by a twentieth; with two
// lanes a vector they are slower.
constexpr int step_rows = Set::lanes > 2 ? 32 : 8;

// The empty asm hides where the columns lie. Else clang prepares a pointer of its own for every column in
// every loop over the rows, which takes longer than a small product.
template <class T, int K>
INLINE void columns(Mat<T> a, idx j, Run<T> (&column)[K]) {
  for (int k = 0; k < K; ++k) {
    T* first = &a(1, j + k);
    asm("" : "+r"(first));
    column[k] = {first};
  }
}

// A strip of a strided vector, gathered while the kernels work on it.
template <int N>
struct Gathered {
  alignas(64) double p[N];

  INLINE Contiguous read(CVec v, idx n) {
    for (idx i = 1; i <= n; ++i) p[i - 1] = v(i);
    return {p};
  }
  INLINE void write(DVec v, idx n) const {
    for (idx i = 1; i <= n; ++i) v(i) = p[i - 1];
  }
};

// f(first, count, run) for the m elements of v: all at once in place if `whole`, else Rows at a time through
// a copy. What f does to a vector that is not constant is written back.
template <int Rows, class T, class F>
INLINE void in_strips(idx m, Vec<T> v, bool whole, F f) {
  // Inlined, all that f prepares would be drawn in front of the loop: 8 ns, as much as a small product takes.
  const auto call = [&f](idx first, idx count, Run<T> run)
                        __attribute__((noinline)) { f(first, count, run); };
  if (whole) return call(1, m, {v.p});
  Gathered<Rows> strip;
  for (idx first = 1; first <= m; first += Rows) {
    const idx count = min<idx>(Rows, m - first + 1);
    strip.read(v.from(first), count);
    call(first, count, {strip.p});
    if constexpr (!std::is_const_v<T>) strip.write(v.from(first), count);
  }
}
constexpr int strip_rows = 1000;  // shows in the sums of gemv_pairs.hpp

}  // namespace
