// A call that must succeed, of a routine whose last arguments are WORK, LWORK and INFO.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "support/fortran.hpp"

namespace fortran {

// The work area is as long as a query asks, and full of NaNs.
template <class... A>
void with_work(void (*routine)(), const A&... arguments) {
  double best = 0;
  int info = 1;
  call(routine, arguments..., &best, -1, &info);
  call(routine, arguments..., std::vector<double>(std::size_t(best), NAN), int(best), &info);
  EXPECT_EQ(info, 0);
}

}  // namespace fortran
