// Every route of the products on vectors of two, and of the bdz variant in every set, against the same sums
// spelled out element by element.
#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <string>

#include "blas/drivers.hpp"
#include "support/gemm_bits.hpp"
#include "support/processors.hpp"
#include "support/sets.hpp"

extern "C" {
// Predicts the exact bits of each product by adding the same terms in the same order as the
// kernels do. Model holds the orders of summation and the routes that choose among them by size,
// transposition, address and available memory; subjects pairs each product with its route. The
// tests hand both to same_bits, or compare bits themselves. A different grouping, a changed
// threshold or a sum started from 0 instead of C can change the last bit, so a change to a
// kernel's order or block depth needs the same change here.
extern void* (*tervam_malloc)(std::size_t);
int jorv_blas_brak_dgemm_get_kernel(int index, GemmDescriptor& desc);
}

namespace {

// Whatever maker the build is tuned for: on the processors of others `def` hands over to their own products.
[[maybe_unused]] const char* const tuned_for_all = serv::processor->tuned_vendor = "";

// --- the sums ---

// After `lead` terms, those of whole steps go in turn to 2, 4 or 8 parts. A lead below 0 means none do.
struct Split {
  // `parts` is the number of running sums, and `step` the number of terms that must be there in
  // full before they are dealt out.
  int parts, step;
};
constexpr Split shared{2, 2}, first{4, 8}, second{2, 8}, lone{8, 8};
// Five terms under `shared` give (p0 + p2) + (p1 + p3), then + p4. With a lead of 1 the first term
// stays in part 0: (p0 + p1 + p3) + (p2 + p4). If there is no whole step, the terms are added one
// after the other. Parts not in use are 0 and leave the sum as it is.
double split_sum(const Products& p, Split how, idx lead = 0) {
  const idx k = p.size(), whole = (k - lead) / how.step * how.step;
  if (lead < 0 || whole <= 0) return in_turn(0, p);
  double r[8]{in_turn(0, p, 0, lead)};
  for (idx t = 0; t < whole; ++t) r[t % how.parts] += p[lead + t];
  return in_turn(((r[0] + r[2]) + (r[4] + r[6])) + ((r[1] + r[3]) + (r[5] + r[7])), p, lead + whole);
}

struct Model {
  bool aligned;  // some sums follow the addresses

  // Counts the terms before a 16-byte boundary: 0 on it, 1 when p is 8 bytes off. An address that
  // is not even a multiple of 8 gives -1, and split_sum then does not split.
  idx lead(const double* p) const { return !aligned ? 0 : phase(p, 8) ? -1 : phase(p, 16) / 8; }

  // `paired`: the orders of columns that are taken in pairs.
  double dot(const GemmCall& g, bool paired, idx i, idx j) const {
    const Products p = products(g, i, j);
    const bool has_partner = (i | 1) < g.m, in_pair = paired && (j | 1) < g.n;
    const Split of_row = !has_partner ? lone : i % 2 ? second : first;
    // The address of the pair's second column decides for both rows, so i | 1 is used where a
    // partner exists.
    const idx row_lead = lead(g.a.from(1, (has_partner ? i | 1 : i) + 1).p);
    if (g.tb == NoTrans && in_pair)
      return split_sum(p, has_partner ? shared : j % 2 ? second : first, row_lead);
    if (g.tb == NoTrans) return split_sum(p, i < g.m / 4 * 4 ? shared : of_row, lead(g.b.from(1, j + 1).p));
    if (!paired) return g.beta == 0 ? in_turn(0, p) : split_sum(p, of_row, row_lead);
    Products groups;
    // Each four terms are first added up in turn, and these sums are then split. For k = 10 that
    // makes two groups, with terms 8 and 9 added at the end; `first` needs 8 groups, so it splits
    // only from 32 terms on.
    for (idx l = 0; l + 4 <= g.k; l += 4) groups.push_back(in_turn(p[l], p, l + 1, l + 4));
    return in_turn(split_sum(groups, in_pair ? shared : first), p, g.k / 4 * 4);
  }
  void unblocked(const GemmCall& g, bool paired = false) const {
    if (g.ta == Trans)
      return each_element(g, [&](idx i, idx j, double& c) {
        const double sum = g.alpha * dot(g, paired, i, j);
        // With beta 0 C is not read, so whatever it held cannot get into the result.
        c = g.beta == 0 ? sum : g.beta * c + sum;
      });
    // Without transposition the products go straight into C, so it must be scaled before the first
    // one is added.
    scale(g);
    each_element(g, [&](idx i, idx j, double& c) {
      const Products p = products(g, i, j, 1, g.alpha);
      idx l = 0;
      // In this one case eight terms go in as two fours: c plus the first four, plus the sum of
      // the last four. With k = 10 the last two terms then follow one at a time.
      if (i == 0 && g.m >= 3 && lead(g.c.from(1, j + 1).p) == 1 && !(paired && (j | 1) < g.n))
        for (; l + 8 <= g.k; l += 8) c = in_turn(c, p, l, l + 4) + in_turn(p[l + 4], p, l + 5, l + 8);
      c = in_turn(c, p, l);
    });
  }

