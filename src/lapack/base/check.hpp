// How a LAPACK routine ends, and how it tells that an argument is wrong.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>

#include "base/letters.hpp"
#include "serv/report.hpp"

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
// The arguments are right, but the routine cannot go on yet (Watcher).
inline constexpr idx checked = -1026;

// What a test found: 0, the position of a wrong argument, or minus the length that WORK must have (enough).
struct Test {
  idx found;
  INLINE constexpr Test(bool wrong, int position) : found(wrong ? position : 0) {}
};

// The common tests; any other is written {what is wrong, position}.
INLINE constexpr Test letter(char given, const char* capitals, int position) {
  return {!is_any(given, capitals), position};
}
template <class Option>
INLINE constexpr Test letter(char given, int position) {
  return letter(given, letters<Option>, position);
}
INLINE constexpr Test size(idx n, int position) { return {n < 0, position}; }
INLINE constexpr Test between(idx n, idx least, idx most, int position) {
  return {n < least || n > most, position};
}
// The leading dimension is at least 1 and has room for the rows.
template <class T>
INLINE constexpr Test holds(Mat<T> a, idx rows, int position) {
  return {a.ld < max(1, rows), position};
}
// The leading dimension has room for a band: the main diagonal and so many others. Their number need not fit
// into an idx.
template <class T>
INLINE constexpr Test holds_band(Mat<T> a, std::initializer_list<std::int64_t> others, int position) {
  std::int64_t rows = 1;
  for (const std::int64_t k : others) rows += k;
  return {a.ld < rows, position};
}
// LWORK is at least `least`, or it is -1, which asks for the best length. A public LWORK can tell 2147483647
// at most, so that is never wrong: where a routine needs more, it returns minus its need, and the border
// calls it again with memory of the library. In 32 bits no such area could be had.
inline constexpr idx most_told = INT32_MAX;
INLINE constexpr Test enough(idx lwork, double least, int position) {
  Test test{lwork < least && lwork != -1, position};
  if (sizeof(idx) > 4 && test.found && lwork == most_told) test.found = -idx(least);
  return test;
}
INLINE constexpr bool needs_more(idx info) { return info < -most_told; }

// Reports the first test that found something wrong and returns minus its position, or 0. The name goes to
// the error handler as it stands; LAPACK pads its names to six characters.
Info first_wrong(std::string_view name, std::initializer_list<Test> tests,
                 serv::XerblaHandler handler = serv::xerbla);
// The same for a routine that makes more tests later, under the same name, and until then looks at no integer
// array.
Info first_wrong_so_far(std::string_view name, std::initializer_list<Test> tests);

// Is told when a routine's first_wrong has found nothing; earlier tests are a first_wrong_so_far. So the
// border learns when it may read what the arguments tell it to read. If `passed` is false the routine ends
// with `checked`.
struct Watcher {
  bool (*passed)(Watcher&);
  std::string_view routine{};  // the first on this thread that checks anything
};
void watch_checks(Watcher* watcher);  // null ends it

}  // namespace lapack
