// Who gets how much of a call. A device with an explicit fraction gets that. The automatic ones share the
// rest R of the work W so that all finish together: a card of rate p needs share W / p + T, with the time T
// of its transfers, and the host of rate p0 needs share W / p0. With S the sum of their rates,
//
//     a card's share = p (R W - T p0) / (W S),
//
// or 0 when the host alone would be done before the data has arrived. Without the host, T drops out.
#include <algorithm>
#include <cmath>

#include "offload/frame.hpp"
#include "serv/sets.hpp"

namespace offload {
namespace {

struct Bandwidth {
  uint64_t bytes;
  double per_second;
};
constexpr Bandwidth bandwidths[] = {{0, 0},
                                    {1 << 10, 1.0e7},
                                    {1 << 11, 3.0e7},
                                    {1 << 12, 4.0e7},
                                    {1 << 13, 9.0e7},
                                    {1 << 14, 1.7e8},
                                    {1 << 15, 3.2e8},
                                    {1 << 16, 5.9e8},
                                    {1 << 17, 1.03e9},
                                    {1 << 18, 1.65e9},
                                    {1 << 19, 2.35e9},
                                    {1 << 20, 2.97e9},
                                    {1 << 21, 3.52e9},
                                    {1 << 22, 3.85e9},
                                    {1 << 23, 3.92e9},
                                    {1 << 24, 3.89e9},
                                    {1 << 25, 3.64e9},
                                    {1 << 26, 3.69e9},
                                    {1 << 27, 3.70e9},
                                    {UINT64_MAX, 4.0e9}};
constexpr double packing_bandwidth = 4e9;

}  // namespace

double transfer_time(int32_t, uint64_t bytes, int32_t packed) {
  if (bytes == 0) return 0;
  if (bytes == UINT64_MAX) return INFINITY;
  const Bandwidth* low = bandwidths;
  while (low[1].bytes <= bytes) ++low;
  const double t = double(bytes - low->bytes) / double(low[1].bytes - low->bytes);
  const double bandwidth = (1 - t) * low->per_second + t * low[1].per_second;
  return double(bytes) / bandwidth + (packed ? 0 : double(bytes) / packing_bandwidth);
}

double time_to_move(double doubles) {
  return doubles > 0 ? transfer_time(1, uint64_t(std::min(sizeof(double) * doubles, 0x1p63)), false) : 0;
}

idx running_cards() {
  idx count = 0;
  for (int32_t device = 1; device <= card_count(); ++device) count += is_running_card(device);
  return count;
}

double peak_rate(int32_t device, int32_t single, int32_t threads) {
  if (single != 0 && single != 1) return 0;
  if (threads == -1) threads = thread_count(device);
  const int flops_a_cycle = (device == 0 && serv::cpu_detect() == Code::Avx ? 8 : 4) * (single ? 2 : 1);
  return frequency(device) * threads * flops_a_cycle;
}

void calculate_shares(int32_t limit, const int32_t* enabled, const double* rates, double* shares,
                      double flops, double transfer_seconds) {
  int32_t by_rate[table_size], count = 0;  // the fastest first, equal ones in their order
  for (int32_t device = 0; device < table_size; ++device) {
    if (!enabled[device] || fraction(device) == 0) continue;
    int32_t place = count++;
    for (; place > 0 && rates[by_rate[place - 1]] < rates[device]; --place)
      by_rate[place] = by_rate[place - 1];
    by_rate[place] = device;
  }

  int32_t cards[table_size], automatic_cards = 0;
  bool with_host = false;
  double rest = 1, all_rates = 0;
  for (int32_t i = 0; i < std::min(count, limit); ++i) {
    const int32_t device = by_rate[i];
    if (const double given = fraction(device); given != automatic) {
      shares[device] = given, rest -= given;
      continue;
    }
    all_rates += rates[device];
    if (device == 0) with_host = true;
    else cards[automatic_cards++] = device;
  }

  const double beyond_transfer = with_host ? rest * flops - transfer_seconds * rates[0] : 0;
  double to_cards = 0;
  for (int32_t i = 0; i < automatic_cards; ++i) {
    const double rate = rates[cards[i]];
    double& share = shares[cards[i]];
    if (!(rate > 0)) share = 0;
    else if (!with_host) share = rate * rest / all_rates;
    else share = beyond_transfer > 0 ? rate * beyond_transfer / (flops * all_rates) : 0;
    to_cards += share;
  }
  if (with_host) shares[0] = rest - to_cards;
}

Shares Estimate::shares(double transfer_seconds) const {
  int32_t enabled[table_size]{};
  double rates[table_size]{};
  for (int32_t device = 0; device <= card_count(); ++device) {
    rates[device] = device == 0 ? peak_rate(0, 0, int32_t(max<idx>(host_threads, 0))) * host_efficiency
                                : peak_rate(device, 0, -1) * card_efficiency;
    enabled[device] = rates[device] > 0 && (device == 0 || is_running_card(device));
  }
  Shares result{};
  calculate_shares(int32_t(participants), enabled, rates, result.data(), flops, transfer_seconds);
  return result;
}

}  // namespace offload
