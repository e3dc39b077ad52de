// The drivers of the generalized problem. With B = L L' it becomes a standard one for C = inv(L) A inv(L'),
// or L' A L for the types 2 and 3, and an eigenvector y of that gives x = inv(L') y, or L y for type 3.
#include "blas/blas.hpp"
#include "lapack/base/worker.hpp"
#include "lapack/kernel/band_reduction/band_reduction.hpp"
#include "lapack/kernel/cholesky/cholesky.hpp"
#include "lapack/kernel/symmetric_eigen/methods.hpp"
#include "lapack/kernel/symmetric_eigen/symmetric_eigen.hpp"
#include "lapack/kernel/symmetric_reduction/symmetric_reduction.hpp"
#include "lapack/kernel/tuning/tuning.hpp"
#include "serv/helpers.hpp"

namespace lapack {
namespace {

Op way_back(idx itype, char uplo) { return (itype == 3) == is(uplo, 'U') ? Trans : NoTrans; }

struct FullPencil {
  idx itype;
  char uplo;
  idx n;
  DMat a, b;

  Info factor() const { return ao_dpotrf(uplo, n, b); }
  void reduce() const { dsygst(itype, uplo, n, a, b); }
  void transform_back(idx m, DMat z) const {
    (itype == 3 ? blas::dtrmm : blas::dtrsm)(Left, as<Uplo>(uplo), way_back(itype, uplo), NonUnit, n, m, 1, b,
                                             z);
  }
};

struct PackedPencil {
  idx itype;
  char uplo;
  idx n;
  DArray ap, bp;

  Info factor() const { return dpptrf(uplo, n, bp); }
  void reduce() const { dspgst(itype, uplo, n, ap, bp); }
  void transform_back(idx m, DMat z) const {
    const double work = double(n) * double(n) * double(m) / 2;
    parallel(Worker{}.shares(n, n, m) ? min(m, serv::get_max_threads()) : 1, work, [&](Team team) {
      for (idx j = 1 + team.rank; j <= m; j += team.size)
        if (itype == 3) blas::dtpmv(as<Uplo>(uplo), way_back(itype, uplo), NonUnit, n, bp.p, z.down(1, j));
        else blas::dtpsv(as<Uplo>(uplo), way_back(itype, uplo), NonUnit, n, bp.p, z.down(1, j));
    });
  }
};

// Its transformation is formed, and the reduction of the band goes on with it.
struct BandPencil {
  char jobz, uplo;
  idx n, ka, kb;
  DMat ab, bb, q;
  DArray work;

  Info factor() const { return dpbstf(uplo, n, kb, bb); }
  void reduce() const { dsbgst(jobz, uplo, n, ka, kb, ab, bb, q, work); }
  void transform_back(idx, DMat) const {}
  InBand standard() const { return {jobz, uplo, n, ka, ab, q, true}; }

