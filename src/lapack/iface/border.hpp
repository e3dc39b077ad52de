// The outer forms of a LAPACK routine, each made from its C++ function by one table line:
//
//   LAPACK(dgetrs, DGETRS, 9, IN(6, a[2]))
//
// gives the routine, its name in capitals, the number of its arguments with INFO, and its integer arrays
// (integers.hpp). That makes dgetrs_ in its three spellings, with 32-bit integers, and jorv_lapack_dgetrs
// with 64-bit ones. The other kinds of line stand at the end of this file.
#pragma once

#include <algorithm>
#include <bit>
#include <tuple>

#include "lapack/base/check.hpp"
#include "lapack/iface/integers.hpp"
#include "serv/scratch.hpp"

namespace lapack::border {

// What is special about a routine. One with Progress tells how far it is, and its public form connects the
// host's chain of handlers for that. The host can stop it, which is no failure. One with NoLength has no
// answer for LWORK = -1, and what is in WORK(1) is no length.
enum Trait { None, Progress, NoLength };

template <class F>
inline constexpr bool has_info = std::is_same_v<typename edge::Of<F>::Result, Info>;

// What the outer form of F returns: INFO is an argument there, a truth value an INTEGER.
template <class F, class Int, class R = typename edge::Of<F>::Result>
using Result = std::conditional_t<has_info<F>, void, std::conditional_t<std::is_integral_v<R>, Int, R>>;

// Who checks the arguments of a public routine: a function with the same parameters, the routine itself, or
// nobody (null).
enum Itself { itself };
template <class Checker>
inline constexpr bool is_function = std::is_pointer_v<std::decay_t<Checker>>;

// Where a function with signature S has WORK, or -1: LWORK comes next, and behind it only arrays of integers
// and their lengths.
struct Place {
  int parameter = -1, pointer = 0;
};
template <class S>
consteval Place place_of_work() {
  Place work, last;
  int parameter = 0;
  S::each([&]<class A>(int position) {
    if (std::is_same_v<A, idx> && last.parameter == parameter - 1) work = last;
    else if (!std::is_same_v<A, idx> && !std::is_same_v<A, Array<idx>>) work = {};
    if (std::is_same_v<A, DArray>) last = {parameter, position - 1};
    ++parameter;
  });
  return work;
}

// Calls a routine with another work area than the caller's.
template <class Int, Place work, class F>
idx with_work(F f, void* const* p, double* area, idx length) {
  return edge::Of<F>::template call<Int>(
      [&](auto&&... a) {
        const auto all = std::tie(a...);
        std::get<work.parameter>(all) = area;
        std::get<work.parameter + 1>(all) = length;
        return f(a...);
      },
      p);
}

// Calls a routine that needs a longer WORK than LWORK can tell, with memory of the library. The first
// elements can be arguments or results.
template <Place work, class F>
[[gnu::noinline]] idx with_own_work(const char* name, F f, void* const* p, idx length) {
  const Scratch<double> own(length);
  if (!own) {
    serv::report(cdecl_xerbla, name, serv::not_enough_memory);
    return no_memory;
  }
  double* const callers = static_cast<double*>(p[work.pointer]);
  std::copy_n(callers, 64, own.get());
  const idx info = with_work<edge::Public, work>(f, p, own.get(), length);
  std::copy_n(own.get(), 64, callers);
  return info;
}

// Calls a routine and returns its INFO, if it has one. A public WORK(1) tells no length that LWORK cannot. An
// inner LWORK can tell every length, so there 2147483647 may be too short, and one less is refused alike.
template <Trait trait, class Int, class F>
INLINE auto run(const char* name, F f, void* const* p) {
  using S = edge::Of<F>;
  constexpr Place work = place_of_work<S>();
  if constexpr (has_info<F> && work.parameter >= 0) {
    constexpr bool is_public = std::is_same_v<Int, edge::Public>;
    idx info = S::template call<Int>(f, p);
    if (needs_more(info)) {
      if constexpr (is_public) info = with_own_work<work>(name, f, p, -info);
      else info = with_work<Int, work>(f, p, static_cast<double*>(p[work.pointer]), most_told - 1);
    }
    if constexpr (is_public && trait != NoLength) {
      // Where nothing is to be done WORK may be empty, or hold a NaN, which would trap if it were compared.
      const auto bits = [](double x) { return std::bit_cast<std::int64_t>(x); };
      double* const best = static_cast<double*>(p[work.pointer]);
      const bool empty = !best || *static_cast<const Int*>(p[work.pointer + 1]) == 0;
      if (info >= 0 && !empty && bits(*best) > bits(most_told)) *best = most_told;
    }
    return info;
  } else {
    return S::template call<Int>(f, p);
  }
}

// INFO stands behind the other arguments.
template <Trait trait, class Int, std::size_t Count>
INLINE void tell(idx info, void* const (&p)[Count]) {
  *static_cast<Int*>(p[Count - 1]) = static_cast<Int>(trait == Progress && info == stopped ? 0 : info);
}

// Calls the function, if a checker has nothing against it.
template <Trait trait, class Int, class F, std::size_t Count, class Checker = Itself>
INLINE Result<F, Int> call(const char* name, F f, void* const (&p)[Count], Checker checker = itself) {
  using S = edge::Of<F>;
  static_assert(S::pointers + has_info<F> == Count, "wrong number of arguments");
  if constexpr (has_info<F>) {
    idx info = 0;
    if constexpr (is_function<Checker>) info = S::template call<Int>(checker, p);
    if (info == 0 || needs_more(info)) info = run<trait, Int>(name, f, p);
    tell<trait, Int>(info, p);
  } else {
    return static_cast<Result<F, Int>>(S::template call<Int>(f, p));
  }
}

// What a public routine does, after it has connected the library to the host's chains of handlers, unless the
// host has installed others. The routine sees copies of the integers in memory.
template <Trait trait, class F, class Checker, std::size_t N, std::size_t Count>
INLINE Result<F, edge::Public> enter(const char* name, Checker checker, F f,
                                     const std::array<Integers, N>& kinds, void* (&p)[Count]) {
  serv::set_xerbla_interface(cdecl_xerbla);
  if constexpr (trait == Progress) serv::set_progress_interface(cdecl_progress);
  if constexpr (N == 0) {
    return call<trait, edge::Public>(name, f, p, checker);
  } else {
    using S = edge::Of<F>;
    static_assert(std::is_void_v<Result<F, edge::Public>>, "a function has no integers in memory");
    static_assert(S::pointers + has_info<F> == Count, "wrong number of arguments");
    join_queries(kinds, p);
    void* inside[Count];
    Copy copies[N];
    constexpr Place work = place_of_work<S>();
    const bool query = work.parameter >= 0 && *static_cast<const edge::Public*>(p[work.pointer + 1]) == -1;
    // C programs give a query null for scalars too. These rise, as the bounds of an interval must; Carrier
    // has the integers.
    double unneeded[Count];
    S::each([&]<class A>(int position) {
      constexpr bool real = std::is_same_v<std::remove_cvref_t<A>, double>;
      if (real && query && !p[position - 1]) p[position - 1] = &(unneeded[position - 1] = position);
    });
    Carrier carrier(kinds, p, query, inside, copies);
    const auto attempt = [&]() __attribute__((noinline)) -> idx {
      idx info = 0;
      if constexpr (has_info<F>) info = run<trait, edge::Public>(name, f, inside);
      else run<trait, edge::Public>(name, f, inside);
      return info;
    };
    idx info = checked;
    if constexpr (is_function<Checker>) {
      const Info wrong = S::template call<edge::Public>(checker, inside);
      if (wrong && !needs_more(wrong)) return tell<trait, edge::Public>(wrong, p);
    } else if constexpr (has_info<F> && std::is_same_v<Checker, Itself>) {
      watch_checks(&carrier);
      info = attempt();
      watch_checks(nullptr);
    }
    if (info == checked) info = carrier.fetch(name) ? attempt() : no_memory;
    carrier.hand_back();
    if constexpr (has_info<F>) tell<trait, edge::Public>(info, p);
  }
}

// The outer form of a checker writes INFO alone and tells whether it found anything.
template <class F, std::size_t Count>
INLINE idx check(F checker, void* const (&p)[Count]) {
  const idx info = run<NoLength, idx>(nullptr, checker, p);
  tell<None, idx>(info, p);
  return info != 0;
}

}  // namespace lapack::border

