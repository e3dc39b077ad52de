// The four ways in which a driver gets its matrix, each with its reduction to T = Q' A Q.
#pragma once

#include "lapack/base/work_area.hpp"
#include "lapack/kernel/auxiliary/into_range.hpp"
#include "lapack/kernel/band_reduction/band_reduction.hpp"

namespace lapack {

// Each storage adds to these, or replaces them:
//
//   norm()               its largest entry
//   scale(range)
//   reduce(d, e, work)   takes from the work area what it needs to keep of Q
//   form_q(z, work)      Z := Q
//   apply_q(m, z, work)  Z := Q Z for m columns
//   only_pair(z)         the eigenvalue for n = 1; Z, unless it is null, gets the vector
struct Storage {
  idx n;
  bool vectors;

  Storage(char jobz, idx n) : n(n), vectors(is(jobz, 'V')) {}
  // A place for the diagonal of T, and for what is beside it.
  DArray diagonal(Work& work) const { return work.take(n); }
  DArray beside(Work& work) const { return work.take(n); }
  // Whether Q, in whatever form, stands where the caller wants the eigenvectors.
  bool keeps_q_in(DMat) const { return false; }
};

struct InFull : Storage {
  char uplo;
  DMat a;
  idx kd;  // of the band between two stages, or 0 for one stage
  TwoStages* two_stages;
  DArray tau;

  InFull(char jobz, char uplo, idx n, DMat a, idx kd = 0)
      : InFull(jobz, uplo, n, a, kd, is(jobz, 'V') ? ao_dsyrdb : ao_dsyrdb2) {}
  InFull(char jobz, char uplo, idx n, DMat a, idx kd, TwoStages* two_stages)
      : Storage(jobz, n), uplo(upper(uplo)), a(a), kd(kd), two_stages(two_stages) {}
  double norm() const;
  void scale(const IntoRange& range) const;
  void reduce(DArray d, DArray e, Work& work);
  void form_q(DMat z, Work work) const;
  void apply_q(idx m, DMat z, Work work) const;
  bool keeps_q_in(DMat z) const { return z.p == a.p; }
  double only_pair(DMat z) const;
};

struct InPacked : Storage {
  char uplo;
  DArray ap, tau;

  InPacked(char jobz, char uplo, idx n, DArray ap) : Storage(jobz, n), uplo(uplo), ap(ap) {}
  double norm() const;
  void scale(const IntoRange& range) const;
  void reduce(DArray d, DArray e, Work& work);
  void form_q(DMat z, Work work) const;
  void apply_q(idx m, DMat z, Work work) const;
  double only_pair(DMat z) const;
};

struct InBand : Storage {
  char uplo;
  idx kd;
  DMat ab, q;
  bool q_is_given;  // and is to be multiplied

  InBand(char jobz, char uplo, idx n, idx kd, DMat ab, DMat q, bool q_is_given = false)
      : Storage(jobz, n), uplo(upper(uplo)), kd(kd), ab(ab), q(q), q_is_given(q_is_given) {}
  double norm() const;
  void scale(const IntoRange& range) const;
  void reduce(DArray d, DArray e, Work& work);
  void form_q(DMat z, Work work) const;
  void apply_q(idx m, DMat z, Work work) const;
  bool keeps_q_in(DMat z) const { return z.p == q.p; }
  double only_pair(DMat z) const;
};

struct InDiagonals : Storage {
  DArray d, e;

  InDiagonals(char jobz, idx n, DArray d, DArray e) : Storage(jobz, n), d(d), e(e) {}
  double norm() const;
  void scale(const IntoRange& range) const { range.apply(n, d), range.apply(n - 1, e); }
  DArray diagonal(Work&) const { return d; }
  DArray beside(Work&) const { return e; }
  void reduce(DArray, DArray, Work&) {}
  void form_q(DMat z, Work) const { dlaset('A', n, n, 0, 1, z); }
  void apply_q(idx, DMat, Work) const {}
  double only_pair(DMat z) const;
};

}  // namespace lapack
