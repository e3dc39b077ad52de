// The memory of the cards, and the host buffers through which blocks travel.
#include <algorithm>
#include <atomic>
#include <cstdlib>

#include "offload/frame.hpp"
#include "offload/inside.hpp"
#include "offload/patience.hpp"
#include "offload/settings.hpp"
#include "serv/services.hpp"

namespace offload {
namespace {

// The payload of a range of handles.
struct Buffer {
  backend::Object object;
  uint64_t bytes;
  Handle first;
  Buffer* next;
};

struct Staging {
  void* host;
  uint64_t bytes;
  backend::Object object;
};

struct Memory {
  Buffer* buffers;  // all of them, the pool too
  Buffer* pool;
  Staging staging[2];
  std::atomic<uint64_t> installed;  // 0 until asked
};
constinit Memory memories[table_size]{};

// To hand out most of its memory, or to take it back, may take a healthy card many seconds. So may the
// runtime when it learns of a large buffer of the host.
double seconds_for(uint64_t bytes, int32_t device) { return transfer_time(device, bytes, true); }

backend::Object allocate_on_card(uint64_t bytes, int32_t device) {
  const TimeLimit limit(device, seconds_for(bytes, device));
  return backend::allocate(bytes, device);
}

Buffer* new_buffer(uint64_t bytes, int32_t device) {
  bytes = whole_units(bytes, 2 << 20);
  auto* b = static_cast<Buffer*>(std::malloc(sizeof(Buffer)));
  const Handle first = b ? take_range(device, bytes, b) : 0;
  const backend::Object object = first ? allocate_on_card(bytes, device) : 0;
  if (!object) {
    // Its memory may be taken, or the card may be dead: one that does not answer is distrusted.
    if (first && !device_is_busy[device]) greet(device, device_count());
    release_range(device, first);
    std::free(b);
    return nullptr;
  }
  *b = {object, bytes, first, memories[device].buffers};
  return memories[device].buffers = b;
}

void delete_buffer(Buffer* b, int32_t device) {
  const TimeLimit limit(device, seconds_for(b->bytes, device));
  Memory& memory = memories[device];
  Buffer** link = &memory.buffers;
  while (*link != b) link = &(*link)->next;
  *link = b->next;
  if (b == memory.pool) {
    drop_pool_list(device);
    memory.pool = nullptr;
  }
  release_range(device, b->first);
  backend::free(b->object, device);
  std::free(b);
}

Buffer* buffer_at(Handle handle, int32_t device) {
  void* payload = nullptr;
  find_range(device, handle, &payload);
  return static_cast<Buffer*>(payload);
}

Handle take_from_pool(uint64_t bytes, int32_t device) {
  Buffer*& pool = memories[device].pool;
  if (!pool) {
    uint64_t usable;
    if (usable_memory(device, &usable) != 0 || !(pool = new_buffer(usable, device))) return 0;
    create_pool_list(device, pool->first, usable);
  }
  return take_pool_block(device, bytes);
}

void empty(Staging& staging, int32_t device) {
  const TimeLimit limit(device, seconds_for(staging.bytes, device));
  if (staging.object) backend::unwrap(staging.object, device);
  serv::free(staging.host);
  staging = {};
}

}  // namespace

int32_t usable_memory(int32_t device, uint64_t* bytes) {
  std::atomic<uint64_t>& installed = memories[device].installed;
  if (installed == 0) {
    DeviceInfo info;
    if (device_info(&info, device) != 0) return -1;
    installed = info.memory;
  }
  const uint64_t kib = std::min<uint64_t>(memory_limit(device), UINT64_MAX / 1024);  // no limit is all ones
  *bytes = std::min(installed * 3 / 4, kib * 1024);
  return 0;
}

int32_t allocate(Handle* handle, uint64_t size, uint64_t count, int32_t device) {
  if (!handle) return -1;
  *handle = 0;
  uint64_t bytes;
  if (!is_running_card(device) || __builtin_mul_overflow(size, count, &bytes)) return -1;
  if (memory_limit(device) != no_limit) *handle = take_from_pool(bytes, device);
  else if (const Buffer* b = is_element_size(size) ? new_buffer(bytes, device) : nullptr) *handle = b->first;
  return *handle ? 0 : -1;
}

int32_t release(Handle handle, int32_t device) {
  if (!is_running_card(device)) return -1;
  if (handle == 0) return 0;
  Buffer* b = buffer_at(handle, device);
  if (!b || wait(device) != 0) return -1;
  if (b == memories[device].pool) release_pool_block(device, handle);
  else delete_buffer(b, device);
  return 0;
}

int32_t release_pool(int32_t device) {
  if (!memories[device].pool) return 0;
  if (wait(device) != 0) return -1;
  delete_buffer(memories[device].pool, device);
  return 0;
}

void release_all_memory(int32_t device) {
  Memory& memory = memories[device];
  while (memory.buffers) delete_buffer(memory.buffers, device);
  for (Staging& staging : memory.staging) empty(staging, device);
}

Location locate(Handle handle, int32_t device) {
  const Buffer* b = buffer_at(handle, device);
  return b ? Location{b->object, handle - b->first, b->first + b->bytes - handle} : Location{};
}

int32_t staging_buffer(void** host, backend::Object* buffer, uint64_t bytes, int32_t to_device,
                       int32_t device) {
  if (device < 0 || device >= table_size) return -1;
  Staging& staging = memories[device].staging[to_device ? ToDevice : ToHost];
  if (staging.bytes < bytes) {
    empty(staging, device);
    staging.bytes = whole_units(bytes, 4096);
    staging.host = serv::malloc(staging.bytes, 4096);
    if (staging.host) {
      const TimeLimit limit(device, seconds_for(staging.bytes, device));
      staging.object = backend::wrap(staging.host, staging.bytes, device);
    }
    if (!staging.object) {
      empty(staging, device);
      return -1;
    }
  }
  *host = staging.host, *buffer = staging.object;
  return 0;
}

// A card that could not be ended may still reach its own.
void release_large_staging() {
  for (int32_t device = 1; device < table_size; ++device) {
    if (!is_running_card(device)) continue;
    for (Staging& staging : memories[device].staging)
      if (staging.bytes > strip_bytes) empty(staging, device);
  }
}

int32_t register_memory(const void*, uint64_t, int32_t) { return 0; }
int32_t unregister_memory(const void*, int32_t) { return 0; }
int32_t look_up_registered() { return -1; }

}  // namespace offload
