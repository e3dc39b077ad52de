// Aggressive early deflation. The last rows of the active block are brought to Schur form T = V' H V. The one
// entry s that joined this window to the rest becomes a spike, s times the first row of V:
//
//     x x | x x x
//     x x | x x x        Where the end of the spike is negligible, an eigenvalue has converged, often long
//       s | t t t        before an entry of the subdiagonal is small. Any other is moved to the top of the
//       s |   t t        window, so that the next can be tried. Those are the shifts of the next sweep, and
//       s |     t        what remains of the spike is reflected back to Hessenberg form.
#include "blas/blas.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/hessenberg/hessenberg.hpp"
#include "lapack/kernel/qr/qr.hpp"
#include "lapack/kernel/schur/iteration.hpp"
#include "lapack/kernel/schur/schur.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {
namespace schur {
namespace {

void copy_hessenberg(idx n, CMat from, DMat to) {
  for (idx j = 1; j <= n; ++j) blas::xdcopy(min(j + 1, n), from.down(1, j), to.down(1, j));
}

struct Window {
  idx order;
  DMat t, v;
  double spike;
  Block open{};  // the rows whose eigenvalues are known but have not converged

  // About the modulus of a block's eigenvalues; the diagonal is read in row k.
  double size_of(Block block, idx k) const {
    return std::abs(t(k, k)) + (block.pair() ? imaginary_part(t, block.first) : 0);
  }

  Info move(idx from, idx& to) const { return dtrexc('V', order, t, v, from, to, nullptr); }

  void test_spike(double tiny) {
    for (idx top = open.first; top <= open.last;) {
      const Block block = block_up_to(t, open.last);
      const double size = size_of(block, block.last);
      const double end = max(std::abs(spike * v(1, block.last)), std::abs(spike * v(1, block.first)));
      if (end <= max(tiny, ulp * (size == 0 ? std::abs(spike) : size))) {
        open.last -= block.order();
      } else {
        move(open.last, top);
        top += block.order();
      }
    }
  }

  // The largest come first, which suits graded matrices. A bubble sort can live with refused swaps.
  void sort() const {
    bool sorted = false;
    for (idx last = open.last; !sorted;) {
      sorted = true;
      idx i = open.first;
      for (idx k; i < last && (k = block_from(t, i, last).last + 1) <= last;) {
        if (size_of({i, k - 1}, i) >= size_of(block_from(t, k, last), k)) {
          i = k;
        } else {
          sorted = false;
          idx to = k;
          i = move(i, to) == 0 ? to : k;
        }
      }
      last = i - 1;
    }
  }

  // Makes the spike a multiple of the first unit vector and T a Hessenberg matrix again.
  void restore_form(DArray work, idx lwork) const {
    const idx n = open.last;
    const DArray rest = work.from(order + 1);
    double tau;
    blas::xdcopy(n, v.right(1, 1), work);
    dlarfg(n, work(1), work.from(2), tau);
    work(1) = 1;
    dlarf(Left, n, order, work, tau, t, rest);
    dlarf(Right, n, n, work, tau, t, rest);
    dlarf(Right, order, n, work, tau, v, rest);
    dgehrd(order, 1, n, t, work, rest, lwork - order);
    dormhr('R', 'N', order, n, 1, n, t, work, v, rest, lwork - order);
  }
};

}  // namespace

idx best_work_of_deflation(idx window) {
  if (window <= 2) return 1;
  double reduction, product;
  const DMat none{nullptr, window};
  dgehrd(window, 1, window - 1, none, nullptr, &reduction, -1);
  dormhr('R', 'N', window, window, 1, window - 1, none, nullptr, none, &product, -1);
  return window + idx(max(reduction, product));
}

Deflation deflate_early(Level level, const Similarity& s, Block active, idx window, DArray wr, DArray wi,
                        DMat v, Room room, DArray work, idx lwork) {
  const idx order = min(window, active.order()), top = active.last - order + 1;
  if (order < 1) return {0, 0};
  const DMat h = s.h, t = room.wide;
  const double tiny = Similarity::tiny(s.n);
  Window w{order, t, v, top == active.first ? 0 : h(top, top - 1)};
  wr = wr.from(top), wi = wi.from(top);
  if (order == 1) {
    wr(1) = h(top, top), wi(1) = 0;
    if (!(std::abs(w.spike) <= max(tiny, ulp * std::abs(wr(1))))) return {1, 0};
    if (top > active.first) h(top, top - 1) = 0;
    return {0, 1};
  }

  copy_hessenberg(order, h.from(top, top), t);
  xdlaset('A', order, order, 0, 1, v);
  const bool large =
      level == Outer && order > ilaenv(MinimumMultishift, "DLAQR3", 'S', order, 1, order, lwork);
  const idx failed = large ? dlaqr4(true, true, order, 1, order, t, wr, wi, 1, order, v, work, lwork)
                           : dlahqr(true, true, order, 1, order, t, wr, wi, 1, order, v);
  if (order > 2) xdlaset('L', order - 2, order - 2, 0, 0, t.from(3, 1));

  w.open = {failed + 1, order};
  w.test_spike(tiny);
  const idx converged = order - w.open.last;
  if (w.open.last == 0) w.spike = 0;
  if (converged > 0) w.sort();
  for (const Block block : Blocks(t, {failed + 1, order}, Upwards))
    if (const idx k = block.first; block.pair()) eigenvalues_of_pair(t, k, &wr(k), &wi(k));
    else wr(k) = t(k, k), wi(k) = 0;

  if (converged > 0 || w.spike == 0) {
    if (w.open.last > 1 && w.spike != 0) w.restore_form(work, lwork);
    if (top > 1) h(top, top - 1) = w.spike == 0 ? 0 : w.spike * v(1, 1);
    copy_hessenberg(order, t, h.from(top, top));
    transform_far(s, active, {top, active.last}, {top, active.last}, v, false, room);
  }
  return {w.open.order(), converged};
}

namespace {

void deflate_for_caller(Level level, const Similarity& s, Block active, idx nw, idx& ns, idx& nd, DArray sr,
                        DArray si, DMat v, Room room, DArray work, idx lwork) {
  if (lwork != -1) {
    const Deflation found = deflate_early(level, s, active, nw, sr, si, v, room, work, lwork);
    ns = found.shifts, nd = found.converged;
  }
  work(1) = double(best_work_of_deflation(min(nw, active.order())));
}

}  // namespace
}  // namespace schur

void dlaqr3(bool wantt, bool wantz, idx n, idx ktop, idx kbot, idx nw, DMat h, idx iloz, idx ihiz, DMat z,
            idx& ns, idx& nd, DArray sr, DArray si, DMat v, idx nh, DMat t, idx nv, DMat wv, DArray work,
            idx lwork) {
  schur::deflate_for_caller(schur::Outer, {wantt, wantz, n, h, {iloz, ihiz}, z}, {ktop, kbot}, nw, ns, nd, sr,
                            si, v, {nv, wv, nh, t}, work, lwork);
}

void dlaqr2(bool wantt, bool wantz, idx n, idx ktop, idx kbot, idx nw, DMat h, idx iloz, idx ihiz, DMat z,
            idx& ns, idx& nd, DArray sr, DArray si, DMat v, idx nh, DMat t, idx nv, DMat wv, DArray work,
            idx lwork) {
  schur::deflate_for_caller(schur::Inner, {wantt, wantz, n, h, {iloz, ihiz}, z}, {ktop, kbot}, nw, ns, nd, sr,
                            si, v, {nv, wv, nh, t}, work, lwork);
}

}  // namespace lapack
