// The bits of symmetric products and updates: where each kernel set cuts, where it rounds, and in which order
// it adds, spelled out element by element. Rectangles go through the set's own matrix product.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>

#include "support/no_memory.hpp"
#include "support/ordered.hpp"
#include "support/sets.hpp"

namespace {

constexpr double alpha = 0.3;
using List = std::vector<double>;

// With an odd number of rows the columns begin on and between multiples of 16 bytes.
struct Matrix {
  idx ld;
  List x;

  // Sums of products of `coarse` numbers are exact in any order.
  Matrix(idx m, idx n, bool coarse = false) : ld(m + 2), x(ld * n + 1) {
    for (double& v : x) v = coarse ? std::round(fraction() * 0x1p20) * 0x1p-20 : fraction();
  }
  DMat mat() { return {x.data(), ld}; }
  bool operator==(const Matrix& o) const { return std::memcmp(x.data(), o.x.data(), 8 * x.size()) == 0; }
};

bool is(const KernelSet& set, std::initializer_list<std::string_view> names) {
  return std::ranges::find(names, set.name) != names.end();
}
double madd(const KernelSet& set, double a, double b, double c) {
  return fuses(set.name) ? std::fma(a, b, c) : a * b + c;
}
int lanes(const KernelSet& set) { return styles.at(set.name).lanes; }

// Takes whole blocks of terms from the front of the list into `vectors` x `lanes` sums, the first of which
// starts at `value`, and joins them.
double take_blocks(List& terms, int vectors, int lanes, std::size_t block, double value) {
  if (terms.size() < block) return value;
  double part[4][8]{{value}};
  const std::size_t whole = terms.size() / block * block;
  for (std::size_t e = 0; e < whole; ++e) part[e / lanes % vectors][e % lanes] += terms[e];
  terms.erase(terms.begin(), terms.begin() + whole);
  double* sum = part[0];
  for (int l = 0; l < lanes; ++l) sum[l] = (part[0][l] + part[1][l]) + (part[2][l] + part[3][l]);
  for (int half = lanes / 2; half > 0; half /= 2)
    for (int l = 0; l < half; ++l) sum[l] += sum[l + half];
  return sum[0];
}
double take_rest(const List& terms, double value) {
  for (double t : terms) value += t;
  return value;
}

// C := alpha op(A) op(B)^T + beta C. Places count from 0.
struct Replay {
  const KernelSet& set;
  Uplo uplo;
  Op trans;
  idx k;
  CMat a, b;
  double beta;
  DMat c;

  CMat rows(CMat x, idx i, idx l = 0) const {
    return trans == NoTrans ? x.from(i + 1, l + 1) : x.from(l + 1, i + 1);
  }
  List products(idx i, idx j, idx from, idx end) const {
    List p;
    for (idx l = from; l < end; ++l) p.push_back(*rows(a, i, l).p * *rows(a, j, l).p);
    return p;
  }
  void each(idx from, idx end, std::function<void(idx i, idx j, double& c)> f) const {
    for (idx j = from; j < end; ++j)
      for (idx i = uplo == Upper ? from : j; i < (uplo == Upper ? j + 1 : end); ++i) f(i, j, c(i + 1, j + 1));
  }
  // The rectangle that couples the earlier places p to q with the later ones r to s.
  void couple(idx p, idx q, idx r, idx s) const {
    if (uplo == Lower) std::swap(p, r), std::swap(q, s);
    set.gemm.xdgemm(trans, other(trans), q - p, s - r, k, alpha, rows(a, p), rows(b, r), beta,
                    c.from(p + 1, r + 1));
  }

  void squares(idx n, idx block, bool rank2k) const {
    if (!is(set, {"avx", "avx2"}) && beta != 1) {
      each(0, n, [&](idx, idx, double& c) { c = beta == 0 ? 0 : beta * c; });
      return Replay{set, uplo, trans, k, a, b, 1, c}.squares(n, block, rank2k);
    }
    for (idx s = 0; s < n; s += block) {
      const idx e = std::min(s + block, n);
      List memory(128 * 128);
      const auto w = [&](idx i, idx j) { return memory[i - s + 128 * (j - s)]; };
      set.gemm.xdgemm(trans, other(trans), e - s, e - s, k, alpha, rows(a, s), rows(b, s), 0,
                      {memory.data(), 128});
      each(s, e, [&](idx i, idx j, double& c) {
        if (!rank2k) c += w(std::max(i, j), std::min(i, j));
        else c = (beta == 0 ? w(i, j) : madd(set, beta, c, w(i, j))) + w(j, i);
      });
      // Blocks meet those behind them, or in one case those before them.
      const bool back = rank2k && is(set, {"avx"}) && uplo == Lower && trans == NoTrans;
      const auto meet = [=](const Replay& r) { back ? r.couple(0, s, s, e) : r.couple(s, e, e, n); };
      meet(*this);
      if (rank2k) meet({set, uplo, trans, k, b, a, 1, c});
    }
  }

