// Level 1 of one kernel set; built once for each set, with the set's folder on the include path.
#include <cmath>
#include <utility>
#include <vector>
#include "blas/kernel/kernels.hpp"
#include "set.hpp"
namespace {
#include "../../../../tests/support/plain.hpp"
}

namespace {
using namespace plain;
void drotg(double*, double*, double*, double*) {}
void drotmg(double*, double*, double*, double, double*) {}
void drotm(idx, DVec, DVec, const double*) {}
}  // namespace

constinit const blas::Level1 blas::SET::level1 {
#define ENTRY(name, ...) .name = ::name,
  LEVEL1_KERNELS(ENTRY)
};
