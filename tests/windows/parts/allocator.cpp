// A host's allocator that counts its blocks; or, with WITHOUT_CALLOC or NULL_FREE, one that is not whole.
#include <windows.h>

#include <cstdlib>

extern "C" {
#define PUBLISH __declspec(dllexport)

PUBLISH int taken_and_freed[2];
PUBLISH int
    closed;  // set by a host that is about to exit: a block freed after that ends the process with status 5
PUBLISH void* (*tervam_malloc_dll)(std::size_t) = [](std::size_t n) {
  return ++taken_and_freed[0], std::malloc(n);
};
PUBLISH void* (*tervam_realloc_dll)(void*, std::size_t) = std::realloc;
#ifndef WITHOUT_CALLOC
PUBLISH void* (*tervam_calloc_dll)(std::size_t, std::size_t) = std::calloc;
#endif
#ifdef NULL_FREE
PUBLISH void (*tervam_free_dll)(void*) = nullptr;
#else
PUBLISH void (*tervam_free_dll)(void*) = [](void* p) {
  if (closed) TerminateProcess(GetCurrentProcess(), 5);
  ++taken_and_freed[1], std::free(p);
};
#endif
}
