// Reports of errors and of progress, to the host's handlers or to the default ones.
#include <algorithm>
#include <atomic>
#include <cstring>

#include "serv/report.hpp"

namespace serv {
namespace {

template <class Handler, Handler by_default>
class Installed {
 public:
  Handler get() const { return or_default(handler_.load(std::memory_order_acquire)); }
  Handler exchange(Handler handler) { return or_default(handler_.exchange(handler)); }
  void set_if_none(Handler handler) {
    Handler none = nullptr;
    if (!handler_.load(std::memory_order_acquire)) handler_.compare_exchange_strong(none, handler);
  }

 private:
  static Handler or_default(Handler handler) { return handler ? handler : by_default; }

  std::atomic<Handler> handler_{nullptr};
};

constinit Installed<XerblaHandler, default_xerbla> error_handler;
constinit Installed<ProgressHandler, default_progress> progress_handler;

}  // namespace

XerblaHandler set_xerbla(XerblaHandler handler) { return error_handler.exchange(handler); }
void set_xerbla_interface(XerblaHandler handler) { error_handler.set_if_none(handler); }
void xerbla(const char* name, const int32_t* code, int32_t name_length) {
  error_handler.get()(name, code, name_length);
}

ProgressHandler set_progress(ProgressHandler handler) { return progress_handler.exchange(handler); }
void set_progress_interface(ProgressHandler handler) { progress_handler.set_if_none(handler); }
int32_t progress(const int32_t* thread, const int32_t* step, const char* stage, int32_t stage_length) {
  return progress_handler.get()(thread, step, stage, stage_length);
}
int32_t default_progress(const int32_t*, const int32_t*, const char*, int32_t) { return 0; }

void report(XerblaHandler handler, std::string_view name, int code) {
  alignas(int64_t) const int32_t words[]{code, 0};  // a handler may read 32 bits or 64
  handler(name.data(), words, static_cast<int32_t>(name.size()));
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
