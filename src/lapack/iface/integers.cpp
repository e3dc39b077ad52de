/*
 * Moves integers between the caller's 32-bit memory and the 64-bit copies that a routine sees. The
 * constructor fills the scalars at once; arrays follow in fetch_few while the routine runs, or in
 * fetch before it is called again. hand_back ends both ways and must run once the routine is done,
 * since it also frees the longer copies.
 */
#include "lapack/iface/integers.hpp"

#include <algorithm>
#include <limits>

#include "lapack/base/check.hpp"

namespace lapack::border {
namespace {

constexpr idx unwritten = std::numeric_limits<idx>::min();  // no routine has this result

void release(Copy& copy) {
  // Resetting the copy lets hand_back run after a failed fetch: it then frees nothing twice and
  // writes nothing back.
  if (copy.elements != copy.own) serv::deallocate(copy.elements);
  copy.elements = copy.own, copy.results = 0;
}

}  // namespace

void join_queries(std::span<const Integers> kinds, std::span<void*> pointers) {
  static constexpr edge::Public query = -1;
  const Arguments a{pointers.data()};
  for (const Integers& kind : kinds) {
    const int lwork = kind.position - 1, liwork = kind.position + 1;
    // IWORK(9) has LWORK at 8 and LIWORK at 10. Both pointers are turned to the constant -1, so
    // the caller's own variables stay as they are.
    if (kind.role == WorkWithLength && (a[lwork] == query || a[liwork] == query))
      pointers[lwork - 1] = pointers[liwork - 1] = const_cast<edge::Public*>(&query);
  }
}

Carrier::Carrier(std::span<const Integers> kinds, std::span<void* const> callers, bool query, void** inside,
                 Copy* copies)
    : Watcher{[](Watcher& watcher) { return static_cast<Carrier&>(watcher).fetch_few(); }},
      kinds_(kinds),
      callers_{callers.data()},
      query_(query),
      inside_(inside),
      copies_(copies) {
  std::ranges::copy(callers, inside);
  for (const Integers& kind : kinds) {
    Copy& copy = *copies++;
    copy.callers = static_cast<edge::Public*>(callers[kind.position - 1]);
    inside[kind.position - 1] = copy.elements = copy.own;
    copy.results = kind.results;
    std::fill_n(copy.own, kind.results, unwritten);
    if (!kind.scalar) continue;
    if (copy.callers) fill(kind, copy, kind.count(callers_));
    else copy.own[0] = 1;  // a query need not tell which row or eigenvalue it is about
  }
}

// A query may read an array, but it writes only what a work area returns.
idx Carrier::size(const Integers& array) const {
  // In a query WORK_RETURNS(18, 3, a[7]) counts 3 elements, an OUT array none.
  return query_ && array.role != In ? array.results : array.count(callers_);
}

void Carrier::fill(const Integers& kind, Copy& copy, idx n) const {
  const Role role = kind.role != Pivots ? kind.role : callers_.is(1, "F") ? In : Out;
  if (role == In || role == InOut) std::copy_n(copy.callers, n, copy.elements);
  if (role == Out) std::fill_n(copy.elements, n, kind.scalar ? 0 : unwritten);
  // A work area hands back no more than it has: with 3 results but n = 2, two elements.
  copy.results = role == Out || role == InOut ? n : min(n, kind.results);
}

bool Carrier::fetch_few() {
  for (std::size_t i = 0; i < kinds_.size(); ++i) {
    if (kinds_[i].scalar) continue;
    const idx n = size(kinds_[i]);
    // An absent array must become a null pointer, which is too late for the running call, so it
    // goes the way of arrays above 64 elements.
    if (n == absent || n > idx(std::size(copies_[i].own))) return false;
    fill(kinds_[i], copies_[i], n);
  }
  return true;
}

bool Carrier::fetch(const char* name) {
  for (std::size_t i = 0; i < kinds_.size(); ++i) {
    const Integers& kind = kinds_[i];
    Copy& copy = copies_[i];
    if (kind.scalar) continue;
    const idx n = size(kind);
    if (n > idx(std::size(copy.own)))
      copy.elements = static_cast<idx*>(serv::allocate(std::uint64_t(n) * sizeof(idx), 128));
    if (!copy.elements) {
      // Scalars are released too, so that after a failure no result reaches the caller.
      std::for_each_n(copies_, kinds_.size(), release);
      serv::report(cdecl_xerbla, name, serv::not_enough_memory);
      return false;
    }
    std::fill_n(copy.elements, kind.results, unwritten);
    if (n != absent) fill(kind, copy, n);
    inside_[kind.position - 1] = n == absent ? nullptr : copy.elements;
  }
  return true;
}

void Carrier::hand_back() {
  for (Copy& copy : std::span(copies_, kinds_.size())) {
    // Values above 2147483647 are cut to that, as the caller's integers hold no more.
    for (idx i = 0; i < copy.results; ++i)
      if (copy.elements[i] != unwritten && copy.callers)
        copy.callers[i] = static_cast<edge::Public>(min(copy.elements[i], most_told));
    release(copy);
  }
}

}  // namespace lapack::border
