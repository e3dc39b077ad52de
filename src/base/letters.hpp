// Option letters as the outside writes them: of either case, and any letter at all.
#pragma once

#include "base/views.hpp"

INLINE constexpr char upper(char letter) {
  return letter >= 'a' && letter <= 'z' ? char(letter - 'a' + 'A') : letter;
}
INLINE constexpr bool is(char letter, char capital) { return upper(letter) == capital; }
INLINE constexpr bool is_any(char letter, const char* capitals) {
  for (; *capitals; ++capitals)
    if (is(letter, *capitals)) return true;
  return false;
}

// The letters that the arguments of an option may have.
template <class Option>
inline constexpr char letters[] = "";
template <>
inline constexpr char letters<Side>[] = "LR";
template <>
inline constexpr char letters<Uplo>[] = "UL";
template <>
inline constexpr char letters<Op>[] = "NTC";
template <>
inline constexpr char letters<Diag>[] = "UN";

// The option that a letter means; whatever is not the first of the two is the second.
template <class Option>
INLINE constexpr Option as(char letter) {
  return Option(is(letter, letters<Option>[0]) ? letters<Option>[0] : letters<Option>[1]);
}
