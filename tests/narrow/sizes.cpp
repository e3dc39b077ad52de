// The 32-bit DLL differs from the others in its idx, which has 32 bits. This program holds a library with
// such an idx, and a sanitizer ends it at the first overflow. The orders are those at which products of sizes
// need more bits.
#include <gtest/gtest.h>

#include "support/fortran.hpp"
#include "support/lapack_routines.hpp"

// Kernels that the set knows of, for a few processors of other makers. They are not in this program.
namespace blas::fma3 {
char gemm;
}
namespace blas::fma4 {
char gemm;
}

namespace {

int info_of(const std::string& name, int order) {
  for (const lapack_call::Routine& routine : lapack_call::routines())
    if (routine.name == name) return lapack_call::Call<int>(symbol(name + "_"), routine.of_order(order))();
  return -99;
}

template <class... A>
void call(const char* name, const A&... arguments) {
  fortran::call(reinterpret_cast<void (*)()>(symbol(name)), arguments...);
}

TEST(Narrow, WorkThatGrowsWithTheCube) {
  const int n = 1300;
  const std::vector<double> a(n * n, 0.5);
  std::vector<double> c(n * n);
  call("dgemm_", 'N', 'T', n, n, n, 1.0, a, n, a, n, 0.0, c, n);
  EXPECT_EQ(c.back(), n / 4.0);
  for (const char* name : {"dgetrf", "dpotrf", "dsytrf", "dgeqrf", "dormqr", "dsytrd", "dgebrd", "dgehrd"})
    EXPECT_EQ(info_of(name, n), 0) << name;
}

TEST(Narrow, WorkThatGrowsWithTheSquare) {
  const int n = 70000;
  const std::vector<double> a(2 * n, 0.5), x(n, 1);
  std::vector<double> y(n);
  call("dgemv_", 'N', n, 2, 1.0, a, n, x, 1, 0.0, y, 1);
  EXPECT_EQ(y.back(), 1);
  call("dgemv_", 'T', n, 2, 1.0, a, n, x, 1, 0.0, y, 1);
  EXPECT_EQ(y[1], n / 2);
  for (const char* name :
       {"dgttrf", "dgtsv", "dpttrf", "dptsv", "dgbtrf", "dgbsv", "dpbtrf", "dpbsv", "dlasrt"})
    EXPECT_EQ(info_of(name, n), 0) << name;
}

// 2 KL + KU + 1 rows are more than an idx can tell.
TEST(Narrow, ABandThatNoArrayCanHold) {
  double a = 1;
  int info = 99;
  call("dlascl_", 'Z', 1100000000, 0, 1.0, 2.0, 1200000000, 1, &a, 1, &info);
  EXPECT_EQ(info, -9);
}

}  // namespace
