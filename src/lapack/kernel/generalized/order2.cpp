// Pencils of order 2.
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/bidiagonal/bidiagonal.hpp"
#include "lapack/kernel/generalized/pencil.hpp"

namespace lapack {
namespace {

using namespace schur;

double largest_column(double x11, double x21, double x12, double x22, double least) {
  return max(max(std::abs(x11) + std::abs(x21), std::abs(x12) + std::abs(x22)), least);
}

// A pencil of size 1 whose B has an inverse.
struct Levelled {
  double a11, a21, a12, a22, b11, b12, b22;

  // By Van Loan's method: the pencil is shifted by the smaller of the quotients on its diagonal, and the rest
  // of the eigenvalues is p +- sqrt(p^2 + q). The first is the one nearer to the last entry of A inv(B).
  void eigenvalues(double least, double& wr1, double& wr2, double& wi) const {
    const double inverse11 = 1 / b11, inverse22 = 1 / b22, s1 = a11 * inverse11, s2 = a22 * inverse22;
    const double below = a21 * (inverse11 * inverse22);
    const bool first = std::abs(s1) <= std::abs(s2);
    const double shift = first ? s1 : s2, last = (first ? (a22 - s1 * b22) * inverse22 : 0) - below * b12;
    const double p = 0.5 * (first ? last : (a11 - s2 * b11) * inverse11 + last),
                 q = below * (a12 - shift * b12);

    const double root_least = std::sqrt(least);
    double down = 1, square = 1;
    if (std::abs(p * root_least) >= 1) down = root_least, square = least;
    else if (p * p + std::abs(q) <= least) down = 1 / root_least, square = 1 / least;
    const double discriminant = (down * p) * (down * p) + q * square,
                 r = std::sqrt(std::abs(discriminant)) / down;
    if (!(discriminant >= 0 || r == 0)) {
      wr1 = wr2 = shift + p, wi = r;
      return;
    }
    const double large = shift + (p + sign(r, p));
    double small = shift + (p - sign(r, p));
    if (0.5 * std::abs(large) > max(std::abs(small), least))
      small = (a11 * a22 - a12 * a21) * (inverse11 * inverse22) / large;
    wr1 = min(large, small), wr2 = max(large, small), wi = 0;
    if (!(p > last)) std::swap(wr1, wr2);
  }
};

struct Pencil2 {
  DMat a, b;
  Turn left = rotation(1, 1, 0), right = left;

  void turn_left(Turn turn) {
    left = turn;
    turn_rows(turn, a, {1, 2});
    turn_rows(turn, b, {1, 2});
  }
  void turn_right(Turn turn) {
    right = turn;
    turn_columns(turn, a, {1, 2});
    turn_columns(turn, b, {1, 2});
  }
  void clear_below(double x, double y) { turn_left(rotation_onto_first(1, x, y)); }
  void clear_left(double x, double y) { turn_right(rotation_onto_second(1, x, y)); }

  // The first column of the singular s A - w B is made zero; then those of A and B are parallel.
  void split(double s, double w) {
    const double h11 = s * a(1, 1) - w * b(1, 1), h12 = s * a(1, 2) - w * b(1, 2);
    const double h21 = s * a(2, 1), h22 = s * a(2, 2) - w * b(2, 2);
    if (dlapy2(h11, h12) > dlapy2(h21, h22)) clear_left(h11, h12);
    else clear_left(h21, h22);
    const auto largest_row = [](CMat x) { return largest_column(x(1, 1), x(1, 2), x(2, 1), x(2, 2), 0); };
    const CMat guide = s * largest_row(a) >= std::abs(w) * largest_row(b) ? b : a;
    clear_below(guide(1, 1), guide(2, 1));
  }

