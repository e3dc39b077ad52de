// The ways through a matrix: line by line, tile by tile, and by halving.
#pragma once

#include "trans/common/tiles.hpp"

namespace trans {
namespace {

// The lines top .. bottom-1, and in each the elements left .. right-1.
struct Block {
  idx top, bottom, left, right;
};
template <class Single>
INLINE void one_by_one(Block b, Single single) {
  if (b.left >= b.right) return;
  for (idx i = b.top; i < b.bottom; ++i)
#pragma clang loop unroll(disable)
    for (idx j = b.left; j < b.right; ++j) single(i, j);
}

// Lines from this length on first go to the beginning of a cache line, one element at a time.
template <class T>
constexpr idx long_line = 16 * tile<T>;
template <class T>
INLINE idx head_of(const T* line, idx length) {
  return length >= long_line<T> ? -reinterpret_cast<std::uintptr_t>(line) % 64 / sizeof(T) : 0;
}

// to[j] := f(from[j]...) in rising order of j, so `to` may lie at or below a source that it overlaps.
template <class T, class F, class... From>
INLINE void along_line(idx n, T* to, F f, const From*... from) {
  const auto single = [&](idx, idx j) INLINED { write(to + j, f(read<1>(from + j)...)); };
  idx j = head_of(to, n);
  one_by_one({0, 1, 0, j}, single);
#pragma clang loop unroll_count(2)
  for (; j + wide<T> <= n; j += wide<T>) write(to + j, f(read<wide<T>>(from + j)...));
  one_by_one({0, 1, j, n}, single);
}

// to(i, j) := f(from(i, j)...), line after line.
template <class T, class F, class... From>
[[gnu::noinline]] void by_lines(idx lines, idx length, Stored<T> to, F f, From... from) {
  if (to.ld == length && ((from.ld == length) && ...)) length *= lines, lines = 1;
  for (idx i = 0; i < lines; ++i) along_line(length, to.at(i, 0), f, from.at(i, 0)...);
}

// Beyond the second cache prefetches pay; beyond the third, stores that do not first read their line.
template <class T>
constexpr idx prefetch_from = (1 << 20) / sizeof(T);
template <class T>
constexpr idx stream_from = (8 << 20) / sizeof(T);

// Calls whole(i, j) for the tiles of `a` and single(i, j) for what they leave over. The tiles go down bands
// of 512 bytes: with 128 the memory gives little more than half its speed. After 512 lines the next band
// begins, while the processor still knows where their pages are.
template <class T, class Whole, class Single>
INLINE void each_tile(idx lines, idx length, Stored<T> a, Whole whole, Single single) {
  constexpr idx width = 8 * tile<T>, height = 512;
  const idx head = a.ld % tile<T> == 0 ? head_of(a.p, length) : 0;
  for (idx top = 0; top < lines; top += height) {
    const idx bottom = min(lines, top + height), low = top + round_down(bottom - top, tile<T>);
    for (idx left = 0, right; left < length; left = right) {
      right = min(length, left < head ? head : left + width);
      const idx edge = left + round_down(right - left, tile<T>);
      for (idx i = top; i < low; i += tile<T>)
        for (idx j = left; j < edge; j += tile<T>) whole(i, j);
      one_by_one({top, low, edge, right}, single);
      one_by_one({low, bottom, left, right}, single);
    }
  }
}

// to(i, j) := f(from(i, j)...) in any order: for sources that are transposed.
template <class T, class F, class... From>
[[gnu::noinline]] void by_tiles(idx lines, idx length, Stored<T> to, F f, From... from) {
  const bool distant = lines * length >= prefetch_from<T>;
  const bool whole_cache_lines = length >= long_line<T> && to.ld % tile<T> == 0 &&
                                 reinterpret_cast<std::uintptr_t>(to.p) % sizeof(T) == 0;
  const bool streaming = lines * length >= stream_from<T> && whole_cache_lines && ((from.p != to.p) && ...);
  const auto whole = [&](idx i, idx j) INLINED {
    each_strip<T>(
        [&](idx k) INLINED {
          if (distant) (from.look_ahead(i, j, k), ...);
          if (distant && !streaming) to.look_ahead(i, j, k);
        },
        [&](idx k, idx l) INLINED {
          const Strip<T> s = map(f, from.strip(i + k, j + l)...);
          if (!streaming) return to.put(i + k, j + l, s);
          for (int r = 0; r < block<T>; ++r) stream(to.at(i + k + r, j + l), s.line[r]);
        });
  };
  each_tile(lines, length, to, whole,
            [&](idx i, idx j) INLINED { write(to.at(i, j), f(read<1>(from.at(i, j))...)); });
  if (streaming) __builtin_ia32_sfence();
}

template <class T, class F>
INLINE void exchange_elements(T* a, T* b, F f) {
  const auto x = read<1>(a), y = read<1>(b);
  write(a, f(y));
  write(b, f(x));
}

// a(i, j) and b(j, i) trade places and go through f. Both tiles of a pair are first copied to the stack: with
// a leading dimension like 4096 their lines push each other out of the first cache while they are transposed.
template <class T, class F>
[[gnu::noinline]] void exchange_blocks(idx lines, idx length, Stored<T> a, Stored<T> b, F f) {
  const bool distant = lines * a.ld >= prefetch_from<T>;
  alignas(64) T kept_a[tile<T> * tile<T>], kept_b[tile<T> * tile<T>];
  const auto keep = [&](T* kept, Stored<T> from, idx i, idx j, auto look_ahead) INLINED {
    each_strip<T>(
        [&](idx k) INLINED {
          if (distant) look_ahead(k);
        },
        [&](idx k, idx l) INLINED { Stored<T>{kept, tile<T>}.put(k, l, from.strip(i + k, j + l)); });
  };
  const auto put_transposed = [&](const T* kept, Stored<T> to, idx i, idx j) INLINED {
    const Transposed<T> from{kept, tile<T>};
    each_strip<T>([](idx) INLINED {},
                  [&](idx k, idx l) INLINED { to.put(i + k, j + l, map(f, from.strip(k, l))); });
  };
  const auto whole = [&](idx i, idx j) INLINED {
    keep(kept_a, a, i, j, [&](idx k) INLINED { a.look_ahead(i, j, k); });
    keep(kept_b, b, j, i, [&](idx k) INLINED { Transposed<T>{b.p, b.ld}.look_ahead(i, j, k); });
    put_transposed(kept_a, b, j, i);
    put_transposed(kept_b, a, i, j);
  };
  each_tile(lines, length, a, whole,
            [&](idx i, idx j) INLINED { exchange_elements(a.at(i, j), b.at(j, i), f); });
}

// Halves the longer side, the first half first, down to leaves of 4 x 4. Where results share an address this
// order says which of them stays. An odd side gives its first half `extra` more, 0 or 1.
template <class Leaf>
[[gnu::noinline]] void by_halves(Block b, idx extra, const Leaf& leaf) {
  for (;;) {
    const idx lines = b.bottom - b.top, length = b.right - b.left;
    if (lines <= 4 && length <= 4) return leaf(b);
    Block first = b;
    if (length >= lines) first.right = b.left += (length + extra) / 2;
    else first.bottom = b.top += (lines + extra) / 2;
    by_halves(first, extra, leaf);
  }
}

}  // namespace
}  // namespace trans
