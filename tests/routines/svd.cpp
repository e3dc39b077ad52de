#include "support/lapack_routines.hpp"

using namespace lapack_call;

// clang-format off
static const Family family{"svd", {
    ROUTINE(dlas2, real(1), real(2), real(3), real(0), real(0)),
    ROUTINE(dlasv2, real(1), real(2), real(3), real(0), real(0), real(0), real(0), real(0), real(0)),
}};
// clang-format on
