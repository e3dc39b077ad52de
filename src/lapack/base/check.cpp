#include "lapack/base/check.hpp"

#include <utility>

namespace lapack {
namespace {

__attribute__((tls_model("initial-exec"))) constinit thread_local Watcher* watcher = nullptr;

bool watches(const Watcher* w, std::string_view name) {
  return w && (w->routine.empty() || w->routine == name);
}

INLINE Info report_wrong(std::string_view name, std::initializer_list<Test> tests,
                         serv::XerblaHandler handler) {
  idx more = 0;  // than LWORK can tell; what stands behind it can still be wrong
  for (const Test& test : tests) {
    if (test.found == 0) continue;
    if (needs_more(test.found)) {
      more = test.found;
      continue;
    }
    Watcher* const held = std::exchange(watcher, nullptr);  // the handler may call any routine
    serv::report(handler, name, int(test.found));
    watcher = watches(held, name) ? nullptr : held;
    return -test.found;
  }
  return more;
}

}  // namespace

void watch_checks(Watcher* next) { watcher = next; }

Info first_wrong(std::string_view name, std::initializer_list<Test> tests, serv::XerblaHandler handler) {
  if (const Info wrong = report_wrong(name, tests, handler)) return wrong;
  if (!watches(watcher, name)) return 0;
  Watcher& own = *std::exchange(watcher, nullptr);
  return own.passed(own) ? 0 : checked;
}

Info first_wrong_so_far(std::string_view name, std::initializer_list<Test> tests) {
  const Info wrong = report_wrong(name, tests, serv::xerbla);
  if (watches(watcher, name)) watcher->routine = name;
  return wrong;
}

}  // namespace lapack
