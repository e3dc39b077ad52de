#include "blas/blas.hpp"

namespace blas {
double ddot(idx n, CVec x, CVec y) { return xddot(n, x, y); }
double dsdot(idx n, Vec<const float> x, Vec<const float> y) { return xdsdot(n, x, y); }
void daxpy(idx n, double alpha, CVec x, DVec y) { xdaxpy(n, alpha, x, y); }
void dcopy(idx n, CVec x, DVec y) { xdcopy(n, x, y); }
void dswap(idx n, DVec x, DVec y) { xdswap(n, x, y); }
void drot(idx n, DVec x, DVec y, double c, double s) { xdrot(n, x, y, c, s); }
}  // namespace blas
