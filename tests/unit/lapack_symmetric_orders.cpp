// The kernels of the reductions to tridiagonal form against scalar code that rounds as each set says.
#include <gtest/gtest.h>

#include <string_view>

#include "lapack_ps/symmetric.hpp"
#include "support/dense.hpp"
#include "support/lapack_sets.hpp"
#include "support/system.hpp"

namespace {

using std::fma;
using Values = std::vector<double>;

// Random numbers, counted from 1, that begin `offset` doubles behind a 16-byte boundary.
struct Operand {
  Values memory;
  idx ld, offset;

  Operand(idx ld, idx columns, idx offset, unsigned seed)
      : memory(dense::random(ld * columns + 1, 1, seed).entries), ld(ld), offset(offset) {}
  double& operator()(idx i, idx j = 1) { return memory[offset + i - 1 + (j - 1) * ld]; }
  DMat matrix() { return {&(*this)(1), ld}; }
  DVec vector() { return {&(*this)(1), 3}; }  // the increment is not used
};

struct Case {
  std::string_view set;
  bool upper;
  idx m, n;
  int alignment;  // 2: all operands on a boundary, 1: all 8 bytes behind one, -1: odd leading dimensions
  bool grouped;

  bool fused() const { return fuses(set); }
  idx lanes() const { return set.starts_with("avx") ? 4 : 2; }
  double madd(double a, double b, double c) const { return fused() ? fma(a, b, c) : a * b + c; }
  bool is_off(idx row) const { return grouped && alignment > 0 && row % 2 == alignment % 2; }
  Uplo uplo() const { return upper ? Upper : Lower; }
  Operand operand(idx columns, unsigned seed) const {
    return {m + m % 2 + (alignment < 0), columns, alignment == 1, seed};
  }
  idx column(idx number) const { return upper ? m - number : 1 + number; }

