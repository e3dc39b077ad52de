// The reflectors of kd neighbouring sweeps, on their way to Q. Reflector p acts on kd columns of Q from
// number p on, as far as there are any, and stands in these rows of V, in the column of its sweep.
// With kd = 3:
//
//   1 . .
//   v 1 .    layer 2
//   v v 1
//   1 v v
//   v 1 v    layer 1
//   v v 1
//
// They were made column by column. But those of one column commute, and one overlaps an earlier column's only
// in its own layer or the one below. So Q may take the layers from the bottom up, each as one block I + W V'.
#pragma once

#include "serv/helpers.hpp"

namespace lapack {

struct Layers {
  idx n, m, kd;  // Q is n x m
  DArray buffer;

  static idx buffer_length(idx n, idx m, idx kd) { return 5 * kd * (max(n, m) + kd); }
  idx count() const { return (m - 2) / kd + 1; }
  idx first(idx layer) const { return (count() - layer) * kd + 1; }
  idx reflectors(idx layer) const { return min(kd, m - first(layer)); }
  idx length(idx p) const { return min(kd, m - p + 1); }

  DMat w(idx layer) const { return {&buffer(1 + (first(layer) - 1) * 2 * kd), 2 * kd}; }
  DArray products() const { return &buffer(1 + 2 * kd * (kd + max(n, m))); }  // n x kd
  DMat v(idx layer) const {
    return {&buffer(1 + 3 * kd * (kd + max(n, m)) + (layer - 1) * 2 * kd * kd), 2 * kd};
  }

  void build(idx layer, CArray tau, CMat sweeps, DArray work) const;
  void apply(idx layer, idx rows, DMat q, DMat x) const;
  // The layers are built side by side. Then each part applies all of them to its own rows.
  void multiply(idx parts, Helpers& helpers, CArray tau, CMat sweeps, DMat q) const;
};

// C := C (I - tau v v') for m rows; `work` holds m numbers.
void reflect_columns(idx m, idx length, double tau, CArray v, DMat c, DArray work);

}  // namespace lapack
