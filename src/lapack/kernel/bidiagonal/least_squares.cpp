// X = V inv(S) U' B, with U and V in the compact form: U' is the leaves and then the merges up to the root, V
// the same way down.
#include "blas/blas.hpp"
#include "lapack/base/worker.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/auxiliary/order.hpp"
#include "lapack/kernel/bidiagonal/bidiagonal.hpp"
#include "lapack/kernel/bidiagonal/tree.hpp"
#include "lapack/kernel/norms/norms.hpp"
#include "lapack/kernel/rotations/rotations.hpp"
#include "serv/scratch.hpp"

namespace lapack {
namespace {

// The singular vectors of a secular equation of order k > 1, formed anew a few at a time.
struct SecularVectors {
  idx k;
  CMat poles;
  CArray difl;
  CMat difr;
  CArray z;

  // Y := U' X (Left) or V X.
  void apply(Side side, idx nrhs, CMat x, DMat y, DArray work) const {
    const idx wanted = min<idx>(k, 64);
    const Scratch<double> memory(nrhs > 1 ? wanted * k : 0);
    const DMat block{memory ? memory.get() : work.p, k};
    for (const Span roots : Steps{{1, k}, memory ? wanted : 1}) {
      for (idx j = roots.from; j < roots.end(); ++j) {
        const DArray vector = &block(1, j - roots.from + 1);
        ps::vector_from_gaps(side, k, j, &poles(1, 2), z, poles(j, 1), difl(j), j < k ? difr(j, 1) : 0,
                             vector);
        blas::dscal(k, 1 / (side == Left ? blas::dnrm2(k, vector) : difr(j, 2)), vector);
      }
      if (side == Left)
        eager_worker.gemm(Trans, NoTrans, roots.n, nrhs, k, 1, block, x, 0, y.from(roots.from, 1));
      else
        eager_worker.gemm(NoTrans, NoTrans, k, nrhs, roots.n, 1, block, x.from(roots.from, 1), roots.from > 1,
                          y);
    }
  }
};

// BX := U' B (Left) or V B.
void apply(Side side, idx leaf, idx n, idx nrhs, DMat b, DMat bx, const Compact& form, DArray work,
           Array<idx> iwork) {
  const Tree tree(n, 0, leaf, {8 * double(nrhs), work_of_pair + 2 * double(nrhs)}, iwork);
  const auto through_leaf = [&](const Block& p) -> Info {
    const idx order = side == Left ? p.n : p.m(), i = p.first;
    eager_worker.gemm(Trans, NoTrans, order, nrhs, order, 1, (side == Left ? form.u : form.vt).from(i, 1),
                      b.from(i, 1), 0, bx.from(i, 1));
    if (order < p.m()) blas::xdcopy(nrhs, b.right(i + p.n, 1), bx.right(i + p.n, 1));  // a centre row
    return 0;
  };
  const auto through_node = [&](const Node& p) {
    const idx i = p.first, one = p.level, two = 2 * one - 1;
    const DMat x = side == Left ? bx : b, spare = side == Left ? b : bx;
    return dlals0(side == Right, p.nl, p.nr, p.sqre, nrhs, x.from(i, 1), spare.from(i, 1), &form.perm(i, one),
                  form.givptr(p.slot), &form.givcol(i, two), form.givcol.ld, form.givnum.from(i, two),
                  &form.poles(i, two), &form.difl(i, one), &form.difr(i, two), &form.z(i, one),
                  form.k(p.slot), form.c(p.slot), form.s(p.slot), work.from(i));
  };
  if (side == Left) return void(tree.climb(through_leaf, through_node));
  for (idx level = 1; level <= tree.levels(); ++level) tree.each_node(level, through_node);
  tree.each_leaf(through_leaf);
}

struct Problem {
  idx n, nrhs;
  DArray d, e;
  DMat b;
  double rcond;
  idx& rank;

  // X := inv(S) X, as far as S is not negligible.
  void invert(DMat x) const {
    const double negligible = rcond * largest_magnitude(n, d);
    for (idx i = 1; i <= n; ++i) rank += !(d(i) <= negligible);
    for (idx j = 1; j <= nrhs; ++j)
      for (idx i = 1; i <= n; ++i) x(i, j) = d(i) <= negligible ? 0 : x(i, j) / d(i);
  }

  // For a small block: B := U' B, and VT is formed.
  Info decompose(idx first, idx size, DMat vt, DArray work) const {
    xdlaset('A', size, size, 0, 1, vt);
    return dlasdq('U', 0, size, size, 0, nrhs, d.from(first), e.from(first), vt, vt, b.from(first, 1), work);
  }

  Info solve_small(DArray work) const {
    const DMat vt{work.p, n}, x = vt.from(1, n + 1);
    if (Info failure = decompose(1, n, vt, x.p)) return failure;
    invert(b);
    eager_worker.gemm(Trans, NoTrans, n, nrhs, n, 1, vt, b, 0, x);
    dlacpy('A', n, nrhs, x, b);
    return 0;
  }

