// The by-address names of the splitters of levels 1 and 2. The number of threads comes first, by value.
#include "base/edge.hpp"
#include "blas/thread/splitters.hpp"

namespace {

template <class Result, class... A>
Result split(Result (*splitter)(idx, A...), idx threads, void* const* p) {
  const auto rest = [=](A... arguments) { return splitter(threads, arguments...); };
  return edge::Of<decltype(rest)>::template call<idx>(rest, p);
}

}  // namespace

#define SPLITTER(name, count)                                                                       \
  EXPORT edge::Of<decltype(blas::name)>::Result jorv_blas_##name(idx threads, PARAMETERS_##count) { \
    static_assert(edge::Of<decltype(blas::name)>::pointers == 1 + count);                           \
    void* const p[]{ARGUMENTS_##count};                                                             \
    return split(blas::name, threads, p);                                                           \
  }
SPLITTER(ddot_omp, 5)
SPLITTER(dsdot_omp, 5)
SPLITTER(daxpy_omp, 6)
SPLITTER(dcopy_omp, 5)
SPLITTER(dswap_omp, 5)
SPLITTER(drot_omp, 7)
SPLITTER(dgemv_omp, 11)
SPLITTER(dsymv_omp, 10)
SPLITTER(dsyr_omp, 7)
SPLITTER(dsyr2_omp, 9)
SPLITTER(dtrmv_omp, 8)
