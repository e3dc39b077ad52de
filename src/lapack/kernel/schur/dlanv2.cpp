#include <cmath>
#include <utility>

#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/schur/schur.hpp"

namespace lapack {
namespace {

// (a b; c d) on its way to the standard form, and the rotation that has brought it there.
struct Square {
  double a, b, c, d, cs = 1, sn = 0;

  bool opposite_signs() const { return (b < 0) != (c < 0); }

  void then_rotated(double cosine, double sine) {
    const double product = cs * cosine - sn * sine;
    sn = cs * sine + sn * cosine;
    cs = product;
  }

  // For b = 0.
  void exchange_rows_and_columns() {
    std::swap(a, d);
    b = -c, c = 0;
    then_rotated(0, 1);
  }

  // Makes it triangular if its eigenvalues are real beyond doubt.
  bool separate() {
    const double p = (a - d) / 2, larger = max(std::abs(b), std::abs(c));
    const double smaller = min(std::abs(b), std::abs(c)) * (opposite_signs() ? -1 : 1);
    const double scale = max(std::abs(p), larger), discriminant = p / scale * p + larger / scale * smaller;
    if (!(discriminant >= 4 * ulp) || std::isnan(c)) return false;  // min and max lose a NaN in c
    const double z = p + sign(std::sqrt(scale) * std::sqrt(discriminant), p), length = dlapy2(c, z);
    a = d + z;
    d -= larger / z * smaller;
    cs = z / length, sn = c / length;
    b -= c, c = 0;
    return true;
  }

  void level_diagonal() {
    // Only the direction of these two matters, and subnormal numbers would not give it to full precision.
    const double up = max(std::abs(b + c), std::abs(a - d)) < 0x1p-900 ? 0x1p200 : 1;
    const double sum = (b + c) * up, difference = (a - d) * up, length = dlapy2(sum, difference);
    cs = std::sqrt(0.5 * (1 + std::abs(sum) / length));
    sn = -(difference / 2 / (length * cs)) * sign(1, sum);
    const double aa = a * cs + b * sn, bb = b * cs - a * sn, cc = c * cs + d * sn, dd = d * cs - c * sn;
    b = bb * cs + dd * sn;
    c = cc * cs - aa * sn;
    a = d = 0.5 * ((aa * cs + cc * sn) + (dd * cs - bb * sn));
  }

  // For a = d, with b and c of one sign.
  void separate_close_values() {
    const double root_b = std::sqrt(std::abs(b)), root_c = std::sqrt(std::abs(c));
    const double p = sign(root_b * root_c, c), unit = 1 / std::sqrt(std::abs(b + c));
    a += p, d -= p;
    b -= c, c = 0;
    then_rotated(root_b * unit, root_c * unit);
  }

  void standardize() {
    if (c == 0) return;
    if (b == 0) return exchange_rows_and_columns();
    if ((a - d == 0 && opposite_signs()) || separate()) return;
    level_diagonal();
    if (c == 0) return;
    if (b == 0) exchange_rows_and_columns();
    else if (!opposite_signs()) separate_close_values();
  }
};

}  // namespace

void dlanv2(double& a, double& b, double& c, double& d, double& rt1r, double& rt1i, double& rt2r,
            double& rt2i, double& cs, double& sn) {
  Square s{a, b, c, d};
  s.standardize();
  a = rt1r = s.a, b = s.b, c = s.c, d = rt2r = s.d;
  cs = s.cs, sn = s.sn;
  rt1i = rt2i = 0;
  if (s.c != 0) rt2i = -(rt1i = std::sqrt(std::abs(s.b)) * std::sqrt(std::abs(s.c)));
}

}  // namespace lapack
