// Cholesky, LU and QR on the host's team and the cards together, for a caller that holds an offload::Frame.
//
// The result is a status. From 0 on the matrix is factored and `info` tells how it went, whatever the cards
// did meanwhile. `stopped` is final too. After any other negative status nothing has been touched.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack::hybrid {

enum Refusal : idx {
  Unsuitable = -1,  // also: only a query
  NoHostMemory = -101,
  NoCard = -102,
  PollFailed = -103,
  NoCardTask = -104,
  SendFailed = -105,
  NoCardMemory = -107,
  MemoryUnknown = -109,
  NotShared = -110
};

// How a matrix is cut and dealt out; all but the first and the percentages count tile columns.
struct Tuning {
  idx nb;
  idx quantum;               // what the slowest card gets in one turn
  idx front, tail;           // what stays on the host after the first column, and at the end
  idx bundle_percent;        // of a card's capacity, while the cards cannot hold all that is left
  idx lookahead;             // a bundle comes back when the host has no more than this left before it
  idx memory_percent = 100;  // of a card's memory
};
Tuning tuning_for(const char* routine, idx n, idx threads, idx cards);
// Member `query`, from 1, of that; -1 for any other number.
idx ao_ilaenv(idx query, const char* routine, const char* options, idx m, idx n, idx threads, idx cards);

// For the cards that take part and the caller's threads.
Tuning tuning_for(const char* routine, idx n);

// With a scheduler, on any number of cards; for square matrices. QR answers a query with Unsuitable.
idx dpotrf(char uplo, idx n, DMat a, idx& info, const Tuning& tuning);
idx dgetrf(idx m, idx n, DMat a, Array<idx> ipiv, idx& info, const Tuning& tuning);
idx dgeqrf(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork, idx& info, const Tuning& tuning);

// In lockstep with one card. These refuse with Unsuitable alone.
inline constexpr idx lockstep_width = 128;
idx dgetrf_with(int device, idx m, idx n, DMat a, Array<idx> ipiv, idx& info, idx nb = lockstep_width);
idx dgeqrf_with(int device, idx m, idx n, DMat a, DArray tau, DArray work, idx lwork, idx& info,
                idx nb = lockstep_width);

}  // namespace lapack::hybrid
