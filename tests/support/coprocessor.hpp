// Tests with simulated cards (tests/coprocessor), for programs with "offload" in their name. Offload settles
// everything at its first use, so each case runs in a child, and the program itself calls no routine.
//
// Every failure of a card ends in a right result too: a test without a fault also asks which workers ran.
#pragma once

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>

#include "coprocessor/control.hpp"
#include "offload/frame.hpp"
#include "offload/patience.hpp"
#include "support/system.hpp"

namespace coprocessor {

using Variables = std::vector<std::string>;

// The function that tells a library's record. Once the library is loaded from its place, the one under test
// finds it by its name.
template <class Record>
auto load(const std::string& file, const char* function) {
  void* library = dlopen((COPROCESSOR_FOLDER "/" + file).c_str(), RTLD_LAZY);
  if (!library) std::puts(dlerror()), std::abort();
  return reinterpret_cast<Record* (*)()>(dlsym(library, function));
}
inline Control& control() {
  static const auto record = load<Control>("libhul_host.so.0", "coprocessor_control");
  return *record();
}
inline Reservations& reservations() {
  static const auto record = load<Reservations>("libquenta.so.5", "coprocessor_reservations");
  return *record();
}
inline Counters& counters() { return control().counters; }

inline int failures() {
  return testing::UnitTest::GetInstance()->current_test_info()->result()->total_part_count();
}

// Runs `body`, with its expectations, in a child that has only these variables.
template <class Body>
void alone(const Variables& variables, Body body) {
  std::fflush(stdout);
  const auto judge = [&] {
    const int before = failures();
    body();
    std::fflush(stdout);
    return std::vector<int>{failures() - before};
  };
  // The usual time is too short for some bodies on a busy machine.
  const std::vector<int> failed = in_child(variables, judge, 600);
  EXPECT_EQ(failed, std::vector<int>{0}) << "with " << testing::PrintToString(variables);
}

// Offload on, and a team of that size whatever the machine. Later variables replace earlier ones.
inline Variables enabled(int threads, const Variables& more = {}) {
  Variables all{"JORV_ORQ_ENABLE=1", "JORVROOT=" COPROCESSOR_FOLDER, "JORV_DYNAMIC=FALSE",
                "OMP_WAIT_POLICY=passive", "JORV_NUM_THREADS=" + std::to_string(threads)};
  all.insert(all.end(), more.begin(), more.end());
  return all;
}

// Starts the cards now, so that the counters show only what follows.
inline void start_cards() {
  offload::Context call;
  EXPECT_EQ(offload::enter(&call, "START"), 0);
  offload::leave(&call);
  counters() = {};
}

// Nothing may be left of them, whatever has failed.
inline void stop_cards() {
  offload::finalize();
  const Control& c = control();
  EXPECT_EQ(c.violations, std::vector<std::string>{});
  EXPECT_EQ((std::vector{c.processes, c.pipelines, c.device_buffers, c.host_buffers}), std::vector<int>(4));
}

// The same as `alone`, with these cards attached and offload enabled.
template <class Body>
void with_cards(const Setup& setup, int threads, const Variables& variables, Body body) {
  alone(enabled(threads, variables), [&] {
    // On a busy machine a healthy card may take many seconds. Tests of late ones are less patient.
    offload::usual_patience = 600;
    control().setup = setup;
    body();
    stop_cards();
  });
}

// How often that worker ran since the last question. No call may have failed, and no memory be left but
// pools.
inline int clean_tasks(const std::string& worker) {
  EXPECT_EQ(counters().failed_calls, 0);
  EXPECT_EQ(control().violations, std::vector<std::string>{});
  int pools = 0;
  for (int card = 1; card <= offload::card_count(); ++card)
    pools += offload::memory_limit(card) != offload::no_limit;
  EXPECT_LE(control().device_buffers, pools);
  return std::exchange(counters().tasks[worker], 0);
}

// Whether the cards may have refused work: a call failed, or was so slow on a busy machine that it seemed to.
inline bool has_failed() { return counters().faults > 0 || offload::running_cards() < offload::card_count(); }

// Makes call k = 1, 1 + stride, ... of `run` fail in each way, until it makes no such call, or transfer.
// `run` judges its own result, and is repeated on what is left of the cards. Returns the number of faults.
template <class Run>
int sweep_faults(Run run, int stride = 1) {
  const int before = failures();
  int faults = 0;
  Setup& setup = control().setup;
  const double patience = offload::usual_patience;
  for (const Fault fault : {Fault::Refuse, Fault::Tear, Fault::Die, Fault::Hang}) {
    const bool hangs = fault == Fault::Hang;
    const int step = hangs ? 4 * stride : stride;
    for (int k = 1, struck = 1; struck && failures() == before; k += step, faults += struck) {
      SCOPED_TRACE(testing::Message() << "fault " << int(fault) << " at call " << k);
      start_cards();
      if (hangs) offload::usual_patience = 0.05;  // on a busy machine other cards may then seem to hang too
      setup.fault = fault, setup.fault_at = k, ++setup.seed;
      run();
      struck = counters().faults > 0, setup.fault_at = 0;
      run();
      offload::usual_patience = patience;
      offload::Frame("NEXT");  // notes what has failed outside a frame
      if (hangs || offload::running_cards() < offload::card_count()) stop_cards();
    }
  }
  return faults;
}

}  // namespace coprocessor
