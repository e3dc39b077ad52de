// Triangular solves and products with many right-hand sides, in every kernel set.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>

#include "serv/services.hpp"
#include "support/guarded.hpp"
#include "support/plain.hpp"
#include "support/processors.hpp"
#include "support/sets.hpp"
#include "support/system.hpp"
#include "support/triangles.hpp"

// without_memory() puts a function that returns null here, and so makes requests for memory fail.
extern "C" void* (*tervam_malloc)(std::size_t);

namespace {

using namespace triangles;
using triangles::nan;

// Read once, at the first question for the mode.
const bool mode = set_variable("JORV_CBWR=AUTO");

class Triangular : public testing::TestWithParam<KernelSet> {};
INSTANTIATE_TEST_SUITE_P(, Triangular, testing::ValuesIn(kernel_sets()),
                         [](const auto& info) { return std::string(info.param.name); });

// Small integers beside powers of two: every order of summation is exact.
struct Integers {
  // product is 2 * op(A) * x. It is copied from x, so it has to be declared after it.
  Matrix a, x, product;

  Integers(Letters l, idx order, idx count)
      : a(order, order), x(right_hand_sides(l, order, count)), product(x) {
    // Division by a power of two is exact, and so is the product with its reciprocal, so the solve
    // gives back the integers whichever way it goes.
    a.fill_triangle(l, [] { return std::ldexp(draw(1) < 0 ? -1 : 1, draw(1)); }, [] { return draw(2); });
    product = x.fill([](idx, idx) { return draw(4); });
    plain::xdtrmm(l.side, l.uplo, l.op, l.diag, x.m, x.n, 2, a.mat(), product.mat());
  }
};

// Sizes on both sides of the cuts of every set. Both matrices begin or end at a page that nobody may touch.
TEST_P(Triangular, ProductAndSolveAreExactOnIntegers) {
  const blas::Level3& kernels = GetParam().level3;
  for (const auto& [order, count] : {std::pair{1, 1},
                                     {2, 17},
                                     {3, 30},
                                     {8, 24},
                                     {10, 7},
                                     {12, 12},
                                     {23, 69},
                                     {33, 50},
                                     {65, 13},
                                     {131, 9},
                                     {300, 5},
                                     {515, 2},
                                     {5, 1030},
                                     {17, 2051}}) {
    // Room for B in both shapes, order x count from the left and count x order from the right,
    // with a leading dimension up to 3 larger.
    Guarded a_pages((order + 3) * order), b_pages((order + 3) * (count + 3));
    each_case([&](Letters l) {
      Integers p(l, order, count);
      // NonUnit puts both matrices against the page behind them, Unit against the page before
      // them.
      const bool at_end = l.diag == NonUnit;
      const CMat a{a_pages.hold(p.a.v, at_end), p.a.ld};
      const DMat b{b_pages.hold(p.x.v, at_end), p.x.ld};
      Matrix found = p.x;
      kernels.xdtrmm(l.side, l.uplo, l.op, l.diag, found.m, found.n, 2, a, b);
      found.v.assign(b.p, b.p + found.v.size());
      ASSERT_TRUE(same(found, p.product, false)) << "product";
      // b still holds the product, and 0.5 takes back the factor 2, so the solution must be the x
      // of the beginning.
      kernels.xdtrsm(l.side, l.uplo, l.op, l.diag, found.m, found.n, 0.5, a, b);
      found.v.assign(b.p, b.p + found.v.size());
      ASSERT_TRUE(same(found, p.x, false)) << "solve";
    });
  }
}

// The reciprocal of a subnormal number overflows where the quotient does not. Zero divides as it does.
TEST_P(Triangular, DiagonalsBesideTheOrdinary) {
  // 2^-1000 / 2^-1060 is 2^60, while the reciprocal 2^1060 is beyond the range of a double.
  for (const auto& [own, b, x] : {std::tuple{0x1p-1060, 0x1p-1000, 0x1p60},
                                  {-0x1p-1074, 0x1p-1074, -1.0},
                                  {0.0, 1.0, HUGE_VAL},
                                  {nan, 1.0, nan}})
    for (const idx order : {1, 16, 19})
      each_case([&](Letters l) {
        if (l.diag == Unit) return;
        // At the index that is solved last, so that it spoils no other.
        const idx last = (l.side == Left) == ((l.uplo == Upper) == (l.op == Trans)) ? order : 1;
        Matrix a(order, order), found = right_hand_sides(l, order, 19), expected = found;
        a.fill_triangle(l, [] { return 1; }, [] { return 0; }).mat()(last, last) = own;
        found.fill([&](idx, idx) { return b; });
        // All other diagonal elements are 1 and the rest of the triangle is 0, so b stays b
        // outside the row or column of last. Solved earlier, an infinite x would turn others into
        // NaN, as 0 times infinity.
        expected.fill([&](idx i, idx j) { return (l.side == Left ? i : j) == last ? x : b; });
        GetParam().level3.xdtrsm(l.side, l.uplo, l.op, l.diag, found.m, found.n, 1, a.mat(), found.mat());
        ASSERT_TRUE(same(found, expected)) << own;
      });
}

TEST_P(Triangular, AlphaZeroClearsAndReadsNothing) {
  Matrix zero(3, 2);
  zero.fill([](idx, idx) { return 0; });
  for (const auto kernel : {GetParam().level3.xdtrsm, GetParam().level3.xdtrmm}) {
    Matrix b(3, 2);
    // -0.0 compares equal to 0 and must count as such. A is a null pointer, so reading it would
    // crash.
    kernel(Left, Upper, NoTrans, NonUnit, 3, 2, -0.0, {nullptr, 3}, b.mat());
    EXPECT_TRUE(same(b, zero));
  }
}

// A signalling NaN turns quiet in any arithmetic, even times 1.
TEST_P(Triangular, SmallProductLeavesAloneWhatKeepsItsValue) {
  if (std::string name = GetParam().name; name.ends_with("def") || name == "tolv")
    GTEST_SKIP() << "no small product";
  const double signalling = std::numeric_limits<double>::signaling_NaN();
  each_case([&](Letters l) {
    Integers p(l, 5, 5);
    const idx first = (l.side == Left) == ((l.uplo == Upper) == (l.op == Trans)) ? 1 : 5;
    // Result (first, first) takes its own diagonal element alone: for a lower op(A) from the left
    // that is row 1. With a unit diagonal there is then nothing to compute, and its bits must
    // stay.
    double& kept = p.x.mat()(first, first) = signalling;
    GetParam().level3.xdtrmm(l.side, l.uplo, l.op, l.diag, 5, 5, 1, p.a.mat(), p.x.mat());
    // NaN is unequal to itself, so the bytes are compared.
    EXPECT_EQ(std::memcmp(&kept, &signalling, 8) == 0, l.diag == Unit);
  });
}

TEST_P(Triangular, SameBitsAtAnyAddressInAReproducibilityMode) {
  ASSERT_TRUE(mode);
  for (const std::string replaced : {"def", "tolv", "brak"})
    if (replaced == GetParam().name) GTEST_SKIP() << "cnr_def takes its place where bits count";
  for (const auto kernel : {GetParam().level3.xdtrsm, GetParam().level3.xdtrmm})
    for (const auto& [order, count] : {std::pair{151, 31}, {18, 150}, {275, 5}})
      for (const double alpha : {1.0, 3.0})
        each_case([&](Letters l) {
          Matrix a(order, order), b = right_hand_sides(l, order, count);
          // Tenths and sevenths are not exact in binary, so another order of summation can show in
          // the last bits.
          a.fill_triangle(l, [] { return 1.1; }, [] { return draw(1000) / 7e3; });
          b.fill([](idx, idx) { return draw(1000) / 7.0; });
          Matrix moved_a(order, order, 0, 1), moved = right_hand_sides(l, order, count, 2, 3);
          moved_a.fill(a.mat()), moved.fill(b.mat());
          kernel(l.side, l.uplo, l.op, l.diag, b.m, b.n, alpha, a.mat(), b.mat());
          kernel(l.side, l.uplo, l.op, l.diag, b.m, b.n, alpha, moved_a.mat(), moved.mat());
          // The moved result goes back into the layout of b, which leaves the values alone to
          // compare.
          ASSERT_TRUE(same(Matrix(b).fill(moved.mat()), b));
        });
}

// The handler is a plain function pointer and can capture nothing, so it collects here.
std::string reports;

// What `call` reports when all memory is refused. Matrix products report for themselves.
template <class Call>
std::string without_memory(Call call) {
  // Buffers kept from earlier calls would meet a request without tervam_malloc, and nothing would
  // be refused.
  serv::free_buffers();
  const auto malloc = std::exchange(tervam_malloc, [](std::size_t) -> void* { return nullptr; });
  const auto handler = serv::set_xerbla([](const char* name, const int* code, int length) {
    // The name comes with its length; the code is put behind it, as in xtrmm1089.
    const std::string report = std::string(name, length) + std::to_string(*code);
    if (report.starts_with("xtr")) reports += report;
  });
  call();
  tervam_malloc = malloc;
  serv::set_xerbla(handler);
  // The text is emptied for the next call. Two reports in one call would stand here joined,
  // xtrmm1089xtrmm1089, and fail the comparison.
  return std::exchange(reports, "");
}

// Only leaves that do not fit the stack ask for memory.
TEST_P(Triangular, RefusedMemoryIsReportedOnceAndTheResultComplete) {
  const std::string name = GetParam().name;
  const blas::Level3& kernels = GetParam().level3;
  each_case([&](Letters l) {
    // The sets whose names begin with avx ask in both routines, but in products just from the
    // left; brak3 asks in those alone.
    const bool solve_asks = name.starts_with("avx"),
               product_asks = l.side == Left && (solve_asks || name == "brak3");
    Integers p(l, 270, 13);
    Matrix b = p.x;
    EXPECT_EQ(without_memory(
                  [&] { kernels.xdtrmm(l.side, l.uplo, l.op, l.diag, b.m, b.n, 2, p.a.mat(), b.mat()); }),
              product_asks ? "xtrmm1089" : "");
    ASSERT_TRUE(same(b, p.product, false));
    EXPECT_EQ(without_memory(
                  [&] { kernels.xdtrsm(l.side, l.uplo, l.op, l.diag, b.m, b.n, 0.5, p.a.mat(), b.mat()); }),
              solve_asks ? "xtrsm1089" : "");
    ASSERT_TRUE(same(b, p.x, false));
  });
}

}  // namespace