  void order4(idx s) const {
    const bool peels = is(set, {"brak"}) && trans == Trans && std::uintptr_t(rows(a, s + 3, 1).p) % 16 != 0;
    each(s, s + 4, [&](idx i, idx j, double& c) {
      const idx first = std::min<idx>(1 + peels, k);
      List rest = products(i, j, first, k);
      double sum = take_rest(products(i, j, 0, first), -0.0);
      if (lanes(set) < 8) {
        sum = take_blocks(rest, 1, lanes(set), lanes(set), sum);
        sum = take_rest(rest, sum);
      } else {
        Terms terms;
        for (idx l = 1; l < k; ++l) terms.push_back({*rows(a, i, l).p, *rows(a, j, l).p});
        sum = Sum(styles.at(set.name), 0, sum).eight(terms);
      }
      c = beta == 0 ? alpha * sum : beta == 1 ? madd(set, alpha, sum, c) : madd(set, beta, c, alpha * sum);
    });
  }

  // The lower triangle of A' B: whole fours of terms in four lanes, then the others.
  void lower_of_columns(idx s) const {
    each(s, s + 4, [&](idx i, idx j, double& c) {
      double lane[4]{};
      const auto term = [&](idx l) { return *rows(a, i, l).p * *rows(b, j, l).p; };
      for (idx l = 0; l < k / 4 * 4; ++l) lane[l % 4] += term(l);
      double sum = (alpha * lane[0] + alpha * lane[1]) + (alpha * lane[2] + alpha * lane[3]);
      for (idx l = k / 4 * 4; l < k; ++l) sum += alpha * term(l);
      c = beta == 0 ? sum : madd(set, beta, c, sum);
    });
  }
  void block_of_four(idx s) const {
    is(set, {"avx", "avx2"}) && uplo == Lower&& trans == Trans ? lower_of_columns(s) : order4(s);
  }

  // The sum of element (i, j) in a leaf of order n.
  double leaf_sum(idx i, idx j, idx n, List p) const {
    const bool wide = lanes(set) > 2, first_of_pair = uplo == Upper ? (n - j) % 2 == 0 : j % 2 == 0;
    const idx left = first_of_pair ? j : j - 1;
    const bool lone = i == j && first_of_pair == (uplo == Lower);
    const bool tile = uplo == Upper ? i < left / 4 * 4 : i >= n - (n - 1 - left) / 4 * 4;
    double sum = 0;
    if (tile && !lone) {
      sum = take_blocks(p, 1, lanes(set), lanes(set), 0);
      return take_rest(p, sum);
    }
    List pairs;
    for (std::size_t q = 0; q + 1 < p.size(); q += 2) pairs.push_back(p[q] + p[q + 1]);
    if (!lone) sum = wide ? take_blocks(pairs, 2, 4, 8, 0) : take_blocks(pairs, 1, 2, 2, 0);
    else sum = wide ? take_blocks(pairs, 2, 4, 16, 0) : take_blocks(pairs, 4, 2, 8, 0);
    if (lone && wide) sum = take_blocks(pairs, 1, 4, 4, sum);
    if (p.size() % 2) pairs.push_back(p.back());
    return take_rest(pairs, sum);
  }
  void leaves(idx from, idx end) const {
    for (idx done = 0; done < end - from; done += 32) {
      const idx s = uplo == Upper ? from + done : std::max(from, end - done - 32);
      const idx e = uplo == Upper ? std::min(s + 32, end) : end - done;
      each(s, e, [&](idx i, idx j, double& c) {
        for (idx l = 0; l < k; l += 72) {
          const double t = alpha * leaf_sum(i - s, j - s, e - s, products(i, j, l, std::min(l + 72, k)));
          c = l > 0 ? c + t : beta == 0 ? t : madd(set, beta, c, t);
        }
      });
      uplo == Upper ? couple(from, s, s, e) : couple(s, e, e, end);
    }
  }

