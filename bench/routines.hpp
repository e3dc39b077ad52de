// The routines that can be measured: their operands, their work, and how they are called. Each file of
// families/ adds some.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "limits.hpp"

struct Size {
  std::int32_t m, n, k;
};

// How far apart the columns of a matrix lie at least.
inline std::int64_t columns_apart = 1;

// A matrix, or a vector of one column: a diagonal of 1 and little beside it, so that repeated solves and
// products stay in range.
struct Operand {
  Operand(std::int64_t rows = 0, std::int64_t columns = 1);
  std::int32_t ld;
  std::vector<double> values;
};
Operand random_matrix(std::int64_t rows, std::int64_t columns);  // of normally distributed entries
void fill_at_random(std::vector<double>& values, double scale);

// One call, ready to be repeated.
struct Problem {
  Size size;
  std::string letters;
  Isa isa;
  double flops = 0;  // 0: the memory is the only limit, or without traffic too, only the time counts
  Traffic traffic{};
  Operand a, b, c, d, e, u, v, tau;
  std::vector<std::int32_t> pivots;
  std::vector<double> work{0};
  std::vector<std::int32_t> iwork{0};
  std::int32_t lwork = -1, liwork = -1;

  // Operands that a call overwrites: each call finds them as they are now. Renewing them is off the clock.
  void renewed(std::initializer_list<Operand*> operands);
  void renew();
  std::vector<std::pair<Operand*, std::vector<double>>> originals;

  void take_best_work();  // after a query
};

struct Routine {
  std::vector<std::string> letters;  // for each option the letters that it may have
  void (*set_up)(Problem&);
  void (*call)(Problem&);
};

std::map<std::string, Routine>& routines();

struct Family {
  Family(std::initializer_list<std::pair<const std::string, Routine>> members) { routines().insert(members); }
};

// --- words for the calls ---

template <class... P>
void by_address(void (*routine)(), P... arguments) {
  reinterpret_cast<void (*)(P...)>(routine)(arguments...);
}

inline const std::int32_t one = 1;
inline std::int32_t info;  // no time is given for a call that leaves anything but 0 here

#define CALL(name, ...) [](Problem& p) { by_address(name##_, __VA_ARGS__); }
// A routine whose WORK, and IWORK if it has one with a length, are as long as its query asks.
#define QUERIED(name, ...)                                                   \
  [](Problem& p) {                                                           \
    if (p.lwork == -1) by_address(name##_, __VA_ARGS__), p.take_best_work(); \
    by_address(name##_, __VA_ARGS__);                                        \
  }
#define L(i) &p.letters[i]
#define M &p.size.m
#define N &p.size.n
#define K &p.size.k
#define MATRIX(x) p.x.values.data(), &p.x.ld
#define VECTOR(x) p.x.values.data(), &one
#define ARRAY(x) p.x.values.data()
#define WORK p.work.data(), &p.lwork
#define IWORK p.iwork.data(), &p.liwork
