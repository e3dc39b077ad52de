#include <bit>
#include <numeric>

#include "blas/blas.hpp"
#include "lapack/kernel/auxiliary/selection_sort.hpp"
#include "lapack/kernel/bidiagonal/bidiagonal.hpp"
#include "lapack/kernel/bidiagonal/tree.hpp"
#include "lapack/kernel/lu/lu.hpp"
#include "lapack/kernel/norms/norms.hpp"
#include "lapack/kernel/rotations/rotations.hpp"
#include "lapack/kernel/tuning/tuning.hpp"
#include "serv/helpers.hpp"

namespace lapack {
namespace {

constexpr double work_of_qr = 60;  // multiplications of the QR iteration for each cubed row of a leaf

void already_sorted(const Block& leaf, Array<idx> idxq) {
  std::iota(&idxq(leaf.first), &idxq(leaf.first) + leaf.n, 1);
}

// solve(first, size) decomposes a block. alone(i, sign) does so for one entry, whose sign goes into U.
template <class Solve, class Alone>
Info split_and_solve(idx n, DArray d, DArray e, Solve solve, Alone alone) {
  const double norm = dlanst('M', n, d, e);
  if (norm == 0) {
    for (idx i = 1; i <= n; ++i) alone(i, 1);
    return 0;
  }
  const IntoRange scale = to_one(norm);
  scale.apply(n, d), scale.apply(n - 1, e);
  const Info info = each_block(n, d, e, 0.9 * eps, [&](idx first, idx size) -> Info {
    if (first < n) return solve(first, size);
    alone(n, sign(1, d(n)));
    d(n) = std::fabs(d(n));
    return 0;
  });
  if (info == 0) scale.undo(n, d);
  return info;
}

// Descending; value i was exchanged with value exchanges(i), i < n.
void sort_values(idx n, DArray d, Array<idx> exchanges) {
  std::iota(exchanges.p, exchanges.p + n - 1, 1);
  selection_sort(n, d, [&](idx i, idx k) { exchanges(i) = k; }, std::greater<>{});
}

Info with_vectors(bool lower, idx n, idx leaf, DArray d, DArray e, DMat u, DMat vt, DArray work,
                  Array<idx> iwork) {
  const DArray c = work, s = work.from(n);
  if (lower) {
    change_sides(n, 0, d, e, c, s);
    work = work.from(2 * n - 1);
  }
  dlaset('A', n, n, 0, 1, u), dlaset('A', n, n, 0, 1, vt);
  const auto solve = [&](idx i, idx size) {
    return dlasd0(size, 0, d.from(i), e.from(i), u.from(i, i), vt.from(i, i), leaf, iwork, work);
  };
  const Info info =
      n <= leaf ? solve(1, n) : split_and_solve(n, d, e, solve, [&](idx i, double sign) { u(i, i) = sign; });
  if (info != 0 && n > leaf) return info;

  sort_values(n, d, iwork);
  dlaswp(n, vt, 1, n - 1, iwork);
  if (lower) blas::dscal(n - 1, -1, s);
  const idx parts = parts_for_order(n);
  const double entries = double(n) * double(n);
  parallel(parts, 2 * work_of_entry * entries, [&](Team part) {
    const Span rows = deal(n, part, 8);
    for (idx i = 1; i < n; ++i)
      if (iwork(i) != i) blas::xdswap(rows.n, u.down(rows.from + 1, i), u.down(rows.from + 1, iwork(i)));
  });
  if (!lower) return info;
  parallel(parts, 4 * entries, [&](Team part) {
    const Span columns = deal(n, part, 8);
    dlasr('L', 'V', 'B', n, columns.n, c, s, u.from(1, columns.from + 1));
  });
  return info;
}

// Before the form q holds d, e and the rotations that made a lower matrix upper, iq the exchanges of the
// sort.
Info with_compact_form(bool lower, idx n, idx leaf, DArray d, DArray e, DArray q, Array<idx> iq, DArray work,
                       Array<idx> iwork) {
  blas::xdcopy(n, d, q), blas::xdcopy(n - 1, e, q.from(n + 1));
  if (lower) change_sides(n, 0, d, e, q.from(2 * n + 1), q.from(3 * n + 1));
  const Compact form = Compact::laid_out(n, leaf, q.from((lower ? 4 : 2) * n + 1), iq.from(n + 1));
  const auto solve = [&](idx i, idx size) {
    return compact_form(true, leaf, size, 0, d.from(i), e.from(i), form.from(i), work, iwork);
  };
  const auto alone = [&](idx i, double sign) { form.u(i, 1) = sign, form.vt(i, 1) = 1; };
  const Info info = n <= leaf ? solve(1, n) : split_and_solve(n, d, e, solve, alone);
  if (info != 0 && n > leaf) return info;
  sort_values(n, d, iq);
  iq(n) = !lower;
  return info;
}

}  // namespace

idx merge_levels(idx n, idx leaf) {
  return n > leaf && leaf >= 0 ? std::bit_width(std::size_t(n / (leaf + 1))) : 0;
}

void dlasdt(idx n, idx& levels, idx& nodes, Array<idx> centre, Array<idx> nl, Array<idx> nr, idx msub) {
  if (n <= 0) return;
  // 1 + log2(n / (msub + 1)), cut towards 0: it goes on below 1, where the root is the only node.
  levels = n > msub ? merge_levels(n, msub) : 2 - std::bit_width(std::size_t((msub + 1) / max(1, n)));
  nodes = (idx{1} << max(1, levels)) - 1;
  const auto halve = [&](idx i, idx first, idx rows) {
    nl(i) = rows / 2, nr(i) = rows - rows / 2 - 1, centre(i) = first + rows / 2;
  };
  halve(1, 1, n);
  for (idx i = 1; 2 * i < nodes; ++i)
    halve(2 * i, centre(i) - nl(i), nl(i)), halve(2 * i + 1, centre(i) + 1, nr(i));
}

Info dlasd0(idx n, idx sqre, DArray d, DArray e, DMat u, DMat vt, idx smlsiz, Array<idx> iwork, DArray work) {
  if (Info bad = first_wrong(
          "DLASD0",
          {{u.ld < n, 6}, {vt.ld < n + sqre, 8}, {smlsiz < 3, 9}, size(n, 1), between(sqre, 0, 1, 2)}))
    return bad;
  if (n == 0) return 0;
  const Array<idx> idxq = iwork.from(3 * n + 1);
  const auto room = [&](idx first) { return work.from((first - 1) * (3 * (n + sqre) + 2) + 1); };
  const auto leaf = [&](const Block& p) {
    const idx i = p.first;
    already_sorted(p, idxq);
    return dlasdq('U', p.sqre, p.n, p.m(), p.n, 0, d.from(i), e.from(i), vt.from(i, i), u.from(i, i), u,
                  room(i));
  };
  const auto merge = [&](const Node& p) {
    const idx i = p.first;
    double alpha = d(p.centre()), beta = e(p.centre());
    return dlasd1(p.nl, p.nr, p.sqre, d.from(i), alpha, beta, u.from(i, i), vt.from(i, i), idxq.from(i),
                  iwork.from(4 * (n + i - 1) + 1), room(i));
  };
  return Tree(n, sqre, smlsiz, {work_of_qr * double(smlsiz), 2 * double(n)}, iwork).climb(leaf, merge);
}

Compact Compact::given(DMat u, double* vt, Array<idx> k, double* difl, double* difr, double* z, double* poles,
                       Array<idx> givptr, Array<idx> givcol, idx ldgcol, Array<idx> perm, double* givnum,
                       DArray c, DArray s) {
  const auto numbers = [&](double* p) { return DMat{p, u.ld}; };
  const auto integers = [&](Array<idx> a) { return Mat<idx>{a.p, ldgcol}; };
  return {u,
          numbers(vt),
          k,
          numbers(difl),
          numbers(difr),
          numbers(z),
          numbers(poles),
          givptr,
          integers(givcol),
          integers(perm),
          numbers(givnum),
          c,
          s};
}

Compact Compact::laid_out(idx n, idx leaf, DArray numbers, Array<idx> integers) {
  const idx levels = merge_levels(n, leaf);
  DMat next{numbers.p, n};
  const auto take = [&](idx columns) { return std::exchange(next, next.from(1, columns + 1)); };
  Compact form{};
  form.u = take(leaf), form.vt = take(leaf + 1);
  form.difl = take(levels), form.difr = take(2 * levels), form.z = take(levels);
  form.c = take(1).p, form.s = take(1).p;
  form.poles = take(2 * levels), form.givnum = next;
  form.k = integers, form.givptr = integers.from(n + 1);
  form.perm = {&integers(2 * n + 1), n}, form.givcol = form.perm.from(1, levels + 1);
  return form;
}

Compact Compact::from(idx i) const {
  return {u.from(i, 1),      vt.from(i, 1),    k.from(i),      difl.from(i, 1),   difr.from(i, 1),
          z.from(i, 1),      poles.from(i, 1), givptr.from(i), givcol.from(i, 1), perm.from(i, 1),
          givnum.from(i, 1), c.from(i),        s.from(i)};
}

Info compact_form(bool vectors, idx smlsiz, idx n, idx sqre, DArray d, DArray e, const Compact& form,
                  DArray work, Array<idx> iwork) {
  const auto explicit_leaf = [&](const Block& p, DArray room) {
    const DMat u = form.u.from(p.first, 1), vt = form.vt.from(p.first, 1);
    xdlaset('A', p.n, p.n, 0, 1, u), xdlaset('A', p.m(), p.m(), 0, 1, vt);
    return dlasdq('U', p.sqre, p.n, p.m(), p.n, 0, d.from(p.first), e.from(p.first), vt, u, u, room);
  };
  if (n == 0) return 0;
  if (n <= smlsiz)
    return vectors ? explicit_leaf({1, n, sqre}, work)
                   : dlasdq('U', sqre, n, 0, 0, 0, d, e, form.vt, form.u, form.u, work);

  const DMat ends{work.p, n + sqre};  // vf and vl
  const Array<idx> idxq = iwork.from(3 * n + 1);
  const auto room = [&](idx first) { return work.from(2 * ends.ld + 4 * (first - 1) + 1); };
  const auto leaf = [&](const Block& p) {
    const idx i = p.first;
    already_sorted(p, idxq);
    if (vectors) {
      const Info info = explicit_leaf(p, room(i));
      blas::xdcopy(p.m(), form.vt.down(i, 1), ends.down(i, 1));
      blas::xdcopy(p.m(), form.vt.down(i, p.m()), ends.down(i, 2));
      return info;
    }
    xdlaset('A', p.m(), 2, 0, 0, ends.from(i, 1));
    ends(i, 1) = ends(i + p.m() - 1, 2) = 1;
    return dlasdq('U', p.sqre, p.n, 2, 0, 0, d.from(i), e.from(i), ends.from(i, 1), ends, ends, room(i));
  };
  const auto merge = [&](const Node& p) {
    const idx i = p.first, one = vectors ? p.level : 1, two = 2 * one - 1;
    const bool kept = vectors || p.level == 1;
    double alpha = d(p.centre()), beta = e(p.centre()), c, s;
    idx k, givptr;
    const auto own = [&]<class T>(Mat<T> a, idx column) { return vectors ? &a(i, column) : nullptr; };
    return dlasd6(vectors, p.nl, p.nr, p.sqre, d.from(i), &ends(i, 1), &ends(i, 2), alpha, beta, idxq.from(i),
                  own(form.perm, one), vectors ? form.givptr(p.slot) : givptr, own(form.givcol, two),
                  form.givcol.ld, {own(form.givnum, two), form.u.ld}, own(form.poles, two),
                  &form.difl(i, one), &form.difr(i, two), &form.z(i, one), kept ? form.k(p.slot) : k,
                  kept ? form.c(p.slot) : c, kept ? form.s(p.slot) : s, room(i),
                  iwork.from(4 * n + 3 * (i - 1) + 1));
  };
  return Tree(n, sqre, smlsiz, {work_of_qr * double(smlsiz), work_of_root}, iwork).climb(leaf, merge);
}

Info dlasda(idx icompq, idx smlsiz, idx n, idx sqre, DArray d, DArray e, DMat u, double* vt, Array<idx> k,
            double* difl, double* difr, double* z, double* poles, Array<idx> givptr, Array<idx> givcol,
            idx ldgcol, Array<idx> perm, double* givnum, DArray c, DArray s, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DLASDA", {between(icompq, 0, 1, 1),
                                        {smlsiz < 3, 2},
                                        size(n, 3),
                                        between(sqre, 0, 1, 4),
                                        {u.ld < n + sqre, 8},
                                        {ldgcol < n, 17}}))
    return bad;
  const Compact form =
      Compact::given(u, vt, k, difl, difr, z, poles, givptr, givcol, ldgcol, perm, givnum, c, s);
  return compact_form(icompq == 1, smlsiz, n, sqre, d, e, form, work, iwork);
}

