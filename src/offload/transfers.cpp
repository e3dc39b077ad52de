// Blocks of matrices between the host and a card. The runtime moves only contiguous bytes, so a block travels
// with the gaps between its columns as they are on the card, and is packed or unpacked on the host.
#include <algorithm>
#include <cstring>

#include "base/letters.hpp"
#include "offload/frame.hpp"
#include "offload/inside.hpp"
#include "offload/patience.hpp"
#include "trans/trans.hpp"

namespace offload {
namespace {

constinit uint64_t moved[table_size][2]{};

// A block as it lies on the card.
struct Block {
  uint64_t rows, cols;
  Handle handle;
  uint64_t ld, size;
  int32_t device;

  bool valid(const void* host) const {
    return is_running_card(device) && handle && host && is_element_size(size);
  }
  bool contiguous_with(uint64_t host_ld) const { return rows == ld && host_ld == ld; }
  bool fits(uint64_t room) const {
    uint64_t elements;
    return !__builtin_mul_overflow(cols, ld, &elements) && elements <= room / size;
  }
  uint64_t extent() const { return ((cols - 1) * ld + rows) * size; }  // up to its last element
  Block columns(uint64_t from, uint64_t count) const {
    return {rows, count, handle + from * ld * size, ld, size, device};
  }
};

enum Way {
  Direct,  // no packing
  Staged,  // the runtime reads or writes the staging buffer as any memory; the gaps are kept
  Copied   // the runtime copies between two of its buffers
};

// A large block goes through the staging buffer in strips of whole columns. Only a result that must arrive
// all or not at all is one strip.
enum Strips { Many, One };

// Moves `bytes` between the card and the host's memory, which is `staging` unless the way is direct. The card
// is not blamed for the time that the host needs to pack them.
template <class Repack>
bool move(Direction direction, Way way, const Block& b, uint64_t bytes, void* memory, backend::Object staging,
          Repack repack) {
  const auto [buffer, offset, room] = locate(b.handle, b.device);
  const auto in_time = [&](auto call, auto... arguments) {
    const TimeLimit limit(b.device, transfer_time(b.device, bytes, false));
    return call(arguments...) == 0;
  };
  if ((direction == ToHost || way == Staged) &&
      !(way == Copied ? in_time(backend::copy, buffer, offset, staging, 0, bytes, 0)
                      : in_time(backend::read, buffer, offset, memory, bytes)))
    return false;
  if (way != Direct) repack();
  return direction == ToHost || (way == Copied ? in_time(backend::copy, staging, 0, buffer, offset, bytes, 0)
                                               : in_time(backend::write, memory, buffer, offset, bytes));
}

// repack(staging, first, count) fills the staging buffer from so many columns of the host's block, or those
// from it. The columns are the card's.
template <class Repack>
int32_t transfer(Direction direction, Way way, Strips strips, const Block& b, const void* host,
                 Repack repack) {
  if (!b.valid(host)) return -1;
  if (b.rows == 0 || b.cols == 0) return 0;
  const Location all = locate(b.handle, b.device);
  if (!all.buffer || !b.fits(all.bytes_left)) return -1;
  const uint64_t column = std::max<uint64_t>(b.ld, 1) * b.size;
  const uint64_t width =
      way == Direct || strips == One ? b.cols : std::max<uint64_t>(strip_bytes / column, 1);
  for (uint64_t first = 0; first < b.cols; first += width) {
    const Block strip = b.columns(first, std::min(width, b.cols - first));
    const uint64_t bytes = strip.extent();
    void* memory = const_cast<void*>(host);
    backend::Object staging = 0;
    if (way != Direct && staging_buffer(&memory, &staging, bytes, direction == ToDevice, b.device) != 0)
      return -1;
    if (!move(direction, way, strip, bytes, memory, staging, [&] { repack(memory, first, strip.cols); })) {
      distrust(b.device);
      return -1;
    }
  }
  count_bytes_moved(b.rows * b.cols * b.size, b.device, direction);
  return 0;
}

const void* at(const void* block, uint64_t element, uint64_t size) {
  return static_cast<const char*>(block) + element * size;
}
void* at(void* block, uint64_t element, uint64_t size) { return static_cast<char*>(block) + element * size; }

int32_t send(Way packed, const Block& b, const void* from, uint64_t from_ld) {
  return transfer(ToDevice, b.contiguous_with(from_ld) ? Direct : packed, Many, b, from,
                  [&](void* staging, uint64_t first, uint64_t count) {
                    copy_on_host(b.rows, count, staging, b.ld, at(from, first * from_ld, b.size), from_ld,
                                 b.size);
                  });
}

int32_t receive(Way way, Strips strips, const Block& b, void* to, uint64_t to_ld) {
  return transfer(ToHost, way, strips, b, to, [&](const void* staging, uint64_t first, uint64_t count) {
    copy_on_host(b.rows, count, at(to, first * to_ld, b.size), to_ld, staging, b.ld, b.size);
  });
}

// --- the four types of element ---

// Calls body(T{}) with the type that has this number, if there is one.
template <class Body>
void with_type(ElementType type, Body body) {
  switch (type) {
    case Floats: return body(float{});
    case Doubles: return body(double{});
    case ComplexFloats: return body(trans::Complex<float>{});
    case ComplexDoubles: return body(trans::Complex<double>{});
  }
}

uint64_t size_of(ElementType type) {
  uint64_t size = 0;
  with_type(type, [&](auto element) { size = sizeof element; });
  return size;
}

template <class T>
T factor(const void* given, int otherwise) {
  if (given) return *static_cast<const T*>(given);
  if constexpr (std::is_floating_point_v<T>) return T(otherwise);
  else return {decltype(T::re)(otherwise), 0};
}

bool equals(const void* given, int otherwise, int value, ElementType type) {
  bool same = false;
  with_type(type, [&]<class T>(T) {
    const T x = factor<T>(given, otherwise);
    if constexpr (std::is_floating_point_v<T>) same = x == value;
    else same = x.re == value && x.im == 0;
  });
  return same;
}
bool alpha_is(int value, const void* alpha, ElementType type) { return equals(alpha, 1, value, type); }
bool beta_is(int value, const void* beta, ElementType type) { return equals(beta, 0, value, type); }

bool transposes(char op) { return is_any(op, "TC"); }

}  // namespace

int32_t copy_on_host(uint64_t rows, uint64_t cols, void* to, uint64_t to_ld, const void* from,
                     uint64_t from_ld, uint64_t size) {
  if (!is_element_size(size)) return -1;
  for (uint64_t j = 0; j < cols; ++j)
    std::memcpy(static_cast<char*>(to) + j * to_ld * size,
                static_cast<const char*>(from) + j * from_ld * size, rows * size);
  return 0;
}

int32_t copy_op_on_host(char op, uint64_t rows, uint64_t cols, const void* alpha, const void* from,
                        uint64_t from_ld, const void* beta, void* to, uint64_t to_ld, ElementType type) {
  op = is_any(op, "TCR") ? upper(op) : 'N';
  const idx m = transposes(op) ? cols : rows, n = transposes(op) ? rows : cols;
  with_type(type, [&]<class T>(T) {
    const T *a = static_cast<const T*>(from), x = factor<T>(alpha, 1), y = factor<T>(beta, 0);
    T* b = static_cast<T*>(to);
    if (!alpha_is(0, alpha, type)) {
      if (beta_is(0, beta, type)) trans::omatcopy('C', op, rows, cols, x, a, from_ld, b, to_ld);
      else trans::omatadd('C', op, 'N', m, n, x, a, from_ld, y, b, to_ld, b, to_ld);
    } else if (beta_is(0, beta, type)) {
      for (idx j = 0; j < n; ++j) std::memset(b + j * to_ld, 0, m * sizeof(T));
    } else if (!beta_is(1, beta, type)) {
      trans::imatcopy('C', 'N', m, n, y, b, to_ld, to_ld);
    }
  });
  return 0;
}

int32_t write(uint64_t rows, uint64_t cols, const void* from, uint64_t from_ld, Handle to, uint64_t to_ld,
              uint64_t size, int32_t device) {
  return send(Staged, {rows, cols, to, to_ld, size, device}, from, from_ld);
}

int32_t copy(uint64_t rows, uint64_t cols, const void* from, uint64_t from_ld, Handle to, uint64_t to_ld,
             uint64_t size, int32_t device) {
  return send(Copied, {rows, cols, to, to_ld, size, device}, from, from_ld);
}

int32_t read(uint64_t rows, uint64_t cols, Handle from, uint64_t from_ld, void* to, uint64_t to_ld,
             uint64_t size, int32_t device) {
  const Block b{rows, cols, from, from_ld, size, device};
  return receive(b.contiguous_with(to_ld) ? Direct : Staged, Many, b, to, to_ld);
}

int32_t read_or_keep(uint64_t rows, uint64_t cols, Handle from, uint64_t from_ld, void* to, uint64_t to_ld,
                     uint64_t size, int32_t device) {
  return receive(Staged, One, {rows, cols, from, from_ld, size, device}, to, to_ld);
}

int32_t copy_op(char op, uint64_t rows, uint64_t cols, const void* alpha, const void* from, uint64_t from_ld,
                Handle to, uint64_t to_ld, ElementType type, int32_t device) {
  if (from_ld == 0 || to_ld == 0) return -1;
  const Block b{transposes(op) ? cols : rows, transposes(op) ? rows : cols, to, to_ld, size_of(type), device};
  const bool turns = transposes(op),
             direct = is(op, 'N') && b.contiguous_with(from_ld) && alpha_is(1, alpha, type);
  return transfer(ToDevice, direct ? Direct : Copied, Many, b, from,
                  [&](void* staging, uint64_t first, uint64_t count) {
                    copy_op_on_host(op, turns ? count : rows, turns ? cols : count, alpha,
                                    at(from, turns ? first : first * from_ld, b.size), from_ld, nullptr,
                                    staging, to_ld, type);
                  });
}

int32_t read_op(char op, uint64_t rows, uint64_t cols, const void* alpha, Handle from, uint64_t from_ld,
                const void* beta, void* to, uint64_t to_ld, ElementType type, int32_t device) {
  const Block b{rows, cols, from, from_ld, size_of(type), device};
  if (!b.valid(to) || from_ld == 0 || to_ld == 0) return -1;
  const auto merge = [&](const void* staging, uint64_t first, uint64_t count) {
    return copy_op_on_host(op, rows, count, alpha, staging, from_ld, beta,
                           at(to, transposes(op) ? first : first * to_ld, b.size), to_ld, type);
  };
  if (alpha_is(0, alpha, type)) return merge(nullptr, 0, cols);
  const bool direct =
      is(op, 'N') && b.contiguous_with(to_ld) && alpha_is(1, alpha, type) && beta_is(0, beta, type);
  // What has been added once cannot be added again.
  return transfer(ToHost, direct ? Direct : Copied, beta_is(0, beta, type) ? Many : One, b, to, merge);
}

void reset_bytes_moved(int32_t device) { moved[device][ToDevice] = moved[device][ToHost] = 0; }
uint64_t bytes_moved(int32_t device, Direction direction) { return moved[device][direction]; }
void count_bytes_moved(uint64_t bytes, int32_t device, Direction direction) {
  moved[device][direction] += bytes;
}

}  // namespace offload
