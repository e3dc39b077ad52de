// What the drivers ask before they take a team.
#pragma once

#include "base/views.hpp"
#include "serv/services.hpp"

namespace blas {

inline idx allowed_threads() { return serv::domain_get_max_threads(serv::BlasDomain); }

// Whether a large call went to coprocessors. Nothing takes such work yet.
inline bool offloaded(const char* /*routine*/, idx /*m*/, idx /*n*/, idx /*k*/ = 0) { return false; }

// The reproducibility mode, and for AUTO the branch that it stands for.
enum class Branch { Off = 1, Auto, Compatible, Sse2, Sse3, Ssse3, Sse41, Sse42, Avx, Avx2, Avx512 };
inline Branch branch() {
  const auto mode = Branch(serv::cbwr_get(1));
  return mode == Branch::Auto ? Branch(serv::cbwr_get_auto_branch()) : mode;
}
// These branches run the reproducible SSE2 kernels.
inline bool sse2_branch() {
  const Branch b = branch();
  return b >= Branch::Compatible && b <= Branch::Sse41;
}

}  // namespace blas
