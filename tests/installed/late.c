// A program that has used OpenMP before it loads the library, and forks while threads of its own are ending.
// The threads of the new process get their stacks.
#include <dlfcn.h>
#include <pthread.h>
#include <stdatomic.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

static void (*multiply)(void);
static pthread_key_t key;
static atomic_int ending, forked;

static void wait_for_fork(void* data) {
  for (++ending; !forked;) usleep(100);
}
static void* call(void* data) {
  multiply();
  pthread_setspecific(key, data);
  return NULL;
}

int main(int count, char** arguments) {
  enum { Threads = 8 };
  pthread_t threads[Threads];
  pthread_key_create(&key, wait_for_fork);
#pragma omp parallel
  ++forked;
  forked = 0;
  multiply = (void (*)(void))dlsym(dlopen(arguments[count - 1], RTLD_NOW), "multiply");
  for (int i = 0; i < Threads; ++i) {
    pthread_create(&threads[i], NULL, call, &key);
    while (ending <= i) usleep(100);
  }
  const pid_t child = fork();
  for (int i = 0; child == 0 && i < Threads; ++i) {
    pthread_create(&threads[i], NULL, call, NULL);
    pthread_join(threads[i], NULL);
  }
  if (child == 0) exit(0);
  int status = -1;
  waitpid(child, &status, 0);
  forked = 1;
  for (int i = 0; i < Threads; ++i) pthread_join(threads[i], NULL);
  return status != 0;
}
