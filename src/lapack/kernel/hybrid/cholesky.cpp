// The hybrid Cholesky factorization. A card never gets its columns: it sums their updates from zero, always
// in the form of L, and the host adds that sum when they return.
#include "lapack/kernel/cholesky/cholesky.hpp"

#include "lapack/kernel/cholesky/factorization.hpp"
#include "lapack/kernel/hybrid/run.hpp"
#include "lapack_ps/trapezoids.hpp"
#include "serv/scratch.hpp"
#include "trans/trans.hpp"

namespace lapack::hybrid {
namespace {

// The Routine that HybridRun drives, with the members of ByColumns, except that a task is one tile
// with its row in tile_k. The host works on the matrix itself, while load, apply and fetch handle
// the sums on a card.
class Cholesky {
 public:
  Cholesky(const ao_dag_context& dag, Uplo uplo, DMat a)
      : steps(uplo, a),
        dag_(dag),
        uplo_(uplo),
        n_(dag.n),
        nb_(dag.nb),
        a_(a),
        scratch_(max(n_ * nb_, 2 * dag.tile_count)) {}
  explicit operator bool() const { return bool(scratch_); }

  double reserved() const { return double(extra()); }
  idx extra() const { return 2 * dag_.tile_count; }  // where the bundles begin, and their widths

  bool first_panel() {
    if (!steps.factor({0, nb_}, {})) return false;
    steps.solve({nb_, n_ - nb_}, {0, nb_}, {});
    return true;
  }

  // Takes a tile one stage further: updates while the stage is below its column, then the solve
  // with the diagonal tile. A diagonal tile is factored right after its last update instead. So
  // tile (3,3) at stage 2 goes to 3 and at once to 4, while tile (5,3) stops at 3 and needs
  // another task.
  bool work(ao_task& task, Worker worker) {
    const Span rows = dag_.span(task.tile_k), columns = dag_.span(task.column);
    if (task.stage < task.column) steps.update(rows, columns, dag_.span(task.stage), worker);
    else steps.solve(rows, columns, worker);
    if (++task.stage < task.column || task.tile_k != task.column) return true;
    ++task.stage;
    return steps.factor(columns, worker);
  }

  // Like `fetch`, for one card at a time.
  bool load(const Site& site, const ao_card_record& c) const {
    idx* const starts = reinterpret_cast<idx*>(scratch_.get());
    // Here the widths follow the last start. On the card they come after room for tile_count
    // starts, so apply finds them whatever the number of bundles.
    idx* const widths = starts + c.bundle_count;
    for (idx b = 0; b < c.bundle_count; ++b) starts[b] = c.bundles[b].from, widths[b] = c.bundles[b].n;
    return send_words(site.card, c.bundle_count, starts, site.extra) &&
           send_words(site.card, c.bundle_count, widths, bundle_widths(site));
  }

  bool send_factor(const Site& site, idx factor, idx slot) const {
    return send_cholesky_panel(site.card, uplo_, n_, a_, dag_.span(factor), panel_in(site, slot));
  }

  bool apply(const Site& site, const ao_card_record& c, idx slot) const {
    const bool lower = uplo_ == Lower;
    // Rows above the card's current bundle are left out. The panel of an upper factor lies
    // transposed, so its columns are skipped instead.
    const idx top = nb_ * c.bundle().from;
    const CardMat panel = panel_in(site, slot),
                  rest = lower ? panel.from(top + 1, 1) : panel.from(1, top + 1);
    const CardMat sums = column_slot(site.columns, a_.ld, nb_, c.copyback_slot).from(top + 1, 1);
    worker_arg_block block{};
    // The last argument is 0 until a panel has been applied since the load, which starts the sum
    // from zero whatever the slots held.
    dpotrf_host_pack(&block, c.bundle_cursor, c.bundles_sent, nb_, lower ? 'N' : 'C', lower ? 'C' : 'N',
                     uplo_, n_ - top, nb_ * c.bundle().n, panel.ld, panel.ld, a_.ld, c.applied > 0 ? 1 : 0);
    const double flops = 2.0 * double(n_ - top) * double(nb_) * double(nb_ * c.resident_columns);
    return site.card.start("dpotrf_worker", flops, block,
                           {rest.handle, sums.handle, site.extra, bundle_widths(site)});
  }

  bool fetch(Card card, idx column, CardMat place) const {
    const DMat all{scratch_.get(), n_};
    // The sums arrive in scratch, so a failed copy leaves A unchanged and the host can redo the
    // column from stage 0.
    if (!on_the_device([&] { return card.fetch(n_, nb_, place, 0, all); })) return false;
    const idx first = column * nb_ + 1, rows = n_ - first + 1;
    const DMat sums = all.from(first, 1), to = a_.from(first, first);
    if (uplo_ == Lower) {
      ps::dlacpy2(Lower, rows, nb_, sums, 1, to, 1);
      return true;
    }
    // For U the sum is transposed. With n = 20, nb = 4 and column 2, its rows 9 to 12 go to the
    // diagonal tile and its rows 13 to 20 to A(9:12, 13:20).
    for (idx j = 1; j <= nb_; ++j)
      for (idx i = 1; i <= j; ++i) to(i, j) += sums(j, i);
    double* const beside = &to(1, nb_ + 1);
    trans::omatadd('C', 'T', 'N', nb_, rows - nb_, 1.0, &sums(nb_ + 1, 1), n_, 1.0, beside, to.ld, beside,
                   to.ld);
    return true;
  }

  CholeskyFactorization steps;

 private:
  CardMat panel_in(const Site& site, idx slot) const {
    return cholesky_slot(uplo_, site.slots, a_.ld, nb_, slot);
  }
  Handle bundle_widths(const Site& site) const { return site.extra + sizeof(idx) * dag_.tile_count; }

  const ao_dag_context& dag_;
  const Uplo uplo_;
  const idx n_, nb_;
  const DMat a_;
  const Scratch<double> scratch_;
};

}  // namespace

idx dpotrf(char uplo, idx n, DMat a, idx& info, const Tuning& tuning) {
  info = 0;
  if (n <= 0) return 0;
  if (tuning.nb <= 1 || tuning.nb >= n) return xdpotrf(uplo, n, a, info) && info == 0 ? stopped : info;
  ao_dag_context dag(n, n, a.ld, tuning, true);
  Cholesky cholesky(dag, as<Uplo>(uplo), a);
  if (!cholesky) return NoHostMemory;
  HybridRun run(dag, cholesky);
  const idx refused = run.prepare();
  // Unsuitable is met by factoring on the host right here; the other refusals go back to the
  // caller with the matrix untouched.
  if (refused == Unsuitable) return of_the_host(lapack::dpotrf(uplo, n, a), info);
  if (refused) return refused;
  if (run.factor(serv::get_max_threads())) return 0;
  // A failed column is a valid result, with status 0; without one the run counts as stopped.
  info = cholesky.steps.failed_column();
  return info > 0 ? 0 : stopped;
}

}  // namespace lapack::hybrid
