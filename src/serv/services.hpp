// The runtime services that every other layer stands on. Only declarations: kernel objects include this.
#pragma once

#include <cstdint>

#include "base/export.hpp"

namespace serv {

using std::int32_t;
using std::int64_t;
using std::uint64_t;

// --- work memory (jorv_memory, tervam_malloc) ---
// A buffer for one call, from the calling thread's cache. Null when there is no memory.
void* allocate(uint64_t bytes, int32_t alignment) API("jorv_serv_allocate");
void deallocate(void* buffer) API("jorv_serv_deallocate");

// --- processor and reproducibility mode (processor, reproducibility) ---
int32_t cpu_detect() API("jorv_serv_cpu_detect");  // 0 def ... 6 avx512_orq; fixed at the first call
[[noreturn]] void unsupported_cpu();               // a code without kernels: message 1213, status 1
int32_t arvon_cpu() API("jorv_serv_arvon_cpu");    // a processor the library is tuned for
int32_t cpuhasulx() API("jorv_serv_cpuhasulx");    // SSE4.1 kernels may run
int32_t cpuhasqmr() API("jorv_serv_cpuhasqmr");    // SSE4.2 kernels may run
int32_t cpuisbulldozer() API("jorv_serv_cpuisbulldozer");
int32_t cpuisitbarcelona() API("jorv_serv_cpuisitbarcelona");
int32_t get_microarchitecture() API("jorv_serv_get_microarchitecture");
int32_t get_cache_size(int32_t level) API("jorv_serv_get_cache_size");  // bytes; level 0 is the last one
int32_t get_env_jorv_vsmp() API("jorv_serv_get_env_jorv_vsmp");
int32_t cbwr_get(int32_t what) API("jorv_serv_cbwr_get");  // cbwr_get(1): 1 off, 2 AUTO, 3 ... 11 a branch
int32_t cbwr_get_auto_branch() API("jorv_serv_cbwr_get_auto_branch");

// --- thread counts (jorv_threading) ---
enum Domain : int32_t { AllDomains = 0, BlasDomain = 1 };
int32_t get_max_threads() API("jorv_serv_get_max_threads");
int32_t domain_get_max_threads(int32_t domain) API("jorv_serv_domain_get_max_threads");
int32_t get_dynamic() API("jorv_serv_get_dynamic");
int32_t omp_in_parallel() API("jorv_serv_omp_in_parallel");

// --- reports (xerbla, jorv_progress) ---
void xerbla(const char* name, const int32_t* code, int32_t name_length) API("jorv_serv_xerbla");
// 1 after one report of code 1089 when the buffer is null, else 0.
int32_t check_ptr(const void* buffer, const char* routine) API("jorv_serv_check_ptr");
int32_t progress(const int32_t* thread, const int32_t* step, const char* stage, int32_t stage_length)
    API("jorv_serv_progress");

}  // namespace serv

// The head of the chain of error handlers that a host program can replace; reports of wrong arguments
// go there directly.
EXPORT void cdecl_xerbla(const char* name, const std::int32_t* code, std::int32_t name_length);
EXPORT std::int32_t cdecl_progress(const std::int32_t* thread, const std::int32_t* step, const char* stage,
                                   std::int32_t stage_length);
