// An update of rank 2k beside its diagonal blocks: C := beta C + W + W', where W = alpha op(A) op(B)'.
//
//   [ \          ]   `block` is the columns of a lower triangle, or the rows of an upper one, that share a
//   [   \        ]   diagonal block, and `rest` the lines that cross them. dgemm would cut the rest into
//   [ r   \      ]   pieces and go over each of them twice. Here a tile of C takes both products while it
//   [ e     \    ]   is near, and lines that are summed alike go together, whatever pieces they are from.
//   [ st      \  ]
//    block
#pragma once

#include "blas/kernel/common/gemm/nocopy.hpp"
#include "blas/kernel/common/gemm/shallow.hpp"
#include "blas/kernel/gemm_sums.hpp"

namespace {

// The chains of a sum: one, or two that are joined after each four or two steps; or one that goes on from C.
enum class Taking { One, InFours, InTwos, OntoC };

// Some lines x of C lie in the lanes, and others, y, meet them.
struct BothLines {
  CMat lanes[2], values[2];   // of the first product and the second: element (line, step)
  idx k, depth;               // of which each `depth` steps have a sum of their own
  double beta, zero, factor;  // C := beta C + factor sum; `zero` stands for beta C when beta is 0
  DMat c;
  bool across;  // the lanes are columns of C

  INLINE DMat at(idx x, idx y) const { return across ? c.from(y + 1, x + 1) : c.from(x + 1, y + 1); }
  INLINE BothLines turned() const {
    BothLines t = *this;
    for (int q = 0; q < 2; ++q) t.lanes[q] = values[q], t.values[q] = lanes[q];
    t.across = !across;
    return t;
  }
};

// The part of C under a tile, of which `lines` lines are there.
template <int H, int W>
INLINE Tile<H, W> read_lines(const BothLines& s, idx x, idx y, idx lines) {
  if (!s.across) return read<H, W>(s.at(x, y), lines);
  using T = Tile<H, W>;
  T t{};
  if constexpr (W == 4 && T::lanes >= 4) {
    alignas(64) double turned[W][H]{};
    for (idx i = 0; i < lines; i += 4) {
      V<4> column[4]{};
      for (int q = 0; q < 4; ++q)
        if (i + q < lines) column[q] = load<4>(s.at(x + i + q, y).p);
      transpose<4>(column);
      for (int j = 0; j < 4; ++j) store<4>(&turned[j][i], column[j]);
    }
    __builtin_memcpy(&t, turned, sizeof t);
  } else {
    double turned[W][H]{};
    for (idx i = 0; i < lines; ++i)
      for (int j = 0; j < W; ++j) turned[j][i] = *s.at(x + i, y + j).p;
    __builtin_memcpy(&t, turned, sizeof t);
  }
  return t;
}
template <int H, int W>
INLINE void write_lines(const BothLines& s, const Tile<H, W>& t, idx x, idx y, idx lines) {
  const auto put = [](auto, auto sum) INLINED { return sum; };
  if (s.across) write_across(t, lines, s.at(x, y), put);
  else write(t, lines, W, s.at(x, y), put);
}

template <int H, int W, Chains Order>
INLINE void add_both(const BothLines& s, idx x, idx y, idx lines) {
  using T = Tile<H, W>;
  const double factor = s.factor;
  T c;
  for (auto& column : c.sum)
    for (auto& element : column) element = splat<T::lanes>(s.zero);
  if (s.beta != 0) {
    c = read_lines<H, W>(s, x, y, lines);
    scale(c, s.beta);
  }
  for (int q = 0; q < 2; ++q)
    for (idx l = 0; l < s.k; l += s.depth) {
      const CMat a = s.lanes[q], b = s.values[q];
      T t{};
      multiply_in_chains<Order>(t, min(s.k - l, s.depth), a.p + x + l * a.ld, a.ld, b.p + y + l * b.ld, b.ld,
                                1);
      for (int j = 0; j < W; ++j)
        for (int r = 0; r < T::vectors; ++r)
          c.sum[j][r] = madd(t.sum[j][r], splat<T::lanes>(factor), c.sum[j][r]);
    }
  write_lines(s, c, x, y, lines);
}

// One chain goes on from beta C through both products.
template <int H, int W>
INLINE void continue_both(const BothLines& s, idx x, idx y, idx lines) {
  Tile<H, W> t{};
  if (s.beta != 0) {
    t = read_lines<H, W>(s, x, y, lines);
    scale(t, s.beta);
  }
  for (int q = 0; q < 2; ++q)
    multiply(t, s.k, s.lanes[q].p + x, s.lanes[q].ld, s.values[q].p + y, s.values[q].ld, 1);
  write_lines(s, t, x, y, lines);
}

constexpr int both_lanes = max(Set::lanes, 4), most_both = 3 * both_lanes;  // lines of a tile

template <int W, Taking O>
[[gnu::noinline]] void add_both_along(const BothLines& s, idx x, idx n, idx y) {
  constexpr bool two = O == Taking::InTwos || O == Taking::InFours;
  constexpr int L = both_lanes, most = !two || W < 3 ? 3 : W == 3 ? 2 : 1;  // vectors
  const auto add = [&]<int H>(Width<H>) INLINED {
    const idx lines = min(n, H);
    if constexpr (O == Taking::OntoC) continue_both<H, W>(s, x, y, lines);
    else add_both<H, W, !two ? Chains{} : O == Taking::InTwos ? Chains{2, 2} : Chains{2, 4}>(s, x, y, lines);
    x += H, n -= H;
  };
  while (n > (most - 1) * L) add(Width<most * L>{});
  if constexpr (most == 3)
    if (n > L) add(Width<2 * L>{});
  if (n > 0) add(Width<L>{});
}
template <Taking O>
void add_both(const BothLines& s, Span x, Span y) {
  for (idx from = y.from; from < y.end(); from += 4) switch (min(y.end() - from, 4)) {
      case 1: add_both_along<1, O>(s, x.from, x.n, from); break;
      case 2: add_both_along<2, O>(s, x.from, x.n, from); break;
      case 3: add_both_along<3, O>(s, x.from, x.n, from); break;
      default: add_both_along<4, O>(s, x.from, x.n, from);
    }
}
INLINE void add_both(const BothLines& s, Span x, Span y, Taking how) {
  constexpr void (*add[])(const BothLines&, Span, Span){add_both<Taking::One>, add_both<Taking::InFours>,
                                                        add_both<Taking::InTwos>, add_both<Taking::OntoC>};
  add[int(how)](s, x, y);
}

template <class Facts>
class Beside {
 public:
  // A copy of all lines, side by side in each step. Behind the last one are zeros for a whole tile.
  static void copy(idx lines, idx k, CMat x, Op op, double factor, DMat to) {
    if (op == NoTrans && factor == 1) {
      for (idx l = 0; l < k; ++l) {
        double* const step = to.p + l * to.ld;
        __builtin_memcpy(step, x.p + l * x.ld, 8 * lines);
        for (idx i = lines; i < to.ld; ++i) step[i] = 0;
      }
      return;
    }
    const Lines from{x.p, x.ld, op == NoTrans};
    for (idx i = 0; i < to.ld; i += 8)
      pack_lines<8>(k, from.from(i, 0), to.p + i, to.ld, [=](auto v) { return factor * v; }, lines - i);
  }
  // An odd number of cache lines, so that many steps find room in the first cache.
  static idx room(idx lines) { return round_up(lines + most_both - 8, 16) + 8; }

