// What a host program can read from a descriptor and from packed blocks.
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <string>
#include <vector>

#include "serv/services.hpp"
#include "support/sets.hpp"

extern "C" {
// Checks descriptors from the host's side: the offsets of the fields, the block and area sizes
// they answer, and the panels their copy routines write. Most tests start with describe, which
// clears a descriptor, lets a set fill it and skips sets that this machine cannot run. A host then
// goes through get_blks_size, get_bufs_size and get_bufs in that order, since each works on what
// the one before left in the descriptor. The packing tests compare whole buffers, so a write
// outside the panels fails too.
int jorv_blas_brak_dgemm_get_kernel(int index, GemmDescriptor& desc);
packing::Copy jorv_blas_avx2_dgemm_copyat, jorv_blas_brak_dgemm_copybn_ovk;
}

namespace {

using namespace packing;
using Three = std::array<idx, 3>;

// False where this machine cannot run the set. "ovk" is the second kernel of brak.
bool describe(std::string name, GemmDescriptor& desc) {
  // Both "brak" and "ovk" come from the set brak. The kernel is then chosen by its index, 0 or 1,
  // so that the result does not depend on which one dgemm_get_optimal_kernel took.
  for (const KernelSet& set : kernel_sets())
    if (set.name == (name == "ovk" ? "brak" : name)) {
      set.gemm.dgemm_zero_desc(desc);
      set.gemm.dgemm_get_optimal_kernel(desc);
      if (set.name == std::string("brak")) jorv_blas_brak_dgemm_get_kernel(name == "ovk", desc);
      return true;
    }
  return false;
}

TEST(Descriptor, HasItsLayoutAndHoldsTheExportedRoutines) {
  if (sizeof(idx) == 8) {  // no host of the 32-bit DLL sees it
    EXPECT_EQ(offsetof(GemmDescriptor, mb), 16u);
    EXPECT_EQ(offsetof(GemmDescriptor, a), 88u);
    EXPECT_EQ(offsetof(GemmDescriptor, copyan), 176u);
    EXPECT_EQ(offsetof(GemmDescriptor, ker), 248u);
  }

  GemmDescriptor desc, cleared;
  // The bytes of 7 show which fields dgemm_zero_desc leaves alone: min_m, min_n, min_k and
  // ext_factor must keep them, and all others must be zero.
  std::memset(&desc, 7, sizeof desc), std::memset(&cleared, 0, sizeof cleared);
  cleared.min_m = cleared.min_n = cleared.min_k = desc.min_m, cleared.ext_factor = desc.ext_factor;
  blas::brak::gemm.dgemm_zero_desc(desc);
  // There is no kernel 2. The call has to return 1 and change nothing, which the comparison below
  // covers as well.
  EXPECT_EQ(jorv_blas_brak_dgemm_get_kernel(2, desc), 1);
  EXPECT_EQ(std::memcmp(&desc, &cleared, sizeof desc), 0);

  if (describe("ovk", desc)) EXPECT_EQ(desc.copybn, &jorv_blas_brak_dgemm_copybn_ovk);
  // For real numbers the conjugate transpose is the transpose, so one routine serves both slots.
  if (describe("avx2", desc)) EXPECT_EQ(desc.copyac, &jorv_blas_avx2_dgemm_copyat);
}

TEST(Descriptor, AnswersBlocksAndSizes) {
  const struct {
    const char* set;
    // A 0 in `given` leaves that size to the set. In the first case avx2 raises 7 rows to 12; with
    // the depth clipped to k = 3, A takes 12 * 3 * 8 = 288 bytes and B 8 * 3 * 8 = 192.
    Three given, product, blocks, bytes;  // the bytes of A, B and the extension
  } cases[]{
      {"avx2", {7, 0, 0}, {5, 5, 3}, {12, 8, 128}, {288, 192, 96}},
      {"avx2", {}, {99999, 1000, 47}, {5004, 24, 128}, {1881504, 9024, 1504}},
      {"avx2", {0, 192, 256}, {100, 1000, 300}, {108, 192, 256}, {221184, 393216, 8192}},
      {"avx2", {}, {1, 1000, 383}, {12, 192, 191}, {18336, 293376, 6112}},
      {"avx", {}, {4999, 100, 20}, {5000, 16, 128}, {800512, 3072, 3072}},
      {"avx", {}, {3, 1000, 511}, {8, 256, 255}, {16832, 522752, 33152}},
      {"avx512_orq", {1, 2, 0}, {100, 50, 20}, {4096, 120, 336}, {20480, 12032, 23552}},
      {"brak3", {100, 0, 0}, {999, 13, 129}, {100, 16, 132}, {106112, 17408, 8960}},
      {"brak", {}, {1000, 100, 300}, {512, 100, 152}, {626688, 125696, 13824}},
      {"ovk", {8, 0, 0}, {1000, 5, 257}, {8, 8, 128}, {12288, 12288, 8192}},
  };
  for (const auto& q : cases) {
    GemmDescriptor desc;
    if (!describe(q.set, desc)) continue;
    const auto [m, n, k] = q.product;
    // The same fields carry the wishes in and the answers out, so they must be set before
    // get_blks_size.
    desc.mb = q.given[0], desc.nb = q.given[1], desc.kb = q.given[2];
    desc.get_blks_size(m, n, k, desc);
    EXPECT_EQ((Three{desc.mb, desc.nb, desc.kb}), q.blocks) << q.set << ' ' << k;
    // Codes that are not known, 99 for the areas and 109 for the blocks, are refused with 1.
    EXPECT_EQ(desc.get_bufs_size(99, ClippedBlocks, m, n, k, desc), 1);
    EXPECT_EQ(desc.get_bufs_size(AllAreas, 109, m, n, k, desc), 1);
    // Asking for B alone sets the other two sizes to 0. The next request, for A and the extension,
    // leaves the size of B as it is, so all three are there afterwards.
    EXPECT_EQ(desc.get_bufs_size(AreaB, ClippedBlocks, m, n, k, desc), 0);
    EXPECT_EQ((Three{desc.a.bytes, desc.b.bytes, desc.ext.bytes}), (Three{0, q.bytes[1], 0}))
        << q.set << ' ' << k;
    desc.get_bufs_size(AreasAExt, ClippedBlocks, m, n, k, desc);
    EXPECT_EQ((Three{desc.a.bytes, desc.b.bytes, desc.ext.bytes}), q.bytes) << q.set << ' ' << k;

    // Starts as a pointer that is not null, to see that a refused request clears it.
    void* block = &desc;
    EXPECT_EQ(desc.get_bufs(AreasAB, block, desc), 1);
    EXPECT_EQ(block, nullptr);
    desc.get_bufs(AllAreas, block, desc);
    const auto at = [](const auto& area) { return reinterpret_cast<idx>(area.area); };
    const auto before = [&](const auto& x, const auto& y) { return at(x) + x.bytes <= at(y); };
    const bool avx2 = q.set == std::string("avx2");
    // avx2 wants A 1664 bytes past a 2 MiB boundary and B 768 bytes past a 4096-byte one; in the
    // other sets both start on a 4096-byte boundary.
    EXPECT_EQ((Three{at(desc.a) % (avx2 ? 2 << 20 : 4096), at(desc.b) % 4096, at(desc.ext) % 128}),
              avx2 ? (Three{1664, 768, 0}) : Three{});
    // The areas must not overlap. In memory avx2 has B, A, extension, and the others A, extension,
    // B.
    EXPECT_TRUE(before(desc.a, desc.ext) && (avx2 ? before(desc.b, desc.a) : before(desc.ext, desc.b)));
    serv::deallocate(block);
  }
}

// A panel starts at double `at` and stores `width` lines side by side for each step; only the
// first `lines` of them come from the operand.
struct Panel {
  idx at, width, lines;
};

// `packed` holds value(line, step) in these panels, zeros where they go beyond the operand, and -1 elsewhere.
template <class Value>
void expect_panels(const std::vector<double>& packed, const std::vector<Panel>& panels, idx padded,
                   Value value) {
  std::vector<double> expected(packed.size(), -1);
  idx first = 0;
  for (const auto [at, width, lines] : panels) {
    for (idx l = 0; l < padded; ++l)
      for (idx i = 0; i < width; ++i)
        expected[at + l * width + i] = i < lines && l < 5 ? value(first + i, l) : 0;
    first += lines;
  }
  EXPECT_EQ(packed, expected);
}

// A depth of 5, and a panel size of 100 for the sets that look at it.
TEST(Descriptor, PacksInTheFormatOfItsSet) {
  enum Slot { A, B, ExtendedA, ExtendedB };
  const struct {
    const char* set;
    Slot slot;
    idx padded;
    std::vector<Panel> panels;
  } cases[]{
      {"avx2", A, 5, {{0, 12, 12}, {60, 8, 8}, {100, 2, 2}, {110, 1, 1}}},
      {"avx2", B, 5, {{0, 4, 4}, {20, 2, 2}, {30, 1, 1}}},
      {"avx2", ExtendedA, 8, {{0, 4, 4}, {100, 4, 2}}},
      {"avx", ExtendedB, 8, {{0, 8, 8}, {100, 4, 4}, {150, 4, 1}}},
      {"avx", A, 5, {{0, 8, 8}, {40, 4, 4}, {60, 1, 1}}},
      {"avx512_orq", A, 8, {{0, 8, 8}, {64, 8, 1}}},
      {"avx512_orq", B, 8, {{0, 30, 30}, {240, 30, 15}}},
      {"avx512_orq", ExtendedB, 8, {{0, 30, 30}, {240, 30, 1}}},
      {"brak3", A, 8, {{0, 2, 2}, {100, 2, 1}}},
      {"brak3", B, 8, {{0, 8, 8}, {100, 4, 4}, {132, 4, 3}}},
      {"brak3", ExtendedB, 8, {{0, 8, 8}, {100, 4, 4}, {132, 2, 1}}},
      {"brak", A, 8, {{0, 4, 4}, {100, 4, 1}}},
      {"brak", B, 8, {{0, 4, 4}, {100, 3, 3}}},
      {"ovk", B, 8, {{0, 4, 4}, {100, 4, 3}}},
      {"ovk", ExtendedB, 8, {{0, 4, 4}, {100, 2, 1}}},
  };
  const idx ld = 100, k = 5, panel_size = 100;
  std::vector<double> source(ld * ld);
  // Every element has a value of its own, so one taken from the wrong place shows.
  for (std::size_t i = 0; i < source.size(); ++i) source[i] = i + 1;
  const double* const x = source.data();
  // The extended copy of B reads both numbers as the complex factor 2 + 0.5i; the real copy of A
  // uses only the 2.
  const double alpha[]{2, 0.5};
  for (const auto& q : cases)
    for (const char trans : {'n', 'T', 'c'}) {
      SCOPED_TRACE(testing::Message() << q.set << ' ' << q.slot << ' ' << trans);
      GemmDescriptor desc;
      if (!describe(q.set, desc)) continue;
      idx lines = 0;
      for (const Panel& panel : q.panels) lines += panel.lines;
      std::vector<double> packed(500, -1), imaginary = packed;
      double* const to[]{packed.data(), imaginary.data()};
      // True where neighbouring lines are neighbours in memory: rows of A as it is, or columns of
      // op(B) when B is transposed.
      const bool across = (trans == 'n') == (q.slot == A || q.slot == ExtendedA);
      // `size` is 1 for real and 2 for complex elements, while ld counts doubles in both cases.
      const auto element = [&](idx line, idx step, idx size) {
        return x + (across ? size * line + step * ld : size * step + line * ld);
      };
      if (q.slot == A) (across ? desc.copyan : desc.copyat)(lines, k, x, ld, to[0], panel_size, alpha);
      if (q.slot == B) (across ? desc.copybt : desc.copybn)(k, lines, x, ld, to[0], panel_size, nullptr);
      // Format 4095 has to be refused and 4096 taken.
      for (const int format : {4095, 4096}) {
        if (q.slot == ExtendedA)
          EXPECT_EQ(desc.copya_ext(format, trans, {}, {}, {}, lines, k, x, ld, to, panel_size, nullptr),
                    format == 4095);
        if (q.slot == ExtendedB)
          EXPECT_EQ(desc.copyb_ext(format, trans, {}, {}, {}, k, lines, x, ld, to, panel_size, alpha),
                    format == 4095);
      }
      if (q.slot != ExtendedB) {
        expect_panels(packed, q.panels, q.padded,
                      [&](idx i, idx l) { return (q.slot == A ? 2 : 1) * *element(i, l, 1); });
        continue;
      }
      const auto re = [&](idx j, idx l) { return element(j, l, 2)[0]; };
      const auto im = [&](idx j, idx l) { return element(j, l, 2)[1] * (trans == 'c' ? -1 : 1); };
      // The product (2 + 0.5i)(re + i im) in two buffers. The first element, 1 + 2i, gives 2 - 1 =
      // 1 here and 0.5 + 4 = 4.5 in the imaginary one; for 'c' they are 3 and -3.5.
      expect_panels(packed, q.panels, q.padded, [&](idx j, idx l) { return 2 * re(j, l) - im(j, l) / 2; });
      expect_panels(imaginary, q.panels, q.padded, [&](idx j, idx l) { return re(j, l) / 2 + 2 * im(j, l); });
    }
}

TEST(Descriptor, SplitsInThreePartsWhereTheKernelKnowsHow) {
  const double z[]{3, 10};
  double parts[3][16];
  double* const to[]{parts[0], parts[1], parts[2]};
  for (const bool ovk : {false, true}) {
    GemmDescriptor desc;
    if (!describe(ovk ? "ovk" : "brak", desc)) continue;
    for (CopyExt* copy : {desc.copya_ext, desc.copyb_ext}) {
      std::memset(parts, 0, sizeof parts);
      // The conjugate of 3 + 10i splits into 3, -10 and their sum -7. The kernel ovk returns 1
      // instead and writes nothing.
      EXPECT_EQ(copy(256, 'C', {}, {}, {}, 1, 1, z, 2, to, 16, nullptr), ovk);
      EXPECT_EQ((std::array{parts[0][0], parts[1][0], parts[2][0]}),
                (ovk ? std::array{0., 0., 0.} : std::array{3., -10., -7.}));
    }
  }
}

}  // namespace
