// The work memory of a blocked routine: the caller's WORK if that is long enough, else the library's own,
// which may be refused. Either begins at a cache line, so no result depends on which it was; WORK(1) stays
// free for the routine's answer.
#pragma once

#include <cstdint>

#include "serv/scratch.hpp"

namespace lapack {

class WorkArea {
 public:
  WorkArea(idx needed, DArray work, idx lwork) : own_(lwork - 8 >= needed ? 0 : needed) {
    next_ = lwork - 8 >= needed ? work.p + 8 - reinterpret_cast<std::uintptr_t>(work.p) / 8 % 8 : own_.get();
  }
  explicit operator bool() const { return next_ != nullptr; }

  // The next piece.
  double* take(idx n) { return (next_ += n) - n; }

 private:
  const Scratch<double> own_;
  double* next_;
};

}  // namespace lapack
