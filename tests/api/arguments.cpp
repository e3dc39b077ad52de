// The border of the public BLAS. For wrong arguments: the name and position that a host's handler receives,
// and outputs that stay as they were.
#include <gtest/gtest.h>

#include <sstream>

#include "base/pointers.hpp"
#include "support/system.hpp"

namespace {
std::vector<std::pair<std::string, int>> reports;
}
extern "C" void xerbla_(const char* name, const int* position, int length) {
  reports.emplace_back(std::string(name, length), *position);
  EXPECT_EQ(name[length], '\0');  // for handlers that print it with %s
}

namespace {

// A valid call, one word an argument: a letter, a size, i an increment, l and the smallest leading dimension
// allowed, . anything else. Calls with a letter that changes a rule have a row of their own.
struct Call {
  const char *routine, *arguments;
} const calls[]{
    {"dgemv", "N 5 4 . . l5 . i . . i"},
    {"dgemv", "T 5 4 . . l5 . i . . i"},
    {"dgbmv", "C 5 4 2 1 . . l4 . i . . i"},
    {"dsymv", "U 4 . . l4 . i . . i"},
    {"dsbmv", "L 4 2 . . l3 . i . . i"},
    {"dspmv", "u 4 . . . i . . i"},
    {"dtrmv", "U N N 4 . l4 . i"},
    {"dtbmv", "l t u 4 2 . l3 . i"},
    {"dtpmv", "U C N 4 . . i"},
    {"dtrsv", "L T U 4 . l4 . i"},
    {"dtbsv", "U N N 4 2 . l3 . i"},
    {"dtpsv", "L N U 4 . . i"},
    {"dger", "5 4 . . i . i . l5"},
    {"dsyr", "U 4 . . i . l4"},
    {"dspr", "L 4 . . i ."},
    {"dsyr2", "U 4 . . i . i . l4"},
    {"dspr2", "L 4 . . i . i ."},
    {"dgemm", "N N 3 4 5 . . l3 . l5 . . l3"},
    {"dgemm", "T c 3 4 5 . . l5 . l4 . . l3"},
    {"dgemm", "N N 0 0 0 . . l1 . l1 . . l1"},
    {"dsymm", "L U 3 4 . . l3 . l3 . . l3"},
    {"dsymm", "R L 3 4 . . l4 . l3 . . l3"},
    {"dsyrk", "U N 4 5 . . l4 . . l4"},
    {"dsyrk", "L C 4 5 . . l5 . . l4"},
    {"dsyr2k", "L N 4 5 . . l4 . l4 . . l4"},
    {"dsyr2k", "U T 4 5 . . l5 . l5 . . l4"},
    {"dtrmm", "L U N N 3 4 . . l3 . l3"},
    {"dtrmm", "R U N N 3 4 . . l4 . l3"},
    {"dtrsm", "L L T U 3 4 . . l3 . l3"},
    {"dtrsm", "R L C N 3 4 . . l4 . l3"},
};

// As many pointers as the longest routine has: the others do not look at the rest.
template <class Result>
Result invoke(void* function, std::vector<void*> p) {
  p.resize(13);
  return reinterpret_cast<Result (*)(PARAMETERS_13)>(function)(p[0], p[1], p[2], p[3], p[4], p[5], p[6], p[7],
                                                               p[8], p[9], p[10], p[11], p[12]);
}

struct Argument {
  bool checked, is_letter;
  char letter;
  std::int64_t number, bad_number;  // the public routines read the lower half

  void* address(double* data) { return !checked ? data : is_letter ? static_cast<void*>(&letter) : &number; }
};
std::vector<Argument> parse(const std::string& text) {
  std::vector<Argument> arguments;
  std::istringstream words(text);
  for (std::string word; words >> word;) {
    const char kind = word[0];
    if (kind == '.') arguments.push_back({});
    else if (kind == 'i') arguments.push_back({true, false, 0, 1, 0});
    else if (std::isalpha(kind) && word.size() == 1) arguments.push_back({true, true, kind, 0, 0});
    else if (kind == 'l')
      arguments.push_back({true, false, 0, std::stoi(word.substr(1)), std::stoi(word.substr(1)) - 1});
    else arguments.push_back({true, false, 0, std::stoi(word), -1});
  }
  return arguments;
}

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
  std::vector<Call> all{{"daxpy", "4 . . i . i"}, {"dcopy", "4 . i . i"},    {"dswap", "4 . i . i"},
                        {"dscal", "4 . . i"},     {"drot", "4 . i . i . ."}, {"drotm", "4 . i . i ."},
                        {"drotg", ". . . ."},     {"drotmg", ". . . . ."},   {"ddot", "4 . i . i"},
                        {"dsdot", "4 . i . i"},   {"dnrm2", "4 . i"},        {"dasum", "4 . i"}};
  all.insert(all.end(), std::begin(calls), std::end(calls));
  for (const Call& call : all) {
    const std::string name = call.routine;
    const bool has_result = name.ends_with("dot") || name == "dnrm2" || name == "dasum";
    std::vector<Argument> arguments = parse(call.arguments);
    std::vector<double> data(64 * arguments.size() + 1);  // at the same address for both: sums may follow it
    const auto after = [&](const std::string& symbol) {
      for (std::size_t i = 0; i < data.size(); ++i) data[i] = 1 + double(i % 7);
      std::vector<void*> p;
      for (Argument& a : arguments) p.push_back(a.address(&data[64 * p.size()]));
      void* const function = ::symbol(symbol);
      if (has_result) data.back() = invoke<double>(function, p);
      else invoke<void>(function, p);
      return data;
    };
    EXPECT_EQ(after(name + "_"), after("jorv_blas_" + name)) << name << " " << call.arguments;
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
