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

Pieces::Pieces(idx m, idx n) : kernel_(*kernel_table<Gemm>().sums), m_(m), n_(n) {
  __builtin_memset(marks_, InNone, m * n);
}

void Pieces::add(const GemmCall& piece, idx i, idx j, bool cut) {
  if (piece.m <= 0 || piece.n <= 0) return;
  kernel_.mark(piece, marks_ + i + j * m_, m_);
  below_ += i - j;
  if (cut && kernel_.parts_keep_signs && piece.beta == 0)
    for (idx q = j; q < j + piece.n; ++q)
      for (idx p = i; p < i + piece.m; ++p) marks_[p + q * m_] |= Signed;
}

// One side of C lies in panels of eight lines. The lines of the other side that meet a panel are sorted by
// how they are summed there.
struct Pieces::Order {
  struct Run {
    std::uint8_t mark, panel;  // its first line
    std::uint16_t from, n;     // among the lines
  };

  bool across;  // the panels are columns
  idx runs = 0, count = 0;
  Run run[6 * most_lines / panel_width];
  std::uint8_t lines[6 * most / panel_width + most_lines];

  Order(const std::uint8_t* marks, idx m, idx n, bool across) : across(across) {
    const idx length = across ? m : n, width = across ? n : m;
    for (idx from = 0; from < width; from += panel_width) {
      const idx own = min(width - from, panel_width);
      std::uint8_t found[most_lines]{}, all = 0;
      for (idx x = from; across && x < from + own; ++x)
        for (idx i = 0; i < m; ++i) found[i] |= marks[i + x * m];
      for (idx j = 0; !across && j < n; ++j) {
        std::uint64_t eight = 0;
        __builtin_memcpy(&eight, marks + from + j * m, own);
        eight |= eight >> 32, eight |= eight >> 16;
        found[j] = eight | eight >> 8;
      }
      for (idx i = 0; i < length; ++i) all |= found[i];
      for (int mark = 1; mark < 256; mark *= 2) {
        if (!(all & mark & any_sum)) continue;
        const idx first = count;
        for (idx i = 0; i < length; ++i) {
          lines[count] = i;
          count += (found[i] & mark) != 0;
        }
        run[runs++] = {std::uint8_t(mark), std::uint8_t(from), std::uint16_t(first),
                       std::uint16_t(count - first)};
      }
    }
  }

  bool has(int marks) const {
    int all = 0;
    for (const Run* r = run; r < run + runs; ++r) all |= r->mark;
    return all & marks;
  }
  // f(run, first, how many lines) for this part of those with one of these marks.
  template <class F>
  void each(int marks, Team part, F f) const {
    idx all = 0, turn = 0;
    for (const Run* r = run; r < run + runs; ++r) all += r->mark & marks ? r->n : 0;
    const Span own = deal(all, part);
    for (const Run* r = run; r < run + runs; ++r) {
      if (!(r->mark & marks)) continue;
      const idx from = max<idx>(own.from - turn, 0), end = min<idx>(own.end() - turn, r->n);
      if (from < end) f(*r, r->from + from, end - from);
      turn += r->n;
    }
  }
};

// The sums of all lines beside their panels, which C gets in the end.
struct Pieces::Job {
  using Sums = double[panel_width];

  const Pieces& of;
  const Order& order;
  const GemmCall* products;  // the second one has the operands of the first, exchanged
  int count;
  Sums *totals, *dots;  // dot products wait for alpha
  double* squares;      // W in the diagonal blocks

  bool is_dot(int mark) const { return mark & in_one && products->ta != NoTrans; }

  // f(total, element, mark)
  template <class F>
  void elements(const Order::Run& run, idx line, idx n, F f) const {
    const bool across = order.across;
    const DMat c = run.mark >= Square ? DMat{squares, of.m_} : products->c;
    const idx width = min((across ? of.n_ : of.m_) - run.panel, panel_width);
    const idx step = across ? c.ld : 1, mark_step = across ? of.m_ : 1;
    for (idx y = line; y < line + n; ++y) {
      const idx i = across ? order.lines[y] : run.panel, j = across ? run.panel : order.lines[y];
      double* const p = c.p + i + j * c.ld;
      const std::uint8_t* const marks = of.marks_ + i + j * of.m_;
      for (idx x = 0; x < width; ++x)
        if (marks[x * mark_step] & run.mark) f(totals[y][x], p[x * step], marks[x * mark_step]);
    }
  }

