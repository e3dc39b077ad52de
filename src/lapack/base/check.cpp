#include "lapack/base/check.hpp"

namespace lapack {

void report(Handler& handler, std::string_view name, int code) {
  const std::int32_t words[]{code, 0};  // a handler may read 32 bits or 64
  handler(name.data(), words, static_cast<std::int32_t>(name.size()));
}

Info first_wrong(std::string_view name, std::initializer_list<Test> tests, Handler& handler) {
  for (const Test& test : tests) {
    if (!test.wrong) continue;
    report(handler, name, test.position);
    return -test.position;
  }
  return 0;
}

}  // namespace lapack
