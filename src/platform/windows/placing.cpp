// Threads stay where the system puts them.
#include "platform/placing.hpp"

namespace platform {

Place own_place() { return {}; }
void hold_apart(Place*, std::int32_t) {}
void release(const Place&) {}
void release_elsewhere(const Place&) {}
std::int32_t count_runnable() { return 0; }
std::int32_t count_processors() { return 1; }
std::int32_t own_clock() { return 0; }
bool is_going(std::int32_t) { return false; }
std::int32_t count_filters() { return -1; }

}  // namespace platform
