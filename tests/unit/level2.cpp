// Level 2 beside the general product: triangular, symmetric and band matrices in every kernel set.
#include <gtest/gtest.h>

#include "support/guarded.hpp"
#include "support/plain.hpp"
#include "support/sets.hpp"

namespace {

class Level2 : public testing::TestWithParam<KernelSet> {};
INSTANTIATE_TEST_SUITE_P(, Level2, testing::ValuesIn(kernel_sets()),
                         [](const auto& info) { return std::string(info.param.name); });

struct Problem {
  Uplo uplo;
  Op trans;
  Diag diag;
  idx n, k, incx, incy;
  double alpha, beta;
  idx ld;

  friend std::ostream& operator<<(std::ostream& out, const Problem& p) {
    return out << char(p.uplo) << char(p.trans) << char(p.diag) << " n " << p.n << " k " << p.k << " incx "
               << p.incx << " incy " << p.incy << " alpha " << p.alpha << " beta " << p.beta;
  }
};

enum Storage { Full, Packed, Band };
enum Kind { Triangular, Symmetric, Update };
using Call = void (*)(const blas::Level2&, const Problem&, double* a, double* x, double* y);
struct Routine {
  const char* name;
  Storage storage;
  Kind kind;
  Call call;
  Call prepare;  // puts a right-hand side with a known solution into x
};

#define CALL(name, ...)                                                                       \
  [](const blas::Level2& set, const Problem& p, double* a, double* x, double* y) {            \
    const auto& [uplo, trans, diag, n, k, incx, incy, alpha, beta, ld] = p;                   \
    (void)trans, (void)diag, (void)k, (void)incy, (void)alpha, (void)beta, (void)ld, (void)y; \
    set.name(__VA_ARGS__);                                                                    \
  }
#define TRMV CALL(xdtrmv, uplo, trans, diag, n, {a, ld}, {x, incx})
#define TPMV CALL(dtpmv, uplo, trans, diag, n, a, {x, incx})
#define TBMV CALL(dtbmv, uplo, trans, diag, n, k, {a, ld}, {x, incx})
const Routine routines[]{
    {"dtrmv", Full, Triangular, TRMV, nullptr},
    {"dtpmv", Packed, Triangular, TPMV, nullptr},
    {"dtbmv", Band, Triangular, TBMV, nullptr},
    {"dtrsv", Full, Triangular, CALL(xdtrsv, uplo, trans, diag, n, {a, ld}, {x, incx}), TRMV},
    {"dtpsv", Packed, Triangular, CALL(dtpsv, uplo, trans, diag, n, a, {x, incx}), TPMV},
    {"dtbsv", Band, Triangular, CALL(dtbsv, uplo, trans, diag, n, k, {a, ld}, {x, incx}), TBMV},
    {"dsymv", Full, Symmetric, CALL(xdsymv, uplo, n, alpha, {a, ld}, {x, incx}, beta, {y, incy}), nullptr},
    {"dspmv", Packed, Symmetric, CALL(dspmv, uplo, n, alpha, a, {x, incx}, beta, {y, incy}), nullptr},
    {"dsbmv", Band, Symmetric, CALL(dsbmv, uplo, n, k, alpha, {a, ld}, {x, incx}, beta, {y, incy}), nullptr},
    {"dsyr", Full, Update, CALL(xdsyr, uplo, n, alpha, {x, incx}, {a, ld}), nullptr},
    {"dspr", Packed, Update, CALL(dspr, uplo, n, alpha, {x, incx}, a), nullptr},
    {"dsyr2", Full, Update, CALL(xdsyr2, uplo, n, alpha, {x, incx}, {y, incy}, {a, ld}), nullptr},
    {"dspr2", Packed, Update, CALL(dspr2, uplo, n, alpha, {x, incx}, {y, incy}, a), nullptr},
};
const blas::Level2 definition = [] {
  blas::Level2 set{};
#define PLAIN(name) set.name = plain::name
  PLAIN(xdsymv), PLAIN(dspmv), PLAIN(dsbmv), PLAIN(xdtrmv), PLAIN(dtpmv), PLAIN(dtbmv), PLAIN(xdtrsv);
  PLAIN(dtpsv), PLAIN(dtbsv), PLAIN(xdsyr), PLAIN(dspr), PLAIN(xdsyr2), PLAIN(dspr2), PLAIN(dgbmv);
  return set;
}();

// Small integers: every order of summation is exact.
double number() {
  static std::uint32_t seed = 1;
  return int((seed = seed * 1664525 + 1013904223) >> 29) - 4;
}
const double hole = std::nan("");  // what no kernel may read or write

std::vector<double> vector(idx n, idx inc) {
  std::vector<double> v(std::max<idx>(1, 1 + (n - 1) * std::abs(inc)), hole);
  for (idx i = 0; i < n; ++i) v[i * std::abs(inc)] = number();
  return v;
}
std::vector<double> matrix(Storage storage, Kind kind, const Problem& p) {
  const idx size = storage == Packed ? p.n * (p.n + 1) / 2
                   : p.n > 0         ? (p.n - 1) * p.ld + (storage == Full ? p.n : p.k + 1)
                                     : 0;
  std::vector<double> v(size, hole);
  for (idx j = 1; j <= p.n; ++j)
    for (idx i = p.uplo == Upper ? 1 : j; i <= (p.uplo == Upper ? j : p.n); ++i) {
      if (storage == Band && std::abs(i - j) > p.k) continue;
      if (kind == Triangular && p.diag == Unit && i == j) continue;
      const idx at = storage == Full     ? i - 1 + (j - 1) * p.ld
                     : storage == Packed ? plain::packed(p.uplo, p.n, i, j) - 1
                                         : (p.uplo == Upper ? p.k + i - j : i - j) + (j - 1) * p.ld;
      v[at] = kind == Triangular && i == j ? (number() < 0 ? -2 : 4) : number();
    }
  return v;
}

bool same(const std::vector<double>& expected, const double* found) {
  for (std::size_t i = 0; i < expected.size(); ++i)
    if (std::isnan(expected[i]) ? !std::isnan(found[i]) : found[i] != expected[i]) return false;
  return true;
}

TEST_P(Level2, MatchesTheDefinition) {
  Guarded a_memory(200 * 200), x_memory(1000), y_memory(1000);
  const auto check = [&](const Routine& routine, const Problem& p) {
    const std::vector<double> a = matrix(routine.storage, routine.kind, p), y = vector(p.n, p.incy);
    std::vector<double> x = vector(p.n, p.incx);
    if (routine.prepare) routine.prepare(definition, p, const_cast<double*>(a.data()), x.data(), nullptr);
    std::vector<double> ea = a, ex = x, ey = y;
    routine.call(definition, p, ea.data(), ex.data(), ey.data());
    for (const bool at_end : {true, false}) {
      double* const pa = a_memory.hold(a, at_end);
      double* const px = x_memory.hold(x, at_end);
      double* const py = y_memory.hold(y, at_end);
      routine.call(GetParam().level2, p, pa, px, py);
      ASSERT_TRUE(same(ea, pa) && same(ex, px) && same(ey, py)) << routine.name << " " << p;
    }
  };
  for (const idx n : {0, 1, 2, 3, 4, 5, 7, 8, 33, 64, 65, 131})
    for (const Uplo uplo : {Upper, Lower})
      for (const auto& [incx, incy] : {std::pair{1, 1}, {-1, 2}, {3, -1}})
        for (const Routine& routine : routines)
          for (const idx k :
               routine.storage == Band ? std::vector<idx>{0, 1, 2, 5, 40, 200} : std::vector<idx>{0}) {
            const idx ld = (routine.storage == Band ? k : n) + 2;
            if (routine.kind == Triangular) {
              for (const Op trans : {NoTrans, Trans})
                for (const Diag diag : {NonUnit, Unit})
                  check(routine, {uplo, trans, diag, n, k, incx, 1, 1, 1, ld});
            } else {
              for (const auto& [alpha, beta] : {std::pair{1., 1.}, {-2., 0.}, {0., 3.}})
                check(routine, {uplo, NoTrans, NonUnit, n, k, incx, incy, alpha, beta, ld});
            }
          }
}

TEST_P(Level2, GeneralBandMatchesTheDefinition) {
  Guarded a_memory(200 * 200), x_memory(1000), y_memory(1000);
  for (const auto& [m, n] : {std::pair{1, 1}, {5, 3}, {3, 8}, {60, 60}, {40, 90}, {90, 41}})
    for (const auto& [kl, ku] : {std::pair{0, 0}, {1, 2}, {3, 0}, {0, 4}, {17, 12}, {20, 21}, {100, 90}})
      for (const Op trans : {NoTrans, Trans})
        for (const auto& [incx, incy] : {std::pair{1, 1}, {-1, 2}, {3, -1}}) {
          const idx ld = kl + ku + 2;
          std::vector<double> a((n - 1) * ld + kl + ku + 1, hole);
          for (idx j = 1; j <= n; ++j)
            for (idx i = std::max(1l, j - ku); i <= std::min<idx>(m, j + kl); ++i)
              a[ku + i - j + (j - 1) * ld] = number();
          const std::vector<double> x = vector(trans == NoTrans ? n : m, incx);
          std::vector<double> y = vector(trans == NoTrans ? m : n, incy);
          double* const py = y_memory.hold(y);
          GetParam().level2.dgbmv(trans, m, n, kl, ku, 3, {a_memory.hold(a), ld}, {x_memory.hold(x), incx}, 2,
                                  {py, incy});
          plain::dgbmv(trans, m, n, kl, ku, 3, {a.data(), ld}, {x.data(), incx}, 2, {y.data(), incy});
          ASSERT_TRUE(same(y, py)) << m << "x" << n << " kl " << kl << " ku " << ku << " " << char(trans)
                                   << " incx " << incx << " incy " << incy;
        }
}

// Threads share a triangle by its columns, or by the results: together they do what one call does.
TEST_P(Level2, PiecesMakeTheWhole) {
  const blas::Level2& set = GetParam().level2;
  const idx n = 150, cuts[]{0, 0, 72, 136, n};
  for (const Uplo uplo : {Upper, Lower})
    for (const idx inc : {1, -2})
      for (const Op trans : {NoTrans, Trans}) {
        const Problem p{uplo, trans, NonUnit, n, 0, inc, inc, 3, 0, n};
        const std::vector<double> a = matrix(Full, Triangular, p), x = vector(n, inc), y = vector(n, inc);
        std::vector<double> rank1 = a, rank2 = a, product = x, old(n);
        const auto element = [&](double* v, idx i) { return v + (inc > 0 ? i - 1 : n - i) * std::abs(inc); };
        for (idx i = 1; i <= n; ++i) old[i - 1] = *element(product.data(), i);
        for (int t = 0; t < 4; ++t) {
          const idx s = cuts[t], k = cuts[t + 1] - s, e = s + k;
          const auto piece = [&](const std::vector<double>& v, idx from, idx to) {
            return DVec{element(const_cast<double*>(v.data()), inc > 0 ? from : to), inc};
          };
          const idx first = uplo == Upper ? 1 : s + 1, last = uplo == Upper ? e : n;
          const idx extra = uplo == Upper ? s : n - e;
          const auto corner = [&](std::vector<double>& m) { return DMat{m.data(), n}.from(first, s + 1); };
          set.xdsyr_in_thread(uplo, k, 3, piece(x, first, last), corner(rank1), extra);
          set.xdsyr2_in_thread(uplo, k, 3, piece(x, first, last), piece(y, first, last), corner(rank2),
                               extra);

          const bool rest_last = (uplo == Upper) == (trans == NoTrans);
          const idx from = rest_last ? s + 1 : 1, length = rest_last ? n - s : e;
          const CMat strip{
              const_cast<double*>(a.data()) + (trans == NoTrans ? s + (from - 1) * n : from - 1 + s * n), n};
          set.xdtrmv_in_thread(uplo, trans, NonUnit, length, strip, piece(product, s + 1, e), k,
                               &old[from - 1]);
        }
        std::vector<double> expected = a;
        set.xdsyr(uplo, n, 3, {x.data(), inc}, {expected.data(), n});
        EXPECT_TRUE(same(expected, rank1.data())) << "dsyr " << p;
        expected = a;
        set.xdsyr2(uplo, n, 3, {x.data(), inc}, {y.data(), inc}, {expected.data(), n});
        EXPECT_TRUE(same(expected, rank2.data())) << "dsyr2 " << p;
        expected = x;
        set.xdtrmv(uplo, trans, NonUnit, n, {a.data(), n}, {expected.data(), inc});
        EXPECT_TRUE(same(expected, product.data())) << "dtrmv " << p;
      }
}

}  // namespace
