// Symmetric updates of rank k and 2k.
#pragma once

#include "blas/kernel/common/level3/sym_diagonal.hpp"
#include "sym_facts.hpp"

namespace {

// A diagonal block as a full square in stack memory, so that it too runs at the speed of the matrix product.
// For rank 2k the transposed square is the other half of the update; for rank k both triangles of C get the
// sums below the diagonal.
template <bool Rank2k>
void update_square(const Update& u, idx n) {
  constexpr idx ld = 128;
  double memory[ld * ld];
  const DMat w{memory, ld};
  blas::SET::gemm.xdgemm(u.trans, other(u.trans), n, n, u.k, u.alpha, u.a, u.b, 0, w);
  for (idx j = 1; j <= n; ++j) {
    const Rows rows = triangle_rows(u.uplo, j, n);
    for (idx i = rows.first; i <= rows.last; ++i) {
      double& c = u.c(i, j);
      const double first = Rank2k || i > j ? w(i, j) : w(j, i);
      c = u.beta == 0 ? first : madd<Sym::fused_fold>(u.beta, c, first);
      if constexpr (Rank2k) c += w(j, i);
    }
  }
}

// What lies beside the squares is updated for four of them at once, as wide products pack less for their
// work.
template <bool Rank2k>
void update_by_squares(const Update& u, idx n, idx square, idx block) {
  const Update second{u.uplo, u.trans, u.k, u.alpha, u.b, u.a, 1, u.c};
  for (idx i = 1; i <= n; i += block) {
    const idx order = min(block, n - i + 1);
    if (block > square) update_by_squares<Rank2k>(u.from(i), order, square, square);
    else update_square<Rank2k>(u.from(i), order);
    u.beside(i, order, n);
    if constexpr (Rank2k) second.beside(i, order, n);
  }
}

// Without levels: diagonal blocks of one order. A shorter one stands last in an upper triangle and first in a
// lower one.
template <class Diagonal>
void update_unblocked(const Update& u, idx n) {
  const idx first = u.uplo == Lower ? (n - 1) % Diagonal::order + 1 : Diagonal::order;
  for (idx i = 1, order = first; i <= n; i += order, order = Diagonal::order) {
    order = min(order, n - i + 1);
    Diagonal::update(u.from(i), order);
    u.beside(i, order, n);
  }
}

// Two levels of ever smaller diagonal blocks.
template <class S, int Level = 0>
void update_by_blocks(const Update& u, idx n) {
  if (n == 4) return update_order4<S::masked>(u);
  if constexpr (Level == 2) {
    update_unblocked<typename S::Diagonal>(u, n);
  } else if (n <= S::Diagonal::uncut) {
    update_unblocked<typename S::Diagonal>(u, n);
  } else {
    const auto& largest = S::largest[Level][u.uplo == Lower][u.trans == Trans];
    idx blocks = 1;
    while (blocks <= 5 && n > largest[blocks - 1]) ++blocks;
    const idx size = round_down(n / blocks, 4);
    if (size == 0) return update_by_blocks<S, Level + 1>(u, n);
    for (idx i = 1; blocks > 0; --blocks, i += size) {
      const idx order = blocks > 1 ? size : n - i + 1;
      update_by_blocks<S, Level + 1>(u.from(i), order);
      u.beside(i, order, n);
    }
  }
}

template <class S, bool Levels>
void update_rank_k(const Update& u, idx n) {
  if constexpr (S::squares)
    update_by_squares<false>(u, n, u.trans == NoTrans ? 128 : 64, u.trans == NoTrans ? 512 : 256);
  else if constexpr (Levels) update_by_blocks<S>(u, n);
  else update_unblocked<typename S::Diagonal>(u, n);
}

void xdsyrk(Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, double beta, DMat c) {
  if (alpha == 0 || k == 0) return scale_triangle(uplo, n, beta, c);
  update_rank_k<Sym, true>({uplo, trans, k, alpha, a, a, beta, c}, n);
}
void dsyrk_pst(Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, double beta, DMat c) {
  if (alpha == 0 || k == 0) return scale_triangle(uplo, n, beta, c);
  update_rank_k<Sym, false>({uplo, trans, k, alpha, a, a, beta, c}, n);
}
constexpr auto dsyrk_4k = xdsyrk;  // goes straight to the update of order 4

void xdsyr2k(Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c) {
  if (alpha == 0 || k == 0) return scale_triangle(uplo, n, beta, c);
  update_by_squares<true>({uplo, trans, k, alpha, a, b, beta, c}, n, 128, 512);
}

}  // namespace
