// A product that is cut into even shares of its rows, formed as one with the bits of the shares.
#pragma once

#include "base/team.hpp"
#include "blas/kernel/common/gemm/beside.hpp"
#include "blas/kernel/common/gemm/streamed.hpp"

namespace {

// The narrow tiles of a set whose other tiles have one chain.
struct TwoChains {
  static constexpr idx mr = 4, nr = 4, kr = 1;
  using Rows = Panels<Panel{4, 1}>;
  using Columns = Panels<Panel{4}, Panel{3}, Panel{2}, Panel{1}>;
  static constexpr Chains chains(Panel, Panel) { return {2, 4}; }
};

// A share ends with narrow panels of rows, whose tiles may have two chains where all others have one. So all
// rows are formed with one chain, and these once more, from copies that lie side by side: first the widest
// panels of all shares. Beside a panel of columns those with two chains come last.
template <class Product, class Facts>
class RowShares {
 public:
  // Some columns of g, from between two panels. False: C is as it was. So only the first step may refuse.
  static bool multiply(const GemmCall& g, idx shares, idx unit, Span columns) {
    const Span last = share(g.m, {shares - 1, shares}, unit);
    const Kind kind = kind_of(g, last.n);
    if (last.from > 0 && kind_of(g, last.from / (shares - 1)) != kind)
      return multiply(g.rows(0, last.from), shares - 1, unit, columns) &&
             multiply(g.rows(last.from, last.n), 1, unit, columns);
    GemmCall own = g.columns(columns.from, columns.n);
    if (kind == Kind::Thin) {
      if (Set::fused) Product::multiply_thin_part(own, Facts::own_version(g.n, g.k, {}));
      return Set::fused;  // else their orders follow their shape
    }
    if (shares == 1) {
      bool memory = true;
      Product::packed(own, Facts::depth(g.k), 0, memory);
      return true;
    }
    // Tiles that read a transposed A go along the rows of C, and the processor then fetches columns that
    // another thread writes to. That takes twice as long as all else.
    constexpr idx room = 8192;
    alignas(64) double turned[room];
    const idx height = round_up(g.m, 8);
    if (columns.n < g.n && g.ta != NoTrans && height * g.k <= room) {
      Beside<Facts>::copy(g.m, g.k, g.a, g.ta, 1, {turned, height});
      own.ta = NoTrans, own.a = {turned, height};
    }
    return RowShares(own, shares, unit).multiply_all();
  }

 private:
  enum class Kind { Thin, Narrow, Usual };
  struct Narrow {
    idx row, width, before;  // `before`: rows in the panels before this one
  };

  static constexpr idx most = 128;
  const GemmCall& g_;
  idx panels_ = 0, rows_ = 0;
  Narrow panel_[most];

  INLINE static Kind kind_of(const GemmCall& g, idx rows) {
    bool thin = rows < Facts::min_m || g.n < Facts::min_n || g.k < Facts::min_k;
    if constexpr (requires { Facts::one_minimum; }) thin = Facts::thin(g.rows(0, rows));
    return thin ? Kind::Thin : rows < 8 ? Kind::Narrow : Kind::Usual;
  }
  INLINE static bool has_two(idx width, Panel q) { return Facts::chains({int(width)}, q).count == 2; }
  // How many of the lines that are left lie in panels of this width.
  INLINE static idx taken(Panel p, idx left) {
    return left < p.least ? 0 : min(left, round_down(left - p.least, p.width) + p.width);
  }

  INLINE RowShares(const GemmCall& g, idx shares, idx unit) : g_(g) {
    if (g.k < 4) return;  // one step after the other
    for (const Panel panel : Facts::Rows::all)
      for (idx i = 0; has_two(panel.width, {1}) && i < shares; ++i) {
        const Span rows = share(g.m, {i, shares}, unit);
        idx from = rows.from;
        for (const Panel* p = Facts::Rows::all; p->width > panel.width; ++p)
          from += taken(*p, rows.end() - from);
        for (const idx end = from + taken(panel, rows.end() - from); from < end; from += panel.width) {
          if (panels_ < most) panel_[panels_] = {from, panel.width, rows_};
          ++panels_, rows_ += panel.width;
        }
      }
  }

