// A product and a linear system of order 1000, for both systems: fails unless they are right, and prints a
// checksum of their bits.
#include <math.h>
#include <stdint.h>
#include <stdio.h>
#include <string.h>

void dgemm_(const char*, const char*, const int*, const int*, const int*, const double*, const double*,
            const int*, const double*, const int*, const double*, double*, const int*);
void dgesv_(const int*, const int*, double*, const int*, int*, double*, const int*, int*);

enum { N = 1003 };
static _Alignas(64) double a[N * N], x[N * N], b[N * N];  // sums may follow the addresses
static int pivots[N];

static unsigned checksum(const double* values) {
  uint64_t sum = 0, bits;
  for (int i = 0; i < N * N; ++i) memcpy(&bits, values + i, sizeof bits), sum = (sum ^ sum >> 29) * 31 + bits;
  return (unsigned)(sum ^ sum >> 32);
}

int main(void) {
  uint32_t state = 1;
  for (int i = 0; i < N * N; ++i) {
    a[i] = (int32_t)(state = state * 1664525 + 1013904223) * 0x1p-31;
    x[i] = (int32_t)(state = state * 1664525 + 1013904223) * 0x1p-31;
  }
  const int n = N, few = 16;
  const double one = 1, zero = 0;
  int info;
  dgemm_("N", "N", &n, &n, &n, &one, a, &n, x, &n, &zero, b, &n);
  printf("dgemm %08x", checksum(b));
  dgesv_(&n, &few, a, &n, pivots, b, &n, &info);
  printf(" dgesv %08x %08x\n", checksum(a), checksum(b));
  for (int i = 0; i < N * few; ++i)
    if (!(fabs(b[i] - x[i]) < 1e-8)) return 1;
  return info != 0;
}
