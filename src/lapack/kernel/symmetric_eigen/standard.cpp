// The drivers of the standard problem: their checks and their lengths.
#include "lapack/kernel/band_reduction/band_reduction.hpp"
#include "lapack/kernel/symmetric_eigen/methods.hpp"
#include "lapack/kernel/symmetric_eigen/symmetric_eigen.hpp"
#include "lapack/kernel/symmetric_reduction/symmetric_reduction.hpp"
#include "lapack/kernel/tuning/tuning.hpp"
#include "serv/scratch.hpp"

namespace lapack {
namespace {

// The width of the band between two stages where these pay, else 0.
idx band_between_stages(const char* name, char jobz, idx n) {
  const idx parts = serv::get_max_threads();
  if (n < 2 || n < ilaenv(Crossover, name, jobz, n, parts)) return 0;
  const idx kd = ilaenv(BlockSize, "DSYRDB", jobz, n, parts);
  return kd < n - 1 ? kd : 0;
}

// Of the one or two stages of dsyev and dsyevd.
double best_for_reduction(char jobz, char uplo, idx n, idx kd) {
  return kd > 0 ? best_work_of_dsyrdb(is(jobz, 'V'), n, kd) : best_work_of_dsytrd(uplo, n);
}

idx block_of_selecting_drivers(char uplo, idx n) {
  return max(ilaenv(BlockSize, "DSYTRD", uplo, n), ilaenv(BlockSize, "DORMTR", uplo, n));
}

Lengths least_for_dsyevd(char jobz, idx n) { return least_for_halves(jobz, n, 2, 6, 2. * n + 1); }

}  // namespace

Info dsyev(char jobz, char uplo, idx n, DMat a, DArray w, DArray work, idx lwork) {
  if (Info bad = first_wrong("DSYEV", {job(jobz, 1), letter<Uplo>(uplo, 2), size(n, 3), holds(a, n, 5),
                                       enough(lwork, max(1, 3 * n - 1), 8)}))
    return bad;
  const idx kd = band_between_stages("DSYEV", jobz, n);
  const double best = n <= 1 ? n + 1 : max(3. * n - 1, 2 * n + best_for_reduction(jobz, uplo, n, kd));
  const Info info =
      lwork == -1 ? Info(0) : all_by_ql(InFull(jobz, uplo, n, a, lwork < best ? 0 : kd), w, a, {work, lwork});
  work(1) = best;
  return info;
}

Info errchk_dsyevd(char jobz, char uplo, idx n, DMat a, DArray, DArray, idx lwork, Array<idx>, idx liwork) {
  const bool query = lwork == -1 || liwork == -1;
  const Lengths least = least_for_dsyevd(jobz, n);
  return first_wrong("DSYEVD",
                     {job(jobz, 1),
                      letter<Uplo>(uplo, 2),
                      size(n, 3),
                      holds(a, n, 5),
                      enough(query ? -1 : lwork, least.work, 8),
                      {!query && liwork < least.iwork, 10}},
                     cdecl_xerbla);
}
Info dsyevd(char jobz, char uplo, idx n, DMat a, DArray w, TWO_AREAS) {
  const idx kd = band_between_stages("DSYEV", jobz, n);
  const Lengths least = least_for_dsyevd(jobz, n);
  const double best = n <= 1 ? 1 : max(least.work, 2 * n + best_for_reduction(jobz, 'U', n, kd));
  return with_lengths("DSYEVD", least, best, work, lwork, 8, iwork, liwork, [&] {
    return all_by_halves(InFull(jobz, uplo, n, a, lwork < best ? 0 : kd), w, a, {work, lwork}, iwork, liwork);
  });
}

Info dsyevx(char jobz, char range, char uplo, idx n, DMat a, SELECTED, DArray work, idx lwork,
            Array<idx> iwork, Array<idx> ifail) {
  const Selected x{{range, vl, vu, il, iu}, abstol, m, w, z};
  if (Info bad = first_wrong_so_far(
          "DSYEVX", {job(jobz, 1), x.wanted.known(2), letter<Uplo>(uplo, 3), size(n, 4), holds(a, n, 6),
                     x.wanted.bounds(n, 8), holds_vectors(jobz, z, n, 15)}))
    return bad;
  const idx least = n <= 1 ? 1 : 8 * n,
            best = n <= 1 ? 1 : max(least, (block_of_selecting_drivers(uplo, n) + 3) * n);
  return with_length("DSYEVX", least, best, work, lwork, 17, [&] {
    return x.by_inverse_iteration(InFull(jobz, uplo, n, a), {work, lwork}, iwork, ifail);
  });
}

Info dsyevr(char jobz, char range, char uplo, idx n, DMat a, SELECTED, Array<idx> isuppz, TWO_AREAS) {
  const Selected x{{range, vl, vu, il, iu}, abstol, m, w, z};
  const bool query = lwork == -1 || liwork == -1;
  const Lengths least{max(1., 26. * n), max(1., 10. * n)};
  if (Info bad = first_wrong("DSYEVR", {job(jobz, 1),
                                        x.wanted.known(2),
                                        letter<Uplo>(uplo, 3),
                                        size(n, 4),
                                        holds(a, n, 6),
                                        x.wanted.bounds(n, 8),
                                        holds_vectors(jobz, z, n, 15),
                                        enough(query ? -1 : lwork, least.work, 18),
                                        {!query && liwork < least.iwork, 20}}))
    return bad;
  const idx kd = is(jobz, 'V') ? 0 : band_between_stages("DSYEVR", jobz, n);
  const idx best = max(idx(least.work), (kd > 0 ? 3 * kd + 5 : block_of_selecting_drivers(uplo, n) + 1) * n);
  return with_lengths("DSYEVR", least, n == 1 && !query ? 7 : best, work, lwork, 18, iwork, liwork, [&] {
    // The best length is that of the two stages alone, without d, e and tau.
    const idx needed = best + 3 * n;
    const auto run = [&](idx band, Work area) {
      return x.by_representations(InFull(jobz, uplo, n, a, band, ao_dsyrdb), area, iwork, isuppz);
    };
    if (kd == 0 || lwork >= needed) return run(kd, {work, lwork});
    const Scratch<double> own(needed);
    return own ? run(kd, {own.get(), needed}) : run(0, {work, lwork});
  });
}

Info dspev(char jobz, char uplo, idx n, DArray ap, DArray w, DMat z, DArray work) {
  if (Info bad = first_wrong("DSPEV ",
                             {job(jobz, 1), letter<Uplo>(uplo, 2), size(n, 3), holds_vectors(jobz, z, n, 7)}))
    return bad;
  return all_by_ql(InPacked(jobz, uplo, n, ap), w, z, {work, 3 * n});
}

Info dspevd(char jobz, char uplo, idx n, DArray ap, DArray w, DMat z, TWO_AREAS) {
  if (Info bad = first_wrong_so_far(
          "DSPEVD", {job(jobz, 1), letter<Uplo>(uplo, 2), size(n, 3), holds_vectors(jobz, z, n, 7)}))
    return bad;
  const Lengths least = least_for_halves(jobz, n, 1, 6, 2. * n);
  return with_lengths("DSPEVD", least, least.work, work, lwork, 9, iwork, liwork, [&] {
    return all_by_halves(InPacked(jobz, uplo, n, ap), w, z, {work, lwork}, iwork, liwork);
  });
}

Info dspevx(char jobz, char range, char uplo, idx n, DArray ap, SELECTED, DArray work, Array<idx> iwork,
            Array<idx> ifail) {
  const Selected x{{range, vl, vu, il, iu}, abstol, m, w, z};
  if (Info bad = first_wrong("DSPEVX", {job(jobz, 1), x.wanted.known(2), letter<Uplo>(uplo, 3), size(n, 4),
                                        x.wanted.bounds(n, 7), holds_vectors(jobz, z, n, 14)}))
    return bad;
  return x.by_inverse_iteration(InPacked(jobz, uplo, n, ap), {work, 8 * n}, iwork, ifail);
}

static Info check_band(std::string_view name, char jobz, char uplo, idx n, idx kd, DMat ab, DMat z) {
  return first_wrong_so_far(name, {job(jobz, 1), letter<Uplo>(uplo, 2), size(n, 3), size(kd, 4),
                                   holds_band(ab, {kd}, 6), holds_vectors(jobz, z, n, 9)});
}

Info dsbev(char jobz, char uplo, idx n, idx kd, DMat ab, DArray w, DMat z, DArray work) {
  if (Info bad = check_band("DSBEV ", jobz, uplo, n, kd, ab, z)) return bad;
  return all_by_ql(InBand(jobz, uplo, n, kd, ab, z), w, z, {work, 3 * n - 2});
}

Info dsbevd(char jobz, char uplo, idx n, idx kd, DMat ab, DArray w, DMat z, TWO_AREAS) {
  if (Info bad = check_band("DSBEVD", jobz, uplo, n, kd, ab, z)) return bad;
  const Lengths least = least_for_halves(jobz, n, 2, 5, 2. * n);
  return with_lengths("DSBEVD", least, least.work, work, lwork, 11, iwork, liwork, [&] {
    return all_by_halves(InBand(jobz, uplo, n, kd, ab, z), w, z, {work, lwork}, iwork, liwork);
  });
}

Info dsbevx(char jobz, char range, char uplo, idx n, idx kd, DMat ab, DMat q, SELECTED, DArray work,
            Array<idx> iwork, Array<idx> ifail) {
  const Selected x{{range, vl, vu, il, iu}, abstol, m, w, z};
  if (Info bad = first_wrong("DSBEVX", {job(jobz, 1),
                                        x.wanted.known(2),
                                        letter<Uplo>(uplo, 3),
                                        size(n, 4),
                                        size(kd, 5),
                                        holds_band(ab, {kd}, 7),
                                        {is(jobz, 'V') && q.ld < max(1, n), 9},
                                        x.wanted.bounds(n, 11),
                                        holds_vectors(jobz, z, n, 18)}))
    return bad;
  const InBand only_values('N', uplo, n, kd, ab, q);
  if (n == 1 && !x.wanted.takes(1, only_values.only_pair({}))) {
    m = 0;  // unlike the others it leaves Z alone
    return 0;
  }
  return x.by_inverse_iteration(InBand(jobz, uplo, n, kd, ab, q), {work, 7 * n}, iwork, ifail);
}

Info dstev(char jobz, idx n, DArray d, DArray e, DMat z, DArray work) {
  if (Info bad = first_wrong("DSTEV ", {job(jobz, 1), size(n, 2), holds_vectors(jobz, z, n, 6)})) return bad;
  return all_by_ql(InDiagonals(jobz, n, d, e), d, z, {work, 2 * n - 2});
}

Info dstevd(char jobz, idx n, DArray d, DArray e, DMat z, TWO_AREAS) {
  if (Info bad = first_wrong_so_far("DSTEVD", {job(jobz, 1), size(n, 2), holds_vectors(jobz, z, n, 6)}))
    return bad;
  const Lengths least = least_for_halves(jobz, n, 1, 4, 1);
  return with_lengths("DSTEVD", least, least.work, work, lwork, 8, iwork, liwork, [&] {
    return all_by_halves(InDiagonals(jobz, n, d, e), d, z, {work, lwork}, iwork, liwork);
  });
}

static Info check_selected_tridiagonal(std::string_view name, char jobz, idx n, const Selected& x) {
  return first_wrong(name, {job(jobz, 1), x.wanted.known(2), size(n, 3), x.wanted.bounds(n, 7),
                            holds_vectors(jobz, x.z, n, 14)});
}

Info dstevx(char jobz, char range, idx n, DArray d, DArray e, SELECTED, DArray work, Array<idx> iwork,
            Array<idx> ifail) {
  const Selected x{{range, vl, vu, il, iu}, abstol, m, w, z};
  if (Info bad = check_selected_tridiagonal("DSTEVX", jobz, n, x)) return bad;
  return x.by_inverse_iteration(InDiagonals(jobz, n, d, e), {work, 5 * n}, iwork, ifail);
}

Info dstevr(char jobz, char range, idx n, DArray d, DArray e, SELECTED, Array<idx> isuppz, TWO_AREAS) {
  const Selected x{{range, vl, vu, il, iu}, abstol, m, w, z};
  if (Info bad = check_selected_tridiagonal("DSTEVR", jobz, n, x)) return bad;
  const Lengths least{max(1., 20. * n), max(1., 10. * n)};
  return with_lengths("DSTEVR", least, least.work, work, lwork, 17, iwork, liwork, [&] {
    return x.by_representations(InDiagonals(jobz, n, d, e), {work, lwork}, iwork, isuppz);
  });
}

}  // namespace lapack
