/*
 * Applies many sweeps of rotations to a matrix at once, and collects them for that purpose. dlasr3
 * and xdlasr3 share one routine and differ in the number of threads they allow; it works on packed
 * strips, or falls back to dlasr sweep by sweep. Batch gathers sweeps in one array, pads them to a
 * common range and passes them to dlasr3 when it is flushed.
 */
#include "lapack/kernel/rotations/sweeps.hpp"

#include <utility>

#include "blas/blas.hpp"
#include "lapack/kernel/rotations/rotations.hpp"
#include "lapack_ps/sweeps.hpp"
#include "serv/helpers.hpp"

namespace lapack {
namespace {

// Each thread takes its own part of the dimension that the rotations do not mix.
void apply(idx parts, char side, char pivot, char direct, idx m, idx n, idx k, CMat cs, DMat a) {
  const bool left = side == 'L';
  const idx order = left ? m : n, length = left ? n : m;
  if (pivot != 'V' || (direct != 'F' && direct != 'B') || order < 2 || length < 1 || k < 1) return;
  const idx unit = ps::strip_unit(), strips = (length + unit - 1) / unit, room = round_up(order * unit, 16);
  constexpr double rotations_per_part = 1e5;  // some 20 microseconds: its strips come from another cache
  const double rotations = double(length) * double(order) * double(k);
  // No more parts than strips, and at least 1e5 rotations for each: length 100, order 50 and k =
  // 48 make 240000, so at most 2 parts.
  parts = length <= 32 ? 1 : idx(max(1.0, min(double(min(parts, strips)), rotations / rotations_per_part)));

  if (k > 1 && 3 * length >= unit)  // or packing does not pay
    if (const Scratch<double> memory(parts * room); memory) {
      parallel(parts, 4 * rotations, [&](Team team) {
        const Span mine = deal(strips, team);
        // The last strip may be narrower than a unit, so the end is cut to length.
        const idx first = mine.from * unit, count = min(mine.end() * unit, length) - first;
        ps::apply_sweeps(left ? Left : Right, direct == 'B', count, order, k, cs,
                         left ? a.from(1, first + 1) : a.from(first + 1, 1), memory.get() + team.rank * room);
      });
      return;
    }
  // Reached for a single sweep, a narrow matrix or when the memory was refused; it needs no
  // buffer.
  for (idx j = 1; j <= k; ++j)
    dlasr(left ? 'L' : 'R', 'V', direct, m, n, &cs(1, 2 * j - 1), &cs(1, 2 * j), a);
}

// The strips are packed anew for each batch, which a few sweeps do not pay for, least of all on a team.
idx worth_packing(idx sweeps) { return sweeps > 1 ? max(sweeps, 48) : 1; }

}  // namespace

void dlasr3(char side, char pivot, char direct, idx m, idx n, idx k, CMat cs, DMat a, DArray, const idx*,
            const idx*) {
  apply(serv::get_max_threads(), side, pivot, direct, m, n, k, cs, a);
}

void xdlasr3(char side, char pivot, char direct, idx m, idx n, idx k, CMat cs, DMat a, DArray, const idx*,
             const idx*) {
  apply(1, side, pivot, direct, m, n, k, cs, a);
}

void dlasr1(char side, char pivot, char direct, idx m, const idx*, idx p, CMat cs, DMat a) {
  if (side != 'R' || pivot != 'V' || (direct != 'F' && direct != 'B') || m < 1) return;
  const idx even = round_down(p, 2);
  for (idx j = 1; j <= even; ++j)
    for (idx t = 0; t < even; ++t) {
      // For p = 4 and F, sweep 1 turns columns 4 to 8 and sweep 4 columns 1 to 5. The row of cs is
      // the column i, not the step t.
      const idx i = direct == 'F' ? p - j + 1 + t : p + j - 1 - t;
      blas::xdrot(m, a.down(1, i), a.down(1, i + 1), cs(i, 2 * j - 1), cs(i, 2 * j));
    }
}

void dlatsp(char trans, idx m, idx n, DMat a, DMat b) {
  if (trans == 'T') n = m, b = a;
  else if (trans != 'E' && trans != 'C') return;
  constexpr idx tile = 16;
  for (const Span columns : Steps{{1, n}, tile})
    for (const Span rows : Steps{{1, m}, tile})
      for (idx j = columns.from; j < columns.end(); ++j)
        for (idx i = trans == 'T' ? max(rows.from, j + 1) : rows.from; i < rows.end(); ++i)
          if (trans == 'C') b(j, i) = a(i, j);
          else std::swap(a(i, j), b(j, i));
}

// Each member is computed from those before it, so their order of declaration matters. For n = 100
// and 10 sweeps, wanted_ is 48 and the memory 2 * 99 * 48 numbers.
Batch::Batch(idx n, idx sweeps, DArray work, Target target, Target second)
    : targets_{target, second},
      wanted_(target.length > 0 || second.length > 0 ? worth_packing(sweeps) : 1),
      memory_(2 * (n - 1) * wanted_),
      capacity_(memory_ ? wanted_ : 1),
      cs_{memory_ ? memory_.get() : work.p, n - 1} {}

void Batch::pad(idx sweep, idx from, idx to) const {
  // Cosine 1 and sine 0 leave the matrix unchanged. An empty range writes nothing, so callers need
  // not compare bounds.
  for (idx i = from; i < to; ++i) cs_(i, 2 * sweep - 1) = 1, cs_(i, 2 * sweep) = 0;
}

DMat Batch::record(idx first, idx last, char direct) {
  if (last == first + 1) direct = direct_;  // one rotation has none
  // One call of dlasr3 takes one direction, so a change applies the older sweeps first, which also
  // keeps their order.
  if (count_ == capacity_ || direct != direct_) flush();
  if (count_ == 0) first_ = first, last_ = last, direct_ = direct;
  // If the batch spans 3 to 6 and a sweep on 2 to 5 arrives, the earlier sweeps get an idle
  // rotation 2 and the new one an idle rotation 5.
  if (first < first_ || last > last_)
    for (idx j = 1; j <= count_; ++j) pad(j, first, first_), pad(j, last_, last);
  first_ = min(first_, first), last_ = max(last_, last);
  ++count_;
  pad(count_, first_, first), pad(count_, last, last_);
  return cs_.from(first, 2 * count_ - 1);
}

void Batch::flush() {
  const idx order = last_ - first_ + 1;
  for (const auto& [side, length, a] : targets_) {
    if (count_ == 0 || length == 0) continue;
    if (side == Left)
      dlasr3('L', 'V', direct_, order, length, count_, cs_.from(first_, 1), a.from(first_, 1));
    else dlasr3('R', 'V', direct_, length, order, count_, cs_.from(first_, 1), a.from(1, first_));
  }
  // The range and direction keep their old values; the next record sets the range afresh because
  // the count is 0.
  count_ = 0;
}

}  // namespace lapack
