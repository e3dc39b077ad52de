// The region of xdgemm_bdz, once for all kernel sets; built in two encodings of the same instructions.
#include "blas/kernel/common/gemm/blocked.hpp"
#include "blas/kernel/gemm_region.hpp"

namespace {

struct Facts {
  static constexpr idx mr = 12, nr = 4, kr = 1;
  using Rows = Panels<Panel{12}>;
  using Columns = Panels<Panel{4}>;
  static constexpr Chains chains(Panel, Panel) { return {}; }
  static constexpr bool chained = true;
};

bool add_region(const blas::GemmCall& g) {
  const auto& [ta, tb, m, n, k, alpha, a, b, beta, c] = g;
  const Blocks block{min(240, m), min(4096, n), k};
  const Scratch<double> work((block.m + block.n) * block.k);
  if (serv::check_ptr(work.get(), "xdgemm")) return false;
  const Factors f{{a.p, a.ld, ta == NoTrans}, {b.p, b.ld, tb != NoTrans}, false, false};
  BlockedProduct<Facts>::multiply_blocks(m, n, k, alpha, f, 1, c, block, work.get());
  return true;
}

}  // namespace

constinit blas::GemmRegion* const blas::SET::gemm = add_region;
