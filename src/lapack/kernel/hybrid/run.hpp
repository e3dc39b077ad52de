// One course for the three scheduled factorizations. A Routine tells what its steps are:
//
//   double reserved()                          doubles of a card's memory that are not for tile columns
//   idx extra()                                those that it puts behind them
//   bool first_panel()                         false, here and in the next, when the work has to end
//   bool work(ao_task&, Worker)                a host task; raises its stage
//   bool load(site, card)                      the card's bundles from its cursor on; false for a failure
//   bool send_factor(site, factor, slot)
//   bool apply(site, card, slot)               starts the card on its next panel
//   bool fetch(Card, column, place)            one tile column; a failure leaves the host's as it was.
//                                              The only one that takes the device layer's lock itself
#pragma once

#include "lapack/base/worker.hpp"
#include "lapack/kernel/hybrid/transfers.hpp"
#include "serv/helpers.hpp"
#include "serv/waiting.hpp"

namespace lapack::hybrid {

// A card's one buffer: the slots for panels, the tile columns, and what else the routine needs.
struct Site {
  Card card;
  Handle slots, columns, extra;
};

// The status of a call that the host's own routine has served.
inline idx of_the_host(Info result, idx& info) {
  info = max<idx>(0, result);
  return result;
}

// For threads that take their tasks from a table under a lock. One that found no task need not ask again
// before another task is committed, and so keeps away from the lock:
//
//   while (!commits.stopped()) {
//     under the lock: seen = commits.count(had a task); commit it; claim the next;
//     if (there was none) commits.wait(seen); else if (!run(task)) commits.stop();
//   }
class alignas(64) Commits {
 public:
  // Under the lock. Returns the commits so far, with `one_more` if it is true.
  idx count(bool one_more) {
    if (!one_more) return count_;
    const idx now = ++count_;
    bell_.ring();
    return now;
  }
  void wait(idx seen) {
    bell_.wait([&] { return count_ != seen || stopped_; });
  }
  // No more tasks will be committed: all waits end.
  void stop() {
    stopped_ = true;
    bell_.ring();
  }
  bool stopped() const { return stopped_; }

 private:
  std::atomic<idx> count_ = 0;
  std::atomic<bool> stopped_ = false;
  Bell bell_;
};

template <class Routine>
class HybridRun {
 public:
  HybridRun(ao_dag_context& dag, Routine& routine) : dag_(dag), routine_(routine) {}

  // Everything that can be refused: 0, or a Refusal with nothing touched.
  idx prepare() {
    if (!dag_) return NoHostMemory;
    if (const idx refused = dag_.add_cards()) return refused;
    for (idx k = 1; k <= dag_.cards(); ++k) dag_.card(k).capacity = capacity(dag_.card(k).device_memory);
    if (const idx refused = dag_.distribute()) return refused;
    for (idx k = 1; k <= dag_.cards(); ++k)
      if (dag_.card(k).has_bundle() && !take_buffer(k)) return NoCardMemory;
    for (idx k = 1; k <= dag_.cards(); ++k)
      if (dag_.card(k).has_bundle() && !load(k)) return SendFailed;
    return 0;
  }

  // False when the routine ended the work.
  bool factor(idx parts) {
    if (!routine_.first_panel()) return false;
    dag_.first_column_is_done();
    for (idx k = 1; k <= dag_.cards(); ++k)
      if (dag_.card(k).has_bundle() && !routine_.send_factor(sites_[k], 0, 0)) dag_.do_without_cards();
    const double work = double(dag_.m) * double(dag_.n) * double(dag_.n) / 3;
    parallel(parts, work, [&](Team part) { take_tasks(part.rank); });
    return !commits_.stopped();
  }

 private:
  idx capacity(double bytes) const {
    const double column = double(dag_.nb) * double(dag_.lda);
    const double fitting = (bytes / sizeof(double) - routine_.reserved()) / column;
    const idx usable = (idx(fitting) - factor_slots) * dag_.tuning.memory_percent / 100;
    return min(usable, dag_.tile_count + 1);
  }

