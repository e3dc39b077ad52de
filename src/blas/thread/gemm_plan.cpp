#include "blas/thread/gemm_plan.hpp"

#include "serv/services.hpp"

namespace {

constexpr idx MiB = 1 << 20;

GemmPlan one_way(idx threads, idx m, idx n) { return {m > n ? Strategy::Rows : Strategy::Columns, threads}; }
GemmPlan grid(idx threads, idx rows, idx unit) {
  return {Strategy::Grid, threads, rows, threads / rows, unit};
}

// Two classes of older processors of other makers have variants of the product of their own.
GemmPlan variant_plan(GemmClass type, idx threads, idx m, idx n) {
  const bool square = threads % 2 == 0 && m <= 2 * n && n <= 2 * m;
  const idx rows = square ? (threads % 4 == 0 ? 4 : 2) : m > n ? threads : 1;
  GemmPlan plan = grid(threads, rows, type == GemmClass::Barcelona ? 4 : 12);
  if (type == GemmClass::Barcelona)
    plan.kernel =
        n / plan.columns > 384 ? decltype(blas::xdgemm0_brc)::call : decltype(blas::xdgemm1_1_brc)::call;
  else
    plan.kernel = threads >= 16 ? decltype(blas::xdgemm_hi_thr_bdz)::call : decltype(blas::xdgemm_bdz)::call;
  return plan;
}

GemmPlan ssse3_plan(const GemmMachine& machine, idx threads, idx m, idx n, idx k) {
  const idx t = threads / 2 * 2, mr = machine.desc.mr;
  if (m >= 8000 && k <= 512 && n >= 3000 && m > n)
    return {.strategy = Strategy::SharedB, .threads = t, .unit = mr, .mb = 512, .version = 32};
  const bool tall = m > 4 * n && (m > 800 || ((m == 128 || (m >= 201 && m <= 800)) && k > 50));
  return grid(t, n > m * t ? 1 : tall ? t : 2, mr);
}

GemmPlan sse41_plan(const GemmMachine& machine, idx threads, idx m, idx n, idx k) {
  if (threads % 2 != 0 && threads < 8) return one_way(threads, m, n);
  const idx t = threads / 2 * 2, mr = machine.desc.mr;
  const bool small = machine.type == GemmClass::Sse41Small, of24 = small && t == 24;
  const bool large = (m >= 7000 && n >= 3000) || (m >= 1200 && n >= 1200 && k >= 128);
  bool copy;
  if (of24)
    copy = n <= 24 * m && m >= 500 &&
           (n >= 500 && k >= 150 ? (m >= 14000 ? n > 512 : m > 600 || n < 2000) : large);
  else copy = n <= m * t && m >= 1000 && ((k >= 150 && n >= 1000) || large);
  if (!copy) return grid(t, m > n * t ? t : n > m * t ? 1 : 2, mr);
  const bool private_copies = !of24 || k <= 256 || (m >= 10000 && k <= 512) ||
                              (m % 5000 == 0 && n % 5000 == 0) || (m > 4700 && n >= 1000 && n <= 4000);
  if (!private_copies) return {Strategy::Steps, t, 2, t / 2, mr, 200, 800};
  const idx mb = small ? 448 : m > 7000 && (k == 256 || k >= 512) ? 704 : 1024;
  return {.strategy = Strategy::PrivateAB, .threads = t, .unit = mr, .mb = mb, .nb = 8, .version = 64};
}

GemmPlan sse42_plan(const GemmMachine& machine, idx threads, idx m, idx n, idx k) {
  const idx even = threads / 2 * 2, mr = machine.desc.mr;
  const bool far = machine.far_memory && threads >= 8;
  if (threads < 8 && threads % 2 != 0 && (m < n || m / threads >= 32)) return one_way(threads, m, n);
  const bool copy = threads >= 8 && !far && m >= 200 && (m >= 1000 || threads == 8) &&
                    ((k >= 200 && k <= 2 * m) || m > 1000) && n >= 128 && k < 5 * n &&
                    (threads == 8 || threads % 4 == 0) && (threads <= 32 || threads % 8 == 0);
  if (!copy)
    return grid(even, m > 4 * n && !far ? even : n > m * even ? 1 : even % 4 == 0 && even > 12 ? 4 : 2, mr);
  const idx group = even > 32 ? even / 8 : min<idx>(even, 4);
  if (machine.type == GemmClass::Avx)
    return {Strategy::SharedA, even, even / group, group, mr, min<idx>(m, 5000), min<idx>(n, 256), 8};
  return {Strategy::SharedA,  even, group,
          even / group,       mr,   min<idx>(m, machine.last_cache > 4 * MiB ? 1000 : 384),
          min<idx>(n, 10000), 16};
}

}  // namespace

