// What the files of the device layer share among themselves.
#pragma once

#include <bit>

#include "offload/backend.hpp"

namespace offload {

// --- ranges of addresses (ranges.cpp): in whole pages, the first that fits; 0 is none ---
// Each device has a space of handles, whose ranges carry a payload, and perhaps a pool inside one of them.
// Any address inside a range stands for it.
Handle take_range(int32_t device, uint64_t bytes, void* payload) API("jorv_ueaa_virt_allocate");
void release_range(int32_t device, Handle address) API("jorv_ueaa_virt_free");
Handle find_range(int32_t device, Handle address, void** payload) API("jorv_ueaa_virt_lookup");
void create_pool_list(int32_t device, Handle first, uint64_t bytes) API("jorv_ueaa_buff_init");
Handle take_pool_block(int32_t device, uint64_t bytes) API("jorv_ueaa_buff_allocate");
void release_pool_block(int32_t device, Handle address) API("jorv_ueaa_buff_free");
int32_t first_pool_block_is_used(int32_t device) API("jorv_ueaa_buff_is_dirty");
void drop_pool_list(int32_t device);

// 0 when the result would overflow.
inline uint64_t whole_units(uint64_t bytes, uint64_t unit) { return (bytes + unit - 1) / unit * unit; }

// --- memory ---
inline bool is_element_size(uint64_t size) { return size <= 16 && std::has_single_bit(size); }
struct Location {
  backend::Object buffer;  // 0: the handle names no memory
  uint64_t offset, bytes_left;
};
Location locate(Handle handle, int32_t device);
// Host memory that the runtime knows, in which a block is packed. One for each direction; they grow during a
// call, and what is larger than a strip of a transfer is released after it.
inline constexpr uint64_t strip_bytes = 4 << 20;
int32_t staging_buffer(void** host, backend::Object* buffer, uint64_t bytes, int32_t to_device,
                       int32_t device) API("jorv_ueaa_prv_get_temp_buffer");
void release_all_memory(int32_t device);

// --- tasks ---
extern int32_t device_is_busy[table_size] API("ueaa_device_is_busy");
int32_t send_task(void* message, const backend::Object* buffers, uint32_t count, int32_t device)
    API("jorv_ueaa_prv_invoke_task");
int32_t wait_for_task(int32_t device, int32_t blocking) API("jorv_ueaa_prv_sync_task");
// The first and the last task of a process. A card may be greeted again.
void greet(int32_t device, int32_t devices);
void dismiss(int32_t device);

// --- the end (devices.cpp) ---
// Ends the process of a card that has failed, and every call that waits for it. False when the runtime hangs
// in that too.
bool end_process(int32_t device);

}  // namespace offload
