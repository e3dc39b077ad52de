// Work memory from the library's own manager. It may be null and never throws: whoever takes it has a
// way to go on without.
#pragma once

#include "base/views.hpp"
#include "serv/services.hpp"

template <class T>
class Scratch {
 public:
  INLINE explicit Scratch(idx n, int alignment = 128)
      : p_(static_cast<T*>(serv::allocate(n > 0 ? std::uint64_t(n) * sizeof(T) : 0, alignment))) {}
  INLINE ~Scratch() { serv::deallocate(p_); }
  Scratch(const Scratch&) = delete;
  Scratch& operator=(const Scratch&) = delete;

  INLINE explicit operator bool() const { return p_ != nullptr; }
  INLINE T* get() const { return p_; }

 private:
  T* p_;
};
