// Modulus and principal square root of complex numbers.
#include <cmath>

#include "serv/utilities.hpp"

namespace serv {

double hypot(double x, double y) { return std::hypot(x, y); }
double abs(const double* z) { return std::hypot(z[0], z[1]); }
float abs(const float* z) { return static_cast<float>(std::hypot(double{z[0]}, double{z[1]})); }

void sqrt(double* real, double* imaginary, double a, double b) {
  // The wider type keeps the modulus of the largest numbers finite.
  const long double r = std::hypot(static_cast<long double>(a), static_cast<long double>(b));
  if (r == 0) {
    *real = *imaginary = 0;
  } else if (a > 0) {
    const long double s = std::sqrt((r + a) / 2);
    *real = static_cast<double>(s);
    *imaginary = static_cast<double>(b / 2.0L / s);
  } else {
    const long double s = std::sqrt((r - a) / 2), signed_s = b < 0 ? -s : s;
    *real = static_cast<double>(b / 2.0L / signed_s);
    *imaginary = static_cast<double>(signed_s);
  }
}

void sqrt(double* root, const double* z) { sqrt(&root[0], &root[1], z[0], z[1]); }

void sqrt(float* root, const float* z) {
  double real, imaginary;
  sqrt(&real, &imaginary, z[0], z[1]);
  root[0] = static_cast<float>(real), root[1] = static_cast<float>(imaginary);
}

}  // namespace serv
