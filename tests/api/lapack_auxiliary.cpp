// Scaling, setting and copying of matrices.
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "support/fortran.hpp"

extern "C" void dlascl_();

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

}  // namespace
