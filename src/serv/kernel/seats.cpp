#include "serv/kernel/seats.hpp"

#include <algorithm>

#include "platform/placing.hpp"
#include "platform/runtime.hpp"

namespace {

constinit Seats seats;

std::int32_t first_filters() {
  static const std::int32_t filters = platform::count_filters();
  return filters;
}

}  // namespace

void Seats::allow() { first_filters(); }
void Seats::forget() { seats.taken_ = false, seats.changed_hands_ = 0; }

// In a region of the program its helpers run that, and what they start would inherit the one processor.
Seats* Seats::take(idx threads) {
  constexpr Ticks Minute = 60000 * Millisecond;
  const Ticks changed = seats.changed_hands_, age = ticks() - changed;  // below zero if the clock went back
  if (runtime::omp_get_level() > 0 || (changed != 0 && age >= 0 && age < Minute)) return nullptr;
  if (first_filters() < 0 || platform::count_filters() != first_filters()) return nullptr;
  if (seats.taken_.exchange(true, std::memory_order_acquire)) return nullptr;
  seats.held_ = min(threads, Most);
  platform::Place places[Most];
  places[0] = platform::own_place();
  const bool known = seats.seats_[0].thread.exchange(0, std::memory_order_relaxed) == places[0].thread;
  // Those of another caller, or of the process that forked this one, are not this thread's to move.
  for (idx i = 1; !known && i < Most; ++i) seats.seats_[i].thread.store(0, std::memory_order_relaxed);
  for (idx i = 1; known && i < seats.held_; ++i) {
    Seat& seat = seats.seats_[i];
    places[i] = {seat.thread.exchange(0, std::memory_order_relaxed),
                 seat.processor.load(std::memory_order_relaxed)};
  }
  platform::hold_apart(places, static_cast<std::int32_t>(seats.held_));
  for (idx i = 1; i < seats.held_; ++i) {
    seats.seats_[i].processor.store(places[i].processor, std::memory_order_relaxed);
    seats.seats_[i].held.store(places[i].thread, std::memory_order_relaxed);
  }
  return &seats;
}

// Mostly it is this thread that was held.
void Seats::sit(Team self) {
  if (self.rank >= Most) return;
  Seat& seat = seats_[self.rank];
  const platform::Place own = platform::own_place();
  const platform::Place held{seat.held.exchange(0), seat.processor};
  seat.thread.store(own.thread, std::memory_order_relaxed);
  seat.processor = own.processor;
  if (held.thread == 0) return;
  platform::release(held);
  if (held.thread != own.thread) changed_hands_ = ticks();
}

// To wake up takes some 0.3 ms, and the region lasts until then anyway.
void Seats::release_late() {
  const auto all_came = [&] {
    return std::none_of(seats_, seats_ + held_,
                        [](const Seat& seat) { return seat.held.load(std::memory_order_relaxed) != 0; });
  };
  soon(all_came, Bell::Usual);
  for (idx i = 1; i < held_; ++i) {
    const std::int32_t processor = seats_[i].processor.load(std::memory_order_relaxed);
    const std::int32_t held = seats_[i].held.exchange(0, std::memory_order_relaxed);
    if (held != 0) platform::release_elsewhere({held, processor});
  }
}
void Seats::leave() { taken_.store(false, std::memory_order_release); }
