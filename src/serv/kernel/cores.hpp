#pragma once

#include <cstdio>

#include "serv/services.hpp"

namespace serv {

struct Cores {
  int32_t logical, physical, packages;  // -1 while nobody can tell
};
// From the text of /proc/cpuinfo; all 0 when its numbers contradict each other.
Cores read_cpuinfo(std::FILE* text);
// Moves this thread to every processor that it may use and reads where that one sits.
Cores visit_processors();

const Cores& cores();  // counted at the first call

}  // namespace serv