  void begin(int marks, Team part) const {
    order.each(marks, part, [&](const Order::Run& run, idx line, idx n) {
      __builtin_memset(totals + line, 0, n * sizeof(Sums));
      if (is_dot(run.mark)) __builtin_memset(dots + line, 0, n * sizeof(Sums));
      if (run.mark >= Square) return;
      if (const double beta = products->beta; beta != 0)
        elements(run, line, n, [=](double& total, double& c, int) { total = beta * c; });
      else if (is_dot(run.mark))
        elements(run, line, n, [](double& total, double&, int mark) { total = mark & Signed ? -0.0 : 0; });
    });
  }
  void add_dots(int marks, Team part) const {
    order.each(marks, part, [&](const Order::Run& run, idx line, idx n) {
      if (!is_dot(run.mark)) return;
      for (idx y = line; y < line + n; ++y)
        for (idx x = 0; x < panel_width; ++x) totals[y][x] += products->alpha * dots[y][x], dots[y][x] = 0;
    });
  }
  void end(int marks, Team part) const {
    order.each(marks, part, [&](const Order::Run& run, idx line, idx n) {
      elements(run, line, n, [](double& total, double& c, int) { c = total; });
    });
  }
};

// A thread's own copies of both operands, made panel by panel as they are needed, and the sums that they
// give.
class Pieces::Copies {
 public:
  // The numbers that they take.
  static idx room(const Pieces& of, const GemmCall& g) {
    return (g.alpha == 1 ? 2 : 4) * of.size(steps_kept(of, g));
  }

  // `areas` has room for those of all parts.
  Copies(const Job& job, double* areas, Team part)
      : job_(job),
        area_(areas + part.rank * room(job.of, *job.products)),
        kept_(steps_kept(job.of, *job.products)) {
    __builtin_memset(packed_, 0, sizeof packed_);
  }

  // This part of the elements with these marks, over the whole depth.
  void form(int marks, Team part) {
    job_.begin(marks, part);
    const idx k = job_.products->k;
    for (int product = 0; product < job_.count; ++product) {
      for (const Span steps : Steps{{0, k}, job_.of.kernel_.depth(k)})
        add(product, steps, marks, part, job_.totals);
      job_.add_dots(marks, part);
    }
    job_.end(marks, part);
  }
  // Some steps of a product, at most a block, are added to the sums.
  void add(int product, Span steps, int marks, Team part, Job::Sums* totals) {
    const GemmCall g = job_.products[product].steps(steps.from, steps.n);
    const bool all_kept = kept_ == job_.products->k;
    if (!all_kept) __builtin_memset(packed_, 0, sizeof packed_);
    const idx at = all_kept ? steps.from : 0;
    job_.order.each(marks, part, [&](const Order::Run& run, idx line, idx n) {
      if (product == 0 || run.mark < Square)
        add_lines(run, line, n, g, product, at, job_.is_dot(run.mark) ? job_.dots : totals);
    });
  }

 private:
  static constexpr idx most_kept = 1024;
  static idx steps_kept(const Pieces& of, const GemmCall& g) {
    return g.k <= most_kept ? g.k : of.kernel_.depth(g.k);
  }

  void add_lines(const Order::Run& run, idx line, idx n, const GemmCall& g, int product, idx at,
                 Job::Sums* totals) {
    const Pieces& of = job_.of;
    const Sum sum = Sum(run.mark >= Square ? run.mark / Square : run.mark);
    const bool across = job_.order.across, scales = g.alpha != 1 && !job_.is_dot(run.mark);
    const auto find = [&](bool column, idx line) {
      const bool operand = column != (product != 0), scaled = scales && column == (sum == InOne);
      const idx p = line / panel_width, first = p * panel_width;
      double* const panel = area_ + (2 * scaled + operand) * of.size(kept_) + of.size(at) + first * g.k;
      if (bool& packed = packed_[at / 128][operand][scaled][p]; !packed) {
        const idx lines = min((column ? g.n : g.m) - first, panel_width);
        of.kernel_.pack_panel(lines, g.k, column ? g.columns(first, lines).b : g.rows(first, lines).a,
                              column ? g.tb != NoTrans : g.ta == NoTrans, scaled ? g.alpha : 1, panel);
        packed = true;
      }
      return panel + line % panel_width;
    };
    const double* lines[most_lines];
    for (idx y = 0; y < n; ++y) lines[y] = find(!across, job_.order.lines[line + y]);
    of.kernel_.add_lines(sum, n, g.k, find(across, run.panel), lines, totals[line]);
  }

  const Job& job_;
  double* const area_;
  const idx kept_;  // steps
  // Blocks have at least 128 steps.
  bool packed_[most_kept / 128][2][2][most_lines / panel_width];
};

// Lines that are single chains from end to end are formed best without copies, as the set does it. Those of
// all pieces but the last lie together.
GemmCall Pieces::take_chains(const GemmCall& g) {
  const bool rows = below_ > 0;
  const idx length = rows ? n_ : m_, apart = rows ? m_ : 1, next = rows ? 1 : m_;
  idx count = 0;
  for (; count < (rows ? m_ : n_); ++count) {
    std::uint8_t* const line = marks_ + count * next;
    idx i = 0;
    while (i < length && line[i * apart] & InOne) ++i;
    if (i < length) break;
  }
  GemmCall chains = rows ? g.rows(0, count) : g.columns(0, count);
  if (count > 0 && g.beta == 0 && !(*marks_ & Signed)) {
    dgemm_mscale(chains.m, chains.n, 0, g.c);
    chains.beta = 1;
  }
  for (idx j = 0; j < chains.n; ++j) __builtin_memset(marks_ + j * m_, InNone, chains.m);
  return chains;
}
void Pieces::add_chains(const GemmCall& g, Team part) const {
  const bool tall = g.m > g.n;
  const Span own = deal(tall ? g.m : g.n, part, cell_width);
  if (min(g.m, g.n) > 0 && own.n > 0)
    kernel_.multiply_chains(tall ? g.rows(own.from, own.n) : g.columns(own.from, own.n));
}

