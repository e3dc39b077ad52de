#include "offload/backend.hpp"

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "offload/loading.hpp"
#include "serv/services.hpp"

namespace offload::backend {

// The runtime's functions in the order in which they are looked up: name, thunk, result, parameters,
// arguments. Those that take `n, after` would first wait for n events; `done` would be told of the end.
// clang-format off
#define RUNTIME_FUNCTIONS(F)                                                                                  \
  F(HULEventRegisterUserEvent, huleventregisteruserevent, int32_t, (Event* event), (event))                   \
  F(HULPipelineDestroy, hulpipelinedestroy, int32_t, (Object pipeline), (pipeline))                           \
  F(HULEngineGetInfo, hulenginegetinfo, int32_t, (Object engine, uint32_t size, void* info),                  \
    (engine, size, info))                                                                                     \
  F(HULProcessDestroy, hulprocessdestroy, int32_t,                                                            \
    (Object process, int32_t timeout, uint32_t force, void* result, void* reason),                            \
    (process, timeout, force, result, reason))                                                                \
  F(HULProcessCreateFromFile, hulprocesscreatefromfile, int32_t,                                              \
    (Object engine, const char* file, int32_t argc, void* argv, uint32_t inherit, void* environment,          \
     uint8_t proxy, void* root, uint64_t space, const char* folders, Object* process),                        \
    (engine, file, argc, argv, inherit, environment, proxy, root, space, folders, process))                   \
  F(HULEventUnregisterUserEvent, huleventunregisteruserevent, int32_t, (Event event), (event))                \
  F(HULEventWait, huleventwait, int32_t,                                                                      \
    (uint32_t count, const Event* events, int32_t timeout, uint32_t all, void* how_many, void* which),        \
    (count, events, timeout, all, how_many, which))                                                           \
  F(HULBufferSetState, hulbuffersetstate, int32_t,                                                            \
    (Object buffer, Object process, int32_t state, int32_t move, uint32_t n, void* after, void* done),        \
    (buffer, process, state, move, n, after, done))                                                           \
  F(HULProcessGetFunctionHandles, hulprocessgetfunctionhandles, int32_t,                                      \
    (Object process, uint32_t count, const char* const* names, Object* functions),                            \
    (process, count, names, functions))                                                                       \
  F(HULBufferDestroy, hulbufferdestroy, int32_t, (Object buffer), (buffer))                                   \
  F(HULBufferWrite, hulbufferwrite, int32_t,                                                                  \
    (Object to, uint64_t at, const void* from, uint64_t bytes, int32_t way, uint32_t n, void* after,          \
     void* done),                                                                                             \
    (to, at, from, bytes, way, n, after, done))                                                               \
  F(HULEngineGetCount, hulenginegetcount, int32_t, (int32_t kind, uint32_t* count), (kind, count))            \
  F(HULBufferRead, hulbufferread, int32_t,                                                                    \
    (Object from, uint64_t at, void* to, uint64_t bytes, int32_t way, uint32_t n, void* after, void* done),   \
    (from, at, to, bytes, way, n, after, done))                                                               \
  F(HULPipelineRunFunction, hulpipelinerunfunction, int32_t,                                                  \
    (Object pipeline, Object function, uint32_t count, const Object* buffers, const int32_t* access,          \
     uint32_t n, void* after, const void* message, uint16_t length, void* answer, uint16_t answer_length,     \
     Event* done),                                                                                            \
    (pipeline, function, count, buffers, access, n, after, message, length, answer, answer_length, done))     \
  F(HULResultGetName, hulresultgetname, const char*, (int32_t result), (result))                              \
  F(HULBufferCreate, hulbuffercreate, int32_t,                                                                \
    (uint64_t bytes, int32_t type, uint32_t flags, const void* data, uint32_t count, const Object* processes, \
     Object* buffer),                                                                                         \
    (bytes, type, flags, data, count, processes, buffer))                                                     \
  F(HULBufferCopy, hulbuffercopy, int32_t,                                                                    \
    (Object to, Object from, uint64_t to_at, uint64_t from_at, uint64_t bytes, int32_t way, uint32_t n,       \
     void* after, uint64_t done),                                                                             \
    (to, from, to_at, from_at, bytes, way, n, after, done))                                                   \
  F(HULPipelineCreate, hulpipelinecreate, int32_t,                                                            \
    (Object process, void* cores, uint32_t stack, Object* pipeline), (process, cores, stack, pipeline))       \
  F(HULBufferCreateFromMemory, hulbuffercreatefrommemory, int32_t,                                            \
    (uint64_t bytes, int32_t type, uint32_t flags, void* host, uint32_t count, const Object* processes,       \
     Object* buffer),                                                                                         \
    (bytes, type, flags, host, count, processes, buffer))                                                     \
  F(HULEngineGetHandle, hulenginegethandle, int32_t, (int32_t kind, uint32_t number, Object* engine),         \
    (kind, number, engine))
// clang-format on

#define POINTER_AND_THUNK(Name, thunk, Result, parameters, arguments)         \
  std::atomic<Result(*) parameters> Name##_pointer API("ueaa_prv_fp_" #Name); \
  Result Name parameters API("jorv_ueaa_prv_" #thunk);                        \
  Result Name parameters { return Name##_pointer.load() arguments; }
RUNTIME_FUNCTIONS(POINTER_AND_THUNK)

const char* runtime_file API("backend_lib") = platform::coprocessor_runtime;
extern const int64_t process_size API("sizeof_be_device_t") = sizeof(Process);
static_assert(sizeof(Process) == 40);

Object processes[table_size] API("hul_ueaa_process");
Object pipelines[table_size] API("hul_ueaa_pipeline");
Object entries[table_size] API("ueaa_card_invoke");
Event last_tasks[table_size] API("ueaa_sync_event_card");

namespace {

constexpr int32_t engine_kind = 4, timed_out = 9;

struct EngineRecord {
  char before[1024];
  uint32_t word, unused, threads, megahertz;
  char between[4096];
  uint64_t memory, second_memory;
  char after[32];
};
static_assert(offsetof(EngineRecord, threads) == 1032 && offsetof(EngineRecord, memory) == 5136 &&
              sizeof(EngineRecord) == 5184);

int32_t status(int32_t result) { return result == 0 ? 0 : -1; }

// Whoever takes a process out of its place destroys it.
std::atomic_ref<Object> process_of(int32_t device) { return std::atomic_ref(processes[device]); }

void destroy_process(Object process) {
  if (process) HULProcessDestroy(process, 0, 1, nullptr, nullptr);
}

bool sets_states() {
  static const bool on = [] {
    char text[32];
    return serv::getenv("JORV_ORQ_UEAA_PRV_X_SET_STATE", text, sizeof text) > 0 &&
           std::strcmp(text, "1") == 0;
  }();
  return on;
}

}  // namespace

int32_t init() { return load(runtime_file); }

int32_t load(const char* file) {
  static constinit LibraryLoad runtime;
  return runtime.once(file, [](void* library) {
#define FIND(Name, ...) &&find(library, #Name, "HUL_1.0", Name##_pointer)
    return true RUNTIME_FUNCTIONS(FIND);
  });
}

int32_t engine_count() {
  uint32_t count = 0;
  return HULEngineGetCount(engine_kind, &count) == 0 ? int32_t(std::min<uint32_t>(count, INT32_MAX)) : 0;
}

int32_t engine_info(Engine* info, int32_t number) {
  Object engine;
  EngineRecord r{};
  if (HULEngineGetHandle(engine_kind, number, &engine) || HULEngineGetInfo(engine, sizeof r, &r)) return -1;
  *info = {r.word, r.threads, r.megahertz, r.memory, r.second_memory};
  return 0;
}

Process* new_process() { return static_cast<Process*>(std::malloc(sizeof(Process))); }
void delete_process(Process* process) { std::free(process); }

int32_t start(Process* p, int32_t number, const char* worker, const char* folders) {
  const char* const entry = "ueaa_prv_card_invoke";
  Object engine, process, pipeline;
  *p = {};
  if (HULEngineGetHandle(engine_kind, number, &engine) ||
      HULProcessCreateFromFile(engine, worker, 0, nullptr, 0, nullptr, 0, nullptr, 0, folders, &process))
    return -1;
  p->process = process;
  if (HULProcessGetFunctionHandles(process, 1, &entry, &p->entry) ||
      HULPipelineCreate(process, nullptr, 0, &pipeline)) {
    destroy_process(std::exchange(p->process, 0));
    return -1;
  }
  p->pipeline = pipeline;
  return 0;
}

void assign(const Process* p, int32_t device) {
  process_of(device) = p->process, pipelines[device] = p->pipeline;
  entries[device] = p->entry, last_tasks[device] = p->last_task;
}

void stop(int32_t device) {
  end_pipeline(device);
  end_process(device);
}

void end_pipeline(int32_t device) {
  if (const Object pipeline = std::exchange(pipelines[device], 0)) HULPipelineDestroy(pipeline);
}

void end_process(int32_t device) { destroy_process(process_of(device).exchange(0)); }

bool runs(int32_t device) { return process_of(device) != 0; }

int32_t invoke(const void* message, uint16_t length, const Object* buffers, int32_t count, void* answer,
               int32_t answer_length, int32_t device) {
  if (count < 0 || count > most_buffers) return -1;
  int32_t access[most_buffers];
  std::fill_n(access, count, 2);  // to read and to write
  return status(HULPipelineRunFunction(pipelines[device], entries[device], count, count ? buffers : nullptr,
                                       count ? access : nullptr, 0, nullptr, message, length, answer,
                                       uint16_t(answer_length), &last_tasks[device]));
}

int32_t wait(int32_t timeout, int32_t device) {
  const int32_t result = HULEventWait(1, &last_tasks[device], timeout, 1, nullptr, nullptr);
  return result == timed_out ? still_running : status(result);
}

Object allocate(uint64_t bytes, int32_t device) {
  const Object process = process_of(device);
  Object buffer;
  if (!process || HULBufferCreate(bytes, 1, 0x80, nullptr, 1, &process, &buffer)) return 0;
  if (sets_states() && (HULBufferSetState(buffer, process, 0, 1, 0, nullptr, nullptr) ||
                        HULBufferSetState(buffer, ~Object{0}, 1, 1, 0, nullptr, nullptr))) {
    HULBufferDestroy(buffer);
    return 0;
  }
  return buffer;
}

Object wrap(void* host, uint64_t bytes, int32_t device) {
  const Object process = process_of(device);
  Object buffer;
  if (!process || HULBufferCreateFromMemory(bytes, 1, 0, host, 1, &process, &buffer)) return 0;
  return buffer;
}

int32_t free(Object buffer, int32_t) { return HULBufferDestroy(buffer); }
int32_t unwrap(Object buffer, int32_t) { return HULBufferDestroy(buffer); }

int32_t write(const void* from, Object to, uint64_t offset, uint64_t bytes) {
  return status(HULBufferWrite(to, offset, from, bytes, 1, 0, nullptr, nullptr));
}

int32_t read(Object from, uint64_t offset, void* to, uint64_t bytes) {
  return status(HULBufferRead(from, offset, to, bytes, 1, 0, nullptr, nullptr));
}

int32_t copy(Object from, uint64_t from_offset, Object to, uint64_t to_offset, uint64_t bytes, int32_t mode) {
  return status(HULBufferCopy(to, from, to_offset, from_offset, bytes, 1, 0, nullptr, mode == 0 ? 2 : 1));
}

}  // namespace offload::backend
