// The last bit of a result tells in which order it was added up. Every kernel set has its orders for
// triangular, symmetric and band matrices; here they meet the oracle, at many places in memory.
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <map>
#include <sstream>

#include "blas/drivers.hpp"
#include "support/level2_oracle.hpp"
#include "support/sets.hpp"
#include "support/system.hpp"

namespace {

struct Size {
  idx n, k = 0, m = 0, ku = 0;
};
// The arguments of any routine.
struct Call {
  Uplo uplo;
  Op trans;
  Diag diag;
  Size size;
  double alpha, beta;
  DMat a;
  DVec x, y;
};
using Kernel = std::function<void(const Call&)>;

enum Storage { Full, Packed, Band, General };
enum Kind { Triangular, Product, Update };
struct Routine {
  std::string name;
  Storage storage;
  Kind kind;
  std::vector<Size> sizes;  // on both sides of the lengths from which an order changes
  void (*call)(const blas::Level2&, const Call&);
  void (*expect)(const blas::Level2&, const Call&, Oracle);
};

// A full triangle is cut into diagonal blocks. The rectangles beside them are the general product's business.
template <bool solves>
void in_blocks(const blas::Level2& set, const Call& c, Oracle o) {
  const idx n = o.n, size = solves ? 32 : 64;
  const DVec x = o.x;
  for (idx done = 0; done < n; done += size) {
    const idx rows = std::min(size, n - done),
              p = (o.upper != o.transposed) != solves ? done + 1 : n - done - rows + 1;
    const idx from = o.upper ? 1 : p + rows, others = o.upper ? p - 1 : n - p - rows + 1;
    const DVec own = x.from(p), beside = x.from(from);
    const auto handed = [&](DVec v, idx count) { return v.from(v.inc < 0 ? count : 1); };
    const auto rectangle = [&] {
      const DVec a = handed(own, rows), b = handed(beside, others);
      (solves ? blas::dgemv : set.xdgemv)(c.trans, others, rows, solves ? -1 : 1, c.a.from(from, p),
                                          o.transposed ? b : a, 1, o.transposed ? a : b);
    };
    o.n = o.k = rows, o.matrix = c.a.from(p, p), o.x = own;
    if (o.transposed == solves) rectangle();
    solves ? o.triangular_solve(false) : o.triangular_product();
    if (o.transposed != solves) rectangle();
  }
}

#define CALL(name, ...) [](const blas::Level2& set, const Call& c) { set.name(__VA_ARGS__); }
#define EXPECT(call) [](const blas::Level2&, [[maybe_unused]] const Call& c, Oracle o) { o.call; }
#define LETTERS c.uplo, c.trans, c.diag, c.size.n
const std::vector<Size> triangles{{1}, {2}, {3}, {6}, {13}, {47}, {68}};
const std::vector<Size> bands{{1, 0},   {5, 0},   {6, 1},   {12, 3},  {13, 4},   {41, 9},
                              {51, 16}, {50, 17}, {61, 29}, {62, 30}, {111, 71}, {40, 60}};
const Routine routines[]{
    // clang-format off
    {"dsymv", Full, Product, {{1}, {3}, {4}, {6}, {47}, {323}}, CALL(xdsymv, c.uplo, c.size.n, c.alpha, c.a, c.x, c.beta, c.y), EXPECT(symv())},
    {"dspmv", Packed, Product, triangles, CALL(dspmv, c.uplo, c.size.n, c.alpha, c.a.p, c.x, c.beta, c.y), EXPECT(spmv())},
    {"dsbmv", Band, Product, {{5, 0}, {6, 1}, {13, 4}, {40, 60}, {41, 21}, {82, 21}, {184, 177}, {185, 178}}, CALL(dsbmv, c.uplo, c.size.n, c.size.k, c.alpha, c.a, c.x, c.beta, c.y), EXPECT(sbmv())},
    {"dgbmv", General, Product, {{5, 0, 5, 0}, {9, 1, 4, 2}, {10, 0, 13, 3}, {70, 21, 50, 14}, {71, 19, 90, 18}, {30, 40, 35, 33}}, CALL(dgbmv, c.trans, c.size.m, c.size.n, c.size.k, c.size.ku, c.alpha, c.a, c.x, c.beta, c.y), EXPECT(gbmv(c.size.m, c.size.ku))},
    {"dsyr", Full, Update, triangles, CALL(xdsyr, c.uplo, c.size.n, c.alpha, c.x, c.a), EXPECT(rank1())},
    {"dspr", Packed, Update, triangles, CALL(dspr, c.uplo, c.size.n, c.alpha, c.x, c.a.p), EXPECT(rank1())},
    {"dsyr2", Full, Update, {{1}, {2}, {3}, {13}, {46}, {187}}, CALL(xdsyr2, c.uplo, c.size.n, c.alpha, c.x, c.y, c.a), EXPECT(rank2())},
    {"dspr2", Packed, Update, triangles, CALL(dspr2, c.uplo, c.size.n, c.alpha, c.x, c.y, c.a.p), EXPECT(rank2())},
    {"dtrmv", Full, Triangular, {{1}, {3}, {6}, {13}, {63}, {64}, {134}}, CALL(xdtrmv, LETTERS, c.a, c.x), in_blocks<false>},
    {"dtpmv", Packed, Triangular, triangles, CALL(dtpmv, LETTERS, c.a.p, c.x), EXPECT(triangular_product())},
    {"dtbmv", Band, Triangular, bands, CALL(dtbmv, LETTERS, c.size.k, c.a, c.x), EXPECT(tbmv())},
    {"dtrsv", Full, Triangular, {{1}, {2}, {9}, {19}, {31}, {32}, {83}}, CALL(xdtrsv, LETTERS, c.a, c.x), in_blocks<true>},
    {"dtpsv", Packed, Triangular, triangles, CALL(dtpsv, LETTERS, c.a.p, c.x), EXPECT(tpsv())},
    {"dtbsv", Band, Triangular, bands, CALL(dtbsv, LETTERS, c.size.k, c.a, c.x), EXPECT(triangular_solve(true))},
    // clang-format on
};
const Routine& routine_named(const std::string& name) {
  return *std::ranges::find(routines, name, &Routine::name);
}

// Where a set promises no order it still promises the same bits at any address.
bool is_free(const std::string& set, const Routine& r, Op trans) {
  if (set != "avx2" && set != "avx512_orq") return false;
  if (r.name == "dtpmv" || r.name == "dtpsv" || (r.name == "dgbmv" && trans == Trans)) return true;
  return set == "avx2" ? r.name == "dspmv" : r.kind == Triangular && trans == Trans;
}

// Numbers that begin `shift` bytes behind a multiple of 64.
class Placed {
 public:
  Placed(const std::vector<double>& values, int shift) : bytes_(8 * values.size()), all_(bytes_ + 192) {
    p = reinterpret_cast<double*>(&all_[128 - reinterpret_cast<std::uintptr_t>(all_.data()) % 64 + shift]);
    std::memcpy(p, values.data(), bytes_);
  }
  void append_to(std::vector<double>& v) const {
    v.resize(v.size() + bytes_ / 8);
    std::memcpy(v.data() + v.size() - bytes_ / 8, p, bytes_);
  }
  double* p;

