// A valid call of every public BLAS routine, as data.
#pragma once

#include <cstdint>
#include <sstream>
#include <string>
#include <vector>

#include "base/pointers.hpp"

namespace blas_call {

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
inline std::vector<Argument> parse(const std::string& text) {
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

// With level 1, which checks nothing.
inline std::vector<Call> all_calls() {
  std::vector<Call> all{{"daxpy", "4 . . i . i"}, {"dcopy", "4 . i . i"},    {"dswap", "4 . i . i"},
                        {"dscal", "4 . . i"},     {"drot", "4 . i . i . ."}, {"drotm", "4 . i . i ."},
                        {"drotg", ". . . ."},     {"drotmg", ". . . . ."},   {"ddot", "4 . i . i"},
                        {"dsdot", "4 . i . i"},   {"dnrm2", "4 . i"},        {"dasum", "4 . i"}};
  all.insert(all.end(), std::begin(calls), std::end(calls));
  return all;
}

// What two forms of a routine leave of the same data, at the same address: sums may follow it.
inline std::pair<std::vector<double>, std::vector<double>> results_of(const Call& call, void* one,
                                                                      void* other) {
  const std::string name = call.routine;
  const bool has_result = name.ends_with("dot") || name == "dnrm2" || name == "dasum";
  std::vector<Argument> arguments = parse(call.arguments);
  std::vector<double> data(64 * arguments.size() + 1);
  const auto after = [&](void* function) {
    for (std::size_t i = 0; i < data.size(); ++i) data[i] = 1 + double(i % 7);
    std::vector<void*> p;
    for (Argument& a : arguments) p.push_back(a.address(&data[64 * p.size()]));
    if (has_result) data.back() = invoke<double>(function, p);
    else invoke<void>(function, p);
    return data;
  };
  return {after(one), after(other)};
}

}  // namespace blas_call
