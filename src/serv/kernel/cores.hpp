#pragma once

#include "platform/platform.hpp"
#include "serv/services.hpp"

namespace serv {

using platform::Cores;

// Moves this thread to every processor that it may use and reads where that one sits. All -1 if there was
// none.
Cores visit_processors();

const Cores& cores();  // counted at the first call; all -1 when nobody can tell

}  // namespace serv
