// Takes the place of the library's progress handler, in the one file of a test program.
#pragma once

#include <mutex>
#include <vector>

extern "C" void jorv_serv_set_num_threads(int), jorv_serv_set_dynamic(int);

// While one of these lives the library has that many threads, on any machine, and its reports are kept.
struct ProgressLog {
  static inline std::vector<int> steps;
  static inline std::size_t stop_after = 0;

  explicit ProgressLog(int threads = 1, std::size_t stop = 0) {
    jorv_serv_set_dynamic(0);
    jorv_serv_set_num_threads(threads);
    steps.clear();
    stop_after = stop;
  }
  ~ProgressLog() {
    jorv_serv_set_num_threads(1);
    stop_after = 0;
  }
};

extern "C" int jorv_progress_(const int*, const int* step, const char*, int) {
  static std::mutex one_at_a_time;
  const std::lock_guard lock(one_at_a_time);
  ProgressLog::steps.push_back(*step);
  return ProgressLog::steps.size() == ProgressLog::stop_after;
}
