// The general matrix-vector product and the rank-1 update of every kernel set.
#include <gtest/gtest.h>

#include <array>
#include <cmath>

#include "support/data.hpp"
#include "support/fortran.hpp"
#include "support/guarded.hpp"
#include "support/placed.hpp"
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
            plain::xdger(m, n, alpha, x, y, {updated.data(), ld});
            kernels.xdger(m, n, alpha, x, y, b);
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
  kernels.xdger(2, 2, 1, {unknown.data()}, {factors.data()}, {b.data(), 2});
  EXPECT_TRUE(b[0] == 1 && b[1] == 1 && std::isnan(b[2])) << "a zero of y leaves its column alone";
}

// Denormals, infinities and NaNs reach the element of their row or column, and no other.
TEST_P(Gemv, SpecialValuesStayInTheirLine) {
  constexpr idx m = 71, n = 15;
  const std::vector<double> ones(m, 1.0);
  for (const Op trans : {NoTrans, Trans})
    for (const double special : {5e-324, -double(INFINITY), double(NAN)})
      for (idx i = 0; i < m; ++i) {
        std::vector<double> a(m * n), y(m), expected(m);
        a[i + i % n * m] = expected[trans == NoTrans ? i : i % n] = special;
        kernels.xdgemv(trans, m, n, 1, {a.data(), m}, {ones.data()}, 1, {y.data()});
        ASSERT_EQ(bits(y), bits(expected)) << char(trans) << " " << special << " in row " << i;
      }
}

// A rank-1 update is one AXPY a column, to the last bit.
TEST_P(Gemv, UpdatesColumnsLikeAxpy) {
  for (const auto& [m, n, ld] : {std::tuple{7, 9, 8}, {150, 13, 151}, {2100, 7, 2102}})
    for (const idx incx : {1, -1, 2})
      for (const int at : {0, 24}) {
        std::vector<double> x = full_mantissas(2 * m, 1), y = full_mantissas(n, 3);
        x[4] = INFINITY, y[1] = 0, y[2] = 5e-324;  // times 0.3 it is 0
        const Placed a(full_mantissas(ld * n, 2), at), expected(a.values(), at);
        kernels.xdger(m, n, 0.3, {x.data(), incx}, {y.data()}, {a.p, ld});
        for (idx j = 0; j < n; ++j)
          if (y[j] != 0) GetParam().level1.xdaxpy(m, 0.3 * y[j], {x.data(), incx}, {expected.p + j * ld});
        ASSERT_EQ(bits(a.values()), bits(expected.values())) << m << "x" << n << " incx " << incx;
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
  bool on_grid() const { return phase(a.p, 8) + phase(x.p, 8) + phase(y.p, 8) == 0; }
};
idx odd(const double* p) { return phase(p, 16) == 8; }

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
    for (; j <= p.n; ++j) y = set == "avx512_orq" && !p.on_grid() ? onto(y, j) : y + product(j);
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

// Lane l of eight vectors, joined pairwise.
double across(const std::vector<double>& s, idx l, idx lanes) {
  std::vector<double> lane;
  for (idx r = 0; r < 8; ++r) lane.push_back(s[l + r * lanes]);
  return joined(lane, 1);
}

// The plain loops of tolv, brak and avx512_orq.
double off_grid_column(const std::string& set, const Problem& p, idx j) {
  const double* const first = &p.a(1, j);
  const bool blocks = phase(first, 8) == 0;
  idx i = 1;
  if (set == "avx512_orq") {
    std::vector<double> s(64), f(8);
    const auto spread = [&](std::vector<double>& s, idx last) {
      for (idx e = 0; i <= std::min(last, p.m); ++i, ++e)
        s[e % s.size()] = std::fma(p.a(i, j), p.x(i), s[e % s.size()]);
    };
    if (blocks) spread(s, -phase(first, 64) / 8 & 7), spread(s, p.m - (p.m - i + 1) % 64);
    for (idx l = 0; l < 8; ++l) f[l] = across(s, l, 8);
    spread(f, p.m);
    return std::fma(joined(f, 8), p.alpha, p.y(j));
  }
  const auto term = [&](idx i) { return p.a(i, j) * p.x(i); };
  std::vector<double> s(8);
  if (blocks && odd(first)) s[0] += term(i++);
  if (blocks) add(i, p.m, 8, 8, s, term);
  double sum = joined(s, 2);
  for (; i <= p.m; ++i) sum += term(i);
  return p.y(j) + p.alpha * sum;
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
    if (p.m - 1 < lead + block || (set == "def" && phase(governing, 8) != 0))
      return rest(2, term(1)) * p.alpha + y;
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
        for (idx l = 0; l < 4; ++l) f[l] = across(s, l, 4);
      else f[0] = joined(s, 4);
      add(i, p.m, 4, 4, f, term);
      sum = apart ? joined(f, 4) + rest(i, term(1)) : rest(i, joined(f, 4));
    }
    return std::fma(sum, p.alpha, y);
  }
  const bool aligned = set != "brak3" && set != "avx";
  if (aligned && !p.on_grid()) return off_grid_column(set, p, j);
  const idx strip = p.contiguous() ? p.m : 1000;
  for (i = 1; i <= p.m;) {
    double pair[2]{};
    const idx end = std::min(i + strip, p.m + 1);
    if (aligned && odd(&p.a(i, j))) pair[0] += term(i++);
    for (idx r = 0; i < end; ++i, ++r) pair[r % 2] += term(i);
    y = (p.alpha * pair[0] + p.alpha * pair[1]) + y;
  }
  return y;
}

