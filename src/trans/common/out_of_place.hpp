// Copies and additions whose result goes to a matrix of its own: the kernels, and the entries that read the
// letters. A kernel sees lines and their length, whatever the ordering.
#pragma once

#include "trans/common/walks.hpp"

namespace trans {
namespace {

// A matrix with `stride` between the elements of a line.
template <class T>
struct Strided {
  T* p;
  idx ld, stride;

  INLINE T* at(idx i, idx j) const { return p + i * ld + j * stride; }
};

template <class T, class F>
INLINE void transpose_into(idx lines, idx length, Strided<const T> a, Strided<T> b, F f) {
  if (a.stride == 1 && b.stride == 1 && b.ld >= lines)
    return by_tiles(length, lines, Stored<T>{b.p, b.ld}, f, Transposed<T>{a.p, a.ld});
  by_halves({0, lines, 0, length}, 0, [=](Block leaf) {
    one_by_one(leaf, [=](idx i, idx j) INLINED { write(b.at(j, i), f(read<1>(a.at(i, j)))); });
  });
}

// B := alpha op(A) for A of lines x length.
template <class T>
[[gnu::noinline]] void copy(char op, idx lines, idx length, T alpha, Strided<const T> a, Strided<T> b) {
  if (lines <= 0 || length <= 0) return;
  const Scale<T> scale(alpha, conjugates(op), Element);
  if (transposes(op) && is_one(alpha)) transpose_into(lines, length, a, b, Move<T>{conjugates(op)});
  else if (transposes(op)) transpose_into(lines, length, a, b, scale);
  else if (a.stride == 1 && b.stride == 1)
    by_lines(lines, length, Stored<T>{b.p, b.ld}, scale, Stored<const T>{a.p, a.ld});
  else
    one_by_one({0, lines, 0, length},
               [=](idx i, idx j) INLINED { write(b.at(i, j), scale(read<1>(a.at(i, j)))); });
}

template <class T>
[[gnu::noinline]] void copy_entry(char ordering, char op, idx rows, idx cols, T alpha, const T* a, idx lda,
                                  idx stridea, T* b, idx ldb, idx strideb) {
  if (!is_ordering(ordering) || !is_operation(op)) return;
  const bool by_rows = is(ordering, 'R');
  copy<T>(op, by_rows ? rows : cols, by_rows ? cols : rows, alpha, {a, lda, stridea}, {b, ldb, strideb});
}

template <class T>
INLINE bool wants_team(idx rows, idx cols) {
  return rows > 16 && cols > 16 && double(rows) * double(cols) * sizeof(T) > 32768;
}

// One of the two terms of an addition: factor op(matrix).
template <class T>
struct Term {
  char op;
  T factor;
  const T* p;
  idx ld;

  INLINE Stored<const T> stored() const { return {p, ld}; }
  INLINE Transposed<T> transposed() const { return {p, ld}; }
  INLINE Strided<const T> strided() const { return {p, transposes(op) ? 1 : ld, transposes(op) ? ld : 1}; }
};

// C := x + y, where x is not transposed unless y is too.
template <class T>
[[gnu::noinline]] void add(idx lines, idx length, const Term<T>& x, const Term<T>& y, Stored<T> c) {
  if (lines <= 0 || length <= 0) return;
  // C := a C + b Y' has a rounding and an order of its own.
  const bool update = x.op == 'N' && y.op == 'T' && x.p == c.p && x.ld == c.ld;
  const Fused form = update || conjugates(x.op) || conjugates(y.op) ? Alpha : Element;
  const Sum<T> sum{{x.factor, conjugates(x.op), form}, {y.factor, conjugates(y.op), form}, update};
  if (!transposes(y.op)) return by_lines(lines, length, c, sum, x.stored(), y.stored());

  const bool any_order = c.ld >= length && (x.p != c.p || x.ld == c.ld);
  if (any_order && transposes(x.op)) return by_tiles(lines, length, c, sum, x.transposed(), y.transposed());
  if (any_order) return by_tiles(lines, length, c, sum, x.stored(), y.transposed());

  const auto single = [=, a = x.strided(), b = y.strided()](idx i, idx j)
                          INLINED { write(c.at(i, j), sum(read<1>(a.at(i, j)), read<1>(b.at(i, j)))); };
  if (!update) return one_by_one({0, lines, 0, length}, single);
  by_halves({0, lines, 0, length}, 1, [=](Block leaf) {
    one_by_one({leaf.left, leaf.right, leaf.top, leaf.bottom}, [=](idx j, idx i) INLINED { single(i, j); });
  });
}

// The kernels take their terms in the order R, N, T, C; a pair of T's is exchanged too. It shows in which of
// the two products is fused.
template <class T>
[[gnu::noinline]] void add_entry(char ordering, char opa, char opb, idx rows, idx cols, T alpha, const T* a,
                                 idx lda, T beta, const T* b, idx ldb, T* c, idx ldc) {
  if (!is_operation(opa) || !is_operation(opb)) return;
  const Term<T> x{plain_letter<T>(opa), alpha, a, lda}, y{plain_letter<T>(opb), beta, b, ldb};
  const auto place = [](char op) { return op == 'R' ? 0 : op == 'N' ? 1 : op == 'T' ? 2 : 3; };
  const bool exchanged = place(y.op) < place(x.op) || (is(opa, 'T') && is(opb, 'T'));
  const bool by_rows = !is(ordering, 'C');
  add<T>(by_rows ? rows : cols, by_rows ? cols : rows, exchanged ? y : x, exchanged ? x : y, {c, ldc});
}

}  // namespace
}  // namespace trans
