// The region of a product that whole tiles cover, with the kernel set's own instructions.
#pragma once

#include "blas/kernel/common/gemm_blocked.hpp"

namespace {

// A blas::GemmRegion. With Facts::rest_first the steps that do not fill a block of the depth come first.
template <class Facts>
bool add_region(Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, DMat c, idx depth) {
  using Blocked = BlockedProduct<Facts>;
  const Blocks block{min(Facts::mb, round_up(m, Facts::mr)), min(Facts::nb, round_up(n, Facts::nr)),
                     min(depth, k)};
  const Scratch<double> work((block.m + block.n) * block.k);
  if (serv::check_ptr(work.get(), "xdgemm")) return false;
  const Lines rows{a.p, a.ld, ta == NoTrans}, columns{b.p, b.ld, tb != NoTrans};
  const auto add = [&](idx l, idx steps) {
    const Factors f{rows.from(0, l), columns.from(0, l), false, false};
    Blocked::multiply_blocks(m, n, steps, alpha, f, false, c, block, work.get());
  };
  const idx rest = Facts::rest_first ? k % depth : 0;
  add(k - rest, rest);
  add(0, k - rest);
  return true;
}

}  // namespace