  // counts: the blocks of the first level; of the second in each but its last; of the second in its last.
  void levels(idx n, const int (&counts)[3]) const {
    const auto cut = [](idx from, idx end, idx count, auto f) {
      const idx size = (end - from) / count / 4 * 4;
      for (idx q = 1, s = from; q <= count; ++q, s += size) f(s, q < count ? s + size : end);
    };
    cut(0, n, counts[0], [&](idx from, idx end) {
      cut(from, end, counts[end < n ? 1 : 2], [&](idx s, idx e) {
        e - s == 4 && e == end ? block_of_four(s) : leaves(s, e);
        couple(s, e, e, end);
      });
      uplo == Upper ? couple(0, from, from, end) : couple(from, end, end, n);
    });
  }
};

using Update = std::function<void(Uplo, Op, CMat a, CMat b, double beta, DMat c)>;

void check_update(const KernelSet& set, Uplo uplo, Op trans, idx n, idx k, bool coarse, Update routine,
                  std::function<void(Replay)> replay) {
  Matrix a(trans == NoTrans ? n : k, trans == NoTrans ? k : n, coarse), b = a;
  for (double& v : b.x) v = fraction();
  for (double beta : {0.7, 1.0, 0.0}) {
    Matrix c(n, n), expected = c;
    routine(uplo, trans, a.mat(), b.mat(), beta, c.mat());
    replay({set, uplo, trans, k, a.mat(), b.mat(), beta, expected.mat()});
    EXPECT_TRUE(c == expected) << set.name << " " << char(uplo) << char(trans) << " " << n << " x " << k
                               << ", beta " << beta;
  }
}
using RankK = decltype(blas::Level3::xdsyrk);
void check_rank_k(const KernelSet& set, RankK routine, Uplo uplo, Op trans, idx n, idx k, bool coarse,
                  std::function<void(const Replay&)> replay) {
  check_update(
      set, uplo, trans, n, k, coarse,
      [=](Uplo uplo, Op trans, CMat a, CMat, double beta, DMat c) {
        routine(uplo, trans, n, k, alpha, a, beta, c);
      },
      [=](Replay r) { r.b = r.a, replay(r); });
}
void each_update(std::function<void(const KernelSet&, Uplo, Op)> f) {
  for (const KernelSet& set : kernel_sets())
    for (Uplo uplo : {Upper, Lower})
      for (Op trans : {NoTrans, Trans}) f(set, uplo, trans);
}
bool has_levels(const KernelSet& set) { return !is(set, {"def", "cnr_def", "tolv"}); }

TEST(SymmetricOrders, OrderFour) {
  each_update([](const KernelSet& set, Uplo uplo, Op trans) {
    if (!has_levels(set)) return;
    for (idx k : {1, 2, 3, 4, 5, 6, 9, 10, 16, 75, 1204}) {
      check_rank_k(set, set.level3.dsyrk_4k, uplo, trans, 4, k, false, [](auto& r) { r.order4(0); });
      check_rank_k(set, set.level3.xdsyrk, uplo, trans, 4, k, false, [](auto& r) { r.block_of_four(0); });
      if (!is(set, {"avx", "avx2"}) || uplo != Lower || trans != Trans) continue;
      using P = const void*;
      const auto kernel = exported<void(P, P, P, P, P, P, P, P, P, P, P, P, P, P)>(set, "dhamm_ltn_44k");
      ASSERT_NE(kernel, nullptr);
      check_update(
          set, uplo, trans, 4, k, false,
          [&](Uplo, Op, CMat a, CMat b, double beta, DMat c) {
            kernel(0, 0, 0, 0, 0, &k, &alpha, a.p, &a.ld, b.p, &b.ld, &beta, c.p, &c.ld);
          },
          [](const Replay& r) { r.lower_of_columns(0); });
    }
  });
}

// The sets that fuse are free within a strip: they get sums that are exact.
TEST(SymmetricOrders, Leaves) {
  const idx sizes[][2] = {{1, 3},    {2, 75},  {3, 16}, {4, 73},  {5, 146}, {6, 649}, {7, 720},
                          {8, 1300}, {9, 700}, {8, 15}, {11, 43}, {30, 72}, {33, 1},  {70, 203}};
  each_update([&](const KernelSet& set, Uplo uplo, Op trans) {
    if (!has_levels(set)) return;
    for (auto [n, k] : sizes)
      check_rank_k(set, set.level3.dsyrk_pst, uplo, trans, n, k, fuses(set.name),
                   [=](auto& r) { r.leaves(0, n); });
  });
}

TEST(SymmetricOrders, Levels) {
  const struct {
    const char *set, *letters;
    idx n;
    int counts[3];
  } cases[] = {
      // clang-format off
      {"brak", "UN", 11, {1, 1, 1}},        {"brak", "LT", 12, {1, 1, 3}},        {"brak", "UT", 20, {5, 1, 1}},
      {"brak", "UN", 45, {5, 1, 3}},        {"brak", "LN", 203, {5, 3, 3}},
      {"avx512_orq", "LN", 19, {1, 1, 3}},  {"avx512_orq", "UT", 39, {5, 1, 3}},  {"avx512_orq", "UN", 60, {5, 3, 3}},
      {"avx512_orq", "LT", 203, {5, 3, 3}}, {"avx512_orq", "UN", 503, {5, 3, 3}},
      {"brak3", "UN", 100, {1, 1, 2}},      {"brak3", "UN", 101, {2, 2, 2}},      {"brak3", "UN", 400, {3, 4, 4}},
      {"brak3", "UT", 399, {2, 4, 5}},      {"brak3", "LN", 97, {2, 1, 1}},       {"brak3", "LT", 65, {2, 1, 1}},
      {"avx", "UN", 401, {2, 5, 6}},        {"avx", "UT", 100, {2, 2, 2}},        {"avx", "LN", 100, {1, 1, 2}},
      {"avx", "LN", 257, {2, 2, 4}},        {"avx", "LT", 300, {3, 3, 3}},        {"avx", "LT", 64, {1, 1, 2}},
      {"avx2", "UN", 385, {2, 5, 6}},       {"avx2", "UN", 47, {1, 1, 1}},        {"avx2", "UT", 23, {5, 1, 1}},
      {"avx2", "UT", 250, {5, 2, 2}},       {"avx2", "LN", 499, {2, 6, 6}},       {"avx2", "LT", 299, {2, 4, 4}},
      // clang-format on
  };
  for (const KernelSet& set : kernel_sets())
    for (const auto& t : cases)
      if (is(set, {t.set}))
        check_rank_k(set, set.level3.xdsyrk, Uplo(t.letters[0]), Op(t.letters[1]), t.n, 77, fuses(set.name),
                     [&](auto& r) { r.levels(t.n, t.counts); });
}

TEST(SymmetricOrders, Squares) {
  const idx sizes[][2] = {{7, 5}, {129, 9}, {279, 131}, {643, 8}};
  each_update([&](const KernelSet& set, Uplo uplo, Op trans) {
    for (auto [n, k] : sizes) {
      check_update(
          set, uplo, trans, n, k, false,
          [&](Uplo uplo, Op trans, CMat a, CMat b, double beta, DMat c) {
            set.level3.xdsyr2k(uplo, trans, n, k, alpha, a, b, beta, c);
          },
          [=](const Replay& r) { r.squares(n, 128, true); });
      if (has_levels(set)) continue;
      check_rank_k(set, set.level3.xdsyrk, uplo, trans, n, k, false,
                   [=](auto& r) { r.squares(n, trans == NoTrans ? 128 : 64, false); });
    }
  });
}

double stored(Uplo uplo, CMat a, idx i, idx j) { return (uplo == Upper) == (i < j) ? a(i, j) : a(j, i); }

// A step adds to the rows (on the right: columns) of C from `to` on what S takes there from those of B from
// `from` on. Places count from 0.
struct Step {
  idx to, to_count, from, from_count;
};
std::vector<Step> by_depth(idx n, idx block) {
  std::vector<Step> steps;
  for (idx s = 0; s < n; s += block) {
    const idx d = std::min(block, n - s);
    steps.insert(steps.end(), {{0, s, s, d}, {s, d, s, d}, {s + d, n - s - d, s, d}});
  }
  return steps;
}
// Those of def for order 515.
std::vector<Step> by_exchange(Side side, Uplo uplo) {
  if (side == Right && uplo == Upper)
    return {{258, 257, 0, 258},   {0, 258, 258, 257},  // the halves
            {0, 256, 0, 256},     {256, 2, 0, 256},   {0, 256, 256, 2},   {256, 2, 256, 2},
            {258, 256, 258, 256}, {514, 1, 258, 256}, {258, 256, 514, 1}, {514, 1, 514, 1}};
  if (side == Right)
    return {{258, 257, 0, 258},   {0, 258, 258, 257},  // the halves
            {0, 256, 0, 256},     {256, 2, 256, 2},   {256, 2, 0, 256},   {0, 256, 256, 2},
            {258, 256, 258, 256}, {514, 1, 514, 1},   {514, 1, 258, 256}, {258, 256, 514, 1}};
  if (uplo == Upper)
    return {{0, 256, 0, 256},   {256, 259, 0, 256}, {0, 256, 256, 259}, {256, 256, 256, 256},
            {512, 3, 256, 256}, {256, 256, 512, 3}, {512, 3, 512, 3}};
  return {{0, 256, 0, 256}, {256, 256, 0, 256}, {0, 256, 256, 256}, {256, 256, 256, 256},
          {512, 3, 0, 512}, {0, 512, 512, 3},   {512, 3, 512, 3}};
}

void check_products(idx order, idx width) {
  each_update([&](const KernelSet& set, Uplo uplo, Op op) {
    const Side side = op == NoTrans ? Left : Right;
    const idx m = side == Left ? order : width, n = side == Left ? width : order;
    Matrix a(order, order), b(m, n), c(m, n), expected = c;
    set.level3.xdsymm(side, uplo, m, n, alpha, a.mat(), b.mat(), 0.7, c.mat());
    set.gemm.dgemm_mscale(m, n, 0.7, expected.mat());
    for (auto [i, ni, k, nk] : order == 515 && is(set, {"def", "cnr_def"})
                                   ? by_exchange(side, uplo)
                                   : by_depth(order, is(set, {"tolv"}) ? 128 : 256)) {
      if (ni == 0) continue;
      List square;
      for (idx q = 1; i == k && q <= nk; ++q)
        for (idx p = 1; p <= ni; ++p) square.push_back(alpha * stored(uplo, a.mat(), i + p, k + q));
      // As it stands in the product, the part of S has its rows at r and its columns at s.
      const idx r = side == Left ? i : k, s = side == Left ? k : i;
      const Op t = i == k || (uplo == Upper) == (r < s) ? NoTrans : Trans;
      const CMat part = i == k         ? DMat{square.data(), ni}
                        : t == NoTrans ? a.mat().from(r + 1, s + 1)
                                       : a.mat().from(s + 1, r + 1);
      const double factor = i == k ? 1 : alpha;
      if (side == Left)
        set.gemm.xdgemm(t, NoTrans, ni, n, nk, factor, part, b.mat().from(k + 1, 1), 1,
                        expected.mat().from(i + 1, 1));
      else
        set.gemm.xdgemm(NoTrans, t, m, ni, nk, factor, b.mat().from(1, k + 1), part, 1,
                        expected.mat().from(1, i + 1));
    }
    EXPECT_TRUE(c == expected) << set.name << " " << char(side) << char(uplo) << " " << order;
  });
}
TEST(SymmetricOrders, Products) {
  check_products(515, 37);
  check_products(6, 6);  // for which some sets have sums of their own
}

TEST(SymmetricOrders, ProductsWithoutWorkMemory) {
  const idx m = 43, n = 6;
  each_update([&](const KernelSet& set, Uplo uplo, Op op) {
    const Side side = op == NoTrans ? Left : Right;
    Matrix a(m, m), b(m, n), c(m, n), expected = c;
    const CMat x = a.mat(), y = b.mat();
    const DMat z = expected.mat();
    {
      const NoMemory refusal;
      set.level3.xdsymm(side, uplo, m, n, alpha, x, y, 0.7, c.mat());
    }
    const Style style{lanes(set), {}, false, fuses(set.name)};
    for (idx j = 1; j <= n; ++j)
      for (idx i = 1; i <= m; ++i) {
        double& e = z(i, j);
        if (side == Right) {
          e = madd(set, 0.7, e, alpha * x(j, j) * y(i, j));
          for (idx k = 1; k <= n; ++k)
            if (k != j) e = madd(set, alpha * stored(uplo, x, k, j), y(i, k), e);
          continue;
        }
        const idx first = uplo == Upper ? 1 : i + 1, last = uplo == Upper ? i - 1 : m;
        Terms terms;
        for (idx k = first; k <= last; ++k) terms.push_back({x(k, i), y(k, j)});
        const double sum =
            Sum(style, is(set, {"def", "tolv", "brak"}) ? 16 : 0, 0).first(terms, &c.mat()(first, j));
        e = madd(set, 0.7, e, alpha * y(i, j) * x(i, i)) + alpha * sum;
        for (idx later = 1; later < m - last + first - 1; ++later) {
          const idx k = uplo == Upper ? i + later : i - later;
          e = madd(set, alpha * y(k, j), x(i, k), e);
        }
      }
    EXPECT_TRUE(c == expected) << set.name << " " << char(side) << char(uplo);
  });
}

}  // namespace
