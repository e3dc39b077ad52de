// Making and applying the rotations and small reflectors of the QR and QZ iterations, here called turns.
#pragma once

#include <cmath>
#include <span>

#include "lapack/kernel/reflectors/reflectors.hpp"
#include "lapack/kernel/rotations/rotations.hpp"
#include "lapack/kernel/schur/blocks.hpp"
#include "lapack_ps/turns.hpp"

namespace lapack::schur {

using ps::Turn;
using Turns = std::span<const Turn>;

inline Turn turn_at(idx at, Turn::Kind kind, double a = 0, double b = 0, double c = 0) {
  return {kind, static_cast<std::int32_t>(at), a, b, c};
}
inline Turn rotation(idx at, double cosine, double sine) { return turn_at(at, Turn::Rotation, cosine, sine); }

// The rotation that makes (x, y) := (r, 0); it does so to the two.
inline Turn rotation_onto_first(idx at, double& x, double& y) {
  double cosine, sine, r;
  dlartg(x, y, cosine, sine, r);
  x = r, y = 0;
  return rotation(at, cosine, sine);
}
// The same for (x, y) := (0, r).
inline Turn rotation_onto_second(idx at, double& x, double& y) {
  const Turn mirrored = rotation_onto_first(at, y, x);
  return rotation(at, mirrored.a, -mirrored.b);
}

// The reflector of order 2 or 3 that makes x := (beta, 0, 0), as dlarfg chooses it; it does so to x.
inline Turn reflector(idx at, idx order, double* x) {
  double tau, v[2]{x[1], order == 3 ? x[2] : 0};
  const double tail = std::abs(v[0]) + std::abs(v[1]), all = std::abs(x[0]) + tail;
  if (tail != 0 && all > 0x1p-480 && all < 0x1p480) {  // the squares need no scaling
    const double beta = -sign(std::sqrt(x[0] * x[0] + (v[0] * v[0] + v[1] * v[1])), x[0]);
    tau = (beta - x[0]) / beta;
    for (double& entry : v) entry /= x[0] - beta;
    x[0] = beta;
  } else {
    dlarfg(order, x[0], DVec{v}, tau);
  }
  x[1] = x[order - 1] = 0;
  return turn_at(at, order == 3 ? Turn::Reflector3 : Turn::Reflector2, tau, v[0], v[1]);
}

// From the left, within some columns, and from the right, within some rows.
inline void turn_rows(Turns turns, DMat a, Block columns) {
  if (!columns.empty()) ps::turn_rows(turns.data(), turns.size(), columns.order(), a.from(1, columns.first));
}
inline void turn_columns(Turns turns, DMat a, Block rows) {
  if (!rows.empty()) ps::turn_columns(turns.data(), turns.size(), rows.order(), a.from(rows.first, 1));
}
inline void turn_rows(const Turn& turn, DMat a, Block columns) { turn_rows({&turn, 1}, a, columns); }
inline void turn_columns(const Turn& turn, DMat a, Block rows) { turn_columns({&turn, 1}, a, rows); }

}  // namespace lapack::schur
