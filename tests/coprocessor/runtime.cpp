// The runtime in the host's process. It has no thread: each call is a request to a device and its answer.
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <memory>
#include <mutex>
#include <random>
#include <span>
#include <variant>

#include "control.hpp"
#include "protocol.hpp"
#include "system.hpp"

namespace coprocessor {
namespace {

using std::int32_t, std::uint32_t, std::uint64_t;
using Object = uint64_t;
enum Result : int32_t { Success = 0, Error = 1, TimedOut = 9 };
// Engine 2 has the handle 102. Objects are numbered from 1000, so neither 0 nor the function's
// handle is ever found among them.
constexpr Object first_engine = 100, entry_function = 99;

// The number counts the tasks of the device from 1, across its pipelines, so events of one device
// can be compared by it.
struct Event {
  Object pipeline;
  uint64_t task;
};

using Clock = std::chrono::steady_clock;

// A task from its start to the wait that sees its end.
struct Task {
  uint64_t number;
  Clock::time_point earliest_end;
  std::vector<Object> buffers;
  std::span<char> answer;
};

// Shared by the process, its pipelines and its buffers, so it outlives the process's handle.
// `turn` guards the use of the channel; the other fields are under the runtime's mutex.
struct Device {
  int engine;
  std::mutex turn;  // at the channel
  std::optional<Channel> channel;
  bool hangs = false;
  std::condition_variable_any killed;
  uint64_t bytes = 0, tasks_started = 0;
  std::deque<Task> tasks;

  // Called with the runtime's mutex held, and then takes `turn`. ask() never holds both, or the
  // two could block each other. The notification wakes calls that are late or hang.
  void kill() {
    const std::lock_guard lock(turn);
    if (channel) kill_device(*channel);
    channel.reset();
    killed.notify_all();
  }
};

// Pipelines and buffers derive from it for the device, yet the variant tells them apart: a
// pipeline's handle is not accepted where a process is wanted.
struct Process {
  std::shared_ptr<Device> device;
};
struct Pipeline : Process {};
struct Buffer : Process {
  uint64_t bytes, address;
  char* host;  // null for memory of the device
};

// Never destroyed: exit handlers call the runtime.
struct Runtime : Control {
  std::mutex mutex;
  std::map<Object, std::variant<Process, Pipeline, Buffer>> objects;
  Object next_object = 1000;
}& runtime = *new Runtime;

// One call of the runtime. It holds the runtime's mutex, but for the time that it talks to a device.
class Call {
 public:
  struct Failure {};

  // Runs body(call), which ends in a Failure or in success.
  template <class Body>
  static int32_t run(const char* name, Body body) {
    // Constructing the call locks the runtime. The failure is caught while the call still lives,
    // so its counter is raised under the lock.
    Call call(name);
    try {
      body(call);
      return call.result;
    } catch (Failure) {
      ++runtime.counters.failed_calls;
      return Error;
    }
  }
  Result result = Success;

  void note(const std::string& violation) { runtime.violations.push_back(name_ + ": " + violation); }
  void require(bool condition, const char* violation) {
    if (!condition) note(violation), throw Failure{};
  }
  void constants(bool right) { require(right, "a wrong constant"); }

  // Returns a copy, whose pointer keeps the device alive even if another thread destroys the
  // object while the mutex is released.
  template <class T>
  T find(Object object) {
    const auto found = runtime.objects.find(object);
    require(found != runtime.objects.end() && std::holds_alternative<T>(found->second),
            "a null or dead object");
    return std::get<T>(found->second);
  }
  int engine(Object object) {
    // The subtraction is unsigned, so one comparison refuses both sides: handle 99 wraps round to
    // a huge number, and with one engine 101 gives 1, which is too large.
    require(object - first_engine < uint64_t(runtime.setup.engines), "no such engine");
    return int(object - first_engine);
  }

