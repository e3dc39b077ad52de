// Scaling, setting and copying of matrices.
#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

#include "support/fortran.hpp"
#include "support/threads.hpp"

extern "C" {
void dlascl_(), dlaset_(), dlacpy_(), dlag2s_(), dlat2s_(), dlabad_(), dladiv_();
int disnan_(), dlaisnan_();
double dlapy2_(), dlapy3_(), jorv_lapack_dlamch();
}

namespace {

using fortran::call;

TEST(Dlascl, TakesAsManyStepsAsTheRatioNeeds) {
  struct Case {
    double from, to, entry, scaled;
  };
  const Case cases[]{{1, 1, 3, 3},
                     {0x1p-1000, 0x1p1000, 0x1p-1010, 0x1p990},
                     {0x1p1000, 0x1p-1000, 0x1p1010, 0x1p-990},
                     {7, 0, 3, 0},
                     {INFINITY, 2, 3, 0},
                     {2, INFINITY, 3, INFINITY}};
  for (const Case& c : cases) {
    double a = c.entry;
    int info = 9;
    call(dlascl_, 'g', 0, 0, c.from, c.to, 1, 1, &a, 1, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(a, c.scaled) << c.from << " to " << c.to;
  }
}

// What each storage type holds of a 4 x 4 matrix with one sub- and one superdiagonal.
TEST(Dlascl, ScalesTheStoredEntriesOnly) {
  struct Case {
    char type;
    const char* rows;  // by columns of the array: x is scaled
  };
  const Case cases[]{
      {'G', "xxxx xxxx xxxx xxxx"}, {'L', "xxxx .xxx ..xx ...x"}, {'U', "x... xx.. xxx. xxxx"},
      {'H', "xx.. xxx. xxxx xxxx"}, {'B', "xx.. xx.. xx.. x..."}, {'Q', ".x.. xx.. xx.. xx.."},
      {'Z', "..xx .xxx .xxx .xx."},
  };
  for (const Case& c : cases) {
    std::vector<double> a(16, 1), wanted;
    for (const char* p = c.rows; *p; ++p)
      if (*p != ' ') wanted.push_back(*p == 'x' ? 2 : 1);
    int info = 9;
    call(dlascl_, c.type, 1, 1, 1.0, 2.0, 4, 4, a, 4, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(a, wanted) << c.type;
  }
}

bool is_part(char uplo, int i, int j) { return uplo == 'u' ? i <= j : uplo == 'L' ? i >= j : true; }

TEST(SetAndCopy, TouchThePartThatUploNames) {
  for (const auto [m, n] : {std::pair(3, 5), {5, 3}, {120, 130}, {130, 101}})
    for (const char uplo : {'u', 'L', 'A'})
      for (const int threads : {1, 3}) {
        SCOPED_TRACE(std::string(1, uplo) + ' ' + std::to_string(m) + " x " + std::to_string(n));
        use_threads(threads);
        const int ld = m + 1;
        std::vector<double> a(ld * n), b(ld * n, -1), set(ld * n, -1);
        for (std::size_t i = 0; i < a.size(); ++i) a[i] = double(i);
        call(dlacpy_, uplo, m, n, a, ld, b, ld);
        call(dlaset_, uplo, m, n, 2.0, 3.0, set, ld);
        int wrong = 0;
        for (int j = 0; j < n; ++j)
          for (int i = 0; i < ld; ++i) {
            const int at = i + j * ld;
            const bool part = i < m && is_part(uplo, i, j);
            wrong += b[at] != (part ? a[at] : -1) || set[at] != (!part ? -1 : i == j ? 3 : 2);
          }
        EXPECT_EQ(wrong, 0);
      }
}

TEST(SetAndCopy, ConvertUpToTheFirstEntryThatDoesNotFit) {
  std::vector<double> a{1.1, 2, 3e38, 4, 1e39, 6, 7, 1e-50, 9};
  std::vector<float> s(9, -1);
  int info = 9;
  call(dlag2s_, 3, 3, a, 3, s, 3, &info);
  EXPECT_EQ(info, 1);
  EXPECT_EQ(s, (std::vector<float>{1.1f, 2, 3e38f, 4, -1, -1, -1, -1, -1}));
  a[4] = NAN;
  call(dlat2s_, 'l', 3, a, 3, s, 3, &info);
  EXPECT_EQ(info, 0);
  EXPECT_TRUE(std::isnan(s[4]));
  EXPECT_EQ(s[6], -1);
}

TEST(Arithmetic, KnowsItsSpecialCases) {
  const double inf = INFINITY, nan = NAN;
  EXPECT_EQ(call(dlapy2_, 3.0, -4.0), 5);
  EXPECT_EQ(call(dlapy2_, 1e300, 1e300), 1.4142135623730952e+300);
  EXPECT_EQ(call(dlapy2_, inf, -inf), inf);
  EXPECT_TRUE(std::isnan(call(dlapy2_, nan, 0.0)));
  EXPECT_EQ(call(dlapy3_, 1.0, 2.0, 2.0), 3);
  EXPECT_EQ(call(dlapy3_, 0.0, inf, 2.0), inf);
  EXPECT_TRUE(std::isnan(call(dlapy3_, nan, 0.0, 0.0)));
  EXPECT_EQ(call(disnan_, nan), 1);
  EXPECT_EQ(call(disnan_, inf), 0);
  EXPECT_EQ(call(dlaisnan_, 0.0, -0.0), 0);
  double p, q;
  call(dladiv_, 1.0, 0.0, 0.0, 1.0, &p, &q);
  EXPECT_EQ(p, 0);
  EXPECT_EQ(q, -1);
  call(dladiv_, 1.0, 1.0, 2.0, 0.0, &p, &q);
  EXPECT_EQ(p, 0.5);
  EXPECT_EQ(q, 0.5);
  double small = 4, large = 1e308;
  call(dlabad_, &small, &large);
  EXPECT_EQ(small, 4);
  EXPECT_EQ(call(jorv_lapack_dlamch, "epsilon"), 0x1p-53);
  EXPECT_EQ(call(jorv_lapack_dlamch, 'Z'), 0);
}

}  // namespace
