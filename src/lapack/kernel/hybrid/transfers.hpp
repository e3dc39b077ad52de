// What the hybrid factorizations tell a card, and how factored panels get there.
#pragma once

#include <bit>

#include "lapack/kernel/hybrid/schedule.hpp"
#include "offload/card.hpp"

namespace lapack::hybrid {

using offload::Card, offload::CardMat, offload::Handle;

// The device layer takes one thread at a time.
template <class Call>
bool on_the_device(Call call) {
  bool done;
#pragma omp critical(jorv_ueaa_ts)
  done = call();
  return done;
}

// --- arguments of the workers; each letter and each integer takes a slot ---

struct worker_arg_block {
  std::int64_t slots[32];

  void put(int first, std::initializer_list<std::int64_t> values) {
    for (const std::int64_t value : values) slots[first++] = value;
  }
};
static_assert(sizeof(worker_arg_block) == 256);

inline idx dlarfb_host_pack(worker_arg_block* block, char side, char trans, char direct, char storev, idx m,
                            idx n, idx k, idx ldv, idx ldt, idx ldc, idx ldwork) {
  block->put(0, {side, trans, direct, storev, m, n, k, ldv, ldt, ldc, ldwork});
  return 0;
}

// The card updates its bundles `first` to `last`, from 1; beta is the factor of what it had.
inline idx dpotrf_host_pack(worker_arg_block* block, idx first, idx last, idx nb, char transa, char transb,
                            char uplo, idx m, idx width, idx lda, idx ldb, idx ldc, double beta) {
  block->put(0, {uplo, transa, transb, nb, m, width, lda, ldb, ldc, last, first});
  block->put(16, {std::bit_cast<std::int64_t>(beta)});
  return 0;
}

// --- panels; `slots` is where a card's first slot begins. Rows that a card never reads stay at home ---

inline CardMat column_slot(Handle slots, idx lda, idx nb, idx slot) {
  return CardMat{slots, lda}.from(1, slot * nb + 1);
}
// The slots of an upper Cholesky factor are blocks of rows.
inline CardMat cholesky_slot(Uplo uplo, Handle slots, idx lda, idx nb, idx slot) {
  return uplo == Lower ? column_slot(slots, lda, nb, slot)
                       : CardMat{slots, factor_slots * nb}.from(slot * nb + 1, 1);
}

inline bool send_rows(Card card, Span rows, Span columns, CMat a, CardMat to) {
  return card.send(NoTrans, rows.n, columns.n, a.from(rows.from + 1, columns.from + 1),
                   to.from(rows.from + 1, 1));
}
inline bool send_words(Card card, idx count, const void* from, Handle to) {
  return offload::write(count, 1, from, count, to, count, 8, card.device) == 0;
}

inline bool send_cholesky_panel(Card card, Uplo uplo, idx n, CMat a, Span panel, CardMat slot) {
  const Span rest{panel.end(), n - panel.end()};
  if (uplo == Lower) return send_rows(card, rest, panel, a, slot);
  // The other slots lie between its columns, so these gaps must be kept.
  return offload::write(panel.n, rest.n, &a(panel.from + 1, rest.from + 1), a.ld,
                        slot.from(1, rest.from + 1).handle, slot.ld, sizeof(double), card.device) == 0;
}
// `pivots` has room for those of all panels.
inline bool send_lu_panel(Card card, idx m, CMat a, Array<const idx> ipiv, Span panel, CardMat slot,
                          Handle pivots) {
  return send_rows(card, {panel.from, m - panel.from}, panel, a, slot) &&
         send_words(card, panel.n, &ipiv(panel.from + 1), pivots + sizeof(idx) * panel.from);
}
inline bool send_qr_panel(Card card, idx m, CMat a, const double* t, Span panel, CardMat slot, Handle its_t) {
  return send_rows(card, {panel.from, m - panel.from}, panel, a, slot) &&
         send_words(card, panel.n * panel.n, t, its_t);
}

// Sends the task's adopted card all the panels below `end` that it has room for, by send(card, drop), and
// ends the adoption. False when a transfer has failed.
template <class Send>
bool drop_factors(ao_dag_context& dag, ao_task& task, Send send, idx end, bool also_while_loading = false) {
  const idx k = task.adopted_card;
  bool sent = true;
  for (std::optional<Drop> drop; task.adopted_card != 0;) {
    scheduling([&] {
      if (!sent) dag.do_without_cards();
      else if (drop) dag.record(k, *drop);
      drop = dag.next_drop(k, end, also_while_loading);
      if (!drop) dag.card(k).dropper_thread = task.adopted_card = 0;
    });
    if (drop) sent = on_the_device([&] { return send(k, *drop); });
  }
  return sent;
}

}  // namespace lapack::hybrid
