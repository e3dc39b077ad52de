// Packing for a caller that builds complex products from real ones. The library itself has no use for it, so
// it goes element by element.
#pragma once

#include "base/letters.hpp"
#include "blas/kernel/common/gemm/pack.hpp"

namespace {

// The formats: real and imaginary parts, or these and their sums.
constexpr int two_parts = 4096, three_parts = 256;

struct Complex {
  double re, im;
};

// op(X) of a complex matrix whose leading dimension counts doubles. Any letter but N and T conjugates.
struct ComplexLines {
  const double* p;
  idx ld;
  bool across, conjugate;

  INLINE Complex operator()(idx line, idx step) const {
    const double* z = across ? p + 2 * line + step * ld : p + 2 * step + line * ld;
    return {z[0], conjugate ? -z[1] : z[1]};
  }
};

// A Format as for the packed product, and what the set's extended packing has of its own:
//   strided        panels lie `panel_size` apart instead of side by side
//   halves         narrow panels of B are spaced by their share of the panel size
//   always_scales  alpha is applied to A too, and to B even when it is 1
//   sums           the format of three parts is known
template <class Format>
struct ExtendedPacking {
  // The panels P of value(line, step), zero where the operand ends.
  template <class P, idx Unit, class Value>
  static void fill(idx lines, idx depth, double* packed, const idx& panel_size, Value value) {
    const idx padded = round_up(depth, Format::kr), apart = Format::strided ? panel_size : Unit * padded;
    const auto one = [&](idx from, idx there, idx width) __attribute__((noinline)) {
      const idx within = requires { Format::halves; } ? from % Unit * apart / Unit : from % Unit * padded;
      double* to = packed + from / Unit * apart + within;
      for (idx l = 0; l < padded; ++l)
        for (idx i = 0; i < width; ++i) *to++ = i < there && l < depth ? value(from + i, l) : 0;
    };
    P::each(lines, [&]<Panel Q>(idx from, idx there) { one(from, there, Q.width); });
  }

  template <class P, idx Unit>
  static void split(int parts, idx lines, idx depth, ComplexLines x, const double* alpha,
                    double* const* packed, const idx& panel_size) {
    for (int part = 0; part < parts; ++part)
      fill<P, Unit>(lines, depth, packed[part], panel_size, [&](idx line, idx step) {
        Complex z = x(line, step);
        if (alpha) z = {madd(alpha[0], z.re, -(alpha[1] * z.im)), madd(alpha[1], z.re, alpha[0] * z.im)};
        return part == 0 ? z.re : part == 1 ? z.im : z.re + z.im;
      });
  }

  static constexpr bool always_scales = requires { Format::always_scales; };
  static constexpr bool sums = requires { Format::sums; };
  static bool conjugates(char trans) { return !is_any(trans, "NT"); }

  // With two parts A is taken for a real matrix.
  static int copya_ext(int format, char trans, idx m, idx k, CMat a, double* const* packed,
                       const idx& panel_size, const double* alpha) {
    using Rows = typename Format::Rows;
    if (sums && format == three_parts) {
      split<Rows, Format::mr>(3, m, k, {a.p, a.ld, is(trans, 'N'), conjugates(trans)}, nullptr, packed,
                              panel_size);
    } else if (format == two_parts) {
      const Lines rows{a.p, a.ld, is(trans, 'N')};
      fill<Rows, Format::mr>(m, k, packed[0], panel_size, [&](idx i, idx l) {
        return always_scales && alpha ? *alpha * *rows.from(i, l).p : *rows.from(i, l).p;
      });
    } else {
      return 1;
    }
    return 0;
  }

  static int copyb_ext(int format, char trans, idx k, idx n, CMat b, double* const* packed,
                       const idx& panel_size, const double* alpha) {
    if (format != two_parts && !(sums && format == three_parts)) return 1;
    const bool scales = format == two_parts && (always_scales || alpha[0] != 1 || alpha[1] != 0);
    split<typename Format::Columns, Format::nr>(format == two_parts ? 2 : 3, n, k,
                                                {b.p, b.ld, !is(trans, 'N'), conjugates(trans)},
                                                scales ? alpha : nullptr, packed, panel_size);
    return 0;
  }
};

// The extended format of the sets with 256-bit vectors.
struct FoursByEights {
  static constexpr idx mr = 4, nr = 8, kr = 4;
  using Rows = Panels<Panel{4, 1}>;
  using Columns = Panels<Panel{8}, Panel{4, 1}>;
  static constexpr bool strided = true, halves = true;
};

}  // namespace
