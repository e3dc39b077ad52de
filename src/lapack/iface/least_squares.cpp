/*
 * Gives the least squares solvers and their generalized QR and RQ factorizations outer names; JPVT
 * and RANK go both ways.
 */
#include "lapack/kernel/least_squares/least_squares.hpp"
#include "lapack/iface/border.hpp"

LAPACK(dgels, DGELS, 11)
LAPACK(dgelsy, DGELSY, 13, INOUT(8, a[2]), INOUT(10, 1))
LAPACK(dgelsx, DGELSX, 12, INOUT(8, a[2]), INOUT(10, 1))
LAPACK(dlaic1, DLAIC1, 9)
LAPACK(dggqrf, DGGQRF, 12)
LAPACK(dggrqf, DGGRQF, 12)
LAPACK(dgglse, DGGLSE, 13)
LAPACK(dggglm, DGGGLM, 13)