  Info solve_large(idx leaf, DArray work, Array<idx> iwork) const {
    const idx levels = merge_levels(n, leaf);
    const Compact form = Compact::laid_out(n, leaf, work, iwork.from(n + 1));
    const DMat x = form.givnum.from(1, 2 * levels + 1);
    const Array<idx> sizes = iwork;  // of the blocks, at their first rows
    work = &x(1, nrhs + 1), iwork = &form.givcol(1, 2 * levels + 1);
    const Info failure = each_block(n, d, e, eps, [&](idx i, idx size) {
      sizes(i) = size;
      const Info info =
          size <= leaf ? decompose(i, size, form.vt.from(i, 1), work)
                       : compact_form(true, leaf, size, 0, d.from(i), e.from(i), form.from(i), work, iwork);
      if (size <= leaf) dlacpy('A', size, nrhs, b.from(i, 1), x.from(i, 1));
      else if (info == 0)
        apply(Left, leaf, size, nrhs, b.from(i, 1), x.from(i, 1), form.from(i), work, iwork);
      return info;
    });
    if (failure) return failure;
    invert(x);
    for (idx i = 1; i <= n; i += sizes(i))
      apply(Right, leaf, sizes(i), nrhs, x.from(i, 1), b.from(i, 1), form.from(i), work, iwork);
    return 0;
  }
};

}  // namespace

Info dlals0(idx icompq, idx nl, idx nr, idx sqre, idx nrhs, DMat b, DMat bx, Array<const idx> perm,
            idx givptr, Array<const idx> givcol, idx ldgcol, CMat givnum, const double* poles, CArray difl,
            const double* difr, CArray z, idx k, const double& c, const double& s, DArray work) {
  const idx n = nl + nr + 1;
  if (Info bad = first_wrong("DLALS0", {{nrhs < 1, 5},
                                        {b.ld < n, 7},
                                        {bx.ld < n, 9},
                                        size(givptr, 11),
                                        {ldgcol < n, 13},
                                        {givnum.ld < n, 15},
                                        {k < 1, 20},
                                        between(icompq, 0, 1, 1),
                                        {nl < 1, 2},
                                        {nr < 1, 3},
                                        between(sqre, 0, 1, 4)}))
    return bad;
  const SecularVectors vectors{k, {poles, givnum.ld}, difl, {difr, givnum.ld}, z};
  const auto row_of = [&](idx place) { return place == 1 ? nl + 1 : perm(place); };
  const auto rotate = [&](idx g, double way) {
    blas::xdrot(nrhs, b.right(givcol(ldgcol + g), 1), b.right(givcol(g), 1), givnum(g, 2),
                way * givnum(g, 1));
  };
  if (icompq == 0) {
    for (idx g = 1; g <= givptr; ++g) rotate(g, 1);
    for (idx j = 1; j <= nrhs; ++j)
      for (idx i = 1; i <= n; ++i) bx(i, j) = b(row_of(i), j);
    dlacpy('A', n, nrhs, bx, b);
    if (k > 1) vectors.apply(Left, nrhs, bx, b, work);
    else if (z(1) < 0) blas::dscal(nrhs, -1, b.right(1, 1));
  } else {
    dlacpy('A', n + sqre, nrhs, b, bx);
    if (k > 1) vectors.apply(Right, nrhs, b, bx, work);
    if (sqre == 1) {
      blas::xdrot(nrhs, bx.right(1, 1), bx.right(n + 1, 1), c, s);
      blas::xdcopy(nrhs, bx.right(n + 1, 1), b.right(n + 1, 1));
    }
    for (idx j = 1; j <= nrhs; ++j)
      for (idx i = 1; i <= n; ++i) b(row_of(i), j) = bx(i, j);
    for (idx g = givptr; g >= 1; --g) rotate(g, -1);
  }
  return 0;
}

Info dlalsa(idx icompq, idx smlsiz, idx n, idx nrhs, DMat b, DMat bx, DMat u, double* vt, Array<idx> k,
            double* difl, double* difr, double* z, double* poles, Array<idx> givptr, Array<idx> givcol,
            idx ldgcol, Array<idx> perm, double* givnum, DArray c, DArray s, DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong("DLALSA", {between(icompq, 0, 1, 1),
                                        {smlsiz < 3, 2},
                                        {n < smlsiz, 3},
                                        {nrhs < 1, 4},
                                        {b.ld < n, 6},
                                        {bx.ld < n, 8},
                                        {u.ld < n, 10},
                                        {ldgcol < n, 19}}))
    return bad;
  const Compact form =
      Compact::given(u, vt, k, difl, difr, z, poles, givptr, givcol, ldgcol, perm, givnum, c, s);
  apply(icompq == 0 ? Left : Right, smlsiz, n, nrhs, b, bx, form, work, iwork);
  return 0;
}

Info dlalsd(char uplo, idx smlsiz, idx n, idx nrhs, DArray d, DArray e, DMat b, double rcond, idx& rank,
            DArray work, Array<idx> iwork) {
  if (Info bad = first_wrong(
          "DLALSD", {size(n, 3), {nrhs < 1, 4}, holds(b, n, 8), {n > max(1, smlsiz) && smlsiz < 3, 2}}))
    return bad;
  rank = 0;
  if (n == 0) return 0;
  if (is(uplo, 'L') && n > 1) {
    change_sides(n, 0, d, e, work, work.from(n));
    dlasr('L', 'V', 'F', n, nrhs, work, work.from(n), b);
  }
  const double norm = dlanst('M', n, d, e);
  if (norm == 0) {
    dlaset('A', n, nrhs, 0, 0, b);
    return 0;
  }
  if (n == 1) {
    for (idx j = 1; j <= nrhs; ++j) b(1, j) /= d(1);
    d(1) = norm, rank = 1;
    return 0;
  }
  const IntoRange scale = to_one(norm);
  scale.apply(n, d), scale.apply(n - 1, e);
  const Problem problem{n, nrhs, d, e, b, rcond <= 0 || rcond >= 1 ? eps : rcond, rank};
  if (Info failure = n <= smlsiz ? problem.solve_small(work) : problem.solve_large(smlsiz, work, iwork))
    return failure;
  scale.undo(n, d);
  scale.apply(n, nrhs, b);
  return dlasrt('D', n, d);
}

}  // namespace lapack
