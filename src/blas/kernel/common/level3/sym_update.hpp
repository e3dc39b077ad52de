// Symmetric updates of rank k and 2k.
#pragma once

#include "blas/kernel/common/stack.hpp"
#include "sym_facts.hpp"

namespace {

namespace sym {

// A diagonal block as a full square W, so that it too runs at the speed of the matrix product. For rank 2k
// the transposed square is the other half of the update; for rank k either triangle of C gets the sums below
// the diagonal. W takes up to 128 KiB of the stack.
constexpr idx square = 128;

template <bool Rank2k>
[[gnu::noinline]] void update_square(const Update& u, idx n) {
  const idx ld = round_up(n, 8);
  const DMat w{ON_STACK(ld * n), ld}, c = u.c;
  const double beta = u.beta;
  blas::SET::gemm.xdgemm(u.trans, other(u.trans), n, n, u.k, u.alpha, u.a, u.b, 0, w);
  each_square(u.uplo, n, [&]<int L>(idx i, idx j) {
    const Square<L> own(w, i, j), mirrored = Square<L>(w, j, i).transposed();
    for (int q = 0; q < L; ++q) {
      V<L> sum = Rank2k || i > j ? own.column[q] : mirrored.column[q];
      if (beta != 0) sum = madd(splat<L>(beta), load<L>(&c(i, j + q)), sum);
      store<L>(&c(i, j + q), Rank2k ? sum + mirrored.column[q] : sum);
    }
  });
}

template <bool Rank2k>
void update_by_squares(Update u, idx n) {
  if (u.alpha == 0 || u.k == 0) return scale_triangle(u.uplo, n, u.beta, u.c);
  if (Sym::beta_first) {
    scale_triangle(u.uplo, n, u.beta, u.c);
    u.beta = 1;
  }
  const bool by_rows = Sym::lower_by_rows && Rank2k && u.uplo == Lower && u.trans == NoTrans;
  const auto beside = [=](const Update& u, idx i, idx order, idx n) {
    const auto add = [=](const Update& u) {
      by_rows ? u.rectangle(i, order, 1, i - 1) : u.towards_later(i, order, n);
    };
    add(u);
    if (Rank2k) add({u.uplo, u.trans, u.k, u.alpha, u.b, u.a, 1, u.c});
  };
  const idx block = Rank2k || u.trans == NoTrans ? square : square / 2;
  for (idx size; n > 0; n -= size) {
    // The last group keeps two squares more, so that no wide rectangle takes the place of a thin one.
    size = n - 2 * square >= Sym::group ? Sym::group : n;
    for (idx i = 1; i <= size; i += block) {
      const idx order = min(block, size - i + 1);
      update_square<Rank2k>(u.from(i), order);
      beside(u, i, order, size);
    }
    if (size < n) {
      beside(u, 1, size, n);
      u = u.from(size + 1);
    }
  }
}

// Diagonal blocks of the order of a leaf. A shorter one stands last in an upper triangle and first in a lower
// one.
template <class S>
void update_by_leaves(const Update& u, idx n) {
  const idx first = u.uplo == Lower ? (n - 1) % leaf + 1 : leaf;
  for (idx i = 1, order = first; i <= n; i += order, order = leaf) {
    order = min(order, n - i + 1);
    S::Diagonal::update(u.from(i), order);
    u.same_columns(i, order, n);
  }
}

template <class S>
void update_block_of_four(const Update& u) {
  if (S::lower_of_columns && u.uplo == Lower && u.trans != NoTrans)
    lower_of_columns({Lower, Trans, u.k, u.alpha, u.a, u.a, u.beta, u.c});
  else update_order4<S::masked>(u);
}

// Levels 1 and 2: blocks whose order is a multiple of 4, and a last one that takes the rest.
template <class S, int Number>
void update_by_levels(const Update& u, idx n) {
  if (n == 4) return update_block_of_four<S>(u);
  const auto next = [](const Update& part, idx order) {
    if constexpr (Number == 1) update_by_levels<S, 2>(part, order);
    else update_by_leaves<S>(part, order);
  };
  idx blocks = S::levels[Number - 1].blocks(u.uplo, u.trans, n);
  const idx size = round_down(n / blocks, 4);
  if (size == 0) return next(u, n);
  for (idx i = 1; blocks > 0; --blocks, i += size) {
    const idx order = blocks > 1 ? size : n - i + 1;
    if (blocks == 1 && order == 4) update_block_of_four<S>(u.from(i));
    else next(u.from(i), order);
    if (Number == 1) u.same_columns(i, order, n);
    else u.towards_later(i, order, n);
  }
}

// Where an update of rank k joins the way from the levels to the leaves. A set without levels has one way.
enum class From { level1, level2, leaves, order4 };

template <From from, class S = Sym>
void rank_k(Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, double beta, DMat c) {
  const Update u{uplo, trans, k, alpha, a, a, beta, c};
  if constexpr (S::squares) {
    update_by_squares<false>(u, n);
  } else {
    if (from == From::order4 && n != 0) n = 4;
    if (n <= 0 || k < 0) return;
    if (alpha == 0 || k == 0) return scale_triangle(uplo, n, beta, c);
    if constexpr (from == From::leaves) update_by_leaves<S>(u, n);
    else if constexpr (from == From::order4) update_order4<S::masked>(u);
    else update_by_levels<S, from == From::level1 ? 1 : 2>(u, n);
  }
}
// The exported names of the levels tell their triangle.
template <From from, Uplo uplo>
void one_triangle(Uplo, Op trans, idx n, idx k, double alpha, CMat a, double beta, DMat c) {
  rank_k<from>(uplo, trans, n, k, alpha, a, beta, c);
}

}  // namespace sym

constexpr auto xdsyrk = sym::rank_k<sym::From::level1>;
constexpr auto dsyrk_pst = sym::rank_k<sym::From::leaves>;
constexpr auto dsyrk_4k = sym::rank_k<sym::From::order4>;

void xdsyr2k(Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c) {
  sym::update_by_squares<true>({uplo, trans, k, alpha, a, b, beta, c}, n);
}

}  // namespace
