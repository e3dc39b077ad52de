// Norms of matrices that are stored by columns, whatever the place of a column's entries. A storage scheme
// is a function that tells what of column j there is.
#include <cmath>

#include "lapack/base/band.hpp"
#include "lapack/kernel/norms/norms.hpp"
#include "lapack_ps/norms.hpp"

namespace lapack {
namespace {

constexpr idx worth_a_kernel = 16;  // entries of a column

// f(row, magnitude) for every entry.
template <class F>
void each(const Column& column, F f) {
  for (idx i = 0; i < column.n; ++i) f(column.row + i, std::abs(column.p[i]));
}

// Of an m x n matrix; with a unit diagonal the columns come without their diagonal entries.
template <class Stored>
double norm_of(char norm, idx m, idx n, bool unit, DArray work, Stored column) {
  const idx ones = unit ? min(m, n) : 0;
  Largest largest;
  if (is(norm, 'M')) {
    largest.value = unit;
    for (idx j = 1; j <= n; ++j) each(column(j), [&](idx, double x) { largest.take(x); });
  } else if (is_any(norm, "O1")) {
    for (idx j = 1; j <= n; ++j) {
      double sum = j <= ones;
      each(column(j), [&](idx, double x) { sum += x; });
      largest.take(sum);
    }
  } else if (is(norm, 'I')) {
    for (idx i = 1; i <= m; ++i) work(i) = i <= ones;
    for (idx j = 1; j <= n; ++j) {
      const Column entries = column(j);
      if (entries.n >= worth_a_kernel) ps::add_magnitudes(entries.n, 1, entries.p, work.from(entries.row));
      else each(entries, [&](idx i, double x) { work(i) += x; });
    }
    for (idx i = 1; i <= m; ++i) largest.take(work(i));
  } else if (is_any(norm, "FE")) {
    double scale = unit, sum = unit ? double(ones) : 1;
    for (idx j = 1; j <= n; ++j) dlassq(column(j).n, {column(j).p}, scale, sum);
    return scale * std::sqrt(sum);
  }
  return largest.value;
}

double norm_of(char norm, const Triangle& a, DArray work) {
  return norm_of(norm, a.n, a.n, a.diag == Unit, work, [&](idx j) { return a.column(j); });
}

// Of the symmetric matrix of which a triangle is stored.
double symmetric_norm_of(char norm, const Triangle& a, DArray work) {
  const idx n = a.n;
  Largest largest;
  if (is(norm, 'M')) {
    for (idx j = 1; j <= n; ++j) each(a.column(j), [&](idx, double x) { largest.take(x); });
  } else if (is_any(norm, "IO1")) {
    for (idx j = 1; j <= n; ++j) work(j) = 0;
    for (idx j = 1; j <= n; ++j) {
      // The rows of an upper triangle still grow, those of a lower one are complete with their column.
      const double diagonal = std::abs(a.diagonal(j));
      double sum = a.uplo == Upper ? 0 : work(j) + diagonal;
      each(a.beside(j), [&](idx i, double x) {
        sum += x;
        work(i) += x;
      });
      work(j) = a.uplo == Upper ? sum + diagonal : sum;
    }
    for (idx j = 1; j <= n; ++j) largest.take(work(j));
  } else if (is_any(norm, "FE")) {
    double scale = 0, sum = 1;
    for (idx j = 1; j <= n; ++j) dlassq(a.beside(j).n, {a.beside(j).p}, scale, sum);
    sum *= 2;
    for (idx j = 1; j <= n; ++j) dlassq(1, {&a.diagonal(j)}, scale, sum);
    return scale * std::sqrt(sum);
  }
  return largest.value;
}

}  // namespace

double dlantr(char norm, char uplo, char diag, idx m, idx n, CMat a, DArray work) {
  if (min(m, n) == 0) return 0;
  const bool upper = is(uplo, 'U'), unit = is(diag, 'U');
  return norm_of(norm, m, n, unit, work, [=](idx j) {
    return upper ? Column{&a(1, j), 1, min(m, j - unit)}
                 : Column{&a(j, j) + unit, j + unit, m - j + 1 - unit};
  });
}

double dlantp(char norm, char uplo, char diag, idx n, CArray ap, DArray work) {
  return n == 0 ? 0 : norm_of(norm, packed(as<Uplo>(uplo), as<Diag>(diag), n, ap), work);
}

double dlantb(char norm, char uplo, char diag, idx n, idx k, CMat ab, DArray work) {
  return n == 0 ? 0 : norm_of(norm, band(as<Uplo>(uplo), as<Diag>(diag), n, k, ab), work);
}

double dlanhs(char norm, idx n, CMat a, DArray work) {
  if (n == 0) return 0;
  return norm_of(norm, n, n, false, work, [=](idx j) { return Column{&a(1, j), 1, min(n, j + 1)}; });
}

double dlangb(char norm, idx n, idx kl, idx ku, CMat ab, DArray work) {
  if (n == 0) return 0;
  const Banded a = general_band(n, n, kl, ku, ab);
  return norm_of(norm, n, n, false, work, [&](idx j) { return a.column(j); });
}

double dlansp(char norm, char uplo, idx n, CArray ap, DArray work) {
  return n == 0 ? 0 : symmetric_norm_of(norm, packed(as<Uplo>(uplo), NonUnit, n, ap), work);
}

double dlansb(char norm, char uplo, idx n, idx k, CMat ab, DArray work) {
  return n == 0 ? 0 : symmetric_norm_of(norm, band(as<Uplo>(uplo), NonUnit, n, k, ab), work);
}

}  // namespace lapack
