// Every public LAPACK routine with a call of order n that succeeds. Its line, in its family's file in
// tests/routines, puts it through all the tests of api/lapack_tables.cpp; lapack_call.hpp has the words.
#pragma once

#include "support/lapack_call.hpp"

namespace lapack_call {

inline std::vector<Routine>& routines() {
  static std::vector<Routine> all;
  return all;
}

struct Family {
  Family(const char* name, std::initializer_list<Routine> members) {
    for (const Routine& routine : members) routines().emplace_back(routine).family = name;
  }
};

}  // namespace lapack_call

#define ROUTINE(name, ...)                                                               \
  Routine {                                                                              \
    #name, []([[maybe_unused]] int n) -> std::vector<Argument> { return {__VA_ARGS__}; } \
  }
