// Promised: how most kernel sets add in the routines of triangular, symmetric and band matrices. A set's
// level2_facts.hpp repeats only the facts that are different there.
#pragma once

#include "blas/kernel/common/level2/orders.hpp"

namespace {

// The sums of one routine: their orders, and where they begin their vectors.
struct InLanes : Alignment {
  using Alignment::Alignment;

  using Group = GroupSum;  // four columns in a pass, or two of a symmetric matrix
  using First = HalfSum;   // of two columns in a pass; a symmetric column alone
  using Second = SecondSum;
  using Sequential = Order<1, 1, 1>;   // symmetric, with strided vectors: four columns in a pass
  using Alternating = Order<2, 1, 2>;  // and one alone

  // Any other column alone. `aligned` is the first element of the operand that decides, if one does.
  template <int Sign = 1, class A, class X>
  INLINE double single(idx n, A a, X x, double start, const double* aligned = nullptr) const {
    return ordered_sum<SingleSum, Sign>(n, a, x, start, lead(aligned));
  }
};
template <class Sums>
using BothSums = Orders<typename Sums::First, typename Sums::Second>;

struct CommonOrders {
  static constexpr InLanes symv, spmv, sbmv, gbmv, trmv, tpmv, tbmv, trsv, tpsv, tbsv;

  // How a row takes the columns beside it: four of a full matrix, four of a packed triangular one, two of a
  // packed symmetric one.
  using FourColumns = Chain;
  using PackedFour = SumFirst;
  using PackedPair = Split<Chain, SumFirst>;

  // A strided x changes the order within the groups of a packed upper triangle.
  static constexpr bool strided_tpmv_differs = true, strided_tpsv_differs = true;
  // With a strided x the sum of a whole column of a general band adds its products two by two first.
  static constexpr bool strided_gbmv_pairs_rows = true;
  // What ties the two unknowns of a band to each other, and a pair to its outermost row, rounds once.
  static constexpr bool fuses_band_links = Set::fused;
  // The first unknown of a transposed lower triangle, when it has no partner, begins its sum at the last row.
  static constexpr bool lone_unknown_sums_upwards = false;
  // All eight exported solves of a diagonal block take x as the BLAS hands it over.
  static constexpr bool blocks_take_lowest_address = false;

  // How an element takes the two products of a rank-2 update. With contiguous vectors they are a Chain, but
  // for the rows that two columns of a full matrix share.
  using SharedRank2 = SumFirst;
  using StridedRank2 = SumFirst;
  using StridedPackedRank2 = SumFirst;
  static constexpr Alignment syr2;  // for those that are Split
  // The last diagonal element of a lower triangle of odd order.
  INLINE static double last_rank2(double a, double alpha, double x, double y, bool /*twin*/) {
    return a + 2 * x * y * alpha;
  }
};

// Packed matrices and the general band where products fuse: a row takes its columns in one chain, and
// strided vectors have no orders of their own.
struct FusedOrders : CommonOrders {
  using PackedFour = Chain;
  using PackedPair = Chain;
  static constexpr bool strided_tpmv_differs = false, strided_tpsv_differs = false;
  static constexpr bool strided_gbmv_pairs_rows = false;
};

// Every sum that can begins its vectors at a multiple of 16 bytes.
struct AlignedOrders : CommonOrders {
  static constexpr InLanes symv{16}, spmv{16}, sbmv{16}, gbmv{16}, trmv{16}, tpmv{16}, tbmv{16};
  static constexpr InLanes trsv{16}, tpsv{16}, tbsv{16};
};

}  // namespace
