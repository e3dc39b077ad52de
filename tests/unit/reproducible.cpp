// With a reproducibility mode set, no result of levels 1 and 2 depends on where its operands lie.
#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <functional>

#include "lapack_ps/symmetric.hpp"
#include "support/placed.hpp"
#include "support/sets.hpp"
#include "support/system.hpp"

namespace {

// Read once, at the first question for the mode.
const bool mode = set_variable("JORV_CBWR=AUTO");

struct Arrays {
  double *a, *x, *y;
};
struct Routine {
  const char* name;
  std::function<void(const KernelSet&, const Arrays&)> call;  // leaves its result in one of the arrays
};
constexpr idx n = 62, ld = 63, length = 600;

std::vector<Routine> routines() {
  std::vector<Routine> all;
  const auto add = [&](const char* name, auto call) { all.push_back({name, call}); };
#define LEVEL1(name, ...) \
  add(#name, [](const KernelSet& set, const Arrays& v) { (void)set, (void)v, __VA_ARGS__; })
  LEVEL1(ddot, v.y[0] = set.level1.xddot(length, {v.x}, {v.y}));
  LEVEL1(dasum, v.y[0] = set.level1.dasum(length, {v.x}));
  LEVEL1(daxpy, set.level1.xdaxpy(length, 0.3, {v.x}, {v.y}));
  LEVEL1(idamax, v.x[1] = NAN, v.y[0] = set.level1.idamax(length, {v.x}));
  LEVEL1(dger, set.level2.xdger(n, n, 0.3, {v.x}, {v.y}, {v.a, ld}));
  LEVEL1(add_product,
         lapack::ps::add_product(lapack::full(Upper, NonUnit, 150, {v.a, 20}), 1, 150, false, v.x, v.y));
  for (const Op trans : {NoTrans, Trans}) {
#define LEVEL2(name, ...) \
  add(#name, [=](const KernelSet& set, const Arrays& v) { set.level2.name(__VA_ARGS__); })
    LEVEL2(xdgemv, trans, n, n, 0.7, {v.a, ld}, {v.x}, 1, {v.y});
    LEVEL2(dgbmv, trans, n, n, 20, 21, 0.7, {v.a, ld}, {v.x}, 1, {v.y});
    for (const Uplo uplo : {Upper, Lower}) {
      LEVEL2(xdtrmv, uplo, trans, NonUnit, n, {v.a, ld}, {v.x});
      LEVEL2(dtbmv, uplo, trans, NonUnit, n, 30, {v.a, ld}, {v.x});
      LEVEL2(dtpmv, uplo, trans, NonUnit, n, v.a, {v.x});
      LEVEL2(xdtrsv, uplo, trans, NonUnit, n, {v.a, ld}, {v.x});
      LEVEL2(dtbsv, uplo, trans, NonUnit, n, 30, {v.a, ld}, {v.x});
      LEVEL2(dtpsv, uplo, trans, NonUnit, n, v.a, {v.x});
      LEVEL2(xdsymv, uplo, n, 0.7, {v.a, ld}, {v.x}, 1, {v.y});
      LEVEL2(dsbmv, uplo, n, 30, 0.7, {v.a, ld}, {v.x}, 1, {v.y});
      LEVEL2(dspmv, uplo, n, 0.7, v.a, {v.x}, 1, {v.y});
      LEVEL2(xdsyr2, uplo, n, 0.7, {v.x}, {v.y}, {v.a, ld});
      LEVEL2(dspr2, uplo, n, 0.7, {v.x}, {v.y}, v.a);
    }
  }
  return all;
}

TEST(Reproducible, SameBitsAtEveryAddress) {
  ASSERT_TRUE(mode);
  std::vector<double> matrix = full_mantissas(n * ld, 1);
  for (double& v : matrix) v += 2;  // no small divisors
  for (const KernelSet& set : kernel_sets()) {
    const std::string name = set.name;
    if (name == "def" || name == "tolv" || name == "brak") continue;  // cnr_def takes their place
    for (const Routine& routine : routines())
      for (const int seed : {1, 2, 3}) {  // one sum may well survive another order
        const auto result = [&](int at) {
          const Placed a(matrix, at), x(full_mantissas(length, 2 * seed), at * 3 % 64);
          const Placed y(full_mantissas(length, 2 * seed + 1), at * 6 % 64);
          routine.call(set, {a.p, x.p, y.p});
          return std::array{bits(a.values()), bits(x.values()), bits(y.values())};
        };
        const auto expected = result(0);
        for (const int at : {8, 16, 24, 32, 40, 48, 56, off_grid})
          EXPECT_TRUE(result(at) == expected)
              << name << " " << routine.name << " moved by " << at << " bytes";
      }
  }
}

}  // namespace
