// Deep products with a few rows or columns.
#pragma once

#include "blas/thread/pieces.hpp"

namespace blas {

// C := beta C + alpha op(A) op(B), where `multiply` forms a part. False: this product sums in other ways.
// If it is so thin that each element is one chain through the whole depth, its parts are too, wherever they
// are cut. The chains are as slow as their additions, which leaves a thread time for eight or more at once.
// Products with more lines are quicker in pieces. `cut` as for Pieces::add.
template <class Multiply>
bool multiply_thin(const Product& g, idx parts, double saving, bool cut, Multiply multiply) {
  constexpr idx thin = 8, at_once = 8;
  if (g.k <= 128 || min(g.m, g.n) >= thin || !Pieces::suit(g.m, g.n)) return false;
  Pieces whole(g.m, g.n);
  if (!whole.add(g, 0, 0, cut) || whole.sum_of(0, 0) != InOne) return false;
  seamless(min(parts, g.m * g.n / at_once), saving, [&](Team part) {
    const Span own = deal(max(g.m, g.n), part);
    multiply(Product{g.m > g.n ? g.rows(own.from, own.n) : g.columns(own.from, own.n)});
  });
  return true;
}

}  // namespace blas
