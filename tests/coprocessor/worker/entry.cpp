// The entry of the worker library: reads a message and calls the worker that it names.
#include <chrono>
#include <cstdio>
#include <map>
#include <string>

#include "coprocessor/protocol.hpp"
#include "worker.hpp"

namespace coprocessor {
namespace {

using std::int32_t;

// A static inside a function exists from its first use. The Worker constants of other files
// register during static initialization, whose order across files is open, so a plain global might
// not exist yet.
std::map<std::string, std::function<void(const Task&)>>& workers() {
  static std::map<std::string, std::function<void(const Task&)>> all;
  return all;
}

// Time state 1 adds a task's time, 2 starts the sum anew with that task, 0 leaves it alone.
// Operation 7 reads it.
double seconds_in_tasks = 0;

// A name has 256 bytes. The null demanded in the last one makes sure that the string ends inside
// the field.
std::string name_at(const Task& message, std::size_t byte) {
  require(message.at<char>(byte + 255) == '\0', "a name without an end");
  return &message.arguments[byte];
}

void call_worker(const Task& message, std::span<const Region> buffers) {
  const int32_t length = message.at<int32_t>(4), timing = message.at<int32_t>(31280);
  require(length >= 0 && length < 30000 && timing >= 0 && timing <= 2, "a wrong length or time state");
  // The name fills bytes 8 to 263 and the arguments follow, with room for 30000 bytes up to 30264,
  // where the offsets start. Reading the time state at 31280 has already shown that the message
  // reaches beyond them.
  Task task{message.arguments.subspan(264, length), {}};
  for (const Region& buffer : buffers) {
    // The number of handles so far is the index of this buffer's offset: the third one's is at
    // 30264 + 16.
    const auto offset = message.at<std::uint64_t>(30264 + 8 * task.handles.size());
    // This also keeps the subtraction below from wrapping around.
    require(offset < buffer.bytes, "an offset outside its buffer");
    task.handles.emplace_back(reinterpret_cast<char*>(buffer.address + offset), buffer.bytes - offset);
  }
  const auto worker = workers().find(name_at(message, 8));
  require(worker != workers().end(), "an unknown worker");
  const auto start = std::chrono::steady_clock::now();
  worker->second(task);
  if (timing == 2) seconds_in_tasks = 0;
  if (timing != 0)
    seconds_in_tasks += std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void obey(const Task& message, std::span<const Region> buffers, char* answer) {
  switch (message.at<int32_t>(0)) {
    case 0: return;
    case 1: return call_worker(message, buffers);
    case 6:
      return require(message.at<int32_t>(4) >= 1 && message.at<int32_t>(4) < message.at<int32_t>(8),
                     "a wrong device number");
    case 7:
      require(name_at(message, 4) == "ueaa_prv_query_device_time_worker", "an unknown query");
      std::memcpy(answer, &seconds_in_tasks, sizeof seconds_in_tasks);
      return;
    default: require(false, "an unknown operation");
  }
}

// The simulated card keeps its few real threads.
const Worker threading("configure_device_threading_worker", 1028, 0, [](const Task& task) {
  // The wrapper in Worker's constructor has checked the size of 1028 first, so the searched bytes
  // exist.
  require(std::memchr(task.arguments.data(), '\0', 1024), "a setting without an end");
});

}  // namespace

Worker::Worker(const char* name, std::size_t argument_bytes, std::size_t handles,
               std::function<void(const Task&)> run) {
  // The closure copies the sizes and the function, as it outlives the constructor. Since it checks
  // before it runs, a worker may count on its handles' number.
  workers()[name] = [=](const Task& task) {
    require(task.arguments.size() == argument_bytes && task.handles.size() == handles,
            "a wrong number of bytes or handles");
    run(task);
  };
}

// An empty message is a task that the runtime skips.
extern "C" void ueaa_prv_card_invoke(const Region* buffers, std::uint64_t count, const char* message,
                                     std::uint64_t bytes, Outcome* outcome) {
  // No exception may leave through the C interface; its text goes to the host, cut to the size of
  // the field.
  try {
    if (bytes > 0) obey({{message, bytes}, {}}, {buffers, count}, outcome->answer);
  } catch (const std::exception& e) {
    std::snprintf(outcome->complaint, sizeof outcome->complaint, "%s", e.what());
  }
}

}  // namespace coprocessor
