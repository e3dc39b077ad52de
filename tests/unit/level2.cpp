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
#define PLAIN(name) set.name = plain::name;
  PLAIN(xdsymv)
  PLAIN(dspmv) PLAIN(dsbmv) PLAIN(xdtrmv) PLAIN(dtpmv) PLAIN(dtbmv) PLAIN(xdtrsv) PLAIN(dtpsv) PLAIN(dtbsv)
      PLAIN(xdsyr) PLAIN(dspr) PLAIN(xdsyr2) PLAIN(dspr2) PLAIN(dgbmv) return set;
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

TEST_P(Level2, MatchesTheDefinition) {
  Guarded a_memory(200 * 200), x_memory(1000), y_memory(1000);
  for (const Routine& routine : routines)
    for (const idx n : {0, 1, 2, 3, 4, 5, 7, 8, 33, 64, 65, 131})
      for (const idx k : {0, 1, 2, 5, 40, 200}) {
        if (routine.storage != Band && k > 0) continue;
        for (const Uplo uplo : {Upper, Lower})
          for (const Op trans : {NoTrans, Trans})
            for (const Diag diag : {NonUnit, Unit})
              for (const auto& [incx, incy] : {std::pair{1, 1}, {-1, 2}, {3, -1}})
                for (const auto& [alpha, beta] : {std::pair{1., 1.}, {-2., 0.}, {0., 3.}}) {
                  const bool triangular = routine.kind == Triangular;
                  if (triangular ? alpha != 1 || incy == 2 : trans == Trans || diag == Unit) continue;
                  const Problem p{uplo, trans, diag,  n,    k,
                                  incx, incy,  alpha, beta, (routine.storage == Band ? k : n) + 2};
                  std::vector<double> a = matrix(routine.storage, routine.kind, p), x = vector(n, incx),
                                      y = vector(n, incy);
                  if (routine.prepare) routine.prepare(definition, p, a.data(), x.data(), y.data());
                  for (const bool at_end : {true, false}) {
                    double *pa = a_memory.hold(a, at_end), *px = x_memory.hold(x, at_end),
                           *py = y_memory.hold(y, at_end);
                    routine.call(GetParam().level2, p, pa, px, py);
                    std::vector<double> ea = a, ex = x, ey = y;
                    routine.call(definition, p, ea.data(), ex.data(), ey.data());
                    const auto same = [](const std::vector<double>& expected, const double* found) {
                      for (std::size_t i = 0; i < expected.size(); ++i)
                        if (std::isnan(expected[i]) ? !std::isnan(found[i]) : found[i] != expected[i])
                          return false;
                      return true;
                    };
                    ASSERT_TRUE(same(ea, pa) && same(ex, px) && same(ey, py)) << routine.name << " " << p;
                  }
                }
      }
}

}  // namespace
