// Reports of wrong arguments, missing memory and internal conditions.
#include <algorithm>
#include <atomic>
#include <cstring>

#include "serv/report.hpp"

namespace serv {
namespace {
constinit std::atomic<XerblaHandler> installed{nullptr};
}  // namespace

void report(XerblaHandler handler, std::string_view name, int code) {
  alignas(int64_t) const int32_t words[]{code, 0};  // a handler may read 32 bits or 64
  handler(name.data(), words, static_cast<int32_t>(name.size()));
}

XerblaHandler set_xerbla(XerblaHandler handler) {
  const XerblaHandler former = installed.exchange(handler);
  return former ? former : default_xerbla;
}

void set_xerbla_interface(XerblaHandler handler) {
  XerblaHandler none = nullptr;
  if (!installed.load(std::memory_order_acquire)) installed.compare_exchange_strong(none, handler);
}

void xerbla(const char* name, const int32_t* code, int32_t name_length) {
  const XerblaHandler handler = installed.load(std::memory_order_acquire);
  (handler ? handler : default_xerbla)(name, code, name_length);
}

int32_t check_ptr(const void* buffer, const char* routine) {
  if (buffer) return 0;
  report(xerbla, routine, not_enough_memory);
  return 1;
}

void default_xerbla(const char* name, const int32_t* code, int32_t name_length) {
  char routine[21]{};  // the name need not end in a null character
  std::strncpy(routine, name, static_cast<std::size_t>(std::clamp(name_length, 0, 20)));
  print(0, 0, 0);
  switch (const int32_t c = *code) {
    case 1000: return print(0, 8, 1, routine);
    case 1001: return print(0, 9, 1, routine);
    case not_enough_memory:
    case 1212: return print(0, c, 1, routine);
    default:
      return c > 0 ? print(0, 6, 2, c, routine) : print(0, 7, 2, 0u - static_cast<uint32_t>(c), routine);
  }
}

}  // namespace serv
