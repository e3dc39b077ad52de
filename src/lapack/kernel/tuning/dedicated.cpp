// Promised: block sizes of the four routines that have tables of their own, by threads and order.
#include <limits>

#include "lapack/kernel/tuning/query.hpp"
#include "lapack/kernel/tuning/tuning.hpp"
#include "serv/services.hpp"
#include "serv/sets.hpp"

namespace lapack {
namespace {

constexpr idx any = std::numeric_limits<idx>::max();

struct Row {
  idx bound;  // of the number of threads
  tuning::Band first[7], second[7] = {};
};

// The first entry whose bound n does not exceed.
template <class Entry, std::size_t N>
const Entry& find(const Entry (&table)[N], idx n) {
  const Entry* entry = table;
  while (n > entry->bound) ++entry;
  return *entry;
}

// Double precision, single precision.
constexpr Row steqr[]{
    {15, {{1500, 48}, {7500, 80}, {any, 160}}, {{3000, 24}, {4000, 32}, {5000, 24}, {6000, 16}, {any, 24}}},
    {31, {{1500, 64}, {9000, 80}, {any, 120}}, {{7000, 32}, {8000, 40}, {9000, 32}, {any, 40}}},
    {39,
     {{1000, 64}, {2000, 48}, {3000, 40}, {4000, 64}, {8000, 80}, {9000, 64}, {any, 80}},
     {{2000, 24}, {6000, 32}, {8000, 24}, {9000, 32}, {10000, 24}, {any, 40}}},
    {any,
     {{2000, 48}, {6000, 80}, {8000, 120}, {9000, 128}, {any, 120}},
     {{6000, 32}, {9000, 24}, {any, 40}}},
};

constexpr Row trtri[]{
    {15, {{2000, 224}, {3500, 384}, {7500, 576}, {any, 672}}},
    {16, {{2500, 64}, {3500, 384}, {7500, 576}, {any, 672}}},
    {24, {{1500, 384}, {3500, 512}, {any, 896}}},
    {any, {{5000, 320}, {8000, 480}, {any, 640}}},
};

// Lower triangle, upper triangle.
constexpr Row sygst_1[]{
    {11,
     {{3000, 128}, {7000, 256}, {30000, 320}, {any, 640}},
     {{4000, 128}, {17000, 256}, {34000, 320}, {any, 448}}},
    {15, {{1500, 128}, {6000, 256}, {16000, 384}, {any, 576}}, {{2000, 256}, {16000, 384}, {any, 576}}},
    {31,
     {{2000, 128}, {4000, 264}, {10000, 384}, {20000, 512}, {any, 640}},
     {{1500, 64}, {10000, 384}, {any, 640}}},
    {39,
     {{3000, 128}, {7000, 264}, {24000, 512}, {any, 640}},
     {{4000, 128}, {13000, 256}, {24000, 384}, {any, 512}}},
    {any, {{1000, 128}, {12000, 320}, {any, 640}}, {{1000, 256}, {25000, 320}, {any, 640}}},
};
constexpr Row single_sygst_1[]{
    {11,
     {{3000, 128}, {6000, 256}, {9000, 384}, {24000, 448}, {any, 512}},
     {{5000, 128}, {13000, 256}, {26000, 320}, {any, 448}}},
    {15, {{2000, 256}, {16000, 384}, {any, 576}}, {{4000, 128}, {any, 384}}},
    {31, {{2000, 128}, {5000, 256}, {10000, 384}, {21000, 512}, {any, 640}}, {{16000, 256}, {any, 640}}},
    {39, {{7000, 264}, {10000, 384}, {21000, 512}, {any, 640}}, {{5000, 128}, {any, 512}}},
    {any, {{1500, 264}, {13000, 320}, {any, 640}}, {{4000, 128}, {8000, 256}, {any, 640}}},
};
constexpr Row sygst_23[]{
    {11,
     {{3000, 128}, {6000, 256}, {12000, 384}, {26000, 512}, {any, 640}},
     {{3000, 128}, {6000, 256}, {8000, 320}, {17000, 512}, {any, 640}}},
    {15,
     {{1500, 128}, {3000, 320}, {20000, 384}, {any, 576}},
     {{2000, 256}, {7000, 320}, {26000, 384}, {any, 576}}},
    {31,
     {{2000, 128}, {4000, 320}, {8000, 384}, {13000, 512}, {any, 640}},
     {{1500, 128}, {4000, 256}, {7000, 320}, {20000, 512}, {any, 640}}},
    {39,
     {{1500, 128}, {6000, 256}, {12000, 384}, {26000, 512}, {any, 640}},
     {{3000, 128}, {5000, 256}, {13000, 512}, {any, 640}}},
    {any, {{1500, 264}, {12000, 320}, {any, 640}}, {{1500, 256}, {9000, 320}, {any, 640}}},
};
constexpr Row single_sygst_23[]{
    {11,
     {{3000, 128}, {10000, 256}, {20000, 320}, {any, 448}},
     {{3000, 128}, {6000, 256}, {8000, 320}, {13000, 384}, {21000, 448}, {30000, 512}, {any, 640}}},
    {15,
     {{2000, 256}, {4000, 264}, {7000, 320}, {26000, 384}, {any, 576}},
     {{2000, 256}, {10000, 384}, {any, 576}}},
    {31,
     {{1500, 128}, {4000, 264}, {8000, 256}, {13000, 512}, {any, 640}},
     {{2000, 128}, {5000, 256}, {8000, 320}, {13000, 512}, {any, 640}}},
    {39, {{3000, 128}, {6000, 256}, {any, 512}}, {{5000, 128}, {17000, 512}, {any, 640}}},
    {any, {{4000, 128}, {8000, 256}, {any, 640}}, {{7000, 320}, {any, 640}}},
};

// The answers that do not need a table; `look_up` gives the block size from order 1000 on.
template <class LookUp>
idx answer(idx ask, const char* name, idx n, idx small_block, LookUp look_up) {
  const bool known = is_any(name[0], "SDCZ"), single = is_any(name[0], "SC");
  switch (static_cast<std::int32_t>(ask)) {
    case 1: return !known ? 1 : n < 1000 ? small_block : look_up(serv::cpu_detect() == Code::Def, single);
    case 2: return known ? 2 : 1;
    case 3: return serv::get_max_threads();
    case 4:
    case 5: return 1;
    case 6: return serv::cpu_detect();
  }
  return -1;
}

}  // namespace

idx ilaenv_steqr(idx ask, const char* name, char, idx n, idx threads, idx, idx) {
  return answer(ask, name, n, 32, [=](bool baseline, bool single) -> idx {
    if (baseline) return single ? 32 : 120;
    const Row& sizes = find(steqr, threads);
    return find(single ? sizes.second : sizes.first, n).value;
  });
}

idx ilaenv_trtri(idx ask, const char* name, char, idx n, idx threads, idx, idx) {
  return answer(ask, name, n, 64, [=](bool baseline, bool) -> idx {
    return baseline ? 64 : find(find(trtri, threads).first, n).value;
  });
}

idx ilaenv_getri(idx ask, const char* name, char option, idx n, idx threads, idx n3, idx n4) {
  return ilaenv_trtri(ask, name, option, n, threads, n3, n4);
}

idx ilaenv_sygst(idx ask, const char* name, char uplo, idx n, idx itype, idx threads, idx) {
  return answer(ask, name, n, 64, [=](bool baseline, bool single) -> idx {
    if (baseline) return 128;
    const Row& sizes = itype == 1 ? find(single ? single_sygst_1 : sygst_1, threads)
                                  : find(single ? single_sygst_23 : sygst_23, threads);
    return find(uplo == 'L' ? sizes.first : sizes.second, n).value;  // a small l is not L here
  });
}

}  // namespace lapack
