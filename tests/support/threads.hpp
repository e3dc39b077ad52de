// How many threads the library has in a test. CI runs the unit tests that include this under the thread
// sanitizer too, so there they should take seconds: `unit_threads`, which takes minutes, does without.
#pragma once

#include "serv/services.hpp"

// As many as are asked for, on any machine.
inline void use_threads(int count) {
  serv::set_dynamic(0);
  serv::set_num_threads(count);
}
