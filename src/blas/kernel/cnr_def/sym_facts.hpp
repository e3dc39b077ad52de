// Promised: symmetric products and updates: those of def. Their sums without work memory follow no address.
#pragma once

#include "blas/kernel/def/sym_facts.hpp"
