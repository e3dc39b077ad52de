// An element that takes products from several columns takes them in an order that its kernel set promises.
#include <gtest/gtest.h>

#include "support/ordered.hpp"
#include "support/sets.hpp"

namespace {

// Runs the symmetric product and the rank-2 update of each kernel set and compares single result
// elements, without tolerance, with a value built up term by term. Element holds that running
// value and offers the ways of adding that differ in rounding: one chain, a sum formed apart, or
// two chains. The tests pick among them by the row's place in its group of columns, the stride and
// the set's name, so an expectation holds only if grouping and order both match the kernel.
class Level2Elements : public testing::TestWithParam<KernelSet> {};
INSTANTIATE_TEST_SUITE_P(, Level2Elements, testing::ValuesIn(kernel_sets()),
                         [](const auto& info) { return std::string(info.param.name); });

// What one element of y or A takes from several columns.
class Element {
 public:
  Element(bool fuses, double start) : fuses_(fuses), value(start) {}
  // Fused, each step rounds once; otherwise the product is rounded before the addition, so the two
  // settings can differ in the last bit.
  Element& chain(const Terms& terms) {
    for (const Term& t : terms) value = fuses_ ? std::fma(t.a, t.x, value) : value + t.a * t.x;
    return *this;
  }
  Element& sum_first(const Terms& terms) {
    // The terms are added up from 0 and reach the old value in one addition: v + (p + q), not (v +
    // p) + q.
    value += Element(fuses_, 0).chain(terms).value;
    return *this;
  }
  // Two chains of fused products.
  Element& paired(const Terms& t) {
    // Product 2 and then 0 are fused onto the old value, product 1 onto the rounded product 3, and
    // the two sums meet last. The caller must pass four terms.
    value =
        std::fma(t[0].a, t[0].x, std::fma(t[2].a, t[2].x, value)) + std::fma(t[1].a, t[1].x, t[3].a * t[3].x);
    return *this;
  }

 private:
  bool fuses_;

