// Finds the LAPACK kernels of the processor, and lends them and those of every set to callers by address.
#include "lapack/iface/border.hpp"
#include "lapack_ps/ps.hpp"

#define ADDRESS(set, table) &lapack::ps::set::table,
#define CHOICE(Type, table, KERNELS)                                          \
  template <>                                                                 \
  const lapack::ps::Type& kernel_table() {                                    \
    const lapack::ps::Type* const sets[]{LAPACK_KERNEL_SETS(ADDRESS, table)}; \
    const auto code = static_cast<std::uint32_t>(serv::cpu_detect());         \
    if (code >= std::size(sets)) serv::unsupported_cpu();                     \
    return *sets[code];                                                       \
  }
LAPACK_TABLES(CHOICE)

#define OF_SET(set, table, name, count) \
  INTERNAL_AS(jorv_lapack_ps_##set##_##name, count, None, lapack::ps::set::table.name)
#define LEND(table, name, count)                                    \
  INTERNAL_AS(jorv_lapack_ps_##name, count, None, lapack::ps::name) \
  LAPACK_KERNEL_SETS(OF_SET, table, name, count)

#define LEND_NORM(name, count, ...) LEND(norms, name, count)
#define LEND_SMALL(name, count, ...) LEND(small, name, count)
NORM_KERNELS(LEND_NORM)
SMALL_KERNELS(LEND_SMALL)
