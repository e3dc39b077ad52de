// The order in which each kernel set adds the terms of DOT, ASUM and DSDOT, told in scalars.
#include <gtest/gtest.h>

#include <numeric>

#include "support/placed.hpp"
#include "support/sets.hpp"

namespace {

// The factors of the terms in the order in which they are taken, and where the vectors lie.
struct Problem {
  idx n;
  std::vector<double> x, y;
  bool strided, repeats;  // an increment is 0
  int at = 0, to = 0;     // bytes behind a multiple of 64
  double term(idx i) const { return x[i] * y[i]; }
};
using S = std::vector<double>;

// Elements before the next multiple of `boundary` bytes.
idx lead(int at, int boundary) { return -at / 8 & (boundary / 8 - 1); }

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
double two_vectors(const Problem& p, idx lead, bool blocks = true) {
  S s(16);
  const auto fma = [&](idx sum, idx i) { s[sum] = std::fma(p.x[i], p.y[i], s[sum]); };
  idx i = 0;
  for (; i < lead; ++i) fma(i, i);
  for (; blocks && i + 32 <= p.n; i += 32)
    for (idx j = 0; j < 16; ++j) fma(j, i + 16 + j), fma(j, i + j);
  for (idx from = i; i < p.n; ++i) fma((i - from) % 8, i);
  return folded(joined(s, 8));
}
double paired_magnitudes(const Problem& p, bool aligned) {
  S s(8);
  idx i = aligned ? lead(p.at, 16) : 0;
  const double before = i > 0 ? p.term(0) : 0;
  for (; i + 16 <= p.n; i += 16)
    for (idx o = 0; o < 8; ++o) s[o] += p.term(i + o) + p.term(i + 8 + o);
  add(p, i, s, {{2, two}});
  return rest(p, i, before + folded(joined(s, 2)));
}

double dot(const std::string& set, const Problem& p) {
  S s(8);
  idx i = 0;
  const idx x = lead(p.at, 16), y = lead(p.to, 16);
  if (set == "def" || set == "cnr_def") {
    if (!p.strided && set == "def")
      for (; i < (p.to % 8 != 0 ? p.n : std::min(y, p.n)); ++i) s[0] += p.term(i);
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
  if (p.repeats) {
    for (; i < p.n; ++i) s[0] = set == "avx512_orq" ? std::fma(p.x[i], p.y[i], s[0]) : s[0] + p.term(i);
    return s[0];
  }
  if (set == "brak3") return p.strided ? blocks(p, 8, 2) : by_pairs(p, 32);
  if (set == "avx") return p.strided || p.n < 2048 ? blocks(p, 16, 4) : by_pairs(p, 32);
  if (set == "avx2") return p.strided || p.n < 2048 ? by_fours(p) : fused_chains(p, false);
  if (p.strided || p.n < 561) return two_vectors(p, 0);
  return p.n < 2048 ? two_vectors(p, p.to % 8 == 0 ? lead(p.to, 64) : 0, p.to % 8 == 0)
                    : fused_chains(p, true);
}

// y holds the signs of x.
double asum(const std::string& set, const Problem& p) {
  S s(8);
  idx i = 0;
  if (p.repeats) return rest(p, 0, 0);
  if (set == "def" || set == "cnr_def" || set == "tolv") {
    if (p.strided) return rest(p, 0, 0);
    for (; set != "cnr_def" && i < std::min(lead(p.at, 16), p.n); ++i) s[0] += p.term(i);
    add(p, i, s, {{16, four}, {8, {0, 1, 2, 3, 6, 7, 4, 5}}, {4, four}, {2, two}, {1, one}});
    return in_turn(s);
  }
  if (set == "brak") {
    for (; !p.strided && i < std::min(lead(p.at, 16), p.n); ++i) s[0] += p.term(i);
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
  if (p.repeats) return rest(p, 0, 0);
  if (set != "avx512_orq") return blocks(p, 8, 2);
  s.resize(16);
  for (; i + 64 <= p.n; i += 64)
    for (idx j = 0; j < 16; ++j)
      s[j] = ((s[j] + p.term(i + j)) + p.term(i + 32 + j)) + (p.term(i + 16 + j) + p.term(i + 48 + j));
  for (idx from = i; i < p.n; ++i) s[(i - from) % 8] += p.term(i);
  return folded(joined(s, 8));
}

class Level1Orders : public testing::TestWithParam<KernelSet> {
 protected:
  const blas::Level1& kernels = GetParam().level1;
  const std::string set = GetParam().name;
  const bool upwards = set == "def" || set == "cnr_def" || set == "tolv" || set == "brak";  // -1 counts as 1

  // check(n, incx, incy, at, to, x, y): contiguous vectors at every address, others at a few.
  template <class Check>
  void for_all_cases(Check check) {
    std::vector<idx> sizes{127, 128, 200, 560, 561, 620, 2047, 2048, 2079, 2111};
    for (idx n = 1; n <= 80; ++n) sizes.push_back(n);
    for (const idx n : sizes)
      for (const auto& [incx, incy] : {std::pair{1, 1}, {-1, -1}, {2, 2}, {1, -1}, {-2, -3}, {0, 1}, {-1, 0}})
        for (const int at : {0, 8, off_grid})
          for (const int to : {0, 8, off_grid, 16, 24, 32, 40, 48, 56}) {
            if ((to > 8 && (incx != 1 || incy != 1)) || (at + to > 0 && incx * incy != 1)) continue;
            SCOPED_TRACE(testing::Message()
                         << "n " << n << " inc " << incx << ", " << incy << " at " << at << ", " << to);
            check(n, incx, incy, at, to, full_mantissas(3 * n, n + at), full_mantissas(3 * n, 7 * n + to));
            if (HasFailure()) return;
          }
  }
};
INSTANTIATE_TEST_SUITE_P(, Level1Orders, testing::ValuesIn(kernel_sets()),
                         [](const auto& info) { return std::string(info.param.name); });

template <class T>
S elements(const std::vector<T>& v, idx n, idx inc) {
  S all;
  for (idx i = 1; i <= n; ++i) all.push_back(Vec<const T>{v.data(), inc}.first(n)(i));
  return all;
}

TEST_P(Level1Orders, Dot) {
  for_all_cases([&](idx n, idx incx, idx incy, int at, int to, const S& x, const S& y) {
    const bool needs_grid = set == "tolv" || set == "brak";
    const bool run =
        (incx == incy && (incx == 1 || (incx == -1 && upwards))) && !(needs_grid && (at | to) % 8 != 0);
    const Problem p{
        n, elements(x, n, run ? 1 : incx), elements(y, n, run ? 1 : incy), !run, incx * incy == 0, at, to};
    EXPECT_EQ(kernels.xddot(n, {Placed(x, at).p, incx}, {Placed(y, to).p, incy}), dot(set, p));
  });
}

TEST_P(Level1Orders, Asum) {
  for_all_cases([&](idx n, idx inc, idx, int, int at, const S&, const S& x) {
    const bool needs_grid = set == "def" || set == "tolv" || set == "brak" || set == "avx512_orq";
    const bool run = (inc == 1 || (inc == -1 && upwards)) && !(needs_grid && at % 8 != 0);
    Problem p{n, elements(x, n, run ? 1 : inc), {}, !run, inc == 0, at};
    for (const double v : p.x) p.y.push_back(v < 0 ? -1 : 1);
    EXPECT_EQ(kernels.dasum(n, {Placed(x, at).p, inc}), asum(set, p));
  });
}

TEST_P(Level1Orders, Dsdot) {
  for_all_cases([&](idx n, idx incx, idx incy, int, int, const S& wide, const S& wider) {
    const std::vector<float> x(wide.begin(), wide.end()), y(wider.begin(), wider.end());
    const idx sign = (set == "avx" || set == "avx2") && incx < 0 && incy < 0 ? -1 : 1;
    const Problem p{n, elements(x, n, sign * incx), elements(y, n, sign * incy),
                    sign * incx != 1 || sign * incy != 1, incx * incy == 0};
    EXPECT_EQ(kernels.xdsdot(n, {x.data(), incx}, {y.data(), incy}), dsdot(set, p));
  });
}

TEST_P(Level1Orders, SpecialValuesReachTheSum) {
  for (const idx n : {1, 70, 2100})
    for (const idx at : {idx(0), n / 2, n - 1})
      for (const double special : {5e-324, -double(INFINITY), double(NAN)}) {
        S x(n), ones(n, 1.0);
        x[at] = special;
        EXPECT_EQ(bits({kernels.xddot(n, {x.data()}, {ones.data()}), kernels.dasum(n, {x.data()})}),
                  bits({special, std::fabs(special)}));
      }
}

}  // namespace
