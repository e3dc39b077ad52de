#include "lapack/kernel/lu/factorization.hpp"

#include <bit>
#include <utility>

#include "blas/blas.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack_ps/lu.hpp"
#include "serv/helpers.hpp"

namespace lapack {
namespace {

// The panels of a block: the largest power of two below its width, but no narrower than pays for a product.
idx panel_width(idx n) { return n <= 32 ? 8 : n <= 128 ? 32 : idx(std::bit_floor(std::size_t(n - 1))); }

}  // namespace

bool LuFactorization::factor(Span block, Worker worker) {
  const idx rows = m - block.from, nb = panel_width(block.n);
  if (nb < min(rows, block.n) && max(rows, block.n) > ps::leaf_columns) {
    if (!factor_by_panels(block, nb, worker)) return false;
  } else if (rows >= block.n) {
    if (block.n > 0) factor_leaf(block);
  } else if (rows > 0) {  // much wider than high
    const Span square{block.from, rows};
    if (!factor(square, worker)) return false;
    update(square, {square.end(), block.n - rows}, worker);
  }
  return progress.done(block.end(), worker.thread);
}

bool LuFactorization::factor_by_panels(Span block, idx nb, Worker worker) {
  const idx end = block.from + block.n, last = min(m, end);
  for (idx j = block.from; j < last; j += nb) {
    const Span panel{j, min(nb, last - j)};
    if (!factor(panel, worker)) return false;
    update(panel, {j + panel.n, end - j - panel.n}, worker);
  }
  // Nothing reads a panel again, so it takes all later interchanges in one pass.
  for (idx j = block.from + nb; j < last; j += nb) interchange({j, last - j}, {j - nb, nb});
  return true;
}

void LuFactorization::factor_leaf(Span block) {
  const idx top = block.from + 1;
  const idx found = ps::lu_leaf(m - block.from, block.n, a.from(top, top), ipiv.from(top));
  for (idx i = top; i < top + block.n; ++i) ipiv(i) += block.from;
  if (zero == 0 && found > 0) zero = block.from + found;
}

void LuFactorization::update(Span panel, Span columns, Worker worker) const {
  if (columns.n <= 0) return;
  const idx top = panel.from + 1, rows = m - panel.from, k = panel.n, width = columns.n;
  const DMat l = a.from(top, top), b = a.from(top, columns.from + 1);
  if (worker.shares(rows, k, width) && serv::domain_get_max_threads(serv::BlasDomain) > 1) {
    dlaswp(width, a.from(1, columns.from + 1), top, panel.from + k, ipiv);
    blas::dtrsm(Left, Lower, NoTrans, Unit, k, width, 1, l, b);
    blas::dgemm(NoTrans, NoTrans, rows - k, width, k, -1, l.from(k + 1, 1), b, 1, b.from(k + 1, 1));
    return;
  }
  interchange(panel, columns);
  eliminate_beside(rows, width, k, l, b);
}

void eliminate_beside(idx m, idx n, idx k, CMat l, DMat b) {
  if (k <= ps::thin_panel && k % ps::panel_unit == 0 && n <= 512) return ps::lu_update(m, n, k, l, b);
  blas::xdtrsm(Left, Lower, NoTrans, Unit, k, n, 1, l, b);
  blas::xdgemm(NoTrans, NoTrans, m - k, n, k, -1, l.from(k + 1, 1), b, 1, b.from(k + 1, 1));
}

void LuFactorization::interchange(Span steps, Span columns) const {
  const idx first = steps.from + 1, last = steps.from + steps.n, rows = m - steps.from;
  const idx end = columns.from + columns.n;
  idx j = columns.from + 1;
  // With a pivot for every cache line, nearly all of a column is touched, in an order that no processor
  // foresees. So a line of each of the next columns is fetched with each interchange: a third less time.
  constexpr idx line = 8, group = 4;
  if (rows > 128 && rows <= line * steps.n)
    for (; j + 2 * group - 1 <= end; j += group)
      for (idx i = first, ahead = first; i <= last; ++i, ahead += line) {
        for (idx q = 0; q < group && ahead <= m; ++q) __builtin_prefetch(&a(ahead, j + group + q), 1, 2);
        const idx other = ipiv(i);
        for (idx q = 0; q < group; ++q) std::swap(a(i, j + q), a(other, j + q));
      }
  xdlaswp(end - j + 1, a.from(1, j), first, last, ipiv);
}

void LuFactorization::interchange_left(idx end, idx nb, idx parts) const {
  constexpr double work_of_interchange = 16;  // or more, where the rows are not in the cache
  const idx steps = min(m, n);
  std::atomic<idx> taken = 0;
  parallel(parts, work_of_interchange * double(steps) * double(steps) / 2, [&](Team) {
    for (idx from; (from = taken.fetch_add(nb)) < end;) {
      const idx right = min(from + nb, end);
      interchange({right, steps - right}, {from, right - from});
    }
  });
}

}  // namespace lapack
