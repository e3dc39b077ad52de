// A pencil as it was before scaling, kept where that can do harm.
//
// Balancing makes small eigenvalues accurate. But what the drivers find has errors as large as the balanced
// pencil, and its factors magnify some of these, in nearly triangular matrices up to 1 / eps times. Vectors
// that this has spoiled are found again (mending.hpp). Where the part above the diagonal is heavy, as in a
// Hessenberg matrix of ones, it spoils eigenvalues too, and the driver must solve without scaling.
#pragma once

#include <optional>

#include "lapack/base/check.hpp"
#include "lapack/kernel/schur/growth.hpp"

namespace lapack::schur {

// What `mend` and `check` answer if the eigenvalues are wrong. No driver returns it.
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
  // Drivers that find vectors keep a copy `before`. For others the balanced pencil is scaled back.
  Unscaled(bool vectors, Pencil before, Pencil balanced, Balancing balancing);

  // Whether scaling can have done harm.
  explicit operator bool() const { return doubtful_; }
  // The answer where memory is refused: 0 if the harm is small at worst.
  Info without_memory() const { return grave_ ? no_memory : 0; }

  // Gives the pencil back to the driver.
  void restore(DMat to_a, DMat to_b = {}) const;

  // What a driver that finds no vectors must fill, if anything.
  Growth* growth() { return growth_ && *growth_ ? &*growth_ : nullptr; }

  // Without memory A is null.
  const idx n;
  const Balancing balancing;
  DMat a{}, b{};
  double a_norm = 0, b_norm = 0, balanced_a_norm = 0, balanced_b_norm = 0;

 private:
  bool keep(Pencil pencil);
  void scale_back() const;

  bool doubtful_ = false, grave_ = false;
  std::optional<Scratch<double>> memory_;
  std::optional<Growth> growth_;
};

}  // namespace lapack::schur
