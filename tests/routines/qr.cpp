#include "support/lapack_routines.hpp"

using namespace lapack_call;

// clang-format off
static const Family family{"qr", {
    ROUTINE(dgeqr2, size(n), size(n), matrix(n, n), ld(n), vector(n), scratch(n), info),
    ROUTINE(dgeql2, size(n), size(n), matrix(n, n), ld(n), vector(n), scratch(n), info),
    ROUTINE(dgelq2, size(n), size(n), matrix(n, n), ld(n), vector(n), scratch(n), info),
    ROUTINE(dgerq2, size(n), size(n), matrix(n, n), ld(n), vector(n), scratch(n), info),
}};
// clang-format on
