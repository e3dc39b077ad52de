#include "lapack/base/progress.hpp"

#include "serv/services.hpp"

namespace lapack {

bool Progress::done(idx columns, idx thread) {
  while (due_ <= columns && tell(due_, thread)) {
    const idx next = next_(rule_, due_);
    due_ = next > due_ ? next : never;
  }
  return !stopped_;
}

bool Progress::tell(idx column, idx thread) {
  if (next_ && !stopped_) {
    const auto who = std::int32_t(thread), step = std::int32_t(offset_ + column);
    stopped_ = serv::progress(&who, &step, stage_.data(), std::int32_t(stage_.size())) != 0;
  }
  return !stopped_;
}

}  // namespace lapack
