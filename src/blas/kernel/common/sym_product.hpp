// The product with a symmetric matrix of which one triangle is stored.
#pragma once

#include "base/scratch.hpp"
#include "blas/kernel/common/gemm_pack.hpp"
#include "blas/kernel/common/sum.hpp"
#include "blas/kernel/common/sym_triangle.hpp"
#include "sym_facts.hpp"

namespace {

void scale_matrix(idx m, idx n, double beta, DMat c) {
  if (beta == 1) return;
  for (idx j = 1; j <= n; ++j) scale(beta, m, &c(1, j));
}

// C += alpha S B (left) or alpha B S (right), where S is the symmetric matrix whose uplo triangle a holds.
struct SymmetricProduct {
  Side side;
  Uplo uplo;
  idx order, width;  // of S; of B and C along the other dimension
  double alpha;
  CMat a, b;
  DMat c;
  double* square;  // room for an expanded diagonal block

  // Rows (left) or columns (right) i ... i + ni - 1 of C take the part of S that lies in k ... k + nk - 1,
  // off the diagonal.
  void part(idx i, idx ni, idx k, idx nk) const {
    if (ni <= 0 || nk <= 0) return;
    if (side == Left) {
      const bool stored = (uplo == Upper) == (i < k);
      blas::SET::gemm.xdgemm(stored ? NoTrans : Trans, NoTrans, ni, width, nk, alpha,
                             stored ? a.from(i, k) : a.from(k, i), b.from(k, 1), 1, c.from(i, 1));
    } else {
      const bool stored = (uplo == Upper) == (k < i);
      blas::SET::gemm.xdgemm(NoTrans, stored ? NoTrans : Trans, width, ni, nk, alpha, b.from(1, k),
                             stored ? a.from(k, i) : a.from(i, k), 1, c.from(1, i));
    }
  }
  // The diagonal block of n rows from i on: alpha S as a full square, eight of its columns at a time.
  void diagonal(idx i, idx n) const {
    const DMat s{square, n};
    const CMat stored = a.from(i, i);
    const auto scaled = [this](auto v) { return alpha * v; };
    for (idx q = 1; q <= n; q += 8) {
      const idx columns = min(n - q + 1, 8), from = uplo == Upper ? 1 : q + columns;
      const idx rows = uplo == Upper ? q - 1 : n - from + 1;
      for (idx j = q; j < q + columns; ++j)
        for (idx p = 0; p < rows; ++p) (&s(from, j))[p] = alpha * (&stored(from, j))[p];
      const auto mirror = [&]<int W>(idx j) {
        pack_lines<W>(rows, {&stored(from, j), stored.ld, false}, &s(j, from), n, scaled);
      };
      if (columns == 8) mirror.template operator()<8>(q);
      else
        for (idx j = q; j < q + columns; ++j) mirror.template operator()<1>(j);
      for (idx j = q; j < q + columns; ++j)
        for (idx p = q; p <= j; ++p)
          s(p, j) = s(j, p) = alpha * (uplo == Upper ? stored(p, j) : stored(j, p));
    }
    if (side == Left)
      blas::SET::gemm.xdgemm(NoTrans, NoTrans, n, width, n, 1, s, b.from(i, 1), 1, c.from(i, 1));
    else blas::SET::gemm.xdgemm(NoTrans, NoTrans, width, n, n, 1, b.from(1, i), s, 1, c.from(1, i));
  }

  // Block after block of B spreads over all of C.
  void spread(idx block) const {
    for (idx i = 1; i <= order; i += block) {
      const idx n = min(block, order - i + 1);
      part(1, i - 1, i, n);
      diagonal(i, n);
      part(i + n, order - i - n + 1, i, n);
    }
  }
};

// Without work memory: column after column, reading the stored triangle in place.
void symm_unblocked(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta, DMat c) {
  using O = Order<Set::lanes, 2, 4 * Set::lanes>;
  const auto begin = [&](double& c, double first) { c = beta == 0 ? first : madd(beta, c, first); };
  for (idx j = 1; j <= n && side == Left; ++j)
    for (idx step = 1; step <= m; ++step) {
      const idx i = uplo == Upper ? step : m - step + 1;
      const idx from = uplo == Upper ? 1 : i + 1, length = uplo == Upper ? i - 1 : m - i;
      const double t = alpha * b(i, j);
      const double sum = ordered_sum<O>(length, b.down(from, j), a.down(from, i), 0);
      for (idx k = from; k < from + length; ++k) c(k, j) = madd(t, a(k, i), c(k, j));
      begin(c(i, j), t * a(i, i));
      c(i, j) += alpha * sum;
    }
  for (idx j = 1; j <= n && side == Right; ++j) {
    const double t = alpha * a(j, j);
    for (idx i = 1; i <= m; ++i) begin(c(i, j), t * b(i, j));
    for (idx k = 1; k <= n; ++k) {
      if (k == j) continue;
      const double t = alpha * ((uplo == Upper) == (k < j) ? a(k, j) : a(j, k));
      for (idx i = 1; i <= m; ++i) c(i, j) = madd(t, b(i, k), c(i, j));
    }
  }
}

void xdsymm(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta, DMat c) {
  if (m <= 0 || n <= 0) return;
  if (alpha == 0) return scale_matrix(m, n, beta, c);
  constexpr idx block = Sym::block;
  const Scratch<double> square(block * block, 64);
  if (serv::check_ptr(square.get(), "xsymm")) return symm_unblocked(side, uplo, m, n, alpha, a, b, beta, c);
  scale_matrix(m, n, beta, c);
  const idx strip = side == Left && uplo == Upper ? 1000 : 5000;
  if (side == Left)
    for (idx j = 1; j <= n; j += strip)
      SymmetricProduct{side,         uplo,         m,           min(strip, n - j + 1), alpha, a,
                       b.from(1, j), c.from(1, j), square.get()}
          .spread(block);
  else
    for (idx i = 1; i <= m; i += strip)
      SymmetricProduct{side,         uplo,         n,           min(strip, m - i + 1), alpha, a,
                       b.from(i, 1), c.from(i, 1), square.get()}
          .spread(block);
}

}  // namespace
