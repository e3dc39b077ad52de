// The product of the sets without a descriptor, on vectors of two.
#pragma once

#include "base/scratch.hpp"
#include "blas/kernel/common/gemm/variants.hpp"

namespace {

// A blas::GemmRegion. SSE2 has no load that spreads a value over both lanes, so each panel of B is spread
// once for many rows, and the tiles take their values from there. That wins a tenth even where SSE3 has the
// load.
bool add_region(const blas::GemmCall& g) {
  const auto& [ta, tb, m, n, k, alpha, a, b, beta, c] = g;
  constexpr int widest = 8;
  using Rows = Panels<Panel{2, 1}>;
  using Columns = Panels<Panel{widest}, Panel{4}, Panel{2}, Panel{1}>;
  const idx mb = min(512, round_up(m, 2));
  const Scratch<double> work((2 * widest + mb) * k);
  if (serv::check_ptr(work.get(), "xdgemm")) return false;
  V<2>* const spread = reinterpret_cast<V<2>*>(work.get());
  double* const packed = work.get() + 2 * widest * k;
  const Lines rows{a.p, a.ld, ta == NoTrans}, columns{b.p, b.ld, tb != NoTrans};
  const idx column = columns.across ? 1 : b.ld, step = columns.across ? b.ld : 1;
  for (idx i = 0; i < m; i += mb) {
    const idx height = min(m - i, mb);
    for (idx p = 0; p < height; p += 8) {
      fetch<8>(k, rows.from(i + p + 8, 0));
      pack<Rows>(min(height - p, 8), k, rows.from(i + p, 0), packed + p * k, k,
                 [=](auto v) { return alpha * v; });
    }
    Columns::each(n, [&]<Panel Q>(idx j, idx) {
      fetch<widest>(k, columns.from(j + widest, 0));
      for (idx l = 0; l < k; ++l)
        for (idx q = 0; q < Q.width; ++q)
          spread[l * Q.width + q] = splat<2>(b.p[(j + q) * column + l * step]);
      Rows::each(height, [&]<Panel P>(idx p, idx there) {
        Tile<P.width, Q.width> t{};
        multiply(t, k, packed + p * k, P.width, spread, Q.width, 1);
        write(t, there, Q.width, c.from(i + p + 1, j + 1), [](auto old, auto sum) { return old + sum; });
      });
    });
  }
  return true;
}

// A depth between one block and two is cut in halves.
constexpr idx sse_depth(idx k, idx full) { return k > full && k <= 2 * full ? round_down(k / 2, 4) : full; }

}  // namespace
