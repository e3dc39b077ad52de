// Arrays, of `most` doubles' size, between two pages that nobody may touch: an access outside ends the test.
#pragma once

#include <sys/mman.h>

#include <cstdint>
#include <cstring>
#include <vector>

class Guarded {
 public:
  explicit Guarded(std::size_t most) : size_((8 * most + page - 1) / page * page) {
    void* all =
        mmap(nullptr, size_ + 2 * page, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    begin_ = static_cast<char*>(all) + page;
    mprotect(begin_, size_, PROT_READ | PROT_WRITE);
  }
  ~Guarded() { munmap(begin_ - page, size_ + 2 * page); }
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
  static constexpr std::size_t page = 4096;
  std::size_t size_;
  char* begin_;
};
