// The border of the public BLAS. For wrong arguments: the name and position that a host's handler receives,
// and outputs that stay as they were.
#include <gtest/gtest.h>

#include "support/blas_calls.hpp"
#include "support/system.hpp"

namespace {
std::vector<std::pair<std::string, int>> reports;
}
extern "C" void xerbla_(const char* name, const int* position, int length) {
  reports.emplace_back(std::string(name, length), *position);
  EXPECT_EQ(name[length], '\0');  // for handlers that print it with %s
}

namespace {

using namespace blas_call;

TEST(Arguments, TheFirstWrongOneIsReportedAndNothingIsWritten) {
  for (const Call& call : calls) {
    std::string name = call.routine;
    void* const function = symbol(name + "_");
    void* const checker = symbol("jorv_blas_errchk_" + name);
    ASSERT_TRUE(function && checker) << name;
    for (char& c : name) c = char(std::toupper(c));
    name.resize(6, ' ');
    std::vector<Argument> arguments = parse(call.arguments);
    const std::size_t count = arguments.size();
    // Spoiled from `first` to the end: the first must win. At `count` the call is valid.
    for (std::size_t first = 0; first <= count; ++first) {
      if (first < count && !arguments[first].checked) continue;
      std::vector<double> data(64, 0.5);
      const std::vector<double> before = data;
      std::vector<Argument> given = arguments;
      std::vector<void*> p;
      for (std::size_t i = 0; i < count; ++i) {
        Argument& a = given[i];
        if (i >= first) a.letter = 'X', a.number = a.bad_number;
        p.push_back(a.address(data.data()));
      }
      reports.clear();
      invoke<void>(function, p);
      EXPECT_EQ(invoke<std::ptrdiff_t>(checker, p), first < count) << name;
      if (first == count) {
        EXPECT_TRUE(reports.empty()) << name << call.arguments;
      } else {
        EXPECT_EQ(reports, std::vector(2, std::pair(name, int(first + 1)))) << call.arguments;
        EXPECT_EQ(data, before) << name;
      }
    }
  }
}

// A table line that names the wrong routine would still compile.
TEST(Names, PublicRoutinesAreTheInnerOnes) {
  for (const Call& call : all_calls()) {
    const std::string name = call.routine;
    const auto [outer, inner] = results_of(call, symbol(name + "_"), symbol("jorv_blas_" + name));
    EXPECT_EQ(outer, inner) << name << " " << call.arguments;
  }
}

TEST(Names, ThreeSpellingsAreOneRoutine) {
  if (platform::windows) GTEST_SKIP() << "there a routine has one name";
  for (std::string name : {"dasum", "daxpy", "dcopy", "ddot",  "dnrm2",  "drot",  "drotg", "drotm", "drotmg",
                           "dscal", "dsdot", "dswap", "dgbmv", "dgemv",  "dger",  "dsbmv", "dspmv", "dspr",
                           "dspr2", "dsymv", "dsyr",  "dsyr2", "dtbmv",  "dtbsv", "dtpmv", "dtpsv", "dtrmv",
                           "dtrsv", "dgemm", "dsymm", "dsyrk", "dsyr2k", "dtrmm", "dtrsm"}) {
    void* const address = symbol(name + "_");
    EXPECT_NE(address, nullptr) << name;
    EXPECT_EQ(address, symbol(name)) << name;
    for (char& c : name) c = char(std::toupper(c));
    EXPECT_EQ(address, symbol(name)) << name;
  }
}

}  // namespace
