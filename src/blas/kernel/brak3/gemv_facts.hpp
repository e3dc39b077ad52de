// Promised: y += A (alpha x) and y += alpha A' x are formed as in avx.
#pragma once

#include "blas/kernel/avx/gemv_facts.hpp"
