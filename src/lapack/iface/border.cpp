#include "lapack/iface/border.hpp"

#include <cstring>
#include <limits>

namespace lapack::border {

// No result has this value: they all fit 32 bits.
constexpr idx untouched = std::numeric_limits<idx>::min();

bool Copy::make(const Integers& kind, Arguments a, void*& pointer) {
  const idx n = kind.count(a);
  const Role role = kind.role != Pivots ? kind.role : a.is(1, "F") ? In : Out;
  if (kind.scalar) {
    copy_ = &scalar_;
  } else if (n == absent) {
    pointer = nullptr;
    return true;
  } else {
    block_ = serv::allocate(max<idx>(1, n) * sizeof(idx), 128);
    if (!block_) return false;
    copy_ = static_cast<idx*>(block_);
  }
  host_ = static_cast<edge::Public*>(pointer);
  pointer = copy_;
  if (role == In || role == InOut)
    for (idx i = 0; i < n; ++i) copy_[i] = host_[i];
  returned_ = role == In ? 0 : kind.returned == all ? n : min(n, kind.returned);
  if (!kind.scalar && (role == Out || role == Work))
    for (idx i = 0; i < returned_; ++i) copy_[i] = untouched;
  return true;
}

void Copy::hand_back() const {
  for (idx i = 0; i < returned_; ++i)
    if (copy_[i] != untouched) host_[i] = static_cast<edge::Public>(copy_[i]);
}

void report_no_memory(const char* name) {
  constexpr std::int32_t code = 1089;
  cdecl_xerbla(name, &code, static_cast<std::int32_t>(std::strlen(name)));
}

void connect(int handlers) {
  if (handlers & Errors) serv::set_xerbla_interface(cdecl_xerbla);
  if (handlers & Progress) serv::set_progress_interface(cdecl_progress);
}

}  // namespace lapack::border
