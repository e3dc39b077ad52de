// Whether a large call goes to coprocessors. The drivers ask here; nothing takes their work yet.
#pragma once

#include "base/views.hpp"

inline bool offloaded(const char* /*routine*/, idx /*m*/, idx /*n*/, idx /*k*/ = 0) { return false; }