 public:
  double value;
};

// y(i) of a symmetric product when only row i of the upper triangle or of the lower one holds anything.
double symmetric_row(bool trees, bool upper, bool contiguous, idx n, idx i, const std::vector<double>& row,
                     const std::vector<double>& x) {
  Element y(trees, 0);
  const auto term = [&](idx j) { return Term{row[j - 1], x[j - 1]}; };
  for (idx g = 1; g <= n; g += g + 3 <= n ? 4 : 1) {
    const bool four = g + 3 <= n, own = i >= g && i < g + (four ? 4 : 1);
    // Row i of the upper triangle starts at column i and that of the lower ends there, so groups
    // wholly outside hold nothing.
    if (upper ? g + 3 * four < i : g > i) continue;
    if (!four) {
      y.chain({term(g)});
    } else if (own) {
      for (const idx c : upper&& contiguous ? std::vector<idx>{2, 3, 1, 0} : std::vector<idx>{0, 1, 2, 3})
        if (upper ? g + c >= i : g + c <= i) y.chain({term(g + c)});
    } else {
      const Terms products = !contiguous ? Terms{term(g + 3), term(g + 2), term(g + 1), term(g)}
                             : upper     ? Terms{term(g + 2), term(g + 3), term(g), term(g + 1)}
                                         : Terms{term(g), term(g + 1), term(g + 2), term(g + 3)};
      // The rows below a lower group go by fours, and the remainder adds differently. With n = 30
      // and g = 1 there are 26 such rows: 5 to 28 fill six vectors, 29 and 30 are left over. Above
      // an upper group lie g - 1 rows, a multiple of four, so no remainder arises.
      const bool in_vector = contiguous && (upper || (i - g - 4) / 4 < (n - g - 3) / 4);
      if (trees && !in_vector) y.paired(products);
      else y.chain(products);
    }
  }
  return y.value;
}

TEST_P(Level2Elements, RowsTakeTheirColumnsInOrder) {
  const std::string name = GetParam().name;
  if (name == "brak3" || name == "avx512_orq") GTEST_SKIP() << "leaves its orders open";
  // Seven groups of four and two single columns, so both paths are met.
  const idx n = 30;
  for (const Uplo uplo : {Upper, Lower})
    for (const idx inc : {1, 2})
      for (idx i = 1; i <= n; ++i) {
        std::vector<double> a(n * n), x(n), row(n), strided(inc * n), y(inc * n);
        for (idx j = uplo == Upper ? i : 1; j <= (uplo == Upper ? n : i); ++j)
          a[i - 1 + (j - 1) * n] = row[j - 1] = fraction();
        for (idx j = 0; j < n; ++j) strided[j * inc] = x[j] = fraction();
        x[i - 1] = strided[(i - 1) * inc] = 0;  // only the columns count
        // With alpha 1 and beta 0 no scaling adds a rounding of its own.
        GetParam().level2.xdsymv(uplo, n, 1, {a.data(), n}, {strided.data(), inc}, 0, {y.data(), inc});
        ASSERT_EQ(y[(i - 1) * inc],
                  symmetric_row(styles.at(name).trees, uplo == Upper, inc == 1, n, i, row, x))
            << char(uplo) << " row " << i << " inc " << inc;
      }
}

// A rank-2 update adds its two products to an element in an order that depends on the columns at work.
TEST_P(Level2Elements, Rank2UpdatesKnowTheirNeighbours) {
  const std::string name = GetParam().name;
  const bool trees = name == "avx2", fuses = trees || name == "avx512_orq";
  if (name == "avx512_orq") GTEST_SKIP() << "leaves its orders open";
  // Odd, so that the last column has no partner.
  const idx n = 13;
  const double alpha = 0.7;
  for (const Uplo uplo : {Upper, Lower})
    for (const idx inc : {1, 2}) {
      std::vector<double> a(n * n), x(inc * n), y(inc * n);
      for (double& v : a) v = fraction();
      for (idx i = 0; i < n; ++i) x[i * inc] = fraction(), y[i * inc] = fraction();
      x[3 * inc] = y[3 * inc] = 0;  // column 4 rests, and leaves column 3 alone
      std::vector<double> updated = a;
      GetParam().level2.xdsyr2(uplo, n, alpha, {x.data(), inc}, {y.data(), inc}, {updated.data(), n});
      for (idx j = 1; j <= n; ++j)
        for (idx i = uplo == Upper ? 1 : j; i <= (uplo == Upper ? j : n); ++i) {
          const auto at = [&](const std::vector<double>& v, idx i) { return v[(i - 1) * inc]; };
          // Columns go in pairs from 1: j = 6 gives pair 5, and so does j = 5.
          const idx pair = j - (j - 1) % 2, element = i - 1 + (j - 1) * n;
          const Term by_x{at(x, i), alpha * at(y, j)}, by_y{at(y, i), alpha * at(x, j)};
          // Rows shared by both columns exclude the corner at the diagonal: for pair 5 they are 1
          // to 5 above, 6 to 13 below.
          const bool both = pair < n && pair != 3, shared = uplo == Upper ? i <= pair : i > pair;
          Element expected(fuses, a[element]);
          if (j == 4) {
          } else if (inc == 1 && j == n && uplo == Lower) {
            // Doubling is exact, so the two forms differ only in when alpha is rounded in.
            const double twice = name == "brak3" || name == "avx" ? 2 * alpha * at(x, n) * at(y, n)
                                                                  : 2 * at(x, n) * at(y, n) * alpha;
            expected.value =
                trees ? std::fma(2 * alpha, at(x, n) * at(y, n), a[element]) : a[element] + twice;
          } else if (inc == 1 && !(both && shared)) {
            expected.chain({by_x, by_y});
          } else if (trees) {
            const idx first = uplo == Upper ? 1 : pair + 1, rows = uplo == Upper ? pair : n - pair;
            // Full vectors of shared rows take y's product first. For the upper pair 5 these are
            // rows 1 to 4, while row 5 takes x's first.
            if (inc == 1 && i - first < rows / 4 * 4) expected.chain({by_y, by_x});
            else expected.chain({by_x, by_y});
          } else {
            expected.sum_first({by_x, by_y});
          }
          ASSERT_EQ(updated[element], expected.value)
              << char(uplo) << " (" << i << ", " << j << ") inc " << inc;
        }
    }
}

}  // namespace
