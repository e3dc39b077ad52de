#include "support/lapack_routines.hpp"

using namespace lapack_call;

namespace {

Argument band(int kd, int n) {
  return matrix(kd + 1, n).filled(
      [](long i, long j) { return std::sin(double((i + 2) * (j + 1) * (j + 1))); });
}

// clang-format off
const Family family{"band_reduction", {
    ROUTINE(dsbtrd, letter('V'), letter('L'), size(n), size(12), band(12, n).destroyed(), ld(13), vector(n), vector(std::max(0, n - 1)).up_to_sign(), matrix(n, n).up_to_sign(), ld(n), scratch(n), info),
    ROUTINE(dsbgst, letter('V'), letter('L'), size(n), size(3), number(2).refusing(4), band(3, n), ld(4), matrix(3, n).filled([](long i, long) { return i == 0 ? 2 : 0.3; }), ld(3), matrix(n, n), ld(n), scratch(2 * n), info),
}};
// clang-format on

}  // namespace
