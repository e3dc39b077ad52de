// Blocks of reflectors, in the four forms that the factorizations QR, QL, LQ and RQ leave behind.
//
// The product of k reflectors of order n is I - V T V', where the columns of V are their vectors and T is
// triangular. Forward, H(1) H(2) ... H(k), T is upper; backward, H(k) ... H(2) H(1), it is lower. V has a
// unit triangle, whose ones and zeros are not stored, and a full tail:
//
//     forward  [ 1     ]     backward  [ v v v ]
//              [ v 1   ]               [ v v v ]
//              [ v v 1 ]               [ 1 v v ]
//              [ v v v ]               [   1 v ]
//              [ v v v ]               [     1 ]
//
// LQ and RQ store the transpose. The words here hide that, so that each algorithm is written once: a
// *position* is a row of the picture, a *line* a column of it, and a *step* counts the reflectors from the
// longest, which a factorization makes first.
#pragma once

#include "lapack/kernel/reflectors/products.hpp"
#include "lapack/kernel/reflectors/reflectors.hpp"

namespace lapack {

struct Form {
  bool forward, columnwise;

  // The side on which the reflectors meet the matrix that they come from.
  Side side() const { return columnwise ? Left : Right; }
  // Makes the picture of what is stored.
  Op op() const { return columnwise ? NoTrans : Trans; }
  Uplo t_uplo() const { return forward ? Upper : Lower; }
  Uplo v_uplo() const { return forward == columnwise ? Lower : Upper; }
  // Of a stored m x n matrix.
  idx order(idx m, idx n) const { return columnwise ? m : n; }
  idx lines(idx m, idx n) const { return columnwise ? n : m; }
  // Which of n things some steps are.
  Span among(idx n, Span steps) const { return {forward ? steps.from : n - steps.end(), steps.n}; }
};
inline constexpr Form QR{true, true}, QL{false, true}, LQ{true, false}, RQ{false, false};

// A matrix as reflectors on one side of it see it: without its first positions and lines, and one line of it.
template <class T>
Mat<T> skip(Side side, Mat<T> a, idx positions, idx lines = 0) {
  return side == Left ? a.from(positions + 1, lines + 1) : a.from(lines + 1, positions + 1);
}
template <class T>
Vec<T> along(Side side, Mat<T> a) {
  return {a.p, side == Left ? 1 : a.ld};
}
template <class T>
Vec<T> across(Side side, Mat<T> a) {
  return {a.p, side == Left ? a.ld : 1};
}

// k <= n reflectors of order n.
struct Reflectors {
  Form form;
  idx n, k;
  CMat v;

  CMat from(idx positions, idx lines = 0) const { return skip(form.side(), v, positions, lines); }
  // The positions of the triangle and of the tail.
  Span units() const { return form.among(n, {0, k}); }
  Span tail() const { return form.among(n, {k, n - k}); }
  // Some steps as a block of their own: which reflectors they are, and which positions they act on.
  Span numbers(Span steps) const { return form.among(k, steps); }
  Span positions(Span steps) const { return form.among(n, {steps.from, n - steps.from}); }
  Reflectors part(Span steps) const {
    return {form, n - steps.from, steps.n, from(positions(steps).from, numbers(steps).from)};
  }
};

// T := the triangular factor of the block, as dlarft forms it.
void triangular_factor(Reflectors h, CArray tau, DMat t, Products products);
// Completes T, which has the factors of the first steps and of all the others on its diagonal.
void join_factors(Reflectors h, idx first_steps, DMat t, Products products);

// C := op(H) C or C op(H) for `length` columns or rows of C; work is length x k.
void apply_block(Side side, Op trans, Reflectors h, CMat t, idx length, DMat c, DMat work, Products products);

// The same for a block whose two parts, and the parts of C that they meet, lie anywhere.
struct SplitBlock {
  Form form;
  idx k;
  CMat triangle;  // null for the identity
  idx n_tail;
  CMat tail;
};
void apply_block(Side side, Op trans, const SplitBlock& h, CMat t, idx length, DMat c_units, DMat c_tail,
                 DMat work, Products products);

// The reflector of one step alone; work has `length` elements.
void apply_step(Side side, Reflectors h, idx step, CArray tau, idx length, DMat c, DArray work);

}  // namespace lapack
