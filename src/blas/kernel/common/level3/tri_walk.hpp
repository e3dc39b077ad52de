// Triangular solves and products with many right-hand sides: op(A) on either side of B, in place.
//
// The triangle is cut into diagonal blocks, again and again, down to the leaves; everything beside them is a
// matrix product.
#pragma once

#include "blas/drivers.hpp"
#include "blas/kernel/common/level3/tri_leaf.hpp"
#include "serv/scratch.hpp"

namespace {

namespace tri {

// One level: diagonal(block) for each diagonal block, and the matrix products beside them. Alpha is the
// factor of a product.
template <Job job, class F>
INLINE void each_block(const Block& whole, const Cut& cut, double alpha, F diagonal) {
  const auto gemm = [](GEMM_ARGUMENTS) {
    blas::SET::gemm.xdgemm_call({ta, tb, m, n, k, alpha, a, b, beta, c});
  };
  const bool collect = cut.form == Form::collect;
  for (idx count, r = 0; r < whole.count; r += count) {
    const Block t = whole.sides(r, count = min(cut.count, whole.count - r));
    for (idx n, done = 0; done < t.order; done += n) {
      n = min(cut.order, t.order - done);
      if constexpr (job == Job::solve) {
        if (collect) add_terms(gemm, t, done, n, 0, done, -1);
        diagonal(t.positions(done, n));
        if (!collect) add_terms(gemm, t, done + n, t.order - done - n, done, n, -1);
      } else {
        // From the last position to the first: a block keeps its old values as long as others need them.
        if (done == 0 && cut.form == Form::serve_short_first) n = (t.order - 1) % cut.order + 1;
        const idx first = t.order - done - n;
        if (!collect) add_terms(gemm, t, first + n, done, first, n, alpha);
        diagonal(t.positions(first, n));
        if (collect) add_terms(gemm, t, first, n, 0, first, alpha);
      }
    }
  }
}

template <Job job>
INLINE void leaf(const Block& t, double alpha, const Work& work) {
  job == Job::solve ? solve_leaf<TriFacts>(t, work) : multiply_leaf<TriFacts>(t, alpha, work);
}

// The block t, cut from the level `cut` on.
template <Job job>
void sweep(const Block& t, const Cut* cut, double alpha, const Work& work) {
  while (t.order <= cut->order && t.count <= cut->count) ++cut;
  if (cut->order == 0) return leaf<job>(t, alpha, work);
  each_block<job>(t, *cut, alpha, [&](const Block& block) { sweep<job>(block, cut + 1, alpha, work); });
}

template <Job job>
INLINE Cuts cuts_of(const Block& t) {
  const Shape shape{t.left, t.upper(), t.transposed, t.order, t.count};
  return job == Job::solve ? TriFacts::solve(shape) : TriFacts::multiply(shape);
}

// The first `skipped` levels are left out, but never the last.
template <Job job>
void cut_and_sweep(const Block& t, double alpha, int skipped = 0) {
  const Cuts cuts = cuts_of<job>(t);
  const Cut* first = cuts.level;
  for (; skipped > 0 && first[1].order > 0; --skipped) ++first;
  idx largest = t.order;  // of the leaves
  for (const Cut* cut = first; cut->order > 0; ++cut) largest = min(largest, cut->order);
  // The leaves that go in pairs need no work area, whatever their order.
  if (largest <= TriFacts::order_on_stack || !TriFacts::packs) {
    alignas(64) double memory[Work::size(TriFacts::order_on_stack)];
    return sweep<job>(t, first, alpha, Work::in(memory, TriFacts::order_on_stack));
  }
  const Scratch<double> memory(Work::size(largest));
  serv::check_ptr(memory.get(), job == Job::solve ? "xtrsm" : "xtrmm");
  sweep<job>(t, first, alpha, Work::in(memory.get(), largest));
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
    if (t.left) {
      scale(t, alpha);
      alpha = 1;
    }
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
