// Small results in many pieces. A promised cut makes a piece for each thread, and each of them reads the same
// operands again and fills no tile: together they can take ten times as long as the whole. Here they are
// formed as one. What fixes the bits of an element is how its own piece sums it. So each element is marked
// with that, and products of any shape go over all elements with the same mark.
#pragma once

#include "blas/kernel/gemm_sums.hpp"
#include "blas/thread/product.hpp"
#include "serv/helpers.hpp"

namespace blas {

constexpr idx most_sums = 1 << 19;  // that stand apart from C at a time
// total += the arrays one after the other, each of `size` numbers.
void add_in_turn(idx parts, idx count, idx size, const double* arrays, double* total);

class Pieces {
 public:
  // Whether the pieces of an m x n result can be formed here.
  static bool suit(idx m, idx n);

  Pieces(idx m, idx n);
  // What xdgemm_par forms from element (i, j) on, counted from 0, or xdgemm over more than 128 steps.
  void add(const GemmCall& piece, idx i, idx j);
  Sum sum_of(idx i, idx j) const { return Sum(marks_[i + j * m_]); }

  // The elements of C that lie in pieces.
  void multiply(idx parts, double saving, const GemmCall& g) { multiply(parts, saving, &g, 1, {}); }

  // C := beta C + W + W' beside the diagonal blocks of a triangle, where W is the product `first` and W' the
  // `second`. The blocks have `width` columns, the last one more, and diagonal(Team) updates one of them.
  template <class Diagonal>
  void update(idx parts, double saving, const GemmCall& first, const GemmCall& second, idx width,
              Diagonal diagonal) {
    const auto run = [](void* body, Team block) { (*static_cast<Diagonal*>(body))(block); };
    const Others others{parts, run, Helpers::address(diagonal)};
    const GemmCall products[]{first, second};
    if (!update_once(parts, saving, first, width, others)) multiply(parts, saving, products, 2, others);
  }

 private:
  // The result in cells of about a register tile, by which threads share it.
  static constexpr idx height = cell_height, width = cell_width, most = 1 << 14, most_lines = 256,
                       most_cells = 512;
  static constexpr idx deep = 2048;  // steps, from which on sums apart from C pay

  struct Box {
    std::uint8_t sum;  // how its elements are summed: those with this mark
    bool pure;         // all have it
    Span rows, columns;
  };
  struct Others {  // work that goes along
    idx count = 0;
    void (*run)(void* body, Team) = nullptr;
    void* body = nullptr;
  };

  void see_cells();
  void multiply(idx parts, double saving, const GemmCall* products, int count, Others others);
  bool multiply_by_depth(idx parts, double saving, const GemmCall& g) const;
  bool update_once(idx parts, double saving, const GemmCall& g, idx width, Others diagonal);
  void sum_apart(idx parts, double saving, const GemmCall& g, int sums, Span blocks, double* arrays,
                 Others others) const;
  void multiply(const Box& box, const GemmCall* products, int count) const;
  template <class F>
  void each_box(int sums, Team part, F f) const;

  const GemmSums& kernel_;
  const idx m_, n_, down_, across_;
  int all_ = 0;                                   // marks
  std::uint8_t marks_[most], cells_[most_cells];  // of each element, and all those in a cell
};

}  // namespace blas
