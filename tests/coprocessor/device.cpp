// The process of one card. This thread serves requests, another runs the tasks in their order; they share the
// buffers without any lock, as a real card's would. It ends when its channel closes.
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <mutex>
#include <thread>

#include "protocol.hpp"
#include "system.hpp"

namespace coprocessor {
namespace {

using namespace std::chrono_literals;

struct Task {
  std::vector<Region> buffers;
  std::vector<char> message;
  std::uint64_t polls;  // until it may start
  Outcome outcome{};
};

// A queue whose first `ended_` tasks have ended and wait to be collected; the one after them is
// running or held.
class Tasks {
 public:
  void add(Task task) {
    const std::lock_guard lock(mutex_);
    tasks_.push_back(std::move(task));
    changed_.notify_all();
  }

  // Needs a task in the queue, which the runtime ensures by asking only while its own list has
  // one.
  std::optional<Outcome> poll(bool wait) {
    std::unique_lock lock(mutex_);
    std::uint64_t& polls = tasks_.front().polls;
    polls = wait || polls == 0 ? 0 : polls - 1;
    changed_.notify_all();
    // The wait is short because this thread also serves transfers; the runtime asks again if
    // nothing has ended.
    if (wait) changed_.wait_for(lock, 1ms, [&] { return ended_ > 0; });
    if (ended_ == 0) return {};
    const Outcome outcome = tasks_.front().outcome;
    tasks_.pop_front(), --ended_;
    return outcome;
  }

  [[noreturn]] void run(Entry* entry) {
    for (std::unique_lock lock(mutex_);; ++ended_, changed_.notify_all()) {
      changed_.wait(lock, [&] { return ended_ < tasks_.size(); });
      // The reference outlives the unlocking: adding at the back and removing ended tasks at the
      // front leave other elements of a deque in place.
      Task& t = tasks_[ended_];
      changed_.wait_for(lock, 2ms, [&] { return t.polls == 0; });
      // Without the lock, so that new requests are served while the worker computes.
      lock.unlock();
      entry(t.buffers.data(), t.buffers.size(), t.message.data(), t.message.size(), &t.outcome);
      lock.lock();
    }
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Task> tasks_;
  std::size_t ended_ = 0;  // the first so many
};

// False ends the process: the channel has failed or the request is of no known kind.
bool serve(const Channel& host, const Request& r, Tasks& tasks, bool has_entry) {
  const auto answer = [&](std::uint64_t value) { return host.send(&value, sizeof value); };
  void* memory = reinterpret_cast<void*>(r.address);
  switch (r.kind) {
    case Request::Greet: return answer(has_entry);
    case Request::Allocate:
      // Bytes of 0xFF make NaN, so a result computed from memory that was not written shows.
      if ((memory = std::malloc(r.bytes))) std::memset(memory, 0xFF, r.bytes);
      return answer(reinterpret_cast<std::uint64_t>(memory));
    case Request::Free: return std::free(memory), answer(1);
    case Request::Write: return host.receive(memory, r.bytes) && answer(1);
    case Request::Read: return answer(1) && host.send(memory, r.bytes);
    case Request::Run: {
      Task task{std::vector<Region>(r.count), std::vector<char>(r.bytes), r.polls};
      if (!host.receive(task.buffers.data(), r.count * sizeof(Region)) ||
          !host.receive(task.message.data(), r.bytes))
        return false;
      return tasks.add(std::move(task)), answer(1);
    }
    case Request::Poll:
    case Request::Wait: {
      const std::optional<Outcome> outcome = tasks.poll(r.kind == Request::Wait);
      // The outcome follows an answer of 1 alone, just as Call::ask() expects it.
      return answer(outcome.has_value()) && (!outcome || host.send(&*outcome, sizeof *outcome));
    }
  }
  return false;
}

}  // namespace
}  // namespace coprocessor

int main(int, char** arguments) {
  using namespace coprocessor;
  remove_openmp_entry();  // a half-written one would abort this process
  auto* entry = reinterpret_cast<Entry*>(load_function(arguments[1], "ueaa_prv_card_invoke"));
  const Channel host = channel_to_host();
  Tasks tasks;
  // Detached, since run() never returns; the process ends without joining it.
  std::thread([&] { tasks.run(entry); }).detach();
  for (Request r; host.receive(&r, sizeof r) && serve(host, r, tasks, entry != nullptr);) {
  }
  remove_openmp_entry();
  // Skips destructors, which would take the queue away from the thread that still uses it.
  std::_Exit(0);  // whatever the task is doing
}
