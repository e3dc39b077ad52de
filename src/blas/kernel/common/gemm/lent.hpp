// The product of a kernel set that lends its packing routines and its kernel through a descriptor.
#pragma once

#include "blas/kernel/common/gemm/areas.hpp"
#include "blas/kernel/common/gemm/blocked.hpp"
#include "blas/kernel/common/gemm/extended.hpp"
#include "blas/kernel/common/gemm/few_by_few.hpp"
#include "blas/kernel/common/gemm/lent_names.hpp"
#include "blas/kernel/common/gemm/variants.hpp"
#include "blas/kernel/common/names.hpp"

// The set's table of kernels, and for each kind of processor the line that suits it (lent_names.hpp).
#define DATA_OF(set, name) jorv_##set##_##name
#define DATA_IN(set, name) DATA_OF(set, name)
#define KERNEL_TABLE DATA_IN(SET, d_all_gemm_ker)
#define KERNEL_INDEX DATA_IN(SET, d_opt_gemm_ker)
EXPORT const GemmKernelEntry KERNEL_TABLE[];
EXPORT const std::int32_t KERNEL_INDEX[];

namespace {

// The depth of a block where `full` is the most: a depth below twice that is cut in halves.
constexpr idx block_depth(idx k, idx full, idx unit = 1) {
  if (k == full || k >= 2 * full) return full;
  return k <= 256 ? max(128, round_up(k, unit)) : round_up(k / 2, unit);
}

// The processor tells its caches, and the one of this level, if it has one, is no larger.
INLINE bool cache_at_most(int level, int bytes) {
  std::int32_t caches[5];
  serv::cache_info(caches);
  return caches[0] != 0 && caches[level] <= bytes;
}

// What the routines of a descriptor do for one line of the table. Its Facts are a Format (packed.hpp) and:
//   strided                     panels lie the caller's panel size apart; else that is not looked at
//   Extended                    the format of extended.hpp
//   min_m, min_n, min_k, version_set, ext_factor, areas
//   propose(m, n, k, desc)      the blocks that the descriptor answers
template <class Facts>
struct Slots {
  using Blocked = BlockedProduct<Facts>;
  static constexpr idx mr = Facts::mr, nr = Facts::nr, kr = Facts::kr;

  INLINE static idx spacing(idx unit, idx depth, const idx& panel_size) {
    return Facts::strided ? panel_size : unit * round_up(depth, kr);
  }
  static void copya(Op op, idx rows, idx depth, CMat a, double* packed, const idx& panel_size, double alpha) {
    if (depth > 0)
      Blocked::pack_a(rows, depth, {a.p, a.ld, op == NoTrans}, packed, spacing(mr, depth, panel_size), alpha);
  }
  static void copyb(Op op, idx depth, idx columns, CMat b, double* packed, const idx& panel_size) {
    if (depth > 0)
      Blocked::pack_b(depth, columns, {b.p, b.ld, op != NoTrans}, packed, spacing(nr, depth, panel_size));
  }
  static void ker(const char* transb, idx m, idx n, idx k, const double* a, const idx& lda, const double* b,
                  const idx& ldb, double beta, DMat c, int b_form) {
    const CMat pa{a, spacing(mr, k, lda)};
    beta = beta != 0;
    if constexpr (own_kernel<Facts>)
      if (b_form != packing::PackedB)
        return Facts::Kernel::multiply_source(m, n, k, pa, {b, ldb, as<Op>(*transb) != NoTrans}, beta, c);
    Blocked::multiply(m, n, round_up(k, kr), pa, {b, spacing(nr, k, ldb)}, beta, c);
  }

  // The versions of xdgemm_par that are given a packed operand. False: no memory for the other one.
  static bool multiply_given(GemmCall g, bool a_packed, bool b_packed) {
    if (a_packed) g.a.ld = spacing(mr, g.k, g.a.ld);
    if (b_packed) g.b.ld = spacing(nr, g.k, g.b.ld);
    return Blocked::multiply_all(
        {g.m, g.n, g.k, {{rows_of_a(g), a_packed}, g.alpha}, {{columns_of_b(g), b_packed}}, {g.beta}, g.c},
        g.k);
  }
};

// Facts are those of the table's first line, Others those of the rest. The first also tell:
//   kind()                      which element of the index suits this processor
//   depth(k)                    the steps that have a sum of their own
//   own_version(n, k, desc)
//   small(call)                 computes a product that has a route of its own; false for the others
//   thin(call)                  a product for unblocked(call), which needs no memory
//   Own, own_columns(call)      a faster format, and the first columns to which it gives the same bits
template <class Facts, class... Others>
struct LentProduct {
  static constexpr auto dgemm_pst = Facts::unblocked;
  static constexpr auto dgemm_mscale = &::dgemm_mscale;

  static void without_packing(const GemmCall& g) {
    after_beta(g, Facts::unblocked, Set::fused ? shallow_depth : sequential_depth);
  }
  // Once `memory` has been refused and reported, all else goes without.
  INLINE static void packed(const GemmCall& g, idx depth, int version, bool& memory) {
    if constexpr (own_kernel<Facts>) {
      memory = memory && Facts::multiply_own(g, depth, version);
      if (!memory) without_packing(g);
    } else {
      const auto in_format = [&](auto multiply_all, const GemmCall& part) INLINED {
        memory = memory && multiply_all(as_blocks(part), depth);
        if (!memory) without_packing(part);
      };
      if constexpr (Facts::chains({1}, Facts::Columns::widest).count == 2)
        if (FewInBlocks<Facts>::suits(g, depth)) return FewInBlocks<Facts>::multiply(as_blocks(g), depth);
      const GemmCall left = stream_tiles<Facts>(g, depth);
      if (left.m == 0) return;
      const idx own = Facts::own_columns(left);
      if (own > 0) in_format(BlockedProduct<typename Facts::Own>::multiply_all, left.columns(0, own));
      if (own < left.n) in_format(BlockedProduct<Facts>::multiply_all, left.columns(own, left.n - own));
    }
  }

