// A card as the offloaded routines see it: matrices of doubles, and steps that tell whether they succeeded.
#pragma once

#include <initializer_list>
#include <optional>

#include "base/views.hpp"
#include "offload/frame.hpp"

namespace offload {

// The leading dimension of a block on a card: a multiple of 64, but not of 256, whose columns would share
// the sets of its caches.
constexpr idx block_ld(idx rows) {
  const idx ld = round_up(rows, 64);
  return ld % 256 == 0 ? ld + 128 : ld;
}

// A matrix in a card's memory, counted from 1 as Mat is.
struct CardMat {
  Handle handle;
  idx ld;

  CardMat from(idx i, idx j) const { return {handle + sizeof(double) * ((i - 1) + (j - 1) * ld), ld}; }
};

struct Card {
  int32_t device;

  std::optional<double> usable_bytes() const {
    uint64_t bytes;
    return usable_memory(device, &bytes) == 0 ? std::optional(double(bytes)) : std::nullopt;
  }

  // to := op(from), of m x n. What lay between the columns of `to` is lost.
  bool send(Op op, idx m, idx n, CMat from, CardMat to) const {
    if (op == NoTrans) return copy(m, n, from.p, from.ld, to.handle, to.ld, sizeof(double), device) == 0;
    return copy_op('T', n, m, nullptr, from.p, from.ld, to.handle, to.ld, Doubles, device) == 0;
  }
  // to := from + beta to, of m x n. A failure leaves `to` as it was, so that the host can take over.
  bool fetch(idx m, idx n, CardMat from, double beta, DMat to) const {
    if (beta == 0) return read_or_keep(m, n, from.handle, from.ld, to.p, to.ld, sizeof(double), device) == 0;
    return read_op('N', m, n, nullptr, from.handle, from.ld, &beta, to.p, to.ld, Doubles, device) == 0;
  }

  // A task that takes far longer than so many operations should has failed.
  template <class Record>
  bool start(const char* worker, double flops, const Record& record,
             std::initializer_list<Handle> handles) const {
    if (invoke(worker, &record, sizeof record, handles.begin(), int32_t(handles.size()), device) != 0)
      return false;
    limit_task(device, seconds_for(flops));
    return true;
  }
  // Solves, the slowest of the workers, reach an eighth of a card's peak rate.
  double seconds_for(double flops) const { return flops / (0.125 * max(1e9, peak_rate(device, 0, -1))); }
  bool wait() const { return offload::wait(device) == 0; }
};

// Memory on a card. Its destructor waits for the card's task.
class CardBuffer {
 public:
  CardBuffer() = default;
  CardBuffer(const CardBuffer&) = delete;
  CardBuffer& operator=(const CardBuffer&) = delete;
  ~CardBuffer() {
    if (matrix_.handle) release(matrix_.handle, device_);
  }

  // Room for a matrix; only once.
  bool take(Card card, idx ld, idx columns) {
    device_ = card.device, matrix_.ld = ld;
    return allocate(&matrix_.handle, sizeof(double), uint64_t(ld) * columns, device_) == 0;
  }
  Handle handle() const { return matrix_.handle; }
  idx ld() const { return matrix_.ld; }
  operator CardMat() const { return matrix_; }

 private:
  CardMat matrix_{};
  int32_t device_ = 0;
};

}  // namespace offload
