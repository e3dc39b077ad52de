// The blocked matrix product of one kernel set as the threaded driver sees it: its register tile, its
// cache blocks, its packing routines and the sizes of the packed areas.
#pragma once

#include <cstdint>

#include "base/views.hpp"

struct GemmDescriptor {
  struct Area {
    idx panel;  // doubles from one packed panel to the next
    idx bytes;
    idx exponent;  // the area begins on a boundary of 2^exponent bytes
  };
  // Copies a block of op(A) (rows x depth, times alpha) or op(B) (depth x columns) into panels of mr rows or
  // nr columns. Line i begins i / mr (i / nr) panels on, so several threads can pack the lines from a
  // multiple of mr or nr each. Where kr is not 1 every panel is full, and step l of the depth begins l mr
  // further on: there the depth can be dealt out, too. xdgemm_par takes a packed operand with `panel` for its
  // leading dimension.
  using PackA = void (*)(idx rows, idx depth, CMat a, double* packed, idx panel, double alpha);
  using PackB = void (*)(idx depth, idx columns, CMat b, double* packed, idx panel);

  std::int32_t versions;  // the packing schemes that the set is made for, one bit each
  idx mb, nb, kb;         // cache blocks
  idx mr, nr, kr;         // register tile and depth unit
  Area a, b;
  void (*get_blks_size)(idx m, idx n, idx k, GemmDescriptor& desc);
  PackA pack_a[2];  // op(A) is A; is its transpose
  PackB pack_b[2];
};
