// The exported names of a kernel set, jorv_blas_<set>_<name>: by address, with 64-bit integers. Those of the
// four tables are the same in every set; each set's names.inc lists its inner routines, a section a unit.
#pragma once

#include "base/edge.hpp"
#include "blas/kernel/kernels.hpp"

#define SYMBOL_OF(set, name) jorv_blas_##set##_##name
#define SYMBOL_IN(set, name) SYMBOL_OF(set, name)
#define SYMBOL(name) SYMBOL_IN(SET, name)

// The name, the number of its arguments, and the function or lambda that has its contract.
#define NAME(name, count, ...) BY_ADDRESS(SYMBOL(name), count, (__VA_ARGS__), idx)
