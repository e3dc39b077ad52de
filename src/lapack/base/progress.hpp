// What the host's progress handler hears of one factorization. The columns at which a report is due follow
// from the tuning tables. The code that factors knows nothing of them: it takes the blocks that are fastest
// and tells how far it has come.
#pragma once

#include <limits>
#include <new>
#include <string_view>
#include <type_traits>

#include "base/views.hpp"

namespace lapack {

// For one thread at a time.
class Progress {
 public:
  static constexpr idx never = std::numeric_limits<idx>::max();  // a column that no factorization reaches

  // Makes no reports.
  Progress() = default;

  // next(j) is the first column beyond j at which a report is due, or at most j when no more is. It is
  // copied, and must be a small function that holds plain values. The host hears the columns as if `offset`
  // more stood to their left.
  template <class Next>
  Progress(std::string_view stage, Next next, idx offset = 0)
      : stage_(stage), offset_(offset), due_(next(0)) {
    static_assert(sizeof(Next) <= sizeof(rule_) && std::is_trivially_copyable_v<Next>);
    new (rule_) Next(next);
    next_ = [](const void* rule, idx j) -> idx { return (*static_cast<const Next*>(rule))(j); };
  }

  // Reports at nb, 2 nb, ... and at `last`.
  static Progress every(std::string_view stage, idx nb, idx last, idx offset = 0) {
    return {stage, [=](idx j) { return min(j + nb, last); }, offset};
  }

  // No report is ever due: all come from tell().
  static Progress when_told(std::string_view stage, idx offset = 0) {
    return {stage, [](idx) { return never; }, offset};
  }

  // The first `columns` columns are final: makes the reports that have come due, in the name of `thread`.
  // False once the host wants no more.
  bool done(idx columns, idx thread = 0);
  // One report beside those that are due, such as a closing one. None is made after a stop.
  bool tell(idx column, idx thread = 0);
  bool stopped() const { return stopped_; }

 private:
  std::string_view stage_;
  idx offset_ = 0, due_ = never;
  bool stopped_ = false;
  idx (*next_)(const void* rule, idx j) = nullptr;
  alignas(8) char rule_[64];
};

}  // namespace lapack
