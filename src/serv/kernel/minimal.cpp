#include <omp.h>

#include <cstdio>
#include <cstdlib>

#include "serv/services.hpp"

namespace serv {
void* allocate(uint64_t bytes, int32_t) {
  return bytes ? std::aligned_alloc(4096, (bytes + 4095) / 4096 * 4096) : nullptr;
}
void deallocate(void* p) { std::free(p); }
int32_t cpu_detect() {
  static const int32_t code = [] {
    const char* forced = std::getenv("JORV_DEBUG_CPU_TYPE");
    return forced ? std::atoi(forced) : 5;
  }();
  return code;
}
void unsupported_cpu() { std::exit(1); }
int32_t arvon_cpu() { return 1; }
int32_t cpuhasulx() { return 1; }
int32_t cpuhasqmr() { return 1; }
int32_t cpuisbulldozer() { return 0; }
int32_t cpuisitbarcelona() { return 0; }
int32_t get_microarchitecture() { return 0; }
int32_t get_cache_size(int32_t level) { return level == 1 ? 32768 : level == 2 ? 1 << 20 : 1 << 25; }
int32_t get_env_jorv_vsmp() { return 0; }
int32_t cbwr_get(int32_t) { return 1; }
int32_t cbwr_get_auto_branch() { return 10; }
int32_t get_max_threads() { return omp_get_max_threads(); }
int32_t domain_get_max_threads(int32_t) { return omp_get_max_threads(); }
int32_t get_dynamic() { return 1; }
int32_t omp_in_parallel() { return ::omp_in_parallel(); }
void xerbla(const char* name, const int32_t* code, int32_t length) { cdecl_xerbla(name, code, length); }
int32_t check_ptr(const void* p, const char*) { return p == nullptr; }
int32_t progress(const int32_t*, const int32_t*, const char*, int32_t) { return 0; }
}  // namespace serv

void cdecl_xerbla(const char* name, const std::int32_t* code, std::int32_t length) {
  std::printf("\n%d %.*s\n", *code, length, name);
}

EXPORT void jorv_serv_set_num_threads(std::int32_t n) { omp_set_num_threads(n); }
EXPORT void jorv_serv_set_dynamic(std::int32_t) {}
