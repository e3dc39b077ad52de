// What the two halves of the memory manager share.
#pragma once

#include <cstddef>

#include "serv/services.hpp"

// Everything the library allocates goes through these. A host program sets them before its first call of
// the library, or defines them itself.
extern "C" {
extern void* (*tervam_malloc)(std::size_t)__attribute__((visibility("default")));
extern void* (*tervam_calloc)(std::size_t, std::size_t)__attribute__((visibility("default")));
extern void* (*tervam_realloc)(void*, std::size_t)__attribute__((visibility("default")));
extern void (*tervam_free)(void*) __attribute__((visibility("default")));
}

namespace serv {

constexpr uint64_t effective_alignment(int32_t asked) {
  return asked >= 64 && (asked & (asked - 1)) == 0 ? static_cast<uint64_t>(asked) : 64;
}

bool caching();                    // settles at the first call whether buffers are cached
void count_held(int64_t change);   // for peak_mem_usage
int64_t cached(int32_t* buffers);  // the bytes that the caches hold; adds their open slots to `buffers`

// In builds with the address sanitizer nobody may touch what a block has behind the buffer in it.
#if __has_feature(address_sanitizer)
extern "C" void __asan_poison_memory_region(const volatile void*, std::size_t),
    __asan_unpoison_memory_region(const volatile void*, std::size_t);
inline void fence(char* buffer, uint64_t bytes, char* end) {
  __asan_unpoison_memory_region(buffer, static_cast<std::size_t>(end - buffer));
  __asan_poison_memory_region(buffer + bytes, static_cast<std::size_t>(end - buffer) - bytes);
}
#else
inline void fence(char*, uint64_t, char*) {}
#endif

}  // namespace serv
