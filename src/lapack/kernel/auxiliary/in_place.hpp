// A product that overwrites one of its factors, as when the vectors of an eigenproblem are transformed back.
#pragma once

#include "base/team.hpp"
#include "blas/blas.hpp"
#include "lapack/base/work_area.hpp"
#include "lapack/base/worker.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "serv/helpers.hpp"

namespace lapack {

// C := W C (Left) or C W, for a square W and a C of m x n, whose lines are its columns (Left) or rows. Each
// part multiplies its own lines, some at a time, from a copy that its caches hold. The copies take about as
// much as C at most, from `room` or from the library's memory. Without that one part does with `room`, which
// holds a line at least.
inline void multiply_in_place(Side side, idx m, idx n, CMat w, DMat c, Work room) {
  const idx order = side == Left ? m : n, lines = side == Left ? n : m;
  if (order <= 0 || lines <= 0) return;
  const double work = double(lines) * double(order) * (double(order) + 2 * work_of_entry);
  const bool tall = lines > 64 * order && outgrows_one_core(lines, order);
  idx parts = tall ? tall_parts(lines, order) : parts_for(work),
      at_once = max(16384 / order, max(1024 / parts, 128));
  at_once = min(at_once, round_up((lines + parts - 1) / parts, 8));
  idx ld = work_ld(side == Left ? order : at_once);
  const idx size = ld * (side == Left ? at_once : order);
  WorkArea memory(parts * size, room.p, room.length);
  double* const copies = memory ? memory.take(parts * size) : room.p.p;
  if (!memory) parts = 1, at_once = room.length / order, ld = side == Left ? order : at_once;
  parallel(parts, work, [&](Team part) {
    const DMat copy{copies + part.rank * size, ld};
    for (const Span some : Steps{deal(lines, part, 8), at_once}) {
      const idx rows = side == Left ? m : some.n, columns = side == Left ? some.n : n;
      const DMat own = side == Left ? c.from(1, some.from + 1) : c.from(some.from + 1, 1);
      xdlacpy('A', rows, columns, own, copy);
      blas::xdgemm(NoTrans, NoTrans, rows, columns, order, 1, side == Left ? w : copy,
                   side == Left ? copy : w, 0, own);
    }
  });
}

}  // namespace lapack
