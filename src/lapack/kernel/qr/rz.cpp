#include "lapack/kernel/qr/rz.hpp"

#include "blas/blas.hpp"
#include "lapack/base/work_area.hpp"
#include "lapack/kernel/qr/algorithms.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {
namespace {

constexpr idx nb = 32;

Info check_trapezoid(const char* name, idx m, idx n, DMat a) {
  return first_wrong(name, {size(m, 1), {n < m, 2}, holds(a, m, 4)});
}

Info check_product(const char* name, char side, char trans, idx m, idx n, idx k, idx l, CMat a, DMat c) {
  const idx order = is(side, 'L') ? m : n;
  return first_wrong(
      name, {letter<Side>(side, 1), letter(trans, "NT", 2), size(m, 3), size(n, 4), between(k, 0, order, 5),
             between(l, 0, order, 6), holds(a, k, 8), holds(c, m, 11)});
}

}  // namespace

void dlarz(Side side, idx m, idx n, idx l, CVec v, double tau, DMat c, DArray work) {
  reflect(side, side == Left ? n : m, tau, across(side, c),
          {{l, v, skip(side, c, (side == Left ? m : n) - l)}}, work);
}

void dlatzm(char side, idx m, idx n, CVec v, double tau, double* c1, DMat c2, DArray work) {
  if (m <= 0 || n <= 0) return;
  if (is(side, 'L')) reflect(Left, n, tau, {c1, c2.ld}, {{m - 1, v, c2}}, work);
  if (is(side, 'R')) reflect(Right, m, tau, {c1, 1}, {{n - 1, v, c2}}, work);
}

// The units of two reflectors never meet, so V'V is that of the tails.
void dlarzt(char direct, char storev, idx n, idx k, CMat v, CArray tau, DMat t) {
  if (first_wrong("DLARZT", {letter(direct, "B", 1), letter(storev, "R", 2)}) || k <= 0) return;
  Products{}.gram(Lower, NoTrans, k, n, v, t);
  for (idx i = k; i >= 1; --i) {
    t(i, i) = tau(i);
    if (i < k) blas::xdtrmv(Lower, NoTrans, NonUnit, k - i, t.from(i + 1, i + 1), t.down(i + 1, i));
    for (idx row = i + 1; row <= k; ++row) t(row, i) = tau(i) == 0 ? 0 : -tau(i) * t(row, i);
  }
}

void dlarzb(char side, char trans, char direct, char storev, idx m, idx n, idx k, idx l, CMat v, CMat t,
            DMat c, DMat work) {
  if (m <= 0 || n <= 0 || first_wrong("DLARZB", {letter(direct, "B", 3), letter(storev, "R", 4)}) ||
      !is_any(side, "LR"))
    return;
  const Side from = as<Side>(side);
  apply_block(from, as<Op>(trans), {RQ, k, {}, l, v}, t, from == Left ? n : m, c,
              skip(from, c, (from == Left ? m : n) - l), work, {});
}

void dlatrz(idx m, idx n, idx l, DMat a, DArray tau, DArray work) {
  for (idx i = m; i >= 1; --i) {
    const DVec tail = a.right(i, n - l + 1);
    dlarfg(m == n ? 1 : l + 1, a(i, i), tail, tau(i));
    dlarz(Right, i - 1, n - i + 1, l, tail, tau(i), a.from(1, i), work);
  }
}

// Step i needs i - 1 elements of work, and those of tau are still free.
Info dtzrqf(idx m, idx n, DMat a, DArray tau) {
  if (const Info wrong = check_trapezoid("DTZRQF", m, n, a)) return wrong;
  dlatrz(m, n, n - m, a, tau, tau);
  return 0;
}

Info dtzrzf(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork) {
  if (const Info wrong = check_trapezoid("DTZRZF", m, n, a)) return wrong;
  const idx l = n - m;
  const bool nothing = m == 0 || l == 0;
  const idx best = nothing ? 1 : m * ilaenv(BlockSize, "DGERQF", ' ', m, n);
  with_best(work, best);
  if (const Info wrong = first_wrong("DTZRZF", {enough(lwork, nothing ? 1 : m, 7)})) return wrong;
  if (lwork == -1) return 0;
  const idx ld = work_ld(m);
  WorkArea memory(nothing ? 0 : ld * min(m, nb), work, lwork);
  if (nothing || !memory) {
    dlatrz(m, n, l, a, tau, work);
    return with_best(work, best);
  }
  const DMat t{memory.take(ld * min(m, nb)), ld};  // and below it the work of dlarzb
  for (idx left = m; left > 0;) {
    const idx k = min(left, nb), above = left - k, i = above + 1;
    dlatrz(k, n - above, l, a.from(i, i), tau.from(i), t.p);
    if (above > 0) {
      dlarzt('B', 'R', l, k, a.from(i, m + 1), tau.from(i), t);
      dlarzb('R', 'N', 'B', 'R', above, n - above, k, l, a.from(i, m + 1), t, a.from(1, i), t.from(k + 1, 1));
    }
    left = above;
  }
  return with_best(work, best);
}

Info dormr3(char side, char trans, idx m, idx n, idx k, idx l, CMat a, CArray tau, DMat c, DArray work) {
  if (const Info wrong = check_product("DORMR3", side, trans, m, n, k, l, a, c)) return wrong;
  const Side from = as<Side>(side);
  const bool left = from == Left;
  for (idx step = 0; step < k; ++step) {
    const idx i = longest_first(from, as<Op>(trans)) ? step : k - 1 - step;
    dlarz(from, left ? m - i : m, left ? n : n - i, l, a.right(i + 1, (left ? m : n) - l + 1), tau(i + 1),
          skip(from, c, i), work);
  }
  return 0;
}

Info dormrz(char side, char trans, idx m, idx n, idx k, idx l, CMat a, CArray tau, DMat c, DArray work,
            idx lwork) {
  if (const Info wrong = check_product("DORMRZ", side, trans, m, n, k, l, a, c)) return wrong;
  const Side from = as<Side>(side);
  const bool left = from == Left, nothing = m == 0 || n == 0;
  const idx length = max(1, left ? n : m);
  const idx best = nothing ? 1 : length * min(64, ilaenv(BlockSize, "DORMRQ", side, m, n, k));
  with_best(work, lwork == -1 ? max(best, length) : best);
  if (const Info wrong = first_wrong("DORMRZ", {enough(lwork, length, 13)})) return wrong;
  if (lwork == -1 || nothing) return 0;

  const bool pays = length > few_lines && k > 2;
  WorkArea memory(pays ? (nb + length) * nb : 0, work, lwork);
  if (!pays || !memory) {
    dormr3(side, trans, m, n, k, l, a, tau, c, work);
    return with_best(work, best);
  }
  const DMat t{memory.take(nb * nb), nb}, w{memory.take(length * nb), length};
  const Blocks blocks{k, nb};
  for (idx b = 0; b < blocks.count(); ++b) {
    const auto [i, count] = blocks.steps(longest_first(from, as<Op>(trans)) ? b : blocks.count() - 1 - b);
    const CMat v = a.from(i + 1, (left ? m : n) - l + 1);
    dlarzt('B', 'R', l, count, v, tau.from(i + 1), t);  // of the backward product, which is Z'
    dlarzb(side, other(as<Op>(trans)), 'B', 'R', left ? m - i : m, left ? n : n - i, count, l, v, t,
           skip(from, c, i), w);
  }
  return with_best(work, best);
}

}  // namespace lapack
