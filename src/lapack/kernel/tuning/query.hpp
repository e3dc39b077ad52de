// A question about tuning, taken apart, and how its tables are written.
#pragma once

#include <cstdint>
#include <initializer_list>

#include "base/letters.hpp"
#include "serv/sets.hpp"

namespace lapack::tuning {

struct Processor {
  int path;        // its Code
  bool any_order;  // no reproducibility mode is set
  bool family_10h;
  bool sse41;
  bool small_l2;  // at most 3 MiB
  idx cores;      // of one package
};
const Processor& processor();

// ilaenv for problems that are not small, on any processor.
idx answer(const Processor& cpu, idx ask, const char* name, char option, idx n1, idx n2, idx n3, idx n4);

// Up to four letters as a number, so that names can be cases of a switch.
consteval std::uint32_t operator""_w(const char* letters, std::size_t n) {
  std::uint32_t word = 0;
  for (std::size_t i = 0; i < n; ++i) word = word << 8 | static_cast<unsigned char>(letters[i]);
  return word;
}

struct Query {
  char precision;           // S or D, for complex matrices C or Z; D and Z are the double ones
  std::uint32_t matrix;     // "GE"_w
  std::uint32_t operation;  // "TRF"_w
  char option;
  idx n1, n2, n3, n4;
  const Processor& cpu;

  bool real() const { return precision == 'S' || precision == 'D'; }
  bool single() const { return precision == 'S' || precision == 'C'; }
  bool option_is(char capital) const { return is(option, capital); }
  char kind() const { return char(operation >> 16); }  // the letters of the operation: one and two
  std::uint32_t target() const { return operation & 0xffff; }
};

struct Band {
  idx bound, value;
};
// The value of the first band that holds n, its bound included.
constexpr idx by(idx n, std::initializer_list<Band> bands, idx beyond) {
  for (const Band& band : bands)
    if (n <= band.bound) return band.value;
  return beyond;
}

idx block_size(const Query& q);
idx minimum_block(const Query& q);
idx crossover(const Query& q);
idx qz_block(const Query& q);
idx multishift_minimum(const Query& q);
idx queue_window(const Query& q);
idx queue_tail(const Query& q);

// Whether the operation makes (G) or applies (M) the orthogonal matrix of a known factorization.
constexpr bool is_orthogonal_operation(const Query& q) {
  if (q.kind() != 'G' && q.kind() != 'M') return false;
  for (const std::uint32_t target : {"QR"_w, "RQ"_w, "LQ"_w, "QL"_w, "HR"_w, "TR"_w, "BR"_w})
    if (q.target() == target) return true;
  return false;
}

}  // namespace lapack::tuning
