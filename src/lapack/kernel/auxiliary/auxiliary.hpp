// Small services of the LAPACK routines.
#pragma once

#include "lapack/base/check.hpp"
#include "lapack/base/machine.hpp"

namespace lapack {

// The sum and the product, rounded to a double: no build of this library fuses or regroups them.
inline double dlamc3(double a, double b) { return a + b; }
inline double dlamul(double a, double b) { return a * b; }
inline double square(double x) { return x * x; }
// The largest |x(i)|, as idamax finds it; n >= 1.
double largest_magnitude(idx n, CVec x);

void dlabad(double& small, double& large);
bool disnan(double x);
bool dlaisnan(double x, double y);  // whether the two differ
// Euclidean lengths, without overflow on the way.
double dlapy2(double x, double y);
double dlapy3(double x, double y, double z);
// p + iq := (a + ib) / (c + id)
void dladiv(double a, double b, double c, double d, double& p, double& q);

// The part of a matrix that uplo names: U and L its upper and lower trapezoid, any other letter all of it.
// dlaset gives the entries off the diagonal the value alpha, those on it beta.
void dlaset(char uplo, idx m, idx n, double alpha, double beta, DMat a);
void dlacpy(char uplo, idx m, idx n, CMat a, DMat b);
// The same on the calling thread.
void xdlaset(char uplo, idx m, idx n, double alpha, double beta, DMat a);
void xdlacpy(char uplo, idx m, idx n, CMat a, DMat b);
// Continues an orthogonal matrix of order k to m x n entries of a larger one.
void continue_orthogonal(idx k, idx m, idx n, DMat a);

// Copy the block of a packed triangle of order n that begins at (row, column) into A, and back. What lies
// outside the triangle is left alone.
void dppunpack(Uplo uplo, CArray ap, idx n, idx row, idx column, idx rows, idx columns, DMat a);
void dpppack(Uplo uplo, DArray ap, idx n, idx row, idx column, idx rows, idx columns, CMat a);
// Copies in single precision; 1 when an entry does not fit.
Info dlag2s(idx m, idx n, CMat a, Mat<float> sa);
Info dlat2s(char uplo, idx n, CMat a, Mat<float> sa);

// A := cto / cfrom * A on the entries that the storage type holds, without overflow on the way.
Info dlascl(char type, idx kl, idx ku, double cfrom, double cto, idx m, idx n, DMat a);

}  // namespace lapack
