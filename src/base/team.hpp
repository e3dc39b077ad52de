// The parts of a call, and the one rule that cuts a range among them.
#pragma once

#include "base/views.hpp"

// One of the parts that a call is cut into. They fix its bits; serv/helpers.hpp tells who runs them.
struct Team {
  idx rank, size;
};

struct Span {
  idx from, n;  // counted from 0

  idx end() const { return from + n; }
};

// A span in steps of `size`, the last one shorter: for (Span step : Steps{span, size}).
struct Steps {
  Span rest;
  idx size;

  Steps begin() const { return *this; }
  Steps end() const { return {}; }
  bool operator!=(const Steps&) const { return rest.n > 0; }
  Span operator*() const { return {rest.from, min(size, rest.n)}; }
  void operator++() { rest = {rest.from + size, rest.n - size}; }
};

// A part of 0 .. n-1: the same number of whole units for each, and what remains for the last one.
inline Span share(idx n, Team team, idx unit = 1) {
  const idx each = n / team.size / unit * unit, from = each * team.rank;
  return {from, team.rank == team.size - 1 ? n - from : each};
}

// The same, but what remains goes around too: the first parts take a unit more.
inline Span deal(idx n, Team team, idx unit = 1) {
  const idx units = n / unit, each = units / team.size, more = units % team.size;
  const idx from = unit * (team.rank * each + min(team.rank, more));
  return {from, team.rank == team.size - 1 ? n - from : unit * (each + (team.rank < more))};
}

// A part of the columns 0 .. n-1 of a triangle: some of the first half and their mirror image of the second,
// so that whoever has short columns gets long ones too.
struct Halves {
  Span parts[2];
  const Span* begin() const { return parts; }
  const Span* end() const { return parts + 2; }
};
inline Halves mirrored(idx n, Team team, idx unit = 1) {
  const idx half = n / 2;
  const Span first = deal(half, team, unit);
  const Span second = deal(n - half, {team.size - 1 - team.rank, team.size}, unit);
  return {{first, {half + second.from, second.n}}};
}
