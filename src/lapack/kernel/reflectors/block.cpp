#include "lapack/kernel/reflectors/block.hpp"

#include "blas/blas.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"

namespace lapack {
namespace {

// B := A or A', m x n.
void copy(Op op, idx m, idx n, CMat a, DMat b) {
  if (op == NoTrans) return xdlacpy('A', m, n, a, b);
  for (const Span rows : Steps{{0, m}, 8})
    for (idx j = 1; j <= n; ++j)
      for (idx i = rows.from + 1; i <= rows.end(); ++i) b(i, j) = a(j, i);
}

// B -= A or A', where A is m x n.
void subtract(Op op, idx m, idx n, CMat a, DMat b) {
  if (op == NoTrans)
    for (idx j = 1; j <= n; ++j) blas::xdaxpy(m, -1, a.down(1, j), b.down(1, j));
  else
    for (const Span rows : Steps{{0, m}, 8})
      for (idx j = 1; j <= n; ++j)
        for (idx i = rows.from + 1; i <= rows.end(); ++i) b(j, i) -= a(i, j);
}

// T by columns, from the longest reflector on: beside the diagonal T(:, i) = -tau(i) T V' v(i).
void factor_by_columns(Reflectors h, CArray tau, DMat t, Products products) {
  const Form form = h.form;
  products.gram(form.t_uplo(), other(form.op()), h.k, h.n - h.k, h.from(h.tail().from), t);
  const Reflectors triangle{form, h.k, h.k, h.from(h.units().from)};
  for (idx step = 0; step < h.k; ++step) {
    const idx i = h.numbers({step, 1}).from, longer = h.numbers({0, step}).from;
    const Span below = h.numbers({step + 1, h.k - step - 1});  // where v(i) has its tail within the triangle
    const DVec column = t.down(longer + 1, i + 1);
    if (step > 0) {
      blas::xdaxpy(step, 1, across(form.side(), triangle.from(i, longer)), column);
      blas::xdgemv(other(form.op()), form.columnwise ? below.n : step, form.columnwise ? step : below.n, 1,
                   triangle.from(below.from, longer), along(form.side(), triangle.from(below.from, i)), 1,
                   column);
      blas::xdtrmv(form.t_uplo(), NoTrans, NonUnit, step, t.from(longer + 1, longer + 1), column);
      for (idx q = 1; q <= step; ++q) column(q) *= -tau(i + 1);
    }
    t(i + 1, i + 1) = tau(i + 1);
  }
}

}  // namespace

// With the longer reflectors V1, T1 and the shorter ones V2, T2, the block between them is -T1 V1' V2 T2.
void join_factors(Reflectors h, idx first_steps, DMat t, Products products) {
  const Form form = h.form;
  const Span later{first_steps, h.k - first_steps}, one = h.numbers({0, first_steps}), two = h.numbers(later);
  const Reflectors shorter = h.part(later);
  const idx units = h.positions(later).from + shorter.units().from, tail = h.tail().from;
  const DMat between = t.from(one.from + 1, two.from + 1);
  copy(other(form.op()), one.n, two.n, h.from(units, one.from), between);
  products.trmm(Right, form.v_uplo(), form.op(), Unit, one.n, two.n, 1, h.from(units, two.from), between);
  products.add_inner(other(form.op()), form.op(), one.n, two.n, h.n - h.k, h.from(tail, one.from),
                     h.from(tail, two.from), between);
  products.trmm(Left, form.t_uplo(), NoTrans, NonUnit, one.n, two.n, -1, t.from(one.from + 1, one.from + 1),
                between);
  products.trmm(Right, form.t_uplo(), NoTrans, NonUnit, one.n, two.n, 1, t.from(two.from + 1, two.from + 1),
                between);
}

void triangular_factor(Reflectors h, CArray tau, DMat t, Products products) {
  if (h.k <= 32) return factor_by_columns(h, tau, t, products);
  const idx half = round_up(h.k / 2, 8);
  for (const Span steps : {Span{0, half}, Span{half, h.k - half}}) {
    const idx first = h.numbers(steps).from + 1;
    triangular_factor(h.part(steps), tau.from(first), t.from(first, first), products);
  }
  join_factors(h, half, t, products);
}

// From the right C H = C - W V' with W = C V T, and from the left it is the same for C'. But V'C is a twelfth
// faster than C'V, so a work area without gaps holds W' then.
void apply_block(Side side, Op trans, const SplitBlock& h, CMat t, idx length, DMat c_units, DMat c_tail,
                 DMat work, Products products) {
  const bool turned = side == Left && work.ld == length;
  const DMat w{work.p, turned ? h.k : work.ld};
  const idx m = turned ? h.k : length, n = turned ? length : h.k;
  const Op of_c = side == Left && !turned ? Trans : NoTrans, of_v = h.form.op();
  const auto times = [&](Uplo uplo, Op op, Diag diag, CMat a) {
    if (a.p) products.trmm(turned ? Left : Right, uplo, turned ? other(op) : op, diag, m, n, 1, a, w);
  };
  copy(of_c, m, n, c_units, w);
  times(h.form.v_uplo(), of_v, Unit, h.triangle);
  if (turned) products.add_inner(other(of_v), NoTrans, m, n, h.n_tail, h.tail, c_tail, w);
  else products.add_inner(of_c, of_v, m, n, h.n_tail, c_tail, h.tail, w);
  times(h.form.t_uplo(), side == Left ? other(trans) : trans, NonUnit, t);
  products.each(h.n_tail, [&](Team, Span own) {
    const CMat v = skip(h.form.side(), h.tail, own.from);
    const DMat c = skip(side, c_tail, own.from);
    if (side == Left) products.gemm(of_v, of_c, own.n, length, h.k, -1, v, w, 1, c);
    else products.gemm(NoTrans, other(of_v), length, own.n, h.k, -1, w, v, 1, c);
  });
  times(h.form.v_uplo(), other(of_v), Unit, h.triangle);
  subtract(of_c, m, n, w, c_units);
}

void apply_block(Side side, Op trans, Reflectors h, CMat t, idx length, DMat c, DMat work,
                 Products products) {
  if (length <= 0 || h.k <= 0) return;
  const Span units = h.units(), tail = h.tail();
  apply_block(side, trans, {h.form, h.k, h.from(units.from), tail.n, h.from(tail.from)}, t, length,
              skip(side, c, units.from), skip(side, c, tail.from), work, products);
}

void apply_step(Side side, Reflectors h, idx step, CArray tau, idx length, DMat c, DArray work) {
  const idx i = h.numbers({step, 1}).from, unit = h.form.among(h.n, {step, 1}).from;
  const Span tail = h.positions({step + 1, 0});
  reflect(side, length, tau(i + 1), across(side, skip(side, c, unit)),
          {{tail.n, along(h.form.side(), h.from(tail.from, i)), skip(side, c, tail.from)}}, work);
}

void dlarft(char direct, char storev, idx n, idx k, CMat v, CArray tau, DMat t) {
  if (n > 0 && k > 0) triangular_factor({{is(direct, 'F'), is(storev, 'C')}, n, k, v}, tau, t, {});
}

// Leaves out the zeros at the end of forward reflectors, and the lines of zeros at the end of C.
void dlarfb(char side, char trans, char direct, char storev, idx m, idx n, idx k, CMat v, CMat t, DMat c,
            DMat work) {
  if (m <= 0 || n <= 0 || k <= 0 || !is_any(side, "LR") || !is_any(storev, "CR")) return;
  const bool left = is(side, 'L');
  Reflectors h{{is(direct, 'F'), is(storev, 'C')}, left ? m : n, k, v};
  if (h.form.forward)
    h.n = k + (h.form.columnwise ? iladlr(h.n - k, k, h.from(k)) : iladlc(k, h.n - k, h.from(k)));
  apply_block(as<Side>(side), as<Op>(trans), h, t, left ? iladlc(h.n, n, c) : iladlr(m, h.n, c), c, work, {});
}

}  // namespace lapack
