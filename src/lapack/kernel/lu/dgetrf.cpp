// Which way an LU factorization takes: on one thread, or on a team that factors the next panel while the last
// one still updates the rest.
#include <algorithm>

#include "lapack/kernel/lu/look_ahead.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {
namespace {

idx ask(const LuFactorization& lu, Ask what, char option, idx threads = -1) {
  return ilaenv(what, "DGETRF", option, lu.m, lu.n, threads);
}

// As many of the threads as the work pays for. Below order 370 the panels' way from cache to cache took about
// as long as a team saved.
idx team_size(const LuFactorization& lu, idx threads) {
  const double work = double(lu.m) * double(lu.n) * double(min(lu.m, lu.n));
  return work < 5e7 ? 1 : min(threads, lu.n / 48);
}

bool factor_without_queue(LuFactorization& lu, idx threads, Worker caller) {
  const idx nb = ask(lu, BlockSize, 'P');
  if (nb >= min(lu.m, lu.n)) return lu.factor({0, lu.n}, caller);
  return factor_in_steps(lu, nb, team_size(lu, threads), caller);
}

// Whether it makes no difference to the reports that the columns behind `end` are a block of their own. A
// wide block makes only one, and so do 9 or 10 columns that are left over from the panels of 32.
bool reports_as_one_thread(const LuFactorization& lu, idx end) {
  const auto left_over = [](idx columns) { return columns % 32 == 9 || columns % 32 == 10; };
  return lu.m >= lu.n && !left_over(lu.n) && !left_over(lu.n - end);
}

bool factor(LuFactorization& lu) {
  const idx threads = lu.n > ask(lu, Crossover, ' ') ? serv::get_max_threads() : 1;
  if (threads <= 1) return lu.factor({0, lu.n}, {});
  // Where the tuning asks for lockstep the queue is a fifth faster, but a wide matrix would make other
  // reports.
  const bool lockstep = lu.n <= ask(lu, Crossover, ' ', threads);
  if (lockstep && lu.m < lu.n) return factor_without_queue(lu, threads, {});
  const idx steps = min(lu.m, lu.n);
  const idx tuned = lockstep ? ask(lu, BlockSize, 'P') : ask(lu, BlockSize, ' ', threads);
  if (tuned >= steps) return lu.factor({0, lu.n}, {.silent = true});

  // The tuned width fixes the last block and so the reports, which come every 8 columns before it.
  const idx end = round_down(steps - 1, tuned), team = team_size(lu, threads);
  if (team == 1 && reports_as_one_thread(lu, end)) return lu.factor({0, lu.n}, {.alone = true});
  // With four panels a thread the next one is ready in time.
  const idx best = std::clamp<idx>(round_up(lu.n / (4 * max(team, 8)), 16), 32, 256);
  if (QueuedLu queued(lu, end, tuned % 8 == 0 ? best : tuned); queued) return queued.run(team);
  return factor_without_queue(lu, threads, {});
}

}  // namespace

Info dgetrf(idx m, idx n, DMat a, Array<idx> ipiv) {
  if (m <= 0 || n <= 0) return 0;
  LuFactorization lu{m, n, a, ipiv};
  return factor(lu) ? lu.zero : stopped;
}

Info ao_dgetrf(idx m, idx n, DMat a, Array<idx> ipiv) { return dgetrf(m, n, a, ipiv); }

Info dgetf2(idx m, idx n, DMat a, Array<idx> ipiv) {
  LuFactorization lu{m, n, a, ipiv};
  lu.factor({0, n}, {.alone = true, .silent = true});
  return lu.zero;
}

bool xdgetrf(idx m, idx n, DMat a, Array<idx> ipiv, idx& info) {
  return dgetrf_local(m, n, a, ipiv, info, 0, 0);
}

bool dgetrf_local(idx m, idx n, DMat a, Array<idx> ipiv, idx& info, idx thread, idx offset) {
  LuFactorization lu{m, n, a, ipiv, offset};
  const bool complete = lu.factor({0, n}, {.thread = thread});
  info = lu.zero;
  return !complete;
}

bool dgetrf_ib(idx m, idx n, DMat a, Array<idx> ipiv, idx& info, idx thread, idx offset) {
  info = first_wrong("DGETRF", {{m < 0, 1}, {n < 0, 2}, {a.ld < max(1, m), 4}});
  if (info != 0 || m == 0 || n == 0) return false;
  LuFactorization lu{m, n, a, ipiv, offset};
  if (n <= ask(lu, Crossover, 'P')) return dgetrf_local(m, n, a, ipiv, info, thread, offset);
  const idx threads = serv::get_max_threads();
  if (threads <= 1) return xdgetrf(m, n, a, ipiv, info);
  const bool complete = factor_without_queue(lu, threads, {.thread = thread});
  info = lu.zero;
  return !complete;
}

}  // namespace lapack
