// The 64-bit DLL with a simulated card. What offload decides is the same on Linux, and is tested there.
#include "coprocessor/control.hpp"
#include "support/child_rows.hpp"
#include "support/dense.hpp"
#include "support/dll.hpp"

namespace {

const Environment enabled{"JORV_ORQ_ENABLE=1",
                          "JORV_ORQ_THRESHOLDS_DGEMM=ALWAYS",
                          "JORV_ORQ_WORKDIVISION=0.5",
                          "JORV_DYNAMIC=FALSE",
                          "JORV_NUM_THREADS=4",
                          "OMP_WAIT_POLICY=passive",
                          "SINK_LD_LIBRARY_PATH=C:/nowhere;" COPROCESSOR_FOLDER "/lib/orq"};

void add_to_path(const std::string& folder) {
  char path[32768];
  GetEnvironmentVariableA("PATH", path, sizeof path);
  set_variable("PATH=" + std::string(path) + ";;" + folder);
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
    add_to_path("Z:" COPROCESSOR_FOLDER);  // so wine calls the root
    const bool right = dll::multiplies(320);
    if (coprocessor::Control* c = control())
      std::fprintf(stderr, "offloaded %d, failures %d", c->counters.tasks["jorv_blas_dgemm_ao_worker"] > 0,
                   int(c->counters.failed_calls + c->violations.size()));
    std::exit(!right);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "offloaded 1, failures 0");
}

// Judged by a product with a vector: A x = L (L' x).
TEST(Offload, EndsAFactorizationWhoseCardDies) {
  const auto ask = [] {
    set_variable("JORV_ORQ_MAX_MEMORY=100");  // it touches all that it gives: slow on a busy machine
    LoadLibraryA(COPROCESSOR_FOLDER "/hul_host.dll");
    control()->setup.fault_in = "dpotrf_worker", control()->setup.fault = coprocessor::Fault::Die;
    const int n = 6144;
    dense::Matrix a = dense::random(n, n), x = dense::random(n, 1, 2), b(n, 1);
    for (int i = 0; i < n; ++i) a(i, i) = 200;
    int info = -99;
    dll::call("dsymv", 'L', n, 1.0, a, n, x, 1, 0.0, b, 1);
    dll::call("dpotrf", 'L', n, a, n, &info);
    for (const char trans : {'T', 'N'}) dll::call("dtrmv", 'L', trans, 'N', n, a, n, x, 1);
    return Answers{info, dense::ratio(x - b, n * dense::norm(b)) < 30, int(control()->counters.faults),
                   int(control()->violations.size())};
  };
  check({{enabled, ask, {0, true, 1, 0}}});
}

TEST(Offload, TakesNoRuntimeFromTheCurrentFolder) {
  const auto ask = [] {
    SetCurrentDirectoryA(COPROCESSOR_FOLDER);
    add_to_path(".");
    return Answers{dll::multiplies(320), control() != nullptr};
  };
  check({{enabled, ask, {true, false}}});
}

}  // namespace
