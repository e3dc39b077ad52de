// AVX with fused multiply-add, in the encoding with three operands or with four: as wide as avx2.
#pragma once

#include "blas/kernel/avx2/set.hpp"
