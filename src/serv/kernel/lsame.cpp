#include "base/letters.hpp"
#include "serv/utilities.hpp"

namespace serv {

int64_t lsame(const char* a, const char* b) { return upper(*a) == upper(*b); }

}  // namespace serv
