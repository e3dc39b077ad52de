// Work areas: the caller's, and the library's own in its place.
#pragma once

#include <cstdint>
#include <utility>

#include "serv/scratch.hpp"

namespace lapack {

// What is left of the caller's WORK.
struct Work {
  DArray p;
  idx length;

  Work after(idx n) const { return {p.from(n + 1), length - n}; }
  DArray take(idx n) { return std::exchange(*this, after(n)).p; }
  DMat take(idx m, idx n) { return {take(m * n).p, m}; }
};

// A leading dimension for a matrix in work memory: its columns begin at cache lines, and are never a power of
// two apart, which would crowd the cache.
inline idx work_ld(idx rows) { return round_up(rows, 16) + 8; }

// A copy of a matrix has at most so many entries, 128 MB. The library keeps no more work memory from call to
// call: a larger copy would come anew from the system each time, which can take longer than what it is for.
// And a host's matrix may fill half of the machine.
inline constexpr double most_copied = 1 << 24;

// The work memory of a blocked routine: the caller's WORK if that is long enough, else the library's own,
// which may be refused. Either begins at a cache line, so no result depends on which it was; WORK(1) stays
// free for the routine's answer.
class WorkArea {
 public:
  WorkArea(idx needed, DArray work, idx lwork) : own_(lwork - 8 >= needed ? 0 : needed) {
    next_ = lwork - 8 >= needed ? work.p + 8 - reinterpret_cast<std::uintptr_t>(work.p) / 8 % 8 : own_.get();
  }
  explicit operator bool() const { return next_ != nullptr; }

  // The next n elements.
  double* take(idx n) { return (next_ += n) - n; }

 private:
  const Scratch<double> own_;
  double* next_;
};

}  // namespace lapack