  static void tiles(const GemmCall& g) {
    // The sum starts from 0 and reaches C in one addition, unlike in unblocked, where each term is
    // added to C itself.
    each_element(g, [&](idx i, idx j, double& c) { c += in_turn(0, products(g, i, j, g.alpha)); });
  }
  static void fused_tiles(const GemmCall& g) {
    each_element(g, [&](idx i, idx j, double& c) {
      // alpha * a is rounded first; its product with b is then added to C with a single rounding.
      for (idx l = 0; l < g.k; ++l) c = std::fma(g.alpha * a_at(g, i, l), b_at(g, l, j), c);
      // Adding 0 changes only a -0, which becomes +0.
      if (g.k % 2) c += 0;
    });
  }
  // The rows left over below the whole tiles. Columns go in fours as long as four are there, and
  // each column after them is summed by the number of rows left.
  void edge(const GemmCall& g, bool packed_b) const {
    each_element(g, [&](idx i, idx j, double& c) {
      Products p = products(g, i, j, g.alpha);
      // A packed B is padded with zeros to a multiple of 4 steps. These count as terms: k = 5
      // becomes 8, enough for a whole step of 8 that five terms would not fill.
      if (packed_b) p.resize(round_up(g.k, 4));
      const bool grouped = (j | 3) < g.n;
      const Split how = grouped ? shared : g.m == 1 ? lone : g.m == 2 && i == 0 ? first : second;
      c += split_sum(p, how, packed_b || g.tb == Trans ? 0 : lead(g.b.from(1, (grouped ? j | 3 : j) + 1).p));
    });
  }

  // --- the routes ---

  static void blocks(const GemmCall& g, idx kb, idx rows, const Route& tiles, const Route& rest) {
    // C must be scaled before this, since every block of steps only adds to it.
    for (idx l = 0; l < g.k; l += kb) {
      const GemmCall block = added(g).steps(l, std::min(kb, g.k - l));
      tiles(block.rows(0, g.m / rows * rows));
      rest(block.rows(g.m / rows * rows, g.m % rows));
    }
  }
  static idx depth(idx k, idx full, idx unit) {
    // A depth between one and two full blocks is halved, so that no thin block remains: k = 300
    // with full 256 and unit 4 gives 152 and then 148 steps.
    return k > full && k < 2 * full ? round_up(k / 2, unit) : full;
  }

