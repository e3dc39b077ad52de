// The product with a symmetric matrix on all cores. Its cuts are promised.
#include "blas/blas.hpp"
#include "blas/thread/offload.hpp"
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
  double alpha;
  CMat a, b;
  DMat c;

  template <class T>
  Mat<T> part(Mat<T> x, Span mixed, Span free) const {
    return side == Left ? x.from(mixed.from + 1, free.from + 1) : x.from(free.from + 1, mixed.from + 1);
  }
  // What the diagonal block `own` of A gives to C.
  void diagonal(Span own, Span free, double beta) const {
    if (free.n == 0) return;
    xdsymm(side, uplo, side == Left ? own.n : free.n, side == Left ? free.n : own.n, alpha,
           a.from(own.from + 1, own.from + 1), part(b, own, free), beta, part(c, own, free));
  }
  // What the block (own, terms) gives, which is stored as it stands or mirrored.
  void beside(Span own, Span terms, Span free, double beta) const {
    const Op op = (terms.from < own.from) == (uplo == Lower) ? NoTrans : Trans;
    const CMat stored = block(op, a, own.from, terms.from), factor = part(b, terms, free);
    const DMat result = part(c, own, free);
    if (side == Left) xdgemm(op, NoTrans, own.n, free.n, terms.n, alpha, stored, factor, beta, result);
    else xdgemm(NoTrans, other(op), free.n, own.n, terms.n, alpha, factor, stored, beta, result);
  }
};

}  // namespace

void dsymm(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta, DMat c) {
  if (m <= 0 || n <= 0 || (alpha == 0 && beta == 1)) return;
  if (alpha == 0) return dgemm_mscale(m, n, beta, c);
  if (can_offload && min(m, n) >= 2048 && offload_dsymm(side, uplo, m, n, alpha, a, b, beta, c)) return;
  const SymmetricProduct product{side, uplo, alpha, a, b, c};
  const idx order = side == Left ? m : n, free = side == Left ? n : m;
  const idx parts = m <= 16 && n <= 16 ? 1 : min(allowed_threads(), Helpers::Most);
  // Few free lines would not pay for a pass over all of A in each part: it takes a band of A instead.
  const bool in_bands = free / parts < 320 && order > free;
  const idx lines = in_bands ? order : free, most = share(lines, {parts - 1, parts}).n;
  parallel(parts, saved((side == Left) != in_bands, work(order, order, free), lines, most), [&](Team part) {
    const Span own = share(lines, part), all{0, free};
    if (!in_bands) return product.diagonal({0, order}, own, beta);
    if (own.n == 0) return;
    if (own.from > 0) product.beside(own, {0, own.from}, all, beta);
    product.diagonal(own, all, own.from > 0 ? 1 : beta);
    if (own.end() < order) product.beside(own, {own.end(), order - own.end()}, all, 1);
  });
}

}  // namespace blas
