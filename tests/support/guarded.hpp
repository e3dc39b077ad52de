// Arrays, of `most` doubles' size, between two pages that nobody may touch: an access outside ends the test.
#pragma once

#include <cstdint>
#include <cstring>
#include <vector>

#include "support/system.hpp"

class Guarded {
 public:
  explicit Guarded(std::size_t most)
      : size_((8 * most + page_size - 1) / page_size * page_size), begin_(fenced_pages(size_)) {}
  ~Guarded() { release_fenced_pages(begin_, size_); }
  Guarded(const Guarded&) = delete;
  Guarded& operator=(const Guarded&) = delete;

  // A copy of v that touches the page behind it, or else the one before it.
  template <class T = double>
  T* hold(const std::vector<T>& v, bool at_end = true) {
    void* p = at_end ? begin_ + size_ - sizeof(T) * v.size() : begin_;
    if (!v.empty()) std::memcpy(p, v.data(), sizeof(T) * v.size());
    return static_cast<T*>(p);
  }

 private:
  std::size_t size_;
  char* begin_;
};
