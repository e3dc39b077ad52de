#include "lapack/kernel/reflectors/products.hpp"

#include "blas/blas.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"

namespace lapack {
namespace {

// op(A) without its first rows and columns.
CMat behind(Op op, CMat a, idx rows, idx columns) {
  return op == NoTrans ? a.from(rows + 1, columns + 1) : a.from(columns + 1, rows + 1);
}

}  // namespace

// Not inlined, for its callers recurse and its frame is large.
[[gnu::noinline]] void Crew::add_inner(Op ta, Op tb, idx m, idx n, idx k, CMat a, CMat b, DMat c) const {
  alignas(64) double one[tile * tile];
  for (const Span rows : Steps{{0, m}, tile})
    for (const Span columns : Steps{{0, n}, tile}) {
      const auto sum = [&](Team part) {
        return DMat{sums_ ? sums_.get() + part.rank * tile * tile : one, rows.n};
      };
      const auto multiply = [&](Team part) {
        const Span own = deal(k, part, 8);
        blas::xdgemm(ta, tb, rows.n, columns.n, own.n, 1, behind(ta, a, rows.from, own.from),
                     behind(tb, b, own.from, columns.from), 0, sum(part));
      };
      const auto add = [&](Team part, Span some) {
        for (idx j = some.from + 1; j <= some.end(); ++j)
          blas::xdaxpy(rows.n, 1, sum(part).down(1, j), c.down(rows.from + 1, columns.from + j));
      };
      if (!sums_) {
        for (idx rank = 0; rank < parts; ++rank) {
          multiply({rank, parts});
          add({rank, parts}, {0, columns.n});
        }
        continue;
      }
      helpers.each(parts, multiply);
      helpers.each(parts, [&](Team adder) {
        for (idx rank = 0; rank < parts; ++rank) add({rank, parts}, deal(columns.n, adder));
      });
    }
}

void Products::gemm(Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, double beta,
                    DMat c) const {
  if (m <= 0 || n <= 0 || (k <= 0 && beta == 1)) return;
  Worker{.alone = alone}.gemm(ta, tb, m, n, k, alpha, a, b, beta, c);
}

void Products::trmm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a,
                    DMat b) const {
  if (m > 0 && n > 0) Worker{.alone = alone}.trmm(side, uplo, trans, diag, m, n, alpha, a, b);
}

void Products::add_inner(Op ta, Op tb, idx m, idx n, idx k, CMat a, CMat b, DMat c) const {
  if (crew) crew->add_inner(ta, tb, m, n, k, a, b, c);
  else gemm(ta, tb, m, n, k, 1, a, b, 1, c);
}

void Products::gram(Uplo uplo, Op trans, idx n, idx k, CMat a, DMat c) const {
  if (crew) {
    xdlaset('A', n, n, 0, 0, c);
    add_inner(trans, other(trans), n, n, k, a, a, c);
  } else if (k <= 0) {
    xdlaset(uplo, n, n, 0, 0, c);
  } else {
    // Thin products may add everything one by one. Where vectors have equal entries, the rounding errors of
    // that can all have one sign.
    for (const Span own : Steps{{0, k}, 512})
      Worker{.alone = alone}.syrk(uplo, trans, n, own.n, 1, behind(trans, a, 0, own.from), own.from > 0, c);
  }
}

Sharing::Sharing(idx most_parts, idx order, idx lines, idx k)
    : work(2 * double(order) * double(lines) * double(k)) {
  // Each part needs 16 lines, for products that are not too thin.
  const idx paid = parts_for(work, most_parts), by_lines = min(paid, lines / 16);
  const idx by_positions =
      paid > 1 && k > 1 ? row_parts(order, most_parts) : tall_parts(order, k, most_parts);
  as_crew = by_positions > 1 && by_positions >= by_lines && lines < 48 * by_positions;
  parts = max(1, as_crew ? by_positions : by_lines);
}

}  // namespace lapack
