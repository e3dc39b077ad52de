// Modulus and principal square root of complex numbers. The roundings are fixed here, so the results are the
// same with every C library: what is not stored in a double is carried in the wide type.
#include <bit>
#include <cmath>
#include <utility>

#include "serv/utilities.hpp"

namespace serv {
namespace {

using Wide = long double;

// The exponent and the first 20 bits of the fraction: 1 << 20 more is twice the number.
int32_t high_word(double x) { return static_cast<int32_t>(std::bit_cast<uint64_t>(x) >> 32); }
double head(double x) { return std::bit_cast<double>(std::bit_cast<uint64_t>(x) >> 32 << 32); }

// sqrt(1 + u) - 1 for u up to 1/16.
double series(double u) {
  constexpr double P[]{0.49999999999999756,  -0.12499999999895438, 0.06249999982708096,
                       -0.03906248565559298, 0.02734307994212597,  -0.02048934331153516,
                       0.015813828177262422, -0.010412493633957803};
  const Wide v = u * u;
  const Wide even = v * (P[1] + v * (P[3] + v * (P[5] + v * P[7])));
  const Wide odd = u * (P[0] + v * (P[2] + v * (P[4] + v * P[6])));
  return static_cast<double>(even + odd);
}

// sqrt(x^2 + y^2) for x >= y > 0 whose squares are in range, or that are too far apart to need them.
Wide modulus(double x, double y) {
  const int32_t apart = high_word(x) - high_word(y);
  if (apart > 55 << 20) return Wide{x} + y;
  if (apart >= 2 << 20) {
    const double ratio = y / x;
    return x + Wide{x} * series(ratio * ratio);
  }
  // The squares of the heads are exact.
  const auto beyond_head = [](double a) { return static_cast<double>((Wide{a} + head(a)) * (a - head(a))); };
  const double tails = beyond_head(x) + beyond_head(y), heads = head(x) * head(x) + head(y) * head(y);
  return std::sqrt(tails + heads);
}

}  // namespace

double hypot(double x, double y) {
  x = std::fabs(x), y = std::fabs(y);
  if (!std::isfinite(x)) return std::isinf(y) ? y : x;
  if (!std::isfinite(y)) return y;
  if (x < y) std::swap(x, y);
  if (y == 0) return x;

  const bool huge = high_word(x) > high_word(0x1p341), tiny = high_word(y) < high_word(0x1p-341);
  if (huge && tiny) return x;
  const double scale = huge ? 0x1p682 : tiny ? 0x1p-682 : 1;
  return static_cast<double>(scale * modulus(x / scale, y / scale));
}

double abs(const double* z) { return hypot(z[0], z[1]); }
float abs(const float* z) { return static_cast<float>(hypot(z[0], z[1])); }

void sqrt(double* real, double* imaginary, double a, double b) {
  const double r = hypot(a, b);
  if (r == 0) {
    *real = *imaginary = 0;
    return;
  }
  // The root's larger part comes from a sum without cancellation, the other one from 2 real imaginary = b.
  const double larger = std::sqrt(static_cast<double>((Wide{r} + std::fabs(a)) / 2));
  if (larger == 0 || (std::isinf(r) && std::isfinite(a) && std::isfinite(b))) {
    // At the ends of the range, where the root itself is harmless.
    const double scale = larger == 0 ? 2 : 0.5;
    sqrt(real, imaginary, a * scale * scale, b * scale * scale);
    *real /= scale, *imaginary /= scale;
    return;
  }
  const auto other = [b](double part) { return static_cast<double>(Wide{b} / 2 / part); };
  if (a > 0) {
    *real = larger;
    *imaginary = other(larger);
  } else {
    *imaginary = b < 0 ? -larger : larger;
    *real = other(*imaginary);
  }
}

void sqrt(double* root, const double* z) { sqrt(&root[0], &root[1], z[0], z[1]); }

void sqrt(float* root, const float* z) {
  double real, imaginary;
  sqrt(&real, &imaginary, z[0], z[1]);
  root[0] = static_cast<float>(real), root[1] = static_cast<float>(imaginary);
}

}  // namespace serv
