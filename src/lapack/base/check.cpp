#include "lapack/base/check.hpp"

#include <utility>

namespace lapack {
namespace {

// The routine that is to end behind its checks; an empty name stands for the next one that checks anything.
__attribute__((tls_model("initial-exec"))) constinit thread_local const char* ends_behind_checks = nullptr;

}  // namespace

void end_behind_checks(bool yes) { ends_behind_checks = yes ? "" : nullptr; }

Info first_wrong(std::string_view name, std::initializer_list<Test> tests, serv::XerblaHandler handler) {
  const char* const asked = std::exchange(ends_behind_checks, nullptr);  // the handler may call any routine
  const bool ends = asked && (*asked == 0 || name == asked);
  Info info = ends ? checked : 0;
  for (const Test& test : tests) {
    if (!test.wrong) continue;
    serv::report(handler, name, test.position);
    info = -test.position;
    break;
  }
  if (!ends) ends_behind_checks = asked;
  return info;
}

Info first_wrong_so_far(std::string_view name, std::initializer_list<Test> tests) {
  const Info info = first_wrong(name, tests);
  if (info != checked) return info;
  ends_behind_checks = name.data();
  return 0;
}

}  // namespace lapack
