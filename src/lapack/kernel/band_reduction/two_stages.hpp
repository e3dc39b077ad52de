// The first stage: a QR factorization of the columns below the band, a panel at a time, makes them
// triangular, which is what the band needs. Its Q = I - Y V' turns the rest into
//
//   A - V X' - X V',   X = A Y - V (Y' A Y) / 2,
//
// so nearly all operations are matrix products. An upper triangle is reduced from its last columns, by QL.
//
// The two products with the rest are left to an object, which may keep it elsewhere.
#pragma once

#include "blas/blas.hpp"
#include "lapack/kernel/band_reduction/band_reduction.hpp"
#include "serv/scratch.hpp"

namespace lapack {

// A panel has `width` columns from `column` on, and m rows from `row` on. The rest is the block of order m
// that begins at (row, row); V, Y and X are m x width.
struct BandPanel {
  Uplo uplo;
  idx column, width, row, m;
  DMat rest, v, y, x;
};

struct RestOnHost {
  // X := A Y
  void multiply(const BandPanel& p) const { blas::dsymm(Left, p.uplo, p.m, p.width, 1, p.rest, p.y, 0, p.x); }
  // A := A - V X' - X V'
  void update(const BandPanel& p) const {
    blas::dsyr2k(p.uplo, NoTrans, p.m, p.width, -1, p.v, p.x, 1, p.rest);
  }
  // Makes this many of the long columns of the rest current in A.
  void fetch(const BandPanel&, idx) const {}
};

struct TwoStageProblem {
  char jobz;
  Uplo uplo;
  idx n, kd;
  DMat a;
  DArray d, e, tau;
  DMat q;
  DArray work;
  idx lwork;

  bool has_nothing_to_do() const { return n <= 2 || kd == n - 1; }
  // Narrower than the band only when the work area is short.
  idx panel_width() const { return max(1, min(kd, lwork / n / 3 - 1)); }
  BandPanel panel(idx done) const;
  // Factors the panel and applies it to all but the rest. `buffer` may be null.
  void factor(const BandPanel& p, DArray buffer) const;
  void correct(const BandPanel& p) const;  // X from A Y
  // Moves the band into the work area, forms Q if that is wanted, and runs the second stage.
  Info finish() const;

  // make_rest() gives the object; it is not called for a query.
  template <class MakeRest>
  Info solve(MakeRest make_rest) const {
    const double best = best_work_of_dsyrdb(!is(jobz, 'N'), n, kd);
    if (lwork == -1 || has_nothing_to_do()) {
      work(1) = lwork == -1 ? best : 1;
      return 0;
    }
    const idx width = panel_width();
    {
      auto rest = make_rest();
      const Scratch<double> buffer(width * (width + serv::get_max_threads()));
      for (idx done = 0; done < n - kd - 1; done += width) {
        const BandPanel p = panel(done);
        factor(p, buffer.get());
        rest.multiply(p);
        correct(p);
        rest.update(p);
        rest.fetch(p, done + width < n - kd - 1 ? width : p.m);
      }
    }
    const Info info = finish();
    work(1) = best;
    return info;
  }
};

// --- offload_band.cpp, which a 32-bit build leaves out ---
// dsyrdb with the rest on a card, at any size and without a frame; what the card fails to do the host does.
TwoStages dsyrdb_offload;
// The same in a frame, or on the host if that is refused. A card may take the band that is tuned for it.
Info offload_two_stages(TwoStageProblem problem, bool with_own_band);
// Fills the first nine slots of the card's arguments.
int32_t dsyrdb_host_pack(int64_t* block, const char& jobz, const char& uplo, const idx& m, const idx& n,
                         const idx& kd, const idx& lda, const idx& ld_panels, const idx& ldq,
                         const idx& width) API("jorv_lapack_dsyrdb_host_pack");

}  // namespace lapack
