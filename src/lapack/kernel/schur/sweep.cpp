// The small-bulge multishift sweep of Braman, Byers and Mathias. Each pair of shifts makes a bulge of order
// 3, and the bulges follow each other down the diagonal as a tight chain, one column at a time. While the
// chain moves on by its own length it stays within a window of twice that length. Only the window is
// transformed at once; the reflectors are gathered in an orthogonal U, and matrix products bring the rest up
// to date.
//
// The bulge in column k has its reflector on the rows and columns k + 1 to k + 3. Its effect on row k + 4,
// which belongs to the next bulge, is held back until all have moved.
#include <algorithm>

#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/schur/iteration.hpp"
#include "lapack/kernel/schur/schur.hpp"

namespace lapack {
namespace schur {
namespace {

struct Chain {
  const Similarity& s;
  Block active;
  idx bulges;
  CArray sr, si;
  DMat v, u;
  bool gathers;
  Block near{};    // what is transformed at once
  idx before = 0;  // the window begins behind this column, which may lie before the matrix

  idx width() const { return 6 * bulges - 3; }

  Turn from_shifts(idx m, idx k, idx order) const {
    double x[3];
    dlaqr1(order, s.h.from(k + 1, k + 1), sr(2 * m - 1), si(2 * m - 1), sr(2 * m), si(2 * m), x);
    return reflector(k + 1, order, x);
  }

  // Introduces bulge m, or clears its column k. A bulge that has collapsed by underflow is made anew from its
  // shifts, if what that leaves in the column is negligible.
  Turn next_reflector(idx m, idx k) const {
    const DMat h = s.h;
    const idx order = min<idx>(3, active.last - k);
    if (k == active.first - 1) return from_shifts(m, k, order);
    if (order == 3 && h(k + 3, k) == 0 && h(k + 3, k + 1) == 0 && h(k + 3, k + 2) != 0) {
      const Turn fresh = from_shifts(m, k, order);
      const double w = fresh.a * (h(k + 1, k) + fresh.b * h(k + 2, k));
      const double fill = std::abs(h(k + 2, k) - w * fresh.b) + std::abs(w * fresh.c);
      if (!(fill > ulp * (std::abs(h(k, k)) + std::abs(h(k + 1, k + 1)) + std::abs(h(k + 2, k + 2))))) {
        h(k + 1, k) -= w;
        h(k + 2, k) = 0;
        return fresh;
      }
    }
    return reflector(k + 1, order, &h(k + 1, k));
  }

  Turn kept(idx m, idx k) const {
    return turn_at(k + 1, k + 3 <= active.last ? Turn::Reflector3 : Turn::Reflector2, v(1, m), v(2, m),
                   v(3, m));
  }

  // In U a bulge carries down the rows from where it entered the window, and each one ahead has added two.
  void gather(idx m, Turn turn) const {
    turn.at -= before;
    turn_columns(turn, u,
                 {max(3 * m - 2, active.first - before), min(width(), turn.at + 2 + 2 * (bulges - m))});
  }

