#include "lapack/base/check.hpp"

namespace lapack {

Info first_wrong(std::string_view name, std::initializer_list<Test> tests, serv::XerblaHandler handler) {
  for (const Test& test : tests) {
    if (!test.wrong) continue;
    serv::report(handler, name, test.position);
    return -test.position;
  }
  return 0;
}

}  // namespace lapack
