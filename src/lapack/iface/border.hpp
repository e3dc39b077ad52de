// The public form of a LAPACK routine: 32-bit integers by address around its C++ function. What the
// function reads or writes in memory as integers (edge::wide) it sees as 64-bit copies, and what it wrote
// there goes back to the caller; an element that it never wrote stays as the caller had it.
#pragma once

#include "base/edge.hpp"
#include "lapack/base/check.hpp"

namespace lapack::border {

// The caller's arguments by their position in the list, for the sizes and conditions of the copies.
struct Arguments {
  void* const* p;

  idx operator[](int position) const { return *static_cast<const edge::Public*>(p[position - 1]); }
  bool is(int position, const char* capitals) const {
    return is_any(*static_cast<const char*>(p[position - 1]), capitals);
  }
};

// Pivots of an expert driver are read when its first argument, FACT, is F, and written otherwise.
enum Role : char { In, Out, InOut, Work, Pivots };
inline constexpr idx absent = -1;  // the call gives the argument no meaning: it is not looked at
inline constexpr idx all = -1;

struct Integers {
  int position;
  Role role;
  idx (*count)(Arguments) = [](Arguments) -> idx { return 1; };
  idx returned = all;  // how many elements of a work array are results
  bool scalar = false;
};

#define INTEGERS(position, role, returned, size, ...)                                     \
  lapack::border::Integers {                                                              \
    position, lapack::border::role,                                                       \
        []([[maybe_unused]] lapack::border::Arguments a) -> idx {                         \
          return __VA_OPT__(!(__VA_ARGS__) ? lapack::border::absent :) max<idx>(0, size); \
        },                                                                                \
        returned                                                                          \
  }
#define IN(position, ...) INTEGERS(position, In, 0, __VA_ARGS__)
#define OUT(position, ...) INTEGERS(position, Out, lapack::border::all, __VA_ARGS__)
#define INOUT(position, ...) INTEGERS(position, InOut, lapack::border::all, __VA_ARGS__)
#define PIVOTS(position, ...) INTEGERS(position, Pivots, lapack::border::all, __VA_ARGS__)
#define WORK(position, ...) INTEGERS(position, Work, 0, __VA_ARGS__)
#define WORK_RETURNS(position, returned, ...) INTEGERS(position, Work, returned, __VA_ARGS__)
// A work area with its length behind it, whose first element tells the length that is needed.
#define IWORK(position) WORK_RETURNS(position, 1, max(1, a[position + 1]))

// Undefined: a call of one of them in a constant expression names the mistake in a table line.
void an_integer_array_has_no_size();
void this_argument_is_no_integer_in_memory();
void only_constant_integers_are_just_read();

// The copies that a call of S needs: those listed, and a result for every other idx&.
template <class S>
consteval auto copies(std::initializer_list<Integers> listed) {
  std::array<Integers, S::wide_integers> copies{};
  std::size_t n = 0, used = 0;
  S::each([&]<class A>(int position) {
    if constexpr (edge::wide<A>) {
      Integers copy{position, Out};
      bool found = false;
      for (const Integers& line : listed)
        if (line.position == position) copy = line, found = true;
      copy.scalar = std::is_reference_v<A>;
      used += found;
      if (!found && !std::is_same_v<A, idx&>) an_integer_array_has_no_size();
      if ((copy.role == In) != (std::is_same_v<A, const idx&> || std::is_same_v<A, Array<const idx>>))
        only_constant_integers_are_just_read();
      copies[n++] = copy;
    }
  });
  if (used != listed.size()) this_argument_is_no_integer_in_memory();
  return copies;
}

class Copy {
 public:
  Copy() = default;
  Copy(const Copy&) = delete;
  Copy& operator=(const Copy&) = delete;
  ~Copy() { serv::deallocate(block_); }

  // Puts the copy in the place of the caller's pointer; false without memory.
  bool make(const Integers& kind, Arguments a, void*& pointer);
  void hand_back() const;

