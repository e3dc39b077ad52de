// The product with a symmetric matrix of which one triangle is stored.
#pragma once

#include "serv/scratch.hpp"
#include "sym_facts.hpp"

namespace {

namespace sym {

// Alpha times the whole of the symmetric matrix of order n of which one triangle is stored.
void expand(Uplo uplo, idx n, double alpha, CMat stored, DMat full) {
  each_square(uplo, n, [&]<int L>(idx i, idx j) {
    Square<L> s(stored, i, j);
    for (V<L>& column : s.column) column *= alpha;
    s.put(full, i, j);
    s.transposed().put(full, j, i);
  });
}

// C += alpha S B (left) or alpha B S (right). What is said of rows of B and C holds for columns on the right.
struct Product {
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
  // The diagonal block of order n at i goes as a full square, which no side transposes.
  void diagonal(idx i, idx n) const {
    expand(uplo, n, alpha, a.from(i, i), {square, n});
    add(i, n, i, n, 1, side == Left ? NoTrans : Trans, {square, n});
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

// C := beta C. True when a product is still to be added.
bool scaled(idx m, idx n, double alpha, double beta, DMat c) {
  if (m <= 0 || n <= 0) return false;
  if (beta != 1) blas::SET::gemm.dgemm_mscale(m, n, beta, c);
  return alpha != 0;
}

// `square` has room for a diagonal block.
void blocked_product(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, double* square, CMat b,
                     double beta, DMat c) {
  if (!scaled(m, n, alpha, beta, c)) return;
  const idx order = side == Left ? m : n, width = side == Left ? n : m;
  if constexpr (Sym::exchange) {
    Product{side, uplo, width, alpha, a, b, c, square}.by_exchange(1, order);
  } else {
    const idx strip = side == Left && uplo == Upper ? 1000 : 5000;
    for (idx w = 1; w <= width; w += strip) {
      const auto from = [&](auto x) { return side == Left ? x.from(1, w) : x.from(w, 1); };
      Product{side, uplo, min(width - w + 1, strip), alpha, a, from(b), from(c), square}.by_depth(order);
    }
  }
}

// Column after column, reading the stored triangle in place. put(c, sum) is beta c + sum.
template <class Put>
void product_by_columns(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, DMat c, Put put) {
  const auto add = [](idx length, double factor, const double* x, double* y) {
    for (idx i = 0; i < length; ++i) y[i] = madd(factor, x[i], y[i]);
  };
  using O = Order<Set::lanes, 2, 4 * Set::lanes>;
  const bool bare = Sym::bare_sums && m >= 3 && m <= 5;
  for (idx j = 1; j <= n; ++j)
    if (side == Left) {
      for (idx done = 0; done < m; ++done) {
        // The stored part of column i couples row i with the rows that are done, which have their beta.
        const idx i = uplo == Upper ? done + 1 : m - done, from = uplo == Upper ? 1 : i + 1;
        const Run<const double> x{b.from(from, j).p}, y{a.from(from, i).p};
        double* const others = c.from(from, j).p;
        const double factor = alpha * b(i, j);
        // -0 is the one number that changes no sum.
        const double sum = ordered_sum<O>(done, x, y, bare ? -0.0 : 0.0, sse_lead(others));
        add(done, factor, y.p, others);
        c(i, j) = put(c(i, j), factor * a(i, i));
        if (done > 0 || !bare) c(i, j) += alpha * sum;
      }
    } else {
      const double own = alpha * a(j, j);
      for (idx i = 1; i <= m; ++i) c(i, j) = put(c(i, j), own * b(i, j));
      for (idx k = 1; k <= n; ++k)
        if (k != j) add(m, alpha * ((uplo == Upper) == (k < j) ? a(k, j) : a(j, k)), &b(1, k), &c(1, j));
    }
}

// Without work memory.
void unblocked_product(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta,
                       DMat c) {
  if (m <= 0 || alpha == 0) return void(scaled(m, n, alpha, beta, c));
  with_beta(beta, [&](auto put) { product_by_columns(side, uplo, m, n, alpha, a, b, c, put); });
}

}  // namespace sym

void xdsymm(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta, DMat c) {
  const Scratch<double> square(Sym::block * Sym::block, 64);
  if (serv::check_ptr(square.get(), "xsymm")) sym::unblocked_product(side, uplo, m, n, alpha, a, b, beta, c);
  else sym::blocked_product(side, uplo, m, n, alpha, a, square.get(), b, beta, c);
}

}  // namespace
