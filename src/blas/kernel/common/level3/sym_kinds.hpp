// Promised: what the facts of a set say about its symmetric products and updates. A set names its kind and
// lists what it does differently.
#pragma once

#include <stdint.h>

#include "blas/kernel/common/level3/sym_diagonal.hpp"

namespace {

namespace sym {

constexpr idx any = PTRDIFF_MAX;

struct Usual {
  // The product: the order of its diagonal blocks, and whether each of them exchanges with all that is stored
  // beside it, instead of going to all rows of C.
  static constexpr idx block = 256;
  static constexpr bool exchange = false;
  // The product without work memory: at orders 3 to 5 its sums do not begin with a zero.
  static constexpr bool bare_sums = false;
  // Updates by squares: all of C is scaled first; otherwise beta goes in with the first product.
  static constexpr bool beta_first = true;
  // Rank 2k on a lower triangle, with A and B as they stand: a square goes with the rows left of it, not with
  // the columns below.
  static constexpr bool lower_by_rows = false;
  // The order of a group of squares that meets all later ones in one rectangle. Wide products pack less for
  // their work, but only where no sum depends on its place in the product do they give the same bits.
  static constexpr idx group = any;
};

// Rank k goes like rank 2k: the diagonal blocks are computed as full squares.
struct BySquares : Usual {
  static constexpr bool squares = true;
};

// Rank k cuts its triangle into a few diagonal blocks, and each of them once more. The set says into how
// many, and with `Diagonal` how the leaves sum.
struct ByLevels : Usual {
  static constexpr bool squares = false;
  static constexpr bool masked = false;  // order 4: the last terms go to the lanes too
  // The levels give lower blocks of order 4 with A' to a kernel of their own.
  static constexpr bool lower_of_columns = false;
};

// The largest orders that stay in 1, 2, 3, 4 and 5 blocks; what is larger gets 6.
struct Limits {
  idx largest[5];

  INLINE constexpr idx blocks(idx n) const {
    idx count = 1;
    while (count <= 5 && n > largest[count - 1]) ++count;
    return count;
  }
};

struct Level {
  Limits upper, upper_transposed, lower, lower_transposed;

  INLINE constexpr idx blocks(Uplo uplo, Op trans, idx n) const {
    if (uplo == Upper) return (trans == NoTrans ? upper : upper_transposed).blocks(n);
    return (trans == NoTrans ? lower : lower_transposed).blocks(n);
  }
};
constexpr Limits five{0, 0, 0, 0, any}, three{0, 0, any};
constexpr Level always_five{five, five, five, five}, always_three{three, three, three, three};

using SseSums = DiagonalSums<Order<2, 1, 2>, Order<2, 4, 8>, InTurn>;

}  // namespace sym

}  // namespace
