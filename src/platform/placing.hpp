// On which processors threads of this process wake up.
#pragma once

#include <cstdint>

namespace platform {

struct Place {
  std::int32_t thread = 0, processor = -1;  // that number and this one where they aren't known
};
Place own_place();

// For threads that sleep and will soon be woken: each after the first wakes up on a processor of its own, if
// possible the one it has here, and stays there until it is released. The others lose their number here. Who
// has been given other processors meanwhile keeps those.
void hold_apart(Place* places, std::int32_t count);
void release(const Place& held);
void release_elsewhere(const Place& held);  // one that waits there for a processor leaves it

// Threads of all programs that run or wait to run, 0 when the system doesn't tell; and on how many
// processors.
std::int32_t count_runnable();
std::int32_t count_processors();

// The clock of the calling thread, which others may ask. It goes only while the thread has a processor.
std::int32_t own_clock();
bool is_going(std::int32_t clock);

// How many filters look at what the calling thread asks of the system. They may end the process for moving a
// thread, and none is ever taken away. -1 when the system doesn't tell, or moves no threads.
std::int32_t count_filters();

}  // namespace platform
