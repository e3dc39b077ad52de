// While one of these lives, what the library tells its error handler is kept and not printed.
#pragma once

#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "serv/services.hpp"

class ErrorLog {
 public:
  using Reports = std::vector<std::pair<std::string, int>>;  // the routine and the code
  static inline Reports reports;

  ErrorLog() { reports.clear(); }
  ~ErrorLog() { serv::set_xerbla(former_); }

 private:
  static void keep(const char* name, const std::int32_t* code, std::int32_t length) {
    static std::mutex one_at_a_time;  // every member of a team may report
    const std::lock_guard lock(one_at_a_time);
    reports.push_back({{name, name + length}, *code});
  }
  const serv::XerblaHandler former_ = serv::set_xerbla(keep);
};
