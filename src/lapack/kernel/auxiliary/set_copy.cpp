// Fills, copies and conversions. Large ones are shared among threads by columns.
#include "lapack/base/worker.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/tuning/tuning.hpp"
#include "serv/helpers.hpp"
#include "serv/sets.hpp"

namespace lapack {
namespace {

// each(first row, last row, column) for the columns of the part that uplo names, without the diagonal or
// with it.
template <class F>
void columns(idx parts, char uplo, idx m, idx n, bool diagonal, F each) {
  if (m <= 0 || n <= 0) return;
  const bool upper = is(uplo, 'U'), lower = is(uplo, 'L');
  const idx used = lower ? min(m, n) : n;
  parallel(parts, pass_over(double(m) * double(used) / (upper || lower ? 2 : 1)), [&](Team team) {
    for (const Span part : mirrored(used, team))
      for (idx j = part.from + 1; j <= part.from + part.n; ++j)
        each(lower ? j + !diagonal : 1, upper ? min(m, j - !diagonal) : m, j);
  });
}

void fill(idx parts, char uplo, idx m, idx n, double alpha, double beta, DMat a) {
  columns(parts, uplo, m, n, false, [=](idx first, idx last, idx j) {
    for (idx i = first; i <= last; ++i) a(i, j) = alpha;
  });
  if (!is_any(uplo, "UL") && alpha == beta) return;
  for (idx i = 1; i <= min(m, n); ++i) a(i, i) = beta;
}

void copy(idx parts, char uplo, idx m, idx n, CMat a, DMat b) {
  columns(parts, uplo, m, n, true, [=](idx first, idx last, idx j) {
    for (idx i = first; i <= last; ++i) b(i, j) = a(i, j);
  });
}

bool convert(idx first, idx last, CMat a, Mat<float> sa, idx j) {
  constexpr double largest = slamch('O');
  for (idx i = first; i <= last; ++i) {
    if (a(i, j) < -largest || a(i, j) > largest) return false;
    sa(i, j) = static_cast<float>(a(i, j));
  }
  return true;
}

}  // namespace

void xdlaset(char uplo, idx m, idx n, double alpha, double beta, DMat a) {
  fill(1, uplo, m, n, alpha, beta, a);
}
void xdlacpy(char uplo, idx m, idx n, CMat a, DMat b) { copy(1, uplo, m, n, a, b); }

void dlaset(char uplo, idx m, idx n, double alpha, double beta, DMat a) {
  const idx parts = serv::cpu_detect() == Code::Def ? 1 : parts_for_pass(m, n);
  const bool shared = parts > 1 && n >= ilaenv(Crossover, "DLASET", uplo, m, n, parts);
  fill(shared ? parts : 1, uplo, m, n, alpha, beta, a);
}

void dlacpy(char uplo, idx m, idx n, CMat a, DMat b) {
  const idx parts = parts_for_pass(m, n);
  const bool shared = parts > 1 && (b.p >= a.p + a.ld * n || a.p >= b.p + b.ld * n);
  copy(shared ? parts : 1, uplo, m, n, a, b);
}

void continue_orthogonal(idx k, idx m, idx n, DMat a) {
  dlaset('A', m - k, k, 0, 0, a.from(k + 1, 1));
  dlaset('A', k, n - k, 0, 0, a.from(1, k + 1));
  dlaset('A', m - k, n - k, 0, 1, a.from(k + 1, k + 1));
}

Info dlag2s(idx m, idx n, CMat a, Mat<float> sa) {
  for (idx j = 1; j <= n; ++j)
    if (!convert(1, m, a, sa, j)) return 1;
  return 0;
}

Info dlat2s(char uplo, idx n, CMat a, Mat<float> sa) {
  const bool upper = is(uplo, 'U');
  for (idx j = 1; j <= n; ++j)
    if (!convert(upper ? 1 : j, upper ? j : n, a, sa, j)) return 1;
  return 0;
}

}  // namespace lapack
