// Where the three large factorizations choose between the cards and the host alone. A build without offload
// has only this file of the folder.
#include <optional>

#include "blas/thread/offload.hpp"
#include "lapack/kernel/cholesky/cholesky.hpp"
#include "lapack/kernel/hybrid/hybrid.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/qr/qr.hpp"
#include "offload/frame.hpp"

namespace lapack {
namespace {

// INFO, unless the host has to do the work. factor(info, tuning) returns the status.
template <class Factor>
std::optional<Info> with_cards(bool large, const char* routine, idx n, Factor factor) {
  if constexpr (blas::can_offload) {
    if (!large) return {};
    const offload::Frame frame(routine);
    if (!frame) return {};
    idx info;
    const idx status = factor(info, hybrid::tuning_for(routine, n));
    if (status >= 0) return info;
    if (status == stopped) return stopped;
  }
  return {};
}

}  // namespace

Info ao_dpotrf(char uplo, idx n, DMat a) {
  const auto info = with_cards(n >= 6144, "DPOTRF", n, [&](idx& info, const auto& tuning) {
    return hybrid::dpotrf(uplo, n, a, info, tuning);
  });
  return info ? *info : dpotrf(uplo, n, a);
}

Info ao_dgetrf(idx m, idx n, DMat a, Array<idx> ipiv) {
  const auto info = with_cards(m == n && n >= 8192, "DGETRF", n, [&](idx& info, const auto& tuning) {
    return hybrid::dgetrf(m, n, a, ipiv, info, tuning);
  });
  return info ? *info : dgetrf(m, n, a, ipiv);
}

Info ao_dgeqrf(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork) {
  const auto info = with_cards(m == n && n >= 8192, "DGEQRF", n, [&](idx& info, const auto& tuning) {
    return hybrid::dgeqrf(m, n, a, tau, work, lwork, info, tuning);
  });
  return info ? *info : dgeqrf(m, n, a, tau, work, lwork);
}

}  // namespace lapack
