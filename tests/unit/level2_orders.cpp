// The last bit of a sum tells in which order it was added. Every kernel set has its orders; here each result
// is added up once more as its set promises.
#include <gtest/gtest.h>

#include <cstring>

#include "support/child.hpp"
#include "support/ordered.hpp"
#include "support/sets.hpp"

namespace {

// A triangle of order n with k diagonals beside the main one, and the vector that its sums take.
struct Case {
  const Style& style;
  int bytes;
  bool upper, contiguous, solves;
  idx n, k;
  const double* a;
  idx ld;  // 0: packed
  std::vector<double> x;
  const double* first;  // x(1), or y(1) of a symmetric product

  const double* at(idx i, idx j) const {
    if (ld > 0) return a + (i - 1) + (j - 1) * ld;
    return a + (i - 1) + (upper ? j * (j - 1) / 2 : (j - 1) * (2 * n - j) / 2);
  }
  // The products of column j with rows `from` to `to`, downwards or upwards.
  Terms down(idx j, idx from, idx to) const {
    Terms t;
    for (idx i = from; i <= to; ++i) t.push_back({solves ? -*at(i, j) : *at(i, j), x[i - 1]});
    return t;
  }
  Terms up(idx j, idx from, idx to) const {
    const Terms t = down(j, to, from);
    return {t.rbegin(), t.rend()};
  }
  Sum sum(double start) const { return {style, bytes, start}; }
  double diagonal(idx j) const { return *at(j, j) * x[j - 1]; }
};

double trmv(const Case& c, idx j, double) {
  const idx n = c.n, r = n % 4;
  if (!c.contiguous) {
    const idx from = c.upper ? 1 : j + 1, to = c.upper ? j - 1 : n;
    return c.sum(c.diagonal(j)).single(c.down(j, from, to), c.at(from, j), false);
  }
  if (c.upper ? j <= r : j > n - r)
    return c.sum(c.diagonal(j)).one(c.upper ? c.down(j, 1, j - 1) : c.down(j, j + 1, n));
  const idx g = c.upper ? j - (j - r - 1) % 4 : j - (j - 1) % 4;
  if (c.upper) return c.sum(c.diagonal(j)).one(c.up(j, j - 1, g)).group(c.down(j, 1, g - 1), c.at(1, g));
  return c.sum(c.diagonal(j)).one(c.down(j, j + 1, g + 3)).group(c.down(j, g + 4, n), c.at(g + 4, g + 3));
}
double tpmv(const Case& c, idx j, double) {
  const idx n = c.n, r = n % 4;
  if (c.upper ? j <= r : j > n - r)
    return c.sum(c.diagonal(j)).one(c.upper ? c.down(j, 1, j - 1) : c.down(j, j + 1, n));
  const idx g = c.upper ? j - (j - r - 1) % 4 : j - (j - 1) % 4;
  if (!c.upper)
    return c.sum(c.diagonal(j)).one(c.down(j, j + 1, g + 3)).group(c.down(j, g + 4, n), c.at(g + 4, g + 3));
  // A contiguous sum takes the group's first row last.
  Sum sum = c.sum(0).one(c.down(j, c.contiguous && j > g ? g + 1 : g, j));
  if (c.contiguous && j > g) sum.one(c.down(j, g, g));
  return sum.group(c.down(j, 1, g - 1), c.at(1, g + 3));
}
double tbmv(const Case& c, idx j, double) {
  const idx n = c.n, k = c.k, paired = c.contiguous ? (n - k) / 2 * 2 : 0;
  const idx from = c.upper ? std::max<idx>(1, j - k) : j + 1, to = c.upper ? j - 1 : std::min(n, j + k);
  const Sum start = c.sum(c.diagonal(j));
  const int bytes = c.bytes ? 64 : 0;
  const idx place = c.upper ? n - j : j - 1, other = c.upper ? -1 : 1;
  if (place < paired && place % 2 == 0)
    return Sum(start).first(c.down(j, from, to), c.first + from - 1 + other, bytes, c.style.trees ? 17 : 0);
  if (place < paired)
    return Sum(start).second(c.down(j, from, to), c.first + from - 1, bytes, c.style.trees ? 17 : 0);
  if (!c.contiguous && c.upper) return Sum(start).single(c.up(j, to, from), nullptr, false);
  return Sum(start).single(c.down(j, from, to), c.at(from, j), c.contiguous);
}
// Solves take b(j), and the x that are already known.
double trsv(const Case& c, idx j, double b) {
  const idx n = c.n, place = c.upper ? j - 1 : n - j;
  const auto divided = [&](double value) { return value / *c.at(j, j); };
  const auto link = [&](double value, idx i) {
    return c.style.trees ? std::fma(-c.x[i - 1], *c.at(i, j), value) : value - c.x[i - 1] * *c.at(i, j);
  };
  if (!c.contiguous)
    return divided(c.upper ? c.sum(b).single(c.down(j, 1, j - 1), c.at(1, j), false)
                           : c.sum(b).single(c.up(j, n, j + 1), nullptr, false));
  if (place == n - 1 && n % 2 == 1)
    return divided(c.sum(b).single(c.down(j, c.upper ? 1 : 2, c.upper ? n - 1 : n), c.first + !c.upper));
  if (place % 2 == 0)
    return divided(c.upper ? c.sum(b).first(c.down(j, 1, j - 1), c.at(1, j + 1))
                           : c.sum(b).first(c.up(j, n, j + 1)));
  if (c.upper) return divided(link(c.sum(b).second(c.down(j, 1, j - 2), c.at(1, j)), j - 1));
  return divided(link(c.sum(b).second(c.up(j, n, j + 2)), j + 1));
}
double tpsv(const Case& c, idx j, double b) {
  const idx n = c.n, r = n % 4;
  const auto divided = [&](double value) { return value / *c.at(j, j); };
  if (c.upper ? j <= r : j > n - r)
    return divided(c.sum(b).one(c.upper ? c.down(j, 1, j - 1) : c.up(j, n, j + 1)));
  const idx g = c.upper ? j - (j - r - 1) % 4 : j - (j - 1) % 4;
  if (c.upper) return divided(c.sum(b).group(c.down(j, 1, g - 1), c.at(1, g + 3)).one(c.down(j, g, j - 1)));
  return divided(c.sum(b).group(c.up(j, n, g + 4)).one(c.up(j, g + 3, j + 1)));
}
double tbsv(const Case& c, idx j, double b) {
  const idx n = c.n, k = c.k, alone = std::min(n, k), place = (c.upper ? j - 1 : n - j) - alone;
  const idx from = c.upper ? std::max<idx>(1, j - k) : j + 1, to = c.upper ? j - 1 : std::min(n, j + k);
  const auto divided = [&](double value) { return value / *c.at(j, j); };
  const std::size_t least = c.style.trees ? 29 : 0;
  if (!c.contiguous)
    return divided(c.upper ? c.sum(b).single(c.down(j, from, to), c.at(from, j), false)
                           : c.sum(b).single(c.up(j, to, from), nullptr, false));
  if (place < 0 || (place == n - alone - 1 && place % 2 == 0))
    return divided(c.sum(b).single(c.down(j, from, to), c.first + from - 1));
  if (place % 2 == 0 && c.upper)
    return divided(
        c.sum(b).first(c.down(j, from + 1, to), c.at(from + 1, j + 1), 0, least).one(c.down(j, from, from)));
  if (place % 2 == 0) return divided(c.sum(b).one(c.down(j, to, to)).first(c.up(j, to - 1, from)));
  if (c.upper)
    return divided(c.sum(b).second(c.down(j, from, to - 1), c.at(from, j), 0, least).one(c.down(j, to, to)));
  return divided(c.sum(b).second(c.up(j, to, from + 1)).one(c.down(j, from, from)));
}
// Of a symmetric matrix only column j holds anything: its sum is y(j).
double symv(const Case& c, idx j, double) {
  const idx n = c.n, g = j - (j - 1) % 4;
  const idx from = c.upper ? 1 : j + 1, to = c.upper ? j - 1 : n;
  if (g + 3 > n) {
    if (!c.contiguous) return c.sum(0).alternating(c.down(j, from, to));
    if (c.style.lanes == 8) return c.sum(0).eight(c.down(j, from, to));
    return c.sum(0).first(c.down(j, from, to), c.first + from - 1);
  }
  Sum own = c.sum(0).one(c.upper ? c.down(j, g, j - 1) : c.down(j, j + 1, g + 3));
  const Terms others = c.upper ? c.down(j, 1, g - 1) : c.down(j, g + 4, n);
  if (!c.contiguous) return own.one(others);
  if (c.style.lanes == 8) return own.eight(others);
  return own.group(others, c.first + (c.upper ? 0 : g + 3), c.style.trees ? 315 : 0);
}

double spmv(const Case& c, idx j, double) {
  const idx n = c.n;
  const Terms own = c.upper ? c.down(j, 1, j - 1) : c.down(j, j + 1, n);
  if (!c.contiguous) return c.sum(0).alternating(own);
  if (j == n && n % 2 == 1) return c.sum(0).first(own, c.first);
  if (c.upper)
    return c.sum(0)
        .one(c.down(j, j - (j % 2 == 0), j - 1))
        .group(c.down(j, 1, j - 1 - (j % 2 == 0)), c.first);
  const idx from = j + 1 + j % 2;
  return c.sum(0).one(c.down(j, j + 1, from - 1)).group(c.down(j, from, n), c.first + from - 1);
}
double sbmv(const Case& c, idx j, double) {
  const idx n = c.n, k = c.k, clipped = c.upper ? std::min(n, k) : 0,
            place = j <= clipped ? j - 1 : j - clipped - 1;
  const idx from = c.upper ? std::max<idx>(1, j - k) : j + 1, to = c.upper ? j - 1 : std::min(n, j + k);
  const idx last = j <= clipped ? clipped : c.upper ? n : n - k;
  const std::size_t least = c.style.trees ? 177 : 0;
  if (!c.contiguous) return c.sum(0).alternating(c.down(j, from, to));
  if (j > last || (j == last && place % 2 == 0))
    return c.sum(0).first(c.down(j, from, to), c.first + from - 1);
  // The left column of a pair begins with the row that only one of the two has, the right one with the
  // element between them.
  const bool right = place % 2 == 1;
  if (j <= clipped) {
    const double sum = c.sum(0).group(c.down(j, 1, to - right), c.first, least);
    return right ? *c.at(to, j) * c.x[to - 1] + sum : sum;
  }
  const idx apart = right ? to : from, rest = right ? from : from + 1;
  return c.sum(0).one(c.down(j, apart, apart)).group(c.down(j, rest, to - right), c.first + rest - 1, least);
}
// All columns of a general band hold something.
double gbmv(const Case& c, idx j, double) {
  const idx n = c.n, k = c.k, from = std::max<idx>(1, j - k), to = std::min(n, j + k);
  const idx ends[]{0, std::min(n, k), std::max(std::min(n, k), n - k), n};
  const int range = j <= ends[1] ? 1 : j <= ends[2] ? 2 : 3;
  const idx place = j - ends[range - 1] - 1;
  if (!c.contiguous && range == 2) {
    const Terms all = c.down(j, from, to);
    Terms pairs;
    for (std::size_t i = 0; i + 2 <= all.size(); i += 2)
      pairs.push_back({all[i].a * all[i].x + all[i + 1].a * all[i + 1].x, 1});
    return c.sum(0).first(pairs).one(c.down(j, all.size() % 2 ? to : to + 1, to));
  }
  if (!c.contiguous) return c.sum(0).single(c.down(j, from, to), c.at(from, j), false);
  if (place % 2 == 0 && j == ends[range]) return c.sum(0).single(c.down(j, from, to), c.first + from - 1);
  if (place % 2 == 0) {
    const idx shared = range == 1 ? from : from + 1;
    return c.sum(0).one(c.down(j, from, shared - 1)).first(c.down(j, shared, to), c.at(shared, j + 1));
  }
  const idx shared = std::min(n, j - 1 + k);
  return c.sum(0).second(c.down(j, from, shared), c.at(from, j)).one(c.down(j, shared + 1, to));
}

struct Routine {
  const char* name;
  const char* sets;  // those that promise an order
  enum { Full, Packed, Band, General } storage;
  enum { Product, Solve, Symmetric, Rectangle } kind;
  std::vector<std::pair<idx, idx>> sizes;
  double (*expected)(const Case&, idx j, double b);
  void (*call)(const blas::Level2&, Uplo, idx n, idx k, const double* a, idx ld, DVec x, DVec y);
};
#define CALL(name, ...)                                                                        \
  [](const blas::Level2& set, Uplo u, idx n, idx k, const double* a, idx ld, DVec x, DVec y) { \
    (void)k, (void)ld, (void)y, set.name(u, __VA_ARGS__);                                      \
  }
const Routine routines[]{
    {"dtrmv",
     "def cnr_def brak avx",
     Routine::Full,
     Routine::Product,
     {{63, 63}},
     trmv,
     CALL(xdtrmv, Trans, NonUnit, n, {a, ld}, x)},
    {"dtpmv",
     "def cnr_def brak avx",
     Routine::Packed,
     Routine::Product,
     {{63, 63}},
     tpmv,
     CALL(dtpmv, Trans, NonUnit, n, a, x)},
    {"dtbmv",
     "def cnr_def brak avx avx2",
     Routine::Band,
     Routine::Product,
     {{150, 71}, {151, 16}, {40, 60}},
     tbmv,
     CALL(dtbmv, Trans, NonUnit, n, k, {a, ld}, x)},
    {"dtrsv",
     "def cnr_def tolv brak avx avx2",
     Routine::Full,
     Routine::Solve,
     {{31, 31}, {32, 32}},
     trsv,
     CALL(xdtrsv, Trans, NonUnit, n, {a, ld}, x)},
    {"dtpsv",
     "def cnr_def tolv brak avx",
     Routine::Packed,
     Routine::Solve,
     {{63, 63}},
     tpsv,
     CALL(dtpsv, Trans, NonUnit, n, a, x)},
    {"dtbsv",
     "def cnr_def tolv brak avx avx2",
     Routine::Band,
     Routine::Solve,
     {{150, 71}, {151, 16}, {40, 60}},
     tbsv,
     CALL(dtbsv, Trans, NonUnit, n, k, {a, ld}, x)},
    {"dsymv",
     "def cnr_def tolv brak avx avx2 avx512_orq",
     Routine::Full,
     Routine::Symmetric,
     {{47, 47}, {331, 331}},
     symv,
     CALL(xdsymv, n, 1, {a, ld}, x, 0, y)},
    {"dspmv",
     "def cnr_def tolv brak avx",
     Routine::Packed,
     Routine::Symmetric,
     {{47, 47}, {30, 30}},
     spmv,
     CALL(dspmv, n, 1, a, x, 0, y)},
    {"dsbmv",
     "def cnr_def tolv brak brak3 avx avx2",
     Routine::Band,
     Routine::Symmetric,
     {{250, 185}, {81, 20}, {82, 21}},
     sbmv,
     CALL(dsbmv, n, k, 1, {a, ld}, x, 0, y)},
    {"dgbmv",
     "def cnr_def tolv brak avx",
     Routine::General,
     Routine::Rectangle,
     {{150, 71}, {151, 20}, {40, 60}},
     gbmv,
     [](const blas::Level2& set, Uplo, idx n, idx k, const double* a, idx ld, DVec x, DVec y) {
       set.dgbmv(Trans, n, n, k, k, 1, {a, ld}, x, 0, y);
     }},
};

class Level2Orders : public testing::TestWithParam<KernelSet> {};
INSTANTIATE_TEST_SUITE_P(, Level2Orders, testing::ValuesIn(kernel_sets()),
                         [](const auto& info) { return std::string(info.param.name); });

// n numbers that begin `shift` doubles behind a multiple of 64 bytes.
struct Placed {
  Placed(idx n, int shift) : all(n + 8) {
    const idx past = reinterpret_cast<std::uintptr_t>(all.data()) % 64 / 8;
    p = all.data() + (8 + shift - past) % 8;
    for (idx i = 0; i < n; ++i) p[i] = fraction();
  }
  std::vector<double> all;
  double* p;
};

// Answers how many routines of the set give other bits when their operands move by some doubles.
int followers(const KernelSet& set) {
  int count = 0;
  for (const Routine& r : routines)
    for (const auto& [n, k] : r.sizes)
      for (const Uplo uplo : {Upper, Lower})
        for (const idx inc : {1, 2}) {
          std::vector<double> first;
          bool same = true;
          const Placed a0(n * (2 * k + 1), 0), x0(inc * n, 0);
          for (const int shift : {0, 1, 2, 3, 6}) {
            Placed a(n * (2 * k + 1), 7 - shift), x(inc * n, shift), y(inc * n, shift);
            std::copy_n(a0.p, n * (2 * k + 1), a.p), std::copy_n(x0.p, inc * n, x.p);
            const idx ld = r.storage == Routine::Band ? k + 1 : r.storage == Routine::General ? 2 * k + 1 : n;
            r.call(set.level2, uplo, n, k, a.p, ld, {x.p, inc}, {y.p, inc});
            std::vector<double> results;
            for (idx i = 0; i < n; ++i) results.push_back((r.kind >= Routine::Symmetric ? y : x).p[i * inc]);
            if (shift == 0) first = results;
            same &= std::memcmp(first.data(), results.data(), 8 * n) == 0;
          }
          count += !same;
        }
  return count;
}
// The mode is settled at its first use, so this comes before the other tests.
TEST_P(Level2Orders, ForgetAddressesInAReproducibilityMode) {
  const auto ask = [&] { return std::vector<int>{followers(GetParam()) > 0}; };
  const bool follows = !styles.at(GetParam().name).aligned.empty();
  EXPECT_EQ(in_child({}, ask), std::vector<int>{follows});
  EXPECT_EQ(in_child({"JORV_CBWR=AUTO"}, ask), std::vector<int>{false});
}

void compare(const KernelSet& set, const Style& style, const Routine& r, idx n, idx k, Uplo uplo, idx inc,
             int shift) {
  const bool upper = uplo == Upper;
  const idx ld = r.storage == Routine::Packed    ? 0
                 : r.storage == Routine::Band    ? k + 1
                 : r.storage == Routine::General ? 2 * k + 1
                                                 : n;
  const idx size = ld ? n * ld : n * (n + 1) / 2;
  const bool band = r.storage >= Routine::Band, to_y = r.kind >= Routine::Symmetric;
  Placed a(size, 7 - shift), x(inc * n, shift), y(inc * n, shift);
  Case c{style,
         style.aligned.count(r.name) ? style.aligned.at(r.name) : 0,
         upper,
         inc == 1,
         r.kind == Routine::Solve,
         n,
         k,
         band && (upper || r.storage == Routine::General) ? a.p + k : a.p,
         band ? ld - 1 : ld,
         {},
         r.kind == Routine::Symmetric ? y.p : x.p};
  const auto element = [&](idx i, idx j) -> double& { return const_cast<double&>(*c.at(i, j)); };
  for (idx j = 1; j <= n; ++j) element(j, j) = 4 + fraction();
  const auto vector = [&](const Placed& v) {
    std::vector<double> dense;
    for (idx i = 0; i < n; ++i) dense.push_back(v.p[i * inc]);
    return dense;
  };
  const std::vector<double> before = vector(x), whole(a.p, a.p + size);
  const auto run = [&] {
    r.call(set.level2, uplo, n, k, a.p, ld, {x.p, inc}, {y.p, inc});
    return vector(to_y ? y : x);
  };
  const auto check = [&](const std::vector<double>& results, idx j) {
    ASSERT_EQ(results[j - 1], r.expected(c, j, before[j - 1]))
        << r.name << " n " << n << " k " << k << " " << char(uplo) << " result " << j << " inc " << inc
        << " shift " << shift;
  };
  if (r.kind == Routine::Symmetric) {
    c.x = before;
    for (idx j = 1; j <= n; j += j > 8 && j < n - 8 ? n / 9 : 1) {
      std::fill(a.p, a.p + size, 0);
      for (idx i = upper ? std::max<idx>(1, j - k) : j + 1; i <= (upper ? j - 1 : std::min(n, j + k)); ++i)
        element(i, j) = whole[c.at(i, j) - a.p];
      check(run(), j);
    }
  } else {
    const std::vector<double> results = run();
    c.x = c.solves ? results : before;
    for (idx j = 1; j <= n; ++j) check(results, j);
  }
}

TEST_P(Level2Orders, AreAsPromised) {
  const std::string name = GetParam().name;
  for (const Routine& r : routines) {
    if ((' ' + std::string(r.sets) + ' ').find(' ' + name + ' ') == std::string::npos) continue;
    for (const auto& [n, k] : r.sizes)
      for (const Uplo uplo : {Upper, Lower})
        for (const idx inc : {1, 2})
          for (const int shift : {0, 1, 2, 7})
            compare(GetParam(), styles.at(name), r, n, k, uplo, inc, shift);
  }
}

}  // namespace
