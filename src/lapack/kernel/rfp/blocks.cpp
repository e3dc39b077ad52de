// Each routine is one step of the recursion by halves, on the three blocks of the rectangle.
#include "blas/blas.hpp"
#include "lapack/base/worker.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/cholesky/cholesky.hpp"
#include "lapack/kernel/rfp/layout.hpp"
#include "lapack/kernel/rfp/rfp.hpp"
#include "lapack/kernel/triangular/triangular.hpp"

namespace lapack {
namespace {

using rfp::Layout;
using Given = rfp::Block<const double>;
using Result = rfp::Block<double>;

enum Power { Product, Inverse };

// B := alpha T B or alpha B T, m x n, with a triangle or its inverse.
void apply(Power power, Side side, Given t, Diag diag, idx m, idx n, double alpha, Result b) {
  if (m == 0 || n == 0) return;
  // When B is held transposed, the equation is transposed instead: B' := alpha B' T' changes the
  // side and swaps m and n. The new b has op NoTrans, so this recurs once. transposed() leaves
  // uplo alone, because it names the triangle in memory.
  if (b.op == Trans)
    return apply(power, side == Left ? Right : Left, t.transposed(), diag, n, m, alpha, b.transposed());
  const bool shared = Worker{}.shares(m, n, (side == Left ? m : n) / 2);
  const auto routine = power == Inverse ? (shared ? blas::dtrsm : blas::xdtrsm.call)
                                        : (shared ? blas::dtrmm : blas::xdtrmm.call);
  routine(side, t.uplo, t.op, diag, m, n, alpha, t.held, b.held);
}

// C := alpha X Y + beta C
void multiply(idx m, idx n, idx k, double alpha, Given x, Given y, double beta, Result c) {
  // An empty inner dimension is not a reason to return, since beta C is still due. An upper matrix
  // with n = 1 has n1 = 0, and substitute then brings its alpha to B only through this beta.
  if (m == 0 || n == 0) return;
  if (c.op == Trans) return multiply(n, m, k, alpha, y.transposed(), x.transposed(), beta, c.transposed());
  Worker{}.gemm(x.op, y.op, m, n, k, alpha, x.held, y.held, beta, c.held);
}

// C := alpha X X' + beta C
void square(idx n, idx k, double alpha, Given x, double beta, Result c) {
  // c.op plays no part: a symmetric matrix equals its transpose, and c.uplo already names the half
  // in memory.
  if (n == 0) return;
  (Worker{}.shares(n, n / 2, k) ? blas::dsyrk : blas::xdsyrk.call)(c.uplo, x.op, n, k, alpha, x.held, beta,
                                                                   c.held);
}

// B := alpha inv(op(L)) B, with n columns.
void substitute(const Layout<const double>& l, Op op, Diag diag, idx n, double alpha, Result b) {
  if (n == 0) return;
  struct Half {
    idx n;
    Given triangle;
    Result b;
  } early{l.n1, l.first, b}, late{l.n2, l.last, b.from(l.n1 + 1, 1)};
  // L' is upper triangular, so its last rows must be solved first. For a lower n = 5 (n1 = 3, n2 =
  // 2) that is rows 4 to 5, then rows 1 to 3.
  if (op == Trans) std::swap(early, late);
  const auto taken = [&](Given block) { return op == Trans ? block.transposed() : block; };
  apply(Inverse, Left, taken(early.triangle), diag, early.n, n, alpha, early.b);
  // The late half takes alpha here, as the factor of its old contents; the early half already has
  // it from its own solve. The last solve therefore uses 1.
  multiply(late.n, n, early.n, -1, taken(l.between), early.b, alpha, late.b);
  apply(Inverse, Left, taken(late.triangle), diag, late.n, n, 1, late.b);
}

Info invert(const Layout<double>& l, Diag diag) {
  // The inverse of [F 0; B L] is [inv(F) 0; -inv(L) B inv(F), inv(L)]. Each triangle is inverted
  // in place before it multiplies the block between, so both calls of apply are products.
  if (Info zero = dtrtri(l.first.uplo, diag, l.n1, l.first.held)) return zero;
  apply(Product, Right, l.first, diag, l.n2, l.n1, -1, l.between);
  // A zero found here is counted from the top of the whole matrix: with n1 = 3, the second
  // diagonal entry of `last` is reported as 5. The block between has already been multiplied by
  // then.
  if (Info zero = dtrtri(l.last.uplo, diag, l.n2, l.last.held)) return l.n1 + zero;
  apply(Product, Left, l.last, diag, l.n2, l.n1, 1, l.between);
  return 0;
}

}  // namespace

Info dpftrf(char transr, char uplo, idx n, DArray a) {
  if (Info bad = first_wrong("DPFTRF", {letter(transr, "NT", 1), letter<Uplo>(uplo, 2), size(n, 3)}))
    return bad;
  const Layout l(transr, uplo, n, a);
  if (Info failed = ao_dpotrf(l.first.uplo, l.n1, l.first.held)) return failed;
  // From A21 = L21 L11' follows L21 = A21 inv(L11'). The next step needs this finished L21 to
  // subtract L21 L21' from the last triangle before that is factored.
  apply(Inverse, Right, l.first.transposed(), NonUnit, l.n2, l.n1, 1, l.between);
  square(l.n2, l.n1, -1, l.between, 1, l.last);
  const idx failed = ao_dpotrf(l.last.uplo, l.n2, l.last.held);
  // Only a positive result is a position in the matrix and moves by n1; others pass unchanged.
  return failed > 0 ? l.n1 + failed : failed;
}

Info dpftrs(char transr, char uplo, idx n, idx nrhs, CArray a, DMat b) {
  if (Info bad = first_wrong("DPFTRS", {letter(transr, "NT", 1), letter<Uplo>(uplo, 2), size(n, 3),
                                        size(nrhs, 4), holds(b, n, 7)}))
    return bad;
  // A = L L', so solving with L and then with L' gives the solution in b. An upper factor U is
  // seen as L = U' and takes the same path.
  for (const Op op : {NoTrans, Trans}) substitute(Layout(transr, uplo, n, a), op, NonUnit, nrhs, 1, {b});
  return 0;
}

Info dpftri(char transr, char uplo, idx n, DArray a) {
  if (Info bad = first_wrong("DPFTRI", {letter(transr, "NT", 1), letter<Uplo>(uplo, 2), size(n, 3)}))
    return bad;
  const Layout l(transr, uplo, n, a);
  if (Info singular = invert(l, NonUnit)) return singular;
  // With W = inv(L), the inverse of A is W' W. The first block is W1' W1 + W21' W21, so the
  // triangle is multiplied out before the square is added.
  dlauum(l.first.uplo, l.n1, l.first.held);
  square(l.n1, l.n2, 1, l.between.transposed(), 1, l.first);
  // This overwrites W21 with W2' W21. It must come after the square, which reads W21, and before
  // the last dlauum, which overwrites W2.
  apply(Product, Left, l.last.transposed(), NonUnit, l.n2, l.n1, 1, l.between);
  return dlauum(l.last.uplo, l.n2, l.last.held);
}

Info dtftri(char transr, char uplo, char diag, idx n, DArray a) {
  if (Info bad = first_wrong(
          "DTFTRI", {letter(transr, "NT", 1), letter<Uplo>(uplo, 2), letter<Diag>(diag, 3), size(n, 4)}))
    return bad;
  return invert(Layout(transr, uplo, n, a), as<Diag>(diag));
}

void dtfsm(char transr, char side, char uplo, char trans, char diag, idx m, idx n, double alpha, CArray a,
           DMat b) {
  if (first_wrong("DTFSM ",
                  {letter(transr, "NT", 1), letter<Side>(side, 2), letter<Uplo>(uplo, 3),
                   letter(trans, "NT", 4), letter<Diag>(diag, 5), size(m, 6), size(n, 7), holds(b, m, 11)}))
    return;
  if (alpha == 0) return dlaset('F', m, n, 0, 0, b);
  // Layout presents an upper U as L = U', so op(U) is the other op of L.
  const Op op = is(uplo, 'U') ? other(as<Op>(trans)) : as<Op>(trans);
  // X op(A) = alpha B is solved as op(A)' X' = alpha B'. Hence the right side flips op and passes
  // b as a transposed block with m columns.
  if (is(side, 'L')) substitute(Layout(transr, uplo, m, a), op, as<Diag>(diag), n, alpha, {b});
  else substitute(Layout(transr, uplo, n, a), other(op), as<Diag>(diag), m, alpha, {b, Trans});
}

void dsfrk(char transr, char uplo, char trans, idx n, idx k, double alpha, CMat a, double beta, DArray c) {
  if (first_wrong("DSFRK ", {letter(transr, "NT", 1), letter<Uplo>(uplo, 2), letter(trans, "NT", 3),
                             size(n, 4), size(k, 5), holds(a, is(trans, 'N') ? n : k, 8)}))
    return;
  if (n == 0 || k == 0 || alpha == 0) {
    // Zero is assigned rather than multiplied, so that a NaN in c does not survive beta = 0.
    for (idx i = 1; beta != 1 && i <= n * (n + 1) / 2; ++i) c(i) = beta == 0 ? 0 : beta * c(i);
    return;
  }
  const Layout l(transr, uplo, n, c);
  // Both are parts of op(A), which is n x k: `bottom` begins at its row n1 + 1, which is a column
  // of a when trans is T.
  const Given top{a, as<Op>(trans)}, bottom = top.from(l.n1 + 1, 1);
  square(l.n1, k, alpha, top, beta, l.first);
  square(l.n2, k, alpha, bottom, beta, l.last);
  multiply(l.n2, l.n1, k, alpha, bottom, top.transposed(), beta, l.between);
}

}  // namespace lapack
