// A matrix as it is stored and one seen transposed, and how each hands out the strips of a tile.
// Element j of line i is (i, j), counted from 0.
#pragma once

#include "trans/common/elements.hpp"

namespace trans {
namespace {

// A strip is `block` lines of one register each: square blocks side by side, with lines of 16 bytes. In its
// mirror image they lie one below the other. The loads put them where they belong, so the shuffles stay
// within 16 bytes, where they are cheap:
//
//     a b
//     c d     loaded   a b | e f     shuffled   a c | e g
//     e f              c d | g h                b d | f h
//     g h
template <class T>
constexpr int block = 16 / sizeof(T);
template <class T>
struct Strip {
  Pack<T, wide<T>> line[block<T>];
};

template <class T, class F, class... More>
INLINE Strip<T> map(F f, Strip<T> s, More... more) {
  for (int k = 0; k < block<T>; ++k) s.line[k] = f(s.line[k], more.line[k]...);
  return s;
}

// N elements: the first lines of blocks that lie one below the other.
template <int N, class T>
INLINE Pack<T, N> gather(const T* p, idx ld) {
  if constexpr (N == block<T>) return read<N>(p);
  else return pick<lanes_of<Pack<T, N>>, same_lane>(gather<N / 2>(p, ld), gather<N / 2>(p + N / 2 * ld, ld));
}

// Within each block, the elements of the lower or the upper halves of two registers in turn.
template <class T, int Half>
constexpr int interleaved(int lane) {
  constexpr int parts = is_complex<T> ? 2 : 1;
  const int element = lane / parts, at = element % block<T>;
  return (at % 2 * wide<T> + element - at + Half * block<T> / 2 + at / 2) * parts + lane % parts;
}
template <class T>
INLINE Strip<T> transpose_blocks(Strip<T> s) {
  constexpr int half = block<T> / 2, lanes = lanes_of<Pack<T, wide<T>>>;
  if constexpr (half > 0)
    for (int round = 1; round < block<T>; round *= 2) {
      const Strip<T> old = s;
      for (int k = 0; k < half; ++k) {
        s.line[2 * k] = pick<lanes, interleaved<T, 0>>(old.line[k], old.line[k + half]);
        s.line[2 * k + 1] = pick<lanes, interleaved<T, 1>>(old.line[k], old.line[k + half]);
      }
    }
  return s;
}

// Into the second cache: with a leading dimension like 4096 the first would drop it again before its use.
// The place may lie outside the array.
template <class T>
INLINE void prefetch(const T* p, idx ahead) {
  const std::uintptr_t address = reinterpret_cast<std::uintptr_t>(p) + ahead * sizeof(T);
  __builtin_prefetch(reinterpret_cast<const void*>(address), 0, 2);
}

// Past the caches, to an aligned place. Of a built-in store in a branch the optimizer may drop the hint.
template <class P>
INLINE void stream(void* p, P v) {
  if constexpr (Set::lanes > 2) asm("vmovntps %1, %0" : "=m"(*static_cast<P*>(p)) : "v"(v));
  else asm("movntps %1, %0" : "=m"(*static_cast<P*>(p)) : "x"(v));
}

// Tiles are visited downwards. While the strips at line k of tile (i, j) are in work, look_ahead asks for as
// many cache lines of a tile further down.
template <class T>
struct Stored {
  using Value = std::remove_const_t<T>;
  T* p;
  idx ld;

  INLINE T* at(idx i, idx j) const { return p + i * ld + j; }
  INLINE Strip<Value> strip(idx i, idx j) const {
    Strip<Value> s;
    for (int k = 0; k < block<T>; ++k) s.line[k] = read<wide<T>>(at(i + k, j));
    return s;
  }
  INLINE void put(idx i, idx j, Strip<Value> s) const {
    for (int k = 0; k < block<T>; ++k) write(at(i + k, j), s.line[k]);
  }
  INLINE void look_ahead(idx i, idx j, idx k) const {
    for (int l = 0; l < block<T>; ++l) prefetch(at(i + k + l, j), tile<T> * ld);
  }
};
template <class T>
struct Transposed {
  const T* p;
  idx ld;

  INLINE const T* at(idx i, idx j) const { return p + j * ld + i; }
  INLINE Strip<T> strip(idx i, idx j) const {
    Strip<T> s;
    for (int k = 0; k < block<T>; ++k) s.line[k] = gather<wide<T>>(at(i, j + k), ld);
    return transpose_blocks(s);
  }
  INLINE void look_ahead(idx i, idx j, idx k) const {
    for (int l = 0; l < block<T>; ++l) prefetch(at(i, j + k + l), 2 * tile<T>);
  }
};

// Calls each(k, l) for the strips of a tile, row by row, and row(k) before each row.
template <class T, class Row, class Each>
INLINE void each_strip(Row row, Each each) {
#pragma clang loop unroll(disable)
  for (idx k = 0; k < tile<T>; k += block<T>) {
    row(k);
    for (idx l = 0; l < tile<T>; l += wide<T>) each(k, l);
  }
}

}  // namespace
}  // namespace trans
