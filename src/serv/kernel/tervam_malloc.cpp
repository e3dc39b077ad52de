// Aligned blocks with a header, and the count of all the memory that the library holds.
#include "serv/kernel/jorv_memory.hpp"

#include <atomic>
#include <cstdlib>
#include <cstring>

#include "serv/kernel/jorv_semaphore.hpp"

void* (*tervam_malloc)(std::size_t) = std::malloc;
void* (*tervam_calloc)(std::size_t, std::size_t) = std::calloc;
void* (*tervam_realloc)(void*, std::size_t) = std::realloc;
void (*tervam_free)(void*) = std::free;

namespace serv {
namespace {

// Stands just below the address that the caller gets.
struct Header {
  char* block;
  uint64_t size;  // of the whole block
};
Header& header(void* p) { return static_cast<Header*>(p)[-1]; }

constinit std::atomic<int64_t> block_bytes{0};
constinit std::atomic<int32_t> blocks{0};

void count(int64_t bytes, int32_t number) {
  block_bytes.fetch_add(bytes, std::memory_order_relaxed);
  blocks.fetch_add(number, std::memory_order_relaxed);
  count_held(bytes);
}

constinit std::atomic<bool> peak_wanted{false};
// Under the lock. Signed: blocks from before the count began take `current` below 0 when they go.
constinit int64_t current = 0, peak = 0;

}  // namespace

void* malloc(uint64_t bytes, int32_t alignment) {
  if (bytes == 0) return nullptr;
  caching();  // from the first block on, disable_fast_mm comes too late
  const uint64_t unit = effective_alignment(alignment), extra = unit + sizeof(Header);
  std::size_t size;
  if (__builtin_add_overflow(bytes, extra, &size)) return nullptr;
  char* block = static_cast<char*>(tervam_malloc(size));
  if (!block) return nullptr;
  char* p = reinterpret_cast<char*>((reinterpret_cast<uint64_t>(block) + extra) & ~(unit - 1));
  fence(p, bytes, block + size);
  header(p) = {block, size};
  count(static_cast<int64_t>(size), 1);
  return p;
}

void* calloc(uint64_t number, uint64_t bytes, int32_t alignment) {
  std::size_t all;
  if (__builtin_mul_overflow(number, bytes, &all)) return nullptr;
  void* p = malloc(all, alignment);
  return p ? std::memset(p, 0, all) : nullptr;
}

void* realloc(void* p, uint64_t bytes) {
  if (!p) return malloc(bytes, 64);
  const Header old = header(p);
  const uint64_t offset = static_cast<uint64_t>(static_cast<char*>(p) - old.block);
  std::size_t size;
  if (!old.block || __builtin_add_overflow(bytes, offset, &size)) return nullptr;
  char* block = static_cast<char*>(tervam_realloc(old.block, size));
  if (!block) return nullptr;
  header(block + offset) = {block, size};
  count(static_cast<int64_t>(size - old.size), 0);
  return block + offset;
}

void free(void* p) {
  if (!p || !header(p).block) return;
  const Header old = header(p);
  count(-static_cast<int64_t>(old.size), -1);
  tervam_free(old.block);
}

int64_t mem_stat(int32_t* buffers) {
  int32_t number = blocks.load(std::memory_order_relaxed);
  const int64_t bytes = block_bytes.load(std::memory_order_relaxed) + cached(&number);
  if (buffers) *buffers = number;
  return bytes;
}

void count_held(int64_t change) {
  if (!peak_wanted.load(std::memory_order_relaxed)) return;
  const Locked locked;
  if (!peak_wanted.load(std::memory_order_relaxed)) return;
  current += change;
  if (current > peak) peak = current;
}

int64_t peak_mem_usage(int32_t what) {
  const Locked locked;
  if (what == 0 || what == 1) {
    peak_wanted.store(what == 1, std::memory_order_relaxed);
    if (what == 1) peak = 0;
    return 0;
  }
  if ((what != 2 && what != -1) || !peak_wanted.load(std::memory_order_relaxed)) return -1;
  const int64_t answer = peak;
  if (what == -1) peak = current;
  return answer;
}

}  // namespace serv
