// Chooses the kernel set of the processor, once a process.
#include <initializer_list>

#include "blas/blas.hpp"
#include "serv/services.hpp"

namespace {

template <class Table>
const Table& choose(std::initializer_list<const Table*> sets) {
  const std::uint32_t code = static_cast<std::uint32_t>(serv::cpu_detect());
  if (code > 6) serv::unsupported_cpu();
  // The SSE2 to SSSE3 sets have sums that follow the data's alignment; a reproducibility mode does not.
  const bool reproducible = code <= 2 && serv::reproducible();
  return *sets.begin()[reproducible ? 7 : code];
}

}  // namespace

#define TABLE(Type, member)                                                                              \
  template <>                                                                                            \
  const blas::Type& kernel_table() {                                                                     \
    using namespace blas;                                                                                \
    return choose<blas::Type>({&def::member, &tolv::member, &brak::member, &brak3::member, &avx::member, \
                               &avx2::member, &avx512_orq::member, &cnr_def::member});                   \
  }
TABLE(Level1, level1)
TABLE(Level2, level2)
TABLE(Gemm, gemm)
TABLE(Level3, level3)
