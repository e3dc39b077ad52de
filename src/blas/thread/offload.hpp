// Large level-3 calls, shared between the host and coprocessors. Each of these either does the whole call,
// whatever the cards do meanwhile, or answers false and has touched nothing.
#pragma once

#include <atomic>

#include "base/views.hpp"
#include "blas/kernel/gemm_region.hpp"

namespace blas {

// A 32-bit build leaves out src/offload and the files offload_* of this folder.
inline constexpr bool can_offload = sizeof(idx) == 8;

// All that a small product pays for offload. 0 until the first product has read the thresholds.
inline constinit std::atomic<idx> rows_never_offloaded = 0;

// The size test, which JORV_ORQ_THRESHOLDS_DGEMM may change, and whether there may be cards at all.
bool may_be_offloaded(const GemmCall& g);
bool offloaded(const GemmCall& g);

// How a card works through its columns of C.
struct OffloadPlan {
  enum Strategy {
    Simple,        // all operands at once
    ColumnStream,  // A stays, blocks of B and C pass by
    StreamOfA,     // a panel of B stays, tiles of A and C pass by
    StreamOfB      // a panel of A stays, tiles of B and C pass by
  } strategy;
  idx granule;        // a card's columns are a multiple of this
  double efficiency;  // what it reaches of its peak rate
  idx tile_rows = 3840, tile_columns = 3600, tile_depth = 2640;
};
OffloadPlan offload_plan(const GemmCall& g);

// These take any size from 1 on.
bool offload_dgemm(const GemmCall& g, const OffloadPlan& plan);
bool offload_dtrsm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b);
bool offload_dtrmm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b);
bool offload_dsymm(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta, DMat c);

}  // namespace blas
