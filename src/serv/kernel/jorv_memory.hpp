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

}  // namespace serv