  // The first of the narrow panels that have two chains beside this one of columns.
  INLINE idx first_with_two(Panel q) const {
    idx i = panels_;
    while (i > 0 && has_two(panel_[i - 1].width, q)) --i;
    return i;
  }

  bool multiply_all() {
    if (panels_ > most) return false;
    constexpr idx corner_size = 6144;
    alignas(64) double corner[corner_size];
    const idx size = rows_ * (g_.k + g_.n);
    double* const work = size <= corner_size ? corner : static_cast<double*>(serv::allocate(8 * size, 128));
    if (work != corner && serv::check_ptr(work, "gemm")) return false;
    CMat a{};
    for (idx j = 0, n; j < g_.n; j += n) {
      // Neighbours that meet the same panels with two chains go together.
      idx from = panels_;
      n = 0;
      for (const Panel q : Facts::Columns::all) {
        const idx more = taken(q, g_.n - j - n);
        if (more > 0 && n > 0 && first_with_two(q) != from) break;
        if (more > 0) from = first_with_two(q), n += more;
      }
      const GemmCall own = g_.columns(j, n);
      if (from == panels_) {
        multiply_alike(own, false);
      } else if (from == 0 && rows_ == g_.m) {
        multiply_alike(own, true);
      } else {
        if (!a.p) a = copy_rows(work);
        multiply_twice(own, a, from, work + rows_ * g_.k);
      }
    }
    if (work != corner) serv::deallocate(work);
    return true;
  }

  // All elements in one chain a block of the depth, or all in two.
  static void multiply_alike(const GemmCall& g, bool two) {
    const idx depth = Facts::depth(g.k);
    if (two ? is_thin(g) && (g.m <= g.n || g.alpha == 1) : is_streamed(g, depth))
      return two ? ThinProduct::multiply<two_chains>(as_blocks(g), depth) : stream(as_blocks(g), depth);
    const auto multiply_all =
        two ? BlockedProduct<TwoChains>::multiply_all : BlockedProduct<typename Facts::Tiles>::multiply_all;
    if (!multiply_all(as_blocks(g), depth)) Product::without_packing(g);
  }

  // f.operator()<W>(panel) for those from this one on.
  template <class F>
  INLINE void each_panel(idx from, F f) const {
    for (const Narrow* p = panel_ + from; p < panel_ + panels_; ++p)
      p->width == 4   ? f.template operator()<4>(*p)
      : p->width == 2 ? f.template operator()<2>(*p)
                      : f.template operator()<1>(*p);
  }

  CMat copy_rows(double* to) const {
    const CMat a = g_.a;
    if (g_.ta == NoTrans)
      each_panel(0, [&]<int W>(const Narrow& p) INLINED {
        for (idx l = 0; l < g_.k; ++l) store<W>(to + p.before + l * rows_, load<W>(a.p + p.row + l * a.ld));
      });
    else
      each_panel(0, [&]<int W>(const Narrow& p) {
        for (idx i = 0; i < W; ++i)
          __builtin_memcpy(to + (p.before + i) * g_.k, a.p + (p.row + i) * a.ld, 8 * g_.k);
      });
    return {to, g_.ta == NoTrans ? rows_ : g_.k};
  }

  void multiply_twice(GemmCall g, CMat a, idx from, double* copy) const {
    const idx before = panel_[from].before, rows = rows_ - before;
    const GemmCall all = g;
    g.m = rows, g.a = g.ta == NoTrans ? a.from(before + 1, 1) : a.from(1, before + 1), g.c = {copy, rows};
    if (g.beta != 0)
      each_panel(from, [&]<int W>(const Narrow& p) INLINED {
        for (idx j = 0; j < g.n; ++j)
          store<W>(copy + p.before - before + j * rows, load<W>(all.c.p + p.row + j * all.c.ld));
      });
    multiply_alike(g, true);
    multiply_alike(all, false);
    each_panel(from, [&]<int W>(const Narrow& p) INLINED {
      for (idx j = 0; j < g.n; ++j)
        store<W>(all.c.p + p.row + j * all.c.ld, load<W>(copy + p.before - before + j * rows));
    });
  }
};

}  // namespace
