// Who holds which tile column of a hybrid factorization, and who does what next. No matrix is known here.
//
// The host factors every panel. The columns in the middle wait on the cards, in bundles of neighbours, and
// take the updates there. When the factorization comes near a bundle, that returns and the host's front
// grows:
//
//     0     last_done     host_front                        host_tail      last_tile
//     | factored | host's front | card 1 | card 2 | card 1 | ... | host's tail |
//
// While the cards cannot hold all of the middle, each has one bundle and gets the next when that has
// returned; it then starts again with panel 0. Once they can, the rest is dealt out in turns and stays: the
// zebra.
//
// The stage of a column, or of a tile of Cholesky, counts its updates. While a thread or a card has it, the
// table holds the complement. The host keeps a card's columns as they were before any update, so it can take
// over from a card that has failed by setting their stages to 0.
//
// Columns and panels count from 0, cards from 1. All of this is for one thread at a time: see `scheduling`.
#pragma once

#include <optional>

#include "base/team.hpp"
#include "lapack/kernel/hybrid/hybrid.hpp"
#include "offload/settings.hpp"

namespace lapack::hybrid {

// A card has room for six factored panels. The first three stay for good, the later ones pass through a ring.
inline constexpr idx factor_slots = 6, fixed_slots = 3;

// The card runs, and has a share of the work and a speed.
bool takes_part(int device);

struct ao_card_record {
  int device;
  double device_memory, peak_flops;
  idx capacity;  // in tile columns

  static constexpr idx retired = -1;
  idx holder = 0, dropper_thread = 0;  // 1 + the thread that drives it, and that sends it panels; or 0

  Span* bundles = nullptr;
  idx bundle_count = 0, bundles_sent = 0, bundle_cursor = 1;  // the last is the next to return, from 1
  bool zebra_card = false;                                    // it holds all its bundles at once
  idx resident_columns = 0, copyback_slot = 0;                // how many it holds, and where they begin
  idx applied = 0;                                            // their stage

  idx factors_dropped = 1;
  idx factor_in_slot[factor_slots]{};
  idx loads = 0;  // how often the ring was emptied

  bool has_bundle() const { return bundle_cursor <= bundle_count; }
  Span bundle() const { return bundles[bundle_cursor - 1]; }
  // Of the panel that it applies next, or -1.
  idx factor_slot() const;
  void empty_ring();
};

struct ao_task {
  bool idle = true, finished = false, card_task = false;
  bool awaits_card = false;     // idle, and a card that has more to do is still busy
  idx column = -1, tile_k = 0;  // Cholesky: the tile in row tile_k of that column of L
  idx stage = -1;               // the thread raises it, the commit stores it
  idx adopted_card = 0;         // the thread sends it panels after its task
};

// One panel on its way into a slot of a card.
struct Drop {
  idx factor, slot, load;
};

class ao_dag_context {
 public:
  // `by_tiles` for Cholesky, whose host tasks are tiles; those of LU and QR are whole columns.
  ao_dag_context(idx m, idx n, idx lda, const Tuning& tuning, bool by_tiles);
  ~ao_dag_context();
  ao_dag_context(const ao_dag_context&) = delete;
  ao_dag_context& operator=(const ao_dag_context&) = delete;
  // False without memory.
  explicit operator bool() const { return column_stage_; }

  const idx m, n, lda, nb, tile_count, last_tile;
  Tuning tuning;

  idx cards() const { return cards_; }
  ao_card_record& card(idx k) { return card_records_[k - 1]; }
  // The columns of the matrix in a tile column.
  Span span(idx column) const { return {column * nb, min(nb, m - column * nb)}; }

  // --- distribution.cpp: in the order of their use. The first two return 0 or a Refusal ---
  idx add_cards(int single_precision = 0);
  idx distribute();  // once the capacities are set
  void deal_zebra();
  // A series of bundles goes to a card: 0 for `index` starts it, and -1 comes back with its last bundle.
  Span next_to_send(idx k, idx& index);
  void mark_sent(idx k, Span bundle);
  Span next_to_return(idx k);
  void mark_column_back(idx k, idx column);
  void mark_back(idx k, Span bundle);
  void give_next_bundle();  // to reload_card; it retires if there is none
  void copy_stages_to_tiles(Span columns);

  // --- schedule.cpp ---
  void first_column_is_done();
  void get_task(ao_task& task, idx thread);
  idx get_cards(ao_task& task, idx thread);  // 0 or a Refusal
  void get_tile(ao_task& task);
  void commit_tile(const ao_task& task);
  void commit_host_task(ao_task& task);
  void commit_cards(idx thread);
  // The next panel below `end` for which a card has room.
  std::optional<Drop> next_drop(idx k, idx end, bool also_while_loading = false);
  void record(idx k, const Drop& drop);
  // A card has failed: all of them give up their columns.
  void do_without_cards() { cards_failed_ = true; }

  idx copyback_card = 0, reload_card = 0;  // whose bundle is returning, and who then gets the next; or 0

 private:
  idx unassigned() const { return host_tail_ - 1 - last_assigned_column_; }
  idx give(idx k, idx width);
  void level_the_cards(const idx* order, idx* given);
  void retire(idx k);
  void retire_free_cards();
  bool needs_service(idx k);
  void get_column(ao_task& task);
  bool is_ready(idx j, idx k) const;
  idx& tile(idx j, idx k) const { return tile_stage_[j * (2 * tile_count - j - 1) / 2 + k]; }

  idx *column_stage_ = nullptr, *column_owner_ = nullptr, *tile_stage_ = nullptr;
  Span* all_bundles_ = nullptr;
  ao_card_record card_records_[offload::most_cards]{};
  idx cards_ = 0, active_cards_ = 0, total_capacity_ = 0;
  idx last_done_column_ = 0, host_front_ = 0, host_tail_ = 0, last_assigned_column_ = 0;
  bool zebra_mode_ = false, cards_failed_ = false;
};

// The scheduler's lock. No transfer, kernel or handler runs under it.
template <class Body>
void scheduling(Body body) {
#pragma omp critical(jorv_lapack_hybrid)
  body();
}

}  // namespace lapack::hybrid
