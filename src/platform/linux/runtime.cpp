#include "platform/runtime.hpp"

#include <dlfcn.h>

// No program or tool has a function of this name, nor uses its address, which could then lie in the program.
extern "C" void __kmpc_begin();

namespace runtime {

#define DEFINE(name) decltype(::name)* name = ::name
FUNCTIONS_OF_RUNTIME(DEFINE)

// At the load: later another thread may hold the loader's lock, and wait for this one.
__attribute__((constructor)) static void find_functions() {
  Dl_info object;
  dladdr(reinterpret_cast<void*>(__kmpc_begin), &object);
  void* const runtime = dlopen(object.dli_fname, RTLD_LAZY | RTLD_NOLOAD);
  if (!runtime) return;  // it stands in the program itself
#define FIND(name) \
  if (void* const found = dlsym(runtime, #name)) name = reinterpret_cast<decltype(name)>(found)
  FUNCTIONS_OF_RUNTIME(FIND)
}

}  // namespace runtime
