// Sweeps of Jacobi rotations on A diag(d). The factors d take up the cosines, so that a rotation costs two
// multiplications an entry and not four. The lengths sva follow the rotations by formula, and are measured
// anew where that has cancelled. The pairs are taken in tiles of 8 by 8 columns, which stay in the cache.
#pragma once

#include <cmath>
#include <cstdint>

#include "base/team.hpp"

namespace lapack {

struct JacobiSweeps {
  idx m, n;
  DMat a;
  DArray d, sva;
  idx mv;  // rows of V
  DMat v;
  double eps, sfmin, tol;
  DArray work;  // m elements
  double big = 1 / sfmin;
  double slack = double(n);  // the last sweep has cosines below slack * tol
  idx hasty_sweeps = 0;      // in so many a row or a tile is given up when it seems orthogonal already
  double zero_length = 0;    // columns up to this length count as zero
  double trusted = 0.1;      // a formula that shrinks the square of a length more than that is not

  // Sweeps over all pairs, or with n1 >= 0 over those with p <= n1 < q, until the columns are orthogonal.
  // Returns the number of the last sweep, or most + 1.
  idx run(idx most, idx n1 = -1);
  // By length, descending.
  void sort();

  double largest_cosine = 0, largest_sine = 0;  // of the last sweep

  // All that follows is the state and the steps of run().
  enum Tile { Diagonal, Ahead, OffDiagonal };  // Ahead: the next diagonal tile, before its turn
  const idx width = min<idx>(8, n);
  const double small = sfmin / eps, root_eps = std::sqrt(eps), root_sfmin = std::sqrt(sfmin);
  bool hasty = false;
  bool exchanges = true, missed = false;    // an exchange can bring a column to rows that are done without it
  std::int64_t rotations = 0, skipped = 0;  // skipped: pairs since the last rotation

  double measure(idx p, double about) const;
  double cosine(idx p, idx q, double np, double nq) const;
  void rotate(idx p, idx q, double t);
  void rotate_pair(idx p, idx q, double& np, double g, bool reversed);
  double project(idx p, idx q, double np, double nq, double g);
  bool orthogonalise(Tile tile, idx p, idx q, double& np);
  idx bring_longest_to(idx p);  // tells where it was
  void diagonal_tile(Tile tile, Span columns);
  bool off_diagonal_tile(Span rows, Span columns);
  void sweep(idx n1);
};

}  // namespace lapack