// The public form alone.
#define PUBLIC(name, NAME, count, trait, checker, function, ...)                                    \
  EXPORT lapack::border::Result<decltype(lapack::name), edge::Public> name##_(PARAMETERS_##count) { \
    using namespace lapack::border;                                                                 \
    static constexpr auto kinds = integers_of<edge::Of<decltype(lapack::name)>>({__VA_ARGS__});     \
    void* p[]{ARGUMENTS_##count};                                                                   \
    return enter<trait>(#NAME, checker, function, kinds, p);                                        \
  }                                                                                                 \
  SPELLINGS(name, NAME)

// The forms with 64-bit integers alone.
#define INTERNAL_AS(symbol, count, trait, function)                                   \
  EXPORT lapack::border::Result<decltype(function), idx> symbol(PARAMETERS_##count) { \
    using namespace lapack::border;                                                   \
    void* const p[]{ARGUMENTS_##count};                                               \
    return call<trait, idx>(#symbol, function, p);                                    \
  }
#define CHECKER(name, count)                                 \
  EXPORT idx jorv_lapack_errchk_##name(PARAMETERS_##count) { \
    void* const p[]{ARGUMENTS_##count};                      \
    return lapack::border::check(lapack::errchk_##name, p);  \
  }

// A routine that checks its own arguments, if it has an INFO.
#define SPECIAL(name, NAME, count, trait, ...)                                        \
  PUBLIC(name, NAME, count, trait, lapack::border::itself, lapack::name, __VA_ARGS__) \
  INTERNAL_AS(jorv_lapack_##name, count, trait, lapack::name)
#define LAPACK(name, NAME, count, ...) SPECIAL(name, NAME, count, None, __VA_ARGS__)

// One that has an INFO and checks nothing.
#define TRUSTING(name, NAME, count, ...)                              \
  PUBLIC(name, NAME, count, None, nullptr, lapack::name, __VA_ARGS__) \
  INTERNAL_AS(jorv_lapack_##name, count, None, lapack::name)

// One that checks nothing: its public form asks errchk_<name> first, which has the same parameters. Then it
// calls `shared`: ao_<name>, where that may share the work with coprocessors, or the routine itself.
#define CHECKED(name, NAME, count, trait, shared, ...)                                 \
  PUBLIC(name, NAME, count, trait, lapack::errchk_##name, lapack::shared, __VA_ARGS__) \
  INTERNAL_AS(jorv_lapack_##name, count, trait, lapack::name)                          \
  INTERNAL_AS(jorv_lapack_ao_##name, count, trait, lapack::shared)                     \
  CHECKER(name, count)

// The inner names of a kernel in a table of lapack_ps: the one that chooses by the processor, and each set's.
#define OF_SET(set, table, name, count) \
  INTERNAL_AS(jorv_lapack_ps_##set##_##name, count, None, lapack::ps::set::table.name)
#define PER_SET(table, name, count)                                 \
  INTERNAL_AS(jorv_lapack_ps_##name, count, None, lapack::ps::name) \
  PROCESSOR_SETS(OF_SET, table, name, count)

// The public names of such a kernel.
#define PER_PROCESSOR(name, NAME, count, ...) \
  PUBLIC(name, NAME, count, None, nullptr, lapack::name, __VA_ARGS__)

// A routine without a public name.
#define INTERNAL(name, count) INTERNAL_AS(jorv_lapack_##name, count, None, lapack::name)

// The same, where INFO is the result too.
#define RETURNING_INFO(name, count)                                          \
  EXPORT std::int32_t jorv_lapack_##name(PARAMETERS_##count) {               \
    void* const p[]{ARGUMENTS_##count};                                      \
    lapack::border::call<lapack::border::None, idx>(#name, lapack::name, p); \
    return std::int32_t(*static_cast<const idx*>(p[count - 1]));             \
  }
