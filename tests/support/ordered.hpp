// The orders in which the kernel sets add, spelled out term by term.
#pragma once

#include <cmath>
#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

// lanes: doubles in a vector. The numbers behind the routines are the bytes to whose multiples their sums
// align themselves.
struct Style {
  int lanes;
  std::map<std::string, int> aligned;
  bool trees = false;  // avx2 joins products in trees of its own
  bool fuses = false;
};
inline const std::map<std::string, int> by_16{{"dtrmv", 16}, {"dtrsv", 16}, {"dtpmv", 16}, {"dtpsv", 16},
                                              {"dtbmv", 16}, {"dtbsv", 16}, {"dgbmv", 16}, {"dsymv", 16},
                                              {"dspmv", 16}, {"dsbmv", 16}};
inline const std::map<std::string, int> by_32{
    {"dtrmv", 32}, {"dtbmv", 32}, {"dtbsv", 32}, {"dsymv", 32}, {"dsbmv", 32}};
inline const std::map<std::string, Style> styles{{"def", {2, by_16}},
                                                 {"cnr_def", {2, {}}},
                                                 {"tolv", {2, by_16}},
                                                 {"brak", {2, by_16}},
                                                 {"brak3", {2, {{"dsbmv", 16}}}},
                                                 {"avx", {4, by_32}},
                                                 {"avx2", {4, by_32, true}},
                                                 {"avx512_orq", {8, {}, false, true}}};

struct Term {
  double a, x;
};
using Terms = std::vector<Term>;

// A running sum whose methods add terms in one fixed grouping each and return the sum itself, so
// that calls chain and order the rounding. It keeps a reference to the style, which has to outlive
// it.
class Sum {
 public:
  Sum(const Style& style, int bytes, double start) : style_(style), bytes_(bytes), value_(start) {}

  Sum& one(const Terms& terms) {
    for (const Term& t : terms) add(value_, t);
    return *this;
  }
  // Eight sums take the terms in turn, apart from the start.
  Sum& eight(const Terms& terms) {
    // No tail is left over: with 10 terms, terms 8 and 9 join parts 0 and 1. The start is added
    // after all the terms.
    double part[8]{};
    for (std::size_t i = 0; i < terms.size(); ++i) add(part[i % 8], terms[i]);
    value_ += ((part[0] + part[4]) + (part[2] + part[6])) + ((part[1] + part[5]) + (part[3] + part[7]));
    return *this;
  }
  Sum& group(const Terms& t, const double* at = nullptr, std::size_t least = 0) {
    return blocks(1, style_.lanes, t, lead(at, bytes_, t, least));
  }
  Sum& alternating(const Terms& t) { return blocks(1, 2, t, 0, 2); }
  // Two vectors of sums, against one in second; a nonzero bytes here replaces the sum's own
  // boundary.
  Sum& first(const Terms& t, const double* at = nullptr, int bytes = 0, std::size_t least = 0) {
    return blocks(2, 4 * style_.lanes, t, lead(at, bytes ? bytes : bytes_, t, least));
  }
  Sum& second(const Terms& t, const double* at = nullptr, int bytes = 0, std::size_t least = 0) {
    return blocks(1, 4 * style_.lanes, t, lead(at, bytes ? bytes : bytes_, t, least));
  }
  Sum& single(const Terms& t, const double* at = nullptr, bool contiguous = true) {
    if (!style_.trees) return blocks(4, 4 * style_.lanes, t, lead(at, bytes_, t, 0));
    const bool follows = at && bytes_;
    const std::size_t from = lead(at, bytes_, t, 0);
    // Fewer than one block of 32 behind the boundary means plain order. The return also covers an
    // address off the grid, where from is the whole size.
    if (follows && t.size() < from + 32) return one(t);
    const Terms rest(t.begin() + from, t.end());
    if (follows || !contiguous) {
      one({t.begin(), t.begin() + from});
      const std::size_t whole = rest.size() / 32 * 32;
      blocks(8, 32, {rest.begin(), rest.begin() + whole}, 0, 4, true);
      return blocks(1, 4, {rest.begin() + whole, rest.end()}, 0, 4, true);
    }
    // Without a boundary the start stays out of the vectors: it first takes the last few terms,
    // and the vectors' total comes on top. Of 39 terms 32 go through eight vectors, 4 more through
    // the first, and 3 directly to the start.
    double part[8][4]{};
    std::size_t i = 0;
    for (; i + 32 <= t.size(); i += 32)
      for (int e = 0; e < 32; ++e) part[e / 4][e % 4] += t[i + e].a * t[i + e].x;
    for (int l = 0; l < 4; ++l)
      part[0][l] = ((part[0][l] + part[1][l]) + (part[2][l] + part[3][l])) +
                   ((part[4][l] + part[5][l]) + (part[6][l] + part[7][l]));
    for (; i + 4 <= t.size(); i += 4)
      for (int l = 0; l < 4; ++l) part[0][l] += t[i + l].a * t[i + l].x;
    one({t.begin() + i, t.end()});
    value_ += (part[0][0] + part[0][2]) + (part[0][1] + part[0][3]);
    return *this;
  }
  operator double() const { return value_; }

