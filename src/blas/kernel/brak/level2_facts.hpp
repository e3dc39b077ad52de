// Promised: level 2 adds as in def.
#pragma once

#include "blas/kernel/def/level2_facts.hpp"
