// The only code that talks to the coprocessors' runtime, a library that is loaded at the first use.
// Results are 0 or -1; a constructor answers its object, or 0.
#pragma once

#include "offload/devices.hpp"

namespace offload::backend {

using Object = uint64_t;  // of the runtime: an engine, a process, a pipeline, a function or a buffer

// An engine is a coprocessor as the runtime counts them, from 0.
struct Engine {
  uint32_t word, threads, megahertz;
  uint64_t memory, second_memory;
};

struct Event {
  uint64_t words[2];
};

// What runs on one engine.
struct Process {
  Object process, pipeline, entry;
  Event last_task;
};

int32_t init() API("jorv_be_init");
int32_t load(const char* file) API("jorv_ueaa_prv_load_backend_lib");  // tried once
int32_t engine_count() API("jorv_be_device_count");
int32_t engine_info(Engine* info, int32_t engine) API("jorv_be_device_info");

// --- processes ---
Process* new_process() API("jorv_be_device_alloc");
void delete_process(Process* process) API("jorv_be_device_free");
// A failure leaves nothing running. `folders` is where the process looks for libraries.
int32_t start(Process* process, int32_t engine, const char* worker, const char* folders)
    API("jorv_be_device_init");
void assign(const Process* process, int32_t device) API("jorv_be_fill_externs_from_device_struct");
void stop(int32_t device) API("jorv_be_device_fini");  // by these two
void end_pipeline(int32_t device);
// Any thread may do this at any time: it also ends the calls that wait for the card.
void end_process(int32_t device);
bool runs(int32_t device);

// --- tasks ---
inline constexpr int32_t most_buffers = 126, still_running = -2;
int32_t invoke(const void* message, uint16_t length, const Object* buffers, int32_t count, void* answer,
               int32_t answer_length, int32_t device) API("jorv_be_invoke");
int32_t wait(int32_t timeout, int32_t device) API("jorv_be_invoke_sync");  // -1 waits, 0 polls

// --- buffers: the data has moved when a transfer returns ---
Object allocate(uint64_t bytes, int32_t device) API("jorv_be_alloc");
Object wrap(void* host, uint64_t bytes, int32_t device) API("jorv_be_register");
int32_t free(Object buffer, int32_t device) API("jorv_be_free");  // these two: the runtime's own result
int32_t unwrap(Object buffer, int32_t device) API("jorv_be_unregister");
int32_t write(const void* from, Object to, uint64_t offset, uint64_t bytes) API("jorv_be_buf_write");
int32_t read(Object from, uint64_t offset, void* to, uint64_t bytes) API("jorv_be_buf_read");
int32_t copy(Object from, uint64_t from_offset, Object to, uint64_t to_offset, uint64_t bytes, int32_t mode)
    API("jorv_be_buf_copy");

}  // namespace offload::backend
