// While one of these lives the library gets no work memory, and what it reports about that is kept.
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "serv/services.hpp"

extern "C" void* (*tervam_malloc)(std::size_t);

class NoMemory {
 public:
  // The routines that reported code 1089, in their order.
  static inline std::vector<std::string> reports;

  NoMemory() {
    reports.clear();
    serv::free_buffers();
    tervam_malloc = [](std::size_t) -> void* { return nullptr; };
  }
  ~NoMemory() {
    tervam_malloc = allocator_;
    serv::set_xerbla(handler_);
  }

 private:
  static void keep(const char* name, const std::int32_t* code, std::int32_t length) {
    static std::mutex one_at_a_time;  // every member of a team may report
    const std::lock_guard lock(one_at_a_time);
    if (*code == 1089) reports.emplace_back(name, length);
  }
  const decltype(tervam_malloc) allocator_ = tervam_malloc;
  const decltype(serv::set_xerbla(nullptr)) handler_ = serv::set_xerbla(keep);
};
