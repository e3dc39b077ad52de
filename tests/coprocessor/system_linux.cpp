/*
 * Starts a device process joined to the host by a socket pair, moves bytes over it, and ends it.
 * start_device puts the child's end at a fixed descriptor, so channel_to_host needs no argument to
 * find it. kill_device may run once for a Channel: afterwards the system can give both of its
 * numbers to something else.
 */
#include <dlfcn.h>
#include <signal.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>

#include "system.hpp"

namespace coprocessor {
namespace {

constexpr int device_end = 3;

// Calls move with the bytes done so far until count is reached, as a stream may take or give less
// than asked. Zero means the end of the stream; an interrupted call is tried again.
template <class Move>
bool move_all(std::size_t count, Move move) {
  for (std::size_t done = 0; done < count;)
    if (const ssize_t n = move(done); n > 0) done += n;
    else if (n == 0 || errno != EINTR) return false;
  return true;
}

// OpenMP registers each process in shared memory. A half-written entry would abort the next program that gets
// this process id.
void remove_openmp_entry(std::int64_t process) {
  shm_unlink(("/__KMP_REGISTERED_LIB_" + std::to_string(process) + "_" + std::to_string(getuid())).c_str());
}

}  // namespace

bool Channel::send(const void* bytes, std::size_t count) const {
  return move_all(count, [&](std::size_t done) {
    // Without MSG_NOSIGNAL, sending to a device that has ended would raise SIGPIPE and end this
    // process instead of returning false.
    return ::send(int(end), static_cast<const char*>(bytes) + done, count - done, MSG_NOSIGNAL);
  });
}

bool Channel::receive(void* bytes, std::size_t count) const {
  return move_all(count, [&](std::size_t done) {
    return recv(int(end), static_cast<char*>(bytes) + done, count - done, 0);
  });
}

std::optional<Channel> start_device(std::string program, std::string library,
                                    std::vector<std::string> variables) {
  int ends[2];
  // Close-on-exec keeps these ends out of other spawned devices. The copy that dup2 makes at
  // device_end lacks the flag and so survives.
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return {};
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, ends[1], device_end);
  char* arguments[] = {program.data(), library.data(), nullptr};
  std::vector<char*> environment;
  for (std::string& variable : variables) environment.push_back(variable.data());
  environment.push_back(nullptr);
  pid_t process;
  const int error = posix_spawn(&process, program.c_str(), &actions, nullptr, arguments, environment.data());
  posix_spawn_file_actions_destroy(&actions);
  // While the host held this end too, receive would wait forever after the device's death instead
  // of seeing the end of the stream.
  close(ends[1]);
  if (error != 0) return close(ends[0]), std::nullopt;
  return Channel{ends[0], process};
}

void kill_device(const Channel& channel) {
  kill(pid_t(channel.process), SIGKILL);
  siginfo_t ended;  // the entry goes before the id is free again
  // WNOWAIT leaves the ended process as a zombie, which keeps its id taken until waitpid below.
  waitid(P_PID, id_t(channel.process), &ended, WEXITED | WNOWAIT);
  remove_openmp_entry(std::int64_t(channel.process));
  waitpid(pid_t(channel.process), nullptr, 0);
  close(int(channel.end));
}

Channel channel_to_host() { return {device_end, 0}; }

void remove_openmp_entry() { remove_openmp_entry(getpid()); }

void* load_function(const char* library, const char* name) {
  void* loaded = dlopen(library, RTLD_LAZY);
  return loaded ? dlsym(loaded, name) : nullptr;
}

}  // namespace coprocessor
