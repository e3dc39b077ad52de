#include "platform/runtime.hpp"

#include <dlfcn.h>

// It begins the regions, and no program has a function of this name. A tool that watches regions may, without
// the others: then the plain names serve.
extern "C" void __kmpc_fork_call();

namespace runtime {

#define DEFINE(name) decltype(::name)* name = ::name
FUNCTIONS_OF_RUNTIME(DEFINE)

// At the load: later another thread may hold the loader's lock, and wait for this one.
__attribute__((constructor)) static void find_functions() {
  Dl_info object;
  dladdr(reinterpret_cast<void*>(__kmpc_fork_call), &object);
  void* const runtime = dlopen(object.dli_fname, RTLD_LAZY | RTLD_NOLOAD);
  if (!runtime) return;  // it stands in the program itself
#define FIND(name) \
  if (void* const found = dlsym(runtime, #name)) name = reinterpret_cast<decltype(name)>(found)
  FUNCTIONS_OF_RUNTIME(FIND)
}

}  // namespace runtime
