// Chooses the kernel set of the processor, once a process.
#include "blas/blas.hpp"
#include "serv/sets.hpp"

// The SSE2 to SSSE3 sets have sums that follow the data's alignment; a reproducibility mode does not.
static bool takes_cnr_def() { return serv::cpu_detect() <= Code::Brak && serv::reproducible(); }

#define ADDRESS(set, member) &blas::set::member,
#define TABLE(Type, member)                                                               \
  template <>                                                                             \
  const blas::Type& kernel_table() {                                                      \
    const blas::Type& own = serv::of_this_processor({ PROCESSOR_SETS(ADDRESS, member) }); \
    return takes_cnr_def() ? blas::cnr_def::member : own;                                 \
  }
TABLE(Level1, level1)
TABLE(Level2, level2)
TABLE(Gemm, gemm)
TABLE(Level3, level3)
