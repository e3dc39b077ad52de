// The frame around one offloaded call, and how its work is divided between the host and the cards.
#pragma once

#include <array>

#include "base/views.hpp"
#include "offload/settings.hpp"
#include "platform/platform.hpp"

namespace offload {

using Shares = std::array<double, table_size>;  // of the work, by device

// What a caller holds from `enter` to `leave`.
struct Context {
  char name[128];
  double seconds, start;
  int32_t entered;
  Shares shares;  // for the report: -1 for a device in use until they are committed
  int32_t reserved_cards, card_numbers[most_cards];
  Reservation reservations[most_cards];
};

// 0: the cards run, and are this call's until it leaves. Otherwise the host must do the work.
int32_t enter(Context* context, const char* routine) API("jorv_aa_fw_enter");
int32_t leave(Context* context) API("jorv_aa_fw_leave");  // prints the report
void commit_shares(Context* context, const double* shares, int32_t count)
    API("jorv_aa_fw_commit_workdivision");
void print_report(const Context* context) API("jorv_aa_fw_print_offload_report");

// if (Frame frame{"DGEMM"}) { the cards may be used }
class Frame {
 public:
  explicit Frame(const char* routine) : open_(enter(&context_, routine) == 0) {}
  ~Frame() {
    if (open_) leave(&context_);
  }
  Frame(const Frame&) = delete;
  Frame& operator=(const Frame&) = delete;

  explicit operator bool() const { return open_; }
  void commit(const Shares& shares) { commit_shares(&context_, shares.data(), card_count() + 1); }

 private:
  const platform::Uncancelled whole_;  // who is cancelled in a call would keep the cards for ever
  Context context_;
  const bool open_;
};

// --- the division of the work (division.cpp) ---
// Flops a second, in double precision or, with `single` = 1, in single. `threads` = -1: the device's own.
double peak_rate(int32_t device, int32_t single, int32_t threads) API("jorv_aa_fw_get_device_peak_flops");
// Seconds between the host and any card, with the packing unless the data is `packed`.
double transfer_time(int32_t device, uint64_t bytes, int32_t packed) API("jorv_aa_fw_get_device_trans_time");
// Writes the shares of the fastest `limit` devices that are enabled and have a fraction other than 0.
void calculate_shares(int32_t limit, const int32_t* enabled, const double* rates, double* shares,
                      double flops, double transfer_seconds) API("jorv_aa_fw_calc_workdivision");

// What a routine expects of a call.
struct Estimate {
  double flops;
  idx participants, host_threads;
  double host_efficiency, card_efficiency;  // as fractions of the peak rates

  // Only devices with a rate above 0 get any, and no card that was abandoned: one thread would do its work.
  Shares shares(double transfer_seconds) const;
};
double time_to_move(double doubles);  // 0 unless there are some
idx running_cards();

}  // namespace offload
