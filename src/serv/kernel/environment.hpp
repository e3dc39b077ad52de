#pragma once

#include <optional>

namespace serv {

// The whole number that a variable's text begins with (0 if none), or nothing when it is unset or too long.
std::optional<long> number_setting(const char* name);

}  // namespace serv
