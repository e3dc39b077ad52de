// With a reproducibility mode set, no result of levels 1 and 2 depends on where its operands lie.
#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>

#include "support/sets.hpp"

namespace {

// Read once, at the first question for the mode.
const int mode = setenv("JORV_CBWR", "AUTO", 1);

struct Arrays {
  double *a, *x, *y;
};
struct Routine {
  const char* name;
  std::function<void(const KernelSet&, const Arrays&)> call;  // leaves its result in one of the arrays
};
constexpr idx n = 62, ld = 63;

std::vector<Routine> routines() {
  std::vector<Routine> all;
  const auto add = [&](const char* name, auto call) { all.push_back({name, call}); };
#define LEVEL1(name, ...) \
  add(#name, [](const KernelSet& set, const Arrays& v) { (void)set, (void)v, __VA_ARGS__; })
  LEVEL1(ddot, v.y[0] = set.level1.xddot(600, {v.a}, {v.a + 1000}));
  LEVEL1(dasum, v.y[0] = set.level1.dasum(600, {v.a}));
  LEVEL1(daxpy, set.level1.xdaxpy(600, 0.3, {v.a}, {v.a + 1001}));
  LEVEL1(dger, set.level2.dger(n, n, 0.3, {v.x}, {v.y}, {v.a, ld}));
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
  ASSERT_EQ(mode, 0);
  std::uint32_t seed = 1;
  std::vector<double> values(n * ld + 2 * n);
  for (double& v : values) v = (seed = seed * 1664525 + 1013904223) / 4294967296.0 + 0.1;
  for (const KernelSet& set : kernel_sets()) {
    const std::string name = set.name;
    if (name == "def" || name == "tolv" || name == "brak") continue;  // cnr_def takes their place
    for (const Routine& routine : routines()) {
      std::vector<double> expected;
      for (idx shift = 0; shift < 8; ++shift) {
        alignas(64) static double memory[n * ld + 2 * n + 32];
        const Arrays v{memory + shift, memory + n * ld + 8 + shift * 3 % 8, memory + n * ld + n + 24 - shift};
        std::copy_n(values.data(), n * ld, v.a);
        std::copy_n(values.data() + n * ld, n, v.x);
        std::copy_n(values.data() + n * ld + n, n, v.y);
        routine.call(set, v);
        std::vector<double> result(v.a, v.a + n * ld);
        result.insert(result.end(), v.x, v.x + n);
        result.insert(result.end(), v.y, v.y + n);
        if (shift == 0) expected = result;
        else if (result != expected) {
          ADD_FAILURE() << name << " " << routine.name << " moved by " << shift;
          break;
        }
      }
    }
  }
}

}  // namespace
