// The inner routines of the symmetric products and updates under their exported names.
#include <gtest/gtest.h>

#include <cstdint>
#include <string>
#include <vector>

#include "base/views.hpp"
#include "support/set_names.hpp"
#include "support/system.hpp"

namespace {

using List = std::vector<double>;
constexpr double x = 99;  // neither read nor written

// The parameter types are deduced from the arguments, so they must match the routine's own
// exactly. A missing symbol leaves this helper alone, and the test goes on.
template <class... Arguments>
void call(const std::string& name, Arguments*... arguments) {
  void* const routine = symbol(name);
  ASSERT_NE(routine, nullptr) << name;
  reinterpret_cast<void (*)(Arguments*...)>(routine)(arguments...);
}

TEST(SymmetricNames, InnerRoutines) {
  const idx one = 1, two = 2, three = 3;
  const double alpha = 2, beta = -1;
  const List upper{1, x, x, 2, 3, x}, lower{1, 2, x, x, 3, x}, b{1, 10};
  for (const std::string& name : runnable(all_sets)) {
    const std::string set = "jorv_blas_" + name + "_";
    SCOPED_TRACE(set);
    List c, work(256 * 256);
    // Refills `c` and lends its storage to the routine as the output, so the next EXPECT sees what
    // that call changed and what it left.
    const auto given = [&](List values) { return (c = values).data(); };

    // The whole 2 by 2 block is scaled, the unused corner included; the third row is padding and
    // stays.
    call(set + "dsymm_scal", &two, &two, &beta, given(upper), &three);
    EXPECT_EQ(c, (List{-1, -x, x, -2, -3, x}));
    call(set + "dsymm_copyau", &two, upper.data(), &three, given(List(5, x)), &alpha);
    EXPECT_EQ(c, (List{2, 4, 4, 6, x}));
    call(set + "dsymm_copyal", &two, lower.data(), &three, given(List(5, x)), &alpha);
    EXPECT_EQ(c, (List{2, 4, 4, 6, x}));
    // The matrix is (1 2; 2 3), so its product with (1, 10) is (21, 32); twice that minus (1, 2)
    // gives (41, 62).
    call(set + "dsymm_pst", "l", "u", &two, &one, &alpha, upper.data(), &three, b.data(), &two, &beta,
         given({1, 2}), &two);
    EXPECT_EQ(c, (List{41, 62}));
    call(set + "xdsymm_recursive", "r", "l", &one, &two, &alpha, lower.data(), &three, work.data(), b.data(),
         &one, &beta, given({1, 2}), &one);
    EXPECT_EQ(c, (List{41, 62}));

    if (name == "cnr_def" || name == "def" || name == "tolv") continue;  // they have no levels
    for (const char* level : {"1", "2"}) {
      // For the corner, 2 * 1 * 10 - 2 = 18, and for the last element 2 * 100 - 3 = 197.
      call(set + "dsyrk_u_" + level, "U", "N", &two, &one, &alpha, b.data(), &two, &beta, given(upper),
           &three);
      EXPECT_EQ(c, (List{1, x, x, 18, 197, x}));
      call(set + "dsyrk_l_" + level, "L", "c", &two, &one, &alpha, b.data(), &one, &beta, given(lower),
           &three);
      EXPECT_EQ(c, (List{1, 18, x, x, 197, x}));
    }
  }
}

}  // namespace
