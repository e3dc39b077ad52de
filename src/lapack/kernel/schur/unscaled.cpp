#include "lapack/kernel/schur/unscaled.hpp"

#include "blas/blas.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/hessenberg/hessenberg.hpp"
#include "lapack/kernel/norms/norms.hpp"

namespace lapack::schur {
namespace {

struct Extremes {
  double least, most;
};

// Of the factors, which are 1 outside the active block.
Extremes extremes(idx n, idx ilo, idx ihi, CArray factors) {
  const double first = ihi - ilo + 1 == n ? factors(1) : 1;
  Extremes e{first, first};
  for (idx i = ilo; i <= ihi; ++i) e.least = min(e.least, factors(i)), e.most = max(e.most, factors(i));
  return e;
}

double norm(idx n, CMat x) { return x.p ? dlange('F', n, n, x, nullptr) : 0; }

}  // namespace

// `growth` bounds by how much errors grow when scaling is taken back.
Unscaled::Harm Unscaled::harm_of(double growth, bool vectors) const {
  if (growth > most_error * double(n)) return Harm::ToValues;
  return vectors && growth > 16 ? Harm::ToVectors : Harm::None;
}

Unscaled::Unscaled(bool vectors, Pencil before, Pencil balanced, Balancing balancing)
    : n(balanced.n), balancing(balancing) {
  const auto [job, ilo, ihi, left, right] = balancing;
  if (!is_any(job, "SB") || ihi <= ilo) return;
  const Extremes r = extremes(n, ilo, ihi, right),
                 l = left.p ? extremes(n, ilo, ihi, left) : Extremes{1 / r.most, 1 / r.least};
  const double least = l.least * r.least;
  const bool pencil = balanced.b.p, way_back = !vectors && !pencil;
  if (way_back && least < 0x1p-500) return;  // some entries may have been lost to underflow
  harm_ = harm_of(l.most * r.most / least, vectors);
  const Pencil source = way_back ? balanced : before;
  if (harm_ == Harm::None || !source.a.p) return;

  if (!memory_.emplace((pencil ? 2 : 1) * n * n) || !*memory_) return;
  a = {memory_->get(), n};
  xdlacpy('A', n, n, source.a, a);
  if (pencil) b = a.from(1, n + 1), xdlacpy('A', n, n, source.b, b);
  if (way_back) scale_back();
  a_norm = norm(n, a), b_norm = norm(n, b);
  if (!(a_norm > 0) || (pencil && !(b_norm > 0))) {
    harm_ = Harm::None;  // there is nothing to spoil beside a zero matrix or a NaN
    return;
  }
  // An error of the balanced pencil grows by 1 / l, and its vector may shrink by r. Without vectors the
  // errors outside the active block do no harm: the other eigenvalues stand on the diagonal.
  const double size = way_back ? norm(ihi - ilo + 1, balanced.a.from(ilo, ilo)) : norm(n, balanced.a);
  double growth = size / (least * a_norm);
  if (pencil) growth = max(growth, norm(n, balanced.b) / (least * b_norm));
  harm_ = harm_of(growth, vectors);
}

// Of a single matrix.
void Unscaled::scale_back() const {
  const auto [job, ilo, ihi, left, right] = balancing;
  undo_balancing(job, n, ilo, ihi, right, false, n, a);
  for (idx j = ilo; j <= ihi; ++j) blas::dscal(n, 1 / right(j), a.down(1, j));
  if (!is(job, 'B')) return;
  const auto interchange = [&](idx j) { blas::xdswap(n, a.down(1, j), a.down(1, idx(right(j)))); };
  for (idx j = ilo - 1; j >= 1; --j) interchange(j);
  for (idx j = ihi + 1; j <= n; ++j) interchange(j);
}

void Unscaled::restore(DMat to_a, DMat to_b) const {
  xdlacpy('A', n, n, a, to_a);
  if (to_b.p) xdlacpy('A', n, n, b, to_b);
}

}  // namespace lapack::schur
