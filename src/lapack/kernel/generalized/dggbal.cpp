// Balancing of a pencil after Ward. The exponents l(i) of the rows and r(j) of the columns minimise the sum
// of (l(i) + r(j) + log10 |x(i, j)|)^2 over the entries x of A and B that are not zero. The normal equations
// are solved by conjugate gradients, preconditioned with those of two full matrices, whose inverse is known.
#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "blas/blas.hpp"
#include "lapack/base/machine.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/generalized/generalized.hpp"
#include "lapack/kernel/hessenberg/hessenberg.hpp"
#include "serv/utilities.hpp"

namespace lapack {
namespace {

// A row or a column of both matrices.
struct Line {
  DVec a, b;

  Line from(idx k) const { return {a.from(k), b.from(k)}; }
  int nonzeros(idx k) const { return (a(k) != 0) + (b(k) != 0); }
  void swap(idx n, Line other) const { blas::xdswap(n, a, other.a), blas::xdswap(n, b, other.b); }
  void scale(idx n, double factor) const { blas::dscal(n, factor, a), blas::dscal(n, factor, b); }
  double largest(idx n) const { return max(largest_magnitude(n, a), largest_magnitude(n, b)); }
};

struct Balancing {
  idx n;
  DMat a, b;
  idx &first, &last;
  DArray lscale, rscale;

  Line row(idx i) const { return {a.right(i, 1), b.right(i, 1)}; }
  Line column(idx j) const { return {a.down(1, j), b.down(1, j)}; }

  // Where the line has its only entry within the active block: at the end if it has none, 0 if it has
  // several.
  idx only_entry(Line line) const {
    idx found = 0;
    for (idx k = first; k <= last; ++k)
      if (line.nonzeros(k) && std::exchange(found, k)) return 0;
    return found ? found : last;
  }

  void bring(idx i, idx j, idx place) const {
    lscale(place) = double(i), rscale(place) = double(j);
    if (i != place) row(i).from(first).swap(n - first + 1, row(place).from(first));
    if (j != place) column(j).swap(last, column(place));
  }

  void permute() {
    for (idx i = last; i >= 1 && last > 1; --i)
      if (const idx j = only_entry(row(i))) {
        bring(i, j, last);
        i = last--;
      }
    for (idx j = first; j <= last && first < last; ++j)
      if (const idx i = only_entry(column(j))) {
        bring(i, j, first);
        j = first++;
      }
  }

  // The unknowns of the rows, or of the columns, from the first of the active block on.
  struct Half {
    DArray exponents, direction, product, residual;
  };

  // One entry of the matrix of the normal equations times the directions.
  double product_for(Line line, double own, CArray others) const {
    double count = 0, sum = 0;
    for (idx k = first; k <= last; ++k)
      for (int times = line.nonzeros(k); times > 0; --times) count += 1, sum += others(k - first + 1);
    return count * own + sum;
  }

  void iterate(Half rows, Half columns) const {
    const idx m = last - first + 1;
    const double c = 1 / double(2 * m);
    const auto sum = [&](CArray x) { return std::accumulate(x.p, x.p + m, 0.0); };
    double before = 0;
    for (idx step = 1; step <= m + 2; ++step) {
      const double in_rows = sum(rows.residual), in_columns = sum(columns.residual),
                   gap = in_rows - in_columns;
      const double squares =
          blas::xddot(m, rows.residual, rows.residual) + blas::xddot(m, columns.residual, columns.residual);
      const double gamma =
          c * squares - c * c * (in_rows * in_rows + in_columns * in_columns) - c * c / 2 * (gap * gap);
      if (gamma == 0 || !std::isfinite(gamma)) return;
      const double beta = step == 1 ? 0 : gamma / before;
      for (idx k = 1; k <= m; ++k) {
        rows.direction(k) =
            beta * rows.direction(k) + c * rows.residual(k) + c * c / 2 * (in_columns - 3 * in_rows);
        columns.direction(k) =
            beta * columns.direction(k) + c * columns.residual(k) + c * c / 2 * (in_rows - 3 * in_columns);
      }
      for (idx k = 1; k <= m; ++k) {
        rows.product(k) = product_for(row(first + k - 1), rows.direction(k), columns.direction);
        columns.product(k) = product_for(column(first + k - 1), columns.direction(k), rows.direction);
      }
      const double alpha = gamma / (blas::xddot(m, rows.direction, rows.product) +
                                    blas::xddot(m, columns.direction, columns.product));
      double correction = 0;
      for (const Half& half : {rows, columns})
        for (idx k = 1; k <= m; ++k) {
          correction = max(correction, std::abs(alpha * half.direction(k)));
          half.exponents(k) += alpha * half.direction(k);
          half.residual(k) -= alpha * half.product(k);
        }
      if (correction < 0.5) return;
      before = gamma;
    }
  }

