// How the BLAS and LAPACK tell an error handler what went wrong.
#pragma once

#include <string_view>

#include "serv/services.hpp"

namespace serv {

inline constexpr int not_enough_memory = 1089;  // a code for it; the small ones are positions of arguments

// Handlers in C print the name up to its null character, so it must be followed by one.
[[gnu::cold]] void report(XerblaHandler handler, std::string_view name, int code);

}  // namespace serv
