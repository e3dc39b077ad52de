// Level 2 on a team.
#include "base/scratch.hpp"
#include "blas/blas.hpp"
#include "blas/thread/pieces.hpp"

namespace blas {
namespace {

// --- whether a call is worth a team ---

bool tuned_processor() { return serv::cpu_detect() >= 2 && serv::arvon_cpu(); }

// The reproducible kernels of the SSE2 to SSSE3 sets stay on one thread.
bool sums_may_split() {
  const int mode = serv::cbwr_get(1);
  const int branch = mode == 2 ? serv::cbwr_get_auto_branch() : mode;
  return branch < 3 || branch > 7;
}

// Threads for a product of `across` independent results of `along` terms each. `unit` and `few` are what one
// thread's share is rounded to and the least work that pays for a share below 64.
idx gemv_threads(idx across, idx along, idx unit, idx few) {
  if (!tuned_processor()) return 1;
  const idx threads = serv::domain_get_max_threads(serv::BlasDomain);
  if (threads <= 1 || (along >= 10000 && across <= 100)) return threads;
  const idx each = across / threads;
  if (threads <= 12) {
    const idx whole = each / unit * unit;
    return whole * along >= (whole < 64 ? few : 2 * few) ? threads : 1;
  }
  if (each * along >= 4096) return threads;
  if (each == 0 || !serv::get_dynamic()) return 1;
  return min(threads, max<idx>(1, across * along / 3072));
}

// --- one thread's part ---

// Rows of y whose first ones fill up its cache line: no two threads write to one line.
Span lines(idx m, DVec y, Team team) {
  const idx lead = y.inc == 1 ? min<idx>(m, -(reinterpret_cast<std::intptr_t>(y.p) / 8) & 7) : 0;
  Span s = share(m - lead, team, 8);
  s.from += lead;
  return team.rank == 0 ? Span{0, s.n + lead} : s;
}

// A triangle has long rows at one end, so two halves of the team take parts of different length.
Span triangle_share(idx n, Team team, bool long_first) {
  const idx half = team.size / 2, first = n <= 1024 ? n / 2 : long_first ? n / 3 : 2 * n / 3;
  const idx each = first / half / 8 * 8;
  if (team.rank < half) return {team.rank * each, each};
  Span s = share(n - half * each, {team.rank - half, team.size - half}, 8);
  s.from += half * each;
  return s;
}

// Few long results: every thread makes a partial vector of `across` results from its part of the terms.
void gemv_partial(idx threads, Op trans, idx m, idx n, double alpha, CMat a, CVec x, double beta, DVec y) {
  const idx across = trans == NoTrans ? m : n, along = trans == NoTrans ? n : m;
  const Scratch<double> sums(across * threads, 64);
  if (!sums) return xdgemv(trans, m, n, alpha, a, x, beta, y);
  idx size = 1;
  parallel(threads, [&](Team team) {
    if (team.rank == 0) size = team.size;
    if (team.size == 1) return xdgemv(trans, m, n, alpha, a, x, beta, y);
    const Span s = share(along, team);
    const DVec own{sums.get() + team.rank * across};
    for (idx i = 1; i <= across; ++i) own(i) = 0;
    if (trans == NoTrans) xdgemv(trans, m, s.n, alpha, a.from(1, s.from + 1), piece(x, n, s), 1, own);
    else xdgemv(trans, s.n, n, alpha, a.from(s.from + 1, 1), piece(x, m, s), 1, own);
  });
  if (size == 1) return;
  y = y.first(across);
  for (idx i = 1; i <= across; ++i) {
    const double start = beta == 0 ? 0 : beta == 1 ? y(i) : beta * y(i);
    y(i) = combine(sums.get() + i - 1, size, across, start);
  }
}

template <class Whole, class Part>
void rank_update(Uplo uplo, idx n, Whole whole, Part part) {
  const idx threads = n < 1500 || !tuned_processor() || !sums_may_split()
                          ? 1
                          : serv::domain_get_max_threads(serv::BlasDomain);
  if (threads < 2) return whole();
  parallel(threads, [&](Team team) {
    if (team.size == 1) return whole();
    const Span s = triangle_share(n, team, uplo == Lower);
    if (s.n == 0) return;
    const Span rows = uplo == Upper ? Span{0, s.from + s.n} : Span{s.from, n - s.from};
    part(s, rows, rows.n - s.n);
  });
}

}  // namespace

void dgemv(Op trans, idx m, idx n, double alpha, CMat a, CVec x, double beta, DVec y) {
  if (m <= 0 || n <= 0) return;
  const idx threads = m < 64 && n < 64   ? 1
                      : trans == NoTrans ? gemv_threads(m, n, 8, 1536)
                                         : gemv_threads(n, m, 1, 2048);
  if (threads <= 1) return xdgemv(trans, m, n, alpha, a, x, beta, y);
  if (trans == NoTrans ? n >= 10000 && m <= 100 : m >= 10000 && n <= 100)
    return gemv_partial(threads, trans, m, n, alpha, a, x, beta, y);
  parallel(threads, [&](Team team) {
    if (trans == NoTrans) {
      const Span s = lines(m, y, team);
      if (s.n > 0) xdgemv(trans, s.n, n, alpha, a.from(s.from + 1, 1), x, beta, piece(y, m, s));
    } else {
      const Span s = share(n, team);
      if (s.n > 0) xdgemv(trans, m, s.n, alpha, a.from(1, s.from + 1), x, beta, piece(y, n, s));
    }
  });
}

void dsymv(Uplo uplo, idx n, double alpha, CMat a, CVec x, double beta, DVec y) {
  if (n <= 0) return;
  const idx threads =
      n < 144 || !tuned_processor() || !sums_may_split() ? 1 : serv::domain_get_max_threads(serv::BlasDomain);
  if (threads < 2 || (threads <= 8 ? n > 3000 : n <= 10 * threads))
    return xdsymv(uplo, n, alpha, a, x, beta, y);
  parallel(threads, [&](Team team) {
    if (team.size == 1) return xdsymv(uplo, n, alpha, a, x, beta, y);
    const idx blocks = team.size / 2 * 2;
    if (team.rank >= blocks) return;
    const Span s = share(n, {team.rank, blocks}, 8);
    const Span before{0, s.from}, after{s.from + s.n, n - s.from - s.n};
    const idx i = s.from + 1, j = after.from + 1;
    const DVec own = piece(y, n, s);
    if (s.n == 0) return;
    xdsymv(uplo, s.n, alpha, a.from(i, i), piece(x, n, s), beta, own);
    // The stored triangle holds one of the two rectangles beside the block; the other one is its mirror.
    if (before.n > 0) {
      if (uplo == Lower) xdgemv(NoTrans, s.n, before.n, alpha, a.from(i, 1), piece(x, n, before), 1, own);
      else xdgemv(Trans, before.n, s.n, alpha, a.from(1, i), piece(x, n, before), 1, own);
    }
    if (after.n > 0) {
      if (uplo == Upper) xdgemv(NoTrans, s.n, after.n, alpha, a.from(i, j), piece(x, n, after), 1, own);
      else xdgemv(Trans, after.n, s.n, alpha, a.from(j, i), piece(x, n, after), 1, own);
    }
  });
}

void dsyr(Uplo uplo, idx n, double alpha, CVec x, DMat a) {
  if (n <= 0) return;
  rank_update(
      uplo, n, [&] { xdsyr(uplo, n, alpha, x, a); },
      [&](Span s, Span rows, idx extra) {
        xdsyr_in_thread(uplo, s.n, alpha, piece(x, n, rows), a.from(rows.from + 1, s.from + 1), extra);
      });
}

void dsyr2(Uplo uplo, idx n, double alpha, CVec x, CVec y, DMat a) {
  if (n <= 0) return;
  rank_update(
      uplo, n, [&] { xdsyr2(uplo, n, alpha, x, y, a); },
      [&](Span s, Span rows, idx extra) {
        xdsyr2_in_thread(uplo, s.n, alpha, piece(x, n, rows), piece(y, n, rows),
                         a.from(rows.from + 1, s.from + 1), extra);
      });
}

void dtrmv(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x) {
  if (n <= 0) return;
  const auto whole = [&] { xdtrmv(uplo, trans, diag, n, a, x); };
  const idx threads =
      n < 128 || !tuned_processor() || !sums_may_split() ? 1 : serv::domain_get_max_threads(serv::BlasDomain);
  if (threads < 2 || (threads > 8 && n <= 9 * threads)) return whole();
  const Scratch<double> old(n);  // the threads overwrite x while others still need it
  if (serv::check_ptr(old.get(), "trmv")) return whole();
  const CVec from = x.first(n);
  for (idx i = 1; i <= n; ++i) old.get()[i - 1] = from(i);
  const bool upper_result = (uplo == Upper) == (trans == NoTrans);  // entry i needs those from i on
  parallel(threads, [&](Team team) {
    if (team.size == 1) return whole();
    const Span s = triangle_share(n, team, upper_result);
    if (s.n == 0) return;
    const Span needs = upper_result ? Span{s.from, n - s.from} : Span{0, s.from + s.n};
    const CMat part =
        trans == NoTrans ? a.from(s.from + 1, needs.from + 1) : a.from(needs.from + 1, s.from + 1);
    xdtrmv_in_thread(uplo, trans, diag, needs.n, part, piece(x, n, s), s.n, old.get() + needs.from);
  });
}

void dtrsv(Uplo uplo, Op trans, Diag diag, idx n, CMat a, DVec x) {
  if (n > 0) xdtrsv(uplo, trans, diag, n, a, x);
}

}  // namespace blas
