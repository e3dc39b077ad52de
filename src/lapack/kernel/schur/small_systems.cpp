// Systems of up to four unknowns, by elimination with complete pivoting. A pivot below a floor is raised to
// it, and the right-hand side is scaled down where the solution would overflow.
#include <utility>

#include "lapack/base/fold.hpp"
#include "lapack/kernel/schur/complex.hpp"
#include "lapack/kernel/schur/schur.hpp"

namespace lapack {
namespace {

using namespace schur;

// A matrix of order 2 lies by columns in c[0] to c[3]. With the pivot at p, its column goes on at p ^ 1, its
// row at p ^ 2; it stands in row p & 1 and in column p >> 1.
template <class T>
int first_largest(const T (&c)[4]) {
  int p = 0;
  double largest = 0;
  for (int k = 0; k < 4; ++k)
    if (magnitude(c[k]) > largest) largest = magnitude(c[k]), p = k;
  return p;
}

// --- dlaln2, for real and for complex T ---

template <class T>
struct Shifted {
  static constexpr bool complex = std::is_same_v<T, Complex>;
  static constexpr double big = 1 / (2 * safe_minimum);

  double floor;
  T x[2];  // the right-hand side, then the solution
  double scale = 1;
  bool perturbed = false;

  double norm() const { return max(magnitude(x[0]), magnitude(x[1])); }
  void scale_by(double factor) { x[0] = factor * x[0], x[1] = factor * x[1], scale *= factor; }
  T raised(T pivot) {
    if (magnitude(pivot) < floor) {
      perturbed = true;
      return T(floor);
    }
    return pivot;
  }

  // For c times the identity of order n.
  void divide(T c, int n) {
    c = raised(c);
    if (magnitude(c) < 1 && norm() > 1 && norm() > big * magnitude(c)) scale_by(1 / norm());
    for (int i = 0; i < n; ++i) x[i] = x[i] / c;
  }

  void solve(const T (&c)[4]) {
    const int p = first_largest(c);
    const double largest = magnitude(c[p]);
    if (largest < floor) return divide(c[p], 2);
    const T inverse = T(1) / c[p], l21 = inverse * c[p ^ 1], rest = c[p ^ 3] - c[p ^ 2] * l21;
    const T u22 = raised(rest);
    if (p & 1) std::swap(x[0], x[1]);
    x[1] = x[1] - l21 * x[0];
    const double divisor = magnitude(complex ? rest : u22);
    const double bound = max(magnitude(x[0]) * (divisor * magnitude(inverse)), magnitude(x[1]));
    if (bound > 1 && divisor < 1 && bound >= big * divisor) scale_by(1 / bound);
    x[1] = x[1] / u22;
    x[0] = x[0] * inverse - x[1] * (inverse * c[p ^ 2]);
    if (p >> 1) std::swap(x[0], x[1]);
    // The caller will multiply the solution with entries like these.
    if (largest > 1 && norm() > 1 && norm() > big / largest) scale_by(largest / big);
  }
};

template <class T>
Info solve_shifted(bool transposed, idx n, double floor, double ca, CMat a, double d1, double d2, CMat b, T w,
                   DMat x, double& scale, double& xnorm) {
  Shifted<T> system{max(floor, 2 * safe_minimum), {}};
  for (idx i = 1; i <= n; ++i)
    if constexpr (Shifted<T>::complex) system.x[i - 1] = {b(i, 1), b(i, 2)};
    else system.x[i - 1] = b(i, 1);
  const T first = T(ca * a(1, 1)) - d1 * w;
  if (n == 1) system.divide(first, 1);
  else
    system.solve({first, ca * (transposed ? a(1, 2) : a(2, 1)), ca * (transposed ? a(2, 1) : a(1, 2)),
                  T(ca * a(2, 2)) - d2 * w});
  for (idx i = 1; i <= n; ++i)
    if constexpr (Shifted<T>::complex) x(i, 1) = system.x[i - 1].re, x(i, 2) = system.x[i - 1].im;
    else x(i, 1) = system.x[i - 1];
  scale = system.scale;
  xnorm = system.norm();
  return system.perturbed;
}

// --- dlasy2 ---

// The Sylvester equation as a linear system for the entries of X, taken by columns.
struct Kronecker {
  static constexpr double small = safe_minimum / ulp;

  double c[4][4]{}, x[4]{};
  double floor = small, scale = 1;
  bool perturbed = false;

  void raise(double& pivot, bool is_small) {
    if (is_small) pivot = floor, perturbed = true;
  }

  // Scales the n right-hand sides if dividing one of them by its pivot comes too near to overflow.
  void make_room(int n, std::initializer_list<double> pivots) {
    bool tight = false;
    double largest = 0;
    for (int i = 0; i < n; ++i) {
      tight |= (n == 4 ? 8 : n) * small * std::abs(x[i]) > std::abs(pivots.begin()[i]);
      largest = max(largest, std::abs(x[i]));
    }
    if (!tight) return;
    scale = (n == 4 ? 0.125 : 1.0 / n) / largest;
    for (int i = 0; i < n; ++i) x[i] *= scale;
  }

