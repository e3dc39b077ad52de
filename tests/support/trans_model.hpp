// Matrix copies one element at a time, with each kernel set's rounding, and arrays to try them on.
#pragma once

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <limits>
#include <string>
#include <tuple>

#include "support/guarded.hpp"
#include "support/sets.hpp"
#include "trans/kernels.hpp"

using trans::Complex;

template <class T>
constexpr bool is_complex = !std::is_floating_point_v<T>;
template <class T>
using RealOf = std::conditional_t<alignof(T) == alignof(float), float, double>;
template <class T>
constexpr char precision = is_complex<T> ? (sizeof(T) == 8 ? 'c' : 'z') : (sizeof(T) == 4 ? 's' : 'd');
using AllPrecisions = testing::Types<float, double, Complex<float>, Complex<double>>;

template <class T>
T number(double re, double im = 0) {
  if constexpr (is_complex<T>) return {RealOf<T>(re), RealOf<T>(im)};
  else return T(re);
}

template <class T>
struct TransSet : trans::Routines<T> {
  std::string name;

  bool fuses() const { return ::fuses(name); }
};
template <class T>
std::vector<TransSet<T>> trans_sets() {
  std::vector<TransSet<T>> sets;
  const auto add = [&](const std::string& name, const trans::Precisions& all) {
    const auto routines = std::get<trans::Routines<T>>(std::tuple{all.s, all.d, all.c, all.z});
    for (const KernelSet& running : kernel_sets())
      if (name == running.name) sets.push_back({routines, name});
  };
#define ADD_SET(set, ...) add(#set, trans::set::routines);
  PROCESSOR_SETS(ADD_SET)
#undef ADD_SET
  return sets;
}

// --- arithmetic ---

enum Form { Plain, ElementFused, AlphaFused };
// A set that fuses has the alpha-fused form for complex floats in some kernels.
template <class T>
Form form_of(const TransSet<T>& set, bool alpha_for_floats = false) {
  return !set.fuses() ? Plain : alpha_for_floats && precision<T> == 'c' ? AlphaFused : ElementFused;
}

template <class T>
T conjugated_for(char op, T x) {
  if constexpr (is_complex<T>)
    if (is_any(op, "RC")) x.im = -x.im;
  return x;
}
template <class T>
T product(Form form, T a, T x) {
  if constexpr (!is_complex<T>) return a * x;
  else if (form == Plain) return {x.re * a.re - x.im * a.im, x.re * a.im + x.im * a.re};
  else if (form == ElementFused)
    return {std::fma(x.re, a.re, -x.im * a.im), std::fma(x.re, a.im, x.im * a.re)};
  else return {std::fma(x.re, a.re, -x.im * a.im), std::fma(x.im, a.re, x.re * a.im)};
}
// Of real products the first is the one that is fused.
template <class T>
T sum(Form form, T a, T x, T b, T y) {
  const T first = product(form, a, x), second = product(form, b, y);
  if constexpr (is_complex<T>) return {first.re + second.re, first.im + second.im};
  else return form == Plain ? first + second : std::fma(a, x, second);
}

// --- arrays ---

// Where the elements of a matrix lie; the array ends with the last one.
struct Layout {
  idx rows, cols, down, across, ld;

  Layout(char ordering, idx m, idx n, idx gap, idx stride = 1) : rows(m), cols(n) {
    const bool by_columns = is(ordering, 'C');
    ld = (by_columns ? m : n) * stride + gap;
    down = by_columns ? stride : ld, across = by_columns ? ld : stride;
  }
  idx operator()(idx i, idx j) const { return i * down + j * across; }
  idx size() const { return rows && cols ? (*this)(rows - 1, cols - 1) + 1 : 0; }
};
// The same for op(matrix) of m x n.
inline Layout seen_as(char op, char ordering, idx m, idx n, idx gap, idx stride = 1) {
  if (!is_any(op, "TC")) return {ordering, m, n, gap, stride};
  return {is(ordering, 'C') ? 'R' : 'C', m, n, gap, stride};
}

// Full mantissas, and among them what a multiplication by 1 would change: signalling NaNs, each with its own
// payload, infinities and negative zeros.
template <class T>
std::vector<T> some_elements(idx n) {
  using R = RealOf<T>;
  using Bits = std::conditional_t<sizeof(R) == 4, std::uint32_t, std::uint64_t>;
  static std::uint64_t state = 1;
  const auto part = [] {
    state = state * 6364136223846793005 + 1442695040888963407;
    const R infinity = std::numeric_limits<R>::infinity();
    switch (state >> 57) {
      case 0: return std::bit_cast<R>(Bits(std::bit_cast<Bits>(infinity) + 1 + (state >> 20) % 9999));
      case 1: return infinity;
      case 2: return -R(0);
      default: return R(std::int64_t(state) * 0x1p-62);
    }
  };
  std::vector<T> v(n);
  for (T& x : v)
    if constexpr (is_complex<T>) x = {part(), part()};
    else x = part();
  return v;
}

// An array against the guard page behind it or the one before it, and what it should hold.
template <class T>
class Watched {
 public:
  Watched(Guarded& room, idx size, bool at_end)
      : expected(some_elements<T>(size)), p(room.hold(expected, at_end)) {}

  // Bit for bit, but that arithmetic may leave any quiet NaN.
  testing::AssertionResult is_as_expected() const {
    using R = RealOf<T>;
    using Bits = std::conditional_t<sizeof(R) == 4, std::uint32_t, std::uint64_t>;
    const auto bits = [](const T* array, std::size_t i) {
      const Bits quiet = std::bit_cast<Bits>(std::numeric_limits<R>::quiet_NaN());
      const Bits x = std::bit_cast<Bits>(reinterpret_cast<const R*>(array)[i]);
      return (x & quiet) == quiet ? quiet : x;
    };
    constexpr std::size_t parts = is_complex<T> ? 2 : 1;
    for (std::size_t i = 0; i < parts * expected.size(); ++i)
      if (bits(p, i) != bits(expected.data(), i))
        return testing::AssertionFailure() << "differs at position " << i / parts;
    return testing::AssertionSuccess();
  }

  std::vector<T> expected;
  T* p;
};
