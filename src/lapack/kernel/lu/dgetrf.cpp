// The LU factorization's two choices: at which columns the host hears of its progress, which the tuning
// tables decide, and which route it takes, on one thread or on a team, which its speed decides.
#include <algorithm>

#include "lapack/base/look_ahead.hpp"
#include "lapack/kernel/lu/factorization.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {
namespace {

idx ask(const LuFactorization& lu, Ask what, char option, idx parts = -1) {
  return ilaenv(what, "DGETRF", option, lu.m, lu.n, parts);
}

// The tuning cuts a block of columns into panels, and these again, until a block has too few columns or rows.
// Returns the end of the leaf that follows column j, or j where the diagonal has ended before.
idx tuned_leaf_end(idx m, Span block, idx j) {
  for (;;) {
    const idx rows = m - block.from, last = min(m, block.end());
    const idx nb = ilaenv(BlockSize, "DGETRF", 'S', rows, block.n);
    if (nb <= 1 || block.from + nb >= last) return block.end();
    if (j >= last) return j;
    const idx from = block.from + round_down(j - block.from, nb);
    block = {from, min(nb, last - from)};
  }
}

// As many parts as the work pays for. Below order 370 the panels' way from cache to cache took about
// as long as a team saved.
bool pays_for_parts(const LuFactorization& lu) {
  return double(lu.m) * double(lu.n) * double(min(lu.m, lu.n)) >= 5e7;
}
idx team_size(const LuFactorization& lu, idx parts) { return pays_for_parts(lu) ? min(parts, lu.n / 48) : 1; }

bool as_one_block(LuFactorization& lu, Worker caller, idx offset = 0) {
  lu.progress = lu_reports(lu.m, {lu.n, 0, lu.n}, offset);
  return lu.factor({0, lu.n}, caller);
}

bool in_lockstep(LuFactorization& lu, idx parts, Worker caller, idx offset = 0) {
  const idx steps = min(lu.m, lu.n), nb = ask(lu, BlockSize, 'P');
  if (nb >= steps) return as_one_block(lu, caller, offset);
  const idx end = round_down(steps - 1, nb), team = team_size(lu, parts);
  lu.progress = lu_reports(lu.m, {steps, end, nb}, offset);
  if (!factor_in_lockstep(lu, {lu.n, steps, nb}, team, caller)) return false;
  lu.interchange_left(end, nb, team);
  return true;
}

bool factor(LuFactorization& lu) {
  const idx parts = lu.n > ask(lu, Crossover, ' ') ? serv::get_max_threads() : 1;
  if (parts <= 1) return as_one_block(lu, {});
  // The queue is faster than lockstep, so it serves where the tuning asks for that, too. Not for m < n: there
  // it would report at other columns, and from other threads.
  const bool lockstep = lu.n <= ask(lu, Crossover, ' ', parts);
  if (lockstep && lu.m < lu.n) return in_lockstep(lu, parts, {});
  const idx steps = min(lu.m, lu.n);
  const idx tuned = lockstep ? ask(lu, BlockSize, 'P') : ask(lu, BlockSize, ' ', parts);
  if (tuned >= steps) return lu.factor({0, lu.n}, {});  // without reports
  const idx end = round_down(steps - 1, tuned);
  lu.progress = lu_reports(lu.m, {lu.n, end, tuned});

  const idx team = team_size(lu, parts);
  if (team <= 1) return lu.factor({0, lu.n}, {.alone = !pays_for_parts(lu)});
  // With four panels a thread the next one is ready in time.
  const idx nb = std::clamp<idx>(round_up(lu.n / (4 * max(team, 8)), 16), 32, 256);
  QueuedPanels queue({lu.n, end, nb});
  if (!queue) return in_lockstep(lu, parts, {});
  if (!queue.factor(lu, team, {.alone = true}) || !lu.factor({end, lu.n - end}, {})) return false;
  lu.interchange_left(end, nb, team);
  return true;
}

}  // namespace

Progress lu_reports(idx m, Panels tuned, idx offset) {
  const auto next = [m, tuned](idx j) {
    if (j >= tuned.n) return j;
    if (j >= tuned.factored) return tuned_leaf_end(m, {tuned.factored, tuned.n - tuned.factored}, j);
    return tuned_leaf_end(m, {round_down(j, tuned.nb), tuned.nb}, j);
  };
  return {"DGETRF", next, offset};
}

Info dgetrf(idx m, idx n, DMat a, Array<idx> ipiv) {
  if (m <= 0 || n <= 0) return 0;
  LuFactorization lu{m, n, a, ipiv};
  return factor(lu) ? lu.zero : stopped;
}

Info dgetf2(idx m, idx n, DMat a, Array<idx> ipiv) {
  LuFactorization lu{m, n, a, ipiv};
  lu.factor({0, n}, {.alone = true});
  return lu.zero;
}

bool xdgetrf(idx m, idx n, DMat a, Array<idx> ipiv, idx& info) {
  return dgetrf_local(m, n, a, ipiv, info, 0, 0);
}

bool dgetrf_local(idx m, idx n, DMat a, Array<idx> ipiv, idx& info, idx thread, idx offset) {
  LuFactorization lu{m, n, a, ipiv};
  const bool complete = as_one_block(lu, {.thread = thread}, offset);
  info = lu.zero;
  return !complete;
}

bool dgetrf_ib(idx m, idx n, DMat a, Array<idx> ipiv, idx& info, idx thread, idx offset) {
  info = first_wrong("DGETRF", {size(m, 1), size(n, 2), holds(a, m, 4)});
  if (info != 0 || m == 0 || n == 0) return false;
  LuFactorization lu{m, n, a, ipiv};
  if (n <= ask(lu, Crossover, 'P')) return dgetrf_local(m, n, a, ipiv, info, thread, offset);
  const idx parts = serv::get_max_threads();
  if (parts <= 1) return xdgetrf(m, n, a, ipiv, info);
  const bool complete = in_lockstep(lu, parts, {.thread = thread}, offset);
  info = lu.zero;
  return !complete;
}

}  // namespace lapack
