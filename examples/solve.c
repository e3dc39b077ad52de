// Solves three equations from C:  cc solve.c $(pkg-config --libs qolt_native)
#include <stdio.h>

void dgesv_(const int* n, const int* nrhs, double* a, const int* lda, int* ipiv, double* b, const int* ldb,
            int* info);

int main(void) {
  const int n = 3, one = 1;
  double a[] = {2, 4, -2, 1, -6, 7, 1, 0, 2};  // column by column
  double b[] = {7, -8, 18};
  int pivots[3], info;
  dgesv_(&n, &one, a, &n, pivots, b, &n, &info);
  if (info == 0) printf("x = %.1f %.1f %.1f\n", b[0], b[1], b[2]);
  return info != 0;
}
