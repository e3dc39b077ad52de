// What a routine asks about its best block sizes and its switches between algorithms. The answers depend
// on the problem, on the number of threads, which the routine puts among the sizes, and on the processor.
#pragma once

#include "base/views.hpp"

namespace lapack {

enum Ask : idx {
  BlockSize = 1,
  MinimumBlock = 2,
  Crossover = 3,    // the order below which the plain algorithm is faster
  FactorFirst = 6,  // the longer dimension from which the SVD begins with QR or LQ
  LeafSize = 9,     // of divide and conquer
  MinimumMultishift = 12,
  DeflationWindow = 13,
  Nibble = 14,
  Shifts = 15,
  Accumulation = 16,
  QueueWindow = 17,  // the two parameters of the task queue of the threaded LU factorization
  QueueTail = 18,
  CodePath = 19,

  // What only hosts ask: of an older multishift QR algorithm, of blocks that are not square, of the QZ
  // algorithm, and whether the arithmetic has NaNs and infinities.
  OldShifts = 4,
  NarrowestBlock = 5,
  QzBlock = 7,
  OldMinimumMultishift = 8,
  HasNans = 10,
  HasInfinities = 11,
};

// What the block size of "DPOTRF" can be asked for instead, in the place of n3.
enum CholeskyAsk : idx { TaskSize = -2, WidestGroup = -3 };

// The name is read as six characters. Only the first option letter counts.
idx ilaenv(idx ask, const char* name, char option, idx n1, idx n2 = -1, idx n3 = -1, idx n4 = -1);
// What of it belongs to the multishift QR algorithm on the rows ilo to ihi.
idx iparmq(idx ask, const char* name, char option, idx n, idx ilo, idx ihi, idx lwork);

// Routines with a table of their own. The last but one size is the thread count; for sygst it is the last.
idx ilaenv_steqr(idx ask, const char* name, char option, idx n, idx threads, idx = -1, idx = -1);
idx ilaenv_trtri(idx ask, const char* name, char option, idx n, idx threads, idx = -1, idx = -1);
idx ilaenv_getri(idx ask, const char* name, char option, idx n, idx threads, idx = -1, idx = -1);
idx ilaenv_sygst(idx ask, const char* name, char uplo, idx n, idx itype, idx threads, idx = -1);

}  // namespace lapack
