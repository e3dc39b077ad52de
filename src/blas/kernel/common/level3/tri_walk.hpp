// Triangular solves and products with many right-hand sides: op(A) on either side of B, in place.
//
// The triangle is cut into diagonal blocks, again and again, down to the leaves; everything beside them is a
// matrix product.
#pragma once

#include "blas/kernel/common/level3/tri_leaf.hpp"
#include "serv/scratch.hpp"

namespace {

namespace tri {

// The block t, cut from the level `cut` on. Alpha is the factor of a product.
template <Job job>
void sweep(const Block& whole, const Cut* cut, double alpha, double* work) {
  while (whole.order <= cut->order && whole.count <= cut->count) ++cut;
  if (cut->order == 0)
    return job == Job::solve ? solve_leaf<TriFacts>(whole, work)
                             : multiply_leaf<TriFacts>(whole, alpha, work);
  const auto gemm = blas::SET::gemm.xdgemm;
  for (idx count, r = 0; r < whole.count; r += count) {
    const Block t = whole.sides(r, count = min(cut->count, whole.count - r));
    for (idx n, done = 0; done < t.order; done += n) {
      n = min(cut->order, t.order - done);
      if constexpr (job == Job::solve) {
        sweep<job>(t.positions(done, n), cut + 1, alpha, work);
        add_terms(gemm, t, done + n, t.order - done - n, done, n, -1);
      } else {
        // From the last position to the first: a block keeps its old values as long as others need them.
        if (done == 0 && cut->form == Form::serve_short_first) n = (t.order - 1) % cut->order + 1;
        const idx first = t.order - done - n;
        if (cut->form != Form::collect) add_terms(gemm, t, first + n, done, first, n, alpha);
        sweep<job>(t.positions(first, n), cut + 1, alpha, work);
        if (cut->form == Form::collect) add_terms(gemm, t, first, n, 0, first, alpha);
      }
    }
  }
}

// The first `skipped` levels are left out, but never the last.
template <Job job>
void cut_and_sweep(const Block& t, double alpha, int skipped = 0) {
  const Shape shape{t.left, t.upper(), t.transposed, t.order, t.count};
  const Cuts cuts = job == Job::solve ? TriFacts::solve(shape) : TriFacts::multiply(shape);
  const Cut* first = cuts.level;
  for (; skipped > 0 && first[1].order > 0; --skipped) ++first;
  idx leaf = t.order;
  for (const Cut* cut = first; cut->order > 0; ++cut) leaf = min(leaf, cut->order);
  // The leaves that go in pairs need no work area, whatever their order.
  if (leaf <= TriFacts::order_on_stack || !TriFacts::packs) {
    alignas(64) double work[work_size(TriFacts::order_on_stack)];
    return sweep<job>(t, first, alpha, work);
  }
  const Scratch<double> work(work_size(leaf));
  serv::check_ptr(work.get(), job == Job::solve ? "xtrsm" : "xtrmm");
  sweep<job>(t, first, alpha, work.get());
}

// False when the call is settled: it is empty, or alpha is 0 and B is cleared.
INLINE bool needs_triangle(idx m, idx n, double alpha, DMat b) {
  if (m < 1 || n < 1) return false;
  if (alpha == 0) blas::SET::gemm.dgemm_mscale(m, n, 0, b);
  return alpha != 0;
}

// From the right with A', a column serves the others before alpha reaches it.
void solve_unblocked(const Block& t, double alpha, bool divide_right) {
  const bool alpha_last = !t.left && t.transposed;
  if (!alpha_last) scale(t, alpha);
  solve_unblocked(t, divide_right);
  if (alpha_last) scale(t, alpha);
}

template <class Facts>
void multiply(const Block& t, double alpha) {
  if constexpr (Facts::packs) {
    if (t.order <= (t.left ? Facts::small_left : Facts::small_right))
      return multiply_small<Facts::small_trees>(t, alpha, false);
    if (t.left) scale(t, alpha), alpha = 1;
  }
  cut_and_sweep<Job::multiply>(t, alpha);
}

}  // namespace tri

void xdtrsm(Side side, Uplo uplo, Op op, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) {
  if (!tri::needs_triangle(m, n, alpha, b)) return;
  const tri::Block t = tri::block_of(side, uplo, op, diag, m, n, a, b);
  if (TriFacts::subnormal == tri::Subnormal::whole_call && subnormal_diagonal(t))
    return solve_unblocked(t, alpha, true);
  scale(t, alpha);
  tri::cut_and_sweep<tri::Job::solve>(t, 1);
}

void xdtrmm(Side side, Uplo uplo, Op op, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) {
  if (tri::needs_triangle(m, n, alpha, b))
    tri::multiply<TriFacts>(tri::block_of(side, uplo, op, diag, m, n, a, b), alpha);
}

}  // namespace