TEST_P(Gemv, SumsInTheOrderOfItsSet) {
  const std::array<int, 3> places[]{{0, 0, 0},        {8, 0, 0},       {0, 8, 0},    {0, 0, 8},
                                    {16, 8, 8},       {24, 16, 0},     {40, 24, 56}, {off_grid, 0, 8},
                                    {8, off_grid, 0}, {0, 8, off_grid}};
  for (const auto& [m, n] : {std::pair{1, 9},
                             {2, 3},
                             {3, 8},
                             {5, 4},
                             {12, 17},
                             {29, 14},
                             {58, 15},
                             {103, 7},
                             {140, 23},
                             {1030, 13}})
    for (const idx ld : {round_up(m, 4), round_up(m, 4) + 1, round_up(m, 4) + 2})
      for (const auto& [incx, incy] : {std::pair{1, 1}, {2, 1}, {1, 3}, {1, -1}, {-3, 2}})
        for (const auto& [a_at, x_at, y_at] : places)
          for (const Op trans : {NoTrans, Trans}) {
            const idx terms = trans == NoTrans ? n : m, results = trans == NoTrans ? m : n;
            const Placed a(full_mantissas(ld * n, m + a_at), a_at),
                x(full_mantissas(3 * terms, 2 + x_at), x_at);
            const Placed y(full_mantissas(3 * results, 3 + y_at), y_at);
            const Problem p{
                m, n, 0.7, {a.p, ld}, CVec{x.p, incx}.first(terms), DVec{y.p, incy}.first(results)};
            std::vector<double> expected = y.values();
            for (idx k = 1; k <= results; ++k)
              DVec{expected.data(), incy}.first(results)(k) =
                  trans == NoTrans ? row(set, p, k) : column(set, p, k);
            kernels.xdgemv(trans, m, n, p.alpha, p.a, {x.p, incx}, 1, {y.p, incy});
            ASSERT_EQ(y.values(), expected)
                << m << "x" << n << " " << char(trans) << " ld " << ld << " inc " << incx << ", " << incy
                << " at " << a_at << ", " << x_at << ", " << y_at;
          }
}

// --- the inner names ---

#define PAIR_KERNELS(F, set) F(set, n_even) F(set, n_odd) F(set, t_even) F(set, t_odd)
#define ALL_PAIR_KERNELS(F) \
  PAIR_KERNELS(F, tolv)     \
  PAIR_KERNELS(F, brak) PAIR_KERNELS(F, brak3) PAIR_KERNELS(F, avx) WITH_AVX512(PAIR_KERNELS(F, avx512_orq))
#define DECLARE(set, kind) extern "C" void jorv_blas_##set##_dgemv_##kind();
ALL_PAIR_KERNELS(DECLARE)
extern "C" void jorv_blas_avx_xdgemv_cnr(), jorv_blas_avx2_dgemvt11();

TEST_P(Gemv, InnerNamesGiveTheBitsOfTheWholeRoutine) {
  struct Name {
    std::string set, kind;
    void (*routine)();
  };
#define ROW(set, kind) {#set, #kind, jorv_blas_##set##_dgemv_##kind},
  const Name names[]{ALL_PAIR_KERNELS(ROW){"avx", "t_cnr", jorv_blas_avx_xdgemv_cnr},
                     {"avx2", "t11", jorv_blas_avx2_dgemvt11}};
  const idx m = 20, n = 13, one = 1, two = 2;
  const std::vector<double> a = full_mantissas(21 * n, 1), x = full_mantissas(m, 2), mask{-1, 1, 1, 1};
  for (const auto& [owner, kind, routine] : names) {
    if (owner != set) continue;
    const idx ld = kind.ends_with("odd") ? 21 : 20, incy = kind == "t11" ? two : one;
    std::vector<double> y = full_mantissas(2 * m, 3), expected = y;
    kernels.xdgemv(kind[0] == 'n' ? NoTrans : Trans, m, n, 0.7, {a.data(), ld}, {x.data()}, 1,
                   {expected.data(), incy});
    if (kind == "t11") fortran::call(routine, 'T', m, n, 0.7, a, ld, x, two, 0.0, y, incy, mask);
    else if (kind == "t_cnr") fortran::call(routine, 'T', m, n, 0.7, a, ld, x, one, 1.0, y, incy);
    else fortran::call(routine, m, n, 0.7, a, ld, x, y);
    EXPECT_EQ(y, expected) << kind;
  }
}

}  // namespace
