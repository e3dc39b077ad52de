// The runtime services that every other layer stands on. Nothing out of line: kernel objects include this.
#pragma once

#include <cstdint>

#include "base/export.hpp"

namespace serv {

using std::int32_t;
using std::int64_t;
using std::uint32_t;
using std::uint64_t;

// --- work memory (jorv_memory) ---
// A buffer for one call, from the calling thread's cache. Null when there is no memory.
void* allocate(uint64_t bytes, int32_t alignment) API("jorv_serv_allocate");
void deallocate(void* buffer) API("jorv_serv_deallocate");
void thread_free_buffers() API("jorv_serv_thread_free_buffers");  // those that nobody has in use
void free_buffers() API("jorv_serv_free_buffers");
int32_t disable_fast_mm() API("jorv_serv_disable_fast_mm");  // 1 when it came before the first request

// --- aligned blocks that live as long as the caller likes (tervam_malloc) ---
void* malloc(uint64_t bytes, int32_t alignment) API("jorv_serv_malloc");
void* calloc(uint64_t count, uint64_t bytes, int32_t alignment) API("jorv_serv_calloc");
void* realloc(void* block, uint64_t bytes) API("jorv_serv_realloc");
void free(void* block) API("jorv_serv_free");
int64_t mem_stat(int32_t* buffers) API("jorv_serv_mem_stat");  // bytes held now, in how many buffers
// 1 starts and 0 stops the count, 2 tells the peak, -1 tells it and starts a new one; -1 while it is off.
int64_t peak_mem_usage(int32_t what) API("jorv_serv_peak_mem_usage");

// --- processor (processor, processor_queries) ---
int32_t cpu_detect() API("jorv_serv_cpu_detect");  // a Code (sets.hpp); fixed at the first call
int32_t get_cpu_type(int32_t afresh) API("jorv_serv_get_cpu_type");  // 0: what is fixed, or -1
[[noreturn]] void unsupported_cpu();                                 // a code without kernels: status 1
int32_t enable_instructions(int32_t what) API("jorv_serv_enable_instructions");  // 2: set 6; 1536: COMPATIBLE
int32_t is_avx512_orq_enabled() API("jorv_serv_is_avx512_orq_enabled");
int32_t is_avx512_enabled() API("jorv_serv_is_avx512_enabled");
int32_t sngl_was_called() API("jorv_serv_sngl_was_called");  // 1 after enable_instructions(1536) set a mode
int32_t arvon_cpu_true() API("jorv_serv_arvon_cpu_true");
int32_t cpuhasulx_true() API("jorv_serv_cpuhasulx_true");
enum FmaEncoding { NoFma, Fma3, Fma4 };
FmaEncoding fma_encoding();  // of the fused multiply-adds on 256 bits that this processor can run

// The answers below follow the reproducibility branch where one is set, else the processor.
int32_t arvon_cpu() API("jorv_serv_arvon_cpu");  // a processor the library is tuned for
int32_t cpuhasulx() API("jorv_serv_cpuhasulx");  // SSE4.1 kernels may run
int32_t cpuhasqmr() API("jorv_serv_cpuhasqmr");  // SSE4.2 kernels may run
int32_t cpuisbulldozer() API("jorv_serv_cpuisbulldozer");
int32_t cpuisitbarcelona() API("jorv_serv_cpuisitbarcelona");
int32_t get_microarchitecture() API("jorv_serv_get_microarchitecture");
void cache_info(int32_t* table) API("jorv_serv_cache_info");            // how many levels, then four sizes
int32_t get_cache_size(int32_t level) API("jorv_serv_get_cache_size");  // bytes; level 0 is the last one
int32_t l2cache() API("jorv_serv_l2cache");
int32_t get_env_jorv_vsmp() API("jorv_serv_get_env_jorv_vsmp");  // not 0: several machines act as one
void get_cpuid_regs(int32_t leaf, int32_t subleaf, uint32_t* eax, uint32_t* ebx, uint32_t* ecx, uint32_t* edx)
    API("__jorv_get_cpuid_regs");
int32_t libc_is_static() API("jorv_serv_libc_is_static");

// --- reproducibility mode (reproducibility) ---
// What cbwr_get(1) answers. From Compatible on, a branch that fixes the results on every machine.
namespace Branch {
enum : int { Off = 1, Auto, Compatible, Sse2, Sse3, Ssse3, Sse41, Sse42, Avx, Avx2, Avx512Orq };
}
// The second form is for code that holds the lock.
int32_t cbwr_get(int32_t what) API("jorv_serv_cbwr_get");
int32_t cbwr_get_nolock(int32_t what) API("jorv_serv_cbwr_get_nolock");
int32_t cbwr_set(int32_t mode) API("jorv_serv_cbwr_set");
int32_t cbwr_get_auto_branch() API("jorv_serv_cbwr_get_auto_branch");
// A mode is set: no result may depend on an address.
[[gnu::always_inline]] inline bool reproducible() { return cbwr_get(1) != Branch::Off; }

// --- thread counts (jorv_threading, cores) ---
enum Domain : int32_t { AllDomains = 0, BlasDomain = 1 };
int32_t get_max_threads() API("jorv_serv_get_max_threads");
int32_t domain_get_max_threads(int32_t domain) API("jorv_serv_domain_get_max_threads");
int32_t get_dynamic() API("jorv_serv_get_dynamic");
int32_t omp_in_parallel() API("jorv_serv_omp_in_parallel");
int32_t get_thread_layer() API("jorv_serv_get_thread_layer");
void set_num_threads(int32_t count) API("jorv_serv_set_num_threads");
int32_t set_num_threads_local(int32_t count) API("jorv_serv_set_num_threads_local");  // the former count
int32_t domain_set_num_threads(int32_t count, int32_t domain) API("jorv_serv_domain_set_num_threads");
void set_dynamic(int32_t on) API("jorv_serv_set_dynamic");
void mpi_safe(int32_t safe) API("jorv_serv_mpi_safe");
int32_t get_ncpus() API("jorv_serv_get_ncpus");  // these three: -1 when nobody can tell
int32_t get_ncorespercpu() API("jorv_serv_get_ncorespercpu");
int32_t get_ht() API("jorv_serv_get_ht");

// --- reports (handlers) ---
using XerblaHandler = void (*)(const char* name, const int32_t* code, int32_t name_length);
void xerbla(const char* name, const int32_t* code, int32_t name_length) API("jorv_serv_xerbla");
void default_xerbla(const char* name, const int32_t* code, int32_t name_length)
    API("jorv_serv_default_xerbla");
XerblaHandler set_xerbla(XerblaHandler handler) API("jorv_serv_set_xerbla");             // the former handler
void set_xerbla_interface(XerblaHandler handler) API("jorv_serv_set_xerbla_interface");  // if there is none
// 1 after one report of code 1089 when the buffer is null, else 0.
int32_t check_ptr(const void* buffer, const char* routine) API("jorv_serv_check_ptr");

// A result other than 0 asks the reporting factorization to stop.
using ProgressHandler = int32_t (*)(const int32_t* thread, const int32_t* step, const char* stage,
                                    int32_t stage_length);
int32_t progress(const int32_t* thread, const int32_t* step, const char* stage, int32_t stage_length)
    API("jorv_serv_progress");
int32_t default_progress(const int32_t* thread, const int32_t* step, const char* stage, int32_t stage_length)
    API("jorv_serv_default_progress");
ProgressHandler set_progress(ProgressHandler handler) API("jorv_serv_set_progress");
void set_progress_interface(ProgressHandler handler) API("jorv_serv_set_progress_interface");

// --- messages (jorv_msg_support): `stream` 1 is standard error; `count` says how many values follow ---
void print(int32_t stream, int32_t number, int32_t count, ...) API("jorv_serv_print");
void format_print(int32_t stream, const char* format, int32_t count, ...) API("jorv_serv_format_print");
const char* get_msg(int32_t number, int32_t count, ...) API("jorv_serv_get_msg");

// --- environment (environment) ---
// The length of the value, now in `text`; minus the length when it does not fit; 0 when unset or hidden.
int32_t getenv(const char* name, char* text, int32_t size) API("jorv_serv_getenv");
void set_envmode_variable(int32_t mode) API("jorv_serv_set_envmode_variable");  // 1 hides the settings
int32_t get_envmode_variable() API("jorv_serv_get_envmode_variable");

// --- the lock of the services (jorv_semaphore): not recursive, for a few instructions ---
void lock() API("jorv_serv_lock");
void unlock() API("jorv_serv_unlock");

}  // namespace serv

// The head of the chain of error handlers that a host program can replace; reports of wrong arguments
// go there directly.
EXPORT void cdecl_xerbla(const char* name, const std::int32_t* code, std::int32_t name_length);
EXPORT std::int32_t cdecl_progress(const std::int32_t* thread, const std::int32_t* step, const char* stage,
                                   std::int32_t stage_length);
