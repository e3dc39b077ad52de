// The threads that a parallel region really got, and the one rule that cuts a range among them.
#pragma once

#include <omp.h>

#include "base/views.hpp"

struct Team {
  idx rank, size;

  // Every thread of the region must come here. A team of one may stand inside the host's own region,
  // whose barrier is none of ours.
  void barrier() const {
    if (size > 1) {
#pragma omp barrier
    }
  }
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

// Runs body(Team) on up to `threads` threads and tells how many there were: perhaps fewer, or one.
template <class Body>
idx parallel(idx threads, Body&& body) {
  if (threads <= 1) return body(Team{0, 1}), 1;
  // As many as have buffer caches. Asked for more than the system can start, OpenMP ends the process.
  constexpr idx Most = 1024;
  idx size = 1;
#pragma omp parallel num_threads(static_cast<int>(min(threads, Most)))
  {
    const Team team{omp_get_thread_num(), omp_get_num_threads()};
    body(team);
    if (team.rank == 0) size = team.size;
  }
  return size;
}

// This thread's part of 0 .. n-1: the same number of whole units for each, and what remains for the last one.
inline Span share(idx n, Team team, idx unit = 1) {
  const idx each = n / team.size / unit * unit, from = each * team.rank;
  return {from, team.rank == team.size - 1 ? n - from : each};
}

// The same, but what remains goes around too: the first threads take a unit more.
inline Span deal(idx n, Team team, idx unit = 1) {
  const idx units = n / unit, each = units / team.size, more = units % team.size;
  const idx from = unit * (team.rank * each + min(team.rank, more));
  return {from, team.rank == team.size - 1 ? n - from : unit * (each + (team.rank < more))};
}

// This thread's parts of the columns 0 .. n-1 of a triangle: one of the first half and its mirror image of
// the second, so that whoever has short columns gets long ones too.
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
