// Whole routines on one card, whose number comes by value before the other arguments. Windows has none of
// them.
#ifndef _WIN32
#include "lapack/iface/border.hpp"
#include "lapack/kernel/bidiagonal/reduction.hpp"
#include "lapack/kernel/hessenberg/hessenberg.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/qr/qr.hpp"
#include "lapack/kernel/schur/schur.hpp"
#include "lapack/kernel/svd/svd.hpp"
#include "lapack/kernel/symmetric_eigen/symmetric_eigen.hpp"
#include "lapack/kernel/symmetric_reduction/symmetric_reduction.hpp"
#include "lapack/kernel/whole_matrix/calls.hpp"

namespace lapack::border {
namespace {

template <class Describe, std::size_t Count>
bool done_on_card(std::int32_t device, Describe describe, void* const (&p)[Count]) {
  static_assert(edge::Of<Describe>::pointers + 1 == Count, "wrong number of arguments");
  const whole::Call call = edge::Of<Describe>::template call<idx>(describe, p);
  const std::optional<Info> info = whole::pays(device, call) ? whole::run(device, call) : std::nullopt;
  if (info) *static_cast<idx*>(p[Count - 1]) = *info;
  return info.has_value();
}

}  // namespace
}  // namespace lapack::border

#define ON_CARD_OR_HOST(prefix, name, count, trait)                                              \
  EXPORT void jorv_lapack_##prefix##_##name##_offload(std::int32_t device, PARAMETERS_##count) { \
    using namespace lapack::border;                                                              \
    void* const p[]{ARGUMENTS_##count};                                                          \
    if (!done_on_card(device, lapack::whole::name, p)) call<trait, idx>(#name, lapack::name, p); \
  }

ON_CARD_OR_HOST(sao, dgetrf, 6, Progress)
ON_CARD_OR_HOST(sao, dgeqrf, 8, Progress)
ON_CARD_OR_HOST(ao, dgeqlf, 8, Progress)
ON_CARD_OR_HOST(ao, dgelqf, 8, Progress)
ON_CARD_OR_HOST(ao, dormqr, 13, None)
ON_CARD_OR_HOST(ao, dormql, 13, None)
ON_CARD_OR_HOST(ao, dorgqr, 9, None)
ON_CARD_OR_HOST(ao, dsytrd, 10, None)
ON_CARD_OR_HOST(ao, dsygst, 8, None)
ON_CARD_OR_HOST(ao, dsyevd, 11, None)
ON_CARD_OR_HOST(ao, dgehrd, 9, None)
ON_CARD_OR_HOST(ao, dorghr, 9, None)
ON_CARD_OR_HOST(ao, dgeev, 14, None)
ON_CARD_OR_HOST(ao, dgebrd, 11, None)
ON_CARD_OR_HOST(ao, dgesvd, 14, None)

// The device, or -1 when the caller must run dpotrf itself.
EXPORT idx jorv_lapack_ao_dpotrf_offload(std::int32_t device, PARAMETERS_5) {
  void* const p[]{ARGUMENTS_5};
  return lapack::border::done_on_card(device, lapack::whole::dpotrf, p) ? device : -1;
}
#endif
