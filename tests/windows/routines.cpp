// The routines of the DLL are those that the other tests judge. (`check-names` shows that it has them all.)
#include "support/blas_calls.hpp"
#include "support/dll.hpp"
#include "support/lapack_routines.hpp"
#include "support/placed.hpp"

namespace {

// Results that do not follow the addresses of the data, with teams.
const bool settings = set_variable("JORV_CBWR=AUTO") && set_variable("JORV_NUM_THREADS=2") &&
                      set_variable("JORV_DYNAMIC=FALSE");

TEST(Dll, GivesTheBitsOfItsObjects) {
  for (const auto& call : blas_call::all_calls()) {
    const std::string name = call.routine;
    const auto [got, wanted] = results_of(call, dll::routine(name), symbol(name + "_"));
    EXPECT_EQ(got, wanted) << name << " " << call.arguments;
  }
  for (const auto& routine : lapack_call::routines())
    for (const int n : {7, 150}) {
      lapack_call::Call<std::int32_t> got(dll::routine(routine.name), routine.arguments(n)),
          wanted = routine.call(n);
      EXPECT_EQ(got(), 0) << routine.name;
      wanted();
      EXPECT_TRUE(bits(got.results()) == bits(wanted.results())) << routine.name << " of order " << n;
    }
}

}  // namespace
