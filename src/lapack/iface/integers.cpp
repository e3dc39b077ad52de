#include "lapack/iface/integers.hpp"

#include <algorithm>
#include <limits>

#include "lapack/base/check.hpp"

namespace lapack::border {
namespace {

constexpr idx unwritten = std::numeric_limits<idx>::min();  // no routine has this result

bool make(const Integers& kind, Arguments a, Copy& copy, Until end) {
  copy.callers = static_cast<edge::Public*>(a.p[kind.position - 1]);
  copy.elements = copy.own, copy.results = 0;
  if (!kind.scalar && end == Until::Checked) {
    copy.results = kind.results;
    std::fill_n(copy.own, copy.results, unwritten);
    return true;
  }
  const idx n = kind.count(a);
  if (n == absent) {
    if (!kind.scalar) copy.elements = nullptr;
    return true;
  }
  if (n > idx(std::size(copy.own)))
    copy.elements = static_cast<idx*>(serv::allocate(std::uint64_t(n) * sizeof(idx), 128));
  if (!copy.elements) return false;

  const Role role = kind.role != Pivots ? kind.role : a.is(1, "F") ? In : Out;
  copy.results = role == Out || role == InOut ? n : min(n, kind.results);
  if (role == In || role == InOut) std::copy_n(copy.callers, n, copy.elements);
  else std::fill_n(copy.elements, copy.results, kind.scalar ? 0 : unwritten);
  return true;
}

void release(const Copy& copy) {
  if (copy.elements != copy.own) serv::deallocate(copy.elements);
}

}  // namespace

void join_queries(std::span<const Integers> kinds, std::span<void*> pointers) {
  static constexpr edge::Public query = -1;
  const Arguments a{pointers.data()};
  for (const Integers& kind : kinds) {
    const int lwork = kind.position - 1, liwork = kind.position + 1;
    if (kind.role == WorkWithLength && (a[lwork] == query || a[liwork] == query))
      pointers[lwork - 1] = pointers[liwork - 1] = const_cast<edge::Public*>(&query);
  }
}

bool make_copies(const char* name, std::span<const Integers> kinds, std::span<void* const> callers,
                 void** inside, Copy* copies, Until end) {
  std::ranges::copy(callers, inside);
  for (std::size_t i = 0; i < kinds.size(); ++i) {
    if (make(kinds[i], {callers.data()}, copies[i], end)) {
      inside[kinds[i].position - 1] = copies[i].elements;
      continue;
    }
    std::for_each(copies, copies + i, release);
    serv::report(cdecl_xerbla, name, serv::not_enough_memory);
    return false;
  }
  if (end == Until::Checked) end_behind_checks(true);
  return true;
}

void hand_back(std::span<const Copy> copies, Until end) {
  if (end == Until::Checked) end_behind_checks(false);
  for (const Copy& copy : copies) {
    for (idx i = 0; i < copy.results; ++i)
      if (copy.elements[i] != unwritten) copy.callers[i] = static_cast<edge::Public>(copy.elements[i]);
    release(copy);
  }
}

}  // namespace lapack::border
