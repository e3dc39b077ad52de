// A host that drives the scheduler of the hybrid factorizations through its inner names. Nothing is computed:
// it counts the updates that each column or tile gets, and looks at the panels that arrive on the cards.
#include <algorithm>
#include <numeric>

#include "lapack/kernel/hybrid/schedule.hpp"
#include "offload/card.hpp"
#include "support/coprocessor.hpp"

using Dag = lapack::hybrid::ao_dag_context;
using Task = lapack::hybrid::ao_task;
using offload::Handle;

extern "C" {
using Create = idx(const idx&, const idx&, const idx&, const idx&, const char*, const char*, const idx&,
                   Dag**);
Create jorv_lapack_ao_DAGInit, jorv_lapack_ao_DAGInit_cholesky;
idx jorv_lapack_ao_DAGCardsInit(int, Dag*), jorv_lapack_ao_InitialMatrixDistribution(Dag*);
idx jorv_lapack_ao_TaskInit(Task**), jorv_lapack_ao_MatrixDistribution(Dag*, const Task*);
void jorv_lapack_ao_DAG_deallocate(Dag*), jorv_lapack_ao_Task_deallocate(Task*);
idx jorv_lapack_ao_BundleCopyTo(idx, Dag*, idx&, idx&, idx&),
    jorv_lapack_ao_BundleCopyFrom(idx, Dag*, idx&, idx&);
idx jorv_lapack_ao_SetStagesCopyTo(idx, Dag*, idx, const idx&, const idx&);
idx jorv_lapack_ao_SetStagesCopyFrom(idx, Dag*, const idx&, const idx&);
idx jorv_lapack_ao_GetFactorIndex(idx, Dag*), jorv_lapack_ao_TaskHostCommit(Dag*, Task*);
idx jorv_lapack_ao_GetTask(Dag*, Task*, idx), jorv_lapack_ao_TaskCardCommit(Dag*, const Task*, idx);
void jorv_lapack_ao_DAG_committile(Dag*, const Task*);
idx jorv_lapack_dropfactorsoncard_cholesky(idx, Dag*, Task*, const double*, const Handle*, idx);
idx jorv_lapack_ao_DropFactorsOnCard_LU(Dag*, Task*, const double*, const Handle*, const double*,
                                        const Handle*, idx);
idx jorv_lapack_ao_DropFactorsOnCard_QR(Dag*, Task*, const double*, const Handle*, const double*,
                                        const Handle*, idx);
idx jorv_lapack_ao_DropFactorsOnCard_KESTO(Dag*, Task*, idx, const double*, const Handle*, const double*,
                                           const Handle*, idx);
}

namespace {

using namespace coprocessor;

enum Form { LowerTiles, UpperTiles, Lu, Qr, Packed };
constexpr idx nb = 2, tiles = 24, n = nb * tiles, cards = 2;

class Host {
 public:
  Host(Form form, idx capacity) : form_(form), by_tiles_(form <= UpperTiles) {
    std::iota(numbers_.begin(), numbers_.end(), 0);
    EXPECT_EQ((by_tiles_ ? jorv_lapack_ao_DAGInit_cholesky : jorv_lapack_ao_DAGInit)(n, n, n, nb, "DGETRF",
                                                                                     " ", 1, &dag_),
              0);
    EXPECT_EQ(jorv_lapack_ao_DAGCardsInit(0, dag_) | jorv_lapack_ao_TaskInit(&task_), 0);
    EXPECT_EQ(jorv_lapack_ao_InitialMatrixDistribution(dag_), -1);  // no capacity yet
    for (int k = 1; k <= cards; ++k) {
      dag_->card(k).capacity = capacity;
      EXPECT_TRUE(memory_[k - 1].take({k}, n, 7 * nb));
      slots_[k - 1] = memory_[k - 1].handle(), beside_[k - 1] = slots_[k - 1] + 8 * n * 6 * nb;
    }
    EXPECT_EQ(jorv_lapack_ao_InitialMatrixDistribution(dag_), 0);
    for (idx k = 1; k <= cards; ++k) load(k);
    for (Task first{.column = 0, .stage = 1}; by_tiles_ && first.tile_k < tiles; ++first.tile_k)
      jorv_lapack_ao_DAG_committile(dag_, &first);
  }
  ~Host() { jorv_lapack_ao_Task_deallocate(task_), jorv_lapack_ao_DAG_deallocate(dag_); }

