// Which task a thread gets: first the service of idle cards, then the leftmost work of the host.
#include "lapack/kernel/hybrid/schedule.hpp"

#include <algorithm>

namespace lapack::hybrid {

// --- cards ---

idx ao_card_record::factor_slot() const {
  // Only panels that record has entered are found, so one still on its way gives -1. For applied 0
  // the first match is slot 0, although unused slots start with 0 too.
  const idx slot = std::find(factor_in_slot, factor_in_slot + factor_slots, applied) - factor_in_slot;
  return slot < factor_slots ? slot : -1;
}

// More than a test: it also picks the card whose bundle returns next, one at a time, and moves the
// host's front over that bundle at once. With host_front_ 9, last_done_column_ 7 and lookahead 2,
// a bundle of 4 from column 10 is called back and the front becomes 13.
bool ao_dag_context::needs_service(idx k) {
  ao_card_record& c = card(k);
  if (copyback_card == 0 && reload_card == 0 && c.bundle().from == host_front_ + 1 &&
      host_front_ - last_done_column_ <= tuning.lookahead) {
    copyback_card = k;
    host_front_ += c.bundle().n;
    if (!c.zebra_card) reload_card = k, c.zebra_card = zebra_mode_;
  }
  if (k == copyback_card || k == reload_card) return true;
  // A column's last update is the host's, since the same task factors it. Cholesky's cards stay two panels
  // behind.
  return c.applied <= last_done_column_ - (tile_stage_ ? 2 : 0) && c.applied < c.factors_dropped &&
         c.applied + 1 < c.bundle().from;
}

idx ao_dag_context::get_cards(ao_task& task, idx thread) {
  idx result = NoCardTask;
  for (idx k = 1; k <= cards_ && !cards_failed_; ++k) {
    if (card(k).holder != 0 || !needs_service(k)) continue;
    const int busy = offload::poll(card(k).device);
    if (busy < 0) {
      do_without_cards();
      result = PollFailed;
    } else if (busy) {
      task.awaits_card = true;
    } else {
      card(k).holder = thread + 1;
      task.card_task = true, task.idle = false;
      result = 0;
    }
  }
  return result;
}

void ao_dag_context::commit_cards(idx thread) {
  for (idx k = 1; k <= cards_; ++k) {
    if (card(k).holder != thread + 1) continue;
    // A reloaded card has been started on panel 0 along with its new bundle, so its stage is 1.
    // One that only returned a bundle has applied nothing more. Both marks must be read before
    // they are cleared below.
    if (k == reload_card) card(k).applied = 1;
    else if (k != copyback_card) ++card(k).applied;
    if (k == copyback_card) copyback_card = 0;
    if (k == reload_card) reload_card = 0;
    card(k).holder = 0;
  }
}

void ao_dag_context::retire_free_cards() {
  for (idx k = 1; k <= cards_; ++k)
    if (card(k).holder == 0) retire(k);
  if (active_cards_ == 0) host_front_ = last_tile;
}

std::optional<Drop> ao_dag_context::next_drop(idx k, idx end, bool also_while_loading) {
  const ao_card_record& c = card(k);
  const idx factor = c.factors_dropped;
  const bool loading = (k == reload_card || k == copyback_card) && !(also_while_loading && c.zebra_card);
  if (cards_failed_ || loading || c.holder == c.retired || factor > last_done_column_ || factor >= end)
    return {};
  // Panels 0 to 2 go to the slots of the same number. A later one may replace any panel below
  // max(3, applied - 1): with applied 6 and panels 3, 4 and 5 in the ring, panel 6 takes the slot
  // of panel 3.
  if (factor < fixed_slots) return Drop{factor, factor, c.loads};
  // The card may still be at work on panel applied - 1.
  for (idx slot = fixed_slots; slot < factor_slots && c.applied >= 1; ++slot)
    if (c.factor_in_slot[slot] < max(fixed_slots, c.applied - 1)) return Drop{factor, slot, c.loads};
  return {};
}

void ao_dag_context::record(idx k, const Drop& drop) {
  ao_card_record& c = card(k);
  if (c.loads != drop.load) return;  // it has begun anew, and needs an earlier panel first
  c.factor_in_slot[drop.slot] = drop.factor;
  ++c.factors_dropped;
}

// --- columns of LU and QR ---

void ao_dag_context::get_column(ao_task& task) {
  for (idx column = last_done_column_ + 1; column < tile_count; ++column) {
    const idx stage = column_stage_[column];
    if ((column > host_front_ && column < host_tail_) || stage < 0 || stage > last_done_column_) continue;
    task.column = column, task.stage = stage;
    // The complement marks even stage 0 as taken, as -1, which keeps other threads off until
    // commit_host_task stores the raised stage.
    column_stage_[column] = ~stage;
    return;
  }
  task.stage = -1;
  task.finished = last_done_column_ == last_tile;
}

// --- tiles of Cholesky: tile (j, k) takes j updates, and is final at stage j + 1 ---

void ao_dag_context::first_column_is_done() { copy_stages_to_tiles({0, 1}); }

// An update needs two final tiles: (3, 5) at stage 1 waits for (1, 3) and (1, 5) to reach 2. At
// stage j only the diagonal tile must be final. A diagonal tile at stage j would wait for itself,
// so its last update and its factorization have to be one task.
bool ao_dag_context::is_ready(idx j, idx k) const {
  const idx stage = tile(j, k);
  if (stage < 0 || stage > j || tile(stage, j) != stage + 1) return false;
  return stage == j || tile(stage, k) == stage + 1;
}

void ao_dag_context::get_tile(ao_task& task) {
  const auto is_final = [&](idx j) {
    return std::all_of(&tile(j, j), &tile(j, last_tile) + 1, [&](idx stage) { return stage > j; });
  };
  while (last_done_column_ < last_tile && is_final(last_done_column_ + 1)) ++last_done_column_;
  for (idx j = last_done_column_ + 1; j < tile_count; ++j)
    for (idx k = j; k < tile_count && (j <= host_front_ || j >= host_tail_); ++k) {
      if (!is_ready(j, k)) continue;
      task.column = j, task.tile_k = k, task.stage = tile(j, k);
      tile(j, k) = ~task.stage;
      return;
    }
  task.stage = -1;
  task.finished = last_done_column_ == last_tile;
}

// The cap keeps a final tile at exactly column + 1, which is_ready tests for by equality.
void ao_dag_context::commit_tile(const ao_task& task) {
  tile(task.column, task.tile_k) = min(task.column + 1, task.stage);
}

// --- both ---

void ao_dag_context::get_task(ao_task& task, idx thread) {
  task.card_task = task.awaits_card = false;
  get_cards(task, thread);
  if (cards_failed_) retire_free_cards();
  if (!task.card_task) {
    if (tile_stage_) get_tile(task);
    else get_column(task);
    task.idle = task.stage < 0;
  }
  // The adoption keeps two threads from sending the same panel, since factors_dropped rises only
  // after the transfer.
  for (idx k = 1; k <= cards_ && task.adopted_card == 0; ++k)
    if (card(k).dropper_thread == 0 && next_drop(k, last_tile, true))
      card(k).dropper_thread = thread + 1, task.adopted_card = k;
}

void ao_dag_context::commit_host_task(ao_task& task) {
  if (task.idle || task.card_task) return;
  task.idle = true;
  if (tile_stage_) return commit_tile(task);
  // A stage equal to the column means that the panel is factored. Columns finish in order, since
  // each needs the panel before it, so adding 1 is enough.
  if (task.stage == task.column) ++last_done_column_;
  column_stage_[task.column] = task.stage;
}

}  // namespace lapack::hybrid
