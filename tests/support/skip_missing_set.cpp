// Linked to the tests that ctest runs again with a kernel set forced: where the processor lacks that set, the
// program ends with the status that ctest reports as skipped.
#include <cstdlib>

#include "support/set_names.hpp"

__attribute__((constructor)) static void skip_missing_set() {
  if (const char* code = std::getenv("JORV_DEBUG_CPU_TYPE"); code && !code_runs(std::atoi(code)))
    std::_Exit(77);
}
