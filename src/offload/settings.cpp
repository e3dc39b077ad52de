// Fractions of the work, memory limits, the cards' threads and the level of the report.
#include "offload/settings.hpp"

#include <cstdio>
#include <cstring>

#include "serv/services.hpp"
#include "serv/utilities.hpp"

namespace offload {

std::atomic<double> fractions[table_size] API("jorv_aa_offload_factors");
std::atomic<double> explicit_sum API("jorv_aa_offload_factors_sum");
std::atomic<int32_t> automatic_count API("jorv_aa_num_auto_devs");
std::atomic<int32_t> have_fractions API("jorv_aa_offload_factors_initialized");
std::atomic<int64_t> limits[table_size + 1] API("jorv_aa_max_memory");
std::atomic<int32_t> have_limits API("jorv_aa_max_memory_initialized");

namespace {

constinit std::atomic<int32_t> level = 0, report_is_on = 1;

static_assert(sizeof(Threading) == 1028);

// The card's record, at first with all its processors but the first and the last three. Null when the card
// tells nothing about itself.
Threading* threading_of(int32_t device) {
  static constinit Threading records[table_size]{};
  static constinit std::atomic<bool> filled[table_size]{};
  if (device < 1 || device > most_cards) return nullptr;
  Threading& record = records[device];
  if (!filled[device]) {
    DeviceInfo info;
    if (device_info(&info, device) != 0) return nullptr;
    serv::lock();
    if (!filled[device]) {
      record.threads = info.threads - 4;
      std::snprintf(record.setting, sizeof record.setting,
                    "KMP_AFFINITY=explicit,proclist=[%d-%d:1],granularity=fine", 1, record.threads);
      filled[device] = true;
    }
    serv::unlock();
  }
  return &record;
}

Threading* changeable_threading_of(int32_t device) {
  return status == Off || status == Requested ? threading_of(device) : nullptr;
}

}  // namespace

int32_t card_count() { return device_count() - 1; }

double frequency(int32_t device) {
  static constinit std::atomic<double> known[table_size]{};
  if (known[device] != 0) return known[device];
  if (device == 0) return known[0] = serv::get_max_cpu_frequency() * 1e9;
  DeviceInfo info;
  return device_info(&info, device) == 0 ? known[device] = info.hertz : 0;
}

int32_t init_fractions() {
  if (have_fractions) return 0;
  for (int32_t device = 0; device <= card_count(); ++device) fractions[device] = automatic;
  automatic_count = card_count() + 1, explicit_sum = 0;
  have_fractions = 1;
  return 0;
}

int32_t set_fraction(int32_t device, double x) {
  const double old = fraction(device);
  double sum = explicit_sum - (old == automatic ? 0 : old);
  int32_t automatics = automatic_count - (old == automatic);
  if (x == automatic) {
    ++automatics;
  } else if (x == 1) {  // all the work: the others lose their fractions
    automatics = -1, sum = 1;
    for (int32_t other = 0; other <= card_count(); ++other)
      if (fractions[other] != 0) fractions[other] = automatic, ++automatics;
  } else {
    if (x + sum > 1) x = 1 - sum;
    sum += x;
  }
  fractions[device] = x;
  if (automatics == 0 && sum < 1) fractions[0] = automatic, automatics = 1;
  automatic_count = automatics, explicit_sum = sum;
  return 0;
}

double fraction(int32_t device) {
  init_fractions();
  return fractions[device].load();
}

int32_t init_memory_limits() {
  if (have_limits) return 0;
  for (int32_t device = 0; device <= card_count(); ++device) limits[device] = no_limit;
  have_limits = 1;
  return 0;
}

int32_t set_memory_limit(uint64_t kib, int32_t device) {
  init_memory_limits();
  limits[device] = int64_t(kib);
  return 0;
}

int64_t memory_limit(int32_t device) {
  init_memory_limits();
  read_environment();
  return limits[device];
}

int32_t get_threading(void* threading, int32_t device) {
  const Threading* record = threading_of(device);
  if (!record) return -1;
  std::memmove(threading, record, sizeof *record);
  return 0;
}

int32_t set_threading(const void* threading, int32_t device) {
  Threading* record = changeable_threading_of(device);
  if (!record) return -1;
  std::memmove(record, threading, sizeof *record);
  return 0;
}

int32_t thread_count(int32_t device) {
  if (device == 0) return serv::get_ncpus() * serv::get_ncorespercpu();
  const Threading* record = threading_of(device);
  return record ? record->threads : -1;
}

int32_t set_thread_count(int32_t count, int32_t device) {
  Threading* record = changeable_threading_of(device);
  if (!record) return -1;
  record->threads = count;
  return 0;
}

int32_t send_threading(int32_t device) {
  const Threading* record = threading_of(device);
  if (!record || invoke("configure_device_threading_worker", record, sizeof *record, nullptr, 0, device) != 0)
    return -1;
  limit_task(device, 0);
  return wait(device) == 0 ? 0 : -1;
}

int32_t set_report_level(int32_t new_level) {
  if (new_level < 0 || new_level > 2) return -1;
  level = new_level;
  set_device_time_enabled(new_level > 0);
  return 0;
}

int32_t set_report_switch(int32_t on) { return report_is_on.exchange(on != 0); }
int32_t report_level() { return report_is_on ? level.load() : 0; }

}  // namespace offload
