// How a reproducibility mode deals a matrix product out to a team: what the processor and the shape decide.
// Without a mode gemm.cpp cuts it.
#pragma once

#include "base/export.hpp"
#include "base/pointers.hpp"
#include "blas/thread/product.hpp"

// The processor classes that want different plans.
enum class GemmClass : std::int32_t {
  Other,
  Ssse3,
  Sse41Large,
  Sse42,
  Sse41Small,
  Avx,
  Barcelona,
  Avx2,
  Bulldozer
};

// Host programs may hold a plan too: its layout is fixed, and it names routines by their exported forms.
struct dgemm_prototype {
  using Gemm = void(PARAMETERS_13);
  using GemmPar = std::int32_t(PARAMETERS_13, std::int32_t version, GemmDescriptor* desc);
  using Strategy = void(PARAMETERS_13, GemmDescriptor& desc, const dgemm_prototype& plan);
  using BlkInfo = void(PARAMETERS_9);

  idx parts;
  idx rows, columns;  // of their grid, where they form one
  idx mb, nb, kb;     // cache blocks
  Gemm* gemm;         // a thread's product without a descriptor
  GemmPar* gemm_par;  // and with one
  Strategy* strategy;
  packing::Copy *pack_a, *pack_b;
  double *a_buffer, *b_buffer;        // packed blocks that several parts share
  bool a_plain, b_plain;              // not transposed
  std::int32_t version;               // of gemm_par
  std::int32_t a_buffers, b_buffers;  // how many the strategy needs
  GemmClass type;
  std::int32_t last_cache;  // bytes
  std::int32_t descriptor;  // 1 when the kernel set has one
  BlkInfo* blk_info;
};

// The strategies (gemm_strategies.cpp).
EXPORT dgemm_prototype::Strategy jorv_blas_dgemm_1d_row, jorv_blas_dgemm_1d_col, jorv_blas_dgemm_2d_bsrc,
    jorv_blas_dgemm_2d_xgemm_p, jorv_blas_dgemm_2d_acopy_n, jorv_blas_dgemm_1d_with_copy_0,
    jorv_blas_dgemm_2d_abcopy_abx_m_km_par_p, jorv_blas_dgemm_2d_bcopy;

namespace blas {

GemmClass gemm_cpu_class();
// Whether a product is worth more than one thread.
bool parts_pay(GemmClass type, std::int64_t parts, std::int64_t m, std::int64_t n, std::int64_t k);
// What a plan holds before the number of parts is known; the descriptor gets its blocks for the product.
dgemm_prototype seed_plan(GemmClass type, const Product& product, GemmDescriptor& desc);
// Completes a seed for plan.parts, at least two.
void dgemm_omp_get_prototype(const idx& m, const idx& n, const idx& k, GemmDescriptor& desc,
                             dgemm_prototype& plan) API("jorv_blas_dgemm_omp_get_prototype");
// The plan that needs no memory: rows or columns, whichever are more.
void plan_one_way(idx m, idx n, dgemm_prototype& plan);
void dgemm_omp_free_prototype_memory(void*& block) API("jorv_blas_dgemm_omp_free_prototype_memory");

void run_strategy(const Product& product, GemmDescriptor& desc, const dgemm_prototype& plan);
// The whole product on the calling thread, `mb` rows at a time.
template <class Kernel>
void dgemm_xgemm_external_omp(const Product& p, idx mb, Kernel kernel) {
  for (const Span rows : Steps{{0, p.m}, mb}) kernel(p.part(rows, {0, p.n}, {0, p.k}));
}

}  // namespace blas
