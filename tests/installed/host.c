// A program that knows nothing of the library and meets it through a plug-in: it loads and unloads that in
// threads that end afterwards, and forks after threaded work.
#include <dlfcn.h>
#include <pthread.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

static void require(int holds, const char* what) {
  if (!holds) puts(what), exit(1);
}

static void* load(const char* path) {
  void* plugin = dlopen(path, RTLD_NOW);
  require(plugin != NULL, dlerror());
  return plugin;
}

static void* load_and_unload(void* path) {
  dlclose(load(path));
  return NULL;
}

int main(int count, char** arguments) {
  require(count == 2, "usage: host PLUGIN");
  for (int i = 0; i < 3; ++i) {
    pthread_t thread;
    require(pthread_create(&thread, NULL, load_and_unload, arguments[1]) == 0, "no thread");
    pthread_join(thread, NULL);
  }

  void (*multiply)(void) = (void (*)(void))dlsym(load(arguments[1]), "multiply");
  const pid_t child = fork();
  multiply();
  if (child == 0) exit(0);
  int status = -1;
  waitpid(child, &status, 0);
  require(status == 0, "the child failed");
}
