// SSSE3, with the vectors and sums of def.
#pragma once

#include "blas/kernel/def/set.hpp"
