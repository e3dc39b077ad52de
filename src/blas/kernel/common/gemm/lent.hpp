// The product of a kernel set that lends its packing routines and its kernel through a descriptor.
#pragma once

#include "blas/kernel/common/gemm/areas.hpp"
#include "blas/kernel/common/gemm/blocked.hpp"
#include "blas/kernel/common/gemm/extended.hpp"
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
//   Own, Extended               the formats for what the library packs for itself, and of extended.hpp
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
  // B in its source form is packed panel by panel into `ext`.
  static void ker(const char* transb, idx m, idx n, idx k, const double* a, const idx& lda, const double* b,
                  const idx& ldb, double beta, DMat c, double* ext, int b_form) {
    const idx depth = round_up(k, kr);
    const CMat pa{a, spacing(mr, k, lda)};
    beta = beta != 0;
    if (b_form == packing::PackedB)
      return Blocked::multiply(m, n, depth, pa, {b, spacing(nr, k, ldb)}, beta, c);
    const Lines source{b, ldb, as<Op>(*transb) != NoTrans};
    if constexpr (own_kernel<Facts>) return Facts::Kernel::multiply_source(m, n, k, pa, source, beta, c);
    for (idx j = 0; j < n; j += nr) {
      const idx columns = min(n - j, nr);
      Blocked::pack_b(k, columns, source.from(j, 0), ext, nr * depth);
      Blocked::multiply(m, columns, depth, pa, {ext, nr * depth}, beta, c.from(1, j + 1));
    }
  }

  // The versions of xdgemm_par that are given a packed operand. False: no memory for the other one.
  static bool multiply_given(blas::GemmCall g, bool a_packed, bool b_packed) {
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
//   small(call)                 computes the products that have a route of their own, and tells whether it
//   did thin(call)                  a product for unblocked(call), which needs no memory
template <class Facts, class... Others>
struct LentProduct {
  static constexpr auto dgemm_mscale = &::dgemm_mscale;

  INLINE static void scale_c(const blas::GemmCall& g) {
    if (g.beta != 1) dgemm_mscale(g.m, g.n, g.beta, g.c);
  }
  static void without_packing(blas::GemmCall g) {
    if (g.ta != NoTrans) scale_c(g), g.beta = 1;  // the other form begins with that itself
    Facts::unblocked(g);
  }
  INLINE static bool packed(const blas::GemmCall& g, idx depth, int version = 0) {
    if (g.k < 1) return scale_c(g), true;
    if constexpr (own_kernel<Facts>) {
      return Facts::multiply_own(g, depth, version);
    } else {
      const auto by = [&]<class Format>(idx j, idx columns) INLINED {
        return columns == 0 || BlockedProduct<Format>::multiply_all(
                                   blocked_call(g.columns(j, columns), g.alpha, 1, {g.beta}), depth);
      };
      const idx own = Facts::own_columns(g);
      return by.template operator()<typename Facts::Own>(0, own) &&
             by.template operator()<Facts>(own, g.n - own);
    }
  }

  static void xdgemm(GEMM_ARGUMENTS) {
    if (m < 1 || n < 1) return;
    const blas::GemmCall g{ta, tb, m, n, k, alpha, a, b, beta, c};
    if (Facts::small(g)) return;
    if (alpha == 0) return scale_c(g);
    if (Facts::thin(g) || !packed(g, Facts::depth(k))) without_packing(g);
  }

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
  static void packed_in_blocks(const blas::GemmCall& g, int version, const GemmDescriptor& desc) {
    const idx height = desc.mb % desc.mr ? desc.mb : g.m, width = desc.nb % desc.nr ? desc.nb : g.n;
    bool memory = true;
    for (idx j = 1; j <= g.n; j += width)
      for (idx i = 1; i <= g.m; i += height) {
        blas::GemmCall part = g;
        part.m = min(g.m - i + 1, height), part.n = min(g.n - j + 1, width), part.c = g.c.from(i, j);
        part.a = g.ta == NoTrans ? g.a.from(i, 1) : g.a.from(1, i);
        part.b = g.tb == NoTrans ? g.b.from(1, j) : g.b.from(j, 1);
        memory = memory && packed(part, desc.kb, version);
        if (!memory) without_packing(part);
      }
  }

  static int xdgemm_par(GEMM_ARGUMENTS, int version, GemmDescriptor& desc) {
    using namespace packing;
    if (m < 1 || n < 1) return 0;
    if (desc.mb == 0 || desc.nb == 0 || desc.kb == 0) desc.get_blks_size(m, n, k, desc);
    if (version == 0) version = Facts::own_version(n, k, desc);
    if (version < PackBoth || version > PackBInStrips || (version & (version - 1))) return 1;
    blas::GemmCall g{ta, tb, m, n, k, alpha, a, b, version == GivenBoth ? beta != 0 : beta, c};
    if (alpha == 0 && version != GivenBoth) return scale_c(g), 0;

    const bool a_packed = version & (GivenAPackB | GivenA | GivenBoth),
               b_packed = version & (GivenB | GivenBoth);
    if (a_packed || b_packed) {
      if (version != GivenBoth) g.k = min(k, desc.kb);
      if constexpr (own_kernel<Facts>)
        if (version == GivenA && g.k > 0)
          return Facts::Kernel::multiply_source(m, n, g.k, a, columns_of_b(g), beta, c), 0;
      constexpr bool (*given[])(blas::GemmCall, bool, bool){Slots<Facts>::multiply_given,
                                                            Slots<Others>::multiply_given...};
      if (g.k > 0 && given[desc.kernel_index](g, a_packed, b_packed)) return 0;
      return scale_c(g), g.k > 0;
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
