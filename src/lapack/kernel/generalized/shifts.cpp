#include "lapack/kernel/generalized/shifts.hpp"

#include "lapack/kernel/schur/complex.hpp"

namespace lapack::schur {

void first_column_of_double_shift(CMat h, CMat t, Block active, double h_scale, double t_scale,
                                  double (&v)[3]) {
  const auto quotient = [&](idx i, idx j) { return h_scale * h(i, j) / (t_scale * t(j, j)); };
  const auto [f, l] = active;
  const double end11 = quotient(l - 1, l - 1), end21 = quotient(l, l - 1), end12 = quotient(l - 1, l);
  const double end22 = quotient(l, l), end_u = t(l - 1, l) / t(l, l);
  const double m11 = quotient(f, f), m21 = quotient(f + 1, f), m12 = quotient(f, f + 1);
  const double m22 = quotient(f + 1, f + 1), u = t(f, f + 1) / t(f + 1, f + 1);
  v[0] = (end11 - m11) * (end22 - m11) - end12 * end21 + end21 * end_u * m11 + (m12 - m11 * u) * m21;
  v[1] = ((m22 - m11) - m21 * u - (end11 - m11) - (end22 - m11) + end21 * end_u) * m21;
  v[2] = quotient(f + 2, f + 1) * m21;
}

// Its first column is a null vector (scale, -u1, -u2) of the rows j + 1 and j + 2, found with complete
// pivoting.
Turn opposite_reflector(CMat t, idx j) {
  const auto size_of_row = [&](idx i) { return max(std::abs(t(i, j + 1)), std::abs(t(i, j + 2))); };
  const idx row = size_of_row(j + 1) >= size_of_row(j + 2) ? j + 1 : j + 2, other_row = 2 * j + 3 - row;
  double scale = 0, u1 = 1, u2 = 0;
  if (!(size_of_row(row) < safe_minimum)) {
    const bool exchanged = std::abs(t(row, j + 2)) > std::abs(t(row, j + 1));
    const idx column = j + 1 + exchanged, other_column = j + 2 - exchanged;
    const double w11 = t(row, column), w12 = t(row, other_column), l = t(other_row, column) / w11;
    const double w22 = t(other_row, other_column) - l * w12;
    if (std::abs(w22) < safe_minimum) {
      u1 = -w12 / w11, u2 = 1;
    } else {
      u1 = t(row, j), u2 = t(other_row, j) - l * u1;
      scale = std::abs(w22) < std::abs(u2) ? std::abs(w22 / u2) : 1;
      if (std::abs(w11) < std::abs(u1)) scale = min(scale, std::abs(w11 / u1));
      u2 = scale * u2 / w22;
      u1 = (scale * u1 - w12 * u2) / w11;
    }
    if (exchanged) std::swap(u1, u2);
  }
  const double length = std::sqrt(scale * scale + u1 * u1 + u2 * u2), factor = -1 / (scale + length);
  return turn_at(j, Turn::Reflector3, 1 + scale / length, factor * u1, factor * u2);
}

namespace {

struct ComplexRotation {
  double cosine;
  Complex sine;

  ComplexRotation(double c, Complex s) {
    const double length = dlapy3(c, s.re, s.im);
    cosine = c / length, sine = s / length;
  }
  // The one with the cosine |x| and the sine y times the phase of x, up to a factor.
  static ComplexRotation along(Complex x, Complex y) {
    const double size = modulus(x);
    return size <= safe_minimum ? ComplexRotation(0, 1) : ComplexRotation(size, x / size * y);
  }
};

}  // namespace

void betas_of_pair(CMat h, CMat t, idx k, const PairOfValues& w, double* beta) {
  const double a11 = h(k, k), a21 = h(k + 1, k), a12 = h(k, k + 1), a22 = h(k + 1, k + 1);
  const double b11 = t(k, k), b22 = t(k + 1, k + 1), s = w.scale1;
  // The right rotation has a null vector of the singular s A - w B for its first column.
  const Complex value(w.wr1, w.wi), c11 = s * a11 - b11 * value, c22 = s * a22 - b22 * value;
  const ComplexRotation z = magnitude(c11) + std::abs(s * a12) > std::abs(s * a21) + magnitude(c22)
                                ? ComplexRotation(s * a12, -1 * c11)
                                : ComplexRotation::along(conjugate(c22), -s * a21);
  // The left one clears what A or B makes of that vector, whichever is larger.
  const double a_size = std::abs(a11) + std::abs(a12) + std::abs(a21) + std::abs(a22);
  const ComplexRotation q =
      s * a_size > magnitude(value) * (std::abs(b11) + std::abs(b22))
          ? ComplexRotation(z.cosine * b11, b22 * conjugate(z.sine))
          : ComplexRotation::along(z.cosine * a11 + a12 * z.sine, conjugate(z.cosine * a21 + a22 * z.sine));
  const double cosines = q.cosine * z.cosine;
  const Complex sines = q.sine * z.sine;
  beta[0] = modulus(cosines * b11 + b22 * sines);
  beta[1] = modulus(cosines * b22 + b11 * sines);
}

}  // namespace lapack::schur
