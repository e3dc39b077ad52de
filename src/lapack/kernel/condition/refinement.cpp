#include "lapack/kernel/condition/refinement.hpp"

#include "lapack/kernel/condition/bounds.hpp"

namespace lapack {
namespace {

template <class Storage>
struct Triangular {
  Op op;
  Storage a;
  idx n = a.n, nonzeros = a.width + 2;

  void residual(CArray b, CArray x, DArray r) const {
    blas::xdcopy(n, x, r);
    a.multiply(op, r);
    for (idx i = 1; i <= n; ++i) r(i) = b(i) - r(i);
  }
  void magnitudes(CArray x, DArray w) const {
    for (idx j = 1; j <= n; ++j) {
      add_magnitudes(op, j, a.beside(j), x, w);
      w(j) += std::abs(a.pivot(j)) * std::abs(x(j));
    }
  }
  void solve(Op op, DArray r) const { a.solve(op, r); }
};
template <class Storage>
Triangular(Op, Storage) -> Triangular<Storage>;

}  // namespace

Info dtrrfs(char uplo, char trans, char diag, idx n, idx nrhs, CMat a, CMat b, CMat x, DArray ferr,
            DArray berr, DArray work, Array<idx> iwork) {
  if (Info bad =
          first_wrong("DTRRFS", {letter<Uplo>(uplo, 1), letter<Op>(trans, 2), letter<Diag>(diag, 3),
                                 size(n, 4), size(nrhs, 5), holds(a, n, 7), holds(b, n, 9), holds(x, n, 11)}))
    return bad;
  const FullTriangle triangle(as<Uplo>(uplo), as<Diag>(diag), n, a);
  return bound_errors(Triangular{as<Op>(trans), triangle}, nrhs, b, x, ferr, berr, work, iwork);
}

Info dtprfs(char uplo, char trans, char diag, idx n, idx nrhs, CArray ap, CMat b, CMat x, DArray ferr,
            DArray berr, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DTPRFS", {letter<Uplo>(uplo, 1), letter<Op>(trans, 2), letter<Diag>(diag, 3),
                                        size(n, 4), size(nrhs, 5), holds(b, n, 8), holds(x, n, 10)}))
    return bad;
  const PackedTriangle triangle(as<Uplo>(uplo), as<Diag>(diag), n, ap);
  return bound_errors(Triangular{as<Op>(trans), triangle}, nrhs, b, x, ferr, berr, work, iwork);
}

Info dtbrfs(char uplo, char trans, char diag, idx n, idx kd, idx nrhs, CMat ab, CMat b, CMat x, DArray ferr,
            DArray berr, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong(
          "DTBRFS", {letter<Uplo>(uplo, 1), letter<Op>(trans, 2), letter<Diag>(diag, 3), size(n, 4),
                     size(kd, 5), size(nrhs, 6), holds_band(ab, {kd}, 8), holds(b, n, 10), holds(x, n, 12)}))
    return bad;
  const BandTriangle triangle(as<Uplo>(uplo), as<Diag>(diag), n, kd, ab);
  return bound_errors(Triangular{as<Op>(trans), triangle}, nrhs, b, x, ferr, berr, work, iwork);
}

}  // namespace lapack
