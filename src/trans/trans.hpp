// Matrix copy, addition and transposition, for T = float, double, Complex<float> and Complex<double>.
//
// `ordering` is 'C' where the columns of a matrix lie side by side in memory and 'R' where the rows do: these
// are its lines, ld elements apart. An operation is 'N' (as stored), 'T' (transposed), 'R' (conjugated) or
// 'C' (both). Letters may have either case. Nothing is reported: with an empty matrix or an unknown letter a
// call does nothing. A factor of 0 still reads its operand, and the gaps between lines are never touched.
#pragma once

#include "base/export.hpp"
#include "base/views.hpp"

namespace trans {

// Stored and passed as C's _Complex types are.
template <class Real>
struct Complex {
  Real re, im;
};

// Each precision with the letter that its exported names have.
#define TRANS_PRECISIONS(P) P(s, float) P(d, double) P(c, Complex<float>) P(z, Complex<double>)

#define TRANS_ROUTINES(p, T)                                                                                \
  /* B := alpha op(A) for A of rows x cols, apart from B; on a team beyond 32 KiB. A transposition with */  \
  /* alpha = 1 moves the bits, everything else multiplies. */                                               \
  void omatcopy(char ordering, char op, idx rows, idx cols, T alpha, const T* a, idx lda, T* b, idx ldb)    \
      API("jorv_trans_jorv_" #p "omatcopy");                                                                \
  /* The same with any stride between the elements of a line: on this thread, and on a team. */             \
  void omatcopy2_seq(char ordering, char op, idx rows, idx cols, T alpha, const T* a, idx lda, idx stridea, \
                     T* b, idx ldb, idx strideb) API("jorv_trans_jorv_" #p "omatcopy2_seq");                \
  void omatcopy2_par(char ordering, char op, idx rows, idx cols, T alpha, const T* a, idx lda, idx stridea, \
                     T* b, idx ldb, idx strideb) API("jorv_trans_jorv_" #p "omatcopy2_par");                \
  /* C := alpha opa(A) + beta opb(B) for C of rows x cols. An operand that is not transposed may be C */    \
  /* itself. An unknown ordering means 'R'. */                                                              \
  void omatadd(char ordering, char opa, char opb, idx rows, idx cols, T alpha, const T* a, idx lda, T beta, \
               const T* b, idx ldb, T* c, idx ldc) API("jorv_trans_jorv_" #p "omatadd");                    \
  /* AB := alpha op(AB) without work memory; it comes as rows x cols with lda and leaves with ldb. */       \
  void imatcopy(char ordering, char op, idx rows, idx cols, T alpha, T* ab, idx lda, idx ldb)               \
      API("jorv_trans_jorv_" #p "imatcopy");
TRANS_PRECISIONS(TRANS_ROUTINES)
#undef TRANS_ROUTINES

}  // namespace trans