  // Counts the call, and tells whether it is the one to fail.
  bool strikes(Device* device, const std::string& worker = "", int64_t transfer = -1) {
    Setup& setup = runtime.setup;
    // The delay comes before the counting, so calls get their numbers in the order in which their
    // delays end.
    if (device) be_late(*device);
    const bool named = !setup.fault_in.empty() && (setup.fault_in == name_ || setup.fault_in == worker);
    const int64_t call = ++runtime.counters.calls;
    // The count is raised first, so the first call is number 1 and a `fault_at` of 0 picks none.
    // To tear, the number of the transfer is compared instead, and other calls pass -1.
    if ((setup.fault == Fault::Tear ? transfer : call) != setup.fault_at && !named) return false;
    ++runtime.counters.faults;
    if (named) setup.fault_in.clear();
    else setup.fault_at = 0;  // a poll gives its number back, so this one may come again
    if (setup.fault == Fault::Die && device) device->kill();
    if (setup.fault == Fault::Hang && device) device->hangs = true;
    // A hang is not a failure yet: the caller goes on and blocks in need_answer(), or, when it
    // starts a task, records one that will not end.
    return setup.fault != Fault::Hang;
  }
  void count(Device* device = nullptr) {
    if (strikes(device)) throw Failure{};
    if (device) need_answer(*device);
  }
  // Of an engine. While it has no process there is nothing to end the wait for its answer.
  void count_question() {
    const int64_t faults = runtime.counters.faults;
    count();
    // The other faults have thrown by now, so a higher count means a hang. Nobody notifies this
    // variable, but the wait releases the mutex, and other threads can go on.
    if (runtime.counters.faults > faults) std::condition_variable().wait(lock_, [] { return false; });
  }
  // The name is that of a function or of a worker. The delay is cut to whole milliseconds: 0.25
  // seconds are 250.
  Clock::duration lateness(const Device& device, const std::string& name) const {
    const Setup& setup = runtime.setup;
    const bool late =
        !setup.late_in.empty() && name.starts_with(setup.late_in) && device.engine == setup.late_engine;
    return std::chrono::milliseconds(late ? int64_t(1000 * setup.late_seconds) : 0);
  }
  void wait_until(Clock::time_point end, Device& device) {
    // While a process is being created there is no channel yet; without this test its absence
    // would pass for a kill and end the delay at once.
    const bool had_process = device.channel.has_value();
    if (end > Clock::now())
      device.killed.wait_until(lock_, end, [&] { return had_process && !device.channel; });
  }
  void be_late(Device& device) { wait_until(Clock::now() + lateness(device, name_), device); }
  // Returns at once unless the device hangs. Then it releases the mutex until the process is
  // killed, and the call fails in any case.
  void need_answer(Device& device) {
    if (!device.hangs) return;
    device.killed.wait(lock_, [&] { return !device.channel; });
    throw Failure{};
  }

  // `in` gets the bytes that follow an answer other than 0.
  using Bytes = std::span<const char>;
  // One request and its answer, under `turn` so that the bytes of two threads do not mix. Anything
  // the caller learned about shared state before may have changed on return, as the mutex was free
  // meanwhile.
  uint64_t ask(Device& device, const Request& request, std::initializer_list<Bytes> out = {},
               std::span<char> in = {}) {
    uint64_t answer = 0;
    // Must come before the unlocking, since it waits with the runtime's lock.
    need_answer(device);
    lock_.unlock();
    std::unique_lock turn(device.turn);
    const std::optional<Channel>& channel = device.channel;
    bool alive = channel && channel->send(&request, sizeof request);
    for (const Bytes bytes : out) alive = alive && channel->send(bytes.data(), bytes.size());
    // An answer of 0 has no bytes after it; to wait for them would block for good.
    alive = alive && channel->receive(&answer, sizeof answer) &&
            (!answer || channel->receive(in.data(), in.size()));
    // kill() removes the channel, so a device that was killed fails the call without being noted
    // as crashed. A channel that is there but broken means that the process ended by itself.
    const bool crashed = channel && !alive;
    turn.unlock();
    // Locked again before anything is noted or thrown, as run() changes the counters on a failure.
    lock_.lock();
    if (crashed) note("the device has crashed");
    if (!alive) throw Failure{};
    return answer;
  }

