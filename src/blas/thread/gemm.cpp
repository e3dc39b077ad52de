// The matrix product on all cores.
#include "base/scratch.hpp"
#include "blas/thread/gemm_plan.hpp"
#include "blas/thread/settings.hpp"

namespace blas {
namespace {

bool cuts_depth(Strategy s) { return s != Strategy::Rows && s != Strategy::Columns && s != Strategy::Grid; }

// A product with one row or one column.
void vector_product(const Product& p) {
  const auto [ta, tb, m, n, k, alpha, a, b, beta, c] = p;
  if (m == 1) {
    const CVec x{a.p, ta == NoTrans ? a.ld : 1};
    tb == NoTrans ? dgemv(Trans, k, n, alpha, b, x, beta, {c.p, c.ld})
                  : dgemv(NoTrans, n, k, alpha, b, x, beta, {c.p, c.ld});
  } else {
    const CVec x{b.p, tb == NoTrans ? 1 : b.ld};
    ta == NoTrans ? dgemv(NoTrans, m, k, alpha, a, x, beta, {c.p})
                  : dgemv(Trans, k, m, alpha, a, x, beta, {c.p});
  }
}

// Rows in blocks of 128: what the SSE4.1 kernels with a small cache like best on one thread.
void row_blocks(const Product& p) {
  for (idx i = 0; i < p.m; i += 128) p.part({i, min<idx>(128, p.m - i)}, {0, p.n}, {0, p.k}).by(xdgemm);
}

void product_on_team(Product p, idx threads, const GemmMachine& machine) {
  GemmPlan plan;
  double* packed = nullptr;
  parallel(threads, [&](Team team) {
    if (team.size == 1) return p.by(xdgemm);
    // The calling thread plans and allocates for the team that there really is.
    if (team.rank == 0) {
      plan = plan_gemm(machine, team.size, p.m, p.n, p.k);
      if (const idx shared = shared_block(plan, machine.desc, p.m, p.n, p.k)) {
        packed = static_cast<double*>(serv::allocate(8 * shared * plan.rows, 4096));
        if (serv::check_ptr(packed, "gemm"))
          plan = {p.m > p.n ? Strategy::Rows : Strategy::Columns, team.size};
      }
    }
    team.barrier();
    Product own = p;
    if (cuts_depth(plan.strategy) && p.beta != 1) {
      const Span s = share(p.n, team);
      if (s.n > 0) dgemm_mscale(p.m, s.n, p.beta, p.c.from(1, s.from + 1));
      own.beta = 1;
      team.barrier();
    }
    run(plan, machine, own, team, packed);
  });
  serv::deallocate(packed);
}

void scale_on_team(idx threads, idx m, idx n, double beta, DMat c) {
  parallel(threads, [&](Team team) {
    const Span rows = m > n ? share(m, team, 8) : Span{0, m}, columns = m > n ? Span{0, n} : share(n, team);
    if (rows.n > 0 && columns.n > 0)
      dgemm_mscale(rows.n, columns.n, beta, c.from(rows.from + 1, columns.from + 1));
  });
}

}  // namespace

void dgemm(GEMM_ARGUMENTS) {
  if (m < 1 || n < 1) return;
  if (k >= 1 && alpha != 0 && offloaded("DGEMM", m, n, k)) return;
  const Product p{ta, tb, m, n, k, alpha, a, b, beta, c};
  if (k != 0 && (m == 1 || n == 1)) return vector_product(p);
  const bool tiny = (m <= 16 && n <= 16 && k <= 16) || (k <= 4 && m <= 100 && n <= 100);
  if (tiny) return p.by(xdgemm);

  const idx threads = allowed_threads();
  const GemmClass type = gemm_class();
  if (threads <= 1) {
    const bool blocks = type == GemmClass::Sse41Small && (serv::omp_in_parallel() || serv::cbwr_get(1) != 1);
    return blocks ? row_blocks(p) : p.by(xdgemm);
  }
  if ((type == GemmClass::Ssse3 && (k <= 4 || m <= 5)) || !threads_pay(type, threads, m, n, k))
    return p.by(xdgemm);
  if (alpha == 0) {
    if (beta != 1) scale_on_team(threads, m, n, beta, c);
    return;
  }
  product_on_team(p, threads, gemm_machine(type, m, n, k));
}

}  // namespace blas
