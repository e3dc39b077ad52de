// Two matrices factored together, and the constrained problems that this solves.
#include "blas/blas.hpp"
#include "lapack/kernel/least_squares/least_squares.hpp"
#include "lapack/kernel/qr/algorithms.hpp"
#include "lapack/kernel/qr/qr.hpp"
#include "lapack/kernel/triangular/triangular.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {
namespace {

idx tuned(const char* name, idx m, idx n, idx k = -1) { return ilaenv(BlockSize, name, ' ', m, n, k); }
idx largest_tuned(idx m, idx n, idx k) {
  return max(max(tuned("DGEQRF", m, n), tuned("DGERQF", m, n)),
             max(tuned("DORMQR", m, n, k), tuned("DORMRQ", m, n, k)));
}

// Calls of routines that get the work area behind its first `kept` elements, and the best length for the
// whole that their answers imply.
struct Calls {
  DArray whole;
  idx lwork, kept, best;

  // Calls a routine whose last arguments are a work area and its length.
  template <class Routine, class... A>
  Info call(Routine routine, A... arguments) {
    const Info info = routine(arguments..., whole.from(kept + 1), lwork - kept);
    if (info == 0) best = max(best, kept + idx(whole(kept + 1)));
    return info;
  }
  Info tell() const { return with_best(whole, best); }
};

DMat column(idx n, DArray x) { return {x.p, max(1, n)}; }

// x := inv(R) x, and a copy of it; false if R is singular.
bool solve(idx n, CMat r, DArray x, DArray copy) {
  if (n > 0 && dtrtrs('U', 'N', 'N', n, 1, r, column(n, x)) != 0) return false;
  blas::xdcopy(n, x, copy);
  return true;
}

}  // namespace

Info dggqrf(idx n, idx m, idx p, DMat a, DArray taua, DMat b, DArray taub, DArray work, idx lwork) {
  const idx least = max(max(1, n), max(m, p));
  Calls w{work, lwork, 0,
          least * max(max(tuned("DGEQRF", n, m), tuned("DGERQF", n, p)), tuned("DORMQR", n, m, p))};
  w.tell();
  const Info wrong = first_wrong("DGGQRF", {size(n, 1), size(m, 2), size(p, 3), holds(a, n, 5),
                                            holds(b, n, 8), enough(lwork, least, 11)});
  if (wrong || lwork == -1) return wrong;
  if (const Info failed = w.call(ao_dgeqrf, n, m, a, taua)) return failed;
  w.call(dormqr, 'L', 'T', n, p, min(n, m), a, taua, b);
  if (const Info failed = w.call(dgerqf, n, p, b, taub)) return failed;
  return w.tell();
}

Info dggrqf(idx m, idx p, idx n, DMat a, DArray taua, DMat b, DArray taub, DArray work, idx lwork) {
  const idx least = max(max(1, n), max(m, p));
  Calls w{work, lwork, 0,
          least * max(max(tuned("DGERQF", m, n), tuned("DGEQRF", p, n)), tuned("DORMRQ", m, n, p))};
  w.tell();
  const Info wrong = first_wrong("DGGRQF", {size(m, 1), size(p, 2), size(n, 3), holds(a, m, 5),
                                            holds(b, p, 8), enough(lwork, least, 11)});
  if (wrong || lwork == -1) return wrong;
  if (const Info failed = w.call(dgerqf, m, n, a, taua)) return failed;
  w.call(dormrq, 'R', 'T', p, n, min(m, n), a.from(max(0, m - n) + 1, 1), taua, b);
  if (const Info failed = w.call(ao_dgeqrf, p, n, b, taub)) return failed;
  return w.tell();
}

// With B = [0 R] Q and A = Z T Q, the constraint fixes the last p entries of Q x, and the first n - p rows of
// T the others. The rows of Z'c - T Q x behind these are the residual.
Info dgglse(idx m, idx n, idx p, DMat a, DMat b, DArray c, DArray d, DArray x, DArray work, idx lwork) {
  const idx k = min(m, n), free = n - p;
  Calls w{work, lwork, p + k, n == 0 ? 1 : p + k + max(m, n) * largest_tuned(m, n, p)};
  w.tell();
  const Info wrong =
      first_wrong("DGGLSE", {size(m, 1), size(n, 2), between(p, max(0, n - m), n, 3), holds(a, m, 5),
                             holds(b, p, 7), enough(lwork, n == 0 ? 1 : m + n + p, 12)});
  if (wrong || lwork == -1 || n == 0) return wrong;
  const DArray of_q = work, of_z = work.from(p + 1);
  if (const Info failed = w.call(dggrqf, p, m, n, b, of_q, a, of_z)) return failed;
  w.call(dormqr, 'L', 'T', m, 1, k, a, of_z, column(m, c));
  if (p > 0 && !solve(p, b.from(1, free + 1), d, x.from(free + 1))) return 1;
  blas::xdgemv(NoTrans, free, p, -1, a.from(1, free + 1), d, 1, c);
  if (!solve(free, a, c, x)) return 2;

  if (const idx rows = k - free; rows > 0) {  // of the trapezoid that T has behind the free part
    blas::xdgemv(NoTrans, rows, n - k, -1, a.from(free + 1, k + 1), d.from(rows + 1), 1, c.from(free + 1));
    blas::xdtrmv(Upper, NoTrans, NonUnit, rows, a.from(free + 1, free + 1), d);
    blas::xdaxpy(rows, -1, d, c.from(free + 1));
  }
  w.call(dormrq, 'L', 'T', n, 1, p, b, of_q, column(n, x));
  return w.tell();
}

// With A = Q [R; 0] and B = Q T Z, the last n - m rows of Q'd fix the last n - m entries of Z y. Its others
// are best zero, and x makes up for the first m rows.
Info dggglm(idx n, idx m, idx p, DMat a, DMat b, DArray d, DArray x, DArray y, DArray work, idx lwork) {
  const idx k = min(n, p), fixed = n - m, zeros = p - fixed;
  Calls w{work, lwork, m + k, n == 0 ? 1 : m + k + max(n, p) * largest_tuned(n, m, p)};
  w.tell();
  const Info wrong = first_wrong("DGGGLM", {size(n, 1),
                                            between(m, 0, n, 2),
                                            {p < 0 || p < fixed, 3},
                                            holds(a, n, 5),
                                            holds(b, n, 7),
                                            enough(lwork, n == 0 ? 1 : m + n + p, 12)});
  if (wrong || lwork == -1) return wrong;
  for (idx i = 1; i <= zeros; ++i) y(i) = 0;
  if (n == 0) return 0;
  const DArray of_q = work, of_z = work.from(m + 1);
  if (const Info failed = w.call(dggqrf, n, m, p, a, of_q, b, of_z)) return failed;
  w.call(dormqr, 'L', 'T', n, 1, m, a, of_q, column(n, d));
  if (!solve(fixed, b.from(m + 1, zeros + 1), d.from(m + 1), y.from(zeros + 1))) return 1;
  blas::xdgemv(NoTrans, m, fixed, -1, b.from(1, zeros + 1), y.from(zeros + 1), 1, d);
  if (!solve(m, a, d, x)) return 2;
  w.call(dormrq, 'L', 'T', p, 1, k, b.from(n - k + 1, 1), of_z, column(p, y));
  return w.tell();
}

}  // namespace lapack
