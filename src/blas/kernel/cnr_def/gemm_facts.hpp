// Promised: the matrix product of def, but its unpacked sums follow no address, and the columns that its
// tiles leave go to the threaded dgemv (set.hpp).
#pragma once

#include "blas/kernel/def/gemm_facts.hpp"
