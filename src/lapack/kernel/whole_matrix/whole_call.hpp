// A whole LAPACK routine on one card: its arrays go there, one task runs, and the results come back. These
// calls open no frame and take no lock, so an earlier offloaded call must have started the cards.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "lapack/base/check.hpp"

namespace lapack::whole {

// A result could not be read back, and the caller's arrays may hold a part of it.
inline constexpr idx card_unreachable = -1024;

// Beyond the rows, a multiple of 64, and not within 256 above a multiple of 8192.
constexpr idx card_ld(idx rows) {
  idx ld = round_down(rows, 64) + 64;
  if (ld % 8192 < 256) ld += 256;
  return ld % 8192 < 7936 ? ld + 512 : ld;
}

enum Travel { Sent = 1, Returned = 2, Both = Sent | Returned };

// An array of doubles or of integers. Only its rows x columns travel; on the card it has `room` elements.
struct Operand {
  Travel travel{};
  void* p = nullptr;
  idx rows = 0, columns = 0, ld = 0;
  idx ld_on_card = 0, room = 0;
  bool is_query = false;
};

// The card's arguments: eight bytes for each number, and for one or two letters.
struct Arguments {
  template <class... Slot>
  Arguments(Slot... given) : slots{given...}, count(sizeof...(given)) {}
  std::array<std::int64_t, 7> slots;
  int count;
};

struct Call {
  const char* name;
  bool is_large;  // enough to be worth its transfers
  Arguments arguments;
  std::array<Operand, 6> operands;  // INFO follows the last
  int length_position = 0;          // the card's complaint about this argument is reported as its failure

  double efficiency = 0.5;  // of the card, as a fraction of its peak rate
  // At most, for each n^3 or m n min(m, n) of its largest operand, at the pace of the workers that
  // Card::seconds_for knows.
  double operations = 4;
  bool host_answers_complaints = false;
  bool must_fit_usable_memory = false;
  // Where these are larger than the first operand, A, the card gets [A 0; 0 I].
  idx padded_rows = 0, padded_columns = 0;
};

// By its size, and by the rates of the card and the host.
bool pays(std::int32_t device, const Call& call);
// INFO; or nothing, when the host must do the call, and then nothing was touched.
std::optional<Info> run(std::int32_t device, const Call& call);

}  // namespace lapack::whole
