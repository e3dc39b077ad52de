// The general matrix-vector product and the rank-1 update of every kernel set.
#include <gtest/gtest.h>

#include <cmath>

#include "support/guarded.hpp"
#include "support/plain.hpp"
#include "support/sets.hpp"

namespace {

class Gemv : public testing::TestWithParam<KernelSet> {
 protected:
  const blas::Level2& kernels = GetParam().level2;
  const std::string set = GetParam().name;
};
INSTANTIATE_TEST_SUITE_P(, Gemv, testing::ValuesIn(kernel_sets()),
                         [](const auto& info) { return std::string(info.param.name); });

std::vector<double> randoms(std::size_t n, std::uint32_t seed) {
  std::vector<double> v(n);
  for (double& x : v) x = (seed = seed * 1664525 + 1013904223) / 4294967296.0 - 0.3;
  return v;
}
// Small integers: every order of summation is exact.
std::vector<double> integers(std::size_t n) {
  std::vector<double> v = randoms(n, 1);
  for (double& x : v) x = std::floor(16 * x);
  return v;
}

// All arrays end where the next page must not be touched.
TEST_P(Gemv, MatchesTheDefinitionAndStaysInside) {
  Guarded as(1004 * 131), xs(3500), ys(3500), bs(1004 * 131);
  for (const auto& [m, n] : {std::pair{1, 1}, {3, 2}, {17, 13}, {30, 7}, {64, 5}, {1003, 131}})
    for (const idx ld : {m, m + 1})
      for (const auto& [incx, incy] : {std::pair{1, 1}, {1, -2}, {3, 1}, {-1, -1}})
        for (const Op trans : {NoTrans, Trans})
          for (const auto& [alpha, beta] : {std::pair{1., 1.}, {-2., 0.}, {0., 3.}, {3., 2.}}) {
            const auto size = [](idx n, idx inc) { return 1 + (n - 1) * std::abs(inc); };
            const idx rows = trans == NoTrans ? m : n, terms = trans == NoTrans ? n : m;
            const std::vector<double> a0 = integers(ld * (n - 1) + m);
            std::vector<double> expected = integers(size(rows, incy));
            const CMat a{as.hold(a0), ld};
            const CVec x{xs.hold(integers(size(terms, incx))), incx};
            const DVec y{ys.hold(expected), incy};
            plain::xdgemv(trans, m, n, alpha, a, x, beta, {expected.data(), incy});
            kernels.xdgemv(trans, m, n, alpha, a, x, beta, y);
            ASSERT_EQ(std::vector<double>(y.p, y.p + expected.size()), expected)
                << m << "x" << n << " " << char(trans) << " ld " << ld << " incx " << incx << " incy " << incy
                << " alpha " << alpha << " beta " << beta;

            if (trans == NoTrans) continue;
            std::vector<double> updated = a0;
            const DMat b{bs.hold(a0), ld};
            plain::dger(m, n, alpha, x, y, {updated.data(), ld});
            kernels.dger(m, n, alpha, x, y, b);
            ASSERT_EQ(std::vector<double>(b.p, b.p + a0.size()), updated) << "dger " << m << "x" << n;
          }
}

TEST_P(Gemv, ReadsOnlyWhatCounts) {
  const double nan = NAN, inf = INFINITY;
  const std::vector<double> unknown(4, nan), a{1, 2, 3, 4}, holes{0, 0, inf, 0}, zeros(2, 0.0), x{1, 0};
  for (const Op trans : {NoTrans, Trans}) {
    std::vector<double> y = unknown;
    kernels.xdgemv(trans, 2, 2, 0, {unknown.data(), 2}, {unknown.data()}, 0, {y.data()});
    EXPECT_EQ(y[0], 0);
    EXPECT_TRUE(std::isnan(y[2]));
    y = unknown;
    kernels.xdgemv(trans, 2, 2, 1, {a.data(), 2}, {x.data()}, 0, {y.data()});
    EXPECT_EQ(y[0], 1) << "a beta of 0 does not look at y";
    kernels.xdgemv(trans, 0, 2, 1, {nullptr, 1}, {x.data()}, 0, {y.data()});
    EXPECT_EQ(y[0], 1) << "without rows y stays";
    y = zeros;
    kernels.xdgemv(trans, 2, 2, 1, {holes.data(), 2}, {x.data()}, 1, {y.data()});
    EXPECT_EQ(std::isnan(y[trans == NoTrans ? 0 : 1]), trans == NoTrans) << "a zero of x meets its column";
  }
  std::vector<double> b(4, 1.0);
  const std::vector<double> factors{0, 1};
  kernels.dger(2, 2, 1, {unknown.data()}, {factors.data()}, {b.data(), 2});
  EXPECT_TRUE(b[0] == 1 && b[1] == 1 && std::isnan(b[2])) << "a zero of y leaves its column alone";
}

// A rank-1 update is one AXPY a column, to the last bit.
TEST_P(Gemv, UpdatesColumnsLikeAxpy) {
  for (const auto& [m, n, ld] : {std::tuple{7, 9, 8}, {50, 13, 51}, {2100, 6, 2101}})
    for (const idx incx : {1, 2}) {
      const std::vector<double> x = randoms(2 * m, 1);
      std::vector<double> a = randoms(ld * n, 2), y = randoms(n, 3), expected = a;
      y[1] = 0, y[2] = 5e-324;  // times 0.3 it is 0
      kernels.dger(m, n, 0.3, {x.data(), incx}, {y.data()}, {a.data(), ld});
      std::vector<double> column(m + 4);
      for (idx j = 0; j < n; ++j) {
        // The update of a column looks at its address.
        double* const a0 = expected.data() + j * ld;
        double* const like = column.data() + ((a.data() + j * ld - column.data()) & 3);
        std::copy_n(a0, m, like);
        if (y[j] != 0) GetParam().level1.xdaxpy(m, 0.3 * y[j], {x.data(), incx}, {like});
        std::copy_n(like, m, a0);
      }
      ASSERT_EQ(a, expected) << m << "x" << n << " incx " << incx;
    }
}

// --- the order of sums, told in scalars ---

struct Problem {
  idx m, n;
  double alpha;
  CMat a;
  CVec x;
  DVec y;
  bool contiguous() const { return x.inc == 1 && y.inc == 1; }
};
idx odd(const double* p) { return reinterpret_cast<std::uintptr_t>(p) / 8 % 2; }

double row(const std::string& set, const Problem& p, idx i) {
  double y = p.y(i);
  const auto t = [&](idx j) { return p.alpha * p.x(j); };
  const auto product = [&](idx j) { return p.a(i, j) * t(j); };
  const auto onto = [&](double sum, idx j) { return std::fma(p.a(i, j), t(j), sum); };
  idx j = 1;
  if (set == "def" && p.contiguous() && i == 1 && odd(p.y.p) && p.m > 2)
    for (; j + 7 <= p.n; j += 8)
      y = ((((y + product(j)) + product(j + 1)) + product(j + 2)) + product(j + 3)) +
          (((product(j + 4) + product(j + 5)) + product(j + 6)) + product(j + 7));
  if (set != "avx2") {
    for (; j <= p.n; ++j) y += product(j);
    return y;
  }
  const idx block = p.y.inc == 1 ? p.m : std::min<idx>(512, p.m - (i - 1) / 512 * 512);
  const idx within = p.y.inc == 1 ? i : (i - 1) % 512 + 1;
  for (; p.contiguous() && j + 7 <= p.n; j += 8)
    if (i <= p.m / 4 * 4)
      y = (onto(onto(y, j + 6), j + 4) + onto(product(j + 7), j + 5)) +
          (onto(product(j + 2), j) + onto(product(j + 3), j + 1));
    else
      y = (onto(onto(y, j + 5), j + 7) + onto(product(j + 4), j + 6)) +
          (onto(product(j + 1), j + 3) + onto(product(j), j + 2));
  for (; j + 3 <= p.n; j += 4)
    if (within <= block / 16 * 16) y = onto(onto(onto(onto(y, j), j + 1), j + 2), j + 3);
    else y = onto(onto(y, j + 2), j) + onto(product(j + 3), j + 1);
  for (; j <= p.n; ++j) y = onto(y, j);
  return y;
}

// Blocks of terms from i on: term e of a block goes to sum e mod `sums` of s.
template <class Term>
void add(idx& i, idx m, idx block, idx sums, std::vector<double>& s, Term term) {
  for (; i + block <= m + 1; i += block)
    for (idx e = 0; e < block; ++e) s[e % sums] += term(i + e);
}
// Neighbouring vectors of `lanes` sums joined, then the lanes by halves.
double joined(std::vector<double> s, std::size_t lanes) {
  for (; s.size() > lanes; s.resize(s.size() / 2))
    for (std::size_t r = 0; r < s.size() / 2; r += lanes)
      for (std::size_t l = 0; l < lanes; ++l) s[r + l] = s[2 * r + l] + s[2 * r + lanes + l];
  for (std::size_t half = lanes / 2; half > 0; half /= 2)
    for (std::size_t l = 0; l < half; ++l) s[l] += s[l + half];
  return s[0];
}

double column(const std::string& set, const Problem& p, idx j) {
  const auto term = [&](idx i) { return p.a(i, j) * p.x(i); };
  const auto rest = [&](idx i, double value) {
    for (; i <= p.m; ++i) value += term(i);
    return value;
  };
  const idx group = p.n / 4 * 4;  // columns that go by fours
  double y = p.y(j);
  idx i = 2;
  std::vector<double> s(8);
  s[0] = term(1);
  if (set == "def" || set == "cnr_def") {
    const bool in_group = j <= group, left = p.contiguous() && j == group + 1 && p.n - group >= 2,
               right = p.contiguous() && j == group + 2;
    const double* governing = in_group ? &p.a(2, (j - 1) / 4 * 4 + 4) : p.contiguous() ? &p.x(2) : &p.a(2, j);
    const idx lead = set == "def" ? odd(governing) : 0, block = in_group ? 2 : 8;
    if (p.m - 1 < lead + block) return rest(2, term(1)) * p.alpha + y;
    if (lead == 1) s[0] += term(i++);
    s.resize(in_group || right ? 2 : left ? 4 : 8);
    add(i, p.m, block, s.size(), s, term);
    return rest(i, joined(s, 2)) * p.alpha + y;
  }
  if (set == "avx2") {
    double sum;
    if (p.m % 4 == 0 && p.n >= 4 && p.x.inc == 1 && p.y.inc > 0) {
      for (i = 1; i <= p.m; ++i)
        s[(i - 1) % 4] = i <= 4 ? term(i) : std::fma(p.a(i, j), p.x(i), s[(i - 1) % 4]);
      sum = (s[0] + s[1]) + (s[2] + s[3]);
    } else if (j <= group) {
      s.resize(4);
      add(i, p.m, 4, 4, s, term);
      sum = rest(i, joined(s, 4));
    } else if (p.y.inc == 1 && (p.n - group >= 2 && j <= group + 2)) {
      const auto onto = [&](double sum, idx i) { return std::fma(p.x(i), p.a(i, j), sum); };
      const bool left = j == group + 1;
      for (s.resize(left ? 8 : 4); i + 15 <= p.m; i += 16)
        for (idx l = 0; l < 4; ++l)
          if (left) s[l] += onto(term(i + l + 8), i + l), s[l + 4] += onto(term(i + l + 12), i + l + 4);
          else s[l] = onto(onto(s[l], i + l + 8), i + l) + onto(term(i + l + 12), i + l + 4);
      sum = rest(i, joined(s, 4));
    } else {
      const bool apart = p.x.inc == 1;
      s.assign(32, 0);
      if (!apart) s[0] = term(1);
      add(i, p.m, 32, 32, s, term);
      std::vector<double> f(4);
      if (apart)
        for (idx l = 0; l < 4; ++l)
          f[l] = joined({s[l], s[l + 4], s[l + 8], s[l + 12], s[l + 16], s[l + 20], s[l + 24], s[l + 28]}, 1);
      else f[0] = joined(s, 4);
      add(i, p.m, 4, 4, f, term);
      sum = apart ? joined(f, 4) + rest(i, term(1)) : rest(i, joined(f, 4));
    }
    return std::fma(sum, p.alpha, y);
  }
  const bool aligned = set != "brak3" && set != "avx";
  const idx piece = p.contiguous() ? p.m : 1000;
  for (i = 1; i <= p.m;) {
    double pair[2]{};
    const idx end = std::min(i + piece, p.m + 1);
    if (aligned && odd(&p.a(i, j))) pair[0] += term(i++);
    for (idx r = 0; i < end; ++i, ++r) pair[r % 2] += term(i);
    y = (p.alpha * pair[0] + p.alpha * pair[1]) + y;
  }
  return y;
}

TEST_P(Gemv, SumsInTheOrderOfItsSet) {
  for (const auto& [m, n] :
       {std::pair{1, 9}, {2, 3}, {5, 4}, {12, 17}, {29, 14}, {58, 15}, {103, 7}, {1030, 13}})
    for (const idx ld : {m + m % 2, m + 1 - m % 2})
      for (const auto& [incx, incy] : {std::pair{1, 1}, {2, 1}, {1, 3}, {3, 2}})
        for (const int offsets : {0, 1, 2, 4, 7}) {  // a bit each for a, x and y
          const idx most = 3 * std::max(m, n) + 1;
          std::vector<double> a = randoms(ld * n + 1, m), x = randoms(most, 2), y0 = randoms(most, 3);
          for (const Op trans : {NoTrans, Trans}) {
            std::vector<double> y = y0;
            const Problem p{m,
                            n,
                            0.7,
                            {a.data() + offsets % 2, ld},
                            {x.data() + offsets / 2 % 2, incx},
                            {y.data() + offsets / 4, incy}};
            std::vector<double> expected = y;
            for (idx k = 1; k <= (trans == NoTrans ? m : n); ++k)
              expected[offsets / 4 + (k - 1) * incy] = trans == NoTrans ? row(set, p, k) : column(set, p, k);
            kernels.xdgemv(trans, m, n, p.alpha, p.a, p.x, 1, p.y);
            ASSERT_EQ(y, expected) << m << "x" << n << " " << char(trans) << " ld " << ld << " incx " << incx
                                   << " incy " << incy << " offsets " << offsets;
          }
        }
}

}  // namespace
