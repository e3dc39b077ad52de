// AB := alpha op(AB) within one array and without work memory: the kernels, and the entry that reads the
// letters.
#pragma once

#include "trans/common/walks.hpp"

namespace trans {
namespace {

// --- squares that keep their leading dimension ---

// The two squares on the diagonal each by itself; the blocks beside them trade places.
template <class T, class F>
[[gnu::noinline]] void transpose_square(idx n, T* ab, idx ld, F f) {
  const Stored<T> a{ab, ld};
  if (n <= tile<T>) {
    for (idx i = 0; i < n; ++i)
      one_by_one({i, i + 1, 0, i + 1},
                 [&](idx, idx j) INLINED { exchange_elements(a.at(i, j), a.at(j, i), f); });
    return;
  }
  // With a head set apart, the lines of all other tiles are cache lines.
  const idx head = ld % tile<T> == 0 ? head_of(ab, n) : 0, half = head > 0 ? head : round_up(n / 2, tile<T>);
  transpose_square(half, ab, ld, f);
  exchange_blocks(n - half, half, Stored<T>{a.at(half, 0), ld}, Stored<T>{a.at(0, half), ld}, f);
  transpose_square(n - half, a.at(half, half), ld, f);
}

enum SquareStatus : std::int32_t { Done = 0, Unsupported = 6 };

// Moves the bits, if n or ld is a whole number of tiles.
template <class T>
SquareStatus sqtrans(T* ab, idx n, idx ld) {
  if (n % tile<T> != 0 && ld % tile<T> != 0) return Unsupported;
  transpose_square(n, ab, ld, Move<T>{});
  return Done;
}

// `count` tiles downwards from a trade places with as many to the right of b; a = b is a tile on the
// diagonal.
template <class T>
[[gnu::noinline]] void exchange_tiles(T* a, T* b, idx ld, idx count) {
  if (count <= 0) return;
  const idx own = a == b ? tile<T> : 0, lines = count * tile<T> - own;
  transpose_square(own, a, ld, Move<T>{});
  if (lines > 0)
    exchange_blocks(lines, tile<T>, Stored<T>{a + own * ld, ld}, Stored<T>{b + own, ld}, Move<T>{});
}

// The threads take the tile rows in turn. Each row has the tiles from its diagonal half way round, going on
// at the left edge: so every pair of tiles has one row, and all rows have the same work.
template <class T>
void square_share(idx n, T* ab, idx ld, std::int32_t rank, std::int32_t threads) {
  const idx rows = n / tile<T>, half = rows / 2;
  for (idx row = rank; row < rows; row += threads) {
    const idx i = row * tile<T>;
    exchange_tiles(ab + i * (ld + 1), ab + i * (ld + 1), ld, row < half ? half + 1 : rows - row);
    exchange_tiles(ab + i, ab + i * ld, ld, row - half);
  }
}

template <class T>
[[gnu::noinline]] void square_t(idx n, T* ab, idx ld, T alpha) {
  if (is_one(alpha)) {
    if (n > 64 && imatcopy_square_t_par(n, ab, ld, square_share<T>)) return;
    if (sqtrans(ab, n, ld) == Done) return;
  }
  transpose_square(n, ab, ld, Scale<T>(alpha, false, Element));
}

// A square without gaps, for 'N', 'R' and 'C'.
template <class T>
[[gnu::noinline]] void dense_square(char op, idx n, T* ab, T alpha) {
  const Scale<T> scale(alpha, conjugates(op), is(op, 'N') && Set::lanes == 8 ? Element : Alpha);
  if (transposes(op)) transpose_square(n, ab, n, scale);
  else by_lines(n, n, Stored<T>{ab, n}, scale, Stored<const T>{ab, n});
}

// --- any shape ---

// Lines that move apart start from the end, so that nothing is overwritten before it is read.
template <class T>
[[gnu::noinline]] void move_lines(bool conjugate, idx lines, idx length, T* ab, idx lda, idx ldb, T alpha) {
  if (lines <= 0 || length <= 0) return;
  const Stored<const T> from{ab, lda};
  const Stored<T> to{ab, ldb};
  if (lda >= ldb) return by_lines(lines, length, to, Scale<T>(alpha, conjugate, Element), from);
  const Scale<T> scale(alpha, conjugate, Alpha);
  for (idx i = lines - 1; i >= 0; --i) {
    idx j = length;
    for (; j >= wide<T>; j -= wide<T>)
      write(to.at(i, j - wide<T>), scale(read<wide<T>>(from.at(i, j - wide<T>))));
#pragma clang loop unroll(disable)
    for (; j > 0; --j) write(to.at(i, j - 1), scale(read<1>(from.at(i, j - 1))));
  }
}

// A transposition takes the element at the source position i lda + j to the destination j ldb + i, which may
// be the source of another. Following these steps, the positions fall into chains and cycles. A chain begins
// at a source that is no destination and ends at a destination that is no source. A cycle is moved from its
// smallest position, which a walk finds out: it returns before it meets a smaller one.
struct Permutation {
  idx lines, length, lda, ldb;

  static constexpr idx Nowhere = -1;  // the step from a position that is no source
  INLINE idx next(idx p) const {
    const idx i = p / lda, j = p % lda;
    return i < lines && j < length ? j * ldb + i : Nowhere;
  }
  INLINE bool begins(idx p) const {
    if (p / ldb >= length || p % ldb >= lines) return true;
    idx q = next(p);
    while (q > p) q = next(q);
    return q == p;
  }
};

template <class T>
[[gnu::noinline]] void follow_cycles(bool conjugate, idx lines, idx length, T* ab, idx lda, idx ldb,
                                     T alpha) {
  if (lines <= 0 || length <= 0 || lda < length || ldb < lines) return;
  const Scale<T> scale(alpha, conjugate, Alpha);
  if (lines == length && lda == ldb) return transpose_square(lines, ab, lda, scale);
  const Permutation steps{lines, length, lda, ldb};
  one_by_one({0, lines, 0, length}, [&](idx i, idx j) INLINED {
    const idx first = i * lda + j;
    if (!steps.begins(first)) return;
    auto carried = read<1>(ab + first);
    idx p = j * ldb + i;
    for (idx q; p != first && (q = steps.next(p)) != steps.Nowhere; p = q) {
      const auto displaced = read<1>(ab + p);
      write(ab + p, scale(carried));
      carried = displaced;
    }
    write(ab + p, scale(carried));
  });
}

// A square kernel does not ask for the ordering.
template <class T>
void in_place_entry(char ordering, char op, idx rows, idx cols, T alpha, T* ab, idx lda, idx ldb) {
  if (rows <= 0 || cols <= 0 || !is_operation(op)) return;
  op = plain_letter<T>(op);
  if (rows == cols && lda == ldb) {
    if (op == 'T') return square_t(rows, ab, lda, alpha);
    if (lda == rows) return dense_square(op, rows, ab, alpha);
  }
  if (!is_ordering(ordering)) return;
  const bool by_rows = is(ordering, 'R');
  const idx lines = by_rows ? rows : cols, length = by_rows ? cols : rows;
  if (transposes(op)) follow_cycles(conjugates(op), lines, length, ab, lda, ldb, alpha);
  else move_lines(conjugates(op), lines, length, ab, lda, ldb, alpha);
}

}  // namespace
}  // namespace trans
