// The steps of the triangular solves and products as a host calls them: packing, tiles, leaves and levels.
// They give the bits of the whole routine, and stay inside work areas of the least size.
#include <sstream>

#include "support/guarded.hpp"
#include "support/no_memory.hpp"
#include "support/sets.hpp"
#include "support/triangles.hpp"

namespace {

using namespace triangles;
using P = const void*;

// A name has a space on both sides here, so that among() finds whole names: avx is not taken for
// avx2.
const std::string narrow = " brak brak3 ", fours = " avx avx2 ", eights = " avx512_orq ",
                  tiled = narrow + fours + eights;
bool among(const KernelSet& set, const std::string& names) {
  return names.find(" " + std::string(set.name) + " ") != names.npos;
}
template <class F>
void each_set(const std::string& names, F f) {
  for (const KernelSet& set : kernel_sets()) {
    SCOPED_TRACE(set.name);
    if (among(set, names)) f(set);
  }
}

// Pointers go as they are, integers by value.
template <class... A>
void call(const KernelSet& set, const std::string& name, A... arguments) {
  const auto routine = exported<void(A...)>(set, name);
  ASSERT_NE(routine, nullptr) << name;
  routine(arguments...);
}

// Full of NaN, before a page that nobody may touch.
struct Area {
  Guarded memory;
  double* p;

  // A size of 0 occurs: a unit triangle of order 1 packs nothing, and one element more keeps the
  // memory itself from being empty. memory must be declared before p, which points into it.
  explicit Area(idx size) : memory(size + 1), p(memory.hold(std::vector<double>(size, NAN))) {}
};

TEST(TriangularPacked, Layouts) {
  // "ij" is A(i, j), counted from 0, and "/i" the reciprocal of A(i, i). The letters: side, triangle,
  // transposition, diagonal.
  const struct {
    std::string sets, name, letters;
    idx order;
    std::string values;
  } cases[]{
      {fours, "dtrsm_copya_a4", "LLNN", 6,
       "/0 10 /1 20 21 /2 30 31 32 /3  40 41 42 43 /4  50 51 52 53 54 /5"},
      {fours, "dtrsm_copya_a4", "lunn", 8,
       "/7 67 /6 57 56 /5 47 46 45 /4  37 27 17 07 36 26 16 06 35 25 15 05 34 24 14 04  /3 23 /2 13 12 /1 03 "
       "02 01 /0"},
      {fours, "dtrsm_copya_a4_rf", "RLNN", 3, "22 21 11 20 10 00"},
      {fours, "dtrsm_copya_a4_rf", "RUNU", 5, "01 02 12 03 13 23  04 14 24 34"},
      {eights, "dtrsm_copya_a8", "RLTN", 3, "/0 10 /1 20 21 /2"},
      {eights, "dtrsm_copya_a8", "LLNU", 9,
       "10 20 21 30 31 32 40 41 42 43 50 51 52 53 54 60 61 62 63 64 65 70 71 72 73 74 75 76  80 81 82 83 84 "
       "85 86 87"},
      {narrow, "dtrsm_copya", "RUTN", 6,
       "/5 45 35 25 /4 34 24 /3 23 /2  15 05 0 0 14 04 0 0 13 03 0 0 12 02 0 0  /1 01 0 0 /0 0 0 0 0 0"},
      {narrow, "dtrsm_copya", "LLNU", 3, "1 10 20 0 1 21 0 1 0 0"},
      {tiled, "dtrmm_copya", "LLTN", 8,
       "00 0 10 11 20 21 22 0 30 31 32 33  40 41 42 43 50 51 52 53 60 61 62 63 70 71 72 73  "
       "44 0 54 55 64 65 66 0 74 75 76 77"},
      {tiled, "dtrmm_copya", "LLNU", 6, "1 0 54 1 53 43 1 0 52 42 32 1  51 41 31 21 50 40 30 20"},
      {tiled, "dtrmm_copya", "LUNN", 3, ""},
  };
  Matrix a(9, 9);
  // Values tell their place: the word 23 is A(2, 3) = 123, and /3 is 1 / 133.
  const auto element = [](idx i, idx j) { return 100.0 + 10 * i + j; };
  a.fill([&](idx i, idx j) { return element(i - 1, j - 1); });
  for (const auto& t : cases)
    each_set(t.sets, [&](const KernelSet& set) {
      std::vector<double> expected;
      std::istringstream words(t.values);
      for (std::string w; words >> w;) {
        const int i = w.front() - '0', j = w.back() - '0';
        // A word of one character is the number itself, the 0 or 1 that the routine writes as
        // filling or unit diagonal.
        const double value = w.size() == 1 ? i : w[0] == '/' ? 1 / element(j, j) : element(i, j);
        // dtrsm_copya stores a value twice, side by side, which fits registers of two doubles.
        expected.insert(expected.end(), t.name == "dtrsm_copya" ? 2 : 1, value);
      }
      const Area packed(expected.size());
      const char* const l = t.letters.data();
      if (t.name == "dtrmm_copya")
        call(set, t.name, l + 1, l + 2, l + 3, &t.order, a.mat().p, &a.ld, packed.p);
      else call(set, t.name, l, l + 1, l + 2, l + 3, &t.order, a.mat().p, &a.ld, packed.p);
      // What the routine leaves out is still NaN, which equals nothing, so gaps are found too.
      EXPECT_EQ(std::vector(packed.p, packed.p + expected.size()), expected) << t.name << " " << t.letters;
    });
}

struct Problem {
  Letters l;
  idx order, count;
  Matrix a{order, order}, b = right_hand_sides(l, order, count);
  // The transpose of a lower triangle is an upper one, so Lower with Trans counts as upper.
  const bool left = l.side == Left, upper = (l.uplo == Upper) == (l.op == NoTrans);  // of op(A)
  // A lower triangle from the left and an upper one from the right are solved from index 1
  // upwards, the other two from the end.
  const bool rising = left != upper, unit = l.diag == Unit;