GemmClass gemm_class() {
  const int code = serv::cpu_detect();
  if (!serv::arvon_cpu()) {
    if (serv::cpuisitbarcelona()) return GemmClass::Barcelona;
    return serv::cpuisbulldozer() ? GemmClass::Bulldozer : GemmClass::Other;
  }
  switch (code) {
    case 2:
      if (!serv::cpuhasulx()) return GemmClass::Ssse3;
      return serv::get_cache_size(2) > 3 * MiB ? GemmClass::Sse41Large : GemmClass::Sse41Small;
    case 3: return GemmClass::Sse42;
    case 4: return GemmClass::Avx;
    case 5: return GemmClass::Avx2;
    default: return GemmClass::Other;
  }
}

GemmMachine gemm_machine(GemmClass type, idx m, idx n, idx k) {
  GemmMachine machine{
      type, blas::dgemm_api_support() == 1, serv::get_env_jorv_vsmp() != 0, serv::get_cache_size(0), {}};
  if (machine.descriptor) {
    blas::dgemm_zero_desc(machine.desc);
    blas::dgemm_get_optimal_kernel(machine.desc);
    machine.desc.get_blks_size(m, n, k, machine.desc);
  }
  return machine;
}

bool threads_pay(GemmClass type, idx t, idx m, idx n, idx k) {
  if (type == GemmClass::Barcelona) return true;
  const idx v = max<idx>(1, t / 2), w = n / v, s = m / 2;
  const bool work = (k * s * w >> 9) > 36 / v || ((s + w) * k + s * w) >> 7 > 48 / v || k > 512 / v;
  if (t <= 8) return work && w > 0;
  bool pays = work;
  idx parts = v, columns = w, rows = s;
  if (m >= t * n && n <= 100) {
    rows = m / t, parts = 1, columns = n;
    pays = pays && !(rows <= 8 && n <= 3) && (rows + n) * k >= 225;
  } else if (n >= t * m) {
    parts = t, columns = n / t, rows = m;
  }
  if (m / t < 4 && n / t == 0) return false;
  if (parts > 1 && columns <= 1 && m <= 300 && k * rows < 2450) return false;
  return pays;
}

GemmPlan plan_gemm(const GemmMachine& machine, idx threads, idx m, idx n, idx k) {
  if (!machine.descriptor) {
    if (machine.type == GemmClass::Barcelona || machine.type == GemmClass::Bulldozer)
      return variant_plan(machine.type, threads, m, n);
    return one_way(threads, m, n);
  }
  switch (machine.type) {
    case GemmClass::Ssse3: return ssse3_plan(machine, threads, m, n, k);
    case GemmClass::Sse41Large:
    case GemmClass::Sse41Small: return sse41_plan(machine, threads, m, n, k);
    case GemmClass::Sse42:
    case GemmClass::Avx: return sse42_plan(machine, threads, m, n, k);
    default: return one_way(threads, m, n);
  }
}

idx shared_block(const GemmPlan& plan, const GemmDescriptor& desc, idx m, idx n, idx k) {
  const auto packed = [&](idx size, idx unit) {
    return round_up(min(desc.kb, k), desc.kr) * round_up(size, unit);
  };
  if (plan.strategy == Strategy::SharedA) return packed(min(plan.mb, m), desc.mr);
  return plan.strategy == Strategy::SharedB ? packed(min(desc.nb, n), desc.nr) : 0;
}
