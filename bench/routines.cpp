/*
 * Holds the operands' construction and renewal, the step from a work space query to the real call,
 * and the table that the families fill.
 */
#include "routines.hpp"

#include <algorithm>
#include <random>

// The seed wraps modulo 2^32 and starts at 1 on each call, so equal lengths and scales give equal
// values, from -scale / 2 to below scale / 2.
void fill_at_random(std::vector<double>& values, double scale) {
  std::uint32_t seed = 1;
  for (double& x : values) x = ((seed = seed * 1664525 + 1013904223) / 4294967296.0 - 0.5) * scale;
}

Operand::Operand(std::int64_t rows, std::int64_t columns)
    : ld(std::max<std::int64_t>(rows, columns > 1 ? columns_apart : 1)), values(ld * columns) {
  fill_at_random(values, 1.0 / double(std::max<std::int64_t>(rows, 1)));
  for (std::int64_t i = 0; columns > 1 && i < std::min(rows, columns); ++i) values[i * (ld + 1)] = 1;
}

Operand random_matrix(std::int64_t rows, std::int64_t columns) {
  static std::mt19937_64 generator;
  std::normal_distribution<double> normal;
  Operand a(rows, columns);
  for (double& x : a.values) x = normal(generator);
  return a;
}

void Problem::renewed(std::initializer_list<Operand*> operands) {
  for (Operand* operand : operands) originals.emplace_back(operand, operand->values);
}

void Problem::renew() {
  for (const auto& [operand, values] : originals) operand->values = values;
}

// Replacing the -1 in lwork also stops QUERIED from asking again.
void Problem::take_best_work() {
  lwork = std::int32_t(work[0]), liwork = std::max(1, iwork[0]);
  work.resize(lwork), iwork.resize(std::max<std::size_t>(iwork.size(), liwork));
}

// A local static exists from the first call on, so Family objects can register during static
// initialisation in any order.
std::map<std::string, Routine>& routines() {
  static std::map<std::string, Routine> all;
  return all;
}
