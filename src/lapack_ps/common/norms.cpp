// Norms of general and symmetric matrices for one processor.
#include "lapack_ps/norms.hpp"
#include "blas/kernel/common/lanes.hpp"
#include "lapack/base/fold.hpp"

namespace {

constexpr int W = Set::lanes;

// A NaN replaces every number and no number replaces it.
INLINE void raise(double& largest, double candidate) {
  if (candidate > largest || candidate != candidate) largest = candidate;
}

INLINE V<W> magnitude(V<W> v) { return __builtin_elementwise_abs(v); }
INLINE V<W> last_ones(const double* x, idx n) {
  V<W> v{};
  for (idx i = 0; i < n; ++i) v[i] = x[i];
  return v;
}

// The largest |x(i)|. The maximum of vectors overlooks NaNs; the sum beside it does not.
class Largest {
 public:
  INLINE void take(idx n, const double* x) {
    idx i = 0;
    for (; i + 2 * W <= n; i += 2 * W) {
      take(magnitude(load<W>(x + i)), 0);
      take(magnitude(load<W>(x + i + W)), 1);
    }
    for (; i + W <= n; i += W) take(magnitude(load<W>(x + i)), 0);
    if (i < n) take(magnitude(last_ones(x + i, n - i)), 1);
  }
  INLINE double value() const {
    const double sum = fold<W>(sum_[0] + sum_[1]);
    double largest = 0;
    for (const V<W>& v : largest_)
      for (int l = 0; l < W; ++l) largest = max(largest, v[l]);
    return sum != sum ? sum : largest;
  }