 private:
  std::size_t bytes_;
  std::vector<char> all_;
};
bool same_bits(const std::vector<double>& a, const std::vector<double>& b) {
  return std::ranges::equal(a, b, [](double u, double v) {
    return std::isnan(u) ? std::isnan(v) : u == v && std::signbit(u) == std::signbit(v);
  });
}

struct Shifts {
  int a, x, y;
};
// Each operand meets each phase of 32 bytes, x those of 64. Off the 8-byte grid no boundary is ever reached;
// the sanitizer does not stand for that.
const Shifts placements[]{
    {0, 0, 0},   {8, 16, 24}, {16, 40, 8}, {56, 56, 48}, {0, 8, 8}, {8, 32, 0}, {40, 24, 16}, {24, 48, 56},
#if !__has_feature(undefined_behavior_sanitizer)
    {4, 12, 20},
#endif
};

// Numbers with all bits at work, a few elements of x and y at rest; zeros of both signs, whose sign tells a
// sum that began with its first term from one that began with 0; and an infinite alpha, which tells whether
// an empty sum was added.
enum Data { Fractions, Zeros, InfiniteAlpha };

// The first case in which `kernel` does not give the bits of the oracle, or nothing.
std::string first_difference(const KernelSet& set, const Routine& r, const Kernel& kernel, bool twin) {
  const Style& style = styles.at(set.name);
  const std::string follower = r.name == "dsyr2" && style.trees ? "dsymv" : r.name;
  const int bytes = twin || !style.aligned.count(follower) ? 0 : style.aligned.at(follower);
  for (const Size& size : r.sizes)
    for (int letters = 0; letters < 8; ++letters)
      for (const auto& [incx, incy] : {std::pair<idx, idx>{1, 1}, {-2, 1}})
        for (const Data data : {Fractions, Zeros, InfiniteAlpha}) {
          const Uplo uplo = letters & 1 ? Lower : Upper;
          const Op trans = letters & 2 ? Trans : NoTrans;
          const Diag diag = letters & 4 ? Unit : NonUnit;
          if (letters & ~(r.kind == Triangular ? 7 : r.storage == General ? 2 : 1)) continue;
          if (data == InfiniteAlpha ? size.n > 1 || r.kind != Product : data == Zeros && size.n > 50)
            continue;

          const auto [n, k, m, ku] = size;
          const idx above = r.storage == General ? ku : r.storage == Band && uplo == Upper ? k : 0;
          const idx ld = r.storage == General ? k + ku + 1 : r.storage == Band ? k + 1 : n;
          const idx xs = r.storage == General && trans == Trans ? m : n;
          const idx ys = r.storage == General && trans == NoTrans ? m : n;
          const auto numbers = [&](idx count) {
            std::vector<double> v(count);
            for (double& e : v) e = data == Zeros ? 0 * fraction() : fraction();
            return v;
          };
          std::vector<double> a = numbers(n * ld), x = numbers(xs * std::abs(incx)), y = numbers(ys);
          if (r.kind == Update && n > 3) x[incx > 0 ? 3 : 2 * (n - 4)] = y[3] = 0;
          if (r.kind == Update && data == Zeros) y.assign(n, 1);

          const auto result = [&](Shifts shifts, bool of_oracle) {
            const Placed pa(a, shifts.a), px(x, shifts.x), py(y, shifts.y);
            const Call c{uplo, trans,      diag,         size,        data == InfiniteAlpha ? INFINITY : 0.7,
                         -1.3, {pa.p, ld}, {px.p, incx}, {py.p, incy}};
            const DMat matrix = r.storage >= Band ? DMat{pa.p + above, ld - 1} : c.a;
            const Oracle o{set.name,
                           style,
                           twin,
                           bytes,
                           uplo == Upper,
                           trans == Trans,
                           diag == Unit,
                           incx == 1,
                           n,
                           r.storage >= Band ? k : n,
                           c.alpha,
                           matrix,
                           r.storage == Packed,
                           c.x.first(xs),
                           c.y};
            if (r.kind == Triangular)
              for (idx j = 1; j <= n; ++j) o.A(j, j) = j % 3 ? 2 + 1. / j : -2.1;
            if (of_oracle && r.kind == Product)
              for (idx i = 1; i <= ys; ++i) c.y(i) *= c.beta;
            of_oracle ? r.expect(set.level2, c, o) : kernel(c);
            std::vector<double> all;
            (r.kind == Update ? pa : r.kind == Product ? py : px).append_to(all);
            return all;
          };
          const bool free = is_free(set.name, r, trans),
                     rectangles = r.expect == in_blocks<false> || r.expect == in_blocks<true>;
          std::vector<double> expected;
          for (const Shifts& shifts : placements) {
            // Beside its blocks a triangle has the general product's bits, whose addresses may count.
            if (free && rectangles && n > (r.name == "dtrmv" ? 64 : 32)) break;
            if (expected.empty() || bytes != 0 || rectangles)
              expected = result(free ? placements[0] : shifts, !free);
            if (same_bits(result(shifts, false), expected)) continue;
            std::ostringstream text;
            text << r.name << " " << char(uplo) << char(trans) << char(diag) << " n " << n << " k " << k
                 << " incx " << incx << " data " << data << " shifts " << shifts.a << " " << shifts.x << " "
                 << shifts.y;
            return text.str();
          }
        }
  return "";
}
std::string first_difference(const KernelSet& set, const Routine& r, bool twin) {
  return first_difference(set, r, [&](const Call& c) { r.call(set.level2, c); }, twin);
}

// The mode is settled at its first use, so this comes before the other tests. In a mode cnr_def takes the
// place of the three sets before it.
TEST(Level2Orders, ForgetAddressesInAReproducibilityMode) {
  for (const KernelSet& set : kernel_sets()) {
    if (styles.at(set.name).aligned == by_16) continue;
    for (const Routine& r : routines) {
      const auto ask = [&] {
        const std::string found = first_difference(set, r, true);
        std::fputs(found.c_str(), stderr);
        return std::vector<int>{found.empty()};
      };
      EXPECT_EQ(in_child({"JORV_CBWR=AUTO"}, ask), std::vector<int>{true}) << set.name << " " << r.name;
    }
  }
}

TEST(Level2Orders, AreAsPromised) {
  for (const KernelSet& set : kernel_sets())
    for (const Routine& r : routines) EXPECT_EQ(first_difference(set, r, false), "") << set.name;
}

// Beyond the caches some sets take two groups of columns side by side, which must not show.
TEST(Level2Orders, HoldForALargeSymmetricMatrix) {
  const idx n = 3006;
  std::vector<double> a(n * n), x(n), y(n);
  for (std::vector<double>* v : {&a, &x, &y}) std::ranges::generate(*v, fraction);
  for (const KernelSet& set : kernel_sets())
    for (const Uplo uplo : {Upper, Lower}) {
      const Style& style = styles.at(set.name);
      if (style.lanes != 4) continue;
      const Placed found(y, 8), expected(y, 8);
      set.level2.xdsymv(uplo, n, 0.7, {a.data(), n}, {x.data()}, 1, {found.p});
      Oracle{set.name, style, false,         32,    uplo == Upper, false,       false, true, n,
             n,        0.7,   {a.data(), n}, false, {x.data()},    {expected.p}}
          .symv();
      EXPECT_TRUE(std::equal(found.p, found.p + n, expected.p)) << set.name << " " << char(uplo);
    }
}

}  // namespace

