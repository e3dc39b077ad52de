// Tridiagonal systems for one processor. Each step waits for the one before, so what it carries on stays in
// registers, and up to four columns go side by side.
#include "lapack_ps/tridiagonal.hpp"
#include "blas/kernel/common/lanes.hpp"
#include "serv/scratch.hpp"

#pragma clang fp exceptions(maytrap)

namespace {

constexpr int together = 4;

// solve<C>(B) for groups of C columns.
template <int C = together, class Solve>
INLINE void in_groups(idx nrhs, DMat b, Solve solve) {
  idx done = 0;
  for (; done + C <= nrhs; done += C) solve.template operator()<C>(b.from(1, done + 1));
  if constexpr (C > 1) in_groups<C - 1>(nrhs - done, b.from(1, done + 1), solve);
}

// The diagonal of a factor as it is, and by its reciprocals.
struct Divisors {
  CArray d;

  INLINE double divide(double x, idx i) const { return x / d(i); }
  INLINE double divide_less(double x, idx i, double y, double z) const { return madd(-y, z, x / d(i)); }
};
struct Reciprocals {
  CArray r;

  INLINE double divide(double x, idx i) const { return x * r(i); }
  INLINE double divide_less(double x, idx i, double y, double z) const { return madd(x, r(i), -(y * z)); }
};

INLINE bool has_reciprocal(double x) { return __builtin_fabs(x) > 0x1p-1024; }

// solve<C>(B, diagonal) with the reciprocals, if they pay, have room and are finite.
template <class Solve>
INLINE void with_diagonal(idx n, idx nrhs, CArray d, DMat b, Solve solve) {
  const auto with = [&](auto diagonal) {
    in_groups(nrhs, b, [&]<int C>(DMat part) { solve.template operator()<C>(part, diagonal); });
  };
  if (nrhs >= together)
    if (const Scratch<double> r(n); r) {
      idx i = 1;
      for (; i <= n && has_reciprocal(d(i)); ++i) r.get()[i - 1] = 1 / d(i);
      if (i > n) return with(Reciprocals{r.get()});
    }
  with(Divisors{d});
}

void dptts2(idx n, idx nrhs, CArray d, CArray e, DMat all) {
  if (n == 1) {
    for (idx j = 1; j <= nrhs; ++j)
      all(1, j) = has_reciprocal(d(1)) ? all(1, j) * (1 / d(1)) : all(1, j) / d(1);
  } else if (n > 1) {
    with_diagonal(n, nrhs, d, all, [=]<int C>(DMat b, auto diagonal) {
      double x[C];
      for (int c = 0; c < C; ++c) x[c] = b(1, c + 1);
      for (idx i = 2; i <= n; ++i)
        for (int c = 0; c < C; ++c) b(i, c + 1) = x[c] = madd(-x[c], e(i - 1), b(i, c + 1));
      for (int c = 0; c < C; ++c) b(n, c + 1) = x[c] = diagonal.divide(x[c], n);
      for (idx i = n - 1; i >= 1; --i)
        for (int c = 0; c < C; ++c) b(i, c + 1) = x[c] = diagonal.divide_less(b(i, c + 1), i, x[c], e(i));
    });
  }
}

// B := inv(op(U)) B, where U has two diagonals above its own.
template <int C, Op op, class Diagonal>
INLINE void solve_upper(idx n, Diagonal diagonal, CArray du, CArray du2, DMat b) {
  double last[C]{}, before[C]{};
  const auto row = [&]<int Known>(idx step) INLINED {
    const idx i = op == Trans ? step : n + 1 - step;
    for (int c = 0; c < C; ++c) {
      double x = b(i, c + 1);
      if constexpr (Known >= 1) x = madd(-du(op == Trans ? i - 1 : i), last[c], x);
      if constexpr (Known >= 2) x = madd(-du2(op == Trans ? i - 2 : i), before[c], x);
      before[c] = last[c];
      b(i, c + 1) = last[c] = diagonal.divide(x, i);
    }
  };
  row.template operator()<0>(1);
  if (n > 1) row.template operator()<1>(2);
  for (idx step = 3; step <= n; ++step) row.template operator()<2>(step);
}

// B := inv(op(L)) B, with its interchanges.
template <int C, Op op>
INLINE void solve_lower(idx n, CArray dl, Array<const idx> ipiv, DMat b) {
  double carried[C];
  for (int c = 0; c < C; ++c) carried[c] = b(op == NoTrans ? 1 : n, c + 1);
  for (idx step = 1; step < n; ++step) {
    const idx i = op == NoTrans ? step : n - step;
    const bool kept = ipiv(i) == i;
    const double multiplier = dl(i);
    for (int c = 0; c < C; ++c)
      if constexpr (op == NoTrans) {
        const double next = b(i + 1, c + 1), pivot = kept ? carried[c] : next;
        carried[c] = madd(-multiplier, pivot, kept ? next : carried[c]);
        b(i, c + 1) = pivot;
      } else {
        const double updated = madd(-multiplier, carried[c], b(i, c + 1));
        b(i + 1, c + 1) = kept ? carried[c] : updated;
        carried[c] = kept ? updated : carried[c];
      }
  }
  for (int c = 0; c < C; ++c) b(op == NoTrans ? n : 1, c + 1) = carried[c];
}

void dgtts2(bool transposed, idx n, idx nrhs, CArray dl, CArray d, CArray du, CArray du2,
            Array<const idx> ipiv, DMat all) {
  if (n <= 0) return;
  with_diagonal(n, nrhs, d, all, [=]<int C>(DMat b, auto diagonal) {
    if (transposed) {
      solve_upper<C, Trans>(n, diagonal, du, du2, b);
      solve_lower<C, Trans>(n, dl, ipiv, b);
    } else {
      solve_lower<C, NoTrans>(n, dl, ipiv, b);
      solve_upper<C, NoTrans>(n, diagonal, du, du2, b);
    }
  });
}

// Eliminates in A and B at once, and keeps nothing of L. Returns the first zero pivot, or 0.
INLINE idx eliminate(idx n, idx nrhs, DArray dl, DArray d, DArray du, DMat b) {
  double pivot = d(1);
  for (idx i = 1; i < n; ++i) {
    const double below = dl(i), beside = du(i), next = d(i + 1);
    if (__builtin_fabs(pivot) >= __builtin_fabs(below)) {
      if (pivot == 0) return i;
      const double multiplier = below / pivot;
      d(i + 1) = pivot = madd(-multiplier, beside, next);
      if (i < n - 1) dl(i) = 0;
      for (idx j = 1; j <= nrhs; ++j) b(i + 1, j) = madd(-multiplier, b(i, j), b(i + 1, j));
    } else {
      const double multiplier = pivot / below;
      d(i) = below, du(i) = next;
      d(i + 1) = pivot = madd(-multiplier, next, beside);
      if (i < n - 1) dl(i) = du(i + 1), du(i + 1) = -(multiplier * dl(i));
      for (idx j = 1; j <= nrhs; ++j) {
        const double top = b(i + 1, j);
        b(i + 1, j) = madd(-multiplier, top, b(i, j));
        b(i, j) = top;
      }
    }
  }
  return pivot == 0 ? n : 0;
}

lapack::Info dgtsv_small(idx n, idx nrhs, DArray dl, DArray d, DArray du, DMat b) {
  if (n <= 0) return 0;
  if (const idx zero = nrhs == 1 ? eliminate(n, 1, dl, d, du, b) : eliminate(n, nrhs, dl, d, du, b))
    return zero;
  in_groups(nrhs, b, [=]<int C>(DMat part) { solve_upper<C, NoTrans>(n, Divisors{d}, du, dl, part); });
  return 0;
}

}  // namespace

constinit const lapack::ps::Tridiagonal lapack::ps::SET::tridiagonal{
    .dptts2 = ::dptts2, .dgtts2 = ::dgtts2, .dgtsv_small = ::dgtsv_small};
