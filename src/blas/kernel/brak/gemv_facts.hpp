// Promised: y += A (alpha x) and y += alpha A' x are formed as in tolv.
#pragma once

#include "blas/kernel/tolv/gemv_facts.hpp"
