// The border between the outside, which passes everything by address, and the C++ inside. An outer form
// is derived from the signature of the C++ function: a forgotten argument fails to compile.
//
//   outside                             inside
//   letter                              Side, Uplo, Op, Diag; char where the routine checks it itself
//   INTEGER                             idx; idx& where the routine writes it (64-bit border only)
//   scalar                              double; const double& where it may stay unread
//   vector and increment                Vec
//   matrix and leading dimension        Mat
//   anything else                       the pointer itself
#pragma once

#include <array>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "base/export.hpp"
#include "base/pointers.hpp"
#include "base/views.hpp"

namespace edge {

using Public = std::int32_t;    // the integers of the exported routines
using Internal = std::int64_t;  // those of the jorv_ symbols

template <class A>
inline constexpr int slots = 1;  // how many of the caller's pointers make one parameter
template <class T>
inline constexpr int slots<Vec<T>> = 2;
template <class T>
inline constexpr int slots<Mat<T>> = 2;

inline char upper(char letter) { return letter >= 'a' && letter <= 'z' ? char(letter - 32) : letter; }

template <class E>
struct Letters;  // the letters that mean an option, the last one also standing for any other
template <>
struct Letters<Side> {
  static constexpr char valid[] = "LR";
};
template <>
struct Letters<Uplo> {
  static constexpr char valid[] = "UL";
};
template <>
struct Letters<Op> {
  static constexpr char valid[] = "NTC";
};
template <>
struct Letters<Diag> {
  static constexpr char valid[] = "UN";
};

template <class A, class Int>
INLINE A read(void* const* p) {
  if constexpr (std::is_enum_v<A>) {
    constexpr auto& valid = Letters<A>::valid;
    return A(upper(*static_cast<const char*>(*p)) == valid[0] ? valid[0] : valid[1]);
  } else if constexpr (std::is_same_v<A, idx>) {
    return *static_cast<const Int*>(*p);
  } else if constexpr (slots<A> == 2) {
    return A{static_cast<decltype(A::p)>(p[0]), *static_cast<const Int*>(p[1])};
  } else if constexpr (std::is_pointer_v<A>) {
    return static_cast<A>(*p);
  } else {
    static_assert(!std::is_same_v<A, idx&> || sizeof(Int) == sizeof(idx),
                  "needs a copy of the public integer");
    return static_cast<A>(*static_cast<std::remove_reference_t<A>*>(*p));
  }
}

// Where the parameters of a function begin among the caller's pointers; the last entry is their number.
template <class... A>
inline constexpr auto places = [] {
  std::array<int, sizeof...(A) + 1> at{};
  int next = 0, i = 0;
  ((at[i++] = next, next += slots<A>), ...);
  at[i] = next;
  return at;
}();

// 0, or the position of the pointer that breaks the BLAS rule for its kind: a known letter, a size of at
// least 0, an increment other than 0, a leading dimension that holds the rows (`rows` moves on).
template <class A, class Int>
INLINE int wrong(void* const* p, int at, const idx*& rows) {
  if constexpr (std::is_enum_v<A>) {
    for (char valid : Letters<A>::valid)
      if (valid != 0 && upper(*static_cast<const char*>(p[at])) == valid) return 0;
    return at + 1;
  } else if constexpr (std::is_same_v<A, idx>) {
    return *static_cast<const Int*>(p[at]) < 0 ? at + 1 : 0;
  } else if constexpr (slots<A> == 2) {
    const Int second = *static_cast<const Int*>(p[at + 1]);
    if constexpr (requires(A a) { a.inc; }) return second == 0 ? at + 2 : 0;
    else return second < max<idx>(1, *rows++) ? at + 2 : 0;
  } else {
    return 0;
  }
}

// F is a C++ function or a callable object with one signature.
template <class F>
struct Signature : Signature<decltype(&F::operator())> {};
template <class R, class... A>
struct Signature<R (*)(A...)> {
  using Result = R;

  template <class Int, class F>
  INLINE static R call(F f, void* const* p) {
    return [&]<std::size_t... I>(std::index_sequence<I...>) -> R {
      return f(read<A, Int>(p + places<A...>[I])...);
    }(std::index_sequence_for<A...>{});
  }
  // The position of the first wrong argument, or 0. rows(arguments...) tells how many rows each matrix
  // holds, in their order; without matrices it is null.
  template <class Int, class Rows>
  INLINE static int check(Rows rows, void* const* p) {
    return [&]<std::size_t... I>(std::index_sequence<I...>) {
      const auto held = [&] {
        if constexpr (std::is_same_v<Rows, std::nullptr_t>) return std::array<idx, 1>{};
        else return rows(read<A, Int>(p + places<A...>[I])...);
      }();
      const idx* next = held.data();
      int position = 0;
      (void)((position = wrong<A, Int>(p, places<A...>[I], next)) || ...);
      return position;
    }(std::index_sequence_for<A...>{});
  }
  static constexpr int pointers = places<A...>[sizeof...(A)];
};
template <class C, class R, class... A>
struct Signature<R (C::*)(A...) const> : Signature<R (*)(A...)> {};
template <class F>
using Of = Signature<std::remove_cvref_t<std::decay_t<F>>>;

}  // namespace edge

// A by-address function over a C++ function, with integers of one width.
#define BY_ADDRESS(symbol, count, function, Int)                           \
  EXPORT edge::Of<decltype(function)>::Result symbol(PARAMETERS_##count) { \
    static_assert(edge::Of<decltype(function)>::pointers == count);        \
    void* const p[]{ARGUMENTS_##count};                                    \
    return edge::Of<decltype(function)>::call<Int>(function, p);           \
  }
