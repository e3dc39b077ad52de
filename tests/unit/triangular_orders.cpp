// Triangular solves and products round as their kernel set says, bit for bit.
#include "support/triangular_model.hpp"

namespace {

using namespace triangles;

class TriangularOrders : public testing::TestWithParam<KernelSet> {};
INSTANTIATE_TEST_SUITE_P(, TriangularOrders, testing::ValuesIn(kernel_sets()),
                         [](const auto& info) { return std::string(info.param.name); });

enum class Data {
  ordinary,
  subnormal,  // one element of the diagonal
  zeros,      // of both signs, all over A and B
  infinite,   // a few elements among zeros: they show which products are formed
};

// Odd gaps and shifts put the columns on both sides of the 16-byte boundaries.
void compare(const KernelSet& set, idx order, idx count, double alpha, Data data = Data::ordinary) {
  each_case([&](Letters l) {
    const auto element = [&](double size) {
      if (data == Data::infinite && draw(40) == 0) return HUGE_VAL;
      const bool zero = data == Data::zeros ? draw(10) != 0 : data == Data::infinite && draw(1) != 0;
      return size * inexact() * !zero;
    };
    Matrix a(order, order, 1 + draw(1), 1 + draw(1)),
        b = right_hand_sides(l, order, count, 1 + draw(1), 1 + draw(1));
    a.fill_triangle(l, [] { return 2 + inexact(); }, [&] { return element(2 / std::sqrt(order)); });
    b.fill([&](idx, idx) { return element(data == Data::subnormal ? 0x1p-60 : 1); });
    if (data == Data::subnormal && l.diag == NonUnit) a.mat()(order / 2 + 1, order / 2 + 1) = 0x1.3p-1030;
    for (const bool solving : {true, false}) {
      Matrix found = b, expected = b;
      Model model(set, l, b.m, b.n, a.mat(), expected.mat());
      solving ? model.solve(alpha) : model.multiply(alpha);
      (solving ? set.level3.xdtrsm : set.level3.xdtrmm)(l.side, l.uplo, l.op, l.diag, b.m, b.n, alpha,
                                                        a.mat(), found.mat());
      ASSERT_TRUE(same(found, expected)) << (solving ? "solve" : "product") << ", alpha " << alpha;
    }
  });
}

// Every small order, and every rest of a group in both directions.
TEST_P(TriangularOrders, Leaves) {
  for (idx order = 1; order <= 27; ++order)
    for (const idx count : {idx{1}, idx{2}, 8 + order % 8, 31 - order % 3})
      compare(GetParam(), order, count, count % 2 ? 1 : 0.3);
  for (idx order = 1; order <= 24; ++order)
    for (const double alpha : {1.0, -0.7}) compare(GetParam(), order, 67, alpha);
}

TEST_P(TriangularOrders, Cuts) {
  for (const auto& [order, count] : {std::pair{63, 13},
                                     {101, 11},
                                     {203, 10},
                                     {255, 3},
                                     {301, 9},
                                     {530, 2},
                                     {1030, 1},
                                     {70, 133},
                                     {35, 1027}})
    compare(GetParam(), order, count, 1.7);
}

TEST_P(TriangularOrders, SpecialValues) {
  for (const Data data : {Data::subnormal, Data::zeros, Data::infinite})
    for (const auto& [order, count] :
         {std::pair{2, 9}, {3, 12}, {7, 10}, {12, 9}, {15, 23}, {18, 6}, {45, 11}})
      for (const double alpha : {1.0, 0.3}) compare(GetParam(), order, count, alpha, data);
  compare(GetParam(), 270, 9, 0.3, Data::subnormal);
}

}  // namespace
