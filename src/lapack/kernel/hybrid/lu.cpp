// The hybrid LU factorization. A panel takes later interchanges only in the end, so it can be applied at any
// time.
#include "lapack/kernel/lu/lu.hpp"

#include "lapack/kernel/hybrid/columns.hpp"
#include "lapack/kernel/lu/factorization.hpp"

namespace lapack::hybrid {
namespace {

// For the three calls that a card makes, each with its own sizes.
struct lu_worker_args {
  struct {
    std::int64_t n, m, k, lda, ldb, ldc;
  } product;
  struct {
    std::int64_t m, n, lda, ldb;
  } solve;
  // The first and last row to interchange, both counted from 1.
  struct {
    std::int64_t n, lda, first, last;
  } interchanges;
  std::int64_t first_row_below, rows;
};
// The card gets this as one block, so the layout is fixed: 48 + 32 bytes come before the
// interchanges, then 32 and 16.
static_assert(sizeof(lu_worker_args) == 128 && offsetof(lu_worker_args, interchanges) == 80);

struct LuSteps : LuFactorization {
  LuSteps(idx m, idx n, DMat a, Array<idx> ipiv, idx nb) : LuFactorization{m, n, a, ipiv}, nb(nb) {
    // The last panel begins at round_down(n - 1, nb). For n = 1024 and nb = 256 that is 768, not
    // 1024, so it is not empty.
    progress = lu_reports(m, {n, round_down(n - 1, nb), nb});
  }

  idx extra() const { return m; }  // the pivots
  double reserved() const { return double(m); }

  bool send(Card card, Span panel, CardMat slot, Handle pivots) const {
    return send_lu_panel(card, m, a, ipiv, panel, slot, pivots);
  }

  bool start(Card card, Span panel, CardMat slot, idx count, CardMat columns, Handle pivots) const {
    const idx top = panel.from + 1, end = panel.end(), ld = a.ld;
    const lu_worker_args sizes{
        {count, m - end, panel.n, ld, ld, ld}, {panel.n, count, ld, ld}, {count, ld, top, end}, end, m};
    // The panel's own rows in the columns to update. They are passed twice: the solve overwrites
    // them, then the product reads them to update the rows below.
    const Handle beside = columns.from(top, 1).handle;
    const double flops = 2.0 * double(m) * double(panel.n) * double(count);
    return card.start("jorv_lapack_dgetrf_worker", flops, sizes,
                      {columns.handle, pivots, slot.from(top, 1).handle, beside, slot.from(end + 1, 1).handle,
                       beside, columns.from(end + 1, 1).handle});
  }

  idx finish(idx status, idx parts, idx& info) const {
    if (status != 0) return status;
    // The panels left of each interchange catch up here, which is right only once all are
    // factored; any other status returns before this.
    interchange_left(round_down(n - 1, nb), nb, parts);
    info = zero;
    return 0;
  }

  const idx nb;
};

}  // namespace

idx dgetrf(idx m, idx n, DMat a, Array<idx> ipiv, idx& info, const Tuning& tuning) {
  info = 0;
  // Comes before the test for a square matrix, so a small oblong one is still factored here.
  if (tuning.nb < 1 || tuning.nb >= min(m, n)) return of_the_host(lapack::dgetrf(m, n, a, ipiv), info);
  if (m != n) return NotShared;
  const idx parts = serv::get_max_threads();
  LuSteps lu(n, n, a, ipiv, tuning.nb);
  return lu.finish(factor_by_columns(lu, n, a, tuning, parts), parts, info);
}

idx dgetrf_with(int device, idx m, idx n, DMat a, Array<idx> ipiv, idx& info, idx nb) {
  info = 0;
  // Leaves m >= n > nb, as Lockstep requires. The minimum keeps a negative status and turns a
  // positive one into 0.
  if (m < n || n <= nb) return min<idx>(0, of_the_host(lapack::dgetrf(m, n, a, ipiv), info));
  const idx parts = serv::get_max_threads();
  LuSteps lu(m, n, a, ipiv, nb);
  return lu.finish(Lockstep(lu, {device}, m, n, a, nb, parts).factor(0.7, 0.4), parts, info);
}

}  // namespace lapack::hybrid
