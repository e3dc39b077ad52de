// The matrix products of the multishift QR iteration, which are most of its work.
#include "lapack/base/worker.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/schur/iteration.hpp"
#include "serv/helpers.hpp"
#include "serv/scratch.hpp"

namespace lapack::schur {
namespace {

// U in a few strips of columns, each with the rows in which it is not zero.
class Strips {
 public:
  Strips(idx order, CMat u, bool banded) : order_(order), u_(u) {
    const idx width = banded && order >= 72 ? round_up((order + Most - 1) / Most, 12) : order;
    for (idx j = 1; j <= order; j += width) {
      Strip& strip = strips_[count_++] = {{1, order}, {j, min(order, j + width - 1)}};
      while (strip.rows.pair() && is_zero(strip.rows.first, strip.columns)) ++strip.rows.first;
      while (strip.rows.pair() && is_zero(strip.rows.last, strip.columns)) --strip.rows.last;
    }
  }

  // A := A U for some of its rows, and A := U' A for some of its columns.
  void from_right(Span rows, DMat a, Room room) const {
    for (const auto [from, m] : Steps{rows, room.rows}) {
      for (const auto& [k, j] : std::span(strips_, count_))
        blas::xdgemm(NoTrans, NoTrans, m, j.order(), k.order(), 1, a.from(from + 1, k.first),
                     u_.from(k.first, j.first), 0, room.tall.from(1, j.first));
      xdlacpy('A', m, order_, room.tall, a.from(from + 1, 1));
    }
  }
  void from_left(Span columns, DMat a, Room room) const {
    for (const auto [from, n] : Steps{columns, room.columns}) {
      for (const auto& [k, j] : std::span(strips_, count_))
        blas::xdgemm(Trans, NoTrans, j.order(), n, k.order(), 1, u_.from(k.first, j.first),
                     a.from(k.first, from + 1), 0, room.wide.from(j.first, 1));
      xdlacpy('A', order_, n, room.wide, a.from(1, from + 1));
    }
  }

 private:
  static constexpr idx Most = 4;
  struct Strip {
    Block rows, columns;
  };

  bool is_zero(idx i, Block columns) const {
    for (idx j = columns.first; j <= columns.last; ++j)
      if (u_(i, j) != 0) return false;
    return true;
  }

  idx order_;
  CMat u_;
  Strip strips_[Most];
  std::size_t count_ = 0;
};

}  // namespace

void transform_far(const Similarity& s, Block active, Block window, Block near, CMat u, bool banded,
                   Room room) {
  const idx order = window.order();
  const Block reach = s.reach(active);
  const idx above = near.first - reach.first, behind = reach.last - near.last;
  const idx z_rows = s.wantz ? max<idx>(0, s.z_rows.order()) : 0, lines = above + behind + z_rows;
  if (lines == 0) return;
  const Strips strips(order, u, banded);
  const auto multiply = [&](Team team, Room own) {
    if (behind > 0) strips.from_left(deal(behind, team, 4), s.h.from(window.first, near.last + 1), own);
    if (above > 0) strips.from_right(deal(above, team, 4), s.h.from(reach.first, window.first), own);
    if (z_rows > 0) strips.from_right(deal(z_rows, team, 4), s.z.from(s.z_rows.first, window.first), own);
  };

  // So many lines of an operand and of its product stay in the second cache together.
  const idx strip = min<idx>(192, round_up(lines, 8)), each = strip * round_up(order, 8);
  const double work = double(lines) * double(order) * double(order);
  const idx parts = parts_for(work);
  const Scratch<double> memory(parts * each);
  if (!memory) return multiply({0, 1}, room);
  parallel(parts, work, [&](Team team) {
    double* const own = memory.get() + team.rank * each;
    multiply(team, {strip, {own, strip}, strip, {own, round_up(order, 8)}});
  });
}

}  // namespace lapack::schur
