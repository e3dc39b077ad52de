// Takes the place of the library's progress handler, in the one file of a test program.
#pragma once

#include <mutex>
#include <vector>

#include "support/threads.hpp"

// While one of these lives the library has that many threads, on any machine, and its reports are kept.
struct ProgressLog {
  static inline std::vector<int> steps;
  static inline int first_thread = -1;  // that reported since the steps were cleared
  static inline std::size_t stop_after = 0;

  explicit ProgressLog(int threads = 1, std::size_t stop = 0) {
    use_threads(threads);
    steps.clear();
    stop_after = stop;
  }
  ~ProgressLog() {
    use_threads(1);
    stop_after = 0;
  }
};

extern "C" int jorv_progress_(const int* thread, const int* step, const char*, int) {
  static std::mutex one_at_a_time;
  const std::lock_guard lock(one_at_a_time);
  if (ProgressLog::steps.empty()) ProgressLog::first_thread = *thread;
  ProgressLog::steps.push_back(*step);
  return ProgressLog::steps.size() == ProgressLog::stop_after;
}
