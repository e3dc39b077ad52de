#pragma once

#include "serv/services.hpp"

namespace serv {

struct Locked {
  Locked() { lock(); }
  ~Locked() { unlock(); }
  Locked(const Locked&) = delete;
  Locked& operator=(const Locked&) = delete;
};

}  // namespace serv
