// A matrix product as one value, and the register tiles that a frame lays over it.
#pragma once

#include "base/views.hpp"

namespace blas {

// The arguments of a product, together: handed on one by one they cost more than a small product.
struct GemmCall {
  Op ta, tb;
  idx m, n, k;
  double alpha;
  CMat a, b;
  double beta;
  DMat c;

  // The product of some rows, columns or steps of the depth, counted from 0.
  INLINE GemmCall rows(idx i, idx count) const {
    const CMat from = ta == NoTrans ? a.from(i + 1, 1) : a.from(1, i + 1);
    return {ta, tb, count, n, k, alpha, from, b, beta, c.from(i + 1, 1)};
  }
  INLINE GemmCall columns(idx j, idx count) const {
    const CMat from = tb == NoTrans ? b.from(1, j + 1) : b.from(j + 1, 1);
    return {ta, tb, m, count, k, alpha, a, from, beta, c.from(1, j + 1)};
  }
  INLINE GemmCall steps(idx l, idx count) const {
    const CMat from_a = ta == NoTrans ? a.from(1, l + 1) : a.from(l + 1, 1);
    const CMat from_b = tb == NoTrans ? b.from(l + 1, 1) : b.from(1, l + 1);
    return {ta, tb, m, n, count, alpha, from_a, from_b, beta, c};
  }
};

// A register kernel with its packer. Packed rows lie in panels of mr, the last one filled up with zeros.
struct GemmTiles {
  idx mr;
  void (*pack)(const GemmCall& g, double* packed);       // alpha op(A)
  void (*add)(const GemmCall& g, const double* packed);  // C += packed op(B)
  bool streams = false;  // the set's own: it can form the same sums without packing
};

// Every set borrows one of these two for xdgemm_bdz. They take whole tiles of 12 x 4 only.
namespace fma3 {
extern const GemmTiles gemm;
}
namespace fma4 {
extern const GemmTiles gemm;
}

}  // namespace blas
