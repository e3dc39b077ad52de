// Symmetric matrices in full and in packed storage, as the reductions see them. In both, the stored part of a
// column is contiguous. A reduction works its way from the long columns to the short ones, and what it has
// not yet reached, the *rest*, is a matrix of the same kind.
#pragma once

#include "blas/blas.hpp"
#include "lapack_ps/symmetric.hpp"

namespace lapack {

struct Shape {
  Uplo uplo;
  idx n;

  // The column that comes at this step, counted from 0.
  idx column(idx step) const { return uplo == Upper ? n - step : 1 + step; }
  // How many rows come before the rest of this order.
  idx before(idx order) const { return uplo == Upper ? 0 : n - order; }
};

template <class T>
struct FullSymmetric : Shape {
  Mat<T> a;

  T& operator()(idx i, idx j) const { return a(i, j); }
  FullSymmetric rest(idx order) const {
    return {{uplo, order}, a.from(1 + before(order), 1 + before(order))};
  }
  Triangle triangle() const { return full(uplo, NonUnit, n, a); }
  void multiply(double alpha, CArray x, DArray y) const { ps::dsymv_nb(uplo, n, n, alpha, a, x, 0, y); }
  void update(double alpha, CArray x, CArray y) const { ps::dsyr2_nb(uplo, n, n, alpha, x, y, a); }
};

template <class T>
struct PackedSymmetric : Shape {
  Array<T> ap;

  T& operator()(idx i, idx j) const { return ap(packed_place(uplo, n, i, j)); }
  PackedSymmetric rest(idx order) const {
    return {{uplo, order}, &(*this)(1 + before(order), 1 + before(order))};
  }
  Triangle triangle() const { return packed(uplo, NonUnit, n, ap); }
  void multiply(double alpha, CArray x, DArray y) const { blas::dspmv(uplo, n, alpha, ap.p, x, 0, y); }
  void update(double alpha, CArray x, CArray y) const { blas::dspr2(uplo, n, alpha, x, y, ap.p); }
};

}  // namespace lapack
