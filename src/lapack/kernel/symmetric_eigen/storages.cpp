#include "lapack/kernel/symmetric_eigen/storages.hpp"
#include "lapack/kernel/auxiliary/in_place.hpp"
#include "lapack/kernel/band_reduction/band_reduction.hpp"
#include "lapack/kernel/norms/norms.hpp"
#include "lapack/kernel/qr/qr.hpp"
#include "lapack/kernel/symmetric_reduction/symmetric_reduction.hpp"

namespace lapack {
namespace {

double with_unit_vector(double value, DMat z) {
  if (z.p) z(1, 1) = 1;
  return value;
}

}  // namespace

double InFull::norm() const { return dlansy('M', uplo, n, a, {}); }
void InFull::scale(const IntoRange& range) const { range.apply(n, n, a, uplo); }
void InFull::reduce(DArray d, DArray e, Work& work) {
  tau = work.take(n);
  if (kd > 0) two_stages(vectors ? 'V' : 'N', uplo, n, kd, a, d, e, tau, a, work.p, work.length);
  else dsytrd(uplo, n, a, d, e, tau, work.p, work.length);
}
void InFull::form_q(DMat z, Work work) const {
  if (!keeps_q_in(z)) dlacpy(kd > 0 ? 'A' : uplo, n, n, a, z);
  if (kd == 0) dorgtr(uplo, n, z, tau, work.p, work.length);
}
void InFull::apply_q(idx m, DMat z, Work work) const {
  if (kd > 0) multiply_in_place(Left, n, m, a, z, work);
  else dormtr('L', uplo, 'N', n, m, a, tau, z, work.p, work.length);
}
double InFull::only_pair(DMat z) const { return with_unit_vector(a(1, 1), z); }

double InPacked::norm() const { return dlansp('M', uplo, n, ap, {}); }
void InPacked::scale(const IntoRange& range) const { range.apply(n * (n + 1) / 2, ap); }
void InPacked::reduce(DArray d, DArray e, Work& work) { dsptrd(uplo, n, ap, d, e, tau = work.take(n)); }
void InPacked::form_q(DMat z, Work work) const { dopgtr(uplo, n, ap, tau, z, work.p); }
void InPacked::apply_q(idx m, DMat z, Work work) const { dopmtr('L', uplo, 'N', n, m, ap, tau, z, work.p); }
double InPacked::only_pair(DMat z) const { return with_unit_vector(ap(1), z); }

double InBand::norm() const { return dlansb('M', uplo, n, kd, ab, {}); }
void InBand::scale(const IntoRange& range) const {
  const idx inside = min(kd, n - 1);  // dlascl refuses a wider band
  const DMat band = ab.from(uplo == 'U' ? 1 + kd - inside : 1, 1);
  if (range) dlascl(uplo == 'U' ? 'Q' : 'B', inside, inside, range.norm, range.scaled, n, n, band);
}
void InBand::reduce(DArray d, DArray e, Work& work) {
  dsbtrd(!vectors ? 'N' : q_is_given ? 'U' : 'V', uplo, n, kd, ab, d, e, q, work.p);
}
void InBand::form_q(DMat z, Work) const {
  if (!keeps_q_in(z)) dlacpy('A', n, n, q, z);
}
void InBand::apply_q(idx m, DMat z, Work work) const { multiply_in_place(Left, n, m, q, z, work); }
double InBand::only_pair(DMat z) const {
  if (z.p) z(1, 1) = q(1, 1) = q_is_given ? q(1, 1) : 1;
  return ab(uplo == 'U' ? kd + 1 : 1, 1);
}

double InDiagonals::norm() const { return dlanst('M', n, d, e); }
double InDiagonals::only_pair(DMat z) const { return with_unit_vector(d(1), z); }

}  // namespace lapack
