// The vector routines of every kernel set.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <functional>
#include <numeric>

#include "support/guarded.hpp"
#include "support/plain.hpp"
#include "support/sets.hpp"

namespace {

constexpr double inf = INFINITY, nan = NAN;

class Level1 : public testing::TestWithParam<KernelSet> {
 protected:
  const blas::Level1& kernels = GetParam().level1;
  const std::string set = GetParam().name;
};
INSTANTIATE_TEST_SUITE_P(, Level1, testing::ValuesIn(kernel_sets()),
                         [](const auto& info) { return std::string(info.param.name); });

std::vector<double> randoms(std::size_t n, std::uint32_t seed) {
  std::vector<double> v(n);
  for (double& x : v) x = (seed = seed * 1664525 + 1013904223) / 4294967296.0 - 0.3;
  return v;
}
// Small integers: every order of summation is exact.
std::vector<double> integers(std::size_t n, std::uint32_t seed) {
  std::vector<double> v = randoms(n, seed);
  for (double& x : v) x = std::floor(16 * x);
  return v;
}

// Every call sees its arrays end where the next page must not be touched, then begin there.
TEST_P(Level1, MatchesTheDefinitionAndStaysInside) {
  Guarded xs(6500), ys(6500);
  for (const idx n : {0, 1, 2, 3, 4, 5, 7, 8, 9, 15, 16, 17, 31, 33, 63, 100, 600, 2101})
    for (const auto& [incx, incy] : {std::pair{1, 1}, {-1, -1}, {1, -1}, {2, 3}, {-3, 1}, {0, 1}, {1, 0}})
      for (const bool at_end : {true, false}) {
        const auto size = [n = n](idx inc) { return 1 + std::max<idx>(n - 1, 0) * std::abs(inc); };
        const std::vector<double> x0 = integers(size(incx), 1), y0 = integers(size(incy), 2);
        const DVec x{xs.hold(x0, at_end), incx}, y{ys.hold(y0, at_end), incy};
        std::vector<double> xe = x0, ye = y0;
        const DVec x_expected{xe.data(), incx}, y_expected{ye.data(), incy};
        const auto check = [&](const char* routine) {
          const std::string where = std::string(routine) + " n " + std::to_string(n) + " incx " +
                                    std::to_string(incx) + " incy " + std::to_string(incy);
          EXPECT_EQ(std::vector<double>(x.p, x.p + xe.size()), xe) << where;
          EXPECT_EQ(std::vector<double>(y.p, y.p + ye.size()), ye) << where;
        };

        EXPECT_EQ(kernels.xddot(n, x, y), plain::xddot(n, x, y)) << n << " " << incx << " " << incy;
        EXPECT_EQ(kernels.dasum(n, x),
                  plain::dasum(n, {x.p, std::abs(incx)}) + (incx == 0 ? n * std::fabs(x0[0]) : 0));
        EXPECT_EQ(kernels.idamax(n, x), plain::idamax(n, x));
        const double norm = plain::dnrm2(n, {x.p, std::abs(incx)});
        EXPECT_NEAR(kernels.dnrm2(n, x), norm, 1e-13 * norm);
        check("none may write");

        plain::xdaxpy(n, 3, x_expected, y_expected), kernels.xdaxpy(n, 3, x, y), check("daxpy");
        plain::xdswap(n, x_expected, y_expected), kernels.xdswap(n, x, y), check("dswap");
        plain::xdrot(n, x_expected, y_expected, 2, -1), kernels.xdrot(n, x, y, 2, -1), check("drot");
        plain::xdcopy(n, x_expected, y_expected), kernels.xdcopy(n, x, y), check("dcopy");
        const DVec scaled = x_expected.first(n);
        for (idx i = 1; i <= n; ++i) scaled(i) *= -1;
        kernels.dscal(n, -1, x), check("dscal");
      }
}

TEST_P(Level1, SinglePrecisionIsSummedInDouble) {
  for (const idx n : {0, 1, 7, 8, 9, 31, 100, 129})
    for (const auto& [incx, incy] : {std::pair{1, 1}, {-1, -1}, {1, -1}, {2, 3}, {0, 1}}) {
      const std::vector<double> wide = integers(3 * n + 1, 1);
      std::vector<float> x(wide.begin(), wide.end()), y(wide.rbegin(), wide.rend());
      x[0] = y[0] = 4097;  // its square needs more than single precision
      const Vec<const float> a{x.data(), incx}, b{y.data(), incy};
      EXPECT_EQ(kernels.xdsdot(n, a, b), plain::xdsdot(n, a, b)) << n << " " << incx << " " << incy;
    }
}

TEST_P(Level1, NormScalesByTheLargestSoFar) {
  const bool avx2 = set == "avx2", fused = set == "avx512_orq";
  const auto norm = [&](const std::vector<double>& x) {
    double scale = 0, sum = 1;
    for (double v : x) {
      const double a = std::fabs(v);
      if (a == 0) continue;
      const double t = a > scale ? scale / a : a / scale;
      if (a > scale) sum = avx2 || fused ? std::fma(sum, t * t, 1) : sum * t * t + 1, scale = a;
      else sum = fused ? std::fma(t, t, sum) : sum + t * t;
    }
    return scale * std::sqrt(sum);
  };
  std::vector<double> rising = randoms(100, 1);
  for (int i = 0; i < 100; ++i) rising[i] *= std::exp2(i / 3 * 20);
  const std::vector<double> denormals(20, 5e-324), infinite{1, inf, 2}, zeros(30, 0.0);
  for (const std::vector<double>& x : {randoms(1000, 3), rising, denormals, infinite, zeros})
    EXPECT_EQ(kernels.dnrm2(x.size(), {x.data()}), norm(x));
  const std::vector<double> unknown{1, nan, 2, 3, 4, 5, 6, 7, 8, 9}, both(10, inf);
  EXPECT_TRUE(std::isnan(kernels.dnrm2(10, {unknown.data()})));
  EXPECT_TRUE(std::isnan(kernels.dnrm2(10, {both.data()})));
  EXPECT_EQ(kernels.dnrm2(1, {both.data(), 0}), inf);
}

TEST_P(Level1, FindsTheFirstOfTheLargest) {
  for (const idx n : {1, 2, 9, 130, 1000})
    for (const idx at : {idx(1), n / 2 + 1, n}) {
      std::vector<double> x = randoms(n, n);
      for (idx i = at; i <= n; i += 3) x[i - 1] = i % 2 ? -7 : 7;
      EXPECT_EQ(kernels.idamax(n, {x.data()}), at) << n;
      if (at > 1) x[at - 2] = nan;
      EXPECT_EQ(kernels.idamax(n, {x.data()}), at == 2 ? 1 : at) << n << ": a NaN is never larger";
    }
}

TEST_P(Level1, FactorsOfZeroAndOne) {
  const std::vector<double> x{inf, nan, -3, 0, 1};
  std::vector<double> y(5, 2.0), scaled = x;
  kernels.xdaxpy(5, 0, {x.data()}, {y.data()});
  if (set == "avx2") EXPECT_TRUE(std::isnan(y[0]) && std::isnan(y[1]) && y[2] == 2);
  else EXPECT_EQ(y, std::vector<double>(5, 2.0));
  kernels.dscal(5, 0, {scaled.data()});
  EXPECT_TRUE(std::isnan(scaled[0]) && std::isnan(scaled[1]) && std::signbit(scaled[2]));
}

// --- rotations ---

TEST_P(Level1, BuildsARotation) {
  struct Case {
    double a, b, r, z, c, s;
  };
  const double below5 = 4.999999999999999, c = 0.6000000000000001, s = 0.8000000000000002;
  for (const Case& x : {Case{0, 0, 0, 0, 1, 0},
                        {0, 2, 2, 1, 0, 1},
                        {3, 4, below5, 1.6666666666666665, c, s},
                        {-3, -4, -below5, 1.6666666666666665, c, s},
                        {4, 3, below5, c, s, c}}) {
    double a = x.a, b = x.b, cosine, sine;
    kernels.drotg(&a, &b, &cosine, &sine);
    EXPECT_EQ((std::vector{a, b, cosine, sine}), (std::vector{x.r, x.z, x.c, x.s})) << x.a << " " << x.b;
  }
}

TEST_P(Level1, AppliesAModifiedRotation) {
  struct Case {
    double flag, h11, h21, h12, h22;  // NaN: the flag implies it
  };
  for (const Case& h :
       {Case{-2, nan, nan, nan, nan}, {-1, 2, 3, 4, 5}, {0, nan, 3, 4, nan}, {1, 2, nan, nan, 5}})
    for (const idx inc : {1, -2}) {
      const std::vector<double> before = integers(60, 1);
      std::vector<double> x = before, y(before.rbegin(), before.rend());
      kernels.drotm(29, {x.data(), inc}, {y.data(), inc}, &h.flag);
      const bool full = h.flag == -1;
      for (idx i = 0; i < 29; ++i) {
        const idx at = i * std::abs(inc);
        const double a = before[at], b = before[59 - at];
        const double h11 = full || h.flag == 1 ? h.h11 : 1, h22 = full || h.flag == 1 ? h.h22 : 1;
        const double h21 = full || h.flag == 0 ? h.h21 : h.flag == 1 ? -1 : 0;
        const double h12 = full || h.flag == 0 ? h.h12 : h.flag == 1 ? 1 : 0;
        ASSERT_EQ(x[at], h11 * a + h12 * b) << h.flag;
        ASSERT_EQ(y[at], h21 * a + h22 * b) << h.flag;
      }
    }
}

// H (x1, y1) is (new x1, 0), and d1 x1^2 + d2 y1^2 keeps its value.
TEST_P(Level1, BuildsAModifiedRotation) {
  const double values[]{1, -1, 0.3, 1e-7, 1e7, 1e12};
  for (const double d1 : values)
    for (const double d2 : values)
      for (const double x1 : values)
        for (const double y1 : values) {
          const double p = d1 * x1 * x1, q = d2 * y1 * y1, size = std::fabs(p) + std::fabs(q);
          double a = d1, b = d2, x = x1, h[5]{7, 7, 7, 7, 7};
          kernels.drotmg(&a, &b, &x, y1, h);
          if (d1 < 0 || (q < 0 && std::fabs(p) <= -q)) {
            EXPECT_EQ((std::vector{h[0], h[1], h[2], h[3], h[4], a, b, x}),
                      (std::vector<double>{-1, 0, 0, 0, 0, 0, 0, 0}));
            continue;
          }
          const bool full = h[0] == -1;
          const double h11 = full || h[0] == 1 ? h[1] : 1, h12 = full || h[0] == 0 ? h[3] : 1;
          const double h21 = full || h[0] == 0 ? h[2] : -1, h22 = full || h[0] == 1 ? h[4] : 1;
          EXPECT_NEAR(h11 * x1 + h12 * y1, x, 1e-11 * std::fabs(x));
          EXPECT_NEAR(h21 * x1 + h22 * y1, 0, 1e-11 * (std::fabs(h21 * x1) + std::fabs(h22 * y1)));
          EXPECT_NEAR(a * x * x, p + q, 1e-11 * size);
          for (const double d : {a, b}) EXPECT_TRUE(std::fabs(d) > 5.9e-8 && std::fabs(d) < 16777216) << d;
        }
}

TEST_P(Level1, ModifiedRotationsComeToAnEnd) {
  const double values[]{0, 1, -1, 5e-324, 1e-200, 1e200, 1.7e308, inf, -inf, nan};
  for (const double d1 : values)
    for (const double d2 : values)
      for (const double x1 : values)
        for (const double y1 : values) {
          double a = d1, b = d2, x = x1, h[5]{7, 7, 7, 7, 7};
          kernels.drotmg(&a, &b, &x, y1, h);
          EXPECT_TRUE(h[0] == -2 || h[0] == -1 || h[0] == 0 || h[0] == 1);
          if (d2 * y1 == 0 && !(d1 < 0)) EXPECT_TRUE(h[0] == -2 && h[1] == 7) << d1 << " " << d2;
        }
}

// --- the order of sums, told in scalars ---

struct Problem {
  idx n;
  const double *x, *y;
  bool strided;
  double term(idx i) const { return x[i] * y[i]; }
};
using S = std::vector<double>;

// Elements before the next multiple of `boundary` bytes.
idx lead(const double* p, int boundary) {
  return -reinterpret_cast<std::intptr_t>(p) / 8 & (boundary / 8 - 1);
}

// Blocks of terms from i on, as long as there are so many; term e goes to the sum to[e mod its size].
struct Step {
  idx block;
  std::vector<int> to;
};
const std::vector<int> one{0}, two{0, 1}, four{0, 1, 2, 3}, eight{0, 1, 2, 3, 4, 5, 6, 7};
std::vector<int> first(int n) {
  std::vector<int> all(n);
  std::iota(all.begin(), all.end(), 0);
  return all;
}
void add(const Problem& p, idx& i, S& s, const std::vector<Step>& steps) {
  for (const auto& [block, to] : steps)
    for (; i + block <= p.n; i += block)
      for (idx e = 0; e < block; ++e) s[to[e % to.size()]] += p.term(i + e);
}
double rest(const Problem& p, idx i, double value) {
  for (; i < p.n; ++i) value += p.term(i);
  return value;
}
// Neighbouring vectors of `lanes` sums joined until one is left; its lanes joined by halves.
S joined(S s, std::size_t lanes) {
  for (; s.size() > lanes; s.resize(s.size() / 2))
    for (std::size_t r = 0; r < s.size() / 2; r += lanes)
      for (std::size_t l = 0; l < lanes; ++l) s[r + l] = s[2 * r + l] + s[2 * r + lanes + l];
  return s;
}
double folded(S s) {
  for (std::size_t half = s.size() / 2; half > 0; half /= 2)
    for (std::size_t l = 0; l < half; ++l) s[l] += s[l + half];
  return s[0];
}
double in_turn(const S& s) { return ((s[0] + s[2]) + s[4]) + s[6] + (((s[1] + s[3]) + s[5]) + s[7]); }

double blocks(const Problem& p, int sums, std::size_t lanes) {
  S s(sums);
  idx i = 0;
  add(p, i, s, {{sums, first(sums)}});
  return rest(p, i, folded(joined(s, lanes)));
}
double by_pairs(const Problem& p, idx block) {
  S s(8);
  idx i = 0;
  add(p, i, s, {{block, eight}, {2, two}});
  return rest(p, i, folded(joined(s, 2)));
}
double by_fours(const Problem& p) {
  S s(32);
  idx i = 0;
  add(p, i, s, {{32, first(32)}});
  s = joined(s, 4);
  add(p, i, s, {{4, four}});
  return folded(s) + rest(p, i, 0);
}
double fused_chains(const Problem& p, bool fused_pairs) {
  S s(8);
  idx i = 0;
  for (; i + 32 <= p.n; i += 32)
    for (idx o = 0; o < 8; ++o) {
      double chain = p.term(i + o + 24);
      for (idx k = i + o + 16; k >= i; k -= 8) chain = std::fma(p.x[k], p.y[k], chain);
      s[o] += chain;
    }
  for (; i + 2 <= p.n; i += 2)
    for (idx h = 0; h < 2; ++h)
      s[h] = fused_pairs ? std::fma(p.x[i + h], p.y[i + h], s[h]) : s[h] + p.term(i + h);
  return rest(p, i, folded(joined(s, 2)));
}
double two_vectors(const Problem& p, idx lead) {
  S s(16);
  const auto fma = [&](idx sum, idx i) { s[sum] = std::fma(p.x[i], p.y[i], s[sum]); };
  idx i = 0;
  for (; i < lead; ++i) fma(i, i);
  for (; i + 32 <= p.n; i += 32)
    for (idx j = 0; j < 16; ++j) fma(j, i + 16 + j), fma(j, i + j);
  for (idx from = i; i < p.n; ++i) fma((i - from) % 8, i);
  return folded(joined(s, 8));
}
double paired_magnitudes(const Problem& p, bool aligned) {
  S s(8);
  idx i = aligned ? lead(p.x, 16) : 0;
  const double before = i > 0 ? p.term(0) : 0;
  for (; i + 16 <= p.n; i += 16)
    for (idx o = 0; o < 8; ++o) s[o] += p.term(i + o) + p.term(i + 8 + o);
  add(p, i, s, {{2, two}});
  return rest(p, i, before + folded(joined(s, 2)));
}

double dot(const std::string& set, const Problem& p) {
  S s(8);
  idx i = 0;
  const idx x = lead(p.x, 16), y = lead(p.y, 16);
  if (set == "def" || set == "cnr_def") {
    if (!p.strided && set == "def")
      for (; i < std::min(x == y ? x : y, p.n); ++i) s[0] += p.term(i);
    if (!p.strided) add(p, i, s, {{8, eight}});
    add(p, i, s, {{2, two}, {1, one}});
    return in_turn(s);
  }
  if (set == "tolv") {
    if (p.strided) return rest(p, 0, 0);
    for (; x == y && i < std::min(x, p.n); ++i) s[0] += p.term(i);
    add(p, i, s, {{8, eight}});
    if (x == y) add(p, i, s, {{4, four}});
    add(p, i, s, {{2, two}, {1, one}});
    return in_turn(s);
  }
  if (set == "brak") {
    if (p.strided) add(p, i, s, {{4, four}, {2, two}, {1, one}});
    for (; i < p.n; ++i) s[i % 4] += p.term(i);
    return (s[0] + s[1]) + (s[2] + s[3]);
  }
  if (set == "brak3") return p.strided ? blocks(p, 8, 2) : by_pairs(p, 32);
  if (set == "avx") return p.strided || p.n < 2048 ? blocks(p, 16, 4) : by_pairs(p, 32);
  if (set == "avx2") return p.strided || p.n < 2048 ? by_fours(p) : fused_chains(p, false);
  if (p.strided || p.n < 561) return two_vectors(p, 0);
  return p.n < 2048 ? two_vectors(p, lead(p.y, 64)) : fused_chains(p, true);
}

// y holds the signs of x.
double asum(const std::string& set, const Problem& p) {
  S s(8);
  idx i = 0;
  if (set == "def" || set == "cnr_def" || set == "tolv") {
    if (p.strided) return rest(p, 0, 0);
    for (; set != "cnr_def" && i < std::min(lead(p.x, 16), p.n); ++i) s[0] += p.term(i);
    add(p, i, s, {{16, four}, {8, {0, 1, 2, 3, 6, 7, 4, 5}}, {4, four}, {2, two}, {1, one}});
    return in_turn(s);
  }
  if (set == "brak") {
    for (; !p.strided && i < std::min(lead(p.x, 16), p.n); ++i) s[0] += p.term(i);
    if (!p.strided) add(p, i, s, {{8, eight}});
    add(p, i, s, {{4, four}, {2, two}, {1, one}});
    return folded(joined(s, 2));
  }
  if (set == "brak3" || set == "avx") {
    if (!p.strided) return by_pairs(p, 16);
    s.resize(16);
    add(p, i, s, {{16, first(16)}});
    s = joined(s, 2);
    add(p, i, s, {{2, two}});
    return rest(p, i, folded(s));
  }
  if (set == "avx2") return p.strided ? by_fours(p) : paired_magnitudes(p, false);
  if (!p.strided) return paired_magnitudes(p, true);
  s.resize(64);
  add(p, i, s, {{64, first(64)}});
  s = joined(s, 8);
  for (idx from = i; i < p.n; ++i) s[(i - from) % 8] += p.term(i);
  return folded(s);
}

// The products of single precision are exact.
double dsdot(const std::string& set, const Problem& p) {
  S s(8);
  idx i = 0;
  const auto halve = [&] {
    for (std::size_t l = 0; l < s.size() / 2; ++l) s[l] += s[s.size() / 2 + l];
    s.resize(s.size() / 2);
  };
  if (set == "avx" || set == "avx2") {
    if (p.strided && set == "avx") return rest(p, 0, 0);
    if (!p.strided && set == "avx2") add(p, i, s, {{8, eight}}), halve();
    s.resize(4);
    if (!p.strided) add(p, i, s, {{4, four}}), halve();
    add(p, i, s, {{2, two}});
    return rest(p, i, s[0] + s[1]);
  }
  if (set != "avx512_orq") return blocks(p, 8, 2);
  s.resize(16);
  for (; i + 64 <= p.n; i += 64)
    for (idx j = 0; j < 16; ++j)
      s[j] = ((s[j] + p.term(i + j)) + p.term(i + 32 + j)) + (p.term(i + 16 + j) + p.term(i + 48 + j));
  for (idx from = i; i < p.n; ++i) s[(i - from) % 8] += p.term(i);
  return folded(joined(s, 8));
}

TEST_P(Level1, SumsInTheOrderOfItsSet) {
  alignas(64) static double x[5000], y[5000];
  for (const idx n :
       {1, 2, 3, 5, 7, 8, 11, 15, 16, 23, 31, 47, 64, 79, 100, 560, 561, 620, 2047, 2048, 2079, 2111})
    for (const auto& [at, to] : {std::pair{0, 0}, {1, 1}, {0, 1}, {1, 0}, {0, 5}})
      for (const idx inc : {1, 2}) {
        const S values = randoms(2 * n, n), others = randoms(n, 7);
        const DVec a{x + at, inc}, b{y + to, inc};
        for (idx i = 1; i <= n; ++i) a(i) = values[i - 1], b(i) = others[i - 1];
        S signs(n);
        for (idx i = 0; i < n; ++i) signs[i] = values[i] < 0 ? -1 : 1;
        const std::string where = std::to_string(n) + " inc " + std::to_string(inc) + " at " +
                                  std::to_string(at) + ", " + std::to_string(to);
        if (inc == 1) {
          EXPECT_EQ(kernels.xddot(n, a, b), dot(set, {n, a.p, b.p, false})) << where;
          EXPECT_EQ(kernels.dasum(n, a), asum(set, {n, a.p, signs.data(), false})) << where;
        } else {
          EXPECT_EQ(kernels.xddot(n, a, b), dot(set, {n, values.data(), others.data(), true})) << where;
          EXPECT_EQ(kernels.dasum(n, a), asum(set, {n, values.data(), signs.data(), true})) << where;
        }

        std::vector<float> f(inc * n), g(inc * n);
        S wide(n), wider(n);
        for (idx i = 0; i < n; ++i) {
          wide[i] = f[i * inc] = float(values[i]);
          wider[i] = g[i * inc] = float(others[i]);
        }
        EXPECT_EQ(kernels.xdsdot(n, {f.data(), inc}, {g.data(), inc}),
                  dsdot(set, {n, wide.data(), wider.data(), inc != 1}))
            << where;
      }
}

}  // namespace
