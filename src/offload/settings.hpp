// Whether offload is on, and how it is set up. A host may call the setters at any time. Devices are numbered
// as in devices.hpp; variables and reports call device d "card d - 1". Results are 0 or -1.
#pragma once

#include <atomic>

#include "offload/devices.hpp"

namespace offload {

// --- state (state.cpp) ---
// JORV_ORQ_ENABLE, or a store by the host, makes it Requested; the first large call Ready, or Failed for
// good.
enum Status : int32_t { Off = 0, Requested = 1, Ready = 2, Failed = 4 };
extern std::atomic<int32_t> status API("jorv_aa_fw_status");
extern std::atomic<int32_t> failure_is_fatal API("jorv_aa_fw_host_fallback_disabled");
extern std::atomic<int32_t> reserves_cards API("jorv_aa_fw_enable_ysel");

int32_t status_ok() API("jorv_aa_fw_status_ok");
// False when no call would be offloaded. It takes no lock, reads no clock and loads no library.
bool may_be_on();
void read_environment() API("jorv_aa_fw_process_env");  // once, after offload was requested

// One call at a time is offloaded. The lock is not recursive.
int32_t lock() API("jorv_aa_fw_global_lock");
int32_t try_lock() API("jorv_aa_fw_global_trylock");  // 1 when it is busy
int32_t unlock() API("jorv_aa_fw_global_unlock");
int32_t initialize_locked() API("jorv_aa_fw_init_nt");  // 0 when Ready
void finalize_locked() API("jorv_aa_fw_nt_finalize");   // the next large call starts the cards again
void finalize() API("jorv_aa_fw_finalize");

// --- settings (settings.cpp) ---
int32_t card_count() API("jorv_aa_fw_get_device_count");
double frequency(int32_t device) API("jorv_aa_fw_get_device_freq");  // in Hz; 0 when nobody can tell

// A device's fraction of the work; 0 leaves it out. Their sum is kept at 1 at most, and the host is made
// automatic when nobody else would take the rest.
inline constexpr double automatic = -1;
int32_t init_fractions() API("jorv_aa_fw_init_workdivision");
int32_t set_fraction(int32_t device, double fraction) API("jorv_aa_fw_set_workdivision");
double fraction(int32_t device) API("jorv_aa_fw_get_workdivision");

inline constexpr int64_t no_limit = -1;
int32_t init_memory_limits() API("jorv_aa_fw_init_max_memory");
int32_t set_memory_limit(uint64_t kib, int32_t device) API("jorv_aa_fw_set_max_memory");
int64_t memory_limit(int32_t device) API("jorv_aa_fw_get_max_memory");

// How a card runs its threads. It is told so at its start, so these setters are refused once it runs.
struct Threading {
  char setting[1024];  // NAME=value for its OpenMP runtime
  int32_t threads;
};
int32_t get_threading(void* threading, int32_t device) API("jorv_aa_fw_get_device_tp");
int32_t set_threading(const void* threading, int32_t device) API("jorv_aa_fw_set_device_tp");
int32_t thread_count(int32_t device) API("jorv_aa_fw_get_device_num_threads");
int32_t set_thread_count(int32_t count, int32_t device) API("jorv_aa_fw_set_device_num_threads");
int32_t send_threading(int32_t device) API("jorv_aa_fw_configure_device_threading");

// Level 1 reports shares and times, 2 also the bytes moved. The switch silences any level.
int32_t set_report_level(int32_t level) API("jorv_aa_fw_set_offload_report");
int32_t set_report_switch(int32_t on) API("jorv_aa_fw_set_offload_report_enabled");  // the former switch
int32_t report_level() API("jorv_aa_fw_offload_report_level");

// --- the library through which programs take turns on the cards (reservation.cpp) ---
struct Reservation {
  int32_t request;  // 2 for the whole card, 0 for none of it
  char library_part[132];
};
int32_t load_reservation_library(const char* file) API("jorv_aa_fw_load_ysel_lite_lib");
// Without the library each of them succeeds.
using Reserving = int32_t(int32_t count, const int32_t* cards, Reservation* requests, const char* owner);
Reserving reserve API("jorv_aa_fw_prv_YSELReserve");
Reserving end_reservation API("jorv_aa_fw_prv_YSELRelease");
Reserving reserve_partly API("jorv_aa_fw_prv_YSELReservePartial");
Reserving try_reserve API("jorv_aa_fw_prv_YSELTryReserve");

}  // namespace offload
