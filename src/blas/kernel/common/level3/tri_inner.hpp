// The levels and leaves of the triangular solves and products, with the arguments of their exported names.
#pragma once

#include "blas/kernel/common/level3/tri_tile_inner.hpp"

namespace {

namespace tri {

using Routine = void(const Block&, double alpha);

// The arguments of DTRSM. `clears`: an alpha of 0 clears B; otherwise it is a factor like any other.
template <Routine f, bool clears>
void named(Side side, Uplo uplo, Op op, char diag, idx m, idx n, double alpha, CMat a, DMat b) {
  if (needs_triangle(m, n, clears ? alpha : 1, b))
    f(block_of(side, uplo, op, unit_unless_n(diag), m, n, a, b), alpha);
}
// Alpha has been applied, and is not read.
template <Routine f>
void alpha_unread(Side side, Uplo uplo, Op op, char diag, idx m, idx n, const double*, CMat a, DMat b) {
  named<f, false>(side, uplo, op, diag, m, n, 1, a, b);
}

// Three letters stand in the name. The leaves on the left look for the U.
template <Side side, Uplo uplo, Op op>
struct Member {
  template <Routine f, bool clears>
  static void named(char diag, idx m, idx n, double alpha, CMat a, DMat b) {
    tri::named<f, clears>(side, uplo, op, side == Left ? char(as<Diag>(diag)) : diag, m, n, alpha, a, b);
  }
  template <Routine f>
  static void without_alpha(char diag, idx m, idx n, CMat a, DMat b) {
    named<f, false>(diag, m, n, 1, a, b);
  }
  // A product with all its levels, on the host's areas.
  static void on_areas(char diag, idx m, idx n, CMat a, DMat b, double* packed, void*, double* panel) {
    if (m < 1 || n < 1) return;
    const Block t = block_of(side, uplo, op, unit_unless_n(diag), m, n, a, b);
    sweep<Job::multiply>(t, cuts_of<Job::multiply>(t).level, 1, {packed, panel, host_width<Job::multiply>});
  }
};
// The four members of a family: <stem>un<end>, <stem>ut<end>, <stem>ln<end> and <stem>lt<end>.
#define TRIANGLE_NAMES(side, stem, end, count, ...)                          \
  NAME(stem##un##end, count, tri::Member<side, Upper, NoTrans>::__VA_ARGS__) \
  NAME(stem##ut##end, count, tri::Member<side, Upper, Trans>::__VA_ARGS__)   \
  NAME(stem##ln##end, count, tri::Member<side, Lower, NoTrans>::__VA_ARGS__) \
  NAME(stem##lt##end, count, tri::Member<side, Lower, Trans>::__VA_ARGS__)

template <Job job, int level>
void from_level(const Block& t, double alpha) {
  cut_and_sweep<job>(t, alpha, level);
}

// A product from the right with one level.
template <Cut cut>
void cut_once(const Block& t, double alpha) {
  each_block<Job::multiply>(t, cut, alpha,
                            [&](const Block& block) { leaf<Job::multiply>(block, alpha, {}); });
}

// From the right, `divides` or takes reciprocals.
template <bool divides>
void unblocked_solve(const Block& t, double alpha) {
  solve_unblocked(t, alpha, divides);
}

INLINE void pair_solve(const Block& t, double alpha) {
  scale(t, alpha);
  solve_in_pairs(t);
}

template <class Facts>
void leaf_product(const Block& t, double alpha) {
  multiply_leaf<Facts>(t, alpha, {});
}

// The leading dimensions come by value, each before its matrix. A larger triangle leaves B as it is.
#define SMALL_PRODUCT(name)                                                                                  \
  EXPORT void SYMBOL(name)(const char& side, const char& uplo, const char& op, const char& diag,             \
                           const idx& m, const idx& n, const double& alpha, idx lda, const double* a,        \
                           idx ldb, double* b) {                                                             \
    if (m < 1 || n < 1) return;                                                                              \
    const tri::Block t = tri::block_of(as<Side>(side), as<Uplo>(uplo), as<Op>(op), tri::unit_unless_n(diag), \
                                       m, n, {a, lda}, {b, ldb});                                            \
    if (t.order <= TriFacts::small_left) tri::multiply_small<TriFacts::small_trees>(t, alpha, false);        \
  }

}  // namespace tri

}  // namespace
