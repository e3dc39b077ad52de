// The 64-bit DLL with a simulated card. What offload decides is the same on Linux, and is tested there.
#include <cmath>

#include "coprocessor/control.hpp"
#include "support/child_rows.hpp"
#include "support/dll.hpp"

namespace {

const Environment enabled{"JORV_ORQ_ENABLE=1",
                          "JORV_ORQ_THRESHOLDS_DGEMM=ALWAYS",
                          "JORV_ORQ_WORKDIVISION=0.5",
                          "JORV_DYNAMIC=FALSE",
                          "JORV_NUM_THREADS=4",
                          "OMP_WAIT_POLICY=passive",
                          "SINK_LD_LIBRARY_PATH=C:/nowhere;" COPROCESSOR_FOLDER "/lib/orq"};

void add_runtime_to_path() {
  char path[32768];
  GetEnvironmentVariableA("PATH", path, sizeof path);
  set_variable("PATH=" + std::string(path) + ";;" COPROCESSOR_FOLDER);
}

// Null unless somebody has loaded the runtime.
coprocessor::Control* control() {
  const HMODULE runtime = GetModuleHandleA("hul_host.dll");
  void* function =
      runtime ? reinterpret_cast<void*>(GetProcAddress(runtime, "coprocessor_control")) : nullptr;
  return function ? reinterpret_cast<coprocessor::Control* (*)()>(function)() : nullptr;
}

TEST(Offload, SharesAProductWithACardAndEndsIt) {
  const auto run = [] {
    for (const std::string& setting : enabled) set_variable(setting);
    add_runtime_to_path();
    const bool right = dll::multiplies(320);
    if (coprocessor::Control* c = control())
      std::fprintf(stderr, "offloaded %d, failures %d", c->counters.tasks["jorv_blas_dgemm_ao_worker"] > 0,
                   int(c->counters.failed_calls + c->violations.size()));
    std::exit(!right);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "offloaded 1, failures 0");
}

TEST(Offload, TakesNoRuntimeFromTheCurrentFolder) {
  const auto ask = [] {
    SetCurrentDirectoryA(COPROCESSOR_FOLDER);
    return Answers{dll::multiplies(320), control() != nullptr};
  };
  check({{enabled, ask, {true, false}}});
}

}  // namespace
