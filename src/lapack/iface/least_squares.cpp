#include "lapack/kernel/least_squares/least_squares.hpp"
#include "lapack/iface/border.hpp"

LAPACK(dgels, DGELS, 11, Errors)
LAPACK(dgelsy, DGELSY, 13, Errors, INOUT(8, a[2]), INOUT(10, 1))
LAPACK(dgelsx, DGELSX, 12, Errors, INOUT(8, a[2]), INOUT(10, 1))
LAPACK(dlaic1, DLAIC1, 9, Errors)
LAPACK(dggqrf, DGGQRF, 12, Errors)
LAPACK(dggrqf, DGGRQF, 12, Errors)
LAPACK(dgglse, DGGLSE, 13, Errors)
LAPACK(dggglm, DGGGLM, 13, Errors)