  // Moves every bulge by one column; the hindmost stands in column `rear`.
  void advance(idx rear) const {
    const DMat h = s.h;
    const auto column = [&](idx m) { return rear + 3 * (m - 1); };
    const idx first = max<idx>(1, (active.first + 1 - rear) / 3 + 1);
    const idx last = min(bulges, (active.last + 1 - rear) / 3);
    for (idx m = first; m <= last; ++m) {
      const Turn turn = next_reflector(m, column(m));
      v(1, m) = turn.a, v(2, m) = turn.b, v(3, m) = turn.c;
    }
    for (idx m = first; m <= last; ++m) turn_rows(kept(m, column(m)), h, {column(m) + 1, near.last});
    for (idx m = first; m <= last; ++m) {
      const Turn turn = kept(m, column(m));
      if (turn.a == 0) continue;
      turn_columns(turn, h, {near.first, turn.last()});
      if (gathers) gather(m, turn);
      else if (s.wantz) turn_columns(turn, s.z, s.z_rows);
    }
    // Vigilant deflation: an entry that has become negligible between two bulges may not stay so.
    for (idx m = first; m <= last + (rear == active.last - 2); ++m) {
      const idx k = min(active.last - 1, column(m));
      if (k >= active.first && negligible(h, k + 1, active, Similarity::tiny(s.n), true)) h(k + 1, k) = 0;
    }
    for (idx m = first, k = column(m); m <= last && k + 4 <= active.last; ++m, k += 3) {
      const double w = v(1, m) * v(3, m) * h(k + 4, k + 3);
      h(k + 4, k + 1) = -w;
      h(k + 4, k + 2) = -w * v(2, m);
      h(k + 4, k + 3) -= w * v(3, m);
    }
  }
};

}  // namespace

void sweep(const Similarity& s, Block active, idx accumulation, idx shifts, DArray sr, DArray si, DMat v,
           DMat u, Room room) {
  if (shifts < 2 || !active.pair()) return;
  // Conjugates come together, and so do the real shifts. One that is left over is real, and is not used.
  for (idx i = 1; i + 2 <= shifts; i += 2)
    if (si(i) != -si(i + 1))
      for (double* p : {&sr(i), &si(i)}) std::rotate(p, p + 1, p + 3);
  if (active.order() > 2) s.h(active.first + 2, active.first) = 0;

  Chain chain{s, active, shifts / 2, sr, si, v, u, accumulation == 1 || accumulation == 2, s.reach(active)};
  const idx way = 3 * chain.bulges - 2;
  for (idx before = active.first - way; before <= active.last - 2; before += way) {
    const Block window{max(active.first, before + 1), min(active.last, before + chain.width())};
    if (chain.gathers) {
      chain.before = before;
      chain.near = {max(active.first, before), window.last};
      xdlaset('A', chain.width(), chain.width(), 0, 1, u);
    }
    for (idx rear = before; rear < before + way && rear <= active.last - 2; ++rear) chain.advance(rear);
    if (chain.gathers)
      transform_far(s, active, window, chain.near, u.from(window.first - before, window.first - before),
                    accumulation == 2, room);
  }
}

}  // namespace schur

void dlaqr5(bool wantt, bool wantz, idx kacc22, idx n, idx ktop, idx kbot, idx nshfts, DArray sr, DArray si,
            DMat h, idx iloz, idx ihiz, DMat z, DMat v, DMat u, idx nv, DMat wv, idx nh, DMat wh) {
  schur::sweep({wantt, wantz, n, h, {iloz, ihiz}, z}, {ktop, kbot}, kacc22, nshfts, sr, si, v, u,
               {nv, wv, nh, wh});
}

void dlaqr1(idx n, CMat h, double sr1, double si1, double sr2, double si2, DArray v) {
  const double scale =
      std::abs(h(1, 1) - sr2) + std::abs(si2) + std::abs(h(2, 1)) + (n == 2 ? 0 : std::abs(h(3, 1)));
  if (scale == 0) return void(std::fill_n(v.p, n == 2 ? 2 : 3, 0.0));
  const double h21 = h(2, 1) / scale, shifted = (h(1, 1) - sr1) * ((h(1, 1) - sr2) / scale);
  v(2) = h21 * (h(1, 1) + h(2, 2) - sr1 - sr2);
  if (n == 2) {
    v(1) = h21 * h(1, 2) + shifted - si1 * (si2 / scale);
    return;
  }
  const double h31 = h(3, 1) / scale;
  v(1) = shifted - si1 * (si2 / scale) + h(1, 2) * h21 + h(1, 3) * h31;
  v(2) += h(2, 3) * h31;
  v(3) = h31 * (h(1, 1) + h(3, 3) - sr1 - sr2) + h21 * h(3, 2);
}

}  // namespace lapack
