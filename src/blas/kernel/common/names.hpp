// The exported names of a kernel set, jorv_blas_<set>_<name>: by address, with 64-bit integers. Every set has
// those of the four tables; its names.inc lists the DRIVEN ones and its inner routines, a section a unit.
#pragma once

#include "base/edge.hpp"
#include "blas/kernel/kernels.hpp"

#define SYMBOL_OF(set, name) jorv_blas_##set##_##name
#define SYMBOL_IN(set, name) SYMBOL_OF(set, name)
#define SYMBOL(name) SYMBOL_IN(SET, name)

// The name, the number of its arguments, and the function or lambda that has its contract.
#define NAME(name, count, ...) BY_ADDRESS(SYMBOL(name), count, (__VA_ARGS__), idx)
