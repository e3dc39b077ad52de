#include "lapack/kernel/condition/refinement.hpp"

#include "lapack/kernel/condition/bounds.hpp"
#include "lapack/kernel/lu/lu.hpp"

namespace lapack {
namespace {

struct General {
  Op op;
  idx n;
  CMat a, af;
  Array<const idx> ipiv;
  idx nonzeros = n + 1;

  void residual(CArray b, CArray x, DArray r) const {
    blas::xdcopy(n, b, r);
    blas::xdgemv(op, n, n, -1, a, x, 1, r);
  }
  void magnitudes(CArray x, DArray w) const {
    for (idx j = 1; j <= n; ++j) add_magnitudes(op, j, {&a(1, j), 1, n}, x, w);
  }
  void solve(Op op, DArray r) const { dgetrs(op, n, 1, af, ipiv, {r.p, n}); }
};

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

Info dgerfs(char trans, idx n, idx nrhs, CMat a, CMat af, Array<const idx> ipiv, CMat b, DMat x, DArray ferr,
            DArray berr, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DGERFS", {letter<Op>(trans, 1), size(n, 2), size(nrhs, 3), holds(a, n, 5),
                                        holds(af, n, 7), holds(b, n, 10), holds(x, n, 12)}))
    return bad;
  bound_errors(General{as<Op>(trans), n, a, af, ipiv}, nrhs, b, x, ferr, berr, work, iwork);
  return 0;
}

Info dtrrfs(char uplo, char trans, char diag, idx n, idx nrhs, CMat a, CMat b, CMat x, DArray ferr,
            DArray berr, DArray work, Array<idx> iwork) {
  if (Info bad =
          first_wrong("DTRRFS", {letter<Uplo>(uplo, 1), letter<Op>(trans, 2), letter<Diag>(diag, 3),
                                 size(n, 4), size(nrhs, 5), holds(a, n, 7), holds(b, n, 9), holds(x, n, 11)}))
    return bad;
  const FullTriangle triangle(as<Uplo>(uplo), as<Diag>(diag), n, a);
  bound_errors(Triangular{as<Op>(trans), triangle}, nrhs, b, x, ferr, berr, work, iwork);
  return 0;
}

Info dtprfs(char uplo, char trans, char diag, idx n, idx nrhs, CArray ap, CMat b, CMat x, DArray ferr,
            DArray berr, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DTPRFS", {letter<Uplo>(uplo, 1), letter<Op>(trans, 2), letter<Diag>(diag, 3),
                                        size(n, 4), size(nrhs, 5), holds(b, n, 8), holds(x, n, 10)}))
    return bad;
  const PackedTriangle triangle(as<Uplo>(uplo), as<Diag>(diag), n, ap);
  bound_errors(Triangular{as<Op>(trans), triangle}, nrhs, b, x, ferr, berr, work, iwork);
  return 0;
}

Info dtbrfs(char uplo, char trans, char diag, idx n, idx kd, idx nrhs, CMat ab, CMat b, CMat x, DArray ferr,
            DArray berr, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong(
          "DTBRFS", {letter<Uplo>(uplo, 1), letter<Op>(trans, 2), letter<Diag>(diag, 3), size(n, 4),
                     size(kd, 5), size(nrhs, 6), holds(ab, kd + 1, 8), holds(b, n, 10), holds(x, n, 12)}))
    return bad;
  const BandTriangle triangle(as<Uplo>(uplo), as<Diag>(diag), n, kd, ab);
  bound_errors(Triangular{as<Op>(trans), triangle}, nrhs, b, x, ferr, berr, work, iwork);
  return 0;
}

}  // namespace lapack
