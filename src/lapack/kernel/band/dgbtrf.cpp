// The LU factorization of band matrices. A panel is copied out of the band and factored as a full matrix. It
// updates the columns that its interchanges and those before it have reached, in their place; only the last
// few, whose first rows lie outside the band, need a copy too:
//
//     panel    near    far
//   [ x x | x x x x x | 0 ]
//   [ x x | x x x x x | x ]
//   [ x x | x x x x x | x ]
//   [ 0 x | x x x x x | x ]
#include "lapack/kernel/band/band.hpp"
#include "lapack/kernel/band/factors.hpp"
#include "lapack/kernel/lu/factorization.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/tuning/tuning.hpp"
#include "serv/helpers.hpp"
#include "serv/scratch.hpp"

namespace lapack {
namespace {

class BandLu {
 public:
  BandLu(idx m, idx n, idx kl, idx ku, DMat ab, Array<idx> ipiv)
      : m_(m),
        n_(n),
        kl_(kl),
        ku_(ku),
        band_(general_band(m, n, kl, kl + ku, ab)),
        a_(band_.a),
        ipiv_(ipiv) {}

  Info by_columns() {
    for (idx j = 1; j <= min(m_, n_); ++j) {
      clear_fill_in(j);
      const idx below = min(kl_, m_ - j), pivot = ipiv_(j) = j - 1 + blas::idamax(below + 1, a_.down(j, j));
      if (a_(pivot, j) == 0) {
        if (zero_ == 0) zero_ = j;
        continue;
      }
      reach(pivot);
      if (pivot != j) blas::xdswap(reached_ - j + 1, a_.right(j, j), a_.right(pivot, j));
      if (below == 0) continue;
      divide_by_pivot(below, a_(j, j), a_.down(j + 1, j));
      if (reached_ > j)
        blas::xdger(below, reached_ - j, -1, a_.down(j + 1, j), a_.right(j, j + 1), a_.from(j + 1, j + 1));
    }
    return zero_;
  }

  // nb <= kl. The calling thread factors the panels, and the team shares the columns behind each.
  Info by_panels(idx nb, idx parts, Progress progress) {
    const idx height = min(kl_ + nb, m_);
    const Scratch<double> memory(2 * height * nb);
    if (!memory) return by_columns();
    for (const Span columns : Steps{{0, min(m_, n_)}, nb}) {
      const BandBlock panel{
          columns.from, min(kl_ + columns.n, m_ - columns.from), columns, {memory.get(), height}};
      factor(panel);
      const bool going = progress.done(columns.end());
      const idx behind = reached_ - columns.end();
      if (going)
        parallel(parts, double(panel.rows) * double(columns.n) * double(behind), [&](Team team) {
          const Span own = deal(behind, team, 4);
          update(panel, {columns.end() + own.from, own.n}, panel.copy.from(1, nb + 1));
        });
      panel.undo_interchanges(ipiv_);
      panel.put_back(band_);
      if (!going) return zero_ == 0 ? stopped : zero_;
    }
    return zero_;
  }

 private:
  // In the columns that the steps up to j can reach.
  void clear_fill_in(idx j) {
    for (; cleared_ < min(j + kl_ + ku_, n_); ++cleared_) {
      const idx column = cleared_ + 1, first = max(column - kl_ - ku_, 1), last = min(column - ku_ - 1, m_);
      if (first <= last) std::fill_n(&a_(first, column), last - first + 1, 0.0);
    }
  }
  void reach(idx pivot) { reached_ = max(reached_, min(pivot + ku_, n_)); }

  void factor(const BandBlock& panel) {
    const auto [top, k] = panel.columns;
    clear_fill_in(top + k);
    panel.fetch(band_);
    LuFactorization lu{panel.rows, k, panel.copy, ipiv_.from(top + 1)};
    lu.factor({0, k}, {.alone = true});
    if (zero_ == 0 && lu.zero > 0) zero_ = top + lu.zero;
    for (idx j = top + 1; j <= top + k; ++j) {
      ipiv_(j) += top;
      reach(ipiv_(j));
    }
  }

  // `room` is for all far columns.
  void update(const BandBlock& panel, Span columns, DMat room) const {
    const auto [top, k] = panel.columns;
    const auto eliminate = [&, top = top, k = k](idx width, DMat b) {
      if (width <= 0) return;
      xdlaswp(width, b.from(1 - top, 1), top + 1, top + k, ipiv_);
      eliminate_beside(panel.rows, width, k, panel.copy, b);
    };
    const idx last_near = top + 1 + kl_ + ku_, split = std::clamp(last_near, columns.from, columns.end());
    eliminate(split - columns.from, a_.from(top + 1, columns.from + 1));
    if (split == columns.end()) return;
    const BandBlock far{top, panel.rows, {split, columns.end() - split}, room.from(1, split - last_near + 1)};
    far.fetch(band_);
    eliminate(far.columns.n, far.copy);
    far.put_back(band_);
  }

  const idx m_, n_, kl_, ku_;
  const Banded<double> band_;
  const DMat a_;
  const Array<idx> ipiv_;
  idx reached_ = 0;  // the last column in which U has entries so far
  idx cleared_ = 0, zero_ = 0;
};

Info factor(idx parts, idx m, idx n, idx kl, idx ku, DMat ab, Array<idx> ipiv) {
  if (m <= 0 || n <= 0) return 0;
  BandLu lu(m, n, kl, ku, ab, ipiv);
  const double below = double(min(kl, m)), beside = double(min(kl + ku, n));
  const idx team = below * beside >= 8e4 ? min(parts, idx(beside) / 64) : 1;
  if (const idx nb = min(ilaenv(BlockSize, "DGBTRF", ' ', m, n, kl, ku), 64); nb > 1 && nb <= kl)
    return lu.by_panels(nb, team, Progress::every(parts > 1 ? "DGBTRF" : "XDGBTRF", nb, min(m, n)));
  // The tuning asks for no reports here, but panels are faster all the same.
  return below >= 16 && beside >= 16 ? lu.by_panels(kl < 96 ? 16 : 32, team, {}) : lu.by_columns();
}

Info wrong(std::string_view name, idx m, idx n, idx kl, idx ku, CMat ab) {
  return first_wrong(name,
                     {size(m, 1), size(n, 2), size(kl, 3), size(ku, 4), holds_band(ab, {kl, kl, ku}, 6)});
}

}  // namespace

Info dgbtrf(idx m, idx n, idx kl, idx ku, DMat ab, Array<idx> ipiv) {
  if (Info bad = wrong("DGBTRF", m, n, kl, ku, ab)) return bad;
  return factor(serv::get_max_threads(), m, n, kl, ku, ab, ipiv);
}

Info xdgbtrf(idx m, idx n, idx kl, idx ku, DMat ab, Array<idx> ipiv) {
  return factor(1, m, n, kl, ku, ab, ipiv);
}

Info dgbtf2(idx m, idx n, idx kl, idx ku, DMat ab, Array<idx> ipiv) {
  if (Info bad = wrong("DGBTF2", m, n, kl, ku, ab)) return bad;
  return BandLu(m, n, kl, ku, ab, ipiv).by_columns();
}

}  // namespace lapack