  struct Frame {
    // The least m, n and k for tiles; below any of them the whole product is unblocked.
    std::array<idx, 3> least;
    idx rows, columns, kb;
    Route tiles = Model::tiles;
  };
  void frame(const GemmCall& g, const Frame& f, decltype(&blas::dgemv) gemv, bool memory) const {
    scale(g);
    if (g.k == 0) return;
    // Whole tiles of columns go through blocks and the rest through gemv, one column at a time.
    // With `columns` 1 nothing is left over, so gemv may be null.
    const idx n = g.n / f.columns * f.columns;
    if (g.m < f.least[0] || g.n < f.least[1] || g.k < f.least[2] || !memory) return unblocked(added(g));
    blocks(g.columns(0, n), f.kb, f.rows, f.tiles, [&](const GemmCall& rest) { unblocked(rest); });
    for (idx j = n + 1; j <= g.n; ++j)
      gemv(g.ta, g.ta == NoTrans ? g.m : g.k, g.ta == NoTrans ? g.k : g.m, g.alpha, g.a,
           g.tb == NoTrans ? g.b.down(1, j) : g.b.right(j, 1), 1, g.c.down(1, j));
  }
  void tolv(const GemmCall& g, bool memory) const {
    if (g.k == 0) return scale(g);
    if (g.m < 3 || g.n < 3 || g.k < 3 || !memory) return unblocked(g);
    scale(g);
    // The last block of steps comes first, which changes the order in which C is rounded. For k =
    // 300, steps 224 to 299 go first, then 0 to 111 and 112 to 223; k = 200 is cut into two blocks
    // of 100.
    const idx kb = g.k > 112 && g.k <= 224 ? g.k / 8 * 4 : 112, last = g.k % kb ? g.k % kb : kb;
    tiles(g.steps(g.k - last, last));
    for (idx l = 0; l < g.k - last; l += kb) tiles(g.steps(l, kb));
  }
  void edged(const GemmCall& g, idx mr, idx kb, bool packed_b) const {
    scale(g);
    blocks(g, kb, mr, tiles, [&](const GemmCall& rest) { edge(rest, packed_b); });
  }
  void with_descriptor(const GemmCall& g, idx mr, idx nr, bool memory) const {
    if (g.k == 0) return scale(g);
    if (g.m <= 10 && g.n <= 10 && g.k >= 1 && g.k <= 10 && g.beta == 1)
      return each_element(g, [&](idx i, idx j, double& c) {
        const Products p = products(g, i, j, 1, g.k == 1 ? g.alpha : 1);
        // With k = 1 alpha is already in the product. Otherwise a factor other than 1 is applied
        // to the finished sum, which starts from the first product and not from 0.
        c = g.alpha == 1 || g.k == 1 ? in_turn(c, p) : c + g.alpha * in_turn(p[0], p, 1);
      });
    if (g.m < 4 || g.n < nr || g.k < 4 || !memory) return scale(g), unblocked(added(g), true);
    const idx kb = depth(g.k, 256, 4);
    // B counts as packed for tiles of two rows, or when one block of it has more than 524288
    // elements.
    edged(g, mr, kb, mr == 2 || std::min(g.k, kb) * g.n > 524288);
  }
};

// --- the comparison ---

struct Subject {
  std::string name;
  Route product;
  std::function<void(const GemmCall&, bool memory)> model;
  const char* report = "xdgemm1089";
};
std::vector<Subject> subjects() {
  std::vector<Subject> all;
  // The model of bdz rounds as a fused multiply-add does, so those products are compared only
  // where the processor has one.
  const bool fuses = __builtin_cpu_supports("fma") || __builtin_cpu_supports("fma4");
  for (const KernelSet& set : kernel_sets()) {
    const std::string name = set.name;
    if (name.starts_with("avx")) continue;
    const Model model{name != "cnr_def" && name != "brak3"};
    const auto gemv = name == "cnr_def" ? blas::dgemv : set.level2.xdgemv;
    // `cuts` is called for each product, since the block depth, and for some routes the least
    // sizes, depend on its n and k.
    const auto frame = [&](const char* suffix, auto xdgemm, auto cuts) {
      all.push_back(
          {name + suffix, by(xdgemm), [=](auto& g, bool memory) { model.frame(g, cuts(g), gemv, memory); }});
    };
    using F = Model::Frame;
    for (const idx full : {256, 80})
      if (fuses)
        frame(full == 80 ? " hi_thr_bdz" : " bdz",
              full == 80 ? set.gemm.xdgemm_hi_thr_bdz : set.gemm.xdgemm_bdz,
              [=](auto& g) { return F{{12, 4, 2}, 12, 4, Model::depth(g.k, full, 2), Model::fused_tiles}; });
    if (name == "tolv") {
      all.push_back({name, by(set.gemm.xdgemm), [=](auto& g, bool memory) { model.tolv(g, memory); }});
    } else if (name == "brak" || name == "brak3") {
      const idx mr = name == "brak" ? 4 : 2;
      all.push_back({name, by(set.gemm.xdgemm),
                     [=](auto& g, bool memory) { model.with_descriptor(g, mr, 16 / mr, memory); },
                     "xgemm1089"});
    } else {
      frame("", set.gemm.xdgemm,
            [](auto& g) { return F{{2, 2, 2}, 2, 4, g.k > 128 && g.k <= 256 ? g.k / 8 * 4 : 128}; });
      frame(" 1_1_brc", set.gemm.xdgemm1_1_brc,
            [](auto& g) { return F{{2, 4, 4}, 1, 1, Model::depth(g.k, 256, 4)}; });
      frame(" 0_brc", set.gemm.xdgemm0_brc, [](auto& g) {
        // Above 32768 elements of B, n and k capped, each least size grows by one: n = k = 200
        // gives 40000 and needs m >= 3, n >= 5 and k >= 5.
        const idx more = std::min<idx>(g.n, 5000) * std::min<idx>(g.k, 256) > 32768;
        return F{{2 + more, 4 + more, 4 + more}, 4, 1, Model::depth(g.k, 256, 4)};
      });
    }
  }
  return all;
}

TEST(GemmFrames, EveryElementHasItsSetsBits) {
  std::vector<Size> sizes{{4, 4, 4},     {8, 8, 8},      {16, 16, 16},  {10, 10, 10},  {6, 12, 17},
                          {531, 7, 131}, {263, 37, 300}, {3, 131, 260}, {2, 130, 257}, {70, 3, 75},
                          {69, 7, 100},  {3, 70, 75},    {3, 3, 8200},  {2, 11, 1100}, {4, 8200, 4},
                          {25, 9, 600},  {13, 9, 225},   {27, 14, 113}, {1, 4101, 7},  {1, 531, 29},
                          {2, 1031, 14}, {3, 17, 8}};
  constexpr idx depths[]{0, 1, 2, 3, 4, 5, 7, 8, 9, 10, 13, 16, 17, 35, 44, 103, 129};
  // The counter moves on by 15 for each m, and 15 and 17 have no common factor, so every n meets
  // all 17 depths within 17 rows.
  for (idx m = 1, d = 0; m <= 19; ++m)
    for (idx n = 1; n <= 15; ++n) sizes.push_back({m, n, depths[++d % 17]});
  // A lone tile has routes of its own; each repeat draws other factors.
  for (idx k = 3; k <= 8; ++k) sizes.insert(sizes.end(), 4, {4, 4, k});
  int turn = 0;
  for (const Subject& s : subjects())
    for (const Size size : sizes)
      for (int letters = 0; letters < 4; ++letters)
        ASSERT_TRUE(same_bits(size, turn++, s.product, [&](auto& g) { s.model(g, true); })) << s.name;
}

// A few rows or columns, with operands in the second cache and beyond it, and a few steps.
TEST(GemmFrames, StreamingChangesNoBit) {
  std::vector<Size> sizes{{2, 2101, 45}, {2101, 3, 45}, {3, 37, 2101},
                          {37, 2, 2101}, {2101, 9, 2},  {45, 7, 3}};
  for (idx few = 3; few <= 7; ++few)
    sizes.insert(sizes.end(), {{few, 599, 449 + few}, {599, few, 449 + few}});
  int turn = 0;
  for (const Subject& s : subjects())
    for (const Size size : sizes)
      for (int letters = 0; letters < 4 && !s.name.ends_with("bdz"); ++letters)
        ASSERT_TRUE(same_bits(size, turn++, s.product, [&](auto& g) { s.model(g, true); })) << s.name;
}

// The versions of xdgemm_par differ in the last rows, by what they do to B. So does xdgemm of brak, by size.
TEST(GemmFrames, TheLastRowsFollowTheFormOfB) {
  int turn = 0;
  for (const KernelSet& set : kernel_sets())
    for (const int line : {0, 1}) {
      const std::string name = set.name;
      if (name != "brak" && name != "brak3") continue;
      const Model model{name == "brak"};
      for (const int version : {2, 4, 8, 16, 32, 64})
        for (int round = 0; round < 48; ++round, ++turn) {
          GemmDescriptor desc;
          set.gemm.dgemm_zero_desc(desc), set.gemm.dgemm_get_optimal_kernel(desc);
          if (name == "brak") jorv_blas_brak_dgemm_get_kernel(line, desc);
          const auto product = [&](GemmCall g) {
            // The size of one packed panel. The buffers have room for a panel per row or column,
            // more than needed, and NaN in the rest.
            const idx lda = desc.mr * round_up(g.k, 4), ldb = desc.nr * round_up(g.k, 4);
            std::vector<double> a(g.m * lda, NAN), b(g.n * ldb, NAN);
            (g.ta == NoTrans ? desc.copyan : desc.copyat)(g.m, g.k, g.a.p, g.a.ld, a.data(), lda, &g.alpha);
            (g.tb == NoTrans ? desc.copybn : desc.copybt)(g.k, g.n, g.b.p, g.b.ld, b.data(), ldb, nullptr);
            if (version & (8 | 16 | 64)) g.a = {a.data(), lda};
            if (version & (32 | 64)) g.b = {b.data(), ldb};
            // Version 64 gets a C that is already scaled, together with beta 1.
            if (version == 64) scale(g), g.beta = 1;
            set.gemm.xdgemm_par(g.ta, g.tb, g.m, g.n, g.k, g.alpha, g.a, g.b, g.beta, g.c, version, desc);
          };
          // Versions 4 and 16 use B as it lies, so the last rows follow its addresses; in the
          // others B is packed and its padding counts.
          const auto expected = [&](auto& g) { model.edged(g, desc.mr, 256, version != 4 && version != 16); };
          ASSERT_TRUE(same_bits({13 + round % 3, 9 + round % 7, 5 + round % 19}, turn, product, expected))
              << name << " version " << version;
        }
    }
  // The limit of 524288 lies between these two sizes: 255 * 2056 = 524280 leaves B as it is, 255 *
  // 2057 = 524535 packs it.
  for (const Subject& s : subjects())
    for (const idx n : {2056, 2057})
      if (s.name == "brak")
        ASSERT_TRUE(same_bits({5, n, 255}, 0, s.product, [&](auto& g) { s.model(g, true); }));
}

std::string reports;

TEST(GemmFrames, WithoutMemoryTheWholeProductIsUnblocked) {
  // The handler only appends to the global `reports`, as a lambda without captures.
  const auto handler = serv::set_xerbla([](const char* name, const int* code, int length) {
    reports += std::string(name, length) + std::to_string(*code);
  });
  int turn = 0;
  for (const Subject& s : subjects())
    for (int round = 0; round < 8; ++round) {
      const auto refused = [&](const GemmCall& g) {
        // Buffers kept from earlier products would serve this one without a call to malloc, so
        // they are released first. The real malloc is put back before any comparison allocates.
        serv::free_buffers();
        const auto malloc = std::exchange(tervam_malloc, [](std::size_t) -> void* { return nullptr; });
        s.product(g);
        tervam_malloc = malloc;
      };
      reports.clear();
      EXPECT_TRUE(same_bits({75, 11, 270}, turn++, refused, [&](auto& g) { s.model(g, false); })) << s.name;
      // Exactly one report per product: the routine's name followed directly by the code 1089.
      EXPECT_EQ(reports, s.report) << s.name;
    }
  serv::set_xerbla(handler);
}

// All products and C are -0.
TEST(GemmFrames, ZerosGetTheirSigns) {
  for (const Subject& s : subjects())
    for (const idx order : {4, 5, 12, 13})
      for (const double alpha : {1., 2.}) {
        // The sign shows where a sum began: -0 added to a C of -0 stays -0, while a sum started
        // from 0 is +0 and turns C into +0.
        const std::vector<double> a(order * order, -0.0), b(order * order, 1);
        const auto result = [&](const Route& route) {
          std::vector<double> c = a;
          route({NoTrans,
                 NoTrans,
                 order,
                 order,
                 order,
                 alpha,
                 {a.data(), order},
                 {b.data(), order},
                 1,
                 {c.data(), order}});
          return bits(c);
        };
        EXPECT_EQ(result(s.product), result([&](auto& g) { s.model(g, true); })) << s.name << ' ' << order;
      }
}

TEST(GemmFrames, TheBaselineSetsHandOverToTheOlderClass) {
  Cpu cpu = cpu_of_code(1);
  cpu.vendor = "AuthenticAMD", cpu.family = 16;
  const UseCpu use(cpu);
  int turn = 0;
  for (const blas::Gemm* gemm : {&blas::def::gemm, &blas::cnr_def::gemm})
    for (const Size size : {Size{3, 5, 5}, {2, 9, 9}, {9, 4, 9}, {9, 9, 4}, {7, 7, 300}}) {
      const Model model{gemm == &blas::def::gemm};
      const auto expected = [&](auto& g) {
        model.frame(g, {{3, 5, 5}, 1, 1, Model::depth(g.k, 256, 4)}, nullptr, true);
      };
      for (int letters = 0; letters < 4; ++letters)
        EXPECT_TRUE(same_bits(size, turn++, by(gemm->xdgemm), expected));
    }
}

}  // namespace
