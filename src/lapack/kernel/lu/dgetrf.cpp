#include <atomic>
#include <thread>

#include "base/team.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/lu/panel.hpp"
#include "lapack/kernel/lu/panel_queue.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {
namespace {

// A factorization by panels of nb columns, in which the threads take their tasks from a queue. Blocks of
// columns behind the last panel, which a wide matrix has, are only updated.
class PanelLu {
 public:
  PanelLu(idx m, idx n, DMat a, Array<idx> ipiv, idx nb, bool silent)
      : m_(m),
        n_(n),
        a_(a),
        ipiv_(ipiv),
        nb_(nb),
        silent_(silent),
        steps_(min(m, n)),
        panels_((steps_ + nb - 1) / nb),
        queue_(panels_ + (n - steps_ + nb - 1) / nb, panels_, max(1, narrow / nb)) {}
  explicit operator bool() const { return bool(queue_); }

  Info run(idx threads) {
    parallel(threads, [&](Team team) {
      tasks(team.rank);
      team.barrier();
      if (!stop_) interchange_left(team);
    });
    if (!stop_ && reports_late()) stop_ = LuProgress{.silent = silent_}.stops(n_);
    return stop_ ? stopped : zero_;
  }

 private:
  static constexpr idx narrow = 48;  // columns: thinner blocks are updated together

  // The columns before a block.
  idx before(idx block) const {
    return block <= panels_ ? (block - 1) * nb_ : min(n_, steps_ + (block - panels_ - 1) * nb_);
  }
  idx width(idx panel) const { return min(nb_, steps_ - before(panel)); }
  // Whether the columns that a wide matrix has on the right belong to its last step.
  bool reports_late() const { return n_ > m_ && reports_once(m_ - before(panels_), n_ - before(panels_)); }

  void tasks(idx thread) {
    PanelQueue::Task task;
    while (!stop_) {
      PanelQueue::Answer answer;
      idx ended;
#pragma omp critical(jorv_lapack_lu)
      {
        answer = queue_.next(task);
        ended = queue_.ended();
      }
      if (answer == PanelQueue::Finished) return;
      if (answer == PanelQueue::Wait) {
        wait(ended);
        continue;
      }
      const idx from = before(task.first), end = before(task.last + 1);
      for (idx panel = task.from; panel <= task.to; ++panel)
        apply_panel(m_, before(panel), width(panel), a_, ipiv_, from + 1, end - from);
      if (!task.factor) continue;
      const bool silent = silent_ || (task.first == panels_ && reports_late());
      const Info zero = factor_panel(m_, from, end - from, a_, ipiv_, {thread, 0, silent});
      if (zero == stopped) stop_ = true;
      else if (zero_ == 0) zero_ = zero;  // panels are factored one after the other
    }
  }

  // Until another task has ended; a busy machine gets the processor back after a while.
  void wait(idx ended) const {
    for (int i = 0; queue_.ended() == ended && !stop_; ++i)
      if (i < 2000) __builtin_ia32_pause();
      else std::this_thread::yield();
  }

  void interchange_left(Team team) {
    for (const auto [from, n] : mirrored(steps_, team, 8))
      for (idx j = from; j < from + n;) {
        const idx end = min(from + n, (j / nb_ + 1) * nb_);
        interchange_rows(end - j, a_.from(1, j + 1), (j / nb_ + 1) * nb_ + 1, steps_, ipiv_);
        j = end;
      }
  }

  const idx m_, n_;
  const DMat a_;
  const Array<idx> ipiv_;
  const idx nb_;
  const bool silent_;
  const idx steps_, panels_;
  PanelQueue queue_;
  std::atomic<bool> stop_ = false;
  idx zero_ = 0;
};

}  // namespace

Info dgetrf(idx m, idx n, DMat a, Array<idx> ipiv) {
  if (Info bad = first_wrong("DGETRF", {{m < 0, 1}, {n < 0, 2}, {a.ld < max(1, m), 4}}, cdecl_xerbla))
    return bad;
  if (m == 0 || n == 0) return 0;
  const auto ask = [&](Ask what, idx threads) { return ilaenv(what, "DGETRF", ' ', m, n, threads); };
  const idx threads = n > ask(Crossover, -1) ? serv::get_max_threads() : 1;
  idx nb = 256;
  bool silent = false;
  if (threads > 1) {
    nb = ask(BlockSize, threads);
    silent = nb >= min(m, n);  // a single panel
  }
  if (n > nb && (threads > 1 || !reports_once(m, n)))
    if (PanelLu lu(m, n, a, ipiv, nb, silent); lu) return lu.run(threads);
  return factor(m, n, a, ipiv, {.silent = silent});
}

}  // namespace lapack