  // False: the pieces are summed in other ways.
  static bool add(const blas::BothProducts& u, Span block, Span rest, idx pieces, Span own) {
    Beside job(u, block, rest, pieces);
    if (!job.is_possible()) return false;
    if (own.n > 0) job.add_lines(own);
    return true;
  }

 private:
  // Lines of the rest that are summed alike: bit i tells whether they have two chains beside stretch i of the
  // block.
  struct Run {
    Span lines;
    unsigned two;
  };
  static constexpr unsigned Thin = ~0u;
  // How many chains a run has beside the stretch of this bit; 0 when it has been added already, for all of
  // it is thin or has one.
  INLINE static int chains(const Run& run, unsigned bit) {
    return run.two == Thin || run.two == 0 ? 0 : run.two & bit ? 2 : 1;
  }
  // Lines of the block in panels of one width.
  struct Stretch {
    Span lines;
    Panel panel{1};
  };

  const blas::BothProducts& u_;
  const Span block_, rest_;
  const idx pieces_;
  const bool upper_ = u_.uplo == Upper;
  bool in_place_ = false;
  int stretches_ = 0, runs_ = 0;
  Stretch stretch_[8];
  Run run_[5 * 32 + 1];

  INLINE Beside(const blas::BothProducts& u, Span block, Span rest, idx pieces)
      : u_(u), block_(block), rest_(rest), pieces_(pieces) {
    if constexpr (requires { Facts::narrow; }) in_place_ = pieces == 1 && !packing_pays<Facts>(piece(rest.n));
  }

