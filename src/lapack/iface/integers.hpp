// The integers that a LAPACK routine reads or writes in memory (edge::wide). The caller has 32-bit ones, so
// the routine works on 64-bit copies, and what it wrote there goes back. An element that it never wrote stays
// as the caller had it.
//
// A table line describes each of them by its position in the argument list, from 1, and its size, in which
// a[k] is the caller's integer argument k and a.is(k, "VB") tests a letter. A last, optional condition says
// when the argument is given at all; otherwise it is not looked at and an array is null.
//
//   IN(6, a[2])                  is read
//   OUT(5, min(a[1], a[2]))      is written; an idx& without a line is such a result and starts at 0
//   INOUT(3, a[4], a.is(2, "S")) is both
//   NUMBERS(9, 2)                are IL and, behind it, IU: read only when the letter at 2 is I
//   PIVOTS(9, a[3])              of an expert driver: read when its first argument is F, else written
//   WORK(8, a[2])                is neither
//   WORK_RETURNS(18, 3, a[7])    a work area whose first 3 elements are results
//   UNUSED(19)                   is never looked at, and gets no copy
//   IWORK(9)                     stands between LWORK and LIWORK. A query in one of them is a query in both,
//                                and the first element tells the length that is needed
#pragma once

#include <span>

#include "base/edge.hpp"
#include "lapack/base/check.hpp"

namespace lapack::border {

struct Arguments {
  void* const* p;

  idx operator[](int position) const { return *static_cast<const edge::Public*>(p[position - 1]); }
  bool is(int position, const char* capitals) const {
    return is_any(*static_cast<const char*>(p[position - 1]), capitals);
  }
};

enum Role : char { In, Out, InOut, Pivots, Work, WorkWithLength };
inline constexpr idx absent = -1;

struct Integers {
  int position;
  Role role;
  idx (*count)(Arguments) = [](Arguments) -> idx { return 1; };  // or absent
  idx results = 0;                                               // at the head of a work area
  bool scalar = false;
};

#define INTEGERS(position, role, results, size, ...)                                      \
  lapack::border::Integers {                                                              \
    position, lapack::border::role,                                                       \
        []([[maybe_unused]] lapack::border::Arguments a) -> idx {                         \
          return __VA_OPT__(!(__VA_ARGS__) ? lapack::border::absent :) max<idx>(0, size); \
        },                                                                                \
        results                                                                           \
  }
#define IN(position, ...) INTEGERS(position, In, 0, __VA_ARGS__)
#define NUMBERS(position, range) IN(position, 1, a.is(range, "I")), IN(position + 1, 1, a.is(range, "I"))
#define OUT(position, ...) INTEGERS(position, Out, 0, __VA_ARGS__)
#define INOUT(position, ...) INTEGERS(position, InOut, 0, __VA_ARGS__)
#define PIVOTS(position, ...) INTEGERS(position, Pivots, 0, __VA_ARGS__)
#define WORK(position, ...) INTEGERS(position, Work, 0, __VA_ARGS__)
#define WORK_RETURNS(position, results, ...) INTEGERS(position, Work, results, __VA_ARGS__)
#define UNUSED(position) WORK(position, 0, false)
#define IWORK(position) INTEGERS(position, WorkWithLength, 1, max(1, a[position + 1]))

// Undefined: a call of one of them in a constant expression names the mistake in a table line.
void these_integers_need_a_line();
void this_argument_is_no_integer_in_memory();
void constant_integers_are_only_read();

// All such arguments of a function with signature S, in their order.
template <class S>
consteval auto integers_of(std::initializer_list<Integers> lines) {
  std::array<Integers, S::wide_integers> all{};
  std::size_t n = 0, used = 0;
  S::each([&]<class A>(int position) {
    if constexpr (edge::wide<A>) {
      Integers these{position, Out};
      bool found = false;
      for (const Integers& line : lines)
        if (line.position == position) these = line, found = true;
      these.scalar = std::is_reference_v<A>;
      used += found;
      constexpr bool constant = std::is_same_v<A, const idx&> || std::is_same_v<A, Array<const idx>>;
      if (!found && !std::is_same_v<A, idx&>) these_integers_need_a_line();
      if (constant && these.role != In) constant_integers_are_only_read();
      all[n++] = these;
    }
  });
  if (used != lines.size()) this_argument_is_no_integer_in_memory();
  return all;
}

// Makes a query of one work area a query of both.
void join_queries(std::span<const Integers> kinds, std::span<void*> pointers);

// One such argument on its way.
struct Copy {
  edge::Public* callers;
  idx* elements;
  idx results;  // how many of them go back
  idx own[64];  // for a few elements, which need no other memory
};

// All of a call. The routine sees its scalars at once. What its arrays hold, and how long they are, is looked
// up only when it has found its other arguments right. A few elements are fetched on the spot; else the
// routine ends with `checked`, and is called again after `fetch`.
//
// Why twice: the length of an array follows from arguments that only the routine can check, and a wrong one
// must ask for no memory. When they have passed, the routine already holds the addresses of its copies, so
// longer ones come too late for this call. To know earlier, the border would need the checks of every routine
// as a function apart, which only those with a checker have.
class Carrier : public Watcher {
 public:
  // Gives the pointers `inside`, which lead to copies where the caller's lead to integers. A query asks for
  // the length of a work area.
  Carrier(std::span<const Integers> kinds, std::span<void* const> callers, bool query, void** inside,
          Copy* copies);
  // False without memory, which the error handler hears in the name of the routine. Then nothing goes back.
  bool fetch(const char* name);
  void hand_back();

 private:
  bool fetch_few();
  idx size(const Integers& array) const;
  void fill(const Integers& kind, Copy& copy, idx n) const;

  const std::span<const Integers> kinds_;
  const Arguments callers_;
  const bool query_;
  void** const inside_;
  Copy* const copies_;
};

}  // namespace lapack::border
