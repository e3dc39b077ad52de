// The functions that a card runs. They know nothing of the library's sources: they read their arguments by
// byte positions, written out here a second time, and compute with its public routines. A file in this folder
// adds one with
//
//   const Worker scale("scale_worker", 16, 1, [](const Task& task) { ... });
#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <span>
#include <stdexcept>
#include <string_view>
#include <vector>

#include "support/fortran.hpp"

namespace coprocessor {

// Ends the task, and is noted as a violation.
inline void require(bool condition, const char* complaint) {
  if (!condition) throw std::runtime_error(complaint);
}

struct Task {
  std::span<const char> arguments;
  std::vector<std::span<char>> handles;  // each from its place to the end of its buffer

  template <class T>
  T at(std::size_t byte) const {
    require(byte + sizeof(T) <= arguments.size(), "beyond the arguments");
    T value;
    std::memcpy(&value, &arguments[byte], sizeof value);
    return value;
  }
  double real(std::size_t byte) const { return at<double>(byte); }
  // 64 bits in the message, 32 for the public routines.
  int integer(std::size_t byte) const {
    const auto n = at<std::int64_t>(byte);
    require(n == int(n), "an integer out of range");
    return int(n);
  }
  // As a capital.
  char letter(std::size_t byte, std::string_view allowed) const {
    const char capital = at<char>(byte) & ~0x20;
    require(allowed.find(capital) != allowed.npos, "a wrong letter");
    return capital;
  }

  template <class T = double>
  T* array(int handle, std::int64_t count) const {
    const std::span<char> memory = handles.at(handle);
    require(count >= 0 && count * sizeof(T) <= memory.size(), "an array outside its buffer");
    return reinterpret_cast<T*>(memory.data());
  }
  double* matrix(int handle, std::int64_t rows, std::int64_t columns, std::int64_t ld) const {
    require(rows >= 0 && columns >= 0 && ld >= rows && ld >= 1, "a wrong shape");
    return array(handle, rows && columns ? (columns - 1) * ld + rows : 0);
  }
};

struct Worker {
  Worker(const char* name, std::size_t argument_bytes, std::size_t handles,
         std::function<void(const Task&)> run);
};

}  // namespace coprocessor
