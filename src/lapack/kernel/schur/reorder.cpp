// Swapping neighbouring blocks of a Schur form, after Bai and Demmel. If T11 X - X T22 = T12, the columns of
// (-X; I) span the invariant subspace of T22, and reflectors that make them triangular bring T22 to the
// front. Close eigenvalues can spoil X, so the swap is first made in a copy, and refused if that shows an
// error.
#include "lapack/kernel/auxiliary/uncrowded.hpp"
#include "lapack/kernel/schur/iteration.hpp"
#include "lapack/kernel/schur/schur.hpp"

namespace lapack {
namespace {

using namespace schur;

class Swap {
 public:
  Swap(idx n1, idx n2, CMat t) : n1_(n1), n2_(n2), n_(n1 + n2) {
    for (idx j = 1; j <= n_; ++j)
      for (idx i = 1; i <= n_; ++i) largest_ = max(largest_, std::abs(d_(i, j) = t(i, j)));
  }

  bool succeeds() {
    const double first = d_(1, 1), last = d_(n_, n_);
    if (n_ == 2) {
      double x = d_(1, 2), y = last - first;
      turns_[count_++] = rotation_onto_first(1, x, y);
      d_(1, 1) = last, d_(2, 2) = first;
      return true;
    }
    reflect();
    // The corner should be zero now, and a real eigenvalue what it was.
    double error = 0;
    const auto settle = [&](double& entry, double exact) {
      error = max(error, std::abs(entry - exact));
      entry = exact;
    };
    for (idx j = 1; j <= n2_; ++j)
      for (idx i = n2_ + 1; i <= n_; ++i) settle(d_(i, j), 0);
    if (n1_ == 1) settle(d_(n_, n_), first);
    if (n2_ == 1) settle(d_(1, 1), last);
    if (error > max(10 * ulp * largest_, safe_minimum / ulp)) return false;
    if (n2_ == 2) make_standard(1);
    if (n1_ == 2) make_standard(n2_ + 1);
    return true;
  }

  Turns turns() const { return {turns_, count_}; }
  CMat swapped() const { return d_; }

 private:
  void apply(const Turn& turn, Block columns, Block rows) {
    turn_rows(turn, d_, columns);
    turn_columns(turn, d_, rows);
    turns_[count_++] = turn;
  }

  void reflect() {
    double entries[4], scale, norm;
    const DMat x{entries, 2};
    const Block all{1, n_};
    dlasy2(false, false, -1, n1_, n2_, d_, d_.from(n1_ + 1, n1_ + 1), d_.from(1, n1_ + 1), scale, x, norm);
    if (n1_ == 1) {  // one reflector is enough for the row (scale, X), which is orthogonal to the subspace
      double row[]{x(1, 2), x(1, 1), scale};
      Turn turn = reflector(1, 3, row);
      turn.kind = Turn::Reversed3;
      return apply(turn, all, all);
    }
    double first[]{-x(1, 1), -x(2, 1), scale};
    const Turn turn = reflector(1, 3, first);
    apply(turn, all, all);
    if (n2_ == 1) return;
    const double w = -turn.a * (x(1, 2) + turn.b * x(2, 2));
    double second[]{-w * turn.b - x(2, 2), -w * turn.c, scale};
    apply(reflector(2, 3, second), all, all);
  }

  void make_standard(idx k) {
    double wr[2], wi[2];
    apply(standardize(d_, k, wr, wi), {k + 2, n_}, {1, k - 1});
  }

  const idx n1_, n2_, n_;
  double entries_[16], largest_ = 0;
  const DMat d_{entries_, 4};
  Turn turns_[4];
  std::size_t count_ = 0;
};

}  // namespace

Info dlaexc(bool wantq, idx n, DMat t, DMat q, idx j1, idx n1, idx n2, DArray) {
  if (n == 0 || n1 == 0 || n2 == 0 || j1 + n1 > n) return 0;
  const DMat blocks = t.from(j1, j1);
  const idx order = n1 + n2;
  Swap swap(n1, n2, blocks);
  if (!swap.succeeds()) return 1;
  for (idx j = 1; j <= order; ++j)
    for (idx i = 1; i <= order; ++i) blocks(i, j) = swap.swapped()(i, j);
  turn_rows(swap.turns(), t.from(j1, 1), {j1 + order, n});
  turn_columns(swap.turns(), t.from(1, j1), {1, j1 - 1});
  if (wantq) turn_columns(swap.turns(), q.from(1, j1), {1, n});
  return 0;
}

Info dtrexc(char compq, idx n, DMat t, DMat q, idx& ifst, idx& ilst, DArray work) {
  const bool wantq = is(compq, 'V');
  if (Info bad =
          first_wrong("DTREXC", {letter(compq, "VN", 1), size(n, 2), holds(t, n, 4),
                                 holds(q, wantq ? n : 0, 6), between(ifst, 1, n, 7), between(ilst, 1, n, 8)}))
    return bad;
  const Uncrowded roomy(rows_to_move(n, min(ifst, ilst), max(ifst, ilst)), n, t, 'H');
  return move_block(n, t, ifst, ilst,
                    [&](idx j, idx n1, idx n2) { return dlaexc(wantq, n, t, q, j, n1, n2, work); });
}

}  // namespace lapack
