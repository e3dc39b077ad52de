// A wide matrix as its transpose.
#pragma once

#include <type_traits>

#include "lapack/base/work_area.hpp"
#include "lapack/base/worker.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/qr/algorithms.hpp"
#include "serv/scratch.hpp"
#include "trans/trans.hpp"

namespace lapack {

// B := A' for an m x n matrix, in up to so many parts.
inline void transpose(idx m, idx n, CMat a, DMat b, idx parts) {
  seamless(parts, work_of_entry * double(m) * double(n), [&](Team team) {
    const Span rows = deal(m, team, 8), columns = deal(n, team, 8);
    const auto part = [&](Span r, Span c) {
      trans::omatcopy2_seq('C', 'T', r.n, c.n, 1, a.from(r.from + 1, c.from + 1).p, a.ld, 1,
                           b.from(c.from + 1, r.from + 1).p, b.ld, 1);
    };
    m < n ? part({0, m}, columns) : part(rows, {0, n});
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
  // Not for a few entries. And a matrix that fills half of the machine has no room for another one.
  bool pays(Form form) const {
    const double size = double(order_) * double(lines_);
    return !form.columnwise && order_ >= 8 * lines_ && size > 500 && size < kept_elements;
  }

  const idx order_, lines_, parts_;
  const Mat<T> home_;
  const Scratch<double> memory_;
};

}  // namespace lapack