  Info check(std::string_view name) const {
    return first_wrong_so_far(
        name, {job(jobz, 1), letter<Uplo>(uplo, 2), size(n, 3), size(ka, 4), between(kb, 0, ka, 5),
               holds_band(ab, {ka}, 7), holds_band(bb, {kb}, 9), holds_vectors(jobz, q, n, 12)});
  }
};

// standard() solves the standard problem, after which Z has `columns` vectors.
template <class Pencil, class Standard>
Info solve(const Pencil& pencil, char jobz, const idx& columns, DMat z, Standard standard) {
  if (pencil.n == 0) return 0;
  if (const idx failed = pencil.factor()) return failed < 0 ? failed : pencil.n + failed;
  pencil.reduce();
  const Info info = standard();
  if (info >= 0 && is(jobz, 'V') && columns > 0) pencil.transform_back(columns, z);
  return info;
}

Test known_type(idx itype) { return between(itype, 1, 3, 1); }

Info check_full(std::string_view name, const FullPencil& p, char jobz) {
  return first_wrong_so_far(name, {known_type(p.itype), job(jobz, 2), letter<Uplo>(p.uplo, 3), size(p.n, 4),
                                   holds(p.a, p.n, 6), holds(p.b, p.n, 8)});
}
Info check_packed(std::string_view name, const PackedPencil& p, char jobz, DMat z) {
  return first_wrong_so_far(name, {known_type(p.itype), job(jobz, 2), letter<Uplo>(p.uplo, 3), size(p.n, 4),
                                   holds_vectors(jobz, z, p.n, 9)});
}

}  // namespace

Info dsygv(idx itype, char jobz, char uplo, idx n, DMat a, DMat b, DArray w, DArray work, idx lwork) {
  const FullPencil pencil{itype, uplo, n, a, b};
  if (Info bad = check_full("DSYGV ", pencil, jobz)) return bad;
  const idx least = max(1, 3 * n - 1), best = max(least, (ilaenv(BlockSize, "DSYTRD", uplo, n) + 2) * n);
  return with_length("DSYGV ", least, best, work, lwork, 11, [&] {
    return solve(pencil, jobz, n, a, [&] { return dsyev(jobz, uplo, n, a, w, work, lwork); });
  });
}

Info dsygvd(idx itype, char jobz, char uplo, idx n, DMat a, DMat b, DArray w, TWO_AREAS) {
  const FullPencil pencil{itype, uplo, n, a, b};
  if (Info bad = check_full("DSYGVD", pencil, jobz)) return bad;
  const Lengths least = least_for_halves(jobz, n, 2, 6, 2. * n + 1);
  double best = n <= 1 || is(jobz, 'V') ? least.work : 2 * n + best_work_of_dsytrd('U', n);
  const Info info = with_lengths("DSYGVD", least, best, work, lwork, 11, iwork, liwork, [&] {
    return solve(pencil, jobz, n, a, [&] {
      const Info solved = dsyevd(jobz, uplo, n, a, w, work, lwork, iwork, liwork);
      best = max(best, work(1));
      return solved;
    });
  });
  work(1) = best;
  return info;
}

Info dsygvx(idx itype, char jobz, char range, char uplo, idx n, DMat a, DMat b, SELECTED, DArray work,
            idx lwork, Array<idx> iwork, Array<idx> ifail) {
  const Selected x{{range, vl, vu, il, iu}, abstol, m, w, z};
  if (Info bad = first_wrong_so_far(
          "DSYGVX", {known_type(itype), job(jobz, 2), x.wanted.known(3), letter<Uplo>(uplo, 4), size(n, 5),
                     holds(a, n, 7), holds(b, n, 9), x.wanted.bounds(n, 11), holds_vectors(jobz, z, n, 18)}))
    return bad;
  const idx least = max(1, 8 * n), best = max(least, (ilaenv(BlockSize, "DSYTRD", uplo, n) + 3) * n);
  return with_length("DSYGVX", least, best, work, lwork, 20, [&] {
    return solve(FullPencil{itype, uplo, n, a, b}, jobz, m = 0, z, [&] {
      return x.by_inverse_iteration(InFull(jobz, uplo, n, a), {work, lwork}, iwork, ifail);
    });
  });
}

Info dspgv(idx itype, char jobz, char uplo, idx n, DArray ap, DArray bp, DArray w, DMat z, DArray work) {
  const PackedPencil pencil{itype, uplo, n, ap, bp};
  if (Info bad = check_packed("DSPGV ", pencil, jobz, z)) return bad;
  return solve(pencil, jobz, n, z, [&] { return dspev(jobz, uplo, n, ap, w, z, work); });
}

Info dspgvd(idx itype, char jobz, char uplo, idx n, DArray ap, DArray bp, DArray w, DMat z, TWO_AREAS) {
  const PackedPencil pencil{itype, uplo, n, ap, bp};
  if (Info bad = check_packed("DSPGVD", pencil, jobz, z)) return bad;
  const Lengths least = least_for_halves(jobz, n, 2, 6, 2. * n);
  return with_lengths("DSPGVD", least, least.work, work, lwork, 11, iwork, liwork, [&] {
    return solve(pencil, jobz, n, z,
                 [&] { return dspevd(jobz, uplo, n, ap, w, z, work, lwork, iwork, liwork); });
  });
}

Info dspgvx(idx itype, char jobz, char range, char uplo, idx n, DArray ap, DArray bp, SELECTED, DArray work,
            Array<idx> iwork, Array<idx> ifail) {
  const Selected x{{range, vl, vu, il, iu}, abstol, m, w, z};
  if (Info bad =
          first_wrong("DSPGVX", {known_type(itype), job(jobz, 2), x.wanted.known(3), letter<Uplo>(uplo, 4),
                                 size(n, 5), x.wanted.bounds(n, 9), holds_vectors(jobz, z, n, 16)}))
    return bad;
  return solve(PackedPencil{itype, uplo, n, ap, bp}, jobz, m = 0, z, [&] {
    return x.by_inverse_iteration(InPacked(jobz, uplo, n, ap), {work, 8 * n}, iwork, ifail);
  });
}

Info dsbgv(char jobz, char uplo, idx n, idx ka, idx kb, DMat ab, DMat bb, DArray w, DMat z, DArray work) {
  const BandPencil pencil{jobz, uplo, n, ka, kb, ab, bb, z, work};
  if (Info bad = pencil.check("DSBGV ")) return bad;
  return solve(pencil, jobz, n, z, [&] { return all_by_ql(pencil.standard(), w, z, {work, 3 * n}); });
}

Info dsbgvd(char jobz, char uplo, idx n, idx ka, idx kb, DMat ab, DMat bb, DArray w, DMat z, TWO_AREAS) {
  const BandPencil pencil{jobz, uplo, n, ka, kb, ab, bb, z, work};
  if (Info bad = pencil.check("DSBGVD")) return bad;
  const Lengths least = least_for_halves(jobz, n, 2, 5, 2. * n);
  return with_lengths("DSBGVD", least, least.work, work, lwork, 14, iwork, liwork, [&] {
    return solve(pencil, jobz, n, z,
                 [&] { return all_by_halves(pencil.standard(), w, z, {work, lwork}, iwork, liwork); });
  });
}

Info dsbgvx(char jobz, char range, char uplo, idx n, idx ka, idx kb, DMat ab, DMat bb, DMat q, SELECTED,
            DArray work, Array<idx> iwork, Array<idx> ifail) {
  const Selected x{{range, vl, vu, il, iu}, abstol, m, w, z};
  if (Info bad = first_wrong(
          "DSBGVX", {job(jobz, 1), x.wanted.known(2), letter<Uplo>(uplo, 3), size(n, 4), size(ka, 5),
                     between(kb, 0, ka, 6), holds_band(ab, {ka}, 8), holds_band(bb, {kb}, 10),
                     holds_vectors(jobz, q, n, 12), x.wanted.bounds(n, 14), holds_vectors(jobz, z, n, 21)}))
    return bad;
  const BandPencil pencil{jobz, uplo, n, ka, kb, ab, bb, q, work};
  return solve(pencil, jobz, m = 0, z,
               [&] { return x.by_inverse_iteration(pencil.standard(), {work, 7 * n}, iwork, ifail); });
}

}  // namespace lapack