  // The product that a piece would be, for those who look at its shape.
  INLINE GemmCall piece(idx lines) const {
    const idx m = upper_ ? block_.n : lines, n = upper_ ? lines : block_.n;
    return {u_.trans, u_.trans == NoTrans ? Trans : NoTrans, m, n, u_.k, u_.alpha, {}, {}, u_.beta, {}};
  }
  INLINE idx lines_of(idx i) const { return share(rest_.n, {i, pieces_}).n; }
  // As is_thin_part(), and thin() of the whole product.
  INLINE bool is_thin(idx lines) const {
    const GemmCall g = piece(lines);
    if (in_place_) return false;
    if constexpr (requires { Facts::one_minimum; }) return Facts::thin(g);
    else
      return pieces_ == 1 ? Facts::thin(g) : g.m < Facts::min_m || g.n < Facts::min_n || g.k < Facts::min_k;
  }

  bool is_possible() const {
    if constexpr (!requires { Facts::narrow; })
      if (pieces_ == 1 && piece(rest_.n).m <= 10 && piece(rest_.n).n <= 10) return false;
    if (u_.trans == NoTrans) return true;
    if (in_place_) return u_.k == 1;
    const bool thin = is_thin(lines_of(0)) || is_thin(lines_of(pieces_ - 1));
    return !thin || (Set::fused && (u_.alpha == 1 || u_.alpha == -1));
  }

  // `scaled`: where alpha enters.
  enum class Scaled { Rows, Columns, Sums };
  BothLines sums(Scaled scaled, double zero) const {
    BothLines s{};
    s.k = u_.k, s.depth = u_.k, s.beta = u_.beta, s.zero = zero, s.c = u_.c;
    s.factor = scaled == Scaled::Sums ? u_.alpha : 1;
    // The rows of C belong to A in the first product and to B in the second.
    const bool rows = scaled == Scaled::Rows, columns = scaled == Scaled::Columns;
    s.lanes[0] = rows ? u_.scaled_a : u_.a, s.lanes[1] = rows ? u_.scaled_b : u_.b;
    s.values[0] = columns ? u_.scaled_b : u_.b, s.values[1] = columns ? u_.scaled_a : u_.a;
    return s;
  }

  // The lanes take the longer side, but few steps are over sooner than C can be turned.
  void add_rectangle(const BothLines& s, Span rest, Span block, Taking how) const {
    const Span &rows = upper_ ? block : rest, &columns = upper_ ? rest : block;
    if (how == Taking::One && s.factor == 1 && s.k <= shallow_depth && max(rows.n, columns.n) >= 32) {
      for (int q = 0; q < 2; ++q) {
        const CMat a = s.lanes[q], b = s.values[q];
        multiply_shallow({rows.n,
                          columns.n,
                          s.k,
                          {{{a.p + rows.from, a.ld, true}}},
                          {{{b.p + columns.from, b.ld, true}}},
                          {q == 0 ? s.beta : 1, 1, false, s.zero},
                          s.at(rows.from, columns.from)});
      }
      return;
    }
    const bool in_rows = !upper_ || (rows.n >= 8 && (u_.k <= 12 || rows.n >= columns.n));
    in_rows ? add_both(s, rows, columns, how) : add_both(s.turned(), columns, rows, how);
  }

  // Lines of both kinds in turn: each tile is formed in both ways, and C takes from either what it needs.
  void add_mixed(const BothLines& s, Span rest, Span block, unsigned bit, Taking two) const {
    const BothLines lines = upper_ ? s.turned() : s;
    const Run* run = run_;
    for (const Span x : Steps{rest, most_both}) {
      int kinds[most_both], all = 0;
      for (idx i = 0; i < x.n; ++i) {
        while (run->lines.end() <= x.from + i) ++run;
        kinds[i] = chains(*run, bit);
        all |= kinds[i];
      }
      for (const Span y : Steps{block, 4})
        for (const int kind : {1, 2}) {
          if (!(all & kind)) continue;
          double copy[4 * most_both]{};
          const auto each = [&](auto f) {
            for (idx j = 0; j < y.n; ++j)
              for (idx i = 0; i < x.n; ++i)
                if (kinds[i] == kind) f(copy[i + j * most_both], *lines.at(x.from + i, y.from + j).p);
          };
          if (s.beta != 0) each([](double& copied, double& element) { copied = element; });
          BothLines part = lines;
          for (int q = 0; q < 2; ++q) part.lanes[q].p += x.from, part.values[q].p += y.from;
          part.c = {copy, most_both}, part.across = false;
          add_both(part, {0, x.n}, {0, y.n}, kind == 2 ? two : Taking::One);
          each([](double& copied, double& element) { element = copied; });
        }
    }
  }

