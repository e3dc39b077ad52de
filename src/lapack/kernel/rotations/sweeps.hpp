// A sweep of a QR iteration is one plane rotation for each pair of neighbours i, i+1 of the n columns (side
// R) or rows (side L) of a matrix, taken forward (F) or backward (B), as dlasr takes them with pivot V. Alone
// it runs at the speed of the memory, so the iterations record many and apply them together. Sweep j has its
// cosines in column 2j-1 of CS and its sines in column 2j.
//
// The letters of these routines must be capitals; with others they do nothing.
#pragma once

#include "lapack/base/check.hpp"
#include "serv/scratch.hpp"

namespace lapack {

// Applies k sweeps to A, m x n. The last three arguments are not used.
void dlasr3(char side, char pivot, char direct, idx m, idx n, idx k, CMat cs, DMat a, DArray work = {},
            const idx* lwork = nullptr, const idx* info = nullptr);
// The same on the calling thread, with the same bits.
void xdlasr3(char side, char pivot, char direct, idx m, idx n, idx k, CMat cs, DMat a, DArray work = {},
             const idx* lwork = nullptr, const idx* info = nullptr);
// A parallelogram of p sweeps, p even, on 2p columns: each has p rotations and begins one column behind the
// one before. An odd p leaves out the last sweep and the last rotation of each.
void dlasr1(char side, char pivot, char direct, idx m, const idx* unused, idx p, CMat cs, DMat a);
// T: A := A', m x m.  E: exchanges A, m x n, and B'.  C: B := A'.
void dlatsp(char trans, idx m, idx n, DMat a, DMat b);

// The sweeps that an iteration of order n still owes to one or two matrices.
//
//   const DMat cs = batch.record(first, last, 'F');
//   ... rotation i of first .. last-1 goes to cs(i - first + 1, 1) and cs(i - first + 1, 2) ...
//   batch.flush();  // in the end, and before the matrices are used
//
// Sweeps may differ in range and direction, and the one rotation of a 2 x 2 block is a sweep too.
class Batch {
 public:
  struct Target {
    Side side;
    idx length;  // of the columns (Right) or rows (Left) that are rotated; 0 for no matrix
    DMat a;
  };
  // Holds up to `sweeps` of them; without memory one, in the 2(n-1) elements of `work`.
  Batch(idx n, idx sweeps, DArray work, Target target, Target second = {});

  // The place for a sweep on the columns or rows first to last, to be filled before the next call.
  DMat record(idx first, idx last, char direct);
  void flush();

 private:
  void pad(idx sweep, idx from, idx to) const;

  const Target targets_[2];
  const idx wanted_;
  const Scratch<double> memory_;
  const idx capacity_;
  const DMat cs_;
  idx count_ = 0, first_ = 0, last_ = 0;  // all recorded sweeps are padded to this range
  char direct_ = 'F';
};

}  // namespace lapack
