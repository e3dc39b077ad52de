// The constants of the floating-point arithmetic, by the letters of LAPACK.
#pragma once

#include "base/letters.hpp"

namespace lapack {

constexpr double dlamch(char letter) {
  switch (upper(letter)) {
    case 'E': return 0x1p-53;    // half the spacing of the numbers at 1
    case 'S': return 0x1p-1022;  // the smallest normalised number; its reciprocal is finite
    case 'B': return 2;          // base
    case 'P': return 0x1p-52;    // the spacing at 1
    case 'N': return 53;         // digits
    case 'R': return 1;          // rounds to nearest
    case 'M': return -1021;      // smallest exponent
    case 'U': return 0x1p-1022;  // underflow threshold
    case 'L': return 1024;       // largest exponent
    case 'O':
      return 0x1.fffffffffffffp1023;  // the largest number

    // Rounded powers of these, beyond which the routines scale.
    case 'A': return 0x1p-340;           // S^(1/3): a cube is still normalised
    case 'I': return 0x1p340;            // 1 / A
    case 'F': return 0x1p-484;           // (S / E)^(1/2): so is even the rounding error of a square
    case 'X': return 0x1p484;            // 1 / F
    case 'T': return 98.70149282610821;  // E^(-1/8)
  }
  return 0;
}

// The three that the routines reckon with.
inline constexpr double eps = dlamch('E'), ulp = dlamch('P'), safe_minimum = dlamch('S');

constexpr float slamch(char letter) {
  switch (upper(letter)) {
    case 'E': return 0x1p-24f;
    case 'S': return 0x1p-126f;
    case 'B': return 2;
    case 'P': return 0x1p-23f;
    case 'N': return 24;
    case 'R': return 1;
    case 'M': return -125;
    case 'U': return 0x1p-126f;
    case 'L': return 128;
    case 'O': return 0x1.fffffep127f;
    case 'A': return 0x1p-42f;
    case 'I': return 0x1p42f;
    case 'F': return 0x1p-51f;
    case 'X': return 0x1p51f;
    case 'T': return 8;
  }
  return 0;
}

// |a| with the sign of b. Unlike copysign it takes -0.0 for positive, and so the signs of reflectors,
// rotations and vectors never depend on how a zero came about.
INLINE constexpr double sign(double a, double b) { return b < 0 ? -__builtin_fabs(a) : __builtin_fabs(a); }

}  // namespace lapack
