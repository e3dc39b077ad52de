// The tiles of xdgemm_bdz, once for all kernel sets; built in two encodings of the same instructions. Each
// element of C is one chain of fused steps that goes on from what it holds.
#include "blas/kernel/common/gemm/operands.hpp"
#include "blas/kernel/common/gemm/tile.hpp"

namespace {

constexpr int mr = 12, nr = 4;

// All rows against four columns.
INLINE void add_strip(idx m, idx k, const double* a, const double* b, idx b_step, idx b_column, DMat c) {
  for (idx i = 0; i < m; i += mr) {
    const DMat to = c.from(i + 1, 1);
    prefetch<mr + 8, nr>(i + mr < m ? to.from(mr + 1, 1) : c.from(1, nr + 1), nr);  // the chains wait for C
    Tile<mr, nr> t = read<mr, nr>(to);
    multiply(t, k, a + i * k, mr, b, b_step, b_column);
    // The depth counts in twos: an odd one ends with a product of zeros, which turns -0 into +0.
    if (k % 2) write(t, mr, nr, to, [](auto, auto sum) { return sum + 0.0; });
    else write(t, mr, nr, to, [](auto, auto sum) { return sum; });
  }
}

void add_tiles(const GemmCall& g, const double* packed) {
  constexpr idx deepest = 256;
  for (idx j = 0; j < g.n; j += nr) {
    Lines b = columns_of_b(g).from(j, 0);
    const DMat c = g.c.from(1, j + 1);
    // Rows of B lie a page apart or more, and many tiles are to read them.
    alignas(64) double panel[deepest * nr];
    if (b.across && g.m > mr && g.k <= deepest) {
      pack_lines<nr>(g.k, b, panel, nr, [](auto v) { return v; });
      b = {panel, nr, true};
    }
    if (b.across) add_strip(g.m, g.k, packed, b.p, b.ld, 1, c);
    else add_strip(g.m, g.k, packed, b.p, 1, b.ld, c);
  }
}

}  // namespace

constinit const blas::GemmTiles blas::SET::gemm{mr, pack_rows<mr>, add_tiles};
