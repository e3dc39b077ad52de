// How the elements of a product are summed, so that a driver can form many small pieces of one as a whole,
// with the bits that each has alone (blas/thread/pieces.hpp).
#pragma once

#include <cstdint>

#include "base/team.hpp"
#include "blas/kernel/gemm_region.hpp"

namespace blas {

enum Sum : std::uint8_t {
  InBlocks = 1,  // each block of the depth has a sum of its own,
  InHalves = 2,  // or two, for its even and its odd steps
  InOne = 4,     // one chain goes through all of the depth
  InNone = 8     // the element belongs to no piece
};

struct GemmSums {
  // How xdgemm_par sums the elements of a piece, or xdgemm, where the depth is above 128. False: in a way
  // that has no name above.
  bool (*mark)(const GemmCall& piece, bool by_descriptor, std::uint8_t* marks, idx apart);
  idx (*depth)(idx k);  // of a block

  // Lines of the same kind in any order. `pack_panel` copies up to eight side by side. `add_lines` lets those
  // of a panel meet others, which can lie anywhere, each with its steps `apart`. One chain goes on from the
  // totals, eight for each line, and the sums of a block are added to them.
  void (*pack_panel)(idx lines, idx steps, CMat x, bool across, double factor, double* panel);
  void (*add_lines)(Sum sum, idx lines, idx steps, const double* panel, const double* const* line, idx apart,
                    double* totals);
  bool parts_keep_signs = false;  // xdgemm_par: a dot product of -0 stays -0 when beta is 0
};

constexpr idx panel_width = 8;

// An update of rank 2k beside its diagonal blocks, which both of its products can go over in one pass.
struct BothProducts {
  Uplo uplo;
  Op trans;
  idx k;
  double alpha, beta;
  CMat a, b, scaled_a, scaled_b;  // copies, the latter two times alpha
  DMat c;
};
struct BothSums {
  idx (*room)(idx lines);  // from one step of a copy to the next
  void (*copy)(idx lines, idx k, CMat x, Op op, double factor, DMat to);
  // Updates the `own` lines of the rest where they cross the block, with the bits of two products whose
  // pieces are even shares of the rest. False, also for no lines: this set sums such pieces in other ways.
  bool (*add)(const BothProducts& u, Span block, Span rest, idx pieces, Span own);
  // Some columns of a product, from between two panels, with the bits that xdgemm_par gives for even shares
  // of its rows, multiples of `unit`. False, and C is as it was: take the shares themselves.
  bool (*row_shares)(const GemmCall& g, idx shares, idx unit, Span columns);
};

}  // namespace blas