 private:
  edge::Public* host_ = nullptr;
  idx* copy_ = nullptr;
  idx returned_ = 0;
  idx scalar_ = 0;
  void* block_ = nullptr;
};

[[gnu::cold]] void report_no_memory(const char* name);
inline constexpr idx no_memory = -1023;

// What the handlers of the library are connected to before anything else happens.
enum Handlers : int { None = 0, Errors = 1, Progress = 2 };
void connect(int handlers);

// What the outer form of F returns: INFO is an argument there, a truth value an INTEGER.
template <class F, class Int, class R = typename edge::Of<F>::Result>
using Result =
    std::conditional_t<std::is_same_v<R, Info>, void, std::conditional_t<std::is_integral_v<R>, Int, R>>;

// Calls the function and puts INFO behind its other arguments.
template <int handlers, class Int, class F, std::size_t Count>
INLINE Result<F, Int> call(F f, void* const (&p)[Count]) {
  using S = edge::Of<F>;
  static_assert(S::pointers + std::is_same_v<typename S::Result, Info> == Count, "wrong number of arguments");
  if constexpr (std::is_same_v<typename S::Result, Info>) {
    const idx info = S::template call<Int>(f, p);
    *static_cast<Int*>(p[S::pointers]) = static_cast<Int>(handlers & Progress && info == stopped ? 0 : info);
  } else {
    return static_cast<Result<F, Int>>(S::template call<Int>(f, p));
  }
}

template <int handlers, class F, std::size_t N, std::size_t Count>
INLINE Result<F, edge::Public> enter(const char* name, F f, const std::array<Integers, N>& kinds,
                                     void* const (&host)[Count]) {
  using S = edge::Of<F>;
  using R = typename S::Result;
  connect(handlers);
  if constexpr (N == 0) {
    return call<handlers, edge::Public>(f, host);
  } else {
    static_assert(std::is_same_v<R, Info> || std::is_same_v<R, void>);
    void* p[Count];
    for (std::size_t i = 0; i < Count; ++i) p[i] = host[i];
    Copy copies[N];
    for (std::size_t i = 0; i < N; ++i)
      if (!copies[i].make(kinds[i], Arguments{host}, p[kinds[i].position - 1])) {
        if constexpr (std::is_same_v<R, Info>) *static_cast<edge::Public*>(p[Count - 1]) = no_memory;
        return report_no_memory(name);
      }
    call<handlers, edge::Public>(f, p);
    for (const Copy& copy : copies) copy.hand_back();
  }
}

}  // namespace lapack::border

// A line of the table of public routines: the routine, its name in capitals, the number of arguments, the
// handlers and, for each integer array, its position, role, size and, where that is not always, when it is
// given. Example: LAPACK(dgetrs, DGETRS, 9, Errors, IN(6, a[2])).
#define LAPACK(name, NAME, count, handlers, ...)                                                            \
  EXPORT lapack::border::Result<decltype(lapack::name), edge::Public> name##_(PARAMETERS_##count) {         \
    using enum lapack::border::Handlers;                                                                    \
    static constexpr auto copies = lapack::border::copies<edge::Of<decltype(lapack::name)>>({__VA_ARGS__}); \
    void* const p[]{ARGUMENTS_##count};                                                                     \
    return lapack::border::enter<(handlers)>(#NAME, lapack::name, copies, p);                               \
  }                                                                                                         \
  SPELLINGS(name, NAME)                                                                                     \
  INTERNAL(name, count, handlers)

// The form with 64-bit integers; a routine without a public name has this alone.
#define INTERNAL(name, count, handlers) INTERNAL_AS(jorv_lapack_##name, count, handlers, lapack::name)

#ifdef _WIN32
#define INTERNAL_AS(symbol, count, handlers, function)
#else
#define INTERNAL_AS(symbol, count, handlers, function)                                           \
  EXPORT lapack::border::Result<decltype(function), edge::Internal> symbol(PARAMETERS_##count) { \
    using enum lapack::border::Handlers;                                                         \
    void* const p[]{ARGUMENTS_##count};                                                          \
    return lapack::border::call<(handlers), edge::Internal>(function, p);                        \
  }
#endif
