// Triangular solves and products on all cores: the right-hand sides are independent, so each thread takes
// some of them and reads the whole triangle. When they are shared is promised.
#include "blas/blas.hpp"
#include "blas/thread/offload.hpp"
#include "blas/thread/own_rows.hpp"
#include "blas/thread/settings.hpp"
#include "blas/thread/strips.hpp"
#include "serv/helpers.hpp"

namespace blas {
namespace {

struct Shape {
  Side side;
  idx m, n;
  idx order() const { return side == Left ? m : n; }
  idx sides() const { return side == Left ? n : m; }  // right-hand sides
  bool small() const { return m <= 16 && n <= 16; }
  // The work on the triangle and on one thread's rectangle, in units worth comparing.
  double triangle() const { return order() * (order() + 1) / 256.0; }
  double rectangle(idx chunk) const { return order() * chunk / 128.0; }
};

// Right-hand sides of one thread are a multiple of this.
idx chunk_unit(int code, const Shape& s) {
  return code >= Code::Brak && (s.side == Right || s.m > 512) ? 4 : 1;
}

// How the right-hand sides are cut into parts: the rule, and what it takes for a unit.
struct Cut {
  Span (*rule)(idx, Team, idx);
  idx unit;
  Span operator()(idx sides, Team part) const { return rule(sides, part, unit); }
};

// A part is worth its own pass over the triangle with 8 right-hand sides, which take hardly longer than one,
// and with 5 microseconds of work.
idx least_share(const Shape& s) { return max<idx>(8, round_up(idx(2e5 / work(s.order(), s.order())), 8)); }
// So small calls have fewer of these, and the other parts none.
Span deal_shares(idx sides, Team team, idx least) {
  const idx parts = max(1, min(team.size, sides / least));
  return team.rank < parts ? deal(sides, {team.rank, parts}, least) : Span{};
}

template <class Kernel>
void run_part(const Shape& s, Span own, DMat b, Kernel kernel) {
  if (own.n <= 0) return;
  if (s.side == Left) kernel(s.m, own.n, b.from(1, own.from + 1));
  else kernel(own.n, s.n, b.from(own.from + 1, 1));
}

// The helpers that this thread leads, while it works on the parts itself.
__attribute__((tls_model("initial-exec"))) constinit thread_local Helpers* led = nullptr;

// Where few parts have right-hand sides, these parts come one after the other, and all threads share the
// products beside the diagonal blocks.
template <class Kernel>
void part_by_part(idx parts, const Shape& s, Cut cut, DMat b, double saving, Kernel kernel) {
  Helpers::gather(allowed_threads(), saving, [&](Helpers& helpers) {
    led = &helpers;
    for (idx part = 0; part < parts; ++part) run_part(s, cut(s.sides(), {part, parts}), b, kernel);
    led = nullptr;
  });
}

template <class Kernel>
void by_sides(int code, idx parts, const Shape& s, Cut cut, DMat b, Kernel kernel) {
  idx most = 0, busy = 0;
  for (idx part = 0; part < parts; ++part) {
    const idx own = cut(s.sides(), {part, parts}).n;
    most = max(most, own);
    busy += own > 0;
  }
  const double all = work(s.order(), s.order() + 10, s.sides()) / 2;
  // A part takes a quarter longer than its share of the whole, and helpers some microseconds to come. With a
  // small triangle more time goes by between the multiplications than in them.
  double saving = all * (1 - 1.25 * double(most) / double(s.sides())) - 7e4;
  if (code >= Code::Avx) {  // below, it would show in the bits where a product is cut
    // In each part the helpers come 25 microseconds late in all.
    const double by_products = all / 2 - 5e5 * double(busy);
    if (by_products > saving) return part_by_part(parts, s, cut, b, by_products, kernel);
  } else if (most == s.sides() && all > 2e7) {
    // One part has them all, but the others can still take lines of its products, if these are large.
    saving = all / 2;
  }
  parallel(parts, saving, [&](Team team) { run_part(s, cut(s.sides(), team), b, kernel); });
}

// Cut where strips end, the right-hand sides keep their bits. So the call has a part for each thread that
// comes.
template <class Kernel>
void by_strips(idx parts, const Shape& s, idx strip, DMat b, Kernel kernel) {
  parts = max(1, min(parts, s.sides() / strip));
  // A part takes as long as if it had four more columns.
  const idx most = round_up(s.sides() / parts, strip) + 4;
  seamless(parts, work(s.order(), s.order(), s.sides() - most) / 2,
           [&](Team team) { run_part(s, deal(s.sides(), team, strip), b, kernel); });
}

// The promised cut holds in a reproducibility mode. Without one, the sets with wide vectors cut small calls
// as is faster. A strip of 0 is none.
template <class Kernel>
void share_out(int code, idx parts, const Shape& s, Cut promised, idx strip, DMat b, Kernel kernel) {
  if (code < Code::Avx || serv::reproducible()) return by_sides(code, parts, s, promised, b, kernel);
  if (strip > 0) return by_strips(parts, s, strip, b, kernel);
  const idx least = least_share(s);
  by_sides(code, parts, s, s.sides() / parts < least ? Cut{deal_shares, least} : promised, b, kernel);
}

bool product_pays(int code, const Shape& s, idx parts) {
  if (code < Code::Brak) return !s.small();
  const idx unit = chunk_unit(code, s);
  const double u = s.triangle(), v = s.rectangle(s.sides() / parts / unit * unit);
  return s.side == Left ? !((u < 1 && v < 6) || u + v <= 6) : !((u <= 1 && v < 4) || u + v <= 10);
}

Cut cut_of_solve(int code, const Shape& s) {
  if (code == Code::Brak3) return {deal, s.side == Left ? 1 : 4};
  if (code == Code::Avx && s.side == Left) return {deal, 4};
  return {share, chunk_unit(code, s)};
}

bool solve_pays(int code, const Shape& s, idx parts) {
  if (s.small() || parts <= 1) return false;
  const idx each = s.sides() / parts;
  const double u = s.triangle();
  switch (code) {
    case Code::Tolv: {
      const double v = s.rectangle(each);
      return s.side == Left ? !((u < 1 && v < 6) || u + v <= 6 || (s.m > 512 && each < 8))
                            : !(u <= 1 || v < 4 || u + v <= 10);
    }
    case Code::Brak3: {
      if (s.side == Left) return true;
      const double v = s.rectangle((s.m + parts - 1) / parts);
      return !((u <= 1 && v < 4) || u + v <= 10 || s.sides() <= 4);
    }
    case Code::Avx:
      if (s.side == Left) return !((s.m < 64 && s.n < 128) || s.sides() <= 4);
      return product_pays(code, s, parts);
    default: return product_pays(code, s, parts);
  }
}

}  // namespace

// Cut so, each element keeps its order of sums: at whole tiles of every set, into parts so long that the set
// takes the same route.
void multiply_beside(const GemmCall& g, void (*kernel)(const GemmCall&)) {
  constexpr idx tiles = 24, least = 144;
  const bool tall = g.m > g.n;
  const idx lines = tall ? g.m : g.n, parts = led ? min(led->threads(), lines / least) : 1;
  if (parts <= 1) return kernel(g);
  led->each(parts, [&](Team part) {
    const Span own = deal(lines, part, tiles);
    kernel(tall ? g.rows(own.from, own.n) : g.columns(own.from, own.n));
  });
}

idx strip_of_solve(idx order, idx sides) {
  const int code = serv::cpu_detect();
  if (code < Code::Avx || order >= 256 || sides > 512) return 0;
  return code == Code::Avx ? 8 : code == Code::Avx2 ? 12 : 24;
}

void dtrsm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) {
  if (m < 1 || n < 1) return;
  if (can_offload && min(m, n) >= 3072 && offload_dtrsm(side, uplo, trans, diag, m, n, alpha, a, b)) return;
  const auto solve = [&](idx rows, idx columns, DMat part) {
    const auto kernel = [&](DMat x) { xdtrsm(side, uplo, trans, diag, rows, columns, alpha, a, x); };
    // A small triangle is solved in one pass.
    const bool one_pass = n < 256 || rows > 128;
    rows == m || one_pass ? kernel(part) : on_own_rows(rows, columns, part, kernel);
  };
  const Shape s{side, m, n};
  const idx parts = min<idx>(allowed_threads(), s.sides());
  const int code = serv::cpu_detect();
  if (!solve_pays(code, s, parts)) return xdtrsm(side, uplo, trans, diag, m, n, alpha, a, b);
  share_out(code, parts, s, cut_of_solve(code, s), strip_of_solve(s.order(), s.sides()), b, solve);
}

void dtrmm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) {
  if (m < 1 || n < 1) return;
  const bool large = min(m, n) >= (side == Left ? 5120 : 4096);
  if (can_offload && large && offload_dtrmm(side, uplo, trans, diag, m, n, alpha, a, b)) return;
  const auto multiply = [&](idx rows, idx columns, DMat part) {
    const auto kernel = [&](DMat x) { xdtrmm(side, uplo, trans, diag, rows, columns, alpha, a, x); };
    rows == m ? kernel(part) : on_own_rows(rows, columns, part, kernel);
  };
  const Shape s{side, m, n};
  const idx parts = allowed_threads();
  const int code = serv::cpu_detect();
  if (parts <= 1 || !product_pays(code, s, parts)) return xdtrmm(side, uplo, trans, diag, m, n, alpha, a, b);
  share_out(code, parts, s, {share, chunk_unit(code, s)}, 0, b, multiply);
}

}  // namespace blas
