#include "blas/thread/relay.hpp"

#include "serv/scratch.hpp"

namespace blas {

// Some elements are summed alike, their neighbours not. So a cell has sums for each way that it needs, and in
// the end each element takes its own.
struct Relay::Cell {
  static constexpr idx size = cell_height * cell_width;

  idx i, j;
  int pairs[2][3];                    // of columns that are summed so, in the first product and in the second
  alignas(64) std::atomic<idx> next;  // the steps that it waits for
  alignas(64) double sums[3][size];

  bool is_in(bool later) const { return pairs[later][0] | pairs[later][1] | pairs[later][2]; }
  double* of(Sum sum) { return sums[sum / 2]; }
  // What comes from another core takes as long as a hundred steps.
  void fetch(bool later) {
    __builtin_prefetch(&next);
    for (const Sum sum : {InBlocks, InHalves, InOne})
      for (idx e = 0; pairs[later][sum / 2] && e < size; e += 8) __builtin_prefetch(of(sum) + e, 1);
  }
};

// The lines of a few steps, each side with and without the factor alpha.
struct Relay::Area {
  double* sides[2][2];
};

bool Relay::add_square(Span block) {
  if (block.n == 0) return true;
  GemmCall g = first_.rows(block.from, block.n).columns(block.from, block.n);
  g.beta = 0;
  if (!kernel_.known(g, false)) return false;
  in_squares_.add(g, block.from, block.from);
  square_[squares_++] = block;
  return true;
}

template <class F>
void Relay::each(const Cell& cell, F f) const {
  const idx n = first_.n;
  for (idx j = cell.j; j < min(n, cell.j + cell_width); ++j)
    for (idx i = cell.i; i < min(n, cell.i + cell_height); ++i)
      f(i, j, in_squares_.sum_of(i, j), rectangles.sum_of(i, j), i - cell.i + (j - cell.j) * cell_height);
}

void Relay::begin(Cell& cell) const {
  cell.next = 0;
  __builtin_memset(cell.pairs, 0, sizeof cell.pairs);
  __builtin_memset(cell.sums, 0, sizeof cell.sums);
  each(cell, [&](idx i, idx j, Sum square, Sum beside, idx at) {
    const int pair = 1 << (j - cell.j) / 2;
    if (square != InNone) cell.pairs[0][square / 2] |= pair;
    if (beside != InNone) cell.pairs[0][beside / 2] |= pair, cell.pairs[1][beside / 2] |= pair;
    if (beside != InNone && first_.beta != 0 && !is_dot(beside))
      cell.of(beside)[at] = first_.beta * first_.c(i + 1, j + 1);
  });
}

// After the last steps of a product. The factor of a dot product waits for its sum.
void Relay::end(Cell& cell, const GemmCall& g, bool last) const {
  each(cell, [&](idx i, idx j, Sum square, Sum beside, idx at) {
    double& c = g.c(i + 1, j + 1);
    if (square != InNone && &g == &first_) {
      const double sum = cell.of(square)[at];
      w_[i + j * g.n] = is_dot(square) ? 0 + g.alpha * sum : sum;
    }
    if (beside == InNone) return;
    double& sum = cell.of(beside)[at];
    if (is_dot(beside)) {
      c = (g.beta == 0 ? rectangles.zero_of(i, j) : g.beta * c) + g.alpha * sum;
      sum = 0;
    } else if (last) {
      c = sum;
    }
  });
}

void Relay::go_on(Cell* cells, idx count, idx task, const Area& area) {
  const bool later = task >= tasks_;
  const idx turn = later ? task - tasks_ : task, from = turn * steps_;
  const GemmCall& whole = later ? second_ : first_;
  const GemmCall g = whole.steps(from, min(steps_, whole.k - from));

  bool packed[2][2]{};
  const auto side = [&](bool right, bool scaled) {
    scaled = scaled && g.alpha != 1;
    double* const panels = area.sides[right][scaled];
    if (!packed[right][scaled])
      kernel_.pack(g.n, g.k, right ? g.b : g.a, right ? g.tb != NoTrans : g.ta == NoTrans,
                   scaled ? g.alpha : 1, right, panels);
    packed[right][scaled] = true;
    return panels;
  };
  for (Cell* cell = cells; cell < cells + count; ++cell) {
    const int* const pairs = cell->pairs[later];
    const bool in_one = pairs[InOne / 2];
    if (!cell->is_in(later)) continue;
    if (cell + 1 < cells + count) cell[1].fetch(later);
    const auto add = [&](Sum sum, idx step, idx steps, double* sums) {
      const double* const a = side(false, sum != InOne) + cell->i * g.k + step * cell_height;
      const double* const b = side(true, sum == InOne && !is_dot(sum)) + cell->j * g.k + step * cell_width;
      const idx first = pairs[sum / 2] == 2 ? 2 : 0, columns = pairs[sum / 2] == 3 ? 4 : 2;
      kernel_.add(sum, min(g.n - cell->i, cell_height), columns, steps, a, b + first,
                  sums + first * cell_height);
    };
    alignas(64) double blocks[2][most_blocks][Cell::size];
    for (const Sum sum : {InBlocks, InHalves})
      for (idx b = 0; pairs[sum / 2] && b * depth_ < g.k; ++b) {
        double* const sums = blocks[sum / 2][b];
        __builtin_memset(sums, 0, sizeof blocks[0][0]);
        add(sum, b * depth_, min(depth_, g.k - b * depth_), sums);
      }

    // Nobody is to wait while this thread packs.
    if (in_one) side(false, false), side(true, !is_dot(InOne));
    bell_.wait([=] { return cell->next.load(std::memory_order_acquire) == task; });
    for (const Sum sum : {InBlocks, InHalves})
      for (idx b = 0; pairs[sum / 2] && b * depth_ < g.k; ++b)
        for (idx e = 0; e < Cell::size; ++e) cell->of(sum)[e] += blocks[sum / 2][b][e];
    if (in_one) add(InOne, 0, g.k, cell->of(InOne));
    if (from + g.k == whole.k) end(*cell, whole, later);
    cell->next.store(task + 1, std::memory_order_release);
    bell_.ring();
  }
}

bool Relay::run(idx parts, double saving) {
  const idx n = first_.n, k = first_.k;
  parts = min(parts, 32);  // as many as there are cells, and each has an area of up to 3 MB
  depth_ = kernel_.depth(k);
  steps_ = depth_ * max(1, min(most_blocks, k / (4 * parts) / depth_));
  tasks_ = (k + steps_ - 1) / steps_;
  const idx most = ((n + cell_height - 1) / cell_height) * ((n + cell_width - 1) / cell_width);
  const idx lines[]{round_up(n, cell_height), round_up(n, cell_width)};
  const idx of_part = 2 * (lines[0] + lines[1]) * steps_;
  const Scratch<Cell> cells(most);
  const Scratch<double> area(n * n + parts * of_part);
  if (!cells || !area) return false;
  w_ = area.get();

  idx count = 0, chains = 0;  // cells
  for (idx j = 0; j < n; j += cell_width)
    for (idx i = 0; i < n; i += cell_height) {
      Cell& cell = cells.get()[count];
      cell.i = i, cell.j = j;
      begin(cell);
      count += cell.is_in(false), chains += cell.pairs[0][InOne / 2] != 0;
    }

  // Then all threads would wait for one.
  if (chains > 0 && chains < 3) return false;

  const idx all = squares_ == 1 && square_[0].n == n ? tasks_ : 2 * tasks_;
  std::atomic<idx> next = 0;
  seamless(parts, saving, [&](Team part) {
    double* p = area.get() + n * n + part.rank * of_part;
    Area own;
    for (const int right : {0, 1})
      for (double*& side : own.sides[right]) side = p, p += lines[right] * steps_;
    for (idx task; (task = next++) < all;) go_on(cells.get(), count, task, own);
  });
  for (const Span* s = square_; s < square_ + squares_; ++s)
    add_both_halves(uplo_, s->n, {w_ + s->from * (n + 1), n}, first_.beta,
                    first_.c.from(s->from + 1, s->from + 1));
  return true;
}

}  // namespace blas