  // Between the host's memory and a buffer of a device.
  void transfer(Request::Kind kind, const Buffer& buffer, uint64_t offset, const void* host, uint64_t bytes) {
    require(host && !buffer.host, "not between the host and a device");
    // Compares with what is left after the offset, since a sum could overflow: at offset 90 of 100
    // bytes, 20 bytes are refused because only 10 are left.
    require(bytes > 0 && offset <= buffer.bytes && bytes <= buffer.bytes - offset,
            "a range outside its buffer");
    const bool faulty = strikes(buffer.device.get(), "", ++runtime.counters.transfers);
    // Faults other than a tear move nothing. A torn transfer goes on with half of the bytes, 4 of
    // 9, and fails after they have moved.
    if (faulty && runtime.setup.fault != Fault::Tear) throw Failure{};
    const std::span<char> memory(static_cast<char*>(const_cast<void*>(host)), faulty ? bytes / 2 : bytes);
    const Request request{kind, buffer.address + offset, memory.size()};
    kind == Request::Write ? ask(*buffer.device, request, {memory})
                           : ask(*buffer.device, request, {}, memory);
    if (faulty) throw Failure{};
    (kind == Request::Write ? runtime.counters.bytes_to_device : runtime.counters.bytes_to_host) += bytes;
    // The list keeps a task until a wait collects it, so one that has ended on the device
    // unnoticed still counts.
    runtime.counters.transfers_during_task += !buffer.device->tasks.empty();
  }

