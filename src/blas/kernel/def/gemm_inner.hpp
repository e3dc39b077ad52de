// The layouts and kernels behind the inner names of the product and of its brc variant.
#pragma once

#include "base/letters.hpp"
#include "blas/kernel/common/gemm/inner.hpp"
#include "blas/kernel/common/gemm/sse.hpp"

namespace {

struct PairsFormat {
  static constexpr idx mr = 2, nr = 12, kr = 4;
  using Rows = Panels<Panel{2}>;
  using Columns = Panels<Panel{12}, Panel{8}, Panel{4}>;
};
// C += A B, both packed, over a depth that is filled up already.
void dgemm_inner(idx m, idx n, idx k, const double* a, const double* b, DMat c) {
  each_panel<PairsFormat>(n, k, {b, 12 * k}, [&](idx j, idx columns, Lines panel) {
    add_tiles<2>(m, columns, k, {a, 2 * k}, panel, c.from(1, j + 1));
  });
}

struct BrcFormat {
  static constexpr idx mr = 4, nr = 4, kr = 4;
  using Rows = Panels<Panel{4, 1}>;
  using Columns = Panels<Panel{4}, Panel{3}, Panel{2}, Panel{1}>;
};
template <Op T>
void copy_fours(idx m, idx k, CMat a, double* packed, idx stride, double alpha) {
  Packers<BrcFormat>::a_apart<T>(round_down(m, 4), k, a, packed, stride, alpha);
}
// C += A B with A packed. Family 0 takes whole fours of rows; B is the caller's own, or else packed.
template <int Family, bool OwnB>
void kernel_brc(void*, const char* transb, idx m, idx n, idx k, void*, CMat a, CMat b, void*, DMat c) {
  const auto add = [&](idx j, idx columns, Lines lines) {
    add_tiles<4>(Family == 1 ? m : round_down(m, 4), columns, k, {a.p, a.ld}, lines, c.from(1, j + 1));
  };
  if constexpr (OwnB) add(0, n, {b.p, b.ld, as<Op>(*transb) != NoTrans});
  else each_panel<BrcFormat>(n, k, b, add);
}

// A block for packed A, the kernel's strip and packed B, in this order. A size of 0 leaves its area out.
void dgemm_getbufs_brc(idx mb, idx nb, idx kb, char*& block, char*& a, char*& b, char*& strip) {
  if (mb != 0 && nb != 0 && kb == 0) mb = nb = 0;
  const idx bytes = (8 * (mb + nb) + 64) * kb + 4864 + (mb != 0) * 8192 + (nb != 0) * 8704;
  block = static_cast<char*>(serv::allocate(bytes, 128));
  if (mb != 0) a = on_boundary(block, 0, 4096);
  strip = on_boundary(mb != 0 ? a : block, 8 * mb * kb + 256, 128);
  if (nb != 0) b = on_boundary(strip, 512 + 64 * kb, 4096);
}

}  // namespace
