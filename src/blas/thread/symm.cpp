// The product with a symmetric matrix on all cores. In a reproducibility mode its cuts are promised.
#include "blas/blas.hpp"
#include "blas/thread/offload.hpp"
#include "blas/thread/own_copy.hpp"
#include "blas/thread/product.hpp"
#include "blas/thread/settings.hpp"
#include "serv/helpers.hpp"

namespace blas {
namespace {

// The lines of B and C that A mixes are their rows on its left side, their columns on its right. The other
// way they are free: independent of each other.
struct SymmetricProduct {
  Side side;
  Uplo uplo;
  idx order;
  double alpha;
  CMat a, b;

  template <class T>
  Mat<T> part(Mat<T> x, Span mixed, Span free) const {
    return side == Left ? x.from(mixed.from + 1, free.from + 1) : x.from(free.from + 1, mixed.from + 1);
  }
  // result := beta result + what the diagonal block `own` of A gives.
  void diagonal(Span own, Span free, double beta, DMat result) const {
    xdsymm(side, uplo, side == Left ? own.n : free.n, side == Left ? free.n : own.n, alpha,
           a.from(own.from + 1, own.from + 1), part(b, own, free), beta, result);
  }
  // The same for the block (own, terms), which is stored as it stands or mirrored.
  void beside(Span own, Span terms, Span free, double beta, DMat result) const {
    const Op op = (terms.from < own.from) == (uplo == Lower) ? NoTrans : Trans;
    const CMat stored = block(op, a, own.from, terms.from), factor = part(b, terms, free);
    if (side == Left) xdgemm(op, NoTrans, own.n, free.n, terms.n, alpha, stored, factor, beta, result);
    else xdgemm(NoTrans, other(op), free.n, own.n, terms.n, alpha, factor, stored, beta, result);
  }
  // The same for all of A that goes to the lines `own`.
  void band(Span own, Span free, double beta, DMat result) const {
    if (own.from > 0) beside(own, {0, own.from}, free, beta, result);
    diagonal(own, free, own.from > 0 ? 1 : beta, result);
    if (own.end() < order) beside(own, {own.end(), order - own.end()}, free, 1, result);
  }
};

}  // namespace

void dsymm(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta, DMat c) {
  if (m <= 0 || n <= 0 || (alpha == 0 && beta == 1)) return;
  if (alpha == 0) return dgemm_mscale(m, n, beta, c);
  if (can_offload && min(m, n) >= 2048 && offload_dsymm(side, uplo, m, n, alpha, a, b, beta, c)) return;
  const idx order = side == Left ? m : n, free = side == Left ? n : m;
  const SymmetricProduct product{side, uplo, order, alpha, a, b};
  const auto [threads, all] = SharedProduct(m, n, order, multiplications(order, free, order));
  const idx parts = m <= 16 && n <= 16 ? 1 : min(threads, Helpers::Most);
  // Few free lines would not pay for a pass over all of A in each part: it takes a band of A instead.
  const bool in_bands = free / parts < 320 && order > free, by_rows = (side == Left) == in_bands;
  const idx lines = in_bands ? order : free;
  const bool promised = serv::reproducible();
  parallel(parts, all, [&](Team part) {
    const Span own = promised ? share(lines, part) : deal(lines, part, 4);
    if (own.n == 0) return;
    const Span mixed = in_bands ? own : Span{0, order}, others = in_bands ? Span{0, free} : own;
    const auto multiply = [&](DMat result) { product.band(mixed, others, beta, result); };
    const DMat result = product.part(c, mixed, others);
    const bool some_rows = by_rows && own.n < m && own.n <= few_rows;
    some_rows ? on_own_copy(own.n, n, result, multiply) : multiply(result);
  });
}

}  // namespace blas
