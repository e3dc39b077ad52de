#include "blas/thread/pieces.hpp"

#include "serv/scratch.hpp"

namespace blas {

void add_in_turn(idx parts, idx count, idx size, const double* arrays, double* total) {
  seamless(parts, double(count) * double(size), [=](Team part) {
    const Span own = deal(size, part, 8);
    for (idx i = 0; i < count; ++i) xdaxpy(own.n, 1, {arrays + i * size + own.from}, {total + own.from});
  });
}

bool Pieces::suit(idx m, idx n) {
  return m <= most_lines && n <= most_lines && m * n <= most && kernel_table<Gemm>().sums;
}

Pieces::Pieces(idx m, idx n)
    : kernel_(*kernel_table<Gemm>().sums),
      m_(m),
      n_(n),
      down_((m + height - 1) / height),
      across_((n + width - 1) / width) {
  __builtin_memset(marks_, InNone, m * n);
}

void Pieces::add(const GemmCall& piece, idx i, idx j) {
  if (piece.m > 0 && piece.n > 0) kernel_.mark(piece, marks_ + i + j * m_, m_);
}

// The cells that have one of these sums are dealt out sum by sum and row by row, and f(box) takes those of
// this part: neighbours in a row make one box, and so do rows over the same columns. A box that is not pure
// holds elements with other marks too, which multiply() leaves alone.
template <class F>
void Pieces::each_box(int sums, Team part, F f) const {
  idx all = 0, turn = 0;
  for (idx cell = 0; cell < down_ * across_; ++cell) all += __builtin_popcount(cells_[cell] & sums);
  const Span own = deal(all, part);
  for (const Sum sum : {InBlocks, InHalves, InOne}) {
    if (!(sums & sum)) continue;
    Box box{};
    for (idx i = 0; i < down_; ++i) {
      idx first = across_, last = -1;
      int marks = 0;
      for (idx j = 0; j < across_; ++j) {
        const int here = cells_[i * across_ + j];
        if (here & sum && turn >= own.from && turn < own.end()) first = min(first, j), last = j;
        turn += (here & sum) != 0;
      }
      if (last < 0) continue;
      for (idx j = first; j <= last; ++j) marks |= cells_[i * across_ + j];
      const Span rows{i * height, min(height, m_ - i * height)};
      const Span columns{first * width, min((last + 1) * width, n_) - first * width};
      if (box.rows.end() == rows.from && box.columns.from == columns.from && box.columns.n == columns.n &&
          box.pure == (marks == sum)) {
        box.rows.n += rows.n;
        continue;
      }
      if (box.rows.n > 0) f(box);
      box = {sum, marks == sum, rows, columns};
    }
    if (box.rows.n > 0) f(box);
  }
}

void Pieces::multiply(const Box& box, const GemmCall* products, int count) const {
  const auto marked = [&](idx i, idx j) { return marks_[i + j * m_] == box.sum; };
  auto [sum, pure, rows, columns] = box;
  if (!pure) {
    // Often only a few lines have this mark.
    idx top = rows.end(), bottom = 0, left = columns.end(), right = 0, all = 0;
    for (idx j = columns.from; j < columns.end(); ++j)
      for (idx i = rows.from; i < rows.end(); ++i)
        if (marked(i, j)) {
          top = min(top, i), bottom = max(bottom, i + 1), left = min(left, j), right = j + 1;
          ++all;
        }
    rows = {top, bottom - top}, columns = {left, right - left};
    pure = all == rows.n * columns.n;
  }
  const auto part = [&](int which, Span own) {
    return products[which].rows(rows.from, rows.n).columns(own.from, own.n);
  };
  if (pure) {
    for (int which = 0; which < count; ++which) kernel_.multiply(part(which, columns), Sum(sum));
    return;
  }
  // A copy of C takes the sums of the other elements too.
  constexpr idx room = 4096;
  double copy[room];
  for (const Span own : Steps{columns, room / rows.n}) {
    const DMat c = products->c;
    const auto each = [&](auto f) {
      for (idx j = own.from; j < own.end(); ++j)
        for (idx i = rows.from; i < rows.end(); ++i)
          f(marked(i, j), copy[i - rows.from + (j - own.from) * rows.n], c(i + 1, j + 1));
    };
    // Other threads may write the other elements meanwhile.
    each([](bool own, double& copied, double& element) {
      copied = 0;
      if (own) copied = element;
    });
    for (int which = 0; which < count; ++which) {
      GemmCall g = part(which, own);
      g.c = {copy, rows.n};
      kernel_.multiply(g, Sum(sum));
    }
    each([](bool own, double& copied, double& element) {
      if (own) element = copied;
    });
  }
}

void Pieces::see_cells() {
  __builtin_memset(cells_, 0, down_ * across_);
  for (idx j = 0; j < n_; ++j)
    for (idx i = 0; i < m_; ++i) cells_[i / height * across_ + j / width] |= marks_[i + j * m_];
  for (idx cell = 0; cell < down_ * across_; ++cell) all_ |= cells_[cell];
}

// Where each block of the depth has a sum of its own, any thread can form it, if only C takes the sums in
// turn. So each thread reads some steps, and nobody reads them again. The sums of a block get an array of
// their own; those that take the whole depth get the last one.
void Pieces::sum_apart(idx parts, double saving, const GemmCall& g, int sums, Span blocks, double* arrays,
                       Others others) const {
  const idx depth = kernel_.depth(g.k), size = m_ * n_;
  if (sums & InOne) __builtin_memset(arrays + blocks.n * size, 0, 8 * size);
  const auto sum = [&](int which, Team own, idx array, idx from, idx steps) {
    GemmCall part = g.steps(from, steps);
    part.beta = 0, part.c = {arrays + array * size, m_};
    each_box(sums & which, own, [&](const Box& box) { multiply(box, &part, 1); });
  };
  std::atomic<idx> next = 0;  // what takes long comes first
  seamless(parts, saving, [&](Team part) {
    const idx wholes = sums & InOne ? part.size : 0, step = max<idx>(1, blocks.n / (8 * part.size));
    const idx groups = sums & (InBlocks | InHalves) ? (blocks.n + step - 1) / step : 0;
    for (idx job; (job = next++) < others.count + wholes + groups;) {
      if (job < others.count) {
        others.run(others.body, {job, others.count});
      } else if (job < others.count + wholes) {
        sum(InOne, {job - others.count, wholes}, blocks.n, 0, g.k);
      } else {
        const idx first = (job - others.count - wholes) * step;
        for (idx b = first; b < min(blocks.n, first + step); ++b) {
          const idx from = (blocks.from + b) * depth;
          __builtin_memset(arrays + b * size, 0, 8 * size);
          sum(InBlocks | InHalves, {0, 1}, b, from, min(depth, g.k - from));
        }
      }
    }
  });
}

// False: there is no memory for the sums.
bool Pieces::multiply_by_depth(idx parts, double saving, const GemmCall& g) const {
  constexpr int sums = InBlocks | InHalves;
  const idx depth = kernel_.depth(g.k), blocks = (g.k + depth - 1) / depth, size = m_ * n_;
  const idx turn = min(blocks, max<idx>(1, most_sums / size));
  const Scratch<double> total(size), arrays(turn * size);
  if (!total || !arrays) return false;
  const auto each = [&](auto f) {
    for (idx j = 0; j < n_; ++j)
      for (idx i = 0; i < m_; ++i)
        if (marks_[i + j * m_] & sums) f(total.get()[i + j * m_], g.c(i + 1, j + 1));
  };
  __builtin_memset(total.get(), 0, 8 * size);
  if (g.beta != 0) each([&](double& sum, double& element) { sum = g.beta * element; });
  for (const Span now : Steps{{0, blocks}, turn}) {
    sum_apart(parts, saving * double(now.n) / double(blocks), g, sums, now, arrays.get(), {});
    add_in_turn(parts, now.n, size, arrays.get(), total.get());
  }
  each([](double& sum, double& element) { element = sum; });
  return true;
}

void Pieces::multiply(idx parts, double saving, const GemmCall* products, int count, Others others) {
  see_cells();
  int sums = InBlocks | InHalves | InOne;
  if (all_ & (InBlocks | InHalves) && count == 1 && products->k >= deep &&
      multiply_by_depth(parts, saving, *products))
    sums = InOne;
  std::atomic<idx> next = 0;
  seamless(parts, saving, [&](Team part) {
    for (idx job; (job = next++) < others.count + part.size;) {
      if (job < others.count) others.run(others.body, {job, others.count});
      else
        each_box(sums, {job - others.count, part.size},
                 [&](const Box& box) { multiply(box, products, count); });
    }
  });
}

// Forms W alone and adds it twice, as it stands and transposed. False where W' has other bits than the second
// product: where alpha rounds before it is summed, since it then enters with the other operand, and where the
// sums begin with C, as one chain does unless A is transposed.
bool Pieces::update_once(idx parts, double saving, const GemmCall& g, idx width, Others diagonal) {
  if (g.k < deep) return false;
  see_cells();
  const bool in_blocks = all_ & (InBlocks | InHalves);
  if ((all_ & InOne && g.ta == NoTrans) || (in_blocks && g.alpha != 1 && g.alpha != -1)) return false;
  const idx n = n_, depth = kernel_.depth(g.k), blocks = (g.k + depth - 1) / depth, size = n * n;
  const idx first = in_blocks ? 0 : blocks, last = all_ & InOne ? blocks : blocks - 1;
  if (last + 1 - first > 8 * most_sums / size) return false;
  const Scratch<double> area((last + 1 - first) * size);
  if (!area) return false;
  double* const arrays = area.get() - first * size;

  const bool upper = marks_[(n - 1) * n] != InNone;
  for (idx j = 0; j < n; ++j)
    for (idx i = 0; i < j; ++i) {
      std::uint8_t &above = marks_[i + j * n], &below = marks_[j + i * n];
      upper ? below = above : above = below;
    }
  see_cells();
  sum_apart(parts, saving, g, all_ & ~InNone, {0, blocks}, arrays, diagonal);
  // First the columns of C take the sums in turn, then its rows take those of the transpose.
  for (const bool rows : {false, true})
    seamless(parts, double(last + 1 - first) * double(size), [&](Team part) {
      for (idx line = part.rank; line < n; line += part.size) {
        const idx before = min(line / width, parts - 1) * width,
                  behind = min(line / width + 1, parts) * width;
        const Span beside =
            upper != rows ? Span{0, before} : Span{behind, before < (parts - 1) * width ? n - behind : 0};
        const DVec c = rows ? g.c.right(line + 1, beside.from + 1) : g.c.down(beside.from + 1, line + 1);
        const double beta = rows ? 1 : g.beta;
        double sums[most_lines];
        for (idx i = 0; i < beside.n; ++i) sums[i] = beta == 0 ? 0 : beta * c(i + 1);
        for (idx b = first; b <= last; ++b)
          xdaxpy(beside.n, 1, {arrays + b * size + beside.from + line * n}, {sums});
        for (idx i = 0; i < beside.n; ++i) c(i + 1) = sums[i];
      }
    });
  return true;
}

}  // namespace blas
