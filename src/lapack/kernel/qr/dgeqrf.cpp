// What a host sees of the four factorizations: checks, lengths of work areas and reports. The last two follow
// the blocks of the tuning tables, whatever blocks the arithmetic takes.

#include "lapack/kernel/qr/algorithms.hpp"
#include "lapack/kernel/qr/qr.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {
namespace {

Info check(const char* name, Form form, idx m, idx n, DMat a, idx lwork, serv::XerblaHandler handler) {
  return first_wrong(
      name, {size(m, 1), size(n, 2), holds(a, m, 4), enough(lwork, max(1, form.lines(m, n)), 7)}, handler);
}

Info unblocked(const char* name, Form form, idx m, idx n, DMat a, DArray tau, DArray work) {
  if (const Info wrong = check(name, form, m, n, a, -1, serv::xerbla)) return wrong;
  Progress none;
  factor_unblocked(form, form.order(m, n), form.lines(m, n), a, tau, work, none);
  return 0;
}

// The tuning of QR without look-ahead, for m, n > 0. Its blocks shrink with the matrix that is left.
struct PlainTuning {
  idx m, n, k = min(m, n), nb, best;

  PlainTuning(idx m, idx n, idx parts)
      : m(m), n(n), nb(max(1, ilaenv(BlockSize, "DGEQRF", ' ', m, k, parts))) {
    if (parts >= 2 && m / n >= 71 && n <= 200) nb = min(nb + nb / 2, k);
    best = (n + parts) * nb;
  }

  Progress reports(idx lwork) const {
    const idx first = min(nb, max(1, lwork / n));
    return {"DGEQRF", [*this, first](idx j) {
              if (j >= k || k - j <= max(j == 0 ? nb : 0, ilaenv(Crossover, "DGEQRF", ' ', m - j, k - j)))
                return Progress::never;
              return min(k,
                         j + (j == 0 ? first : min(first, ilaenv(BlockSize, "DGEQRF", ' ', m - j, k - j))));
            }};
  }
};

Info plain_qr(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork, idx parts) {
  const PlainTuning tuning(m, n, serv::get_max_threads());
  if (lwork == -1) return with_best(work, tuning.best);
  Progress progress = tuning.reports(lwork);
  if (!factor_blocked(QR, m, n, a, tau, work, lwork, parts, progress) || !progress.tell(tuning.k))
    return stopped;
  return with_best(work, tuning.best);
}

// QL, LQ and RQ.
Info mirrored(const char* name, Form form, idx m, idx n, DMat a, DArray tau, DArray work, idx lwork) {
  const idx k = min(m, n), lines = form.lines(m, n), tuned = ilaenv(BlockSize, name, ' ', m, n);
  if (lwork == -1) return with_best(work, max(1, k == 0 && !form.forward ? lines : lines * tuned));
  if (k == 0) return with_best(work, 1);
  with_best(work, lines * tuned);
  const idx crossover = max(0, ilaenv(Crossover, name, ' ', m, n)), nb = min(tuned, lwork / lines);
  const bool blocks = 1 < tuned && tuned < k && crossover < k;
  const bool reports = blocks && (nb == tuned || nb >= max(2, ilaenv(MinimumBlock, name, ' ', m, n)));
  Progress progress =
      reports ? Progress::every(name, nb, min(k, round_up(k - crossover, nb))) : Progress::when_told(name);
  if (factor_blocked(form, form.order(m, n), lines, a, tau, work, lwork, serv::get_max_threads(), progress) &&
      progress.tell(k))
    return with_best(work, blocks ? lines * tuned : lines);
  with_best(work, lines * tuned);
  return stopped;
}

}  // namespace

Info dgeqrf(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork) {
  const idx k = min(m, n), parts = serv::get_max_threads();
  if (k <= 0) return with_best(work, lwork == -1 ? max(1, n) : 1);
  if (parts <= 1 || m / n >= 70) return plain_qr(m, n, a, tau, work, lwork, parts);

  const auto ask = [&](Ask what, char option = ' ') { return ilaenv(what, "DGEQRF", option, m, n, parts); };
  const idx nb = max(1, ask(BlockSize)),
            best = max(n, k * nb + parts * max(1, ask(BlockSize, 'B')) * nb * nb);
  with_best(work, best);
  if (lwork == -1) return 0;
  // With look-ahead a report tells the whole block of columns that holds a panel, which may pass k. Without,
  // the closing report comes twice.
  const bool look_ahead = nb >= max(2, ask(MinimumBlock)) && nb <= k && ask(Crossover) < k;
  Progress progress = look_ahead
                          ? Progress::every("DGEQRF", nb, min(n, round_up(k, nb)))
                          : PlainTuning(m, n, parts).reports(n > m ? max(lwork, n * min(parts, 16)) : lwork);
  const bool complete = factor_blocked(QR, m, n, a, tau, work, lwork, parts, progress) &&
                        (look_ahead ? progress.done(n) : progress.tell(k)) && progress.tell(k);
  return complete ? with_best(work, best) : Info(stopped);
}

Info xdgeqrf(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork) {
  return min(m, n) <= 0 ? dgeqrf(m, n, a, tau, work, lwork) : plain_qr(m, n, a, tau, work, lwork, 1);
}

Info dgeqlf(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork) {
  return mirrored("DGEQLF", QL, m, n, a, tau, work, lwork);
}
Info dgelqf(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork) {
  return mirrored("DGELQF", LQ, m, n, a, tau, work, lwork);
}
Info dgerqf(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork) {
  const Info wrong = check("DGERQF", RQ, m, n, a, lwork, serv::xerbla);
  if (wrong == -7) mirrored("DGERQF", RQ, m, n, a, tau, work, -1);  // tells what would do
  return wrong ? wrong : mirrored("DGERQF", RQ, m, n, a, tau, work, lwork);
}

Info errchk_dgeqrf(idx m, idx n, DMat a, DArray, DArray, idx lwork) {
  return check("DGEQRF", QR, m, n, a, lwork, cdecl_xerbla);
}
Info errchk_dgeqlf(idx m, idx n, DMat a, DArray, DArray, idx lwork) {
  return check("DGEQLF", QL, m, n, a, lwork, cdecl_xerbla);
}
Info errchk_dgelqf(idx m, idx n, DMat a, DArray, DArray, idx lwork) {
  return check("DGELQF", LQ, m, n, a, lwork, cdecl_xerbla);
}

Info dgeqr2(idx m, idx n, DMat a, DArray tau, DArray work) {
  return unblocked("DGEQR2", QR, m, n, a, tau, work);
}
Info dgeql2(idx m, idx n, DMat a, DArray tau, DArray work) {
  return unblocked("DGEQL2", QL, m, n, a, tau, work);
}
Info dgelq2(idx m, idx n, DMat a, DArray tau, DArray work) {
  return unblocked("DGELQ2", LQ, m, n, a, tau, work);
}
Info dgerq2(idx m, idx n, DMat a, DArray tau, DArray work) {
  return unblocked("DGERQ2", RQ, m, n, a, tau, work);
}

}  // namespace lapack