 private:
  void add(double& sum, const Term& t) const {
    sum = style_.fuses ? std::fma(t.a, t.x, sum) : sum + t.a * t.x;
  }
  static std::size_t lead(const double* at, int bytes, const Terms& t, std::size_t least) {
    if (!at || bytes == 0 || t.size() < least) return 0;
    if (reinterpret_cast<std::uintptr_t>(at) % 8 != 0) return t.size();  // it never meets a boundary
    // With 32 bytes and an address 8 past a boundary, 3 terms come first. The count can exceed the
    // terms there are, which blocks checks before it uses it.
    return (bytes - reinterpret_cast<std::uintptr_t>(at) % bytes) % bytes / 8;
  }
  // Term e of a block of B goes to vector e / W mod R, lane e mod W.
  Sum& blocks(int R, int B, const Terms& t, std::size_t lead, int W = 0, bool plain = false) {
    if (W == 0) W = style_.lanes;
    if (t.size() < lead + B) return one(t);
    one({t.begin(), t.begin() + lead});
    // The value so far, lead included, sits in lane 0 of vector 0 and the other lanes begin at
    // zero.
    double part[8][8]{{value_}};
    std::size_t i = lead;
    for (; i + B <= t.size(); i += B)
      if (style_.trees && B == 16 && !plain) {
        for (int l = 0; l < 4; ++l) {
          // g numbers the vectors of the block. With R = 2, vector 0 is fused onto the rounded
          // product of 2, and 1 onto that of 3; with R = 1, vectors 0 and 2 are fused onto the sum
          // and 3 onto the product of 1.
          const auto product = [&](int g) { return t[i + 4 * g + l].a * t[i + 4 * g + l].x; };
          const auto join = [&](int g, double sum) {
            return std::fma(t[i + 4 * g + l].a, t[i + 4 * g + l].x, sum);
          };
          if (R == 2) part[0][l] += join(0, product(2)), part[1][l] += join(1, product(3));
          else part[0][l] = join(2, join(0, part[0][l])) + join(3, product(1));
        }
      } else {
        for (int e = 0; e < B; ++e) add(part[e / W % R][e % W], t[i + e]);
      }
    // Neighbouring vectors join first: four make (0 + 1) + (2 + 3). Lanes then fold by halves, so
    // that four make (0 + 2) + (1 + 3).
    for (int step = 1; step < R; step *= 2)
      for (int r = 0; r + step < R; r += 2 * step)
        for (int l = 0; l < W; ++l) part[r][l] += part[r + step][l];
    for (int half = W / 2; half > 0; half /= 2)
      for (int l = 0; l < half; ++l) part[0][l] += part[0][l + half];
    value_ = part[0][0];
    return one({t.begin() + i, t.end()});
  }

  const Style& style_;
  int bytes_;
  double value_;
};

// From -1 to 1, with all bits at work.
inline double fraction() {
  // The state lives on between calls, so a value depends on how many calls came before. Unsigned
  // overflow wraps and is part of the step.
  static std::uint64_t seed = 1;
  seed = seed * 6364136223846793005 + 1442695040888963407;
  return static_cast<std::int64_t>(seed) * 0x1p-63;
}
