// What the parts of the QR iteration share.
#pragma once

#include "lapack/kernel/schur/turns.hpp"

namespace lapack::schur {

// A Hessenberg matrix under orthogonal similarities. They are made in an active block, with zeros at both its
// ends below the diagonal. Whatever lies below the subdiagonal is junk: reflectors, or work areas.
struct Similarity {
  bool wantt, wantz;
  idx n;
  DMat h;
  Block z_rows;
  DMat z;

  // The rows and columns that must follow when the active block changes.
  Block reach(Block active) const { return wantt ? Block{1, n} : active; }
  // Less than this counts as zero whatever stands beside it.
  static double tiny(idx order) { return safe_minimum * (double(order) / ulp); }
};

// Whether H(k, k - 1) may be set to zero: it is small beside its neighbours on the diagonal and, by the test
// of Ahues and Tisseur, changes their eigenvalues by little. `without_measure` lets it go where that test has
// no measure.
bool negligible(CMat h, idx k, Block active, double tiny, bool without_measure);

// Brings the block of order 2 at row k to its standard form, and tells the rotation.
Turn standardize(DMat t, idx k, double* wr, double* wi);
// Its eigenvalues alone.
void eigenvalues_of_pair(CMat t, idx k, double* wr, double* wi);

// The caller's work areas for products with an orthogonal matrix: some rows of a tall one, some columns of a
// wide one.
struct Room {
  idx rows;
  DMat tall;
  idx columns;
  DMat wide;
};

// The orthogonal U has transformed `window` near the diagonal. This multiplies it into the rest of H, that is
// into the rows before near.first and the columns behind near.last, and into Z. `banded` skips its zero
// corners.
void transform_far(const Similarity& s, Block active, Block window, Block near, CMat u, bool banded,
                   Room room);

// The outer level solves large windows with the inner one, which leaves all to the double-shift iteration.
enum Level { Inner, Outer };
Info multishift(Level level, const Similarity& s, Block rows, DArray wr, DArray wi, DArray work, idx lwork);

struct Deflation {
  idx shifts, converged;
};
// V and room.wide have the order of the window at least.
Deflation deflate_early(Level level, const Similarity& s, Block active, idx window, DArray wr, DArray wi,
                        DMat v, Room room, DArray work, idx lwork);
idx best_work_of_deflation(idx window);

// V has three rows and a column for each pair of shifts, U the order 3 shifts - 3.
void sweep(const Similarity& s, Block active, idx accumulation, idx shifts, DArray sr, DArray si, DMat v,
           DMat u, Room room);

}  // namespace lapack::schur
