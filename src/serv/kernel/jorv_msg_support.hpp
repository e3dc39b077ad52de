#pragma once

namespace serv {

// Whether a translated printf format reads the same values as the built-in one.
bool same_conversions(const char* translated, const char* built_in);

}  // namespace serv