  void run() {
    for (int turn = 0; !task_->finished; ++turn) {
      ASSERT_LT(turn, tiles * tiles * tiles);
      jorv_lapack_ao_TaskHostCommit(dag_, task_), jorv_lapack_ao_GetTask(dag_, task_, 0);
      if (task_->card_task) serve_cards();
      else if (!task_->idle) work();
      if (task_->adopted_card) ASSERT_EQ(drop(), 0);
    }
    for (idx j = 1; j < tiles; ++j) EXPECT_EQ(updates_[j], j);
    EXPECT_GT(panels_seen_, tiles);
  }

 private:
  // Of Cholesky's tiles those on the diagonal are counted.
  void work() {
    const idx j = task_->column;
    if (by_tiles_ && task_->tile_k != j) return void(++task_->stage);
    EXPECT_EQ(holder_[j], 0);
    EXPECT_EQ(task_->stage, updates_[j]++);
    if (++task_->stage == j && by_tiles_) ++task_->stage;
  }

  void load(idx k) {
    for (idx index = 0, start, width; index >= 0;) {
      jorv_lapack_ao_BundleCopyTo(k, dag_, index, start, width);
      jorv_lapack_ao_SetStagesCopyTo(k, dag_, index, start, width);
      std::fill_n(holder_ + start, width, k);
    }
    EXPECT_LE(std::ranges::count(holder_, k), dag_->card(k).capacity);
  }

  void serve_cards() {
    for (idx k = 1, start, width; k <= cards; ++k) {
      if (dag_->card(k).holder != 1) continue;
      if (dag_->copyback_card == k) {
        jorv_lapack_ao_BundleCopyFrom(k, dag_, start, width);
        jorv_lapack_ao_SetStagesCopyFrom(k, dag_, start, width);
        std::fill_n(holder_ + start, width, 0);
        if (dag_->reload_card == k) jorv_lapack_ao_MatrixDistribution(dag_, task_);
        if (dag_->reload_card != k) continue;
        load(k);
      }
      const idx panel = dag_->card(k).applied;
      if (panel > 0) expect_on_card(int(k), panel, jorv_lapack_ao_GetFactorIndex(k, dag_));
      for (idx j = 0; j < tiles; ++j)
        if (holder_[j] == k) EXPECT_EQ(updates_[j]++, panel);
    }
    jorv_lapack_ao_TaskCardCommit(dag_, task_, 0);
  }

  idx drop() {
    const double* a = numbers_.data();
    if (form_ == Lu) return jorv_lapack_ao_DropFactorsOnCard_LU(dag_, task_, a, slots_, a, beside_, 8);
    if (form_ == Qr) return jorv_lapack_ao_DropFactorsOnCard_QR(dag_, task_, a, slots_, a, beside_, 8);
    if (form_ == Packed)
      return jorv_lapack_ao_DropFactorsOnCard_KESTO(dag_, task_, tiles, a, slots_, a, beside_, 8);
    return jorv_lapack_dropfactorsoncard_cholesky(form_ == UpperTiles, dag_, task_, a, slots_, 8);
  }

  // The panel's last element, and the last of what travels with it.
  void expect_on_card(int k, idx panel, idx slot) {
    const auto at = [&](Handle first, idx element) {
      double x = -1;
      return offload::read(1, 1, first + 8 * element, 1, &x, 1, 8, k), x;
    };
    const idx end = (panel + 1) * nb;
    const Handle slots = slots_[k - 1];
    if (form_ == UpperTiles)
      EXPECT_EQ(at(slots, (n - 1) * 6 * nb + slot * nb + nb - 1), (n - 1) * n + end - 1);
    else if (form_ != Packed) EXPECT_EQ(at(slots, (slot + 1) * nb * n - 1), end * n - 1);
    else EXPECT_EQ(at(slots, slot * nb * n + end + (n - end) * nb - 1), end * (2 * n - end + 1) / 2 - 1);
    const idx last = (form_ == Qr ? end * nb : end) - 1;
    if (!by_tiles_) EXPECT_EQ(at(beside_[k - 1], last), last);
    ++panels_seen_;
  }

  const Form form_;
  const bool by_tiles_;
  std::vector<double> numbers_ = std::vector<double>(n * n);  // each its own position
  Dag* dag_ = nullptr;
  Task* task_ = nullptr;
  offload::CardBuffer memory_[cards];
  Handle slots_[cards], beside_[cards];
  idx updates_[tiles]{}, holder_[tiles]{}, panels_seen_ = 0;
};

TEST(HybridSchedule, GivesEachColumnItsUpdatesInOrder) {
  with_cards({.engines = cards}, 1, {}, [] {
    start_cards();
    for (const Form form : {LowerTiles, UpperTiles, Lu, Qr, Packed})
      for (const idx capacity : {2, 5, 20}) {
        SCOPED_TRACE(testing::Message() << "form " << form << ", room for " << capacity);
        Host(form, capacity).run();
        clean_tasks("");
      }
  });
}

}  // namespace
