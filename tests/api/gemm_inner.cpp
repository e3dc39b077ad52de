// The inner names of the matrix products: layouts, kernels and work blocks.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "base/views.hpp"
#include "support/data.hpp"
#include "support/placed.hpp"
#include "support/set_names.hpp"
#include "support/system.hpp"

namespace {

using Values = std::vector<double>;
using Names = std::vector<std::string>;

// Runs the internal packers, kernels, drivers and work block routines of the processor sets, found
// by symbol name, against plain loops. `packed` gives the expected panels and also feeds the
// kernels, so a kernel is tested without relying on a packer. `product` gives the expected C, with
// old_c as its start. The operands are small integers, so results are exact and compare with ==,
// while packed buffers compare by bits because they hold NaN and signed zeros.
const Names baseline{"def", "cnr_def"};
// Goes where a routine is expected to leave a pointer argument alone; being null, it would make a
// read through it fail.
constexpr void* unread = nullptr;

// The function type is built from the arguments as passed, so the compiler can't check them
// against the routine: `ld` and `&ld` both compile, and the call site must choose the one that the
// routine takes.
template <class... Arguments>
void call(const std::string& set, const std::string& name, Arguments... arguments) {
  void* const routine = symbol("jorv_blas_" + set + "_" + name);
  // This leaves `call` alone, not the test, so the caller goes on and compares outputs that were
  // never written.
  ASSERT_NE(routine, nullptr) << set << ' ' << name;
  reinterpret_cast<void (*)(Arguments...)>(routine)(arguments...);
}

// Square operands of small integers, each beside its transpose. Products take their first m, n and k lines.
const idx ld = 24;
// Packing A multiplies alpha into the panels, so kernels that get packed A take no alpha. B is
// packed as it is.
const double alpha = -2;
Values transposed(const Values& x) {
  Values t(x.size());
  // For example, t[1], row 1 of column 0, comes from x[24], row 0 of column 1.
  for (idx i = 0; i < ld * ld; ++i) t[i] = x[i / ld + i % ld * ld];
  return t;
}
// The order matters: `at` and `bt` are computed from `a` and `b` during initialization.
const Values a = integers(ld * ld, 1), b = integers(ld * ld, 2), at = transposed(a), bt = transposed(b);
const Values old_c = integers(ld * ld, 3);

// Elements outside m x n keep their old values, so comparing the whole of C also shows writes
// beyond the block. With k = 0 only the scaling by beta remains.
Values product(idx m, idx n, idx k, double beta) {
  Values c = old_c;
  for (idx j = 0; j < n; ++j)
    for (idx i = 0; i < m; ++i) {
      c[i + j * ld] *= beta;
      for (idx l = 0; l < k; ++l) c[i + j * ld] += alpha * a[i + l * ld] * b[l + j * ld];
    }
  return c;
}

// The packed form of `lines` rows of alpha A or columns of B: panels of these widths, one after the other or
// `stride` apart. NaN stands where nothing is written.
struct Layout {
  idx lines;
  // Their sum may differ from `lines`. If it is smaller, the last lines are not packed: `pairs`
  // takes 4 of 5. If it is larger, the last panel is filled up with `beside`.
  std::vector<idx> widths;
  // A depth beyond k is padded with zeros. A stride of 0 means that the next panel follows at
  // once.
  idx depth, stride = 0;
  double beside = 0;  // where a panel has no line
};
constexpr idx k = 5;
Values packed(bool of_a, const Layout& layout) {
  Values p(1000, NAN);
  idx line = 0, start = 0;
  for (const idx width : layout.widths) {
    for (idx l = 0; l < layout.depth; ++l)
      for (idx i = line; i < line + width; ++i)
        p[start + l * width + i - line] = l >= k              ? 0
                                          : i >= layout.lines ? layout.beside
                                          : of_a              ? alpha * a[i + l * ld]
                                                              : b[l + i * ld];
    // In `fours` a panel fills 32 values and the next starts at 40, so p[32] to p[39] stay NaN and
    // show whether a packer writes into the gap.
    line += width, start += layout.stride ? layout.stride : width * layout.depth;
  }
  return p;
}
const Layout pairs{5, {2, 2}, 8}, twelves{22, {12, 8}, 8}, fours{7, {4, 4}, 8, 40},
    whole_fours{7, {4}, 8, 40};
// The -0.0 is what an alpha of -2 makes of a zero, and a comparison by bits tells it from 0.
const Layout compact{7, {4, 3}, 8, 40}, tolv_a{5, {4, 2}, 8, 0, -0.0}, tolv_b{7, {4, 3}, 8};
const Layout bdz_a{24, {12, 12}, 6}, bdz_b{8, {4, 4}, 6};

TEST(GemmInner, PackersWriteTheirLayouts) {
  const struct {
    Names sets;
    std::string name;  // the operand, then the suffix behind n or t
    Layout layout;
  } cases[]{
      {baseline, "a", pairs},
      {baseline, "b", twelves},
      {baseline, "b", {16, {12, 4}, 8}},
      {baseline, "a_1_brc", fours},
      {baseline, "a_0_brc", whole_fours},
      {baseline, "b_brc", compact},
      {{"tolv"}, "a", tolv_a},
      {{"tolv"}, "a", {7, {4, 4}, 8, 0, -0.0}},
      {{"tolv"}, "b", tolv_b},
      {{"brak"}, "b_0", compact},
      {{"brak"}, "b_1", compact},
      {all_sets, "a_bdz", bdz_a},
      {all_sets, "b_bdz", bdz_b},
  };
  for (const auto& [sets, name, layout] : cases)
    for (const std::string& set : runnable(sets))
      for (const char letter : {'n', 't'}) {
        const bool of_a = name[0] == 'a';
        // For example, "a_1_brc" with 'n' gives dgemm_copyan_1_brc.
        const std::string routine = std::string("dgemm_copy") + name[0] + letter + name.substr(1);
        // The 't' routine reads the transposed matrix, so both letters must produce the same
        // panels. The sizes below are those after the transposition and don't change with the
        // letter.
        const double* source = (of_a ? (letter == 'n' ? a : at) : (letter == 'n' ? b : bt)).data();
        const idx *rows = of_a ? &layout.lines : &k, *columns = of_a ? &k : &layout.lines;
        Values p(1000, NAN);
        // Routines for panels at a stride take it by pointer between the destination and alpha.
        if (layout.stride)
          call(set, routine, rows, columns, source, &ld, p.data(), &layout.stride, of_a ? &alpha : nullptr);
        else call(set, routine, rows, columns, source, &ld, p.data(), of_a ? &alpha : nullptr);
        EXPECT_EQ(bits(p), bits(packed(of_a, layout))) << set << ' ' << routine;
      }
  for (const char* routine : {"dgemm_copyan_ker0", "dgemm_copyan_ovk_ker0"})
    for (const std::string& set : runnable({"brak"})) {
      // whole_fours has 7 lines but a single panel of 4, so it also describes a packing of just
      // these 4 rows.
      const idx m = 4;
      Values p(1000, NAN);
      call(set, routine, &m, &k, a.data(), &ld, p.data(), &whole_fours.stride, &alpha);
      EXPECT_EQ(bits(p), bits(packed(true, whole_fours))) << routine;
    }
}

TEST(GemmInner, KernelsMultiplyPackedBlocks) {
  const idx padded = 8;
  // `run` gets a function that already knows the set and the routine, and a fresh C for each set
  // that can run here.
  const auto expect = [](const std::string& set, const std::string& name, const Values& expected, auto run) {
    for (const std::string& here : runnable({set})) {
      Values c = old_c;
      run([&](auto... arguments) { call(here, "dgemm_" + name, arguments...); }, c.data());
      EXPECT_EQ(c, expected) << set << ' ' << name;
    }
  };
  // Those with the 14 arguments of a product and a work area. Without a layout, B is the caller's own.
  const auto member = [&](const std::string& set, const std::string& name, idx m, idx rows,
                          const Layout& of_a, const Layout* of_b, double beta) {
    const idx n = 7;
    const Values pa = packed(true, of_a), pb = of_b ? packed(false, *of_b) : bt;
    // A packed B is walked to its padded depth, where the zeros add nothing. The caller's own B
    // has no such padding, so the depth is k; it is passed transposed, and "c" equals "t" for real
    // numbers.
    expect(set, name, product(rows, n, k, beta), [&](auto f, double* c) {
      alignas(16) double work[200];
      f(unread, of_b ? nullptr : "c", &m, &n, of_b ? &padded : &k, unread, pa.data(), &of_a.stride, pb.data(),
        of_b ? &of_b->stride : &ld, unread, c, &ld, &work[0]);
    });
  };

  for (const std::string& set : baseline) {
    // These are the 4 rows that `pairs` covers and the 20 columns that `twelves` covers.
    const idx m = 4, n = 20;
    const Values pa = packed(true, pairs), pb = packed(false, twelves);
    for (const char* name : {"inner", "inner_general"})
      expect(set, name, product(m, n, k, 1), [&](auto f, double* c) {
        if (set == "def") f(&m, &n, &padded, pa.data(), pb.data(), c, &ld, unread);
        else f(&m, &n, &padded, pa.data(), pb.data(), unread, c, &ld, unread, unread);
      });
    for (const std::string family : {"0", "1"}) {
      // Family 0 stops after the whole panels, 4 of the 7 rows; family 1 also does the 3 rows of
      // the last panel.
      member(set, "kernel" + family + "_0_brc", 7, family == "0" ? 4 : 7, fours, &compact, 1);
      member(set, "kernel" + family + "_1_brc", 7, family == "0" ? 4 : 7, fours, nullptr, 1);
    }
  }

  const Names inner{
      "",         "_general", "_general_notails", "_zero",    "_beta",   "_bn", "_general_bn", "_bn_zero",
      "_bn_beta", "_bt",      "_general_bt",      "_bt_zero", "_bt_beta"};
  for (const std::string& name : inner) {
    const auto has = [&](const char* part) { return name.find(part) != name.npos; };
    const Values pa = packed(true, tolv_a), pb = has("bn") ? b : has("bt") ? bt : packed(false, tolv_b);
    const double pair[]{3, 3};
    expect("tolv", "inner" + name,
           product(5, 7, k,
                   has("zero")   ? 0
                   : has("beta") ? 3
                                 : 1),
           [&](auto f, double* c) {
             // The depth passed is 5 though the panels are 8 deep, and there is no stride: the
             // kernel itself has to find the second panel of A at 4 * 8 = 32, not at 20.
             f(&tolv_a.lines, &tolv_b.lines, &k, pa.data(), pb.data(), &ld, c, &ld, unread,
               has("beta") ? pair : nullptr);
           });
  }

  const Layout even{7, {4, 4}, 8, 40}, narrow{7, {4, 4}, 8, 32}, brak3_a{4, {2, 2}, 8, 20};
  // The _b0 twins overwrite C and the others add to it, so twin.empty() serves as the beta of the
  // expected product, 1 or 0.
  for (const std::string twin : {"", "_b0"})
    for (const std::string form : {"_0", "_1"}) {
      // Form _0 takes B packed and form _1 the caller's own.
      member("brak", "ker0" + form + twin, 4, 4, fours, form == "_0" ? &compact : nullptr, twin.empty());
      for (const std::string c : {"_0", "_1"}) {
        member("brak", "ovk_ker0" + form + c + twin, 4, 4, fours, form == "_0" ? &even : nullptr,
               twin.empty());
        for (const std::string tuning : {"kernel", "ker1"})
          member("brak3", tuning + form + c + twin, 4, 4, brak3_a, form == "_0" ? &narrow : nullptr,
                 twin.empty());
      }
    }
  const struct {
    std::string set, name;
    Layout of_a, of_b;
  } edges[]{{"brak", "ker0_pst", {3, {4}, 8}, compact},
            {"brak", "ovk_ker0_pst", {2, {4}, 8}, even},
            {"brak3", "ker0_pst", {1, {2}, 8}, narrow}};
  for (const auto& [set, name, of_a, of_b] : edges)
    for (const double beta : {0., 5.})
      expect(set, name, product(of_a.lines, 7, k, beta != 0), [&](auto f, double* c) {
        // The packed temporaries live until the end of this full expression, so they outlast the
        // call.
        f(unread, unread, &of_a.lines, &of_b.lines, &padded, unread, packed(true, of_a).data(), unread,
          packed(false, of_b).data(), &of_b.stride, &beta, c, &ld, 2);
      });

  for (const std::string& set : all_sets)
    if (__builtin_cpu_supports("fma") || __builtin_cpu_supports("fma4"))
      expect(set, "kernel_bdz", product(24, 8, k, 1), [&](auto f, double* c) {
        const Values pa = packed(true, bdz_a), pb = packed(false, bdz_b);
        // The kernel gets one pointer to this record, so the order and types of the fields are its
        // interface.
        const struct {
          const double *a, *b, *c;
          idx m, n, k, ldc;
        } record{pa.data(), pb.data(), c, 24, 8, k, ld};
        f(&record, unread);
      });
}

TEST(GemmInner, TheWideSetsPackAndMultiply) {
  const idx m = 7, n = 7, six = 6, padded = 8;
  const double one = 1, three = 3;
  // 7 lines split into 4 + 2 + 1 without padding, or sit in one panel of 8 or 30 whose other
  // places are filled.
  const Layout narrow{7, {4, 2, 1}, k}, eight{7, {8}, 8, 0, -0.0}, thirty{7, {30}, 8};
  const auto expect_packed = [](const char* set, const char* name, bool of_a, const Layout& layout,
                                auto... arguments) {
    for (const std::string& here : runnable({set})) {
      Values p(1000, NAN);
      call(here, name, arguments..., p.data());
      EXPECT_EQ(bits(p), bits(packed(of_a, layout))) << name;
    }
  };
  expect_packed("avx2", "dgemm_dcopy_down12_ea", true, narrow, &k, &m, a.data(), &ld, &alpha);
  expect_packed("avx2", "dgemm_dcopy_right12_ea", true, narrow, &k, &m, at.data(), &ld, &alpha);
  expect_packed("avx2", "dgemm_dcopy_down4_ea", false, narrow, &k, &n, bt.data(), &ld, &one);
  expect_packed("avx2", "dgemm_dcopy_right4_ea", false, narrow, &k, &n, b.data(), &ld, &one);
  // Here the sizes are those of the source as stored, so they swap between `down` and `right`; the
  // avx2 packers above take k first in both.
  expect_packed("avx512_orq", "dcopy_down8x8zzai", true, eight, &m, &k, &alpha, a.data(), &ld);
  expect_packed("avx512_orq", "dcopy_right8x8zzai", true, eight, &k, &m, &alpha, at.data(), &ld);
  expect_packed("avx512_orq", "dcopy_down30x8zzoi", false, thirty, &n, &k, unread, bt.data(), &ld);
  expect_packed("avx512_orq", "dcopy_right30x8zzoi", false, thirty, &k, &n, unread, b.data(), &ld);

  for (const std::string twin : {"", "_b0"}) {
    Values c;
    const auto expect = [&](const Names& sets, const std::string& name, const Values& expected,
                            auto... arguments) {
      for (const std::string& set : runnable(sets)) {
        // The arguments already hold c.data(), so C is refilled in place and its storage must not
        // move.
        std::ranges::copy(old_c, c.begin());
        call(set, "dgemm_" + name + twin, arguments...);
        EXPECT_EQ(c, expected) << set << ' ' << name << twin;
      }
    };
    c = old_c;
    const Values added = product(m, n, k, twin.empty()), pa = packed(true, narrow),
                 pb = packed(false, narrow);
    expect({"avx", "avx2"}, "kernel_0", added, &m, &n, &k, unread, pa.data(), pb.data(), c.data(), ld);
    expect({"avx"}, "kernel_1_0", added, &m, &n, &k, unread, pa.data(), pb.data(), c.data(), ld);
    const Values qa = packed(true, eight), qb = packed(false, thirty);
    expect({"avx512_orq"}, "kernel_0", added, unread, unread, &m, &n, &k, unread, qa.data(), unread,
           qb.data(), unread, unread, c.data(), &ld);
    // These take the distance between columns in bytes, 8 * 24 = 192, and the sizes by value.
    for (const char* name : {"kernel_regular", "kernel_special"})
      expect({"avx512_orq"}, name, added, qa.data(), qb.data(), c.data(), unread, unread, 8 * ld, padded, n,
             m);
    // One of the names is made for m = 6 and k = 6, so all of them run with that. Characters 1 and
    // 3 of a name say how A and B are stored.
    for (const std::string name : {"anbn", "anbt", "atbn", "atbt", "anbn_meq6_keq6"})
      expect({"avx", "avx2"}, "nocopy_" + name, product(six, n, six, twin.empty() ? 3 : 0), unread, unread,
             &six, &n, &six, &alpha, (name[1] == 'n' ? a : at).data(), &ld, (name[3] == 'n' ? b : bt).data(),
             &ld, twin.empty() ? &three : nullptr, c.data(), &ld);
  }
}

TEST(GemmInner, WholeProductsAndScalings) {
  const idx m = 13, n = 12;
  const auto expect = [&](const Names& sets, const std::string& name, idx depth, double beta,
                          const Values& expected) {
    for (const std::string& set : runnable(sets)) {
      Values c = old_c;
      call(set, name, "t", "n", &m, &n, &depth, &alpha, at.data(), &ld, b.data(), &ld, &beta, c.data(), &ld);
      EXPECT_EQ(c, expected) << set << ' ' << name << " beta " << beta;
    }
  };
  expect(all_sets, "dgemm_pst_brc", 19, 3, product(m, n, 19, 3));
  expect(all_sets, "dgemm_pst", 19, 3, product(m, n, 19, 3));
  expect(all_sets, "dgemm_pst", 0, 3, product(m, n, 0, 3));
  expect({"avx", "avx2"}, "dgemm_nocopy", 19, 3, product(m, n, 19, 3));
  const Names with_small{"brak", "brak3", "avx", "avx2", "avx512_orq"};
  for (const char* name : {"xdgemm1_brc", "xdgemm1_0_brc", "xdgemm0_1_brc", "xdgemm0_0_brc"})
    expect(baseline, name, 19, 3, product(m, n, 19, 3));
  // Each small routine has its depth in its name, with two digits, and dgemm_sm_01_10 must match
  // it at every depth from 1 to 10.
  for (idx q = 1; q <= 10; ++q) {
    const std::string name = (q < 10 ? "dgemm_sm_0" : "dgemm_sm_") + std::to_string(q);
    expect(with_small, name, q, 1, product(m, n, q, 1));
    expect(with_small, "dgemm_sm_01_10", q, 1, product(m, n, q, 1));
    expect({"brak"}, name, 0, 3, product(m, n, 0, 3));
    // With a beta other than 1 these leave C alone, except at depth 0, where they scale it.
    expect({"brak"}, name, q, 3, old_c);
  }
  expect(with_small, "dgemm_sm_01_10", 11, 1, old_c);
  // At depth 0 the sets differ: avx2 scales C by beta, and avx512_orq leaves it as it was.
  expect({"avx2"}, "dgemm_sm_01_10", 0, 3, product(m, n, 0, 3));
  expect({"avx512_orq"}, "dgemm_sm_01_10", 0, 3, old_c);

  // What a beta of 0 makes of NaN.
  const auto scaled = [&](const std::string& set, const std::string& name) {
    const idx one = 1;
    const double zero = 0;
    double c = NAN;
    // dgemm_zerom has no beta argument. NaN tells the two ways apart: storing 0 gives 0, but
    // multiplying by 0 keeps NaN, as dgemm_scalm of tolv does below.
    if (name == "dgemm_zerom") call(set, name, &one, &one, &c, &one);
    else call(set, name, &one, &one, &zero, &c, &one);
    return c;
  };
  for (const std::string& set : runnable({"def", "cnr_def", "tolv", "brak"}))
    EXPECT_EQ(scaled(set, "dgemm_mscale_brc"), 0) << set;
  for (const std::string& set : baseline) EXPECT_EQ(scaled(set, "dgemm_scalm"), 0) << set;
  for (const std::string& set : runnable({"tolv"})) {
    EXPECT_EQ(scaled(set, "dgemm_zerom"), 0);
    EXPECT_TRUE(std::isnan(scaled(set, "dgemm_scalm")));
  }
}

TEST(GemmInner, WorkBlocksHoldTheirAreasOnPages) {
  const idx mb = 24, nb = 9, kb = 130, none = 0;
  for (const std::string& set : runnable(all_sets)) {
    // Addresses are handled as integers. The 7 is a mark that shows whether the routine writes
    // `strip`.
    idx block, pa, pb, strip = 7;
    call(set, "dgemm_getbufs_bdz", &mb, &nb, &kb, &block, &pa, &pb, &strip);
    EXPECT_EQ(pa, round_up(block, 4096));
    // A takes 8 * 24 * 130 = 24960 bytes, so B starts 7 pages, 28672 bytes, after pa.
    EXPECT_EQ(pb, round_up(pa + 8 * mb * kb, 4096));
    EXPECT_EQ(strip, set == "cnr_def" ? 7 : 0) << "it has no seventh argument";
    call(set, "dgemm_freebufs_bdz", block);
    call(set, "dgemm_getbufs_bdz", &mb, &none, &kb, &block, &pa, &pb, &strip);
    // Without columns there is no block, and so nothing to free.
    EXPECT_EQ(block, 0);
    if (!set.ends_with("def")) continue;

    call(set, "dgemm_getbufs_brc", &mb, &nb, &kb, &block, &pa, &pb, &strip);
    EXPECT_EQ(pa, round_up(block, 4096));
    EXPECT_EQ(strip, round_up(pa + 8 * mb * kb, 128) + 256);
    // The strip starts at pa + 24960 + 256 and takes 512 + 64 * 130 = 8832 bytes, which puts B at
    // pa + 36864, on the ninth page boundary after pa.
    EXPECT_EQ(pb, round_up(strip + 512 + 64 * kb, 4096));
    call(set, "dgemm_freebufs_brc", block);
    pa = pb = 7;
    call(set, "dgemm_getbufs_brc", &mb, &nb, &none, &block, &pa, &pb, &strip);
    // At depth 0 this one still returns a block, which has to be freed, but leaves pa and pb
    // unwritten.
    EXPECT_EQ((std::vector{pa, pb, strip}), (std::vector<idx>{7, 7, block + 256}));
    call(set, "dgemm_freebufs_brc", block);
  }
}

// One of each family.
TEST(GemmInner, ReservedNamesDoNothing) {
  const std::pair<Names, Names> families[]{
      {{"def", "cnr_def", "tolv"},
       {"dgemm_get_bufs", "xzgemm_par", "cherk_pst", "dsyrk_4k", "xdtrmv_in_thread"}},
      {{"tolv", "brak", "brak3", "avx", "avx2", "avx512_orq"}, {"xdgemm0_1_brc", "dgemm_blk_info_0_brc"}},
      {{"brak", "brak3"}, {"dgemm_getbufs"}},
      {{"brak3"}, {"sgemm_kernel_0_b0", "xcgemm_abcopied_ovk"}},
      {{"brak3", "avx", "avx2", "avx512_orq"}, {"dgemm_mscale_brc", "dgemm_copyan_ovk", "zgemm_copybc_ovk"}}};
  for (const auto& [sets, names] : families)
    for (const std::string& set : runnable(sets))
      for (const std::string& name : names) {
        void* const routine = symbol("jorv_blas_" + set + "_" + name);
        ASSERT_NE(routine, nullptr) << set << ' ' << name;
        // Two null arguments are enough, since these return 0 without using them.
        EXPECT_EQ(reinterpret_cast<std::int64_t (*)(void*, void*)>(routine)(unread, unread), 0);
      }
}

}  // namespace
