// The region of xdgemm_bdz, once for all kernel sets; built in two encodings of the same instructions.
#include "blas/kernel/gemm_region.hpp"

#include "blas/kernel/common/gemm_region.hpp"

namespace {

struct Facts {
  static constexpr idx mr = 12, nr = 4, mb = 240, nb = 4096;
  using Rows = Panels<Panel{12}>;
  using Columns = Panels<Panel{4}>;
  static constexpr bool two_chains(int, int) { return false; }
  static constexpr bool chained = true, rest_first = false;
};

}  // namespace

constinit blas::GemmRegion* const blas::SET::gemm = add_region<Facts>;
