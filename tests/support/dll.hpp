// The real DLL, as a program meets it that loads it late. It lies beside the tests.
#pragma once

#include <gtest/gtest.h>
#include <windows.h>

#include <vector>

#include "support/fortran.hpp"
#include "support/system.hpp"

namespace dll {

inline HMODULE load() {
  const HMODULE module = LoadLibraryA(sizeof(void*) == 8 ? "qolt_native_x64.dll" : "qolt_native_x86.dll");
  if (!module) std::abort();
  return module;
}

inline void* routine(const std::string& name, HMODULE module = load()) {
  return reinterpret_cast<void*>(GetProcAddress(module, (name + "_").c_str()));
}

template <class... A>
void call(const char* name, const A&... arguments) {
  fortran::call(reinterpret_cast<void (*)()>(routine(name)), arguments...);
}

// Whether dgemm_ gets a product of small integers exactly: (u v') (x y') = (v' x) u y'.
inline bool multiplies(int n, void* dgemm = routine("dgemm")) {
  std::vector<double> a(n * n), b(a), c(a);
  const auto u = [](int i) { return 1 + i % 5; };
  const auto v = [](int i) { return i % 7 - 2; };
  double vx = 0;
  for (int j = 0; j < n; ++j) {
    vx += v(j) * u(j);
    for (int i = 0; i < n; ++i) a[i + j * n] = u(i) * v(j), b[i + j * n] = u(i) * u(j + 1);
  }
  fortran::call(reinterpret_cast<void (*)()>(dgemm), 'N', 'N', n, n, n, 1.0, a, n, b, n, 0.0, c, n);
  for (int j = 0; j < n; ++j)
    for (int i = 0; i < n; ++i)
      if (c[i + j * n] != vx * u(i) * u(j + 1)) return false;
  return true;
}

// For death tests, which see only standard error. The DLL's C runtime must not be loaded yet.
inline void print_to_stderr() { SetStdHandle(STD_OUTPUT_HANDLE, GetStdHandle(STD_ERROR_HANDLE)); }

}  // namespace dll
