// The orthogonal factors of the reductions to tridiagonal, Hessenberg and bidiagonal form. Their reflectors
// are those of a factorization, but where a reduction leaves a diagonal more they stand one position off: Q
// of order n is a 1 in one corner and the Q of n - 1 reflectors of order n - 1.
#include <algorithm>

#include "lapack/base/triangle.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/qr/algorithms.hpp"
#include "lapack/kernel/qr/qr.hpp"
#include "lapack/kernel/tuning/tuning.hpp"
#include "serv/scratch.hpp"

namespace lapack {
namespace {

// Of QR, QL and LQ: no reduction leaves the fourth form.
template <class T>
T by_form(Form form, T qr, T ql, T lq) {
  return !form.columnwise ? lq : form.forward ? qr : ql;
}
Form tridiagonal(char uplo) { return is(uplo, 'U') ? QL : QR; }

// C and its side.
struct Target {
  char side;
  idx m, n;
  DMat c;

  bool left() const { return is(side, 'L'); }
  idx order() const { return left() ? m : n; }
  idx least() const { return max(1, left() ? n : m); }
  // With another order, from a later position on.
  Target part(idx from, idx order) const {
    return {side, left() ? order : m, left() ? n : order, skip(as<Side>(side), c, from)};
  }

  // The best work area for reflectors that stand one off in a matrix of this order.
  idx best(Form form, idx whole) const {
    const Target inner = part(0, whole - 1);
    return least() *
           ilaenv(BlockSize, by_form(form, "DORMQR", "DORMQL", "DORMLQ"), side, inner.m, inner.n, whole - 1);
  }
  void multiply(Form form, char trans, idx k, CMat a, CArray tau, DArray work, idx lwork) const {
    by_form(form, dormqr, dormql, dormlq)(side, trans, m, n, k, a, tau, c, work, lwork);
  }
  void multiply_one_off(Form form, char trans, CMat a, CArray tau, DArray work, idx lwork) const {
    if (order() > 1)
      part(form.forward, order() - 1)
          .multiply(form, trans, order() - 1, skip(form.side(), a, form.forward, !form.forward), tau, work,
                    lwork);
  }
};

BlockedGeneration* generator(Form form) { return by_form(form, dorgqr, dorgql, dorglq); }

// Moves the vectors by a line, to where a factorization would have left them, and makes Q of order n >= 1.
void generate_one_off(Form form, idx n, DMat a, CArray tau, DArray work, idx lwork) {
  for (idx j = 3; j <= n; ++j)
    if (!form.columnwise) std::copy_backward(&a(1, j), &a(j - 1, j), &a(j, j));
    else if (!form.forward) std::copy_n(&a(1, j), j - 2, &a(1, j - 1));
    else std::copy_n(&a(n + 3 - j, n + 1 - j), j - 2, &a(n + 3 - j, n + 2 - j));
  const idx corner = form.forward ? 1 : n;
  for (idx i = 1; i <= n; ++i) a(i, corner) = a(corner, i) = i == corner;
  if (n > 1) generator(form)(n - 1, n - 1, n - 1, form.forward ? a.from(2, 2) : a, tau, work, lwork);
}

idx best_one_off(Form form, idx n) {
  return max(1, n - 1) * ilaenv(BlockSize, form.forward ? "DORGQR" : "DORGQL", ' ', n - 1, n - 1, n - 1);
}

}  // namespace

Info dormtr(char side, char uplo, char trans, idx m, idx n, CMat a, CArray tau, DMat c, DArray work,
            idx lwork) {
  const Target target{side, m, n, c};
  if (const Info wrong =
          first_wrong("DORMTR", {letter<Side>(side, 1), letter<Uplo>(uplo, 2), letter(trans, "NT", 3),
                                 size(m, 4), size(n, 5), holds(a, target.order(), 7), holds(c, m, 10),
                                 enough(lwork, target.least(), 12)}))
    return wrong;
  if (lwork != -1) {
    if (m == 0 || n == 0 || target.order() == 1) return with_best(work, 1);
    target.multiply_one_off(tridiagonal(uplo), trans, a, tau, work, lwork);
  }
  return with_best(work, target.best(tridiagonal(uplo), target.order()));
}

Info dormhr(char side, char trans, idx m, idx n, idx ilo, idx ihi, CMat a, CArray tau, DMat c, DArray work,
            idx lwork) {
  const Target target{side, m, n, c};
  const idx order = target.order();
  if (const Info wrong =
          first_wrong("DORMHR", {letter<Side>(side, 1), letter(trans, "NT", 2), size(m, 3), size(n, 4),
                                 between(ilo, 1, max(1, order), 5), between(ihi, min(ilo, order), order, 6),
                                 holds(a, order, 8), holds(c, m, 11), enough(lwork, target.least(), 13)}))
    return wrong;
  if (lwork != -1) {
    if (m == 0 || n == 0 || ihi == ilo) return with_best(work, 1);
    target.part(ilo - 1, ihi - ilo + 1)
        .multiply_one_off(QR, trans, a.from(ilo, ilo), tau.from(ilo), work, lwork);
  }
  return with_best(work, target.best(QR, ihi - ilo + 1));
}

Info dormbr(char vect, char side, char trans, idx m, idx n, idx k, CMat a, CArray tau, DMat c, DArray work,
            idx lwork) {
  const Target target{side, m, n, c};
  const idx order = target.order();
  const Form form = is(vect, 'Q') ? QR : LQ;
  if (const Info wrong = first_wrong(
          "DORMBR", {letter(vect, "QP", 1), letter<Side>(side, 2), letter(trans, "NT", 3), size(m, 4),
                     size(n, 5), size(k, 6), holds(a, form.columnwise ? order : min(order, k), 8),
                     holds(c, m, 11), enough(lwork, target.least(), 13)}))
    return wrong;
  if (lwork != -1) {
    if (m == 0 || n == 0) return with_best(work, 1);
    const char op = form.columnwise ? trans : other(as<Op>(trans));  // the Q of the rows is P'
    if (form.columnwise ? order >= k : order > k) target.multiply(form, op, k, a, tau, work, lwork);
    else target.multiply_one_off(form, op, a, tau, work, lwork);
  }
  return with_best(work, target.best(form, order));
}

// Many reflectors at a time are unpacked; a single one is a block where it lies.
Info dopmtr(char side, char uplo, char trans, idx m, idx n, CArray ap, CArray tau, DMat c, DArray work) {
  if (const Info wrong =
          first_wrong("DOPMTR", {letter<Side>(side, 1), letter<Uplo>(uplo, 2), letter(trans, "NT", 3),
                                 size(m, 4), size(n, 5), holds(c, m, 9)}))
    return wrong;
  const Side from = as<Side>(side);
  const Form form = tridiagonal(uplo);
  const idx whole = from == Left ? m : n, length = from == Left ? n : m, k = whole - 1, most = min(k, 384);
  if (m == 0 || n == 0 || k == 0) return 0;
  const Scratch<double> unpacked(length > few_lines ? k * most : 0);
  const Blocks blocks{k, unpacked ? most : 1};
  for (idx i = 0; i < blocks.count(); ++i) {
    const Span steps = blocks.steps(longest_first(from, as<Op>(trans)) ? i : blocks.count() - 1 - i);
    const idx order = k - steps.from, first = form.among(k, steps).from + 1;
    const idx row = form.forward ? first + 1 : 1, column = form.forward ? first : first + 1;
    if (unpacked) dppunpack(as<Uplo>(uplo), ap, whole, row, column, order, steps.n, {unpacked.get(), order});
    const double* const v = unpacked ? unpacked.get() : &ap(packed_place(as<Uplo>(uplo), whole, row, column));
    apply_blocked(from, as<Op>(trans), {form, order, steps.n, {v, order}}, tau.from(first), length,
                  skip(from, c, row - 1), work, length, serv::get_max_threads());
  }
  return 0;
}

Info dorgtr(char uplo, idx n, DMat a, CArray tau, DArray work, idx lwork) {
  if (const Info wrong = first_wrong(
          "DORGTR", {letter<Uplo>(uplo, 1), size(n, 2), holds(a, n, 4), enough(lwork, max(1, n - 1), 7)}))
    return wrong;
  if (lwork != -1) {
    if (n == 0) return with_best(work, 1);
    generate_one_off(tridiagonal(uplo), n, a, tau, work, lwork);
  }
  return with_best(work, best_one_off(tridiagonal(uplo), n));
}

Info dopgtr(char uplo, idx n, CArray ap, CArray tau, DMat q, DArray work) {
  if (const Info wrong = first_wrong("DOPGTR", {letter<Uplo>(uplo, 1), size(n, 2), holds(q, n, 6)}))
    return wrong;
  if (n == 0) return 0;
  dppunpack(as<Uplo>(uplo), ap, n, 1, 1, n, n, q);
  generate_one_off(tridiagonal(uplo), n, q, tau, work, n - 1);
  return 0;
}

Info errchk_dorghr(idx n, idx ilo, idx ihi, DMat a, CArray, DArray, idx lwork) {
  return first_wrong("DORGHR",
                     {size(n, 1), between(ilo, 1, max(1, n), 2), between(ihi, min(ilo, n), n, 3),
                      holds(a, n, 5), enough(lwork, max(1, ihi - ilo), 8)},
                     cdecl_xerbla);
}

Info dorghr(idx n, idx ilo, idx ihi, DMat a, CArray tau, DArray work, idx lwork) {
  const idx active = ihi - ilo + 1;
  if (lwork != -1) {
    if (n == 0) return with_best(work, 1);
    // Outside the rows and columns ilo to ihi, Q is the identity.
    dlaset('A', n, ilo - 1, 0, 1, a);
    dlaset('A', ilo - 1, active, 0, 0, a.from(1, ilo));
    dlaset('A', n - ihi, active, 0, 0, a.from(ihi + 1, ilo));
    dlaset('A', ihi, n - ihi, 0, 0, a.from(1, ihi + 1));
    dlaset('A', n - ihi, n - ihi, 0, 1, a.from(ihi + 1, ihi + 1));
    if (active > 0) generate_one_off(QR, active, a.from(ilo, ilo), tau.from(ilo), work, lwork);
  }
  return with_best(work, best_one_off(QR, active));
}

Info dorgbr(char vect, idx m, idx n, idx k, DMat a, CArray tau, DArray work, idx lwork) {
  const Form form = is(vect, 'Q') ? QR : LQ;
  const idx order = form.order(m, n), lines = form.lines(m, n);
  if (const Info wrong = first_wrong("DORGBR", {letter(vect, "QP", 1),
                                                size(m, 2),
                                                {n < 0 || lines > order || lines < min(order, k), 3},
                                                size(k, 4),
                                                holds(a, m, 6),
                                                enough(lwork, max(1, lines), 9)}))
    return wrong;
  const bool one_off = form.columnwise ? order < k : order <= k;  // and then A is square
  double asked = 1;
  if (!one_off) generator(form)(m, n, k, a, tau, &asked, -1);
  else if (order > 1) generator(form)(order - 1, order - 1, order - 1, a, tau, &asked, -1);
  if (lwork != -1) {
    if (lines == 0) return with_best(work, 1);
    if (one_off) generate_one_off(form, order, a, tau, work, lwork);
    else generator(form)(m, n, k, a, tau, work, lwork);
  }
  return with_best(work, max(idx(asked), lines));
}

}  // namespace lapack