  bool take_buffer(idx k) {
    const Card card{dag_.card(k).device};
    const idx column = dag_.nb * dag_.lda, slots = factor_slots * column,
              columns = dag_.card(k).capacity * column;
    if (!buffers_[k].take(card, slots + columns + routine_.extra(), 1)) return false;
    const Handle first = buffers_[k].handle();
    sites_[k] = {card, first, first + sizeof(double) * slots, first + sizeof(double) * (slots + columns)};
    return true;
  }

  void take_tasks(idx thread) {
    for (ao_task task; !task.finished && !commits_.stopped();) {
      idx seen;
      scheduling([&] {
        const bool had_one = !task.idle;
        if (task.card_task) dag_.commit_cards(thread);
        else dag_.commit_host_task(task);
        dag_.get_task(task, thread);
        // What this thread got may come from cards that have just given up, and then there is more.
        seen = commits_.count(had_one || !task.idle);
      });
      if (task.card_task) serve_cards(thread);
      else if (!task.idle && !routine_.work(task, {thread, true})) return commits_.stop();

      const bool minds_a_card = task.awaits_card || task.adopted_card != 0;
      drop(task);
      if (task.idle && minds_a_card) platform::yield();
      else if (task.idle && !task.finished) commits_.wait(seen);
    }
  }

  void drop(ao_task& task) {
    const auto send = [&](idx k, const Drop& d) { return routine_.send_factor(sites_[k], d.factor, d.slot); };
    drop_factors(dag_, task, send, dag_.last_tile);
  }

  // A copy, since other threads add bundles and record panels.
  ao_card_record card(idx k) const {
    ao_card_record copy;
    scheduling([&] { copy = dag_.card(k); });
    return copy;
  }

  void serve_cards(idx thread) {
    for (idx k = 1; k <= dag_.cards(); ++k) {
      bool held, returning;
      scheduling([&] { held = dag_.card(k).holder == thread + 1, returning = dag_.copyback_card == k; });
      if (held && !(returning ? bring_back(k) && reload(k) : apply(k)))
        scheduling([&] { dag_.do_without_cards(); });
    }
  }

  bool apply(idx k) {
    const ao_card_record c = card(k);
    return on_the_device([&] { return routine_.apply(sites_[k], c, c.factor_slot()); });
  }

  // Column by column, so that a failure loses none that is back, and the team can start on the first.
  bool bring_back(idx k) {
    Span bundle;
    scheduling([&] { bundle = dag_.next_to_return(k); });
    const ao_card_record c = card(k);
    for (idx i = 0; i < bundle.n; ++i) {
      const CardMat place = column_slot(sites_[k].columns, dag_.lda, dag_.nb, c.copyback_slot + i);
      // With no update applied the host has the column as it is.
      if (c.applied > 0 && !routine_.fetch(sites_[k].card, bundle.from + i, place)) return false;
      scheduling([&] {
        dag_.mark_column_back(k, bundle.from + i);
        commits_.count(true);
      });
    }
    scheduling([&] { dag_.mark_back(k, bundle); });
    return true;
  }

  bool reload(idx k) {
    bool more;
    scheduling([&] {
      if (dag_.reload_card == k) dag_.give_next_bundle();
      more = dag_.reload_card == k;
    });
    return !more || (load(k) && apply(k));
  }

  bool load(idx k) {
    scheduling([&] {
      for (idx index = 0; index >= 0;) dag_.mark_sent(k, dag_.next_to_send(k, index));
    });
    const ao_card_record c = card(k);
    return on_the_device([&] { return routine_.load(sites_[k], c); });
  }

  ao_dag_context& dag_;
  Routine& routine_;
  offload::CardBuffer buffers_[offload::table_size];
  Site sites_[offload::table_size]{};
  Commits commits_;
};

}  // namespace lapack::hybrid
