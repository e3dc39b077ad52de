#include "lapack/kernel/schur/unscaled.hpp"

#include <algorithm>
#include <utility>

#include "blas/blas.hpp"
#include "lapack/kernel/hessenberg/hessenberg.hpp"
#include "lapack/kernel/norms/norms.hpp"
#include "lapack/kernel/rotations/sweeps.hpp"

namespace lapack::schur {
namespace {

struct Extremes {
  double least, most;
};

}  // namespace

Unscaled::Unscaled(bool vectors, Pencil before, Pencil balanced, Balancing balancing)
    : n(balanced.n), balancing(balancing) {
  const auto [job, ilo, ihi, left, right] = balancing;
  if (!is_any(job, "SB") || ihi <= ilo) return;
  const auto extremes = [&](CArray factors) {
    const double first = ihi - ilo + 1 == n ? factors(1) : 1;  // it is 1 outside the rows ilo to ihi
    Extremes e{first, first};
    for (idx i = ilo; i <= ihi; ++i) e.least = min(e.least, factors(i)), e.most = max(e.most, factors(i));
    return e;
  };
  const Extremes r = extremes(right), l = left.p ? extremes(left) : Extremes{1 / r.most, 1 / r.least};
  const double least = l.least * r.least, most = l.most * r.most;
  // An error of the balanced pencil grows by 1 / l, and its vector may shrink by r. Without vectors to
  // magnify errors, only large factors do harm.
  const double grave = Growth::harmless * double(n), harmless = vectors ? 16 : grave;
  const auto exceed = [&](double limit) {
    return balanced_a_norm > limit * least * a_norm || balanced_b_norm > limit * least * b_norm;
  };
  doubtful_ = most > harmless * least, grave_ = most > grave * least;
  if (vectors && before.a.p && doubtful_) {
    const auto norm = [&](CMat x) { return x.p ? dlange('F', n, n, x, nullptr) : 0; };
    a_norm = norm(before.a), b_norm = norm(before.b);
    balanced_a_norm = norm(balanced.a), balanced_b_norm = norm(balanced.b);
    doubtful_ = exceed(harmless), grave_ = exceed(grave);
    if (doubtful_) keep(before);
  }
  if (vectors || !doubtful_) return;

  // Some entries may have been lost to underflow, so that there is no way back.
  if (least < 0x1p-500) doubtful_ = false;
  if (!doubtful_ || !keep(balanced)) return;
  const auto norm = [&](CMat x) { return x.p ? blas::dnrm2(n * n, x.down(1, 1)) : 0; };
  balanced_a_norm = norm(a), balanced_b_norm = norm(b);
  scale_back();
  a_norm = norm(a), b_norm = norm(b);
  doubtful_ = exceed(harmless);
  if (doubtful_) growth_.emplace(ilo, ihi, left, right, balanced_a_norm, balanced_b_norm);
}

bool Unscaled::keep(Pencil pencil) {
  if (!memory_.emplace((pencil.b.p ? 2 : 1) * n * n + n) || !*memory_) return false;
  a = {memory_->get() + n, n};
  xdlacpy('A', n, n, pencil.a, a);
  if (pencil.b.p) xdlacpy('A', n, n, pencil.b, b = a.from(1, n + 1));
  return true;
}

// Leaves the rows and columns where they are. The factors of a single matrix are powers of 2, so it is exact.
void Unscaled::scale_back() const {
  const auto [job, ilo, ihi, left, right] = balancing;
  const DArray by_row = memory_->get();
  std::fill_n(by_row.p, n, 1.0);
  for (idx i = ilo; i <= ihi; ++i) by_row(i) = left.p ? 1 / left(i) : right(i);
  for (const DMat x : {a, b})
    for (idx j = 1; j <= n && x.p; ++j) {
      const double by_column = j < ilo || j > ihi ? 1 : 1 / right(j);
      for (idx i = 1; i <= n; ++i) x(i, j) *= by_row(i) * by_column;
    }
}

void Unscaled::restore(DMat to_a, DMat to_b) const {
  const auto [job, ilo, ihi, left, right] = balancing;
  for (const auto& [from, to] : {std::pair(a, to_a), std::pair(b, to_b)}) {
    if (!to.p) continue;
    xdlacpy('A', n, n, from, to);
    if (!growth_ || !is_any(job, "PB")) continue;  // no interchanges are left to undo
    for (const CArray places : {left.p ? left : right, right}) {
      undo_balancing('P', n, ilo, ihi, places, false, n, to);
      dlatsp('T', n, n, to, to);
    }
  }
}

}  // namespace lapack::schur
