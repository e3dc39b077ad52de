// Sends the matrix copies to the kernel set of this processor.
#include "trans/kernels.hpp"

// Builds, for four precisions, the lookup of a kernel table and the public functions that go
// through it. Each kernel_table hands the addresses of the sets' tables to of_this_processor and
// takes its precision's member out of the set that comes back. The functions pass their arguments
// on unchanged to Dispatch, which is keyed by the member of Routines to call. ADDRESS makes one
// list element with its comma, so the list has the order of PROCESSOR_SETS.
#define ADDRESS(set, ...) &trans::set::routines,
// p must name the member of Precisions whose element type is T. kernel_table stands outside trans
// and so spells out trans::Routines, while the parameters and bodies of the functions are looked
// up inside trans.
#define ROUTINES(p, T)                                                                                     \
  template <>                                                                                              \
  const trans::Routines<T>& kernel_table() {                                                               \
    return serv::of_this_processor({ PROCESSOR_SETS(ADDRESS) }).p;                                         \
  }                                                                                                        \
  void trans::omatcopy(char ordering, char op, idx rows, idx cols, T alpha, const T* a, idx lda, T* b,     \
                       idx ldb) {                                                                          \
    Dispatch<&Routines<T>::omatcopy>::call(ordering, op, rows, cols, alpha, a, lda, b, ldb);               \
  }                                                                                                        \
  void trans::omatcopy2_seq(char ordering, char op, idx rows, idx cols, T alpha, const T* a, idx lda,      \
                            idx stridea, T* b, idx ldb, idx strideb) {                                     \
    Dispatch<&Routines<T>::omatcopy2_seq>::call(ordering, op, rows, cols, alpha, a, lda, stridea, b, ldb,  \
                                                strideb);                                                  \
  }                                                                                                        \
  void trans::omatadd(char ordering, char opa, char opb, idx rows, idx cols, T alpha, const T* a, idx lda, \
                      T beta, const T* b, idx ldb, T* c, idx ldc) {                                        \
    Dispatch<&Routines<T>::omatadd>::call(ordering, opa, opb, rows, cols, alpha, a, lda, beta, b, ldb, c,  \
                                          ldc);                                                            \
  }                                                                                                        \
  void trans::imatcopy(char ordering, char op, idx rows, idx cols, T alpha, T* ab, idx lda, idx ldb) {     \
    Dispatch<&Routines<T>::imatcopy>::call(ordering, op, rows, cols, alpha, ab, lda, ldb);                 \
  }

using trans::Complex;
// The list spells Complex without its namespace and expands at global scope here, so the using
// line has to come first.
TRANS_PRECISIONS(ROUTINES)
