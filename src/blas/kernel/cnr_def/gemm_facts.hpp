// The matrix product: the one of def. Its unpacked sums are the set's own.
#pragma once

#include "blas/kernel/def/gemm_facts.hpp"
