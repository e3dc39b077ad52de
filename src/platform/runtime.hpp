// The functions of the OpenMP runtime that runs the library's regions. Programs without OpenMP often have an
// omp_get_thread_num of their own, which returns 0, and others have GCC's runtime too: the loader gives this
// library theirs under the plain names. Only what the program wishes is asked by these.
#pragma once

#include <omp.h>

#define FUNCTIONS_OF_RUNTIME(function) \
  function(kmp_get_blocktime);         \
  function(kmp_set_blocktime);         \
  function(kmp_set_defaults);          \
  function(omp_get_level);             \
  function(omp_get_max_threads);       \
  function(omp_get_num_places);        \
  function(omp_get_num_procs);         \
  function(omp_get_num_threads);       \
  function(omp_get_proc_bind);         \
  function(omp_get_thread_limit);      \
  function(omp_get_thread_num);        \
  function(omp_set_num_threads);

namespace runtime {

#ifdef _WIN32  // a DLL has the functions that it was linked with
#define DECLARE(name) using ::name
#else
#define DECLARE(name) extern decltype(::name)* name
#endif
FUNCTIONS_OF_RUNTIME(DECLARE)
#undef DECLARE

}  // namespace runtime