  // Not inlined: small products would pay for its registers and its stack.
  [[gnu::noinline]] static void in_general(const GemmCall& g) {
    if (adds_nothing(g)) return apply_beta(g);
    if (Facts::thin(g)) return without_packing(g);
    bool memory = true;
    packed(g, Facts::depth(g.k), 0, memory);
  }
  static void xdgemm_call(const GemmCall& g) {
    if (g.m > 0 && g.n > 0 && !Facts::small(g)) in_general(g);
  }
  static constexpr auto xdgemm = with_arguments<xdgemm_call>;

  // --- the descriptor ---

  static int dgemm_api_support() { return 1; }
  static void dgemm_zero_desc(GemmDescriptor& desc) {
    const GemmDescriptor old = desc;
    __builtin_memset(&desc, 0, sizeof desc);
    desc.min_m = old.min_m, desc.min_n = old.min_n, desc.min_k = old.min_k, desc.ext_factor = old.ext_factor;
  }
  static int dgemm_get_kernel(int index, GemmDescriptor& desc) {
    if (index < 0 || index > int(sizeof...(Others))) return 1;
    const GemmKernelEntry& e = KERNEL_TABLE[index];
    desc.kernel_index = index, desc.version_set = e.version_set, desc.ext_factor = e.ext_factor;
    desc.mr = e.mr, desc.nr = e.nr, desc.kr = e.kr;
    desc.min_m = e.min_m, desc.min_n = e.min_n, desc.min_k = e.min_k;
    desc.get_blks_size = e.get_blks_size, desc.get_bufs_size = e.get_bufs_size, desc.get_bufs = e.get_bufs;
    desc.copyan = e.copyan, desc.copyat = e.copyat, desc.copyac = e.copyac, desc.copya_ext = e.copya_ext;
    desc.copybn = e.copybn, desc.copybt = e.copybt, desc.copybc = e.copybc, desc.copyb_ext = e.copyb_ext;
    desc.ker = e.ker;
    return 0;
  }
  static void dgemm_get_optimal_kernel(GemmDescriptor& desc) {
    if constexpr (sizeof...(Others) == 0) dgemm_get_kernel(KERNEL_INDEX[0], desc);
    else dgemm_get_kernel(KERNEL_INDEX[Facts::kind()], desc);
  }
  static void dgemm_set_blks_size(idx mb, idx nb, idx kb, GemmDescriptor& desc) {
    desc.mb = mb, desc.nb = nb, desc.kb = kb;
  }
  static int dgemm_get_bufs_size(int request, int sizing, idx m, idx n, idx k, GemmDescriptor& desc) {
    return size_areas(Facts::areas, request, sizing, m, n, k, desc);
  }

  // The caller's blocks of rows and columns change bits only where they end inside a tile. Elsewhere the
  // product takes blocks that suit the caches.
  static void packed_in_blocks(const GemmCall& g, int version, const GemmDescriptor& desc) {
    const idx height = desc.mb % desc.mr ? desc.mb : g.m, width = desc.nb % desc.nr ? desc.nb : g.n;
    bool memory = true;
    for (idx j = 0; j < g.n; j += width)
      for (idx i = 0; i < g.m; i += height)
        packed(g.rows(i, min(g.m - i, height)).columns(j, min(g.n - j, width)), desc.kb, version, memory);
  }

  static int xdgemm_par(GEMM_ARGUMENTS, int version, GemmDescriptor& desc) {
    using namespace packing;
    if (m < 1 || n < 1) return 0;
    if (desc.mb == 0 || desc.nb == 0 || desc.kb == 0) desc.get_blks_size(m, n, k, desc);
    if (version == 0) version = Facts::own_version(n, k, desc);
    if (version < PackBoth || version > PackBInStrips || (version & (version - 1))) return 1;
    GemmCall g{ta, tb, m, n, k, alpha, a, b, version == GivenBoth ? beta != 0 : beta, c};
    if (k < 1 || (alpha == 0 && version != GivenBoth)) {
      apply_beta(g);
      return 0;
    }

    const bool a_packed = version & (GivenAPackB | GivenA | GivenBoth);
    const bool b_packed = version & (GivenB | GivenBoth);
    if (a_packed || b_packed) {
      if (version != GivenBoth) g.k = min(k, desc.kb);
      if constexpr (own_kernel<Facts>)
        if (version == GivenA) {
          Facts::Kernel::multiply_source(m, n, g.k, a, columns_of_b(g), beta, c);
          return 0;
        }
      constexpr bool (*given[])(GemmCall, bool, bool){Slots<Facts>::multiply_given,
                                                      Slots<Others>::multiply_given...};
      if (given[desc.kernel_index](g, a_packed, b_packed)) return 0;
      apply_beta(g);
      return 1;
    }
    bool thin = m < desc.min_m || n < desc.min_n || k < desc.min_k;
    if constexpr (requires { Facts::one_minimum; }) thin = Facts::thin(g);
    if (!thin) packed_in_blocks(g, version, desc);
    else if (version == PackAInStrips && beta == 0) Facts::unblocked(g);
    else without_packing(g);
    return 0;
  }
};

}  // namespace
