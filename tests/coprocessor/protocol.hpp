// Between the runtime and a device: a request, perhaps bytes; then an answer, perhaps bytes.
#pragma once

#include <cstdint>

namespace coprocessor {

struct Request {
  enum Kind : std::uint64_t {
    Greet,     // answers whether the worker library has its entry
    Allocate,  // `bytes`, all NaN; answers the address, or 0
    Free,      // at `address`
    Write,     // `bytes` follow, for `address`
    Read,      // `bytes` from `address` follow the answer
    Run,       // `count` regions and a message of `bytes` follow; the task is held for `polls`
    Poll,      // answers whether the oldest task has ended; then its Outcome follows, and it is forgotten
    Wait       // the same, but lets it start and gives it a millisecond
  } kind;
  std::uint64_t address = 0, bytes = 0, count = 0, polls = 0;
};

struct Region {
  std::uint64_t address, bytes;
};

struct Outcome {
  char answer[256];
  char complaint[128];  // empty when all was well
};

// The entry of the worker library.
using Entry = void(const Region* buffers, std::uint64_t count, const char* message, std::uint64_t bytes,
                   Outcome* outcome);

}  // namespace coprocessor
