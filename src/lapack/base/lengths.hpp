// Routines with two work areas: WORK, LWORK, IWORK and LIWORK stand in this order, and a length of -1 in
// either asks for both.
#pragma once

#include "lapack/base/check.hpp"

namespace lapack {

// As doubles, since a square of the order need not fit into an integer.
struct Lengths {
  double work, iwork;
};

// Tells the lengths, `best` for WORK, and checks them; LWORK is argument `position`. Unless that was all that
// was asked, returns compute() and tells them again.
template <class Compute>
Info with_lengths(std::string_view name, Lengths least, double best, DArray work, idx lwork, int position,
                  Array<idx> iwork, idx liwork, Compute compute) {
  const auto tell = [&] { work(1) = best, iwork(1) = idx(least.iwork); };
  tell();
  if (lwork == -1 || liwork == -1) return 0;
  if (Info bad =
          first_wrong(name, {enough(lwork, least.work, position), {liwork < least.iwork, position + 2}}))
    return bad;
  const Info info = compute();
  tell();
  return info;
}

// The same for a routine that has WORK alone.
template <class Compute>
Info with_length(std::string_view name, idx least, idx best, DArray work, idx lwork, int position,
                 Compute compute) {
  idx unused;
  return with_lengths(name, {double(least), 0}, best, work, lwork, position, &unused, 0, compute);
}

}  // namespace lapack