 private:
  INLINE void take(V<W> v, int part) {
    largest_[part] = v > largest_[part] ? v : largest_[part];
    sum_[part] += v;
  }
  V<W> largest_[2]{}, sum_[2]{};
};

// |x(1)| + ... + |x(n)| in the order of this processor: whole blocks go in turn to several vectors.
INLINE double column_sum(idx n, const double* x) {
  constexpr int vectors = W == 8 ? 2 : 8, block = 8;
  V<W> sum[vectors]{};
  const auto join = [&] {
    for (int step = 1; step < vectors; step *= 2)
      for (int r = 0; r < vectors; r += 2 * step) sum[r] += sum[r + step];
  };
  idx i = 0;
  for (; i + block * W <= n; i += block * W)
    for (int e = 0; e < block; ++e) sum[e % vectors] += magnitude(load<W>(x + i + e * W));
  if constexpr (W < 8) join();
  for (; i + W <= n; i += W) sum[0] += magnitude(load<W>(x + i));
  if constexpr (W < 8) {
    double rest = 0;
    for (; i < n; ++i) rest += __builtin_fabs(x[i]);
    return fold<W>(sum[0]) + rest;
  } else {
    sum[0] += magnitude(last_ones(x + i, n - i));
    join();
    return fold<W>(sum[0]);
  }
}

// start + |x(1)| + ... + |x(n)|; every term goes to its place in `rows` as well.
INLINE double column_sum(double start, idx n, const double* x, double* rows) {
  V<W> sum[2]{};
  if constexpr (W < 8) sum[0][0] = start;
  const auto take = [&](idx i, int part) {
    const V<W> v = magnitude(load<W>(x + i));
    store<W>(rows + i, load<W>(rows + i) + v);
    sum[part] += v;
  };
  idx i = 0;
  for (; i + 4 * W <= n; i += 4 * W)
    for (int e = 0; e < 4; ++e) take(i + e * W, e % 2);
  if constexpr (W < 8) {
    double total = fold<W>(sum[0] + sum[1]);
    for (; i < n; ++i) {
      const double v = __builtin_fabs(x[i]);
      rows[i] += v;
      total += v;
    }
    return total;
  } else {
    for (; i + W <= n; i += W) take(i, 0);
    sum[0] += magnitude(last_ones(x + i, n - i));
    for (; i < n; ++i) rows[i] += __builtin_fabs(x[i]);
    return fold<W>(sum[0] + sum[1]) + start;
  }
}

// sums(i) += |a(i, 1)| + ... + |a(i, 8)|, each term in its turn.
template <int L>
INLINE void add_eight(CMat a, idx i, double* sums) {
  V<L> sum = load<L>(sums + i);
  for (int j = 1; j <= 8; ++j) sum += __builtin_elementwise_abs(load<L>(&a(1, j) + i));
  store<L>(sums + i, sum);
}

void row_sums(idx m, idx n, CMat a, double* sums) {
  for (idx i = 0; i < m; ++i) sums[i] = 0;
  idx j = 1;
  // A few sums would wait for their way through memory at every column, which takes three times as long. More
  // rows come from memory faster one column after the other.
  if (m < 32)
    for (; j + 7 <= n; j += 8) {
      idx i = 0;
      for (; i + W <= m; i += W) add_eight<W>(a.from(1, j), i, sums);
      for (; i < m; ++i) add_eight<1>(a.from(1, j), i, sums);
    }
  for (; j <= n; ++j)
    for (idx i = 0; i < m; ++i) sums[i] += __builtin_fabs(a(i + 1, j));
}

double xdlange(char norm, idx m, idx n, CMat a, DArray work) {
  if (m == 0 || n == 0) return 0;
  double value = 0;
  if (is(norm, 'M')) {
    Largest largest;
    for (idx j = 1; j <= n; ++j) largest.take(m, &a(1, j));
    return largest.value();
  }
  if (is_any(norm, "O1")) {
    for (idx j = 1; j <= n; ++j) raise(value, column_sum(m, &a(1, j)));
  } else if (is(norm, 'I')) {
    row_sums(m, n, a, work.p);
    for (idx i = 1; i <= m; ++i) raise(value, work(i));
  } else if (is_any(norm, "FE")) {
    double scale = 0, sum = 1;
    for (idx j = 1; j <= n; ++j) lapack::dlassq(m, a.down(1, j), scale, sum);
    return scale * __builtin_sqrt(sum);
  }
  return value;
}

double xdlansy(char norm, char uplo, idx n, CMat a, DArray work) {
  if (n == 0) return 0;
  const bool upper = is(uplo, 'U');
  double value = 0;
  if (is(norm, 'M')) {
    Largest largest;
    for (idx j = 1; j <= n; ++j)
      if (upper) largest.take(j, &a(1, j));
      else largest.take(n - j + 1, &a(j, j));
    return largest.value();
  }
  if (is_any(norm, "IO1")) {
    if (upper) {
      for (idx j = 1; j <= n; ++j) work(j) = __builtin_fabs(a(j, j)) + column_sum(0, j - 1, &a(1, j), work.p);
      for (idx j = 1; j <= n; ++j) raise(value, work(j));
    } else {
      for (idx j = 1; j <= n; ++j) work(j) = 0;
      for (idx j = 1; j <= n; ++j)
        raise(value, column_sum(__builtin_fabs(a(j, j)) + work(j), n - j, &a(j, j) + 1, work.p + j));
    }
  } else if (is_any(norm, "FE")) {
    double scale = 0, sum = 1;
    for (idx j = 1; j <= n; ++j)
      lapack::dlassq(upper ? j - 1 : n - j, upper ? a.down(1, j) : a.down(j, j).from(2), scale, sum);
    sum *= 2;
    lapack::dlassq(n, {a.p, a.ld + 1}, scale, sum);
    return scale * __builtin_sqrt(sum);
  }
  return value;
}

void add_magnitudes(idx n, double factor, CArray x, DArray w) {
  for (idx i = 1; i <= n; ++i) w(i) += __builtin_fabs(x(i)) * factor;
}

double dot_magnitudes(idx n, CArray x, CArray y) {
  double sum = 0;
#pragma omp simd reduction(+ : sum)
  for (idx i = 1; i <= n; ++i) sum += __builtin_fabs(x(i) * y(i));
  return sum;
}

}  // namespace

constinit const lapack::ps::Norms lapack::ps::SET::norms{.xdlange = ::xdlange,
                                                         .xdlansy = ::xdlansy,
                                                         .add_magnitudes = ::add_magnitudes,
                                                         .dot_magnitudes = ::dot_magnitudes};