  // The nearest power of 10 that is a number and does not let the line's largest entry overflow.
  static double power_of_ten(double exponent, double largest) {
    if (!std::isfinite(exponent) || !std::isfinite(largest)) return 1;
    const double room = 307 - std::trunc(std::log10(largest + safe_minimum) + 1), ten = 10;
    const auto power =
        std::int32_t(min(std::clamp(std::trunc(exponent + sign(0.5, exponent)), -306.0, 307.0), room));
    return serv::powi(&ten, &power);
  }

  void level(DArray work) const {
    const idx m = last - first + 1;
    const Half rows{lscale.from(first), work, work.from(m + 1), work.from(2 * m + 1)};
    const Half columns{rscale.from(first), work.from(3 * m + 1), work.from(4 * m + 1), work.from(5 * m + 1)};
    std::fill_n(work.p, 6 * m, 0.0);
    const auto digits = [](double x) { return x == 0 ? 0 : std::log10(std::abs(x)); };
    for (idx j = first; j <= last; ++j) {
      lscale(j) = rscale(j) = 0;
      for (idx i = first; i <= last; ++i) {
        const double of_a = digits(a(i, j)), of_b = digits(b(i, j));
        for (double* sum : {&rows.residual(i - first + 1), &columns.residual(j - first + 1)})
          *sum = *sum - of_a - of_b;
      }
    }
    iterate(rows, columns);
    for (idx k = first; k <= last; ++k) {
      lscale(k) = power_of_ten(lscale(k), row(k).from(first).largest(n - first + 1));
      rscale(k) = power_of_ten(rscale(k), column(k).largest(last));
    }
    for (idx k = first; k <= last; ++k) row(k).from(first).scale(n - first + 1, lscale(k));
    for (idx k = first; k <= last; ++k) column(k).scale(last, rscale(k));
  }
};

}  // namespace

Info dggbal(char job, idx n, DMat a, DMat b, idx& ilo, idx& ihi, DArray lscale, DArray rscale, DArray work) {
  if (Info bad = first_wrong("DGGBAL", {letter(job, "NPSB", 1), size(n, 2), holds(a, n, 4), holds(b, n, 6)}))
    return bad;
  ilo = 1, ihi = n;
  Balancing balancing{n, a, b, ilo, ihi, lscale, rscale};
  if (is_any(job, "PB")) balancing.permute();
  for (idx k = ilo; k <= ihi; ++k) lscale(k) = rscale(k) = 1;
  if (is_any(job, "SB") && ilo < ihi) balancing.level(work);
  return 0;
}

Info dggbak(char job, char side, idx n, idx ilo, idx ihi, CArray lscale, CArray rscale, idx m, DMat v) {
  const bool wrong_ihi = n == 0 ? ilo == 1 && ihi != 0 : ihi < ilo || ihi > n;
  if (Info bad = first_wrong("DGGBAK", {letter(job, "NPSB", 1),
                                        letter<Side>(side, 2),
                                        size(n, 3),
                                        {ilo < 1 || (n == 0 && ihi == 0 && ilo != 1), 4},
                                        {wrong_ihi, 5},
                                        size(m, 8),
                                        holds(v, n, 10)}))
    return bad;
  undo_balancing(job, n, ilo, ihi, is(side, 'L') ? lscale : rscale, false, m, v);
  return 0;
}

}  // namespace lapack
