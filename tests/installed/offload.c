/* Asks for offload by a store into the library's variable, of which a C program holds its own copy. */
extern int jorv_aa_fw_status;
void dgemm_(const char*, const char*, const int*, const int*, const int*, const double*, const double*,
            const int*, const double*, const int*, const double*, double*, const int*);

enum { n = 128 };
static double a[n * n], c[n * n];

int main(void) {
  const int order = n;
  const double one = 1;
  for (int i = 0; i < n * n; ++i) a[i] = 1;
  jorv_aa_fw_status = 1;
  dgemm_("N", "N", &order, &order, &order, &one, a, &order, a, &order, &one, c, &order);
  return !(jorv_aa_fw_status == 2 && c[0] == n && c[n * n - 1] == n);
}
