// Vectors of real or complex elements, and what a copy or an addition does to each element.
#pragma once

#include "blas/kernel/common/lanes.hpp"
#include "trans/kernels.hpp"

namespace trans {
namespace {

template <class T>
struct Parts {
  using Real = T;
};
template <class R>
struct Parts<Complex<R>> {
  using Real = R;
};
template <class T>
using Real = typename Parts<T>::Real;
template <class T>
constexpr bool is_complex = !std::is_same_v<T, Real<T>>;

// The letter in upper case, without a conjugation that changes nothing.
template <class T>
INLINE char plain_letter(char op) {
  return is_complex<T> ? upper(op) : transposes(op) ? 'T' : 'N';
}

// N elements side by side; `wide` of them fill a register.
template <class T, int N>
struct Packs {
  typedef Real<T> Type __attribute__((vector_size(N * sizeof(T))));
};
template <class T, int N>
using Pack = typename Packs<T, N>::Type;
template <class T>
constexpr int wide = 8 * Set::lanes / sizeof(T);

template <int N, class T>
INLINE Pack<T, N> read(const T* p) {
  Pack<T, N> v;
  __builtin_memcpy(&v, p, sizeof v);
  return v;
}
template <class T, class P>
INLINE void write(T* p, P v) {
  __builtin_memcpy(p, &v, sizeof v);
}

template <class P>
constexpr int lanes_of = sizeof(P) / sizeof(P{}[0]);

// The vector of `Count` lanes that has lane From(l) of a in lane l; those of b count on from a's.
template <int Count, auto From, class P>
INLINE auto pick(P a, P b) {
  return [&]<int... L>(Indices<int, L...>) INLINED {
    return __builtin_shufflevector(a, b, From(L)...);
  }(__make_integer_seq<Indices, int, Count>{});
}
template <auto From, class P>
INLINE P pick(P v) {
  return pick<lanes_of<P>, From>(v, v);
}
constexpr int same_lane(int l) { return l; }
constexpr int real_part(int l) { return l & ~1; }
constexpr int imaginary_part(int l) { return l | 1; }
constexpr int other_part(int l) { return l ^ 1; }
template <class T>
constexpr int first_element(int l) {
  return is_complex<T> ? l & 1 : 0;
}

template <class P, class T>
INLINE P repeat(T x) {
  return pick<lanes_of<P>, first_element<T>>(read<1>(&x), read<1>(&x));
}

template <class T>
INLINE bool is_one(T alpha) {
  if constexpr (is_complex<T>) return alpha.re == 1 && alpha.im == 0;
  else return alpha == 1;
}

// x or its conjugate, bit for bit.
template <class T>
struct Move {
  bool conjugate = false;

  template <class P>
  INLINE P operator()(P x) const {
    if constexpr (is_complex<T>) {
      using Bits = decltype(x < x);
      return P(Bits(x) ^ Bits(repeat<P>(T{0, conjugate ? -Real<T>(0) : 0})));
    }
    return x;
  }
};

// Which two of the four products in a complex alpha x a set with fused multiply-adds leaves unrounded: those
// with the real part of x, or with that of alpha. It is part of a kernel's result. In double precision it is
// always the element's.
enum Fused { Element, Alpha };

// alpha x, or alpha conj(x).
template <class T>
struct Scale {
  T alpha;

  INLINE Scale(T factor, bool, Fused) : alpha(factor) {}
  template <class P>
  INLINE P operator()(P x) const {
    return x * alpha;
  }
};
template <class R>
struct Scale<Complex<R>> {
  // The product is (xr, xi) first + (xi, xr) second, or else (xr, xr) first + (xi, xi) second. The
  // conjugation is a sign in whatever multiplies xi.
  Complex<R> first, second;
  Fused fused;

  INLINE Scale(Complex<R> alpha, bool conjugate, Fused form) : fused(form) {
    const auto [re, im] = conjugate ? Complex<R>{-alpha.re, -alpha.im} : alpha;
    if (crosswise()) first = {alpha.re, re}, second = {-im, alpha.im};
    else first = alpha, second = {-im, re};
  }
  // Where nothing is fused both ways give the same, and this one needs a shuffle less.
  INLINE bool crosswise() const { return !Set::fused || (std::is_same_v<R, float> && fused == Alpha); }

  template <class P>
  INLINE P operator()(P x) const {
    if (crosswise()) return madd(x, repeat<P>(first), pick<other_part>(x) * repeat<P>(second));
    return madd(pick<real_part>(x), repeat<P>(first), pick<imaginary_part>(x) * repeat<P>(second));
  }
};

// a x + b y. Complex products are rounded before they are added; of two real ones a set may fuse one.
template <class T>
struct Sum {
  Scale<T> a, b;
  bool fuse_second;

  template <class P>
  INLINE P operator()(P x, P y) const {
    if constexpr (is_complex<T> || !Set::fused) return a(x) + b(y);
    else return fuse_second ? madd(y, repeat<P>(b.alpha), a(x)) : madd(x, repeat<P>(a.alpha), b(y));
  }
};

}  // namespace
}  // namespace trans