  Problem(Letters l, idx order, idx count) : l(l), order(order), count(count) {
    a.fill_triangle(l, [] { return 2 + inexact(); }, [&] { return inexact() / std::sqrt(order); });
    b.fill([](idx, idx) { return inexact(); });
  }
  // What the whole routine makes of B.
  Matrix by(decltype(blas::Level3::xdtrsm) routine, double alpha = 1) {
    Matrix x = b;
    routine(l.side, l.uplo, l.op, l.diag, x.m, x.n, alpha, a.mat(), x.mat());
    return x;
  }
  void pack(const KernelSet& set, const std::string& name, double* to) {
    call(set, name, &l.side, &l.uplo, &l.op, &l.diag, &order, a.mat().p, &a.ld, to);
  }
  // Position p of right-hand side r, both from 0.
  double at(idx p, idx r) {
    // p counts in the order of solving: for order 8 position 0 is index 1 when rising, otherwise
    // 8.
    const idx i = rising ? p + 1 : order - p;
    return left ? b.mat()(i, r + 1) : b.mat()(r + 1, i);
  }
};

// The panel is left with the solution of the last strip.
void check_solve_kernel(const KernelSet& set, Letters l, idx order, idx lanes, idx width, bool divide) {
  Problem t(l, order, 3 * width);
  const idx last = t.rising ? order : 1;
  // The element is subnormal and its quotient huge, so it stands where the solve ends and no other
  // element uses it.
  if (divide) t.a.mat()(last, last) = 0x1.cp-1023;  // so the whole routine divides too
  const Matrix expected = t.by(set.level3.xdtrsm);
  // Just the triangle is packed, without the diagonal if it is unit: 36 or 28 elements for order
  // 8.
  const Area packed(order * (t.unit ? order - 1 : order + 1) / 2), panel(order * width);
  const std::string block = "_a" + std::to_string(lanes), end = divide ? "_rf" : "";
  t.pack(set, "dtrsm_copya" + block + end, packed.p);
  // The kernel is named after the triangle of op(A), as packing has already done the
  // transposition.
  const std::string letters{t.left ? 'l' : 'r', t.upper ? 'u' : 'l', t.unit ? 'u' : 'n'};
  call(set, "dtrsm_ker_" + letters + block + "_b" + std::to_string(width) + end, &order, &t.count, packed.p,
       panel.p, t.b.mat().p, &t.b.ld);
  ASSERT_TRUE(same(t.b, expected)) << "width " << width;
  // B holds the solution by now. The third strip starts at right-hand side 2 * width: with width
  // 8, k = 10 is position 1 of right-hand side 18.
  for (idx k = 0; k < order * width; ++k) ASSERT_EQ(panel.p[k], t.at(k / width, 2 * width + k % width));
}

TEST(TriangularPacked, SolveKernels) {
  each_set(fours + eights, [](const KernelSet& set) {
    const idx lanes = among(set, fours) ? 4 : 8;
    each_case([&](Letters l) {
      for (const idx order : {1, 7, 8, 21, 24})
        for (const idx width : {lanes, 2 * lanes}) {
          // From the left the kernels are given orders that are multiples of the lanes, here 8 and
          // 24; from the right all of the list.
          if (l.side == Left && order % lanes != 0) continue;
          check_solve_kernel(set, l, order, lanes, width, false);
          if (lanes == 4 && l.diag == NonUnit) check_solve_kernel(set, l, order, lanes, width, true);
        }
    });
  });
}

TEST(TriangularPacked, SolveKernelsOnDoubledValues) {
  each_set(narrow, [](const KernelSet& set) {
    each_case([&](Letters l) {
      for (const idx order : {1, 4, 6, 15, 32}) {
        if (l.side == Left && order % 4 != 0) continue;
        Problem t(l, order, 12);
        const Matrix expected = t.by(set.level3.xdtrsm);
        // Order 6 is packed as 8, so the triangle has 36 places, doubled to 8 * 9 = 72. The panels
        // of two groups start 26 apart, 24 for the values and 2 that are skipped.
        const idx all = round_up(order, 4), apart = 4 * order + 2, non_unit = t.unit ? 2 : 1;
        const Area packed(all * (all + 1)), panels(2 * apart + 4 * order);
        t.pack(set, "dtrsm_copya", packed.p);
        if (t.unit) packed.p[0] = packed.p[1] = NAN;
        // A falling solve starts at the far end: in the last row from the left, and from the right
        // in the last column at row 11, the first of the last pair of rows.
        const DMat b = t.b.mat(), first = t.rising ? b : t.left ? b.from(order, 1) : b.from(11, order);
        call(set, std::string("dtrsm_") + (t.left ? 'l' : 'r') + (t.rising ? 'l' : 'u'), &t.b.m, &t.b.n,
             packed.p, panels.p, &apart, first.p, &b.ld, &non_unit);
        ASSERT_TRUE(same(t.b, expected));
        // Three groups of four right-hand sides. A falling solve from the right takes pairs from
        // the end but keeps the order within a pair: r = 0, 1, 2, 3 are 10, 11, 8, 9.
        for (idx p = 0; p < order; ++p)
          for (idx r = 0; r < 12; ++r)
            ASSERT_EQ(panels.p[r / 4 * apart + 4 * p + r % 4],
                      t.at(p, t.left || t.rising ? r : (11 - r) ^ 1));
      }
    });
  });
}

// The last columns, which fill no group of four, stay as they are.
TEST(TriangularPacked, ProductKernels) {
  each_set(tiled, [](const KernelSet& set) {
    each_case([&](Letters l) {
      for (const idx order : {12, 16, 64}) {
        if (l.side == Right) return;
        Problem t(l, order, 31);
        Matrix expected = t.b;
        set.level3.xdtrmm(Left, l.uplo, l.op, l.diag, order, 28, 1, t.a.mat(), expected.mat());
        const Area packed(order * (order + 2) / 2), panel(8 * order);
        call(set, "dtrmm_copya", &l.uplo, &l.op, &l.diag, &order, t.a.mat().p, &t.a.ld, packed.p);
        // These places are filling in the first group of four and, for a unit diagonal, two of its
        // ones. The kernel must not let them reach the result.
        packed.p[1] = packed.p[7] = NAN;
        if (t.unit) packed.p[0] = packed.p[6] = NAN;
        const idx unit = t.unit ? -1 : 0;
        // The product overwrites B, so it starts where a row needs none that is finished: at the
        // top for an upper op(A), which takes rows below, and at the bottom for a lower one.
        call(set, t.upper ? "dtrmm_lu" : "dtrmm_ll", &order, &t.count, packed.p, panel.p,
             &t.b.mat()(t.upper ? 1 : order, 1), &t.b.ld, &unit);
        ASSERT_TRUE(same(t.b, expected));
      }
    });
  });
}

// The levels that the whole routine has at this order, as orders of diagonal blocks and a number of
// right-hand sides.
struct Levels {
  std::string sets, stem, sides;
  // A record, word by word: rows, columns, the flag for rows of A, the packed triangle, the panel (w).
  std::string record;
  idx order;
  std::vector<idx> blocks;
  idx count;
};
const Levels levels[]{
    {" brak ", "dtrsm", "LR", "rcfpw.", 171, {128, 32}, 512},
    {" brak3 ", "dtrsm", "LR", "rc.p.w...", 171, {128, 32}, 512},
    {" avx ", "dtrsm", "LR", "rcfpw.", 301, {128, 128}, 512},
    {" avx2 ", "dtrsm", "LR", "rcpw", 301, {128, 128}, 512},
    {" avx2 ", "dtrsm", "R", "rcpw", 515, {128, 32}, 512},
    {eights, "dtrsm", "LR", "rcpw.", 301, {128, 128}, 512},
    {" brak3 ", "dtrmm", "L", "rcfp...w.", 279, {256, 128, 64}, 1000},
    {" brak3 ", "dtrmm", "R", "rcf......", 279, {256, 64, 16}, -1},
    {" avx ", "dtrmm", "L", "rcfp.w.", 279, {256, 128, 64}, 1000},
    {" avx ", "dtrmm", "R", "rcf....", 279, {256, 64, 16}, -1},
    {" avx2 ", "dtrmm", "L", "rcpw", 279, {256, 128, 64}, 1000},
    {" avx2 ", "dtrmm", "R", "rc..", 279, {256, 64, 16}, -1},
    {eights, "dtrmm", "L", "rcp.w", 279, {256, 128, 64}, 1000},
    {eights, "dtrmm", "R", "rc...", 279, {256, 64, 16}, -1},
};

// `serve`: a block is added to all that need it, as in the whole routine. Otherwise it collects its terms.
void call_level(const KernelSet& set, const Levels& plan, Problem& t, const std::string& end, idx level,
                double alpha, bool serve = true) {
  const idx leaf = plan.blocks.back(), last = plan.blocks.size() - 1;
  const bool solve = plan.stem == "dtrsm", doubled = among(set, narrow);
  // A leaf of 64 packs 64 * 66 / 2 = 2112 elements for a product, as the groups of four carry
  // filling. A doubled leaf of 32 takes 32 * 33 = 1056 for a solve.
  const Area packed(!solve ? leaf * (leaf + 2) / 2 : leaf * (leaf + 1) / (doubled ? 1 : 2));
  const Area panel(leaf * (solve && doubled ? 4 : solve && among(set, eights) ? 16 : 8));
  // The records lie one after another. From the left a block limits the rows and count the
  // columns, from the right it is the other way round. Words that no letter claims get 1, and
  // addresses travel as integers.
  std::vector<idx> records;
  for (const idx block : plan.blocks)
    for (const char word : plan.record)
      records.push_back(word == 'r'   ? (t.left ? block : plan.count)
                        : word == 'c' ? (t.left ? plan.count : block)
                        : word == 'f' ? serve == (t.left == (t.l.op == Trans))
                        : word == 'p' ? idx(packed.p)
                        : word == 'w' ? idx(panel.p)
                                      : 1);
  const char upper = t.l.uplo == Upper, plain = t.l.op == NoTrans, transposed = !plain;
  call(set, plan.stem + (t.left ? "_left" : "_right") + end, &upper, &plain, &transposed, &t.l.diag, &t.b.m,
       &t.b.n, &alpha, t.a.mat().p, &t.a.ld, t.b.mat().p, &t.b.ld, level, &last, records.data(), P{});
}

template <class F>
void each_plan(F f) {
  for (const Levels& plan : levels)
    each_set(plan.sets, [&](const KernelSet& set) {
      SCOPED_TRACE(plan.stem);
      const bool solve = plan.stem == "dtrsm";
      // Solves and products from the left run with alpha 1 here, products from the right with 0.3.
      each_case([&](Letters l) {
        if (plan.sides.find(l.side) != std::string::npos)
          f(set, plan, l, solve ? set.level3.xdtrsm : set.level3.xdtrmm, solve || l.side == Left ? 1 : 0.3);
      });
    });
}

TEST(TriangularPacked, LevelsAndLeaves) {
  each_plan([](const KernelSet& set, const Levels& plan, Letters l, auto whole, double alpha) {
    Problem t(l, plan.order, 29);
    const Matrix expected = t.by(whole, alpha);
    call_level(set, plan, t, "", 0, alpha);
    ASSERT_TRUE(same(t.b, expected));
    for (const idx order : {plan.blocks.back() - 1, plan.blocks.back()}) {
      Problem leaf(l, order, 29);
      const Matrix expected = leaf.by(whole, alpha);
      // Made after the whole routine has run, which may need memory. The leaf then has to do with
      // the areas in its record.
      const NoMemory refusal;
      call_level(set, plan, leaf, "_ker", plan.blocks.size() - 1, alpha);
      ASSERT_TRUE(same(leaf.b, expected));
    }
  });
}

// Three blocks: the last one takes the first two in one matrix product.
TEST(TriangularPacked, BlocksThatCollect) {
  each_plan([](const KernelSet& set, Levels plan, Letters l, auto whole, double alpha) {
    if (plan.record.find('f') == std::string::npos) return;
    constexpr idx block = 12, count = 9;
    const bool solve = plan.stem == "dtrsm";
    Problem t(l, 3 * block, count);
    Matrix expected = t.b;
    const CMat a = t.a.mat();
    const auto part = [&](idx i) { return t.left ? expected.mat().from(i, 1) : expected.mat().from(1, i); };
    // A solve first subtracts the k finished rows or columns and then solves its block. A product
    // goes the other way, from k = 24 down to 0: it multiplies its block first and then adds those
    // that are still unmultiplied.
    for (idx step = 0; step < 3; ++step) {
      // With k = 12 the block is the middle one, i = 13, in both directions; with k = 0 it starts
      // at 1 when rising and at 25 otherwise.
      const idx k = (solve ? step : 2 - step) * block, i = t.rising ? k + 1 : 2 * block - k + 1;
      const idx from = t.rising ? 1 : i + block, m = t.left ? block : count, n = t.left ? count : block;
      const CMat terms = t.left == (l.op == NoTrans) ? a.from(i, from) : a.from(from, i);
      const double factor = solve ? -1 : alpha;
      if (!solve) whole(l.side, l.uplo, l.op, l.diag, m, n, alpha, a.from(i, i), part(i));
      if (k > 0 && t.left) set.gemm.xdgemm(l.op, NoTrans, m, n, k, factor, terms, part(from), 1, part(i));
      if (k > 0 && !t.left) set.gemm.xdgemm(NoTrans, l.op, m, n, k, factor, part(from), terms, 1, part(i));
      if (solve) whole(l.side, l.uplo, l.op, l.diag, m, n, alpha, a.from(i, i), part(i));
    }
    // With one level of 12 and the flag turned, the routine itself has to gather the terms in this
    // way.
    plan.blocks = {block};
    call_level(set, plan, t, "", 0, alpha, false);
    ASSERT_TRUE(same(t.b, expected));
  });
}

TEST(TriangularPacked, ProductsWithFixedLevels) {
  each_set(" brak ", [](const KernelSet& set) {
    each_case([&](Letters l) {
      Problem t(l, l.side == Left ? 203 : 127, 15);
      const double alpha = t.left ? 1 : 0.3;
      const Matrix expected = t.by(set.level3.xdtrmm, alpha);
      const std::string letters{t.left ? 'l' : 'r', l.uplo == Upper ? 'u' : 'l', l.op == Trans ? 't' : 'n'};
      const std::string name = "dtrmm_" + letters + "_r";
      // Work for a leaf of 64: 64 * 66 / 2 = 2112 packed, and 8 * 64 = 512 for the panel.
      const Area packed(2112), panel(512);
      const DMat a = t.a.mat(), b = t.b.mat();
      if (t.left) call(set, name, &l.diag, &t.b.m, &t.b.n, a.p, &a.ld, b.p, &b.ld, packed.p, P{}, panel.p);
      else call(set, name, &l.diag, &t.b.m, &t.b.n, &alpha, a.p, &a.ld, b.p, &b.ld, P{});
      ASSERT_TRUE(same(t.b, expected));
    });
  });
}

}  // namespace