  // Whether the elements of a panel of the rest and one of the block have two chains.
  INLINE bool has_two(Panel rest, Panel block) const {
    const Panel p = upper_ ? block : rest, q = upper_ ? rest : block;
    if (u_.k < (in_place_ ? 2 : 4)) return false;  // one step after the other
    return in_place_ ? q.width != 4 && !(p.width == 1 && q.width == 2) : Facts::chains(p, q).count == 2;
  }
  // f(lines, panel) for lines in panels of one width.
  template <class P, class F>
  INLINE static void each_stretch(idx lines, F f) {
    for (const Panel panel : P::all) {
      if (lines < panel.least) continue;
      const idx n = min(lines, ((lines - panel.least) / panel.width + 1) * panel.width);
      f(n, panel), lines -= n;
    }
  }
  template <class F>
  INLINE void each_stretch(bool rows, idx lines, F f) const {
    if (in_place_) rows ? each_stretch<Eights>(lines, f) : each_stretch<Fours>(lines, f);
    else
      rows ? each_stretch<typename Facts::Rows>(lines, f) : each_stretch<typename Facts::Columns>(lines, f);
  }

  // Finds the runs within the own lines.
  void find_runs(Span own) {
    idx from = block_.from;
    each_stretch(upper_, block_.n,
                 [&](idx n, Panel panel) { stretch_[stretches_++] = {{from, n}, panel}, from += n; });
    from = rest_.from;
    const auto add = [&](idx n, unsigned two) {
      const idx begin = max(from, own.from), left = min(from + n, own.end()) - begin;
      from += n;
      if (left <= 0) return;
      if (runs_ > 0 && run_[runs_ - 1].two == two) run_[runs_ - 1].lines.n += left;
      else run_[runs_++] = {{begin, left}, two};
    };
    Run piece[8];
    int count = 0;
    for (idx i = 0; i < pieces_; ++i) {
      if (i == 0 || i == pieces_ - 1) {
        const idx lines = lines_of(i);
        count = 0;
        if (is_thin(lines)) piece[count++] = {{0, lines}, Thin};
        else
          each_stretch(!upper_, lines, [&](idx n, Panel panel) {
            unsigned two = 0;
            for (int b = 0; b < stretches_; ++b) two |= unsigned(has_two(panel, stretch_[b].panel)) << b;
            piece[count++] = {{0, n}, two};
          });
      }
      for (int q = 0; q < count; ++q) add(piece[q].lines.n, piece[q].two);
    }
  }

  void add_lines(Span own) {
    BothLines s = in_place_ ? sums(Scaled::Sums, -0.0) : sums(Scaled::Rows, 0);
    if (!in_place_) s.depth = Facts::depth(u_.k);
    const Taking two = in_place_ ? Taking::InTwos : Taking::InFours;
    find_runs(own);
    unsigned changes = 0;
    bool more = false;
    for (int i = 0; i < runs_; ++i) {
      const Run& run = run_[i];
      if (run.two == Thin) add_thin(run.lines);
      else if (run.two == 0) add_rectangle(s, run.lines, block_, Taking::One);
      else changes |= run.two ^ run.two >> 1, more = true;
    }
    if (!more) return;

    // Stretches of the block that meet the other runs alike go together.
    for (int b = 0, first = 0; b < stretches_; first = ++b) {
      while (b + 1 < stretches_ && !(changes >> b & 1)) ++b;
      const Span lines{stretch_[first].lines.from, stretch_[b].lines.end() - stretch_[first].lines.from};
      if (own.n < 8 * runs_) {
        add_mixed(s, own, lines, 1u << b, two);
        continue;
      }
      for (int i = 0, next; i < runs_; i = next) {
        const int kind = chains(run_[i], 1u << b);
        for (next = i + 1; next < runs_ && chains(run_[next], 1u << b) == kind;) ++next;
        const Span alike{run_[i].lines.from, run_[next - 1].lines.end() - run_[i].lines.from};
        if (kind > 0) add_rectangle(s, alike, lines, kind == 2 ? two : Taking::One);
      }
    }
  }

  void add_thin(Span rest) const {
    if (u_.trans == NoTrans) return add_rectangle(sums(Scaled::Columns, 0), rest, block_, Taking::OntoC);
    const bool keeps_sign = pieces_ > 1 && Facts::own_version(0, 0, {}) == packing::PackAInStrips;
    add_rectangle(sums(Scaled::Sums, keeps_sign ? -0.0 : 0.0), rest, block_, Taking::One);
  }
};

template <class Facts, auto RowShares>
constexpr blas::BothSums both_sums{Beside<Facts>::room, Beside<Facts>::copy, Beside<Facts>::add, RowShares};

}  // namespace
