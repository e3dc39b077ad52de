// Finds the LAPACK kernels of the processor, and lends them to callers by address.
#include "lapack/iface/border.hpp"
#include "lapack_ps/ps.hpp"

namespace {

template <class Table>
const Table& choose(std::initializer_list<const Table*> sets) {
  const auto code = static_cast<std::uint32_t>(serv::cpu_detect());
  if (code >= sets.size()) serv::unsupported_cpu();
  return *sets.begin()[code];
}

}  // namespace

#define TABLE(Type, member)                                                                        \
  template <>                                                                                      \
  const lapack::ps::Type& kernel_table() {                                                         \
    using namespace lapack::ps;                                                                    \
    return choose<Type>({&def::member, &tolv::member, &brak::member, &brak3::member, &avx::member, \
                         &avx2::member, &avx512_orq::member});                                     \
  }
TABLE(Norms, norms)
TABLE(Small, small)
TABLE(Lu, lu)

#define LEND(name, slots, ...) INTERNAL_AS(jorv_lapack_ps_##name, slots, None, lapack::ps::name)
NORM_KERNELS(LEND)
SMALL_KERNELS(LEND)
