// Calls of the public routines as a Fortran program makes them: everything by address.
#pragma once

#include <type_traits>

namespace fortran {

template <class T>
const void* address(const T& argument) {
  if constexpr (std::is_pointer_v<T>) return argument;
  else if constexpr (requires { argument.data(); }) return argument.data();
  else return &argument;
}

// call(dgetrs_, 'N', n, nrhs, a, lda, ipiv, b, ldb, &info): values, pointers or containers.
template <class R, class... A>
R call(R (*routine)(), const A&... arguments) {
  using Routine = R (*)(decltype(address(arguments))...);
  return reinterpret_cast<Routine>(reinterpret_cast<void (*)()>(routine))(address(arguments)...);
}

}  // namespace fortran
