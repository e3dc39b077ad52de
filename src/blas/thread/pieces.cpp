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

bool Pieces::add(const GemmCall& piece, idx i, idx j, bool cut) {
  if (piece.m <= 0 || piece.n <= 0) return true;
  if (!kernel_.mark(piece, cut, marks_ + i + j * m_, m_)) return false;
  below_ += i - j;
  if (cut && kernel_.parts_keep_signs && piece.beta == 0)
    for (idx q = j; q < j + piece.n; ++q)
      for (idx p = i; p < i + piece.m; ++p) marks_[p + q * m_] |= Signed;
  return true;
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

// Eight sums for each line that meets a panel. C has them between the products.
struct Pieces::Job {
  using Sums = double[panel_width];

  const Pieces& of;
  const Order& order;
  const GemmCall* products;  // the second one has the operands of the first, exchanged
  int count;
  Sums* totals;
  double* squares;  // W in the diagonal blocks, which the second product leaves alone

  // f(run, first, how many lines). A thread keeps its lines from one product to the next.
  template <class F>
  void each(int product, int marks, Team part, F f) const {
    order.each(marks, part, [&](const Order::Run& run, idx line, idx n) {
      if (product == 0 || run.mark < Square) f(run, line, n);
    });
  }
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
      double* const element = c.p + i + j * c.ld;
      const std::uint8_t* const mark = of.marks_ + i + j * of.m_;
      for (idx x = 0; x < width; ++x)
        if (mark[x * mark_step] & run.mark) f(totals[y][x], element[x * step], mark[x * mark_step]);
    }
  }

  // A sum begins with beta C and goes on in the second product, but a dot product waits for alpha.
  void begin(int product, int marks, Team part) const {
    each(product, marks, part, [&](const Order::Run& run, idx line, idx n) {
      const bool dot = is_dot(run.mark);
      if (product > 0 && !dot) return;
      __builtin_memset(totals + line, 0, n * sizeof(Sums));
      if (const double beta = products->beta; beta != 0 && !dot && run.mark < Square)
        elements(run, line, n, [=](double& total, double& c, int) { total = beta * c; });
    });
  }
  void end(int product, int marks, Team part) const {
    each(product, marks, part, [&](const Order::Run& run, idx line, idx n) {
      const bool square = run.mark >= Square;
      const double alpha = products->alpha, beta = square ? 0 : products[product].beta;
      if (is_dot(run.mark))
        elements(run, line, n, [=](double& total, double& c, int mark) {
          c = (beta != 0 ? beta * c : mark & Signed ? -0.0 : 0) + alpha * total;
        });
      else if (square || product == count - 1)
        elements(run, line, n, [](double& total, double& c, int) { c = total; });
    });
  }
};

// What one thread forms.
class Pieces::Worker {
 public:
  // `areas` has room for the copies of all parts.
  Worker(const Job& job, double* areas, Team part)
      : job_(job),
        panels_(areas + part.rank * job.of.room(*job.products), max(job.of.m_, job.of.n_),
                job.of.kernel_.depth(job.products->k)) {}

  // This part of the elements with these marks, over the whole depth.
  void form(int marks, Team part) {
    const idx k = job_.products->k;
    for (int product = 0; product < job_.count; ++product) {
      job_.begin(product, marks, part);
      for (const Span steps : Steps{{0, k}, job_.of.kernel_.depth(k)})
        add(product, steps, marks, part, job_.totals);
      job_.end(product, marks, part);
    }
  }
  // A block of the depth.
  void add(int product, Span steps, int marks, Team part, Job::Sums* totals) {
    const Order& order = job_.order;
    panels_.take(job_.products[product].steps(steps.from, steps.n), steps.from, product > 0);
    job_.each(product, marks, part, [&](const Order::Run& run, idx line, idx n) {
      const Sum sum = Sum(run.mark >= Square ? run.mark / Square : run.mark);
      panels_.add(sum, order.across, run.panel, order.lines + line, n, {0, steps.n}, totals[line]);
    });
  }

 private:
  const Job& job_;
  Panels panels_;
};

// Where each block of the depth has a sum of its own, any thread can form it, if only the totals take the
// sums in turn. So each thread reads some steps, and nobody reads them again. What is summed in one chain
// goes first.
bool Pieces::share_depth(idx parts, double saving, const Job& job, double* copies) const {
  const idx k = job.products->k, depth = kernel_.depth(k), blocks = (k + depth - 1) / depth;
  const idx size = job.order.count * panel_width;
  // Both products in one pass, if there is room for the sums of the second.
  const int together = job.count * blocks * size <= 8 * most_sums ? job.count : 1;
  const idx turn = together > 1 ? blocks : min(blocks, max<idx>(1, most_sums / size));
  const Scratch<double> sums(together * turn * size);
  if (!sums) return false;
  job.begin(0, in_blocks, {0, 1});
  for (int first = 0; first < job.count; first += together)
    for (const Span now : Steps{{0, blocks}, turn}) {
      const auto array = [&](int product, idx block) {
        return sums.get() + ((product - first) * turn + block - now.from) * size;
      };
      std::atomic<idx> next = now.from;
      seamless(parts, saving * double(now.n * together) / double(job.count * blocks), [&](Team part) {
        Worker own(job, copies, part);
        if (first == 0 && now.from == 0) own.form(in_one, part);
        const idx step = max<idx>(1, now.n / (8 * part.size));
        for (idx from; (from = next.fetch_add(step)) < now.end();)
          for (idx b = from; b < min(from + step, now.end()); ++b)
            for (int product = first; product < first + together; ++product) {
              double* const own_sums = array(product, b);
              __builtin_memset(own_sums, 0, 8 * size);
              own.add(product, {b * depth, min(depth, k - b * depth)}, in_blocks, {0, 1},
                      reinterpret_cast<Job::Sums*>(own_sums));
            }
      });
      for (int product = first; product < first + together; ++product)
        add_in_turn(parts, now.n, size, array(product, now.from), *job.totals);
    }
  for (int product = 0; product < job.count; ++product) job.end(product, in_blocks, {0, 1});
  return true;
}

bool Pieces::form(idx parts, double saving, const GemmCall* products, int count, double* squares) {
  const Order order(marks_, m_, n_, below_ > 0);
  const Scratch<Job::Sums> totals(order.count + 1);
  const Scratch<double> copies(parts * room(*products));
  if (!totals || !copies) return false;
  const Job job{*this, order, products, count, totals.get(), squares};
  if (products->k >= deep && order.has(in_blocks) && share_depth(parts, saving, job, copies.get()))
    return true;
  seamless(parts, saving, [&](Team part) { Worker(job, copies.get(), part).form(any_sum, part); });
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
  bool known = true;
  each_square({0, 1}, [&](idx corner, GemmCall g) {
    g.beta = 0;
    known = known && kernel_.mark(g, false, marks_ + corner, n_);
    for (idx j = 0; known && j < g.n; ++j)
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