// --- the inner names of the sets ---

// clang-format off
#define EVERY_SET(N, set) N(set, dtrmv_in) \
  N(set, dtrsv_unn) N(set, dtrsv_unu) N(set, dtrsv_utn) N(set, dtrsv_utu) \
  N(set, dtrsv_lnn) N(set, dtrsv_lnu) N(set, dtrsv_ltn) N(set, dtrsv_ltu)
#define TWINS(N, set) N(set, dsbmv_cnr) N(set, xdsyr2_cnr) N(set, xdsyr2_in_thread_cnr)
#define WIDE_TWINS(N, set) TWINS(N, set) N(set, xdsymv_cnr) N(set, xdsyr_cnr) N(set, xdsyr_in_thread_cnr) \
  N(set, dtrmv_in_cnr) N(set, dtbmv_cnr) N(set, dtbsv_cnr)
#define NAMES(N) \
  EVERY_SET(N, def) EVERY_SET(N, cnr_def) EVERY_SET(N, tolv) EVERY_SET(N, brak) \
  EVERY_SET(N, brak3) TWINS(N, brak3) \
  EVERY_SET(N, avx) WIDE_TWINS(N, avx) N(avx, dspr_cnr) N(avx, dspr2_cnr) \
  EVERY_SET(N, avx2) WIDE_TWINS(N, avx2) \
  WITH_AVX512(EVERY_SET(N, avx512_orq))
