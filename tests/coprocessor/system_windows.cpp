/*
 * Runs a device process over a duplex named pipe that it gets as its standard input, where
 * channel_to_host finds it. start_device makes both ends, lets the child inherit one and keeps the
 * other with the process handle. kill_device must follow once per Channel, as it closes both
 * handles.
 */
#include <windows.h>

#include <algorithm>
#include <atomic>

#include "system.hpp"

namespace coprocessor {
namespace {

// Caps a single transfer, so the cast of a larger count to DWORD loses nothing, and sizes the
// pipe's buffers.
constexpr DWORD most_bytes = 1 << 20;

HANDLE handle(std::intptr_t number) { return reinterpret_cast<HANDLE>(number); }
std::intptr_t number(HANDLE handle) { return reinterpret_cast<std::intptr_t>(handle); }

template <class Byte, class Move>
bool move_all(HANDLE end, Byte* bytes, std::size_t count, Move move) {
  // Goes on after short transfers: 2.5 MiB takes at least three calls, of up to 1 MiB each. A call
  // that moves nothing counts as a closed end.
  for (DWORD moved; count > 0; bytes += moved, count -= moved)
    if (!move(end, bytes, DWORD(std::min<std::size_t>(count, most_bytes)), &moved, nullptr) || moved == 0)
      return false;
  return true;
}

// The variables as one text, with those that a program needs to find its libraries.
std::string environment_of(const std::vector<std::string>& variables) {
  std::string all;
  // A null ends each entry and a second one ends the block; that last one is the terminator
  // std::string keeps behind its text.
  for (const std::string& variable : variables) all += variable + '\0';
  for (const std::string kept : {"PATH", "SystemRoot"}) {
    std::string value(32768, '\0');
    // The returned length leaves out the null, so value shrinks to its text. An unset variable
    // gives 0 and becomes an empty entry.
    value.resize(GetEnvironmentVariableA(kept.c_str(), value.data(), DWORD(value.size())));
    all += kept + '=' + value + '\0';
  }
  return all;
}

}  // namespace

bool Channel::send(const void* bytes, std::size_t count) const {
  return move_all(handle(end), static_cast<const char*>(bytes), count, WriteFile);
}

bool Channel::receive(void* bytes, std::size_t count) const {
  return move_all(handle(end), static_cast<char*>(bytes), count, ReadFile);
}

// The channel is a pipe for both directions, and the device's standard input.
std::optional<Channel> start_device(std::string program, std::string library,
                                    std::vector<std::string> variables) {
  static std::atomic<int> pipes;
  // The process id separates simultaneous hosts, the atomic counter the devices of one host, even
  // when several threads start them.
  const std::string name =
      R"(\\.\pipe\card)" + std::to_string(GetCurrentProcessId()) + "." + std::to_string(++pipes);
  // Without security attributes this handle is not inherited, so the device never holds the host's
  // end.
  const HANDLE own = CreateNamedPipeA(name.c_str(), PIPE_ACCESS_DUPLEX, PIPE_TYPE_BYTE, 1, most_bytes,
                                      most_bytes, 0, nullptr);
  if (own == INVALID_HANDLE_VALUE) return {};
  SECURITY_ATTRIBUTES inherited{sizeof inherited, nullptr, TRUE};
  STARTUPINFOA start{};
  start.cb = sizeof start, start.dwFlags = STARTF_USESTDHANDLES;
  start.hStdInput =
      CreateFileA(name.c_str(), GENERIC_READ | GENERIC_WRITE, 0, &inherited, OPEN_EXISTING, 0, nullptr);
  // The first word fills the place of the program's name, so the library is argument 1. The quotes
  // keep a path with spaces whole.
  std::string line = "device \"" + library + '"';
  PROCESS_INFORMATION device;
  const bool started = CreateProcessA(program.c_str(), line.data(), nullptr, nullptr, TRUE, 0,
                                      environment_of(variables).data(), nullptr, &start, &device);
  // The device has its own copy by now. With this one closed, the device's end breaks the pipe and
  // a waiting ReadFile fails.
  CloseHandle(start.hStdInput);
  if (!started) return CloseHandle(own), std::nullopt;
  CloseHandle(device.hThread);
  return Channel{number(own), number(device.hProcess)};
}

void kill_device(const Channel& channel) {
  TerminateProcess(handle(channel.process), 1);
  // TerminateProcess returns before the process is gone.
  WaitForSingleObject(handle(channel.process), INFINITE);
  CloseHandle(handle(channel.process));
  CloseHandle(handle(channel.end));
}

Channel channel_to_host() { return {number(GetStdHandle(STD_INPUT_HANDLE)), 0}; }

void remove_openmp_entry() {}  // it ends with the process

void* load_function(const char* library, const char* name) {
  const HMODULE loaded = LoadLibraryA(library);
  return loaded ? reinterpret_cast<void*>(GetProcAddress(loaded, name)) : nullptr;
}

}  // namespace coprocessor
