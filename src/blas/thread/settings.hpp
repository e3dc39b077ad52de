// What the drivers ask before they take a team.
#pragma once

#include "base/views.hpp"
#include "serv/sets.hpp"

namespace blas {

inline idx allowed_threads() { return serv::domain_get_max_threads(serv::BlasDomain); }

// About how many multiplications a call has, which tells whether helpers pay. Those of a matrix product take
// twice as long with vectors of two.
inline double work(idx m, idx n) { return double(m) * double(n); }
inline double work(idx m, idx n, idx k) {
  return double(m) * double(n) * double(k) * (serv::cpu_detect() < Code::Avx ? 2 : 1);
}

namespace Branch = serv::Branch;
// The reproducibility mode, and for AUTO the branch that it stands for.
inline int branch() {
  const int mode = serv::cbwr_get(1);
  return mode == Branch::Auto ? serv::cbwr_get_auto_branch() : mode;
}
// These branches run the reproducible SSE2 kernels.
inline bool sse2_branch() {
  const int b = branch();
  return b >= Branch::Compatible && b <= Branch::Sse41;
}

}  // namespace blas