 private:
  explicit Call(const char* name) : name_(name) {}
  const std::string name_;
  // Taken when the call is constructed and released when run() returns; ask() and the waits give
  // it up in between.
  std::unique_lock<std::mutex> lock_{runtime.mutex};
};

// Numbers are not reused, so a handle that was destroyed stays dead and find() notes its use.
template <class T>
Object create(T object, int& alive) {
  ++alive;
  runtime.objects.emplace(runtime.next_object, std::move(object));
  return runtime.next_object++;
}

void destroy(Object object, int& alive) { runtime.objects.erase(object), --alive; }

// The name of the worker that a message calls, if it calls one.
std::string worker_of(const char* message) {
  // Copied, because the bytes of a message need not be aligned for an integer. The name starts at
  // byte 8 and may fill its 256 bytes without a final zero.
  int32_t operation;
  std::memcpy(&operation, message, sizeof operation);
  return operation == 1 ? std::string(message + 8, strnlen(message + 8, 256)) : "";
}

// Half of the tasks start at once.
uint64_t polls_to_hold(const Device& device) {
  // Seeded by the setup, the engine and the number of tasks so far, so the choice does not depend
  // on the timing of threads.
  std::seed_seq seed{runtime.setup.seed, unsigned(device.engine), unsigned(device.tasks_started)};
  const auto random = std::mt19937(seed)();
  // An odd number starts the task at once; an even one holds it for 1 to 8 polls. For example 10
  // gives 1 + 5 % 8 = 6.
  return random % 2 ? 0 : 1 + random / 2 % 8;
}

// Needs the outcome of the device's oldest task. The answer goes to the memory named when the task
// was started, which must still be there; its size is 0 if no answer was wanted.
void end_oldest_task(Call& call, Device& device, const Outcome& outcome) {
  const std::span<char> answer = device.tasks.front().answer;
  std::copy_n(outcome.answer, answer.size(), answer.data());
  if (*outcome.complaint) call.note(outcome.complaint);
  device.tasks.pop_front();
}

}  // namespace

extern "C" {

// A thread that was left in a call has written to it before.
Control* coprocessor_control() {
  const std::lock_guard lock(runtime.mutex);
  return &runtime;
}

// --- engines ---

int32_t HULEngineGetCount(int32_t kind, uint32_t* count) {
  return Call::run(__func__, [&](Call& call) {
    call.constants(kind == 4), call.count_question();
    *count = runtime.setup.engines;
  });
}

int32_t HULEngineGetHandle(int32_t kind, uint32_t number, Object* engine) {
  return Call::run(__func__, [&](Call& call) {
    // engine() is called for its check of the range; the result is not needed.
    call.constants(kind == 4), call.engine(first_engine + number), call.count_question();
    *engine = first_engine + number;
  });
}

// The word at byte 1024 tells the engine's number.
int32_t HULEngineGetInfo(Object engine, uint32_t size, char* info) {
  return Call::run(__func__, [&](Call& call) {
    call.constants(size == 5184), call.count_question();
    const auto put = [&](int at, auto value) { std::memcpy(info + at, &value, sizeof value); };
    const Setup& setup = runtime.setup;
    // Fields that are not set below hold 0xFF bytes rather than plausible zeros.
    std::memset(info, 0xFF, size);
    put(1024, call.engine(engine)), put(1032, setup.threads), put(1036, setup.megahertz);
    put(5136, setup.memory), put(5144, setup.memory / 2);
  });
}

// --- processes ---

int32_t HULProcessCreateFromFile(Object engine, const char* file, int32_t argc, void* argv, uint32_t inherit,
                                 void* environment, std::uint8_t proxy, void* root, uint64_t space,
                                 const char* folders, Object* process) {
  return Call::run(__func__, [&](Call& call) {
    call.constants(!argc && !argv && !inherit && !environment && !proxy && !root && !space);
    // The device is made before its process, so that delays and faults can apply to the creation
    // itself.
    const auto device = std::make_shared<Device>(call.engine(engine));
    if (call.strikes(device.get())) throw Call::Failure{};
    runtime.library_folders = folders;
    // Nothing of the host's environment: a device must not offload. Its threads share memory on purpose.
    device->channel = start_device(DEVICE_PROGRAM, file,
                                   {"JORV_NUM_THREADS=" + std::to_string(runtime.setup.real_threads),
                                    "OMP_WAIT_POLICY=passive", "TSAN_OPTIONS=report_bugs=0"});
    // A worker library without its entry answers 0. The process is then killed and no handle is
    // created.
    if (!call.ask(*device, {Request::Greet})) device->kill(), throw Call::Failure{};
    *process = create(Process{device}, runtime.processes);
  });
}

int32_t HULProcessGetFunctionHandles(Object process, uint32_t count, const char* const* names,
                                     Object* function) {
  return Call::run(__func__, [&](Call& call) {
    call.constants(count == 1 && std::strcmp(*names, "ueaa_prv_card_invoke") == 0);
    call.count(call.find<Process>(process).device.get());
    *function = entry_function;
  });
}

int32_t HULProcessDestroy(Object process, int32_t timeout, uint32_t force, void* result, void* reason) {
  return Call::run(__func__, [&](Call& call) {
    call.constants(timeout == 0 && force == 1 && !result && !reason);
    const auto device = call.find<Process>(process).device;
    call.be_late(*device);
    // Killing comes before the handle goes: it ends the waits of other threads that are stuck in
    // calls to this device.
    device->kill();
    // Counted last and without the device: a fault is reported after the destruction, and a
    // hanging device cannot block the call that ends it.
    destroy(process, runtime.processes), call.count();
  });
}

// --- tasks ---

int32_t HULPipelineCreate(Object process, void* cores, uint32_t stack, Object* pipeline) {
  return Call::run(__func__, [&](Call& call) {
    const Process owner = call.find<Process>(process);
    call.constants(!cores && !stack), call.count(owner.device.get());
    *pipeline = create(Pipeline{owner}, runtime.pipelines);
  });
}

int32_t HULPipelineDestroy(Object pipeline) {
  return Call::run(__func__, [&](Call& call) {
    const auto device = call.find<Pipeline>(pipeline).device;
    // The handle is gone before the fault can strike, so a failed call destroys it too.
    destroy(pipeline, runtime.pipelines), call.count(device.get());
  });
}

int32_t HULPipelineRunFunction(Object pipeline, Object function, uint32_t count, const Object* buffers,
                               const int32_t* access, uint32_t n, void* after, const char* message,
                               std::uint16_t length, char* answer, std::uint16_t answer_length, Event* done) {
  return Call::run(__func__, [&](Call& call) {
    const auto device = call.find<Pipeline>(pipeline).device;
    call.constants(function == entry_function && !n && !after && length == 31288 && done);
    // Both arrays must be given if there are buffers, and be null if there are none. An answer is
    // either not wanted or has the full size of the outcome's field.
    call.constants(answer_length == (answer ? sizeof(Outcome::answer) : 0) && !count == !buffers &&
                   !count == !access);
    std::vector<Region> regions;
    for (uint32_t j = 0; j < count; ++j) {
      const Buffer buffer = call.find<Buffer>(buffers[j]);
      call.constants(access[j] == 2),
          call.require(buffer.device == device && !buffer.host, "a foreign buffer");
      regions.push_back({buffer.address, buffer.bytes});
    }
    // Read before the fault is decided, so that a fault can be aimed at the start of a worker by
    // name.
    const std::string worker = worker_of(message);
    if (call.strikes(device.get(), worker)) throw Call::Failure{};
    if (!worker.empty()) {
      ++runtime.counters.tasks[worker];
      runtime.last_worker_message[device->engine].assign(message, message + length);
      // The message has been counted and kept by now; the device gets an empty one.
      if (runtime.setup.skip) length = 0;
    }
    // A hanging device is not asked, as that would block here. The task is recorded all the same,
    // so that the wait for it is what hangs.
    if (!device->hangs)
      call.ask(*device, {Request::Run, 0, length, count, polls_to_hold(*device)},
               {{reinterpret_cast<const char*>(regions.data()), count * sizeof(Region)}, {message, length}});
    *done = {pipeline, ++device->tasks_started};
    // The delay is looked up by the worker's name here, not by this function's, and runs from the
    // start of the task.
    device->tasks.push_back({done->task,
                             Clock::now() + call.lateness(*device, worker),
                             {buffers, buffers + count},
                             {answer, answer_length}});
  });
}

int32_t HULEventWait(uint32_t count, const Event* event, int32_t timeout, uint32_t all, void* how_many,
                     void* which) {
  return Call::run(__func__, [&](Call& call) {
    call.constants(count == 1 && (timeout == -1 || timeout == 0) && all == 1 && !how_many && !which);
    const auto device = call.find<Pipeline>(event->pipeline).device;
    if (call.strikes(device.get())) throw Call::Failure{};
    // Tasks end in their order, so waiting for number 3 collects 1 and 2 first. An event whose
    // task was collected earlier succeeds at once.
    while (!device->tasks.empty() && device->tasks.front().number <= event->task) {
      const bool is_late = Clock::now() < device->tasks.front().earliest_end;
      // A poll neither blocks nor asks here. Once the channel is gone it falls through to ask(),
      // which fails.
      if ((device->hangs || is_late) && device->channel && timeout == 0) return void(call.result = TimedOut);
      call.wait_until(device->tasks.front().earliest_end, *device);
      Outcome outcome;
      const std::span<char> bytes(reinterpret_cast<char*>(&outcome), sizeof outcome);
      // A wait gets its answer within about a millisecond and goes round again if the task still
      // runs. The mutex is free during each request, so other threads can transfer meanwhile.
      if (call.ask(*device, {timeout ? Request::Wait : Request::Poll}, {}, bytes)) {
        end_oldest_task(call, *device, outcome);
      } else if (timeout == 0) {
        --runtime.counters.calls;  // not counted after all
        return void(call.result = TimedOut);
      }
    }
  });
}

// --- buffers ---

int32_t HULBufferCreate(uint64_t bytes, int32_t type, uint32_t flags, const void* data, uint32_t count,
                        const Object* process, Object* buffer) {
  return Call::run(__func__, [&](Call& call) {
    call.constants(bytes > 0 && type == 1 && flags == 0x80 && !data && count == 1);
    const Process owner = call.find<Process>(*process);
    Device& device = *owner.device;
    call.count(&device);
    // `device.bytes` is the sum of the live buffers: with 6 of 8 GiB in use, 3 more are refused
    // without asking. A failed allocation answers 0 and ends the same way.
    const bool fits = bytes <= runtime.setup.memory - device.bytes;
    const uint64_t address = fits ? call.ask(device, {Request::Allocate, 0, bytes}) : 0;
    if (!address) throw Call::Failure{};
    device.bytes += bytes;
    *buffer = create(Buffer{owner, bytes, address, nullptr}, runtime.device_buffers);
  });
}

// Records the host's pointer and asks the device for nothing. The memory remains the caller's and
// must outlive the buffer.
int32_t HULBufferCreateFromMemory(uint64_t bytes, int32_t type, uint32_t flags, char* host, uint32_t count,
                                  const Object* process, Object* buffer) {
  return Call::run(__func__, [&](Call& call) {
    const Process owner = call.find<Process>(*process);
    call.constants(bytes > 0 && type == 1 && flags == 0 && host && count == 1),
        call.count(owner.device.get());
    *buffer = create(Buffer{owner, bytes, 0, host}, runtime.host_buffers);
  });
}

// Checks its arguments and keeps no state: the buffer goes either to the host, written as ~0, or
// to the process of its own device.
int32_t HULBufferSetState(Object buffer, Object process, int32_t state, int32_t move, uint32_t n, void* after,
                          void* done) {
  return Call::run(__func__, [&](Call& call) {
    const auto device = call.find<Buffer>(buffer).device;
    call.constants(process == ~Object{0} ? state == 1
                                         : state == 0 && call.find<Process>(process).device == device);
    call.constants(move == 1 && !n && !after && !done), call.count(device.get());
  });
}

int32_t HULBufferDestroy(Object object) {
  return Call::run(__func__, [&](Call& call) {
    const Buffer buffer = call.find<Buffer>(object);
    Device& device = *buffer.device;
    // A task counts as using its buffers until a wait has collected it, even if it has ended.
    // After the process is killed this no longer matters.
    for (const Task& task : device.tasks)
      call.require(!device.channel || !std::ranges::count(task.buffers, object),
                   "a task still names the buffer");
    // `buffer` is a copy, so its address and size can still be used after the object is erased.
    destroy(object, buffer.host ? runtime.host_buffers : runtime.device_buffers);
    if (buffer.host) *static_cast<volatile char*>(buffer.host);  // the address sanitizer sees if it is gone
    else device.bytes -= buffer.bytes, call.ask(device, {Request::Free, buffer.address});
    call.count(&device);
  });
}

int32_t HULBufferWrite(Object to, uint64_t at, const void* from, uint64_t bytes, int32_t way, uint32_t n,
                       void* after, void* done) {
  return Call::run(__func__, [&](Call& call) {
    call.constants(way == 1 && !n && !after && !done);
    call.transfer(Request::Write, call.find<Buffer>(to), at, from, bytes);
  });
}

int32_t HULBufferRead(Object from, uint64_t at, void* to, uint64_t bytes, int32_t way, uint32_t n,
                      void* after, void* done) {
  return Call::run(__func__, [&](Call& call) {
    call.constants(way == 1 && !n && !after && !done);
    call.transfer(Request::Read, call.find<Buffer>(from), at, to, bytes);
  });
}

int32_t HULBufferCopy(Object to, Object from, uint64_t to_at, uint64_t from_at, uint64_t bytes, int32_t way,
                      uint32_t n, void* after, uint64_t done) {
  return Call::run(__func__, [&](Call& call) {
    call.constants(way == 1 && !n && !after && done == 2);
    Buffer on_host = call.find<Buffer>(from), on_device = call.find<Buffer>(to);
    // The buffer with a host pointer decides the direction. When it is the target, buffers and
    // offsets are swapped together, so that the names below are right for both ways.
    const bool writes = on_host.host;
    if (!writes) std::swap(on_host, on_device), std::swap(from_at, to_at);
    // Two buffers of the device fail here, two of the host in transfer().
    call.require(on_host.host && on_host.device == on_device.device, "a foreign buffer");
    // The host's side is checked here, because transfer() knows the size of the device's buffer
    // alone.
    call.require(from_at <= on_host.bytes && bytes <= on_host.bytes - from_at, "a range outside its buffer");
    call.transfer(writes ? Request::Write : Request::Read, on_device, to_at, on_host.host + from_at, bytes);
  });
}

// --- looked up, but not to be called ---

#define UNUSED(name)                                                               \
  int32_t name() {                                                                 \
    return Call::run(__func__, [](Call& call) { call.require(false, "called"); }); \
  }
// These exist so that looking them up succeeds; a call is noted as a violation under the
// function's own name and returns an error.
UNUSED(HULEventRegisterUserEvent)
UNUSED(HULEventUnregisterUserEvent)
UNUSED(HULResultGetName)

}  // extern "C"
}  // namespace coprocessor
