// One thread's part of a matrix product, by the plan that the whole team follows. Loops with a barrier in
// them run over counts that all threads share, never over a thread's own.
#include "base/scratch.hpp"
#include "blas/thread/gemm_plan.hpp"

namespace {

struct Run {
  const GemmPlan& plan;
  const GemmMachine& machine;
  const Product& job;  // beta is 1 where the depth is cut
  Team team;
  double* packed;  // the team's

  const GemmDescriptor& desc = machine.desc;
  const idx depth_step = desc.kb, depth_unit = desc.kr;
  const bool busy = team.rank < plan.threads;

  // The product of the part, its A or B already packed where given (panels of `panel` doubles). A kernel that
  // finds no memory for the other operand answers 1; the unpacked operands are still there.
  void multiply(const Product& part, const double* a, const double* b, idx a_panel, idx b_panel) const {
    if (part.m <= 0 || part.n <= 0) return;
    GemmDescriptor own = desc;
    if (plan.mb) own.mb = plan.mb;
    if (plan.nb) own.nb = plan.nb;
    const CMat pa = a ? CMat{a, a_panel} : part.a, pb = b ? CMat{b, b_panel} : part.b;
    if (blas::xdgemm_par(part.ta, part.tb, part.m, part.n, part.k, part.alpha, pa, pb, 1, part.c,
                         plan.version, own))
      part.by(blas::xdgemm);
  }
  void pack_a(Span rows, Span depth, double* to, idx panel) const {
    if (rows.n > 0)
      (job.ta == NoTrans ? desc.copyan : desc.copyat)(
          rows.n, depth.n, block(job.ta, job.a, rows.from, depth.from).p, job.a.ld, to, panel, &job.alpha);
  }
  void pack_b(Span depth, Span columns, double* to, idx panel) const {
    if (columns.n > 0)
      (job.tb == NoTrans ? desc.copybn : desc.copybt)(
          depth.n, columns.n, block(job.tb, job.b, depth.from, columns.from).p, job.b.ld, to, panel, nullptr);
  }

  void rows() const {
    if (busy) job.part(share(job.m, {team.rank, plan.threads}), {0, job.n}, {0, job.k}).by(plan.kernel);
  }
  void columns() const {
    if (busy) job.part({0, job.m}, share(job.n, {team.rank, plan.threads}), {0, job.k}).by(plan.kernel);
  }
  Span grid_rows() const { return share(job.m, {team.rank % plan.rows, plan.rows}, plan.unit); }
  Span grid_columns(idx unit) const { return share(job.n, {team.rank / plan.rows, plan.columns}, unit); }

  void grid() const {
    if (busy) job.part(grid_rows(), grid_columns(4), {0, job.k}).by(plan.kernel);
  }

  void steps() const {
    if (!busy) return;
    const Span rows = grid_rows(), columns = grid_columns(1);
    const idx end = rows.from + rows.n, right = columns.from + columns.n;
    for (idx j = columns.from; j < right; j += plan.nb)
      for (idx i = rows.from; i < end; i += plan.mb)
        for (idx l = 0; l < job.k; l += 128)
          job.part({i, min(plan.mb, end - i)}, {j, min(plan.nb, right - j)}, {l, min<idx>(128, job.k - l)})
              .by(plan.kernel);
  }

  // The threads of a row of the grid pack its rows of A together, then each takes its own columns.
  void shared_a() const {
    const idx group = plan.columns, row = team.rank / group;
    const Team mates{team.rank % group, group};
    const bool last = row == plan.rows - 1;
    const idx height = job.m / plan.rows / plan.unit * plan.unit, tallest = job.m - (plan.rows - 1) * height;
    double* const a = packed + row * shared_block(plan, desc, job.m, job.n, job.k);
    const bool by_rows = job.k / group < 65 || machine.type == GemmClass::Avx;
    for (idx l = 0; l < job.k; l += depth_step) {
      const Span depth{l, min(depth_step, job.k - l)};
      const idx padded = round_up(depth.n, depth_unit), panel = desc.mr * padded;
      for (idx r = 0; r < tallest; r += plan.mb) {
        const idx end = last ? tallest : height;
        const Span chunk{row * height + r, max<idx>(0, min(r + plan.mb, end) - r)};
        if (busy && by_rows) {
          const Span own = share(chunk.n, mates, round_up(8, desc.mr));
          pack_a({chunk.from + own.from, own.n}, depth, a + own.from * padded, panel);
        } else if (busy) {
          const Span own = share(depth.n, mates, round_up(4, depth_unit));
          if (own.n > 0) pack_a(chunk, {l + own.from, own.n}, a + own.from * desc.mr, panel);
        }
        team.barrier();
        if (busy) multiply(job.part(chunk, share(job.n, mates, desc.nr), depth), a, nullptr, panel, 0);
        team.barrier();
      }
    }
  }

