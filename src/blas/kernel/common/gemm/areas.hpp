// The work areas of a descriptor: their sizes, and their places in one block of memory.
#pragma once

#include "blas/kernel/gemm_descriptor.hpp"
#include "serv/services.hpp"

namespace {

// What a set's areas are like. Offsets from their boundaries keep A and B out of the same sets of the cache.
struct Areas {
  idx spare;  // bytes behind each
  idx a_align_log2 = 12, a_offset = 0, b_offset = 0;
  bool b_first = false;
};

struct Named {
  bool a, b, ext;
};
INLINE Named named_by(int request) {
  using namespace packing;
  return {request == AllAreas || request == AreaA || request == AreasAB || request == AreasAExt,
          request == AllAreas || request == AreaB || request == AreasAB || request == AreasBExt,
          request == AllAreas || request == AreaExt || request == AreasAExt || request == AreasBExt};
}

INLINE int size_areas(Areas rule, int request, int sizing, idx m, idx n, idx k, GemmDescriptor& desc) {
  using namespace packing;
  if (request < AllAreas || request > AreaExt || (sizing != ClippedBlocks && sizing != FullBlocks)) return 1;
  const bool clipped = sizing == ClippedBlocks;
  const idx rows = round_up(clipped ? min(desc.mb, m) : desc.mb, desc.mr);
  const idx columns = round_up(clipped ? min(desc.nb, n) : desc.nb, desc.nr);
  const idx depth = round_up(clipped ? min(desc.kb, k) : desc.kb, desc.kr);
  const Named named = named_by(request);
  if (named.a) desc.a = {desc.a.area, desc.mr * depth, 8 * rows * depth + rule.spare, rule.a_align_log2};
  if (named.b) desc.b = {desc.b.area, desc.nr * depth, 8 * columns * depth + rule.spare, 12};
  if (named.ext) desc.ext = {desc.ext.area, 8 * desc.ext_factor * desc.nr * depth + rule.spare, 7};
  return 0;
}

INLINE int place_areas(Areas rule, int request, void*& block, GemmDescriptor& desc) {
  using namespace packing;
  block = nullptr;
  if (request < AllAreas || request > AreaExt || request == AreasAB) return 1;
  const Named named = named_by(request);
  const auto room = [](const auto& area, idx offset) {
    return area.bytes + (idx(2) << area.align_log2) + offset;
  };
  block = serv::allocate(named.a * room(desc.a, rule.a_offset) + named.b * room(desc.b, rule.b_offset) +
                             named.ext * room(desc.ext, 0),
                         128);
  if (!block) return 0;

  char* next = static_cast<char*>(block);
  const auto place = [&](auto& area, idx offset) {
    next += -reinterpret_cast<std::uintptr_t>(next) % (std::uintptr_t(1) << area.align_log2) + offset;
    area.area = reinterpret_cast<double*>(next);
    next += area.bytes;
  };
  const bool b_first = rule.b_first && request == AllAreas;
  if (b_first) place(desc.b, rule.b_offset);
  if (named.a) place(desc.a, rule.a_offset);
  if (named.ext) place(desc.ext, 0);
  if (request == AreasBExt) next += idx(2) << desc.ext.align_log2;
  if (named.b && !b_first) place(desc.b, rule.b_offset);
  return 0;
}

}  // namespace
