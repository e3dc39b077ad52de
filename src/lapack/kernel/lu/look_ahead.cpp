#include "lapack/kernel/lu/look_ahead.hpp"

#include <thread>

namespace lapack {
namespace {

// Every panel before column `end` takes the interchanges that came after it.
void interchange_left(const LuFactorization& lu, idx end, idx nb, idx threads) {
  const idx steps = min(lu.m, lu.n);
  std::atomic<idx> taken = 0;
  parallel(threads, [&](Team) {
    for (idx from; (from = taken.fetch_add(nb)) < end;) {
      const idx right = min(from + nb, end);
      lu.interchange({right, steps - right}, {from, right - from});
    }
  });
}

}  // namespace

bool factor_in_steps(LuFactorization& lu, idx nb, idx threads, Worker caller) {
  const idx steps = min(lu.m, lu.n);
  Span panel{0, nb};
  bool going = lu.factor(panel, caller);
  while (going && panel.from + nb < steps) {
    const Span next{panel.from + nb, min(nb, steps - panel.from - nb)};
    std::atomic<idx> taken = next.from + next.n;
    parallel(threads, [&](Team team) {
      const Worker worker{.alone = true};
      if (team.rank == 0) {
        lu.update(panel, next, worker);
        going = lu.factor(next, worker);
      }
      // Shares shrink with what is left, so that all threads end together.
      for (idx from = taken; from < lu.n;) {
        const idx width = min(lu.n - from, max(48, round_up((lu.n - from) / (team.size + 1), 8)));
        if (!taken.compare_exchange_weak(from, from + width)) continue;
        lu.update(panel, {from, width}, worker);
        from = taken;
      }
    });
    panel = next;
  }
  if (!going) return false;
  lu.update(panel, {steps, lu.n - steps}, caller);
  interchange_left(lu, panel.from, nb, threads);
  return true;
}

QueuedLu::QueuedLu(LuFactorization& lu, idx end, idx nb)
    : lu_(lu),
      end_(end),
      nb_(nb),
      factored_((end + nb - 1) / nb),
      panels_(factored_ + (lu.n - end + nb - 1) / nb),
      memory_(PanelQueue::words(panels_)) {}

bool QueuedLu::run(idx threads) {
  if (!lu_.factor(columns(1, 1), {.alone = true})) return false;
  parallel(threads, [&](Team team) {
    // Single panels in turn, so that no result depends on who was faster; a shared one for each thread evens
    // out their work.
    if (team.rank == 0) dag1d_init(team.size, panels_, factored_, 1, team.size, queue());
    team.barrier();
    work({.thread = team.rank, .alone = true});
  });
  if (stopped_ || !lu_.factor({end_, lu_.n - end_}, {})) return false;
  interchange_left(lu_, end_, nb_, threads);
  return true;
}

Span QueuedLu::columns(idx first_panel, idx last_panel) const {
  const auto before = [&](idx panel) {
    return panel <= factored_ ? (panel - 1) * nb_ : min(lu_.n, end_ + (panel - factored_ - 1) * nb_);
  };
  return {before(first_panel), before(last_panel + 1) - before(first_panel)};
}

void QueuedLu::work(Worker worker) {
  PanelTask task;
  dag1d_task_init(worker.thread, queue(), task);
  while (task.kind != PanelTask::Finished && !stopped_) {
    idx seen;
#pragma omp critical(jorv_lapack_lu)
    {
      seen = task.kind == PanelTask::Wait ? done_.load() : ++done_;
      dag1d_task_commit_assign(worker.thread, queue(), task);
    }
    if (task.kind == PanelTask::Wait) {
      wait(seen);
    } else if (task.kind != PanelTask::Finished) {
      const Span own = columns(task.first, task.last);
      for (idx panel = task.from; panel <= task.to; ++panel) lu_.update(columns(panel, panel), own, worker);
      if (task.kind == PanelTask::UpdateAndFactor && !lu_.factor(own, worker)) stopped_ = true;
    }
  }
}

// Before another task is done there is no use in asking again. A busy machine gets the processor back.
void QueuedLu::wait(idx seen) const {
  for (idx turn = 0; done_ == seen && !stopped_; ++turn)
    if (turn < 2000) __builtin_ia32_pause();
    else std::this_thread::yield();
}

}  // namespace lapack
