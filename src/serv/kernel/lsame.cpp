#include "serv/utilities.hpp"

namespace serv {

int64_t lsame(const char* a, const char* b) {
  const auto upper = [](char c) { return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c; };
  return upper(*a) == upper(*b);
}

}  // namespace serv
