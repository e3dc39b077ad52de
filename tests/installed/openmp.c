// A program with parallel regions of its own, built by GCC. The library must see them, and the program's
// settings, and leave the signals of its threads alone.
#include <omp.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>

void dpotrf_(const char*, const int*, double*, const int*, int*);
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

  enum { N = 500 };
  static double identity[N * N];
  for (int i = 0; i < N; ++i) identity[i * N + i] = 1;
  const int n = N;
  int info, ended = 0;
  dpotrf_("L", &n, identity, &n, &info);
#pragma omp parallel num_threads(4) reduction(+ : ended)
  ended += system("kill $$") == SIGTERM;
  expect(ended, 4, "started commands that get their signals");

  jorv_serv_set_dynamic(1);
  int inside = 0;
#pragma omp parallel num_threads(2) reduction(max : inside)
  inside = jorv_serv_get_max_threads();
  expect(inside, 1, "inside the program's region");
  return failures;
}
