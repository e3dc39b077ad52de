// Threads of this process that wait for one another's processors.
#pragma once

#include <cstdint>

namespace platform {

// Where a thread runs. One that is late has a number, and a processor that isn't known; the others have 0.
struct Place {
  std::int32_t thread = 0, processor = -1;
};
Place own_place();  // with the number

// Enters where the late threads run or wait to run; -1 for those that sleep, and those of other processes.
void find_late(Place* places, std::int32_t count);
// Then each of them whose processor is that of another thread here moves to a free one. Afterwards it may run
// wherever it might before. Tells whether any has moved.
bool place_apart(Place* places, std::int32_t count);

// Threads of all programs that run or wait to run, 0 when the system doesn't tell; and on how many
// processors.
std::int32_t count_runnable();
std::int32_t count_processors();

// How many filters look at what the calling thread asks of the system. They may end the process for moving a
// thread, and none is ever taken away. -1 when the system doesn't tell, or moves no threads.
std::int32_t count_filters();

}  // namespace platform
