#include "lapack/base/check.hpp"

namespace lapack {

Info first_wrong(std::string_view name, std::initializer_list<Test> tests, Report& report) {
  for (const Test& test : tests) {
    if (!test.wrong) continue;
    const std::int32_t position = test.position;
    report(name.data(), &position, static_cast<std::int32_t>(name.size()));
    return -position;
  }
  return 0;
}

}  // namespace lapack
