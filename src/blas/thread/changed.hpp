// Matrices that a program reads and changes in turn.
#pragma once

#include <utility>

#include "base/views.hpp"

namespace blas {

// A matrix that one thread has changed lies in its cache. If others read it there, that thread has to fetch all
// of it back for the next change. So up to about order 1200 it stays alone with such a matrix, and beyond that
// threads share the changes too.
__attribute__((tls_model("initial-exec"))) inline constinit thread_local const double* changed_alone = nullptr;
inline constexpr double worth_sharing = 3.6e6;  // multiplications
// The parts are the same, whoever runs them: no bit depends on what was before.
inline double work_with(CMat a, double multiplications) {
  const bool alone = std::exchange(changed_alone, nullptr) == a.p && multiplications < worth_sharing;
  return alone ? 0 : multiplications;
}

}  // namespace blas
