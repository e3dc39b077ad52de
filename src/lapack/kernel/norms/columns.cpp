// Norms of matrices that are stored by columns, whatever the place of a column's entries. A storage scheme
// is a function that tells what of column j there is.
#include <cmath>

#include "lapack/kernel/norms/fold.hpp"
#include "lapack/kernel/norms/norms.hpp"

namespace lapack {
namespace {

struct Column {
  const double* p;  // the entries of rows row ... row + n - 1
  idx row, n;

  template <class F>
  void each(F f) const {
    for (idx i = 0; i < n; ++i) f(row + i, std::abs(p[i]));
  }
};

// Of an m x n matrix; with a unit diagonal the columns come without their diagonal entries.
template <class Stored>
double norm_of(char norm, idx m, idx n, bool unit, DArray work, Stored column) {
  const idx ones = unit ? min(m, n) : 0;
  Largest largest;
  if (is(norm, 'M')) {
    largest.value = unit;
    for (idx j = 1; j <= n; ++j) column(j).each([&](idx, double x) { largest.take(x); });
  } else if (is_any(norm, "O1")) {
    for (idx j = 1; j <= n; ++j) {
      double sum = j <= ones;
      column(j).each([&](idx, double x) { sum += x; });
      largest.take(sum);
    }
  } else if (is(norm, 'I')) {
    for (idx i = 1; i <= m; ++i) work(i) = i <= ones;
    for (idx j = 1; j <= n; ++j) column(j).each([&](idx i, double x) { work(i) += x; });
    for (idx i = 1; i <= m; ++i) largest.take(work(i));
  } else if (is_any(norm, "FE")) {
    double scale = unit, sum = unit ? double(ones) : 1;
    for (idx j = 1; j <= n; ++j) dlassq(column(j).n, {column(j).p}, scale, sum);
    return scale * std::sqrt(sum);
  }
  return largest.value;
}

// Of a symmetric matrix; the columns come without their diagonal entries.
template <class Stored, class Diagonal>
double symmetric_norm_of(char norm, idx n, bool upper, DArray work, Stored column, Diagonal diagonal) {
  Largest largest;
  if (is(norm, 'M')) {
    for (idx j = 1; j <= n; ++j) {
      largest.take(std::abs(diagonal(j)));
      column(j).each([&](idx, double x) { largest.take(x); });
    }
  } else if (is_any(norm, "IO1")) {
    for (idx j = 1; j <= n; ++j) work(j) = 0;
    for (idx j = 1; j <= n; ++j) {
      // The rows of an upper triangle still grow, those of a lower one are complete with their column.
      double sum = upper ? 0 : work(j) + std::abs(diagonal(j));
      column(j).each([&](idx i, double x) {
        sum += x;
        work(i) += x;
      });
      work(j) = upper ? sum + std::abs(diagonal(j)) : sum;
    }
    for (idx j = 1; j <= n; ++j) largest.take(work(j));
  } else if (is_any(norm, "FE")) {
    double scale = 0, sum = 1;
    for (idx j = 1; j <= n; ++j) dlassq(column(j).n, {column(j).p}, scale, sum);
    sum *= 2;
    for (idx j = 1; j <= n; ++j) dlassq(1, {&diagonal(j)}, scale, sum);
    return scale * std::sqrt(sum);
  }
  return largest.value;
}

// The first entry of column j in packed storage, which is the diagonal one of a lower triangle.
const double* packed(bool upper, idx n, CArray ap, idx j) {
  return &ap(upper ? 1 + j * (j - 1) / 2 : j + (j - 1) * (2 * n - j) / 2);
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
  if (n == 0) return 0;
  const bool upper = is(uplo, 'U'), unit = is(diag, 'U');
  return norm_of(norm, n, n, unit, work, [=](idx j) {
    const double* first = packed(upper, n, ap, j);
    return upper ? Column{first, 1, j - unit} : Column{first + unit, j + unit, n - j + 1 - unit};
  });
}

double dlantb(char norm, char uplo, char diag, idx n, idx k, CMat ab, DArray work) {
  if (n == 0) return 0;
  const bool upper = is(uplo, 'U'), unit = is(diag, 'U');
  return norm_of(norm, n, n, unit, work, [=](idx j) {
    const idx top = max(1, j - k);
    return upper ? Column{&ab(k + 1 - j + top, j), top, j - top + 1 - unit}
                 : Column{&ab(1, j) + unit, j + unit, min(n - j, k) + 1 - unit};
  });
}

double dlanhs(char norm, idx n, CMat a, DArray work) {
  if (n == 0) return 0;
  return norm_of(norm, n, n, false, work, [=](idx j) { return Column{&a(1, j), 1, min(n, j + 1)}; });
}

double dlangb(char norm, idx n, idx kl, idx ku, CMat ab, DArray work) {
  if (n == 0) return 0;
  return norm_of(norm, n, n, false, work, [=](idx j) {
    const idx top = max(1, j - ku);
    return Column{&ab(ku + 1 - j + top, j), top, min(n, j + kl) - top + 1};
  });
}

double dlansp(char norm, char uplo, idx n, CArray ap, DArray work) {
  if (n == 0) return 0;
  const bool upper = is(uplo, 'U');
  return symmetric_norm_of(
      norm, n, upper, work,
      [=](idx j) {
        const double* first = packed(upper, n, ap, j);
        return upper ? Column{first, 1, j - 1} : Column{first + 1, j + 1, n - j};
      },
      [=](idx j) -> const double& { return packed(upper, n, ap, j)[upper ? j - 1 : 0]; });
}

double dlansb(char norm, char uplo, idx n, idx k, CMat ab, DArray work) {
  if (n == 0) return 0;
  const bool upper = is(uplo, 'U');
  return symmetric_norm_of(
      norm, n, upper, work,
      [=](idx j) {
        const idx top = max(1, j - k);
        return upper ? Column{&ab(k + 1 - j + top, j), top, j - top}
                     : Column{&ab(1, j) + 1, j + 1, min(n - j, k)};
      },
      [=](idx j) -> const double& { return ab(upper ? k + 1 : 1, j); });
}

}  // namespace lapack
