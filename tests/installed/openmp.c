// A program with parallel regions of its own, built by GCC. The library must see them, and the program's
// settings.
#include <omp.h>
#include <stdio.h>

int jorv_serv_get_max_threads(void);
void jorv_serv_set_dynamic(int);

static int failures;

static void expect(int threads, int wanted, const char* when) {
  if (threads != wanted) ++failures, printf("%d threads in place of %d %s\n", threads, wanted, when);
}

int main(void) {
  jorv_serv_set_dynamic(0);  // no limit by the cores of this machine
  expect(jorv_serv_get_max_threads(), omp_get_max_threads(), "at the start");
  omp_set_num_threads(omp_get_max_threads() + 1);
  expect(jorv_serv_get_max_threads(), omp_get_max_threads(), "after omp_set_num_threads");

  jorv_serv_set_dynamic(1);
  int inside = 0;
#pragma omp parallel num_threads(2) reduction(max : inside)
  inside = jorv_serv_get_max_threads();
  expect(inside, 1, "inside the program's region");
  return failures;
}
