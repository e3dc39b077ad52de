// How a LAPACK routine ends, and how it tells that an argument is wrong.
#pragma once

#include <initializer_list>
#include <string_view>

#include "base/views.hpp"
#include "serv/services.hpp"

namespace lapack {

// What a routine returns as INFO: 0, -i for a wrong argument i, or the positive value that its description
// gives a meaning.
struct Info {
  idx code;
  INLINE constexpr Info(idx code) : code(code) {}
  INLINE constexpr operator idx() const { return code; }
};

// The progress handler stopped a factorization. No driver may go on with half a factor, so inside the
// library this is a failure; a host that called the factorization itself gets 0.
inline constexpr idx stopped = -1025;
// Memory was refused and there is no way to do without.
inline constexpr idx no_memory = -1023;

struct Test {
  bool wrong;
  int position;
};

using Handler = decltype(serv::xerbla);
inline constexpr int not_enough_memory = 1089;  // a code for it; the small ones are positions
[[gnu::cold]] void report(Handler& handler, std::string_view name, int code);

// Reports the first test that found something wrong and returns minus its position, or 0. The name goes to
// the error handler as it stands; LAPACK pads its names to six characters.
Info first_wrong(std::string_view name, std::initializer_list<Test> tests, Handler& handler = serv::xerbla);

}  // namespace lapack
