#include "lapack/kernel/qr/qr.hpp"
#include "lapack/iface/border.hpp"

LAPACK(dgeqr2, DGEQR2, 7, Errors)
LAPACK(dgeql2, DGEQL2, 7, Errors)
LAPACK(dgelq2, DGELQ2, 7, Errors)
LAPACK(dgerq2, DGERQ2, 7, Errors)
