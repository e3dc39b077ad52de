#include "lapack/iface/integers.hpp"

#include <algorithm>
#include <limits>

#include "lapack/base/check.hpp"

namespace lapack::border {
namespace {

constexpr idx unwritten = std::numeric_limits<idx>::min();  // no routine has this result

void join_queries(std::span<const Integers> kinds, std::span<void*> pointers) {
  static constexpr edge::Public query = -1;
  const Arguments a{pointers.data()};
  for (const Integers& kind : kinds) {
    const int lwork = kind.position - 1, liwork = kind.position + 1;
    if (kind.role == WorkWithLength && (a[lwork] == query || a[liwork] == query))
      pointers[lwork - 1] = pointers[liwork - 1] = const_cast<edge::Public*>(&query);
  }
}

bool make(const Integers& kind, Arguments a, Copy& copy) {
  copy = {static_cast<edge::Public*>(a.p[kind.position - 1]), kind.scalar ? &copy.scalar : nullptr, 0, 0};
  const idx n = kind.count(a);
  if (n == absent) return true;
  // Room for four: dlaed2 counts its four types of columns in an array of n elements.
  if (!kind.scalar)
    copy.elements = static_cast<idx*>(serv::allocate(std::uint64_t(max<idx>(4, n)) * sizeof(idx), 128));
  if (!copy.elements) return false;

  const Role role = kind.role != Pivots ? kind.role : a.is(1, "F") ? In : Out;
  copy.results = role == Out || role == InOut ? n : min(n, kind.results);
  if (role == In || role == InOut) std::copy_n(copy.callers, n, copy.elements);
  else if (!kind.scalar) std::fill_n(copy.elements, copy.results, unwritten);
  return true;
}

void release(const Copy& copy) {
  if (copy.elements != &copy.scalar) serv::deallocate(copy.elements);
}

}  // namespace

bool make_copies(const char* name, std::span<const Integers> kinds, std::span<void*> pointers, Copy* copies) {
  join_queries(kinds, pointers);
  for (std::size_t i = 0; i < kinds.size(); ++i) {
    if (make(kinds[i], {pointers.data()}, copies[i])) continue;
    std::for_each(copies, copies + i, release);
    serv::report(cdecl_xerbla, name, serv::not_enough_memory);
    return false;
  }
  // Only now: the sizes above are read through these pointers.
  for (std::size_t i = 0; i < kinds.size(); ++i) pointers[kinds[i].position - 1] = copies[i].elements;
  return true;
}

void hand_back(std::span<const Copy> copies) {
  for (const Copy& copy : copies) {
    for (idx i = 0; i < copy.results; ++i)
      if (copy.elements[i] != unwritten) copy.callers[i] = static_cast<edge::Public>(copy.elements[i]);
    release(copy);
  }
}

}  // namespace lapack::border
