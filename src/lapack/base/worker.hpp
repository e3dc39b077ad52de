// Who takes a step: a team, or the calling thread alone. The thresholds are promised, but for that of
// `parts_for_pass`, which shows in no bit.
#pragma once

#include "blas/blas.hpp"
#include "serv/helpers.hpp"
#include "serv/services.hpp"

namespace lapack {

// Work of fewer multiplications stays on one thread. At orders 40 to 100 the threaded BLAS is up to eight
// times slower.
inline constexpr double least_for_a_team = 4e6;

// How many parts such work pays for. Each needs some 50 microseconds of it.
inline idx parts_for(double multiplications, idx most = serv::get_max_threads()) {
  return multiplications < least_for_a_team ? 1 : idx(min(double(most), multiplications / 1e6));
}

// So many multiplications take as long as to copy an entry, or to add it to its row's sum.
inline constexpr double work_of_entry = 4;
inline Load pass_over(double entries) { return {work_of_entry * entries, entries}; }
inline idx parts_for_pass(idx m, idx n) {
  return pass_over(double(m) * double(n)).multiplications < Helpers::Least ? 1 : serv::get_max_threads();
}

struct Worker {
  idx thread = 0;      // its rank in the team, which the progress handler hears
  bool alone = false;  // keeps even large steps from the threaded BLAS, as every member of a team must
  bool eager = false;  // shares smaller steps too

  // Whether a step of m n k multiplications goes to the threaded BLAS. An eager worker shares from order 64
  // on, which takes some 10 microseconds. In parts, smaller ones take up to three times as long as in one
  // call.
  bool shares(idx m, idx n, idx k) const {
    const double multiplications = double(m) * double(n) * double(k);
    return !alone && (eager ? multiplications >= 64. * 64 * 64 : multiplications > least_for_a_team);
  }

  // Level 3 of the BLAS: the driver if the step is shared, else its twin. A triangle counts as a square here;
  // where only half of it shall count, the routine asks `shares` and chooses by itself.
  void gemm(Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c) const {
    const bool with_vector = eager && (m == 1 || n == 1);  // which the driver makes of it
    (with_vector || shares(m, n, k) ? blas::dgemm : blas::xdgemm.call)(ta, tb, m, n, k, alpha, a, b, beta, c);
  }
  void symm(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta, DMat c) const {
    const bool shared = shares(m, n, side == Left ? m : n);
    (shared ? blas::dsymm : blas::xdsymm.call)(side, uplo, m, n, alpha, a, b, beta, c);
  }
  void syrk(Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, double beta, DMat c) const {
    (shares(n, n, k) ? blas::dsyrk : blas::xdsyrk.call)(uplo, trans, n, k, alpha, a, beta, c);
  }
  void syr2k(Uplo uplo, Op trans, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c) const {
    (shares(n, n, k) ? blas::dsyr2k : blas::xdsyr2k.call)(uplo, trans, n, k, alpha, a, b, beta, c);
  }
  void trmm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) const {
    const bool shared = shares(m, n, side == Left ? m : n);
    (shared ? blas::dtrmm : blas::xdtrmm.call)(side, uplo, trans, diag, m, n, alpha, a, b);
  }
  void trsm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) const {
    const bool shared = shares(m, n, side == Left ? m : n);
    (shared ? blas::dtrsm : blas::xdtrsm.call)(side, uplo, trans, diag, m, n, alpha, a, b);
  }
};

inline constexpr Worker eager_worker{.eager = true};

// For a reduction that passes over its m x n matrix for every column. While that fits one core's caches a
// team only moves it about: at order 200 eight threads took five times as long as one.
inline bool outgrows_one_core(idx m, idx n) { return double(m) * double(n) > 2e5; }

// In how many parts the rows of a matrix are shared. A pass over fewer is shorter than the wait behind it.
inline constexpr idx most_row_parts = 64;
inline idx row_parts(idx m, idx most, idx least_rows = 512) {
  return max(1, min(min(most, most_row_parts), m / least_rows));
}
// All steps of a driver ask here about a matrix with few columns. What another core has in its caches comes
// slowly: a QR factorization takes twice as long after a norm that was cut otherwise. Two or three parts gain
// too little, and so do all for a single column, unless that comes from memory.
inline idx tall_parts(idx m, idx n, idx most = serv::get_max_threads()) {
  const idx parts = row_parts(m, most);
  const bool pays = n > 1 ? outgrows_one_core(m, n) : double(m) * double(n) > 4e6;
  return pays && parts >= min(most, 4) ? parts : 1;
}

}  // namespace lapack