  void shared_b() const {
    const Team busy_team{team.rank, plan.threads};
    const Span rows = share(job.m, busy_team, plan.unit);
    const idx width = min(desc.nb, job.n);
    for (idx l = 0; l < job.k; l += depth_step) {
      const Span depth{l, min(depth_step, job.k - l)};
      const idx padded = round_up(depth.n, depth_unit), panel = desc.nr * padded;
      for (idx j = 0; j < job.n; j += width) {
        const Span chunk{j, min(width, job.n - j)};
        if (busy) {
          const Span own = share(chunk.n, busy_team, desc.nr);
          pack_b(depth, {j + own.from, own.n}, packed + own.from * padded, panel);
        }
        team.barrier();
        for (idx i = 0; busy && i < rows.n; i += plan.mb)
          multiply(job.part({rows.from + i, min(plan.mb, rows.n - i)}, chunk, depth), nullptr, packed, 0,
                   panel);
        team.barrier();
      }
    }
  }

  // Everybody walks the same columns, each beginning at a block of its own.
  void private_ab() const {
    if (!busy) return;
    const Span rows = share(job.m, {team.rank, plan.threads}, plan.unit);
    const idx deepest = round_up(min(depth_step, job.k), depth_unit);
    const Scratch<double> a(round_up(min(plan.mb, rows.n), desc.mr) * deepest, 4096);
    const Scratch<double> b(round_up(plan.nb, desc.nr) * deepest, 4096);
    if (serv::check_ptr(a.get(), "gemm") || serv::check_ptr(b.get(), "gemm"))
      return job.part(rows, {0, job.n}, {0, job.k}).by(blas::xdgemm);
    const idx stripe = plan.threads * plan.nb, striped = job.n / stripe * stripe;
    for (idx l = 0; l < job.k; l += depth_step) {
      const Span depth{l, min(depth_step, job.k - l)};
      const idx padded = round_up(depth.n, depth_unit);
      for (idx i = 0; i < rows.n; i += plan.mb) {
        const Span chunk{rows.from + i, min(plan.mb, rows.n - i)};
        pack_a(chunk, depth, a.get(), desc.mr * padded);
        const auto column_block = [&](idx j) {
          const Span columns{j, min(plan.nb, job.n - j)};
          pack_b(depth, columns, b.get(), desc.nr * padded);
          multiply(job.part(chunk, columns, depth), a.get(), b.get(), desc.mr * padded, desc.nr * padded);
        };
        for (idx j = 0; j < striped; j += stripe)
          for (idx t = 0; t < plan.threads; ++t) column_block(j + (team.rank + t) % plan.threads * plan.nb);
        for (idx j = striped; j < job.n; j += plan.nb) column_block(j);
      }
    }
  }
};

}  // namespace

void run(const GemmPlan& plan, const GemmMachine& machine, const Product& job, Team team, double* packed) {
  const Run thread{plan, machine, job, team, packed};
  switch (plan.strategy) {
    case Strategy::Rows: return thread.rows();
    case Strategy::Columns: return thread.columns();
    case Strategy::Grid: return thread.grid();
    case Strategy::Steps: return thread.steps();
    case Strategy::SharedA: return thread.shared_a();
    case Strategy::SharedB: return thread.shared_b();
    case Strategy::PrivateAB: return thread.private_ab();
  }
}
