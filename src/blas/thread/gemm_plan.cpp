// Promised in a reproducibility mode: which products take a team, and the plan of each.
#include "blas/thread/gemm_plan.hpp"

#include "serv/services.hpp"

EXPORT dgemm_prototype::Gemm jorv_blas_xdgemm, jorv_blas_xdgemm0_brc, jorv_blas_xdgemm1_1_brc,
    jorv_blas_xdgemm_bdz, jorv_blas_xdgemm_hi_thr_bdz;
EXPORT dgemm_prototype::GemmPar jorv_blas_xdgemm_par;
EXPORT dgemm_prototype::BlkInfo jorv_blas_dgemm_blk_info_0_brc, jorv_blas_dgemm_blk_info_1_brc,
    jorv_blas_dgemm_blk_info_bdz, jorv_blas_dgemm_blk_info_hi_thr_bdz;

namespace blas {
namespace {

using namespace packing;
using Plan = dgemm_prototype;

constexpr idx MiB = 1 << 20;

void grid(Plan& plan, idx rows, int version, Plan::Strategy* strategy = jorv_blas_dgemm_2d_bsrc) {
  plan.strategy = strategy, plan.version = version;
  plan.rows = rows, plan.columns = plan.parts / rows;
}
// An even number of parts.
idx even_team(Plan& plan) { return plan.parts = round_down(plan.parts, 2); }

// Two classes of older processors of other makers have variants of the product of their own.
void plan_variant(idx m, idx n, Plan& plan) {
  const idx t = plan.parts;
  const bool square = t % 2 == 0 && m <= 2 * n && n <= 2 * m;
  grid(plan, square ? (t % 4 == 0 ? 4 : 2) : m > n ? t : 1, plan.version);
  const auto use = [&](Plan::Gemm* gemm, Plan::BlkInfo* blocks) { plan.gemm = gemm, plan.blk_info = blocks; };
  if (plan.type == GemmClass::Barcelona) {
    if (n / plan.columns > 384) use(jorv_blas_xdgemm0_brc, jorv_blas_dgemm_blk_info_0_brc);
    else use(jorv_blas_xdgemm1_1_brc, jorv_blas_dgemm_blk_info_1_brc);
  } else {
    if (t >= 16) use(jorv_blas_xdgemm_hi_thr_bdz, jorv_blas_dgemm_blk_info_hi_thr_bdz);
    else use(jorv_blas_xdgemm_bdz, jorv_blas_dgemm_blk_info_bdz);
  }
}

void plan_ssse3(idx m, idx n, idx k, Plan& plan) {
  const idx t = even_team(plan);
  if (m >= 8000 && k <= 512 && n >= 3000 && m > n) {
    plan.strategy = jorv_blas_dgemm_1d_with_copy_0, plan.version = GivenB;
    plan.mb = 512, plan.b_buffers = 1;
    return;
  }
  const bool tall = m > 4 * n && (m > 800 || ((m == 128 || m > 200) && k > 50));
  grid(plan, n > m * t ? 1 : tall ? t : 2, PackA);
}

void plan_sse41(idx m, idx n, idx k, Plan& plan) {
  if (plan.parts % 2 != 0 && plan.parts < 8) return plan_one_way(m, n, plan);
  const idx t = even_team(plan);
  const bool small_cache = plan.type == GemmClass::Sse41Small, of24 = small_cache && t == 24;
  const idx least = of24 ? 500 : 1000;
  const bool copying_pays = [&] {
    if (n > m * t || m < least) return false;
    if (n >= least && k >= 150) return !of24 || (m >= 14000 ? n > 512 : m > 600 || n < 2000);
    return (m >= 7000 && n >= 3000) || (m >= 1200 && n >= 1200 && k >= 128);
  }();
  if (!copying_pays) return grid(plan, m > n * t ? t : n > m * t ? 1 : 2, PackA);
  if (!of24 || k <= 256 || (m >= 10000 && k <= 512) || (m % 5000 == 0 && n % 5000 == 0) ||
      (m > 4700 && n >= 1000 && n <= 4000)) {
    plan.strategy = jorv_blas_dgemm_2d_abcopy_abx_m_km_par_p, plan.version = GivenBoth;
    plan.mb = small_cache ? 448 : m > 7000 && (k == 256 || k >= 512) ? 704 : 1024;
    plan.nb = 8;
  } else {
    grid(plan, 2, plan.version, jorv_blas_dgemm_2d_xgemm_p);
    plan.mb = 200, plan.nb = 800, plan.kb = 128;
  }
}

void plan_sse42_avx(idx m, idx n, idx k, Plan& plan) {
  const idx all = plan.parts;
  if (all < 8 && all % 2 != 0 && (m < n || m / all >= 32)) return plan_one_way(m, n, plan);
  const idx t = even_team(plan);
  const bool avx = plan.type == GemmClass::Avx;
  const bool far_memory = all >= 8 && serv::get_env_jorv_vsmp();
  const bool shape_suits =
      m >= (all > 8 ? 1000 : 200) && (m > 1000 || (k >= 200 && k <= 2 * m)) && n >= 128 && k < 5 * n;
  const bool team_suits = all >= 8 && all % (all > 32 ? 8 : 4) == 0;
  if (far_memory || !shape_suits || !team_suits) {
    const idx rows = m > 4 * n && !far_memory ? t : n > m * t ? 1 : t % 4 == 0 && t > 12 ? 4 : 2;
    return grid(plan, rows, avx ? PackAInStrips : PackA);
  }
  const idx group = t > 32 ? t / 8 : 4;
  grid(plan, avx ? t / group : group, avx ? GivenAPackB : GivenA, jorv_blas_dgemm_2d_acopy_n);
  plan.mb = min(m, avx ? 5000 : plan.last_cache > 4 * MiB ? 1000 : 384);
  plan.nb = min(n, avx ? 256 : 10000);
  plan.a_buffers = std::int32_t(plan.rows);
}

}  // namespace

GemmClass gemm_cpu_class() {
  const int code = serv::cpu_detect();
  if (!serv::arvon_cpu()) {
    if (serv::cpuisitbarcelona()) return GemmClass::Barcelona;
    return serv::cpuisbulldozer() ? GemmClass::Bulldozer : GemmClass::Other;
  }
  switch (code) {
    case Code::Brak:
      if (!serv::cpuhasulx()) return GemmClass::Ssse3;
      return serv::get_cache_size(2) > 3 * MiB ? GemmClass::Sse41Large : GemmClass::Sse41Small;
    case Code::Brak3: return GemmClass::Sse42;
    case Code::Avx: return GemmClass::Avx;
    case Code::Avx2: return GemmClass::Avx2;
    default: return GemmClass::Other;
  }
}

// A grid of two rows, with a column for each pair of parts, measures the product: its part has to multiply
// enough, or to touch enough entries, or to be deep. Large teams also look at strips of very long products.
bool parts_pay(GemmClass type, int64_t parts, int64_t m, int64_t n, int64_t k) {
  if (type == GemmClass::Barcelona) return true;
  const int64_t pairs = max<int64_t>(1, parts / 2), rows = m / 2, columns = n / pairs;
  const int64_t multiplied = rows * columns * k, touched = (rows + columns) * k + rows * columns;
  const bool enough = multiplied / 512 > 36 / pairs || touched / 128 > 48 / pairs || k > 512 / pairs;
  if (parts <= 8) return enough && columns > 0;

  if (!enough || (m / parts < 4 && n < parts)) return false;
  if (m >= parts * n && n <= 100) {
    const int64_t strip = m / parts;
    return (strip > 8 || n > 3) && (strip + n) * k >= 225;
  }
  const bool wide = n >= parts * m;
  return (wide ? n / parts : columns) > 1 || m > 300 || (wide ? m : rows) * k >= 2450;
}

dgemm_prototype seed_plan(GemmClass type, const Product& p, GemmDescriptor& desc) {
  Plan plan{};
  plan.a_plain = p.ta == NoTrans, plan.b_plain = p.tb == NoTrans;
  plan.type = type, plan.last_cache = serv::get_cache_size(0), plan.descriptor = dgemm_api_support();
  if (!plan.descriptor) {
    plan.gemm = jorv_blas_xdgemm;
    return plan;
  }
  dgemm_zero_desc(desc);
  dgemm_get_optimal_kernel(desc);
  desc.get_blks_size(p.m, p.n, p.k, desc);
  plan.gemm_par = jorv_blas_xdgemm_par;
  plan.pack_a = plan.a_plain ? desc.copyan : desc.copyat;
  plan.pack_b = plan.b_plain ? desc.copybn : desc.copybt;
  plan.mb = desc.mb, plan.nb = desc.nb, plan.kb = desc.kb;
  return plan;
}

void plan_one_way(idx m, idx n, Plan& plan) {
  plan.strategy = m > n ? jorv_blas_dgemm_1d_row : jorv_blas_dgemm_1d_col;
}

void dgemm_omp_get_prototype(const idx& m, const idx& n, const idx& k, GemmDescriptor& desc, Plan& plan) {
  if (!plan.descriptor) {
    // A kernel set that was forced on a Barcelona processor has no variant for it.
    const bool barcelona = plan.type == GemmClass::Barcelona && serv::cpu_detect() == Code::Def;
    if (barcelona || plan.type == GemmClass::Bulldozer) plan_variant(m, n, plan);
    else plan_one_way(m, n, plan);
    idx size[]{m, n, k};
    if (plan.blk_info)
      plan.blk_info(size, size + 1, size + 2, &plan.mb, &plan.nb, &plan.kb, &desc.mr, &desc.nr, &desc.kr);
    return;
  }
  switch (plan.type) {
    case GemmClass::Ssse3: plan_ssse3(m, n, k, plan); break;
    case GemmClass::Sse41Large:
    case GemmClass::Sse41Small: plan_sse41(m, n, k, plan); break;
    case GemmClass::Sse42:
    case GemmClass::Avx: plan_sse42_avx(m, n, k, plan); break;
    default: plan_one_way(m, n, plan);
  }
  dgemm_set_blks_size(plan.mb, plan.nb, plan.kb, desc);
}

void dgemm_omp_free_prototype_memory(void*& block) {
  serv::deallocate(block);
  block = nullptr;
}

}  // namespace blas