  void make_b_diagonal() {
    double smaller, larger, snr, csr, snl, csl;
    dlasv2(b(1, 1), b(1, 2), b(2, 2), smaller, larger, snr, csr, snl, csl);
    turn_left(rotation(1, csl, snl));
    turn_right(rotation(1, csr, snr));
    b(1, 2) = 0;
  }
};

void scale(DMat x, double factor) {
  for (const idx j : {1, 2}) x(1, j) *= factor, x(2, j) *= factor;
}

}  // namespace

void dlag2(CMat a, CMat b, double safmin, double& scale1, double& scale2, double& wr1, double& wr2,
           double& wi) {
  const double root = std::sqrt(safmin),
               ascale = 1 / largest_column(a(1, 1), a(2, 1), a(1, 2), a(2, 2), safmin);
  const double floor = root * max(max(std::abs(b(1, 1)), std::abs(b(1, 2))), max(std::abs(b(2, 2)), root));
  const auto raised = [&](double x) { return std::abs(x) < floor ? sign(floor, x) : x; };
  const double b11 = raised(b(1, 1)), b22 = raised(b(2, 2));
  const double bnorm = largest_column(b11, 0, b(1, 2), b22, safmin);
  const double bsize = max(std::abs(b11), std::abs(b22)), bscale = 1 / bsize;
  Levelled{ascale * a(1, 1), ascale * a(2, 1), ascale * a(1, 2), ascale * a(2, 2),
           bscale * b11,     bscale * b(1, 2), bscale * b22}
      .eigenvalues(safmin, wr1, wr2, wi);

  // The eigenvalue is w / s with s = ascale bsize. Both are divided so that s A, w B and their difference do
  // not overflow, s does not underflow, and if possible the larger of the two is 2 at least.
  const double for_a = bsize * (safmin * max(1.0, ascale)), for_b = safmin * max(1.0, bnorm);
  const double for_s = ascale <= 1 && bsize <= 1 ? min(1.0, ascale / safmin * bsize) : 1;
  const double s = ascale <= 1 || bsize <= 1 ? min(1.0, ascale * bsize) : 1;
  const auto factor_for = [&](double w, double& scale) {
    const double divisor =
        max(max(safmin, for_a), max(1.00001 * (w * for_b + bsize * safmin), min(for_s, 0.5 * max(w, s))));
    const double factor = 1 / divisor, larger = max(ascale, bsize), smaller = min(ascale, bsize);
    scale = divisor > 1 ? larger * factor * smaller : smaller * factor * larger;
    return factor;
  };
  const double factor = factor_for(std::abs(wr1) + std::abs(wi), scale1);
  wr1 *= factor;
  if (wi == 0) wr2 *= factor_for(std::abs(wr2), scale2);
  else wi *= factor, wr2 = wr1, scale2 = scale1;
}

void dlagv2(DMat a, DMat b, DArray alphar, DArray alphai, DArray beta, double& csl, double& snl, double& csr,
            double& snr) {
  const double anorm = largest_column(a(1, 1), a(2, 1), a(1, 2), a(2, 2), safe_minimum);
  const double bnorm = largest_column(b(1, 1), 0, b(1, 2), b(2, 2), safe_minimum);
  b(2, 1) = 0;
  scale(a, 1 / anorm), scale(b, 1 / bnorm);
  Pencil2 pencil{a, b};
  bool real = true;
  if (std::abs(a(2, 1)) <= ulp) {
    // triangular as it is
  } else if (std::abs(b(1, 1)) <= ulp) {
    pencil.clear_below(a(1, 1), a(2, 1));
    b(1, 1) = 0;
  } else if (std::abs(b(2, 2)) <= ulp) {
    pencil.clear_left(a(2, 1), a(2, 2));
    b(2, 2) = 0;
  } else if (const PairOfValues w(a, b, 1, safe_minimum); w.wi == 0) {
    pencil.split(w.scale1, w.wr1);
  } else {
    real = false;
    pencil.make_b_diagonal();
    alphar(1) = alphar(2) = anorm * w.wr1 / w.scale1 / bnorm;
    alphai(2) = -(alphai(1) = anorm * w.wi / w.scale1 / bnorm);
    beta(1) = beta(2) = 1;
  }
  scale(a, anorm), scale(b, bnorm);
  b(2, 1) = 0;
  if (real) {
    a(2, 1) = 0;
    for (const idx k : {1, 2}) alphar(k) = a(k, k), alphai(k) = 0, beta(k) = b(k, k);
  }
  csl = pencil.left.a, snl = pencil.left.b, csr = pencil.right.a, snr = pencil.right.b;
}

}  // namespace lapack
