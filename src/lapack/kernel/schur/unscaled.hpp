// A pencil as it was before scaling, kept where that can do harm.
//
// Balancing makes small eigenvalues accurate. But what the drivers find has errors as large as the balanced
// pencil, and its factors magnify some of these, in nearly triangular matrices up to 1 / eps times. Vectors
// that this has spoiled are found again (mending.hpp). Where the part above the diagonal is heavy, as in a
// Hessenberg matrix of ones, it spoils eigenvalues too, and the driver must solve without scaling.
#pragma once

#include <optional>

#include "lapack/base/check.hpp"
#include "serv/scratch.hpp"

namespace lapack::schur {

// In units of the order times eps, beside norms of 1: what may be left of |beta A x - w B x| / |x|, and what
// shows that w is wrong.
inline constexpr double good_error = 10, most_error = 30;

// What `mend` answers if the eigenvalues are wrong. No driver returns it.
inline constexpr idx spoiled = -1027;

// A single matrix has no B.
struct Pencil {
  idx n;
  CMat a, b{};
};

// What dgebal and dggbal tell. A single matrix has no left factors: they are 1 / right.
struct Balancing {
  char job;
  idx ilo, ihi;
  CArray left, right;
};

class Unscaled {
 public:
  // What scaling can have done at worst.
  enum class Harm { None, ToVectors, ToValues };

  // A driver keeps a copy `before`, whose matrices are null where memory was refused. Only one that finds no
  // vectors of a single matrix needs none: the factors are powers of 2, so the way back is exact.
  Unscaled(bool vectors, Pencil before, Pencil balanced, Balancing balancing);

  Harm harm() const { return harm_; }
  // Whether the pencil is at hand. There is no need for it without harm.
  bool is_kept() const { return a.p; }
  // The answer where memory is refused.
  Info without_memory() const { return harm_ == Harm::ToValues ? no_memory : 0; }

  // Gives the pencil back to the driver.
  void restore(DMat to_a, DMat to_b = {}) const;

  const idx n;
  const Balancing balancing;
  DMat a{}, b{};
  double a_norm = 0, b_norm = 0;

 private:
  Harm harm_of(double growth, bool vectors) const;
  void scale_back() const;

  Harm harm_ = Harm::None;
  std::optional<Scratch<double>> memory_;
};

}  // namespace lapack::schur
