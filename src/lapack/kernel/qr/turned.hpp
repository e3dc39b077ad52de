// A wide matrix as its transpose.
#pragma once

#include <type_traits>

#include "lapack/base/work_area.hpp"
#include "lapack/base/worker.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/qr/algorithms.hpp"
#include "lapack_ps/qr.hpp"
#include "serv/scratch.hpp"

namespace lapack {

// B := A' for an m x n matrix, in up to so many parts. In steps of the long side that stay in the nearer
// caches, for the short lines are passed over several times.
inline void transpose(idx m, idx n, CMat a, DMat b, idx parts) {
  seamless(parts, work_of_entry * double(m) * double(n), [&](Team team) {
    for (const Span some : Steps{deal(max(m, n), team, 8), 64}) {
      if (m < n) ps::transpose_block(m, some.n, a.from(1, some.from + 1), b.from(some.from + 1, 1));
      else ps::transpose_block(some.n, n, a.from(some.from + 1, 1), b.from(1, some.from + 1));
    }
  });
}

// LQ and RQ keep their reflectors in rows. Where these are long, all that is done with them takes up to four
// times as long as with columns, and more than two transpositions cost. So while this lives, `form` is QR or
// QL and `a` a copy of the transpose, if there is memory for one. T is const double for a matrix that is only
// read.
template <class T>
class Turned {
 public:
  Turned(bool wanted, idx order, idx lines, Form& form, Mat<T>& a, idx parts)
      : order_(order),
        lines_(lines),
        parts_(parts),
        home_(a),
        memory_(wanted && pays(form) ? work_ld(order) * lines : 0) {
    if (!memory_) return;
    const DMat copy{memory_.get(), work_ld(order)};
    transpose(lines, order, home_, copy, parts);
    form.columnwise = true;
    a = copy;
  }
  ~Turned() {
    if constexpr (!std::is_const_v<T>)
      if (memory_) transpose(order_, lines_, {memory_.get(), work_ld(order_)}, home_, parts_);
  }

 private:
  // Not for a few entries.
  bool pays(Form form) const {
    const double size = double(work_ld(order_)) * double(lines_);
    return !form.columnwise && order_ >= 8 * lines_ && size > 500 && size <= most_copied;
  }

  const idx order_, lines_, parts_;
  const Mat<T> home_;
  const Scratch<double> memory_;
};

}  // namespace lapack
