#include "lapack/kernel/reflectors/products.hpp"

#include "blas/blas.hpp"
#include "lapack/base/worker.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"

namespace lapack {
namespace {

// op(A) without its first rows and columns.
CMat behind(Op op, CMat a, idx rows, idx columns) {
  return op == NoTrans ? a.from(rows + 1, columns + 1) : a.from(columns + 1, rows + 1);
}

// Not inlined, for its callers recurse and its frame is large.
[[gnu::noinline]] void add_by_crew(Thread team, Crew& crew, Op ta, Op tb, idx m, idx n, Span own, CMat a,
                                   CMat b, DMat c) {
  constexpr idx tile = 64;
  alignas(64) double piece[tile * tile];
  crew.pieces[team.rank] = piece;
  for (const Span rows : Steps{{0, m}, tile})
    for (const Span columns : Steps{{0, n}, tile}) {
      blas::xdgemm(ta, tb, rows.n, columns.n, own.n, 1, behind(ta, a, rows.from, own.from),
                   behind(tb, b, own.from, columns.from), 0, {piece, rows.n});
      team.barrier();
      const Span summed = deal(columns.n, team);
      for (idx j = summed.from; j < summed.end(); ++j)
        for (idx rank = 0; rank < team.size; ++rank)
          blas::xdaxpy(rows.n, 1, {crew.pieces[rank] + j * rows.n},
                       c.down(rows.from + 1, columns.from + j + 1));
      team.barrier();
    }
}

}  // namespace

void Products::gemm(Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, double beta,
                    DMat c) const {
  if (m <= 0 || n <= 0 || (k <= 0 && beta == 1)) return;
  if (Worker{.alone = alone}.shares(m, n, k)) blas::dgemm(ta, tb, m, n, k, alpha, a, b, beta, c);
  else blas::xdgemm(ta, tb, m, n, k, alpha, a, b, beta, c);
}

void Products::trmm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a,
                    DMat b) const {
  if (m <= 0 || n <= 0) return;
  if (Worker{.alone = alone}.shares(m, n, side == Left ? m : n))
    blas::dtrmm(side, uplo, trans, diag, m, n, alpha, a, b);
  else blas::xdtrmm(side, uplo, trans, diag, m, n, alpha, a, b);
}

void Products::add_inner(Op ta, Op tb, idx m, idx n, idx k, CMat a, CMat b, DMat c) const {
  if (team.size == 1) gemm(ta, tb, m, n, k, 1, a, b, 1, c);
  else add_by_crew(team, *crew, ta, tb, m, n, share(k), a, b, c);
}

void Products::gram(Uplo uplo, Op trans, idx n, idx k, CMat a, DMat c) const {
  if (team.size > 1) {
    if (leads()) xdlaset('A', n, n, 0, 0, c);
    add_inner(trans, other(trans), n, n, k, a, a, c);
  } else if (k <= 0) {
    xdlaset(uplo, n, n, 0, 0, c);
  } else if (Worker{.alone = alone}.shares(n, n, k)) {
    blas::dsyrk(uplo, trans, n, k, 1, a, 0, c);
  } else {
    blas::xdsyrk(uplo, trans, n, k, 1, a, 0, c);
  }
}

Sharing::Sharing(idx most_threads, idx order, idx lines, idx k) {
  // Each thread needs 16 lines or 512 positions, for products that are not too thin.
  const idx paid = threads_for(2 * double(order) * double(lines) * double(k), most_threads);
  const idx by_lines = min(paid, lines / 16), by_positions = min(min(paid, order / 512), Crew::most);
  as_crew = by_positions > 1 && by_positions >= by_lines && lines < 48 * by_positions;
  threads = max(1, as_crew ? by_positions : by_lines);
}

}  // namespace lapack