// clang-format on
#define DECLARE(set, name) extern "C" void jorv_blas_##set##_##name();
NAMES(DECLARE)

namespace {

template <class... P>
void by_address(void (*function)(), P... arguments) {
  reinterpret_cast<void (*)(P...)>(function)(arguments...);
}

TEST(Level2Orders, HoldUnderTheInnerNames) {
  const struct {
    std::string set, name;
    void (*function)();
  } names[]{
#define ROW(set, name) {#set, #name, jorv_blas_##set##_##name},
      NAMES(ROW)};
  for (const KernelSet& set : kernel_sets()) {
    std::map<std::string, void (*)()> named;
    for (const auto& row : names)
      if (row.set == set.name) named[row.name] = row.function;
    for (const auto& [name, f] : named) {
      if (name.starts_with("dtrsv") && name != "dtrsv_unn") continue;  // the letters choose among the eight
      const idx start = name[0] == 'x', extra = 0;
      Routine r = routine_named(name.substr(start, name.find('_') - start));
      const auto call = [&](const Call& c) {
        const auto& [uplo, trans, diag, size, alpha, beta, a, x, y] = c;
        const idx *n = &size.n, *k = &size.k;
        if (r.name == "dtrsv") {
          const std::string letters{char(tolower(uplo)), char(tolower(trans)), char(tolower(diag))};
          const bool lowest_address = set.name == std::string("avx2") || letters.starts_with("ut");
          by_address(named.at("dtrsv_" + letters), n, a.p, &a.ld, lowest_address ? x.p : x.first(*n).p,
                     &x.inc);
        }
        if (r.name == "dtrmv") by_address(f, &uplo, &trans, &diag, n, a.p, &a.ld, x.p, &x.inc);
        if (r.name == "dtbmv" || r.name == "dtbsv")
          by_address(f, &uplo, &trans, &diag, n, k, a.p, &a.ld, x.p, &x.inc);
        if (r.name == "dsymv") by_address(f, &uplo, n, &alpha, a.p, &a.ld, x.p, &x.inc, &beta, y.p, &y.inc);
        if (r.name == "dsbmv")
          by_address(f, &uplo, n, k, &alpha, a.p, &a.ld, x.p, &x.inc, &beta, y.p, &y.inc);
        // Whole and packed updates take fewer arguments than the parts, and leave the last ones alone.
        if (r.name == "dsyr" || r.name == "dspr")
          by_address(f, &uplo, n, &alpha, x.p, &x.inc, a.p, &a.ld, &extra);
        if (r.name == "dsyr2" || r.name == "dspr2")
          by_address(f, &uplo, n, &alpha, x.p, &x.inc, y.p, &y.inc, a.p, &a.ld, &extra);
      };
      // The kernels of diagonal blocks take any order as one block; only there some sums get long enough to
      // change their order.
      if (r.name == "dtrsv") r.sizes = {{77}}, r.expect = EXPECT(triangular_solve(false));
      if (r.name == "dtrmv") r.sizes = {{77}}, r.expect = EXPECT(triangular_product());
      if (name == "dtrmv_in" && styles.at(set.name).trees) r.sizes = {{597}};
      EXPECT_EQ(first_difference(set, r, call, name.ends_with("_cnr")), "") << set.name << " " << name;
    }
  }
}

}  // namespace