// Where each block of the depth has a sum of its own, any thread can form it, if only the totals take the
// sums in turn. So each thread reads some steps, and nobody reads them again.
bool Pieces::share_depth(idx parts, double saving, const Job& job, const GemmCall& chains,
                         double* copies) const {
  const idx k = chains.k, depth = kernel_.depth(k), blocks = (k + depth - 1) / depth;
  const idx size = job.order.count * panel_width, turn = min(blocks, max<idx>(1, most_sums / size));
  const Scratch<double> sums(turn * size);
  if (!sums) return false;
  job.begin(in_blocks, {0, 1});
  for (int product = 0; product < job.count; ++product)
    for (const Span now : Steps{{0, blocks}, turn}) {
      std::atomic<idx> next = now.from;
      seamless(parts, saving * double(now.n) / double(job.count * blocks), [&](Team part) {
        if (now.from == 0) add_chains(chains, part);
        Copies own(job, copies, part);
        const idx step = max<idx>(1, now.n / (8 * part.size));
        for (idx first; (first = next.fetch_add(step)) < now.end();)
          for (const Span b : Steps{{first, min(step, now.end() - first)}, 1}) {
            double* const array = sums.get() + (b.from - now.from) * size;
            __builtin_memset(array, 0, 8 * size);
            const idx from = b.from * depth;
            own.add(product, {from, min(depth, k - from)}, in_blocks, {0, 1},
                    reinterpret_cast<Job::Sums*>(array));
          }
      });
      add_in_turn(parts, now.n, size, sums.get(), *job.totals);
    }
  job.end(in_blocks, {0, 1});
  return true;
}

bool Pieces::form(idx parts, double saving, const GemmCall* products, int count, double* squares) {
  GemmCall chains = products->columns(0, 0);
  if (count == 1) chains = take_chains(*products);
  Order order(marks_, m_, n_, below_ > 0);
  // Panels that meet lines of many kinds cost more: then the other side may have fewer.
  if (order.runs > 2 * ((order.across ? n_ : m_) + panel_width - 1) / panel_width) {
    const Order turned(marks_, m_, n_, !order.across);
    if (turned.count < order.count) order = turned;
  }
  const Scratch<Job::Sums> totals(2 * order.count + 1);
  const Scratch<double> copies(parts * Copies::room(*this, *products));
  if (!totals || !copies) return false;
  const Job job{*this, order, products, count, totals.get(), totals.get() + order.count, squares};

  int marks = any_sum;
  if (chains.k >= deep && order.has(in_blocks) && share_depth(parts, saving, job, chains, copies.get())) {
    if (!order.has(in_one)) return true;
    chains.n = 0, marks = in_one;
  }
  seamless(parts, saving, [&](Team part) {
    add_chains(chains, part);
    if (order.count > 0) Copies(job, copies.get(), part).form(marks, part);
  });
  return true;
}

bool Pieces::update(idx parts, double saving, const GemmCall& first, const GemmCall& second, Uplo uplo) {
  const Scratch<double> w(n_ * n_);
  if (!w) return false;
  const auto each_square = [&](Team part, auto f) {
    for (idx i = part.rank; i < parts; i += part.size) {
      const Span own = share(n_, {i, parts});
      f(own.from * (n_ + 1), first.rows(own.from, own.n).columns(own.from, own.n));
    }
  };
  const bool known = kernel_.known(first.rows(0, n_ / parts).columns(0, n_ / parts), false);
  if (known)
    each_square({0, 1}, [&](idx corner, GemmCall g) {
      g.beta = 0;
      kernel_.mark(g, marks_ + corner, n_);
      for (idx j = 0; j < g.n; ++j)
        for (idx i = 0; i < g.n; ++i) marks_[corner + i + j * n_] *= Square;
    });
  const GemmCall products[]{first, second};
  if (!form(parts, saving, products, 2, w.get())) return false;
  seamless(parts, known ? 0 : saving / double(parts), [&](Team part) {
    each_square(part, [&](idx corner, const GemmCall& g) {
      if (known) add_both_halves(uplo, g.n, {w.get() + corner, n_}, g.beta, g.c);
      else xdsyr2k(uplo, g.ta, g.n, g.k, g.alpha, g.a, g.b, g.beta, g.c);
    });
  });
  return true;
}

}  // namespace blas
