// The blocked matrix product of one kernel set as its callers see it: register tile, cache blocks, work areas
// and the routines that pack and multiply. Host programs hold these records too, so their layout is fixed,
// and the routines take their numbers by address.
#pragma once

#include <cstdint>

#include "base/views.hpp"

struct GemmDescriptor;

namespace packing {

// The work areas that a request names.
enum Request : std::int32_t {
  AllAreas = 100,
  AreaA = 101,
  AreaB = 102,
  AreasAB = 103,  // can be sized, but not allocated
  AreasBExt = 104,
  AreasAExt = 105,
  AreaExt = 106,
};
enum Sizing : std::int32_t { ClippedBlocks = 107, FullBlocks = 108 };

// The versions of xdgemm_par, one bit each; 0 is the set's own choice. An operand that is given packed has
// its panel size for a leading dimension, and only the first kb steps of the depth count.
enum Version : std::int32_t {
  PackBoth = 2,
  PackA = 4,
  GivenAPackB = 8,
  GivenA = 16,
  GivenB = 32,
  GivenBoth = 64,  // the kernel alone: the whole depth, no alpha, and any beta but 0 counts as 1
  PackAInStrips = 128,
  PackBInStrips = 256,
};

using GetBlksSize = void(const idx& m, const idx& n, const idx& k, GemmDescriptor& desc);
// These two answer 1 to a request that they do not serve. `block` is null when there is no memory.
using GetBufsSize = std::int32_t(std::int32_t request, std::int32_t sizing, const idx& m, const idx& n,
                                 const idx& k, GemmDescriptor& desc);
using GetBufs = std::int32_t(std::int32_t request, void*& block, GemmDescriptor& desc);

// Copies a block of op(A), times alpha, into panels of mr rows, or one of op(B), as it is, into panels of nr
// columns; zeros fill the depth up to a multiple of kr. The SSE sets lay the panels `panel_size` doubles
// apart, so that threads can pack a part of the depth each. The others leave no gaps.
using Copy = void(const idx& rows, const idx& columns, const double* source, const idx& ld, double* packed,
                  const idx& panel_size, const double* alpha);
// The same for the parts of a complex operand, each to a block of its own. 1: the format is not known.
using CopyExt = std::int32_t(std::int32_t format, const char& trans, void*, void*, void*, const idx& rows,
                             const idx& columns, const double* source, const idx& ld, double* const* packed,
                             const idx& panel_size, const double* alpha);
// C += A B, or C := A B where beta is 0. A is packed. So is B, except in the SSE sets when b_form is not
// PackedB.
enum BForm : std::int32_t { PackedB = 2, SourceB = 3 };
using Ker = void(const char* transa, const char* transb, const idx& m, const idx& n, const idx& k,
                 const double* alpha, const double* a, const idx& lda, const double* b, const idx& ldb,
                 const double& beta, double* c, const idx& ldc, double* ext_area, std::int32_t b_form);

}  // namespace packing

// A line of a set's table of kernels.
struct GemmKernelEntry {
  idx mr, nr, kr;
  std::int32_t ext_factor;
  idx min_m, min_n, min_k;
  std::int32_t version_set;
  packing::GetBlksSize* get_blks_size;
  packing::GetBufsSize* get_bufs_size;
  packing::GetBufs* get_bufs;
  packing::Copy *copyan, *copyat, *copyac, *copybn, *copybt, *copybc;
  packing::Ker* ker;
  packing::CopyExt *copya_ext, *copyb_ext;
};

struct GemmDescriptor {
  struct Panels {
    double* area;
    idx panel_size;  // doubles
    idx bytes, align_log2;
  };
  struct Extension {
    double* area;
    idx bytes, align_log2;
  };

  std::int32_t kernel_index;  // the line of the table
  std::int32_t version_set;   // the versions that it is made for
  std::int32_t version;       // for the owner's use
  idx mb, nb, kb;             // cache blocks; 0: not chosen yet
  idx mr, nr, kr;             // register tile and unit of the depth
  idx min_m, min_n, min_k;    // smaller products are not packed
  Panels a, b;
  packing::GetBlksSize* get_blks_size;
  packing::GetBufsSize* get_bufs_size;
  packing::GetBufs* get_bufs;
  packing::Copy *copyan, *copyat, *copyac;  // op(A) is A, its transpose, its conjugate transpose
  packing::Copy *copybn, *copybt, *copybc;
  packing::CopyExt *copya_ext, *copyb_ext;
  std::int32_t ext_factor;  // how many panels of B the extension area holds
  packing::Ker* ker;
  Extension ext;
};
static_assert(sizeof(idx) != 8 || (sizeof(GemmKernelEntry) == 160 && sizeof(GemmDescriptor) == 280));
