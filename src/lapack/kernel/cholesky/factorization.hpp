// The steps that a Cholesky factorization is made of, whoever takes them and however the matrix is stored.
// All is said of L, in blocks:
//
//   L(j,j) L(j,j)' = A(j,j) - sum L(j,k) L(j,k)'      update, then factor
//   L(i,j) L(j,j)' = A(i,j) - sum L(i,k) L(j,k)'      update, then solve        (k < j < i)
//
// An upper triangle holds the transpose of every block.
#pragma once

#include <atomic>

#include "base/team.hpp"
#include "lapack/base/progress.hpp"
#include "lapack/base/worker.hpp"

namespace lapack {

// The steps on blocks that may lie anywhere.
struct CholeskyBlocks {
  Uplo uplo;
  Worker worker;

  // Where the block of L that begins at (i, j) lies in A.
  template <class T>
  Mat<T> at(Mat<T> a, idx i, idx j) const {
    return uplo == Lower ? a.from(i, j) : a.from(j, i);
  }
  // Room for a block of m x n.
  DMat room(double* memory, idx m, idx n) const { return {memory, max(1, uplo == Lower ? m : n)}; }

  // Without reports; the first pivot that is not positive, or 0. A leaf keeps all behind that as it was.
  idx factor(idx n, DMat diagonal) const;
  idx factor_leaf(idx n, DMat diagonal) const;
  // C := C inv(L)', m x n.
  void solve(idx m, idx n, CMat diagonal, DMat c) const;
  // C -= X Y', m x n with a depth of k.
  void update(idx m, idx n, idx k, CMat x, CMat y, DMat c) const;
  // C -= X X' on the diagonal.
  void update(idx n, idx k, CMat x, DMat c) const;
};

// A factorization in full storage under way. Spans are rows and columns of the whole matrix.
class CholeskyFactorization {
 public:
  // The host hears of the columns as if `offset` more stood to their left.
  CholeskyFactorization(Uplo uplo, DMat a, idx offset = 0);

  // Factors a block on the diagonal that has all its updates, with a report for each of its tuned leaves;
  // false when the work has to end. One thread at a time, from left to right.
  bool factor(Span block, Worker worker);
  // The same without reports, for a block of one leaf.
  bool factor_silently(Span block);
  // Finishes the block of some rows below a factored one, once it has all its updates.
  void solve(Span rows, Span columns, Worker worker) const;
  // What the finished columns of a panel do to a block. If it is on the diagonal it must be square.
  void update(Span rows, Span columns, Span panel, Worker worker) const;
  // All of this for the columns of `panel`, left-looking inside `whole`.
  bool advance(Span whole, Span panel, Worker worker);

  // Why the work has ended; any thread may ask. Both may hold.
  idx failed_column() const { return failed_; }
  bool stopped() const { return stopped_; }

 private:
  DMat block(Span rows, Span columns) const;

  const Uplo uplo_;
  const DMat a_;
  Progress progress_;
  std::atomic<idx> failed_ = 0;
  std::atomic<bool> stopped_ = false;
};

}  // namespace lapack
