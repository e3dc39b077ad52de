#include "offload/loading.hpp"
#include "offload/settings.hpp"

namespace offload {

#define RESERVING(function, Name)                                                                   \
  std::atomic<Reserving*> Name API("jorv_aa_fw_prv_fp" #Name);                                      \
  int32_t function(int32_t count, const int32_t* cards, Reservation* requests, const char* owner) { \
    return Name ? Name.load()(count, cards, requests, owner) : 0;                                   \
  }
RESERVING(reserve, YSELReserve)
RESERVING(end_reservation, YSELRelease)
RESERVING(reserve_partly, YSELReservePartial)
RESERVING(try_reserve, YSELTryReserve)

int32_t load_reservation_library(const char* file) {
  static constinit LibraryLoad reservations;
  return reservations.once(file, [](void* library) {
#define FIND(Name) find(library, #Name, nullptr, Name)
    return FIND(YSELReserve) && FIND(YSELRelease) && FIND(YSELReservePartial) && FIND(YSELTryReserve);
  });
}

}  // namespace offload