  void solve_one() {
    floor = small;
    raise(c[0][0], std::abs(c[0][0]) <= floor);
    make_room(1, {c[0][0]});
    x[0] /= c[0][0];
  }

  void solve_two() {
    const double entries[4]{c[0][0], c[1][0], c[0][1], c[1][1]};
    const int p = first_largest(entries);
    double u11 = entries[p];
    raise(u11, std::abs(u11) <= floor);
    const double u12 = entries[p ^ 2], l21 = entries[p ^ 1] / u11;
    double u22 = entries[p ^ 3] - u12 * l21;
    raise(u22, std::abs(u22) <= floor);
    if (p & 1) std::swap(x[0], x[1]);
    x[1] -= l21 * x[0];
    make_room(2, {u11, u22});
    x[1] /= u22;
    x[0] = x[0] / u11 - u12 / u11 * x[1];
    if (p >> 1) std::swap(x[0], x[1]);
  }

  // Brings the last of the largest entries to (k, k) and tells from which column.
  int pivot(int k) {
    int row = k, column = k;
    double largest = 0;
    for (int i = k; i < 4; ++i)
      for (int j = k; j < 4; ++j)
        if (std::abs(c[i][j]) >= largest) largest = std::abs(c[i][j]), row = i, column = j;
    std::swap(c[k], c[row]);
    std::swap(x[k], x[row]);
    for (auto& line : c) std::swap(line[k], line[column]);
    return column;
  }

  void solve_four() {
    int columns[4];
#pragma clang loop unroll(full)
    for (int k = 0; k < 4; ++k) {
      columns[k] = pivot(k);
      raise(c[k][k], std::abs(c[k][k]) < floor);
      for (int i = k + 1; i < 4; ++i) {
        const double l = c[i][k] / c[k][k];
        x[i] -= l * x[k];
        for (int j = k + 1; j < 4; ++j) c[i][j] -= l * c[k][j];
      }
    }
    make_room(4, {c[0][0], c[1][1], c[2][2], c[3][3]});
    for (int k = 3; k >= 0; --k) {
      const double inverse = 1 / c[k][k];
      x[k] *= inverse;
      for (int j = k + 1; j < 4; ++j) x[k] -= inverse * c[k][j] * x[j];
    }
    for (int k = 2; k >= 0; --k) std::swap(x[k], x[columns[k]]);
  }
};

template <int N1, int N2>
Info solve_sylvester(bool ltranl, bool ltranr, double sign, CMat tl, CMat tr, CMat b, double& scale, DMat x,
                     double& xnorm) {
  Kronecker system;
  const auto entry = [&](bool transposed, CMat t, int i, int j) {
    const double value = transposed ? t(j + 1, i + 1) : t(i + 1, j + 1);
    system.floor = max(system.floor, ulp * std::abs(value));
    return value;
  };
  for (int j = 0; j < N2; ++j)
    for (int i = 0; i < N1; ++i) {
      double* const equation = system.c[i + N1 * j];
      for (int k = 0; k < N1; ++k) equation[k + N1 * j] = entry(ltranl, tl, i, k);
      for (int k = 0; k < N2; ++k) equation[i + N1 * k] += sign * entry(ltranr, tr, k, j);
      system.x[i + N1 * j] = b(i + 1, j + 1);
    }
  if constexpr (N1 * N2 == 1) system.solve_one();
  else if constexpr (N1 * N2 == 2) system.solve_two();
  else system.solve_four();
  Largest row_sum;
  for (int i = 0; i < N1; ++i) {
    double sum = 0;
    for (int j = 0; j < N2; ++j) sum += std::abs(x(i + 1, j + 1) = system.x[i + N1 * j]);
    row_sum.take(sum);
  }
  xnorm = row_sum.value;
  scale = system.scale;
  return system.perturbed;
}

}  // namespace

Info dlaln2(bool ltrans, idx na, idx nw, double smin, double ca, CMat a, double d1, double d2, CMat b,
            double wr, double wi, DMat x, double& scale, double& xnorm) {
  const idx n = na == 1 ? 1 : 2;
  if (nw == 1) return solve_shifted(ltrans, n, smin, ca, a, d1, d2, b, wr, x, scale, xnorm);
  return solve_shifted(ltrans, n, smin, ca, a, d1, d2, b, Complex(wr, wi), x, scale, xnorm);
}

Info dlasy2(bool ltranl, bool ltranr, idx isgn, idx n1, idx n2, CMat tl, CMat tr, CMat b, double& scale,
            DMat x, double& xnorm) {
  if (n1 == 0 || n2 == 0) return 0;
  const auto solve = n1 == 2 ? (n2 == 2 ? solve_sylvester<2, 2> : solve_sylvester<2, 1>)
                             : (n2 == 2 ? solve_sylvester<1, 2> : solve_sylvester<1, 1>);
  return solve(ltranl, ltranr, double(isgn), tl, tr, b, scale, x, xnorm);
}

}  // namespace lapack
