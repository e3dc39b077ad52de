// Promised: triangular solves and products: those of def.
#pragma once

#include "blas/kernel/def/tri_facts.hpp"
