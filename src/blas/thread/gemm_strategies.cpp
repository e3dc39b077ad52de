// One thread's part of a matrix product, by the plan that the whole team follows. Loops with a barrier in
// them run over counts that all threads share, never over a thread's own.
#include <omp.h>

#include "base/edge.hpp"
#include "blas/thread/gemm_plan.hpp"
#include "serv/scratch.hpp"

namespace blas {
namespace {

// A part of a span, counted from the span's beginning.
Span within(Span whole, Span part) {
  return {whole.from + part.from, max<idx>(0, min(part.n, whole.n - part.from))};
}

struct Worker {
  const Product& job;
  GemmDescriptor& desc;
  const dgemm_prototype& plan;
  Thread team;

  const Span all_rows{0, job.m}, all_columns{0, job.n}, all_depth{0, job.k};
  const Team workers{team.rank, plan.threads};
  const bool busy = team.rank < plan.threads;  // the others only pass the barriers

  // --- the whole depth in one call ---

  void dgemm_1d_row() const {
    if (busy) multiply(job.part(share(job.m, workers), all_columns, all_depth));
  }
  void dgemm_1d_col() const {
    if (busy) multiply(job.part(all_rows, share(job.n, workers), all_depth));
  }
  void dgemm_2d_bsrc() const {
    if (busy) multiply(job.part(grid_rows(), grid_columns(4), all_depth));
  }

  // --- the depth in blocks, each added to a C that is scaled already ---

  // A block of the grid in steps that stay in the cache.
  void dgemm_2d_xgemm_p() const {
    if (!busy) return;
    for (const Span columns : Steps{grid_columns(1), plan.nb})
      for (const Span rows : Steps{grid_rows(), plan.mb})
        for (const Span depth : depths()) add(rows, columns, depth, nullptr, nullptr);
  }

  // The threads of a row of the grid pack its rows of A together, then each takes its own columns.
  void dgemm_2d_acopy_n() const {
    const idx row = busy ? team.rank / plan.columns : 0;
    const Team mates{team.rank % plan.columns, plan.columns};
    const Span band = share(job.m, {row, plan.rows}, desc.mr);
    const idx tallest = share(job.m, {plan.rows - 1, plan.rows}, desc.mr).n;
    double* const a = plan.a_buffer + row * (desc.a.bytes / sizeof(double));
    const bool by_rows =
        job.k / mates.size < 65 || plan.type == GemmClass::Avx || plan.type == GemmClass::Avx2;
    for (const Span depth : depths())
      for (const Span step : Steps{{0, tallest}, plan.mb}) {
        const Span rows = within(band, step);
        if (busy && by_rows) {
          const Span own = share(rows.n, mates, round_up(8, desc.mr));
          pack_a(within(rows, own), depth, a + own.from * padded(depth), padded(depth));
        } else if (busy) {
          const Span own = share(depth.n, mates, 4);
          pack_a(rows, within(depth, own), a + own.from * desc.mr, padded(depth));
        }
        team.barrier();
        if (busy) add(rows, share(job.n, mates, desc.nr), depth, a, nullptr);
        team.barrier();
      }
  }

  // An even number of threads pack B together, then each takes its own rows.
  void dgemm_1d_with_copy_0() const {
    const Team even{team.rank, round_down(plan.threads, 2)};
    const bool takes_part = even.rank < even.size;
    for (const Span depth : depths())
      for (const Span columns : Steps{all_columns, plan.nb}) {
        if (takes_part) {
          const Span own = share(columns.n, even, desc.nr);
          pack_b(depth, within(columns, own), plan.b_buffer + own.from * padded(depth));
        }
        team.barrier();
        if (takes_part)
          for (const Span rows : Steps{share(job.m, even, desc.mr), plan.mb})
            add(rows, columns, depth, nullptr, plan.b_buffer);
        team.barrier();
      }
  }

  // Everybody packs both operands for itself and walks all columns, but begins each stripe at another block.
  void dgemm_2d_abcopy_abx_m_km_par_p() const {
    if (!busy) return;
    const Span band = share(job.m, workers, desc.mr);
    const Scratch<double> a(desc.a.bytes / sizeof(double), 1 << desc.a.align_log2),
        b(desc.b.bytes / sizeof(double), 1 << desc.b.align_log2);
    if (serv::check_ptr(a.get(), "gemm") || serv::check_ptr(b.get(), "gemm"))
      return xdgemm_call(added(band, all_columns, all_depth));
    const idx stripe = workers.size * plan.nb, striped = round_down(job.n, stripe);
    for (const Span depth : depths())
      for (const Span rows : Steps{band, plan.mb}) {
        pack_a(rows, depth, a.get(), padded(depth));
        for (Span columns : Steps{all_columns, plan.nb}) {
          if (columns.from < striped)
            columns.from = round_down(columns.from, stripe) + (columns.from + team.rank * plan.nb) % stripe;
          pack_b(depth, columns, b.get());
          add(rows, columns, depth, a.get(), b.get());
        }
      }
  }

