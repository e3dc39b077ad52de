// Both vectors of an eigenvalue of a pencil H - w T in Hessenberg form, from one Gaussian elimination.
#pragma once

#include "lapack/base/work_area.hpp"
#include "lapack/kernel/schur/eigenvalue.hpp"

namespace lapack::schur {

class HessenbergSolver {
 public:
  // How many numbers of work one of order n takes.
  static idx room(idx n, bool pencil) { return (pencil ? 4 : 3) * n * n + 3 * n; }

  HessenbergSolver() = default;
  // Without T it is I. The norms are those by which eigenvalues have been scaled.
  HessenbergSolver(idx n, bool pencil, double h_norm, double t_norm, Work work);
  void keep(CMat h, CMat t) const;

  // M = beta H - w T
  void factor(Eigenvalue value);
  // M x, or x^H M, is small beside x.
  void find_right(Parts x) const;
  void find_left(Parts x) const;
  // x := a multiple of inv(M) x
  void solve(Parts x) const;
  // |M x| / |x|
  double error(Eigenvalue value, Parts x) const;

  double norm_of_row(idx i) const;  // of H, beside |H| = 1

 private:
  Parts row(idx i, idx from) const { return {u_.from(from, 2 * i - 1), parts_}; }
  void finish_row(idx i) const;
  void eliminate(idx i) const;
  void solve_enlarged(idx i, Complex sum, Parts x) const;
  void finish_entry(idx i, Complex right_side, Parts x) const;
  Complex sum_behind(idx i, Parts x) const;

  idx n_ = 0, parts_ = 1;
  double h_norm_ = 0, t_norm_ = 0;
  // The rows of H and T are columns here. Row i of U, which M becomes, takes the columns 2i - 1 (its real
  // part) and 2i (its imaginary one).
  DMat h_{}, t_{}, u_{};
  DMat steps_{};  // the multipliers, and whether the rows i and i + 1 were interchanged
};

}  // namespace lapack::schur
