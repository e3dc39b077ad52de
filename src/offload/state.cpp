// From the environment to running cards, and back. Nothing happens before the first large call.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <optional>

#include "base/letters.hpp"
#include "offload/settings.hpp"
#include "platform/platform.hpp"
#include "serv/services.hpp"

namespace offload {

std::atomic<int32_t> status = Off, failure_is_fatal = 0, reserves_cards = 0;
constinit platform::Mutex mutex API("jorv_aa_fw_mutex");

namespace {

constinit std::atomic<bool> environment_was_read = false;

// The value of a variable. One that is too long counts as not set, a malformed one gives no number.
template <int size = 64>
struct Variable {
  char text[size];
  bool is_common = false;

  explicit Variable(const char* name) { serv::getenv(name, text, size); }
  // PREFIX_<card>_SUFFIX, or else PREFIX_SUFFIX, which is common to all cards.
  Variable(const char* prefix, int32_t device, const char* suffix) {
    char name[128];
    std::snprintf(name, sizeof name, "%s_%d_%s", prefix, device - 1, suffix);
    if (serv::getenv(name, text, size) > 0) return;
    std::snprintf(name, sizeof name, "%s_%s", prefix, suffix);
    is_common = serv::getenv(name, text, size) > 0;
  }

  std::optional<int32_t> integer() const {
    char* end;
    const int64_t n = std::strtoll(text, &end, 0);
    if (end == text || *end) return {};
    return int32_t(std::clamp<int64_t>(n, INT32_MIN, INT32_MAX));
  }

  double fraction() const {
    char* end;
    const double x = std::strtod(text, &end);
    return end == text || *end || std::isnan(x) || x < 0 ? automatic : std::min(x, 1.0);
  }

  // A number and perhaps a unit, else MiB; 0 without a number. A negative size is a very large one.
  uint64_t bytes() const {
    char* end;
    const int64_t n = std::strtoll(text, &end, 0);
    const int shift = is(*end, 'K') ? 10 : is(*end, 'G') ? 30 : is(*end, 'T') ? 40 : 20;
    int64_t product;
    return __builtin_mul_overflow(n, int64_t{1} << shift, &product) ? INT64_MAX : product;
  }
};

int32_t integer(const char* name) { return Variable(name).integer().value_or(0); }

bool environment_requests_offload() {
  static const bool requests = integer("JORV_ORQ_ENABLE") != 0;
  return requests;
}

bool read_card_settings(int32_t device) {
  const Variable share("JORV_ORQ", device, "WORKDIVISION");
  const double x = share.fraction();
  set_fraction(device, x > 0 && share.is_common ? x / card_count() : x);

  if (const uint64_t limit = Variable("JORV_ORQ", device, "MAX_MEMORY").bytes())
    set_memory_limit(limit >> 10, device);

  Threading threading;
  if (get_threading(&threading, device) != 0) return false;
  threading.threads = Variable("ORQ", device, "OMP_NUM_THREADS").integer().value_or(threading.threads);
  const Variable<sizeof threading.setting> affinity("ORQ", device, "KMP_AFFINITY");
  if (*affinity.text)
    std::snprintf(threading.setting, sizeof threading.setting, "KMP_AFFINITY=%s", affinity.text);
  return set_threading(&threading, device) == 0;
}

// A handler of the host may call exit in the middle of an offloaded call. The cards' processes then end with
// ours, without a word.
void finalize_at_exit() {
  if (started_by_another_process() || try_lock() != 0) return;
  finalize_locked();
  unlock();
}

bool start_cards() {
  if (serv::libc_is_static() || card_count() < 1 || std::atexit(finalize_at_exit) != 0) return false;
  if (start_devices("libjorv_ao_worker.so") != 0) return false;
  for (int32_t device = 1; device <= card_count(); ++device)
    if (send_threading(device) != 0) return false;
  return true;
}

}  // namespace

int32_t status_ok() { return status != Failed; }

bool may_be_on() {
  const int32_t now = status.load(std::memory_order_relaxed);
  return now == Off ? environment_requests_offload() : now != Failed;
}

void read_environment() {
  if (environment_was_read) return;
  if (environment_requests_offload() && status == Off) status = Requested;
  if (status != Requested && status != Ready) return;
  failure_is_fatal = integer("JORV_ORQ_DISABLE_HOST_FALLBACK");
  init_memory_limits();  // now, before the threads of a team ask for them
  if (card_count() > 0) set_fraction(0, Variable("JORV_HOST_WORKDIVISION").fraction());
  for (int32_t device = 1; device <= card_count(); ++device)
    if (!read_card_settings(device)) return void(status = Failed);
  set_report_level(integer("OFFLOAD_REPORT"));
  reserves_cards = integer("OFFLOAD_ENABLE_YSEL");
  environment_was_read = true;
}

int32_t lock() {
  mutex.lock();
  return 0;
}
int32_t try_lock() { return !mutex.try_lock(); }
int32_t unlock() {
  mutex.unlock();
  return 0;
}

int32_t initialize_locked() {
  if (status == Failed) return -1;
  read_environment();
  if (status == Requested) {
    status = Failed;  // meanwhile no setter may change what the cards are told
    if (start_cards()) status = Ready;
  }
  if (status == Failed) {
    if (failure_is_fatal) {
      serv::print(0, 1399, 0);
      std::fflush(stdout);
      std::abort();
    }
    finalize_locked();
    return -1;
  }
  if (reserves_cards) load_reservation_library("libquenta.so.5");
  return status == Ready ? 0 : -1;
}

void finalize_locked() {
  stop_devices();
  if (status == Ready) status = Requested;
}

void finalize() {
  if (started_by_another_process()) return;
  lock();
  finalize_locked();
  unlock();
}

}  // namespace offload
