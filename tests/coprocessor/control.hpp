// A simulated coprocessor: stand-ins for the three libraries that offload loads at run time.
//
//   runtime.cpp      in the host's process: checks and counts each call, fails on demand, and asks the device
//   device.cpp       a process for each card: its memory, and a thread that runs tasks while transfers go on
//   worker/          the library in that process: computes with our public routines
//   reservation.cpp  lends the cards, or does not
//
// A test steers and watches them through the records below, between calls (tests/support/coprocessor.hpp).
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace coprocessor {

enum class Fault {
  Refuse,  // an error, and no effect; what was to be destroyed is destroyed all the same
  Tear,    // of a transfer half the bytes move, then an error
  Die,     // the device's process is killed
  Hang     // from now on no task ends, and other calls return only when the device's process is destroyed
};

struct Setup {
  int engines = 1;
  std::uint64_t memory = std::uint64_t{8} << 30;
  unsigned megahertz = 1000, threads = 64;  // as told to the library
  int real_threads = 1;                     // for processes that start from now on
  // Decides for each task whether it starts at once, or is held until it is waited for, polled a few times or
  // 2 ms old. So a result that is read too early, or operands that are replaced too early, make wrong
  // numbers.
  unsigned seed = 1;
  bool skip = false;          // no worker runs: NaN marks what came from a card
  std::int64_t fault_at = 0;  // the call that Counters::calls gives this number; to tear, the transfer
  std::string fault_in{};     // and the next call of the function, or start of the worker, of this name
  Fault fault = Fault::Refuse;
  // Each answer of the functions whose names begin so, or the end of each task of that worker, is late. A
  // call ends earlier when the device's process is destroyed.
  std::string late_in{};
  double late_seconds = 0;
  int late_engine = 0;
};

struct Counters {
  std::int64_t calls = 0;  // but for polls that answer "still running"
  std::int64_t transfers = 0, faults = 0, failed_calls = 0;
  std::int64_t bytes_to_device = 0, bytes_to_host = 0;
  std::int64_t transfers_during_task = 0;  // between its start and the wait that sees its end
  std::map<std::string, int> tasks;        // by the name of the worker
};

struct Control {
  Setup setup;
  Counters counters;
  int processes = 0, pipelines = 0, device_buffers = 0, host_buffers = 0;  // alive now
  // A wrong constant, a range outside its buffer, a dead object, a buffer destroyed under a task, a message
  // that the worker cannot make sense of.
  std::vector<std::string> violations;
  std::map<int, std::vector<char>> last_worker_message;  // by engine
  std::string library_folders;                           // as given to the last process
};

struct Reservations {
  bool refuse = false;
  int tries = 0, held = 0;
  std::vector<int> last_requests;  // by card
};

}  // namespace coprocessor
