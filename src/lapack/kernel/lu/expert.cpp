// The refinement and the expert driver of general systems.
#include "lapack/kernel/condition/expert.hpp"
#include "lapack/kernel/condition/bounds.hpp"
#include "lapack/kernel/condition/condition.hpp"
#include "lapack/kernel/lu/equilibration.hpp"
#include "lapack/kernel/lu/lu.hpp"

namespace lapack {
namespace {

// What bound_errors works with for a general system: the unfactored matrix a gives residuals and
// magnitudes, while af and ipiv give solutions. Both must belong to the same, equally scaled
// matrix.
struct System {
  Op op;
  idx n;
  CMat a, af;
  Array<const idx> ipiv;
  // A row of op(A) has up to n entries, and the right-hand side adds one more term to each
  // residual.
  idx nonzeros = n + 1;

  // r becomes b - op(A) x; b is copied first because the product is subtracted in place.
  void residual(CArray b, CArray x, DArray r) const {
    blas::xdcopy(n, b, r);
    blas::xdgemv(op, n, n, -1, a, x, 1, r);
  }
  // Goes through a by columns for either op, and does not clear w, so what w holds beforehand
  // matters.
  void magnitudes(CArray x, DArray w) const {
    for (idx j = 1; j <= n; ++j) add_magnitudes(op, j, {&a(1, j), 1, n}, x, w);
  }
  // The parameter hides the member op, so the caller chooses the direction of each solve. r is
  // passed as an n x 1 matrix and overwritten.
  void solve(Op op, DArray r) const { dgetrs(op, n, 1, af, ipiv, {r.p, n}); }
};

// How much smaller the largest entry of U is than that of A, in the first n columns.
double pivot_growth(idx rows, idx n, CMat a, CMat af, DArray work) {
  // af also holds L below its diagonal; 'U' limits the norm to the upper triangle.
  const double u = dlantr('M', 'U', 'N', n, n, af, work);
  return u == 0 ? 1 : dlange('M', rows, n, a, work) / u;
}

}  // namespace

// x must already hold a solution computed from af and ipiv, as it is the starting point of the
// refinement.
Info dgerfs(char trans, idx n, idx nrhs, CMat a, CMat af, Array<const idx> ipiv, CMat b, DMat x, DArray ferr,
            DArray berr, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DGERFS", {letter<Op>(trans, 1), size(n, 2), size(nrhs, 3), holds(a, n, 5),
                                        holds(af, n, 7), holds(b, n, 10), holds(x, n, 12)}))
    return bad;
  return bound_errors(System{as<Op>(trans), n, a, af, ipiv}, nrhs, b, x, ferr, berr, work, iwork);
}

Info dgesvx(char fact, char trans, idx n, idx nrhs, DMat a, DMat af, Array<idx> ipiv, char& equed, DArray r,
            DArray c, DMat b, DMat x, double& rcond, DArray ferr, DArray berr, DArray work,
            Array<idx> iwork) {
  if (is_any(fact, "NE")) equed = 'N';
  if (Info bad = first_wrong_so_far(
          "DGESVX", {letter(fact, "NEF", 1), letter<Op>(trans, 2), size(n, 3), size(nrhs, 4), holds(a, n, 6),
                     holds(af, n, 8), letter(equed, "NRCB", 10)}))
    return bad;
  // Built only after equed has passed its check, since the letter decides which of r and c count
  // as given factors.
  Scaling rows{equed, "RB", r}, columns{equed, "CB", c};
  if (Info bad = first_wrong(
          "DGESVX", {rows.positive(n, 11), columns.positive(n, 12), holds(b, n, 14), holds(x, n, 16)}))
    return bad;
  if (double amax; is(fact, 'E') && dgeequ(n, n, a, r, c, rows.condition, columns.condition, amax) == 0)
    dlaqge(n, n, a, r, c, rows.condition, columns.condition, amax, equed);

  const bool plain = is(trans, 'N');
  // The 1-norm of the transpose is the infinity norm of A, so the transposed system is estimated
  // with 'I'.
  const char norm = plain ? '1' : 'I';
  (plain ? rows : columns).apply(n, nrhs, b);
  const Info info = Expert{fact, n, nrhs, b, x, rcond}.solve(
      [&] {
        // The factorization overwrites its matrix, and dgerfs still needs a for the residuals, so
        // a copy is factored.
        dlacpy('F', n, n, a, af);
        return ao_dgetrf(n, n, af, ipiv);
      },
      [&] { dgecon(norm, n, af, dlange(norm, n, n, a, work), rcond, work, iwork); },
      [&] {
        // dgetrs solves in place, so x must hold the scaled right-hand sides by now. Restoring
        // waits until after dgerfs, whose residuals compare x with the scaled a and b.
        dgetrs(trans, n, nrhs, af, ipiv, x);
        dgerfs(trans, n, nrhs, a, af, ipiv, b, x, ferr, berr, work, iwork);
        (plain ? columns : rows).restore(n, nrhs, x, ferr);
      });
  // With a positive info U may be incomplete, so the growth is measured over the columns that
  // sound_columns allows.
  if (info >= 0 && n > 0) work(1) = pivot_growth(n, sound_columns(info, n), a, af, work);
  return info;
}

}  // namespace lapack
