// Libraries that may not be there: the coprocessors' runtime and the one that reserves them.
#pragma once

#include <atomic>

#include "platform/platform.hpp"

namespace offload {

// The outcome of the first load is final. Racing first callers all load and store the same: one who waited
// for another might hold the loader's lock, which the other needs.
class LibraryLoad {
 public:
  // 0 or -1. find_all(library) tells whether it has the functions.
  template <class FindAll>
  int once(const char* file, FindAll find_all) {
    if (state_ == NotTried) {
      void* library = platform::libc_is_static() ? nullptr : platform::load_library(file);
      state_ = library && find_all(library) ? Loaded : Missing;
    }
    return state_ == Loaded ? 0 : -1;
  }

 private:
  enum State { NotTried, Loaded, Missing };
  std::atomic<State> state_ = NotTried;
};

template <class Function>
bool find(void* library, const char* name, const char* version, std::atomic<Function*>& pointer) {
  pointer = reinterpret_cast<Function*>(platform::find_function(library, name, version));
  return pointer != nullptr;
}

}  // namespace offload
