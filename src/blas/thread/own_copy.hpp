// Some rows or columns of a matrix, while other threads write the others.
#pragma once

#include "base/views.hpp"
#include "serv/helpers.hpp"
#include "serv/scratch.hpp"

namespace blas {

constexpr idx few_rows = 512;  // longer parts share few lines

// f(x), with the m x n matrix x in memory of this thread's own meanwhile. Parts that write some rows each
// share lines of the cache, up to two in every column, and with each pass over the columns all of these move
// from core to core. That can take longer than the work itself. Where tiles go across a few columns, the
// processor fetches the neighbour's ahead, which costs up to a third. Kernels may sum as the addresses are
// aligned, so the copy lies like the original.
template <class F>
void on_own_copy(idx m, idx n, DMat x, F f) {
  constexpr idx cached = 1 << 17;  // elements
  constexpr idx line = 8, bytes = line * sizeof(double);
  if (m * n > cached || !Helpers::beside_others) return f(x);
  const idx ld = m + (x.ld - m) % line;
  const Scratch<double> area(line + ld * n, bytes);
  if (!area) return f(x);
  char* const start = reinterpret_cast<char*>(area.get()) + reinterpret_cast<std::uintptr_t>(x.p) % bytes;
  const DMat own{reinterpret_cast<double*>(start), ld};
  const auto copy = [=](DMat from, DMat to) {
    for (idx j = 1; j <= n; ++j) __builtin_memcpy(&to(1, j), &from(1, j), m * sizeof(double));
  };
  copy(x, own);
  f(own);
  copy(own, x);
}

}  // namespace blas
