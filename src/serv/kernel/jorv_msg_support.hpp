#pragma once

#include <array>

#include "serv/services.hpp"

namespace serv {

struct Message {
  int32_t number;
  int32_t kind;      // 1 a plain line, 2 a warning, 4 an error
  const char* text;  // a printf format
};
extern const std::array<Message, 1406> message_table API("jorv_msgtab");  // by number

// Whether a translated printf format reads the same values as the built-in one.
bool same_conversions(const char* translated, const char* built_in);

}  // namespace serv
