// All that the simulation asks of the operating system.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace coprocessor {

// A stream of bytes between the runtime and one device's process. Both calls are false once the other end is
// gone.
struct Channel {
  std::intptr_t end, process;

  bool send(const void* bytes, std::size_t count) const;
  bool receive(void* bytes, std::size_t count) const;
};

// Runs `program library` with only these variables ("NAME=value").
std::optional<Channel> start_device(std::string program, std::string library,
                                    std::vector<std::string> variables);
void kill_device(const Channel& channel);  // and closes the channel

// In the device's process.
Channel channel_to_host();
void* load_function(const char* library, const char* name);  // or null
// What OpenMP has noted for this process id, also for a former process.
void remove_openmp_entry();

}  // namespace coprocessor
