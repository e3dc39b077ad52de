#include "lapack/kernel/least_squares/least_squares.hpp"
#include "lapack/kernel/least_squares/scaled_problem.hpp"
#include "lapack/kernel/qr/algorithms.hpp"
#include "lapack/kernel/qr/qr.hpp"
#include "lapack/kernel/triangular/triangular.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {

// The tall one of A and A' is QR. If that is op(A), X = inv(R) Q'B; else X = Q inv(R') B.
Info dgels(char trans, idx m, idx n, idx nrhs, DMat a, DMat b, DArray work, idx lwork) {
  if (const Info wrong = first_wrong("DGELS ", {letter(trans, "NT", 1), size(m, 2), size(n, 3), size(nrhs, 4),
                                                holds(a, m, 6), holds(b, max(m, n), 8)}))
    return wrong;
  const bool tall = m >= n, overdetermined = tall == is(trans, 'N');
  const idx k = min(m, n), order = max(m, n);
  const idx nb = max(ilaenv(BlockSize, tall ? "DGEQRF" : "DGELQF", ' ', m, n),
                     ilaenv(BlockSize, tall ? "DORMQR" : "DORMLQ", 'L', order, nrhs, k));
  const idx best = max(1, k + max(k, nrhs) * nb);
  with_best(work, best);
  if (const Info wrong = first_wrong("DGELS ", {enough(lwork, max(1, k + max(k, nrhs)), 10)})) return wrong;
  if (lwork == -1) return 0;
  if (k == 0 || nrhs == 0) {
    dlaset('A', order, nrhs, 0, 0, b);
    return 0;
  }

  ScaledProblem problem;
  if (const Info wrong = problem.scale("DGELS", 5, m, n, a, overdetermined ? order : k, nrhs, b))
    return wrong;
  if (problem.solved()) return 0;
  const DArray tau = work, rest = work.from(k + 1);
  if (const Info failed = (tall ? ao_dgeqrf : dgelqf)(m, n, a, tau, rest, lwork - k)) return failed;
  const auto multiply = [&] {
    (tall ? dormqr : dormlq)('L', other(as<Op>(trans)), order, nrhs, k, a, tau, b, rest, lwork - k);
  };
  if (overdetermined) multiply();
  if (const Info zero = dtrtrs(tall ? 'U' : 'L', trans, 'N', k, nrhs, a, b)) return zero;
  if (!overdetermined) {
    dlaset('A', order - k, nrhs, 0, 0, b.from(k + 1, 1));
    multiply();
  }
  problem.undo(overdetermined ? k : order, nrhs, b);
  return with_best(work, best);
}

}  // namespace lapack
