// The steps of the products without a descriptor, as routines of their own for the sets' lists of names:
// packers with fixed layouts, kernels that read these, and the work blocks to hold them.
#pragma once

#include <cstdint>

#include "blas/kernel/common/gemm/packed.hpp"
#include "blas/kernel/common/gemm/variants.hpp"

namespace {

// A Format has the panels Rows and Columns, mr and nr lines wide at most, and a depth in multiples of kr.
template <class Format>
struct Packers {
  using Packed = PackedProduct<Format>;

  // Panels lie `stride` doubles apart.
  template <Op T>
  static void a_apart(idx m, idx k, CMat a, double* packed, idx stride, double alpha) {
    if (k > 0) Packed::pack_a(m, k, {a.p, a.ld, T == NoTrans}, packed, stride, alpha);
  }
  template <Op T>
  static void b_apart(idx k, idx n, CMat b, double* packed, idx stride) {
    if (k > 0) Packed::pack_b(k, n, {b.p, b.ld, T != NoTrans}, packed, stride);
  }
  // Panels follow each other.
  template <Op T>
  static void a(idx m, idx k, CMat a, double* packed, double alpha) {
    a_apart<T>(m, k, a, packed, Format::mr * round_up(k, Format::kr), alpha);
  }
  template <Op T>
  static void b(idx k, idx n, CMat b, double* packed) {
    b_apart<T>(k, n, b, packed, Format::nr * round_up(k, Format::kr));
  }
};

// f(first column, columns, their lines) for the panels of a packed B.
template <class Format, class F>
INLINE void each_panel(idx n, idx depth, CMat b, F f) {
  Format::Columns::each(n, [&]<Panel Q>(idx j, idx columns) {
    f(j, columns, Lines{b.p + panel_at<Format::nr>(j, b.ld, depth), Q.width, true});
  });
}

INLINE char* on_boundary(char* p, idx bytes, std::uintptr_t boundary) {
  return reinterpret_cast<char*>((reinterpret_cast<std::uintptr_t>(p) + bytes + boundary - 1) & -boundary);
}

struct BdzFormat {
  static constexpr idx mr = 12, nr = 4, kr = 2;
  using Rows = Panels<Panel{12}>;
  using Columns = Panels<Panel{4}>;
};
struct bdz_kernel_args {
  const double *a, *b;
  double* c;
  idx m, n, k, ldc;
};

// Needs a processor that fuses.
void dgemm_kernel_bdz(const bdz_kernel_args& q) {
  const idx k = round_up(q.k, 2);
  each_panel<BdzFormat>(q.n, k, {q.b, 4 * k}, [&](idx j, idx columns, Lines b) {
    const DMat c{q.c + j * q.ldc, q.ldc};
    fused_tiles()->add({NoTrans, Trans, q.m, columns, k, 1, {}, {b.p, b.ld}, 1, c}, q.a);
  });
}

void dgemm_getbufs_bdz(idx mb, idx nb, idx k, char*& block, char*& a, char*& b) {
  block = nullptr;
  if (mb == 0 || nb == 0 || k == 0) return;
  block = static_cast<char*>(serv::allocate(8 * (mb + nb) * k + 16896, 128));
  a = on_boundary(block, 0, 4096), b = on_boundary(a, 8 * mb * k, 4096);
}

}  // namespace
