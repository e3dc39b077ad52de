// A plug-in that multiplies on several threads, the first time while it is being loaded.
#include <stdlib.h>

void dgemm_(const char*, const char*, const int*, const int*, const int*, const double*, const double*,
            const int*, const double*, const int*, const double*, double*, const int*);

__attribute__((constructor)) void multiply(void) {
  enum { N = 400 };
  static double a[N * N], c[N * N];
  const int n = N;
  const double one = 1, zero = 0;
  for (int i = 0; i < N * N; ++i) a[i] = 1, c[i] = -1;
  dgemm_("N", "N", &n, &n, &n, &one, a, &n, a, &n, &zero, c, &n);
  for (int i = 0; i < N * N; ++i)
    if (c[i] != N) abort();
}
