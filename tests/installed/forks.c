// A program whose first argument tells what it does: R a parallel region of its own, C a call, F a fork,
// after which the new process goes on. Both end by exit. Prints the status of the new one.
#include <stdio.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

void multiply(void);

static void begin_region(void) {
  int threads = 0;
#pragma omp parallel num_threads(4) reduction(+ : threads)
  ++threads;
}

static void go_on_in_fork(void) {
  const pid_t child = fork();
  if (child == 0) return;
  int status = -1;
  waitpid(child, &status, 0);
  dprintf(STDOUT_FILENO, "%d", WIFEXITED(status) ? WEXITSTATUS(status) : -1);
  exit(0);
}

int main(int count, char** arguments) {
  for (const char* step = arguments[count - 1]; *step; ++step)
    *step == 'R' ? begin_region() : *step == 'C' ? multiply() : go_on_in_fork();
  exit(3);
}