  // Where a row stands among those from `top` to `bottom` that a pass takes.
  enum Part { Diagonal, Aside, InVector };
  Part part(idx row, idx top, idx bottom) const {
    const idx begin = top + is_off(top);
    return row < top || row > bottom                                                ? Diagonal
           : row >= begin && row < begin + (bottom + 1 - begin) / lanes() * lanes() ? InVector
                                                                                    : Aside;
  }
  // The same for a column of a pair, or one alone.
  Part part_in_column(idx row, idx number, bool paired) const {
    const idx j = column(number), own = paired && number % 2 == 0;
    return upper ? part(row, 1, j - own) : part(row, j + own, m);
  }
};

double joined(Values sums) {
  for (std::size_t half = sums.size() / 2; half > 0; half /= 2)
    for (std::size_t i = 0; i < half; ++i) sums[i] += sums[i + half];
  return sums[0];
}

// x' A(top:bottom, j) for a column alone, or for one of four.
double dot(const Case& c, Operand& a, Operand& x, idx j, idx top, idx bottom, bool of_four) {
  const auto p = [&](idx i) { return a(i, j) * x(i); };
  const bool widest = c.set == "avx512_orq";
  Values sums(widest ? 16 : of_four ? c.lanes() : 2 * c.lanes());
  const idx count = sums.size(), block = of_four ? count : 2 * count;
  idx i = top;
  if (top <= bottom && c.is_off(top)) sums[0] = p(i++);
  for (; i + block <= bottom + 1; i += block)
    for (idx k = 0; k < count; ++k)
      if (of_four) sums[k] += p(i + k);
      else if (widest) sums[k] = fma(a(i + k, j), x(i + k), fma(a(i + k + 16, j), x(i + k + 16), sums[k]));
      else if (c.fused()) sums[k] += fma(a(i + k, j), x(i + k), p(i + k + 8));
      else sums[k] = sums[k] + p(i + k) + p(i + k + count);
  for (idx k = 0; widest && i <= bottom; ++i, ++k) sums[k % 8] = fma(a(i, j), x(i), sums[k % 8]);
  double sum = joined(sums);
  for (; i <= bottom; ++i) sum += p(i);
  return sum;
}

void four_columns(const Case& c, idx j, double alpha, Operand& a, Operand& x, Operand& y) {
  const idx top = c.upper ? 1 : j + 4, bottom = c.upper ? j - 1 : c.m;
  for (idx i = std::min(top, j); i <= std::max(bottom, j + 3); ++i) {
    const auto entry = [&](idx k) { return c.upper == (i < j + k) ? a(i, j + k) : a(j + k, i); };
    const auto chain = [&](double sum, std::initializer_list<int> order) {
      for (const int k : order) sum = c.madd(entry(k), x(j + k) * alpha, sum);
      return sum;
    };
    const auto single = [&](double sum) {
      return c.fused() ? chain(sum, {2, 0}) + chain(0, {3, 1}) : chain(sum, {0, 1, 2, 3});
    };
    const auto with_dot = [&](double sum) { return c.madd(alpha, dot(c, a, x, i, top, bottom, true), sum); };
    const Case::Part part = c.part(i, top, bottom);
    if (part == Case::InVector) y(i) = chain(y(i), {0, 1, 2, 3});
    else if (part == Case::Aside)
      y(i) = c.upper && i == 1 && c.is_off(1) && !c.fused() ? chain(0, {0, 1, 2, 3}) + y(i) : single(y(i));
    else if (!c.upper) y(i) = with_dot(single(y(i)));
    else if (c.alignment == 1) y(i) = single(with_dot(y(i)));
    else y(i) = c.alignment == 2 ? chain(with_dot(y(i)), {1, 2, 3, 0}) : chain(with_dot(y(i)), {0, 1, 2, 3});
  }
}

void check_product(const lapack::ps::Symmetric& kernels, const Case& c) {
  const double alpha = 0.7, beta = c.n == 5 ? 0 : -1.3;
  Operand a = c.operand(c.m, 1), x = c.operand(1, 2), y = c.operand(1, 3), got = y;
  if (beta == 0) got(1) = NAN;
  kernels.dsymv_nb(c.uplo(), c.m, c.n, alpha, a.matrix(), x.vector(), beta, got.vector());
  for (idx i = 1; i <= c.m; ++i) y(i) *= beta;
  idx number = 0;
  for (; c.grouped && number + 4 <= c.n; number += 4)
    four_columns(c, c.column(c.upper ? number + 3 : number), alpha, a, x, y);
  for (; number < c.n; ++number) {
    const idx j = c.column(number), top = c.upper ? 1 : j + 1, bottom = c.upper ? j - 1 : c.m;
    const double t = x(j) * alpha, s = dot(c, a, x, j, top, bottom, false);
    for (idx i = top; i <= bottom; ++i) y(i) = c.madd(a(i, j), t, y(i));
    y(j) = c.upper ? c.madd(a(j, j), t, c.madd(alpha, s, y(j))) : c.madd(alpha, s, c.madd(a(j, j), t, y(j)));
  }
  EXPECT_EQ(got.memory, y.memory);
}

void check_rank_two(const lapack::ps::Symmetric& kernels, const Case& c) {
  Operand a = c.operand(c.m, 1), x = c.operand(1, 2), y = c.operand(1, 3), got = a;
  kernels.dsyr2_nb(c.uplo(), c.m, c.n, 0.7, x.vector(), y.vector(), got.matrix());
  // For the diagonal of a pair, the rows aside and those in vectors: x first, y first, or their sum.
  const char* const forms = c.upper && c.alignment > 0 ? (c.fused() ? "xxy" : "xss")
                            : c.fused()                ? "yxx"
                            : c.upper                  ? "ysx"
                                                       : "ssx";
  for (idx number = 0; number < c.n; ++number)
    for (idx j = c.column(number), i = c.upper ? 1 : j; i <= (c.upper ? j : c.m); ++i) {
      const char form = c.grouped && number < c.n / 2 * 2 ? forms[c.part_in_column(i, number, true)] : 'x';
      const double t1 = 0.7 * y(j), t2 = 0.7 * x(j);
      a(i, j) = form == 'x'   ? c.madd(y(i), t2, c.madd(x(i), t1, a(i, j)))
                : form == 'y' ? c.madd(x(i), t1, c.madd(y(i), t2, a(i, j)))
                              : (x(i) * t1 + y(i) * t2) + a(i, j);
    }
  EXPECT_EQ(got.memory, a.memory);
}

void check_rank_2k(const lapack::ps::Symmetric& kernels, const Case& c) {
  const idx k = 10;
  Operand a = c.operand(k, 1), b = c.operand(k, 2), wanted = c.operand(c.m, 3), got = wanted;
  kernels.dsyr2k_nb(c.uplo(), nullptr, c.m, k, c.n, nullptr, a.matrix(), b.matrix(), nullptr, got.matrix());
  for (idx number = 0; number < c.n; ++number)
    for (idx j = c.column(number), i = c.upper ? 1 : j; i <= (c.upper ? j : c.m); ++i) {
      const Case::Part part =
          c.part_in_column(i, number, c.grouped && c.alignment > 0 && number < c.n / 2 * 2);
      double& z = wanted(i, j);
      for (idx t = 1; t <= k;) {
        const idx terms = t + 3 <= k ? 4 : 1;
        const auto ab = [&](idx u, double sum = 0) { return fma(a(i, t + u), b(j, t + u), sum); };
        const auto ba = [&](idx u, double sum = 0) { return fma(b(i, t + u), a(j, t + u), sum); };
        if (c.set == "avx2" && terms == 4)
          z = part == Case::InVector ? (-ab(2, ab(3, -z)) - ba(2, ba(3))) - (ab(0, ab(1)) + ba(0, ba(1)))
              : part == Case::Aside
                  ? (-ba(3, ba(2, -z)) - ab(3, ab(2))) - (ba(1, ba(0)) + ab(1, ab(0)))
                  : fma(-a(j, t), 2 * b(j, t), z - ab(1, ab(2, ab(3))) - ab(1, ab(2, ab(3))));
        else if (part == Case::Diagonal)
          for (idx u = t + terms - 1; u >= t; --u) z = c.madd(-2 * b(j, u), a(j, u), z);
        else
          for (idx u = t; u < t + terms; ++u) z = c.madd(-b(i, u), a(j, u), c.madd(-a(i, u), b(j, u), z));
        t += terms;
      }
    }
  EXPECT_EQ(got.memory, wanted.memory);
}

void check_every_case(bool reproducible) {
  for (const auto& set : SETS_OF(symmetric))
    for (const auto [m, n] : {std::pair<idx, idx>{1, 1}, {2, 2}, {5, 5}, {30, 3}, {39, 39}, {76, 10}})
      for (const bool upper : {true, false})
        for (const int alignment : {2, 1, -1}) {
          SCOPED_TRACE(testing::Message() << set.name << " " << m << " " << n << "LU"[upper] << alignment);
          const std::string_view name = set.name;
          Case c{name, upper, m, n, alignment, name != "def" && name != "avx512_orq"};
          check_rank_2k(*set.table, c);  // never asks for the mode
          c.grouped &= !reproducible;
          check_product(*set.table, c), check_rank_two(*set.table, c);
        }
}

// The mode is settled at its first use, so this comes first.
TEST(SymmetricKernels, ForgetAddressesInAReproducibilityMode) {
  const auto ask = [] { return check_every_case(true), std::vector<int>{HasFailure()}; };
  EXPECT_EQ(in_child({"JORV_CBWR=AUTO"}, ask), std::vector<int>{false});
}

TEST(SymmetricKernels, RoundAsTheirSetSays) { check_every_case(false); }

}  // namespace
