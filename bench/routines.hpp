// The routines that can be measured: their operands, their work, and how they are called.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "limits.hpp"

struct Size {
  std::int32_t m, n, k;
};

// A matrix, or a vector of one column: a diagonal of 1 and little beside it, so that repeated solves and
// products stay in range.
struct Operand {
  Operand(std::int64_t rows = 0, std::int64_t columns = 1);
  std::int32_t ld;
  std::vector<double> values;
};

// One call, ready to be repeated.
struct Problem {
  Size size;
  std::string letters;
  Isa isa;
  double flops = 0;  // 0: the memory is the only limit
  Traffic traffic;
  Operand a, b, c;
  std::vector<std::int32_t> pivots;
};

struct Routine {
  std::vector<std::string> letters;  // for each option the letters that it may have
  void (*set_up)(Problem&);
  void (*call)(Problem&);
  void (*renew)(Problem&) = nullptr;  // what each call needs anew, off the clock
};

extern const std::map<std::string, Routine> routines;
