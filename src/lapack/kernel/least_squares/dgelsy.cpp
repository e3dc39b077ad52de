// Least squares by a complete orthogonal factorization. With column pivoting A P = Q [R11 R12; 0 R22], where
// the rank is chosen so that R22 counts as zero. Then [R11 R12] = [T 0] Z, and the shortest solution is
//
//     X = P Z' [inv(T) (Q'B)(1 : rank); 0].
#include "blas/blas.hpp"
#include "lapack/base/worker.hpp"
#include "lapack/kernel/least_squares/least_squares.hpp"
#include "lapack/kernel/least_squares/scaled_problem.hpp"
#include "lapack/kernel/qr/algorithms.hpp"
#include "lapack/kernel/qr/qr.hpp"
#include "lapack/kernel/qr/rz.hpp"
#include "lapack/kernel/tuning/tuning.hpp"
#include "serv/scratch.hpp"

namespace lapack {
namespace {

// Of the triangle R of order k, with 2k elements of work.
idx estimated_rank(idx k, CMat r, double rcond, DArray work) {
  struct Estimate {
    idx job;
    DArray x;
    double value, s = 0, c = 1;
  };
  Estimate largest{1, work, std::abs(r(1, 1))}, smallest{2, work.from(k + 1), largest.value};
  if (largest.value == 0) return 0;
  for (idx rank = 1;; ++rank) {
    for (Estimate* e : {&largest, &smallest}) {
      blas::dscal(rank - 1, e->s, e->x);
      e->x(rank) = e->c;
      if (rank < k)
        dlaic1(e->job, rank, e->x, e->value, &r(1, rank + 1), r(rank + 1, rank + 1), e->value, e->s, e->c);
    }
    if (rank == k || !(smallest.value >= largest.value * rcond)) return rank;
  }
}

struct LeastSquares {
  const char* name;
  idx m, n, nrhs;
  DMat a, b;
  Array<idx> jpvt;
  double rcond;
  idx& rank;
  DArray work;
  idx k = min(m, n);

  Info check(bool more_follow) const {
    const std::initializer_list<Test> tests{size(m, 1), size(n, 2), size(nrhs, 3), holds(a, m, 5),
                                            holds(b, max(m, n), 7)};
    return more_follow ? first_wrong_so_far(name, tests) : first_wrong(name, tests);
  }

  // factor() leaves the factors of Q in the first k elements of work. Without an lwork nothing is blocked.
  template <class Factor>
  Info solve(Factor factor, idx lwork = 0) const {
    if (k == 0 || nrhs == 0) return rank = 0;
    ScaledProblem problem;
    if (const Info wrong = problem.scale(name, 4, m, n, a, m, nrhs, b)) return wrong;
    if (problem.solved()) return rank = 0;
    if (const Info failed = factor()) return failed;
    const DArray of_q = work, of_z = work.from(k + 1), rest = work.from(2 * k + 1);
    rank = estimated_rank(k, a, rcond, of_z);
    if (rank == 0) {
      dlaset('A', max(m, n), nrhs, 0, 0, b);
      return 0;
    }

    if (rank < n) lwork ? dtzrzf(rank, n, a, of_z, rest, lwork - 2 * k) : dtzrqf(rank, n, a, of_z);
    lwork ? dormqr('L', 'T', m, nrhs, k, a, of_q, b, rest, lwork - 2 * k)
          : dorm2r('L', 'T', m, nrhs, k, a, of_q, b, rest);
    eager_worker.trsm(Left, Upper, NoTrans, NonUnit, rank, nrhs, 1, a, b);
    dlaset('A', n - rank, nrhs, 0, 0, b.from(rank + 1, 1));
    if (rank < n)
      lwork ? dormrz('L', 'T', n, nrhs, rank, n - rank, a, of_z, b, rest, lwork - 2 * k)
            : dormr3('L', 'T', n, nrhs, rank, n - rank, a, of_z, b, rest);
    for (idx j = 1; j <= nrhs; ++j) {
      for (idx i = 1; i <= n; ++i) work(jpvt(i)) = b(i, j);
      blas::xdcopy(n, work, b.down(1, j));
    }
    problem.undo(n, nrhs, b);
    problem.of_a.undo(rank, rank, a, 'U');
    return 0;
  }
};

}  // namespace

Info dgelsy(idx m, idx n, idx nrhs, DMat a, DMat b, Array<idx> jpvt, double rcond, idx& rank, DArray work,
            idx lwork) {
  const LeastSquares driver{"DGELSY", m, n, nrhs, a, b, jpvt, rcond, rank, work};
  if (const Info wrong = driver.check(true)) return wrong;
  const idx k = min(m, n);
  const bool nothing = k == 0 || nrhs == 0;
  const idx nb =
      max(max(ilaenv(BlockSize, "DGEQRF", ' ', m, n), ilaenv(BlockSize, "DGERQF", ' ', m, n)),
          max(ilaenv(BlockSize, "DORMQR", ' ', m, n, nrhs), ilaenv(BlockSize, "DORMRQ", ' ', m, n, nrhs)));
  const idx least = nothing ? 1 : k + max(max(2 * k, n + 1), k + nrhs);
  const idx best = nothing ? 1 : max(least, max(k + 2 * n + nb * (n + 1), 2 * k + nb * nrhs));
  with_best(work, best);
  if (const Info wrong = first_wrong("DGELSY", {enough(lwork, least, 12)})) return wrong;
  if (lwork == -1) return 0;

  // The least work area is too short for the pivoting.
  const idx lacking = !nothing && lwork - k < 3 * n + 1 ? 3 * n + 1 : 0;
  const Scratch<double> own(lacking);
  if (lacking && !own) {
    serv::report(serv::xerbla, "DGELSY", serv::not_enough_memory);
    return no_memory;
  }
  const auto factor = [&] {
    return dgeqp3(m, n, a, jpvt, work, own ? own.get() : work.from(k + 1), own ? lacking : lwork - k);
  };
  if (const Info failed = driver.solve(factor, lwork)) return failed;
  return with_best(work, best);
}

Info dgelsx(idx m, idx n, idx nrhs, DMat a, DMat b, Array<idx> jpvt, double rcond, idx& rank, DArray work) {
  const LeastSquares driver{"DGELSX", m, n, nrhs, a, b, jpvt, rcond, rank, work};
  if (const Info wrong = driver.check(false)) return wrong;
  return driver.solve([&] { return dgeqpf(m, n, a, jpvt, work, work.from(min(m, n) + 1)); });
}

}  // namespace lapack
