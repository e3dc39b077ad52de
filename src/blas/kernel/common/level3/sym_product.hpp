// The product with a symmetric matrix of which one triangle is stored.
#pragma once

#include "base/scratch.hpp"
#include "blas/kernel/common/gemm/pack.hpp"
#include "blas/kernel/common/level3/sym_triangle.hpp"
#include "blas/kernel/common/sum.hpp"
#include "sym_facts.hpp"

namespace {

// C += alpha S B (left) or alpha B S (right). What is said of rows of B and C holds for columns on the right.
struct SymmetricProduct {
  Side side;
  Uplo uplo;
  idx width;  // of B and C across the rows that S couples
  double alpha;
  CMat a;  // S, its uplo triangle
  CMat b;
  DMat c;
  double* square;  // room for a diagonal block of S

  template <class M>
  INLINE M rows(M x, idx i) const {
    return side == Left ? x.from(i, 1) : x.from(1, i);
  }
  // Rows i of C += factor op(s) times rows k of B.
  void add(idx i, idx ni, idx k, idx nk, double factor, Op op, CMat s) const {
    if (side == Left)
      blas::SET::gemm.xdgemm(op, NoTrans, ni, width, nk, factor, s, rows(b, k), 1, rows(c, i));
    else blas::SET::gemm.xdgemm(NoTrans, other(op), width, ni, nk, factor, rows(b, k), s, 1, rows(c, i));
  }
  // The part of S off its diagonal that takes rows k of B to rows i of C.
  void part(idx i, idx ni, idx k, idx nk) const {
    if (ni <= 0 || nk <= 0) return;
    if ((uplo == Upper) == (i < k)) add(i, ni, k, nk, alpha, NoTrans, a.from(i, k));
    else add(i, ni, k, nk, alpha, Trans, a.from(k, i));
  }
  // The diagonal block of order n at i, as alpha times a full square; eight of its columns at a time.
  void diagonal(idx i, idx n) const {
    const DMat s{square, n};
    const CMat stored = a.from(i, i);
    const auto scaled = [this](auto v) { return alpha * v; };
    for (idx q = 1; q <= n; q += 8) {
      const idx columns = min(n - q + 1, 8), from = uplo == Upper ? 1 : q + columns;
      const idx length = uplo == Upper ? q - 1 : n - from + 1;
      for (idx j = q; j < q + columns; ++j)
        for (idx p = 0; p < length; ++p) (&s(from, j))[p] = alpha * (&stored(from, j))[p];
      const auto mirror = [&]<int W>(idx j) {
        pack_lines<W>(length, {&stored(from, j), stored.ld, false}, &s(j, from), n, scaled);
      };
      if (columns == 8) mirror.template operator()<8>(q);
      else
        for (idx j = q; j < q + columns; ++j) mirror.template operator()<1>(j);
      for (idx j = q; j < q + columns; ++j)
        for (idx p = q; p <= j; ++p)
          s(p, j) = s(j, p) = alpha * (uplo == Upper ? stored(p, j) : stored(j, p));
    }
    add(i, n, i, n, 1, NoTrans, s);
  }

  // Block after block of B goes to all rows of C: products of the depth of a block.
  void by_depth(idx n) const {
    for (idx i = 1; i <= n; i += Sym::block) {
      const idx order = min(n - i + 1, Sym::block), next = i + order;
      part(1, i - 1, i, order);
      diagonal(i, order);
      part(next, n - next + 1, i, order);
    }
  }
  // Each block exchanges with all that is stored beside it: products as deep as they can be. On the right,
  // halves that hold more than a block exchange first.
  void by_exchange(idx from, idx n) const {
    const auto exchange = [this](idx i, idx ni, idx k, idx nk) { part(i, ni, k, nk), part(k, nk, i, ni); };
    if (side == Right && n > 2 * Sym::block) {
      const idx half = n / 2, middle = from + n - half;
      exchange(from, n - half, middle, half);
      by_exchange(from, n - half);
      by_exchange(middle, half);
      return;
    }
    for (idx i = from; i < from + n; i += Sym::block) {
      const idx order = min(from + n - i, Sym::block), next = i + order;
      const bool diagonal_last = side == Left && uplo == Lower;
      if (!diagonal_last) diagonal(i, order);
      if (uplo == Upper) exchange(i, order, next, from + n - next);
      else exchange(i, order, from, i - from);
      if (diagonal_last) diagonal(i, order);
    }
  }
};

// Without work memory: column after column, reading the stored triangle in place.
void symm_unblocked(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta, DMat c) {
  using O = Order<Set::lanes, 2, 4 * Set::lanes>;
  const auto begin = [&](double& c, double first) { c = beta == 0 ? first : madd(beta, c, first); };
  for (idx j = 1; j <= n && side == Left; ++j)
    for (idx step = 1; step <= m; ++step) {
      // The rows that the stored part of column i couples with row i have their beta already.
      const idx i = uplo == Upper ? step : m - step + 1;
      const idx from = uplo == Upper ? 1 : i + 1, length = step - 1;
      const double factor = alpha * b(i, j),
                   sum = ordered_sum<O>(length, b.down(from, j), a.down(from, i), 0);
      for (idx k = from; k < from + length; ++k) c(k, j) = madd(factor, a(k, i), c(k, j));
      begin(c(i, j), factor * a(i, i));
      c(i, j) += alpha * sum;
    }
  for (idx j = 1; j <= n && side == Right; ++j) {
    for (idx i = 1; i <= m; ++i) begin(c(i, j), alpha * a(j, j) * b(i, j));
    for (idx k = 1; k <= n; ++k) {
      if (k == j) continue;
      const double factor = alpha * ((uplo == Upper) == (k < j) ? a(k, j) : a(j, k));
      for (idx i = 1; i <= m; ++i) c(i, j) = madd(factor, b(i, k), c(i, j));
    }
  }
}

void xdsymm(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta, DMat c) {
  const Scratch<double> square(Sym::block * Sym::block, 64);
  const bool refused = serv::check_ptr(square.get(), "xsymm");
  if (m <= 0 || n <= 0) return;
  const auto scale = [&] {
    if (beta != 1) blas::SET::gemm.dgemm_mscale(m, n, beta, c);
  };
  if (alpha == 0) return scale();
  if (refused) return symm_unblocked(side, uplo, m, n, alpha, a, b, beta, c);
  scale();
  const idx order = side == Left ? m : n, width = side == Left ? n : m;
  if constexpr (Sym::exchange) {
    SymmetricProduct{side, uplo, width, alpha, a, b, c, square.get()}.by_exchange(1, order);
  } else {
    const idx strip = side == Left && uplo == Upper ? 1000 : 5000;
    for (idx w = 1; w <= width; w += strip) {
      const auto from = [&](auto x) { return side == Left ? x.from(1, w) : x.from(w, 1); };
      SymmetricProduct{side, uplo, min(width - w + 1, strip), alpha, a, from(b), from(c), square.get()}
          .by_depth(order);
    }
  }
}

}  // namespace
