#include "blas/thread/relay.hpp"

#include "serv/scratch.hpp"

namespace blas {

// Some elements are summed alike, their neighbours not. So a cell has sums for each way that it needs, and in
// the end each element takes its own.
struct Relay::Cell {
  static constexpr idx size = panel_width * cell_width;
  using Sums = double[3][size];
  static constexpr idx at(Sum sum) { return sum / 2; }

  idx i, j;
  Span columns[2][3];  // that are summed so, in the first product and in the second
  double* second;      // the blocks of the second product, if they wait for the first
  // Twice the task that it waits for, and one more while somebody writes its sums.
  alignas(64) std::atomic<idx> next;
  alignas(64) std::atomic<double> sums[3][size];

  bool is_in(bool later) const { return columns[later][0].n + columns[later][1].n + columns[later][2].n > 0; }
  bool waits_for(idx task) const { return next.load(std::memory_order_acquire) == 2 * task; }
  bool has_passed(idx task) const { return next.load(std::memory_order_acquire) > 2 * task; }

  // f(sum, e) for the sums that a product needs.
  template <class F>
  void each_sum(bool later, F f) const {
    for (const Sum sum : {InBlocks, InHalves, InOne})
      for (idx e = 0; columns[later][at(sum)].n > 0 && e < size; ++e) f(at(sum), e);
  }
  void read(bool later, Sums& to) const {
    each_sum(later, [&](idx sum, idx e) { to[sum][e] = sums[sum][e].load(std::memory_order_relaxed); });
  }
  // What comes from another core takes as long as a hundred steps.
  void fetch(bool later) {
    __builtin_prefetch(&next);
    for (const Sum sum : {InBlocks, InHalves, InOne})
      for (idx e = 0; columns[later][at(sum)].n > 0 && e < size; e += 8)
        __builtin_prefetch(sums[at(sum)] + e, 1);
  }
};

bool Relay::add_square(Span block) {
  if (block.n == 0) return true;
  GemmCall g = first_.rows(block.from, block.n).columns(block.from, block.n);
  g.beta = 0;
  if (!in_squares_.add(g, block.from, block.from)) return false;
  square_[squares_++] = block;
  return true;
}

// How W(i, j) is summed beside the diagonal blocks. The dot products there are those of W' too, so W has them
// in both halves, and C takes them in the end.
Sum Relay::beside(idx i, idx j) const {
  const Sum sum = rectangles.sum_of(i, j), mirrored = rectangles.sum_of(j, i);
  return sum == InNone && is_dot(mirrored) ? mirrored : sum;
}

template <class F>
void Relay::each(const Cell& cell, F f) const {
  const idx n = first_.n;
  for (idx j = cell.j; j < min(n, cell.j + cell_width); ++j)
    for (idx i = cell.i; i < min(n, cell.i + panel_width); ++i)
      f(i, j, in_squares_.sum_of(i, j), beside(i, j), i - cell.i + (j - cell.j) * panel_width);
}

void Relay::begin(Cell& cell) const {
  cell.next = 0;
  __builtin_memset(cell.columns, 0, sizeof cell.columns);
  for (auto& sums : cell.sums)
    for (std::atomic<double>& sum : sums) sum.store(0, std::memory_order_relaxed);
  each(cell, [&](idx i, idx j, Sum square, Sum beside, idx at) {
    const auto include = [&](bool later, Sum sum) {
      Span& columns = cell.columns[later][Cell::at(sum)];
      if (columns.n == 0) columns.from = j;  // they come in rising order
      columns.n = j + 1 - columns.from;
    };
    if (square != InNone) include(false, square);
    if (beside != InNone) include(false, beside);
    if (beside != InNone && !is_dot(beside)) include(true, beside);
    if (beside != InNone && first_.beta != 0 && !is_dot(beside))
      cell.sums[Cell::at(beside)][at].store(first_.beta * first_.c(i + 1, j + 1), std::memory_order_relaxed);
  });
}

// After the last steps of a product. The factor of a dot product waits for its sum.
void Relay::end(const Cell& cell, const double (*sums)[Cell::size], const GemmCall& g, bool later) const {
  each(cell, [&](idx i, idx j, Sum square, Sum beside, idx at) {
    if (square != InNone && !later) {
      const double sum = sums[Cell::at(square)][at];
      w_[i + j * g.n] = is_dot(square) ? 0 + g.alpha * sum : sum;
    }
    if (beside == InNone) return;
    const double sum = sums[Cell::at(beside)][at];
    if (later && !is_dot(beside)) g.c(i + 1, j + 1) = sum;
    if (!later && is_dot(beside)) w_[i + j * g.n] = g.alpha * sum;
  });
}

// Tells how many steps the task has.
idx Relay::choose(idx task, Panels& panels) const {
  const bool later = task >= tasks_;
  const idx from = (later ? task - tasks_ : task) * steps_, steps = min(steps_, first_.k - from);
  panels.take((later ? second_ : first_).steps(from, steps), from, later);
  return steps;
}

// Some of the chosen steps of a product. None: only makes the copies that it takes.
void Relay::form(const Cell& cell, bool later, Sum sum, Span steps, Panels& panels, double* sums) {
  const Span own = cell.columns[later][Cell::at(sum)];
  std::uint8_t lines[cell_width];
  for (idx j = 0; j < own.n; ++j) lines[j] = own.from + j;
  if (own.n > 0)
    panels.add(sum, false, cell.i, lines, own.n, steps, sums + (own.from - cell.j) * panel_width);
}

// The sums of a block, which begins at one of the chosen steps.
void Relay::form_block(const Cell& cell, bool later, Sum sum, idx from, idx steps, Panels& panels,
                       double* sums) {
  __builtin_memset(sums, 0, 8 * Cell::size);
  form(cell, later, sum, {from, min(depth_, steps - from)}, panels, sums);
}

// Adds the steps of a task to a cell, as soon as await() is over, unless somebody else has done so. All but
// the last few instructions can be done twice: so a thread that loses its processor here stops nobody.
template <class Await>
void Relay::add(Cell& cell, idx task, Panels& panels, Await await) {
  const bool later = task >= tasks_;
  const Span* const columns = cell.columns[later];
  const idx steps = choose(task, panels);
  alignas(64) double blocks[2][most_blocks][Cell::size];
  const auto each_block = [&](auto f) {
    for (const Sum sum : {InBlocks, InHalves})
      for (idx b = 0; columns[Cell::at(sum)].n > 0 && b * depth_ < steps; ++b)
        f(sum, b, blocks[Cell::at(sum)][b]);
  };
  each_block(
      [&](Sum sum, idx b, double* sums) { form_block(cell, later, sum, b * depth_, steps, panels, sums); });

  await();
  if (!cell.waits_for(task)) return;
  alignas(64) Cell::Sums sums;
  cell.read(later, sums);
  each_block([&](Sum sum, idx, const double* block) {
    for (idx e = 0; e < Cell::size; ++e) sums[Cell::at(sum)][e] += block[e];
  });
  choose(task, panels);  // it may have taken another one since
  form(cell, later, InOne, {0, steps}, panels, sums[Cell::at(InOne)]);

  idx now = 2 * task;
  if (!cell.next.compare_exchange_strong(now, now + 1, std::memory_order_acquire)) return;
  if (const GemmCall& whole = later ? second_ : first_; task % tasks_ == tasks_ - 1)
    end(cell, sums, whole, later);
  cell.each_sum(later,
                [&](idx sum, idx e) { cell.sums[sum][e].store(sums[sum][e], std::memory_order_relaxed); });
  cell.next.store(2 * (task + 1), std::memory_order_release);
  bell_.ring();
}

// The thread that has the steps before doesn't come: it may have lost its processor. Then this one adds them,
// to all cells that wait for them. Where several do so, each begins with other cells.
bool Relay::stand_in(Cell* cells, idx count, idx first, idx task, Panels& panels) {
  const idx missing = cells[first].next.load(std::memory_order_acquire) / 2;
  if (missing >= task) return false;  // it has just come
  bool helped = false;
  for (idx i = 0, at = first + (task - missing - 1) * 3; i < count; ++i, ++at) {
    Cell& cell = cells[at % count];
    if (!cell.is_in(missing >= tasks_) || !cell.waits_for(missing)) continue;
    add(cell, missing, panels, [] {});
    helped = true;
  }
  return helped;
}

// f(sum, the sums of a block) for each block of the second product that these steps have.
template <class F>
void Relay::each_of_second(const Cell& cell, Span steps, F f) const {
  for (idx b = steps.from / depth_; b * depth_ < steps.end(); ++b)
    for (const Sum sum : {InBlocks, InHalves})
      if (cell.columns[true][Cell::at(sum)].n > 0)
        f(sum, b, cell.second + (2 * b + Cell::at(sum)) * Cell::size);
}

// While the steps are near, their blocks of the second product are formed, too.
void Relay::form_second(const Cell* cells, idx count, idx task, Panels& panels) {
  const Span own{task * steps_, choose(tasks_ + task, panels)};
  for (const Cell* cell = cells; cell < cells + count; ++cell)
    each_of_second(*cell, own, [&](Sum sum, idx b, double* sums) {
      form_block(*cell, true, sum, b * depth_ - own.from, own.n, panels, sums);
    });
}

void Relay::add_second(const Cell& cell) const {
  if (!cell.is_in(true)) return;
  Cell::Sums sums;
  cell.read(true, sums);
  each_of_second(cell, {0, first_.k}, [&](Sum sum, idx, const double* block) {
    for (idx e = 0; e < Cell::size; ++e) sums[Cell::at(sum)][e] += block[e];
  });
  end(cell, sums, second_, true);
}

void Relay::go_on(Cell* cells, idx count, idx task, Panels& panels) {
  const bool later = task >= tasks_;
  // Nobody is to wait while this thread copies.
  choose(task, panels);
  double none[Cell::size];
  for (idx i = 0; i < count; ++i) form(cells[i], later, InOne, {}, panels, none);
  for (idx i = 0; i < count; ++i) {
    if (!cells[i].is_in(later) || cells[i].has_passed(task)) continue;
    if (i + 1 < count) cells[i + 1].fetch(later);
    add(cells[i], task, panels, [&] {
      int turns = 0;
      bell_.wait([&] { return cells[i].next.load(std::memory_order_acquire) >= 2 * task; },
                 [&, turns]() mutable {
                   if (++turns < Patience) return false;
                   turns = 0;
                   return stand_in(cells, count, i, task, panels);
                 });
    });
  }
  if (at_once_) form_second(cells, count, task, panels);
}

void Relay::add_to_c() const {
  const idx n = first_.n;
  for (const Span* s = square_; s < square_ + squares_; ++s)
    add_both_halves(uplo_, s->n, {w_ + s->from * (n + 1), n}, first_.beta,
                    first_.c.from(s->from + 1, s->from + 1));
  for (idx j = 0; j < n; ++j)
    for (idx i = 0; i < n; ++i) {
      if (!is_dot(rectangles.sum_of(i, j))) continue;
      double& c = first_.c(i + 1, j + 1);
      c = (first_.beta == 0 ? rectangles.zero_of(i, j) : first_.beta * c) + w_[i + j * n];
      c += w_[j + i * n];
    }
}

bool Relay::run(idx parts, double saving) {
  const idx n = first_.n, k = first_.k;
  parts = min(parts, 32);  // as many as there are cells, and each has an area of up to 3 MB
  depth_ = kernel_.depth(k);
  steps_ = depth_ * max(1, min(most_blocks, k / (4 * parts) / depth_));
  tasks_ = (k + steps_ - 1) / steps_;
  const idx most = ((n + panel_width - 1) / panel_width) * ((n + cell_width - 1) / cell_width);
  const idx of_part = Panels::room(n, steps_, first_.alpha);
  const Scratch<Cell> cells(most);
  const Scratch<double> area(n * n + parts * of_part);
  if (!cells || !area) return false;
  w_ = area.get();
  idx count = 0, chains = 0, again = 0, later_chains = 0;  // cells
  for (idx j = 0; j < n; j += cell_width)
    for (idx i = 0; i < n; i += panel_width) {
      Cell& cell = cells.get()[count];
      cell.i = i, cell.j = j;
      begin(cell);
      count += cell.is_in(false), chains += cell.columns[0][Cell::at(InOne)].n > 0;
      again += cell.is_in(true), later_chains += cell.columns[1][Cell::at(InOne)].n > 0;
    }

  // Then all threads would wait for one.
  if (chains > 0 && chains < 3) return false;

  // Blocks of the second product can wait for their turn, if there is room.
  const idx of_cell = 2 * Cell::size * ((k + depth_ - 1) / depth_);
  const bool waits = again > 0 && later_chains == 0 && again * of_cell <= 8 * most_sums;
  const Scratch<double> second(waits ? again * of_cell : 0);
  at_once_ = waits && second;
  for (idx i = 0, at = 0; at_once_ && i < count; ++i)
    if (cells.get()[i].is_in(true)) cells.get()[i].second = second.get() + at++ * of_cell;

  const idx all = again > 0 && !at_once_ ? 2 * tasks_ : tasks_;
  std::atomic<idx> next = 0;
  bool helped = true;
  seamless(parts, saving, [&](Team part) {
    // The kernel of a single block is twice as quick as this one on one thread.
    if (part.size == 1 && square_[0].n == n) {
      helped = false;
      return;
    }
    Panels own(area.get() + n * n + part.rank * of_part, n, steps_);
    for (idx task; (task = next++) < all;) go_on(cells.get(), count, task, own);
  });
  if (helped && at_once_)
    seamless(parts, double(again) * double(of_cell), [&](Team part) {
      for (idx i = part.rank; i < count; i += part.size) add_second(cells.get()[i]);
    });
  if (helped) add_to_c();
  return helped;
}

}  // namespace blas
