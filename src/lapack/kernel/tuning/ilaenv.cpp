// Promised: every answer of ilaenv and iparmq.
#include <cmath>

#include "lapack/kernel/tuning/query.hpp"
#include "lapack/kernel/tuning/tuning.hpp"
#include "serv/services.hpp"

namespace lapack {
namespace tuning {

const Processor& processor() {
  static const Processor facts = [] {
    std::int32_t caches[5];
    serv::cache_info(caches);
    return Processor{.path = serv::cpu_detect(),
                     .any_order = !serv::reproducible(),
                     .family_10h = serv::cpuisitbarcelona() != 0,
                     .sse41 = serv::cpuhasulx() != 0,
                     .small_l2 = caches[0] != 0 && caches[2] <= 3 << 20,
                     .cores = serv::get_ncorespercpu()};
  }();
  return facts;
}

idx answer(const Processor& cpu, idx ask, const char* name, char option, idx n1, idx n2, idx n3, idx n4) {
  switch (ask) {
    case OldShifts: return 6;
    case NarrowestBlock: return 2;
    case FactorFirst: return idx(1.6f * float(min(n1, n2)));
    case OldMinimumMultishift: return 50;
    case LeafSize: return 25;
    case HasNans:
    case HasInfinities: return 1;
    case DeflationWindow:
    case Nibble:
    case Shifts:
    case Accumulation: return iparmq(ask, name, option, n1, n2, n3, n4);
  }
  if (ask < 1 || ask > 20) return -1;

  const auto letter = [&](int i) { return std::uint32_t(static_cast<unsigned char>(upper(name[i]))); };
  const Query q{.precision = char(letter(0)),
                .matrix = letter(1) << 8 | letter(2),
                .operation = letter(3) << 16 | letter(4) << 8 | letter(5),
                .option = option,
                .n1 = n1,
                .n2 = n2,
                .n3 = n3,
                .n4 = n4,
                .cpu = cpu};
  if (!is_any(q.precision, "SDCZ")) return 1;
  switch (ask) {
    case BlockSize: return block_size(q);
    case MinimumBlock: return minimum_block(q);
    case Crossover: return crossover(q);
    case QzBlock: return qz_block(q);
    case MinimumMultishift: return multishift_minimum(q);
    case QueueWindow: return queue_window(q);
    case QueueTail: return queue_tail(q);
    case CodePath: return cpu.path;
  }
  return 1;
}

}  // namespace tuning

namespace {

// Small problems are answered without a look at the name.
idx small_problem(idx ask, const char* name, char option, idx n1, idx n2, idx n3, idx n4) {
  switch (ask) {
    case MinimumBlock:
    case NarrowestBlock: return 2;
    case Crossover:
    case QueueTail: return 32;
    case OldShifts: return 6;
    case FactorFirst: return idx(1.6f * float(min(n1, n2)));
    case OldMinimumMultishift: return 50;
    case LeafSize: return 25;
  }
  return ask <= Shifts ? 1 : iparmq(ask, name, option, n1, n2, n3, n4);
}

}  // namespace

idx ilaenv(idx ask, const char* name, char option, idx n1, idx n2, idx n3, idx n4) {
  return n1 <= 10 && n2 <= 10 ? small_problem(ask, name, option, n1, n2, n3, n4)
                              : tuning::answer(tuning::processor(), ask, name, option, n1, n2, n3, n4);
}

idx iparmq(idx ask, const char*, char, idx, idx ilo, idx ihi, idx) {
  if (ask == MinimumMultishift) return 75;
  if (ask == Nibble) return 14;
  if (ask != DeflationWindow && ask != Shifts && ask != Accumulation) return -1;
  const idx n = ihi - ilo + 1;
  const idx shifts = [&]() -> idx {
    if (n < 30) return 2;
    if (n < 60) return 4;
    if (n < 150) return 10;
    if (n < 590) return max<idx>(10, idx(double(n) / (std::log(double(n)) / 0.6931471805599453))) / 2 * 2;
    return n < 3000 ? 64 : n < 6000 ? 128 : 256;
  }();
  if (ask == DeflationWindow) return n <= 500 ? shifts : 3 * shifts / 2;
  if (ask == Shifts) return shifts;
  return shifts >= 14 ? 2 : 0;
}

}  // namespace lapack
