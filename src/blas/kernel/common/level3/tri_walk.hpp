// Triangular solves and products with many right-hand sides: op(A) on either side of B, in place.
//
// The triangle is cut into diagonal blocks, again and again, down to what a leaf takes; everything beside
// them is a matrix product.
#pragma once

#include "base/scratch.hpp"
#include "blas/kernel/common/level3/tri_leaf.hpp"
#include "blas/kernel/kernels.hpp"

namespace {

namespace tri {

template <Job job>
struct Walk {
  Side side;
  Op op;
  CMat a;
  DMat b;
  idx others;    // right-hand sides: columns of B at the left of it, rows at the right
  bool rising;   // positions rise with the indices of the triangle
  double alpha;  // factor of the products beside the diagonal
  const Cuts& cuts;
  Leaf leaf;

  // The triangle of `order` indices from `first`, cut from `level` on.
  void run(idx first, idx order, int level = 0) const {
    const idx last = cuts.block[Cuts::levels - 1];
    if (order <= last) return solve_or_multiply(first, order);
    // Solved blocks serve those that follow; a product has to serve the others before it changes a block.
    const bool forward = rising == (job == Job::solve);
    const idx size = cuts.block[level];
    for (idx n, done = 0; done < order; done += n) {
      n = min(size, order - done);
      const idx here = forward ? first + done : first + order - done - n;
      const idx before = forward ? first : here + n, after = forward ? here + n : first;
      if (job == Job::multiply) add_product(before, done, here, n);
      if (level == Cuts::levels - 1) solve_or_multiply(here, n);
      else run(here, n, level + 1);
      if (job == Job::solve) add_product(after, order - done - n, here, n);
    }
  }

 private:
  // B(to) += alpha op(A)(to, from) B(from) from the left, and its mirror image from the right.
  void add_product(idx to, idx n, idx from, idx k) const {
    if (n == 0) return;
    const auto gemm = blas::SET::gemm.xdgemm;
    const CMat block = (side == Left) == (op == NoTrans) ? a.from(to, from) : a.from(from, to);
    if (side == Left) gemm(op, NoTrans, n, others, k, alpha, block, b.from(from, 1), 1, b.from(to, 1));
    else gemm(NoTrans, op, others, n, k, alpha, b.from(1, from), block, 1, b.from(1, to));
  }

  void solve_or_multiply(idx first, idx order) const {
    const bool left = side == Left, transposed = left == (op == Trans);
    const idx start = rising ? first : first + order - 1, step = rising ? 1 : -1;
    leaf.run<job>(order, others,
                  {&a(start, start), transposed ? step * a.ld : step, transposed ? step : step * a.ld},
                  {left ? &b(start, 1) : &b(1, start), left ? step : step * b.ld, left ? b.ld : 1});
  }
};

template <Job job>
void triangular(Side side, Uplo uplo, Op op, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) {
  if (m < 1 || n < 1) return;
  const bool left = side == Left, lower = (uplo == Lower) == (op == NoTrans);
  const bool scales_a = job == Job::multiply && !left;  // all others scale B beforehand
  if (alpha == 0 || (alpha != 1 && !scales_a)) blas::SET::gemm.dgemm_mscale(m, n, alpha, b);
  if (alpha == 0) return;

  const idx order = left ? m : n, others = left ? n : m;
  const TriShape shape{left, uplo == Upper, op == Trans, order, others};
  Cuts cuts = job == Job::solve ? TriFacts::solve(shape) : TriFacts::multiply(shape);
  idx& last = cuts.block[Cuts::levels - 1];
  // Small triangles, and all of them where there is no memory, fit into the frame.
  constexpr idx small = 32;
  alignas(64) double frame[packed_size(small) + small * width];
  const idx largest = min(order, last);
  const Scratch<double> work(largest <= small ? 0 : packed_size(largest) + round_up(largest, W) * width);
  if (largest > small && !work) {
    serv::check_ptr(nullptr, job == Job::solve ? "xtrsm" : "xtrmm");
    last = small;
  }
  double* const packed = work ? work.get() : frame;
  const double factor = scales_a ? alpha : 1;
  const Leaf leaf{packed, packed + packed_size(min(order, last)), diag == Unit, left, factor};
  Walk<job> walk{side, op, a, b, others, left == lower, job == Job::solve ? -1 : factor, cuts, leaf};
  for (idx rest = others; rest > 0; rest -= walk.others) {
    walk.others = min(cuts.others, rest);
    walk.run(1, order);
    walk.b = left ? walk.b.from(1, 1 + walk.others) : walk.b.from(1 + walk.others, 1);
  }
}

}  // namespace tri

constexpr auto xdtrsm = tri::triangular<Job::solve>;
constexpr auto xdtrmm = tri::triangular<Job::multiply>;

}  // namespace
