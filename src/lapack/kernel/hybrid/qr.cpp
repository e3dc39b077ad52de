// The hybrid QR factorization. It keeps the triangular factor of every panel, and reports no progress.
#include "lapack/kernel/qr/qr.hpp"

#include "lapack/base/work_area.hpp"
#include "lapack/kernel/hybrid/columns.hpp"
#include "lapack/kernel/qr/algorithms.hpp"
#include "serv/scratch.hpp"

namespace lapack::hybrid {
namespace {

// A leading dimension for a card's work area that is no multiple of 512.
idx pad(idx rows) {
  // Rounding down takes off at most 7 and 32 are added, so the result exceeds rows by at least 25.
  // 100 gives 128, while 480 gives 512 and so becomes 832.
  const idx ld = round_down(rows, 8) + 32;
  return ld % 512 == 0 ? ld + 320 : ld;
}

// The QR steps that both factor_by_columns and Lockstep are given. On the host, factor writes a
// panel's triangular factor into that panel's own square, and update and send read it there, so
// factor must come first.
class QrSteps {
 public:
  // What a card has beside the columns: room for some triangular factors, then a work area.
  struct Extra {
    // If false, the factors of all panels go to the start of the extra room, so a card must have
    // finished with one before the next is sent.
    bool keeps_factors;
    idx work_from, length;
  };

  QrSteps(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork, idx nb, idx parts, double threshold,
          Extra extra)
      : m_(m),
        n_(n),
        nb_(nb),
        tiles_((n - 1) / nb + 1),
        a_(a),
        tau_(tau),
        parts_(parts),
        threshold_(threshold),
        extra_(extra),
        memory_(needed(), work, lwork),
        blocks_(memory_ ? memory_.take(needed()) : nullptr) {}
  explicit operator bool() const { return blocks_; }

  idx extra() const { return extra_.length; }
  double reserved() const { return double(extra_.length + 2 * n_ + pad(nb_) * n_ + 4096); }

  bool factor(Span panel, Worker worker) const {
    const idx top = panel.from + 1, rows = m_ - panel.from;
    factor_panel(rows, panel.n, a_.from(top, top), tau_.from(top), t(panel),
                 worker.alone ? 1 : panel_parts(rows, panel.n, parts_), threshold_);
    return true;
  }

  void update(Span panel, Span columns, Worker worker) const {
    const idx top = panel.from + 1;
    // The scratch squares follow the tiles_ factor squares, one for each thread: with 8 tiles,
    // thread 2 works in square 10. worker.thread must therefore stay below parts_.
    apply_block(Left, Trans, {QR, m_ - panel.from, panel.n, a_.from(top, top)}, t(panel), columns.n,
                a_.from(top, columns.from + 1), block(tiles_ + worker.thread), {.alone = true});
  }

  bool send(Card card, Span panel, CardMat slot, Handle extra) const {
    return send_qr_panel(card, m_, a_, t(panel).p, panel, slot, t_on_card(panel, extra));
  }

  bool start(Card card, Span panel, CardMat slot, idx count, CardMat columns, Handle extra) const {
    const idx top = panel.from + 1, rows = m_ - panel.from;
    worker_arg_block arguments{};
    // The worker gets nb_ as the number of reflectors, not panel.n, so the panel must have full
    // width. The min is needed because pad does not rise steadily: 480 rows under a leading
    // dimension of 512 pad to 832 and 544, and dgeqrf reserves only 544 * nb.
    dlarfb_host_pack(&arguments, 'L', 'T', 'F', 'C', rows, count, nb_, a_.ld, nb_, a_.ld,
                     extra_.keeps_factors ? min(pad(rows), pad(a_.ld)) : n_);
    const double flops = 4.0 * double(rows) * double(panel.n) * double(count);
    return card.start("jorv_lapack_dlarfb_worker", flops, arguments,
                      {slot.from(top, 1).handle, t_on_card(panel, extra), columns.from(top, 1).handle,
                       extra + sizeof(double) * extra_.work_from});
  }

 private:
  // Squares of order nb: one for each panel, then one for each part.
  idx needed() const { return (tiles_ + parts_) * nb_ * nb_; }
  DMat block(idx number) const { return {blocks_ + number * nb_ * nb_, nb_}; }
  DMat t(Span panel) const { return block(panel.from / nb_); }
  Handle t_on_card(Span panel, Handle extra) const {
    // Panel p starts at column p * nb_, so its factor lies p squares in, as on the host. With nb_
    // 128, panel 3 is 384 * 128 doubles, or 393216 bytes, behind extra.
    return extra + (extra_.keeps_factors ? sizeof(double) * panel.from * nb_ : 0);
  }

  // Members are initialized in the order of declaration: nb_, tiles_ and parts_ must stand before
  // memory_, whose size needed() computes from them, and memory_ before blocks_.
  const idx m_, n_, nb_, tiles_;
  const DMat a_;
  const DArray tau_;
  const idx parts_;
  const double threshold_;
  const Extra extra_;
  WorkArea memory_;
  double* const blocks_;
};

}  // namespace

idx dgeqrf(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork, idx& info, const Tuning& tuning) {
  info = 0;
  if (min(m, n) <= 0) return with_best(work, 1);
  const idx parts = serv::get_max_threads(), nb = tuning.nb, best = (nb + parts * nb + 4) * n + 1;
  with_best(work, best);
  if (lwork == -1) return Unsuitable;
  if (nb < 1 || nb >= min(m, n)) return lapack::dgeqrf(m, n, a, tau, work, lwork);
  if (m != n) return NotShared;
  const idx factors = round_up(n, nb) * nb + 2 * n;
  QrSteps qr(n, n, a, tau, work, lwork, nb, parts, 1e-30, {true, factors, factors + pad(a.ld) * nb});
  if (!qr) return lapack::dgeqrf(m, n, a, tau, work, lwork);
  const idx status = factor_by_columns(qr, n, a, tuning, parts);
  with_best(work, best);
  return status;
}

idx dgeqrf_with(int device, idx m, idx n, DMat a, DArray tau, DArray work, idx lwork, idx& info, idx nb) {
  info = 0;
  const idx parts = serv::get_max_threads(), best = nb * n * parts + nb * nb + 1;
  if (lwork == -1) {
    with_best(work, best);
    return Unsuitable;
  }
  if (min(m, n) <= 0) return with_best(work, 1);
  idx status = Unsuitable;
  if (m < n || n <= nb) {
    const Scratch<double> own(lwork < n ? n : 0);
    if (lwork >= n || own)
      status = lapack::dgeqrf(m, n, a, tau, lwork >= n ? work : own.get(), max(lwork, n));
  } else if (QrSteps qr{m, n, a, tau, work, lwork, nb, parts, least_safe_sum, {false, nb * nb, best}}) {
    // Behind the one factor square, the card's extra room has nb * n * parts + 1 doubles left,
    // enough for the leading dimension n that start passes and nb columns.
    status = Lockstep(qr, {device}, m, n, a, nb, parts).factor(0.8, 0.38);
  }
  with_best(work, best);
  return status;
}

}  // namespace lapack::hybrid
