// The queue of the threaded factorizations, with threads that ask in any order, and the two schedules of a
// team.
#include <gtest/gtest.h>
#include <omp.h>

#include <array>
#include <random>
#include <vector>

#include "lapack/base/look_ahead.hpp"

namespace {

using namespace lapack;
using enum PanelTask::Kind;

struct Queue {
  std::vector<idx> words;
  std::vector<PanelTask> tasks;

  Queue(idx threads, idx panels, idx factored, idx window, idx tail)
      : words(PanelQueue::words(panels), 99), tasks(threads) {
    dag1d_init(threads, panels, factored, window, tail, get());
    for (idx t = 0; t < threads; ++t) dag1d_task_init(t, get(), tasks[t]);
  }
  PanelQueue& get() { return *reinterpret_cast<PanelQueue*>(words.data()); }

  // The kind, and of work its four numbers.
  std::array<idx, 5> next(idx thread) {
    std::array<idx, 5> all{dag1d_task_commit_assign(thread, get(), tasks[thread])};
    if (all[0] > 0) dag1d_task_query(tasks[thread], all[1], all[2], all[3], all[4]);
    return all;
  }
};

// Thread 0 owns the panels 1 to 3, thread 1 the panels 4 to 6; panel 7 is shared.
TEST(PanelQueue, DealsOwnPanelsFirstAndTheNextOneBeforeAll) {
  Queue queue(2, 7, 6, 3, 1);
  EXPECT_EQ(queue.words, (std::vector<idx>{2, 7, 6, 3, 1, 0, 1, 0, 0, 0, 0, 0, 0, 0}));
  const std::pair<idx, std::array<idx, 5>> turns[]{
      {0, {UpdateAndFactor, 1, 1, 2, 2}}, {1, {Update, 1, 1, 4, 6}},
      {1, {Update, 1, 1, 7, 7}},          {1, {Wait}},
      {0, {Update, 1, 1, 3, 3}},          {0, {UpdateAndFactor, 2, 2, 3, 3}},
      {1, {Update, 2, 2, 4, 6}},          {0, {Update, 2, 2, 7, 7}},
      {1, {UpdateAndFactor, 3, 3, 4, 4}}};
  for (const auto& [thread, task] : turns) EXPECT_EQ(queue.next(thread), task);
  EXPECT_EQ(queue.words, (std::vector<idx>{2, 7, 6, 3, 1, 1, 3, 0, 2, 3, -4, 2, 2, -2}));
}

// A thread that was told to wait sleeps here until another task is done, as it does in the factorization.
TEST(PanelQueue, GivesEveryPanelEachUpdateOnceAndInTime) {
  std::mt19937 random(3);
  const auto up_to = [&](idx n) { return idx(random() % n) + 1; };
  for (int round = 0; round < 3000; ++round) {
    const idx threads = up_to(9), panels = up_to(20) + 1, factored = up_to(panels - 1);
    Queue queue(threads, panels, factored, up_to(4), up_to(panels + 2) - 1);
    std::vector<idx> level(panels + 1), seen(threads, -1);
    std::vector<bool> busy(panels + 1);
    idx front = 1, done = 0;
    for (;;) {
      std::vector<idx> awake;
      for (idx t = 0; t < threads; ++t)
        if (queue.tasks[t].kind > Wait || (queue.tasks[t].kind == Wait && seen[t] != done))
          awake.push_back(t);
      if (awake.empty()) break;
      const idx t = awake[up_to(idx(awake.size())) - 1];
      if (const PanelTask& ended = queue.tasks[t]; ended.kind > Wait) {
        for (idx k = ended.first; k <= ended.last; ++k) level[k] = ended.to, busy[k] = false;
        if (ended.kind == UpdateAndFactor) front = ended.first;
        ++done;
      }
      seen[t] = done;
      const auto [kind, from, to, first, last] = queue.next(t);
      if (kind <= Wait) continue;
      ASSERT_TRUE(to <= front && first > front);
      ASSERT_TRUE(kind == Update || (first == front + 1 && last == first && to == front));
      for (idx k = first; k <= last; busy[k++] = true) ASSERT_TRUE(!busy[k] && level[k] == from - 1);
    }
    for (const PanelTask& task : queue.tasks) ASSERT_EQ(task.kind, Finished) << "round " << round;
    ASSERT_EQ(front, factored);
    for (idx k = factored + 1; k <= panels; ++k) ASSERT_EQ(level[k], factored);
  }
}

// Stands for a factorization: knows for each column how many columns have updated it.
struct Levels {
  std::vector<idx> level;
  idx stop_at, factored = 0;

  double work() const { return 1e9; }
  bool factor(Span panel, Worker) {
    EXPECT_EQ(panel.from, factored);
    for (idx j = panel.from; j < panel.end(); ++j) EXPECT_EQ(std::exchange(level[j], -1), panel.from);
    factored = panel.end();
    return factored < stop_at;
  }
  void update(Span panel, Span columns, Worker) {
    EXPECT_EQ(level[panel.end() - 1], -1);
    for (idx j = columns.from; j < columns.end(); ++j)
      EXPECT_EQ(std::exchange(level[j], panel.end()), panel.from);
  }
};

// With all threads of the team, and with one that runs all its parts.
TEST(LookAhead, GivesEveryColumnItsUpdatesInOrder) {
  const int levels = omp_get_max_active_levels();
  for (const Panels p : {Panels{5, 5, 8}, {16, 16, 8}, {203, 203, 8}, {300, 77, 16}, {90, 3, 8}})
    for (const idx threads : {1, 2, 5})
      for (const idx stop_at : {1, 32, 1000})
        for (const bool queued : {false, true})
          for (const bool alone : {false, true}) {
            SCOPED_TRACE(testing::Message() << p.n << " on " << threads << (queued ? ", queued" : "")
                                            << (alone ? ", alone" : ""));
            Levels f{std::vector<idx>(p.n), stop_at};
            omp_set_max_active_levels(alone ? 0 : levels);
            const bool complete =
                queued ? QueuedPanels(p).factor(f, threads, {}) : factor_in_lockstep(f, p, threads, {});
            omp_set_max_active_levels(levels);
            EXPECT_EQ(complete, p.factored < stop_at);
            EXPECT_EQ(f.factored, min(p.factored, round_up(stop_at, p.nb)));
            for (idx j = p.factored; j < p.n && complete; ++j) EXPECT_EQ(f.level[j], p.factored);
          }
}

}  // namespace