Info dbdsdc(char uplo, char compq, idx n, DArray d, DArray e, DMat u, DMat vt, DArray q, Array<idx> iq,
            DArray work, Array<idx> iwork) {
  const idx rows = is(compq, 'I') ? n : 1;
  if (Info bad = first_wrong("DBDSDC", {letter<Uplo>(uplo, 1), letter(compq, "NPI", 2), size(n, 3),
                                        holds(u, rows, 7), holds(vt, rows, 9)}))
    return bad;
  if (n == 0) return 0;
  const idx leaf = ilaenv(LeafSize, "DBDSDC", ' ', 0, 0, 0, 0);
  if (n == 1) {
    if (is(compq, 'P')) q(1) = sign(1, d(1)), q(1 + leaf) = 1;
    if (is(compq, 'I')) u(1, 1) = sign(1, d(1)), vt(1, 1) = 1;
    d(1) = std::fabs(d(1));
    return 0;
  }
  const bool lower = is(uplo, 'L');
  if (is(compq, 'I')) return with_vectors(lower, n, leaf, d, e, u, vt, work, iwork);
  if (is(compq, 'P')) return with_compact_form(lower, n, leaf, d, e, q, iq, work, iwork);
  const Info info = dbdsqr(uplo, n, 0, 0, 0, d, e, vt, u, u, work);
  if (info != 0) sort_values(n, d, iwork);
  return info;
}

}  // namespace lapack