  // The first thread of each column of the grid packs its columns of B for the others.
  void dgemm_2d_bcopy() const {
    const idx widest = share(job.n, {plan.columns - 1, plan.columns}, desc.nr).n;
    double* const b = plan.b_buffer + (busy ? team.rank / plan.rows : 0) * (desc.b.bytes / sizeof(double));
    for (const Span step : Steps{{0, widest}, plan.nb})
      for (const Span depth : depths()) {
        const Span columns = within(grid_columns(desc.nr), step);
        if (busy && team.rank % plan.rows == 0) pack_b(depth, columns, b);
        team.barrier();
        if (busy) add(grid_rows(), columns, depth, nullptr, b);
        team.barrier();
      }
  }

  // --- what they share ---

  Span grid_rows() const { return share(job.m, {team.rank % plan.rows, plan.rows}, desc.mr); }
  Span grid_columns(idx unit) const { return share(job.n, {team.rank / plan.rows, plan.columns}, unit); }
  Steps depths() const { return {all_depth, plan.kb}; }
  idx padded(Span depth) const { return round_up(depth.n, desc.kr); }

  // False when the kernel was given one operand packed and found no memory for the other.
  bool multiply(const Product& part) const {
    if (part.m <= 0 || part.n <= 0) return true;
    if (plan.descriptor) return part.by_address(plan.gemm_par, plan.version, &desc) == 0;
    return part.by_address(plan.gemm), true;
  }
  Product added(Span rows, Span columns, Span depth) const {
    Product part = job.part(rows, columns, depth);
    part.beta = 1;
    return part;
  }
  // Adds a part of the product to C; a and b are its operands packed, or null.
  void add(Span rows, Span columns, Span depth, const double* a, const double* b) const {
    if (rows.n == 0 || columns.n == 0) return;
    const Product part = added(rows, columns, depth);
    Product packed = part;
    if (a) packed.a = {a, desc.mr * padded(depth)};
    if (b) packed.b = {b, desc.nr * padded(depth)};
    if (!multiply(packed)) xdgemm_call(part);
  }
  // The panels of A have room for `steps` of the depth, of which a thread may pack a few only.
  void pack_a(Span rows, Span depth, double* to, idx steps) const {
    if (rows.n > 0 && depth.n > 0)
      plan.pack_a(rows.n, depth.n, block(job.ta, job.a, rows.from, depth.from).p, job.a.ld, to,
                  desc.mr * steps, &job.alpha);
  }
  void pack_b(Span depth, Span columns, double* to) const {
    if (columns.n > 0)
      plan.pack_b(depth.n, columns.n, block(job.tb, job.b, depth.from, columns.from).p, job.b.ld, to,
                  desc.nr * padded(depth), nullptr);
  }
};

// Name, whether it applies beta itself, and whether its exported form ends with a barrier. The library's own
// region needs none: it ends there.
#define STRATEGIES(S)                            \
  S(dgemm_1d_row, true, true)                    \
  S(dgemm_1d_col, true, true)                    \
  S(dgemm_2d_bsrc, true, false)                  \
  S(dgemm_2d_xgemm_p, false, true)               \
  S(dgemm_2d_acopy_n, false, false)              \
  S(dgemm_1d_with_copy_0, false, false)          \
  S(dgemm_2d_abcopy_abx_m_km_par_p, false, true) \
  S(dgemm_2d_bcopy, false, false)

constexpr struct {
  dgemm_prototype::Strategy* name;
  void (Worker::*work)() const;
  bool applies_beta;
} strategies[]{
#define LINE(name, applies_beta, barrier) {jorv_blas_##name, &Worker::name, applies_beta},
    STRATEGIES(LINE)};

Product product_at(void* const* p) {
  const auto together = [](GEMM_ARGUMENTS) { return Product{{ta, tb, m, n, k, alpha, a, b, beta, c}}; };
  return edge::Of<decltype(together)>::call<idx>(together, p);
}

}  // namespace

void run_strategy(const Product& product, GemmDescriptor& desc, const dgemm_prototype& plan, Thread team) {
  const auto* strategy = strategies;
  while (strategy->name != plan.strategy) ++strategy;
  if (!strategy->applies_beta && product.beta != 1) {
    product.scale_c(team);
    team.barrier();
  }
  (Worker{product, desc, plan, team}.*strategy->work)();
}

// Every thread of the caller's region calls these.
#define EXPORTED(name, applies_beta, ends_with_barrier)                                            \
  EXPORT void jorv_blas_##name(PARAMETERS_13, GemmDescriptor& desc, const dgemm_prototype& plan) { \
    void* const p[]{ARGUMENTS_13};                                                                 \
    const Thread team{{omp_get_thread_num(), omp_get_num_threads()}};                              \
    Worker{product_at(p), desc, plan, team}.name();                                                \
    if (ends_with_barrier) team.barrier();                                                         \
  }
STRATEGIES(EXPORTED)

EXPORT void jorv_blas_dgemm_xgemm_external_omp(PARAMETERS_13, GemmDescriptor*, const dgemm_prototype& plan) {
  void* const p[]{ARGUMENTS_13};
  dgemm_xgemm_external_omp(product_at(p), plan.mb, [&](const Product& rows) { rows.by_address(plan.gemm); });
}

}  // namespace blas
