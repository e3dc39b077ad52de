// The library through which programs take turns on the cards.
#include <cstring>

#include "control.hpp"

namespace {

coprocessor::Reservations& state = *new coprocessor::Reservations;

struct Request {
  int wanted;
  char rest[132];
};

}  // namespace

extern "C" {

coprocessor::Reservations* coprocessor_reservations() { return &state; }

int YSELTryReserve(int count, const int* cards, const Request* requests, const char* owner) {
  ++state.tries;
  state.last_requests.assign(count, -1);
  for (int i = 0; i < count; ++i) state.last_requests.at(cards[i]) = requests[i].wanted;
  if (state.refuse || std::strcmp(owner, "JORV") != 0) return 1;
  return state.held += count, 0;
}

int YSELRelease(int count, const int*, const Request*, const char*) { return state.held -= count, 0; }

// These two would wait for the cards, which no offloaded call may do.
int YSELReserve(int, const int*, const Request*, const char*) { return 1; }
int YSELReservePartial(int, const int*, const Request*, const char*) { return 1; }
}
