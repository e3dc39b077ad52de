// The routines of triangular, symmetric and band matrices, one rounding after the other as each kernel set
// promises them. They work on the caller's own arrays, whose addresses have a say.
#pragma once

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "base/views.hpp"
#include "support/ordered.hpp"

// Recomputes in place, on the caller's x, y and matrix, what one kernel set gives for these
// products, rank updates and solves, down to the last rounding. The fields choose shape, storage
// and arithmetic. Small helpers turn rows of a column into Terms, and a Sum adds these in the
// order that the style, the strides and the addresses call for. The routines walk the columns
// singly, in pairs or in fours, update vectors mostly through gain, and read old values before
// they overwrite them.
struct Oracle {
  std::string set;
  Style style;
  bool twin;  // or a reproducibility mode
  int bytes;  // the boundary that the routine's sums follow, or 0
  bool upper, transposed, unit, contiguous;
  idx n, k;  // k diagonals beside the main one; n for a whole triangle
  double alpha;
  // Band storage puts element (i, j) in row i - j plus a constant of column j, so a stride one
  // shorter lets the plain index pair (i, j) reach it.
  DMat matrix;  // a band with its columns one closer together
  bool packed;
  DVec x, y;

  double& A(idx i, idx j) const {
    if (!packed) return matrix(i, j);
    // i counts from row 1 in both triangles; the lower offset already leaves out the rows above
    // the diagonal. With n = 4, lower (3, 2) is at 2 + 1 * 6 / 2 = 5, behind the four elements of
    // column 1 and (2, 2).
    return matrix.p[(i - 1) + (upper ? j * (j - 1) / 2 : (j - 1) * (2 * n - j) / 2)];
  }
  idx top(idx j) const { return upper ? std::max<idx>(1, j - k) : j + 1; }  // the rows beside the diagonal
  idx bottom(idx j) const { return upper ? j - 1 : std::min(n, j + k); }

  bool trees() const { return style.trees; }
  bool fused() const { return style.trees || style.fuses; }
  // Updates of a vector round once with trees as well as with fuses, whereas Sum::add fuses for
  // fuses alone.
  void gain(double& sum, double a, double t) const { sum = fused() ? std::fma(a, t, sum) : sum + a * t; }
  double paired(double y, const Terms& t) const {
    return std::fma(t[0].a, t[0].x, std::fma(t[2].a, t[2].x, y)) + std::fma(t[1].a, t[1].x, t[3].a * t[3].x);
  }
  // Whether row i is in one of the whole blocks of the rows `from` to `to`, which begin at a boundary of
  // `first` when there are at least `least` rows.
  bool in_block(idx i, idx from, idx to, idx block, const double* first, idx least = 0) const {
    const idx rows = to - from + 1, address = reinterpret_cast<std::uintptr_t>(first);
    // Counts the doubles before the first boundary; off the 8-byte grid all rows are lead and no
    // block begins. With bytes = 16, an address 8 past a boundary, 10 rows and blocks of 4, the
    // lead is 1 and the blocks hold offsets 1 to 8.
    const idx lead = bytes == 0 || rows < least ? 0
                     : address % 8              ? rows
                                                : (bytes - address % bytes) % bytes / 8;
    return i - from >= lead && i - from < lead + (rows - lead) / block * block;
  }

  Sum sum(double start) const { return {style, bytes, start}; }
  Terms down(idx j, idx from, idx to, double sign = 1) const {
    Terms t;
    for (idx i = from; i <= to; ++i) t.push_back({sign * A(i, j), x(i)});
    return t;
  }
  Terms up(idx j, idx from, idx to, double sign = 1) const {
    const Terms t = down(j, to, from, sign);
    return {t.rbegin(), t.rend()};
  }
  void add_column(DVec v, idx j, idx from, idx to, double t) const {
    for (idx i = from; i <= to; ++i) gain(v(i), A(i, j), t);
  }
  double d(idx j) const { return unit ? x(j) : A(j, j) * x(j); }
  double divided(double value, idx j) const { return unit ? value : value / A(j, j); }
  // A group's columns as digits, from column g on.
  static std::vector<idx> members(idx g, const std::string& digits) {
    std::vector<idx> all;
    for (const char digit : digits) all.push_back(g + digit - '0');
    return all;
  }

  // --- symmetric products, after beta ---

  void symmetric_column(idx j) const {
    // The stored column serves twice: as a column it goes to the rows beside the diagonal, and as
    // the mirrored row its dot product with x goes to y(j).
    const double t = alpha * x(j);
    const Terms terms = down(j, top(j), bottom(j));
    const double s = !contiguous        ? sum(0).alternating(terms)
                     : style.lanes == 8 ? sum(0).eight(terms)
                                        : sum(0).first(terms, &y(top(j)));
    add_column(y, j, top(j), bottom(j), t);
    gain(y(j), A(j, j), t), gain(y(j), alpha, s);
  }
  double shared_sum(double start, idx j, idx from, idx to, idx least) const {
    if (!contiguous) return sum(start).one(down(j, from, to));
    if (style.lanes == 8) return sum(start).eight(down(j, from, to));
    return sum(start).group(down(j, from, to), &y(from), trees() ? least : 0);
  }
  void symv() const {
    idx g = 1;
    for (; g + 3 <= n; g += 4) {
      // These rows lie outside the group's 4 x 4 diagonal block. They take all four columns at
      // once here, and give back their mirrored part in shared_sum below.
      const idx from = upper ? 1 : g + 4, to = upper ? g - 1 : n;
      for (idx i = from; i <= to; ++i) {
        Terms row;
        for (const idx j : members(g, !contiguous ? "3210" : upper ? "2301" : "0123"))
          row.push_back({A(i, j), alpha * x(j)});
        if (trees() && !(contiguous && in_block(i, from, to, 4, &y(from), 315))) y(i) = paired(y(i), row);
        else
          for (const Term& t : row) gain(y(i), t.a, t.x);
      }
      for (idx i = g; i < g + 4; ++i) {
        for (const idx j : members(g, upper && contiguous ? "2310" : "0123"))
          if (upper ? j >= i : j <= i) gain(y(i), A(i, j), alpha * x(j));
        const Terms own = upper ? down(i, g, i - 1) : down(i, i + 1, g + 3);
        // The mirrored terms inside the block start the sum, the first as a plain rounded product,
        // and the rows outside follow in the same sum.
        const double seed = own.empty() ? 0.0 : sum(own[0].a * own[0].x).one({own.begin() + 1, own.end()});
        gain(y(i), alpha, shared_sum(seed, i, from, to, 315));
      }
    }
    for (; g <= n; ++g) symmetric_column(g);
  }
  void spmv() const {
    idx j = 1;
    for (; contiguous && j < n; j += 2) {
      const idx i = j + 1, from = upper ? 1 : j + 2, to = upper ? j - 1 : n;
      const double tj = alpha * x(j), ti = alpha * x(i);
      for (idx r = from; r <= to; ++r)
        if (!fused() && !in_block(r, from, to, style.lanes, &y(from))) y(r) += tj * A(r, j) + ti * A(r, i);
        else if (upper) gain(y(r), A(r, j), tj), gain(y(r), A(r, i), ti);
        else gain(y(r), A(r, i), ti), gain(y(r), A(r, j), tj);
      gain(y(j), A(j, j), tj);
      if (upper) gain(y(j), A(j, i), ti), gain(y(i), A(i, i), ti);
      else if (fused()) gain(y(i), A(i, i), ti), gain(y(i), A(i, j), tj);
      else y(i) += tj * A(i, j) + ti * A(i, i);
      // The element between the two columns counts once for each of them: one use was added to y
      // directly above, the other starts the sum of the other column.
      gain(y(j), alpha, shared_sum(upper ? 0 : x(i) * A(i, j), j, from, to, 0));
      gain(y(i), alpha, shared_sum(upper ? x(j) * A(j, i) : 0, i, from, to, 0));
    }
    // An odd n leaves a last lower column with nothing but its diagonal. symmetric_column would
    // also add alpha * 0, which can turn a -0 into +0.
    if (contiguous && !upper && j == n) return gain(y(n), A(n, n), alpha * x(n));
    for (; j <= n; ++j) symmetric_column(j);
  }
  void sbmv() const {
    const idx clipped = upper ? std::min(n, k) : 0;
    for (idx j = 1; j <= n; ++j) {
      const idx i = j + 1;
      // A pair needs both columns in the same range: cut off at row 1, or of full length. Upper
      // with n = 8 and k = 3 gives 1-2, 3, 4-5, 6-7, 8; lower gives 1-2, 3-4 and then 5 to 8
      // singly.
      if (!contiguous || i > (j <= clipped ? clipped : upper ? n : n - k)) {
        symmetric_column(j);
        continue;
      }
      const double tj = alpha * x(j), ti = alpha * x(i);
      double sj = 0, si = 0;
      if (j <= clipped) {
        sj = x(i) * A(j, i), gain(y(i), A(j, i), tj);
      } else if (k > 0 && upper) {
        sj = x(i) * A(j, i), si = x(j) * A(j, i);
        // Column j starts one row above column i, so its top element is handled apart, both as
        // column and as mirrored row, and the loops below keep to the rows that both have.
        gain(sj, A(j - k, j), x(j - k)), gain(y(j - k), A(j - k, j), tj);
      } else if (k > 0) {
        sj = x(i) * A(i, j), si = x(j) * A(i, j);
        gain(si, A(i + k, i), x(i + k)), gain(y(i + k), A(i + k, i), ti);
      }
      const idx from = top(i), to = bottom(j);
      add_column(y, j, from, to, tj), add_column(y, i, from, to, ti);
      gain(y(j), A(j, j), tj), gain(y(j), alpha, shared_sum(sj, j, from, to, 177));
      gain(y(i), A(i, i), ti), gain(y(i), alpha, shared_sum(si, i, from, to, 177));
      ++j;
    }
  }

  // --- the general band of m rows, k diagonals below the main one and ku above, after beta ---

  void gbmv(idx m, idx ku) const {
    // The columns split where the band is cut at the top, whole, and cut at the bottom: m = n =
    // 10, k = 2 and ku = 3 give 1 to 3, 4 to 8 and 9 to 10. Pairs start afresh in each range.
    const idx first_end = std::min(n, ku), ends[]{0, first_end, std::max(first_end, std::min(m, n) - k), n};
    for (int range = 1; range <= 3; ++range)
      for (idx j = ends[range - 1] + 1; j <= ends[range]; ++j) {
        const idx from = std::max<idx>(1, j - ku), to = std::min(m, j + k);
        const bool left = (j - ends[range - 1]) % 2 == 1;
        Sum s = sum(0);
        if (!transposed) {
          add_column(y, j, from, to, alpha * x(j));
          continue;
        } else if (!contiguous && range == 2) {
          Terms pairs;
          for (idx i = from; i < to; i += 2) pairs.push_back({A(i, j) * x(i) + A(i + 1, j) * x(i + 1), 1});
          s.first(pairs).one(down(j, from + 2 * pairs.size(), to));
        } else if (!contiguous || (left && j == ends[range])) {
          s.single(down(j, from, to), contiguous ? &x(from) : &A(from, j));
        } else if (left) {
          // After the first range the next column begins a row lower, so this column's first
          // product starts the sum and the rest follows the neighbour's address.
          const idx shared = range == 1 ? from : from + 1;
          const double head = range > 1 && from <= to ? A(from, j) * x(from) : 0;
          gain(y(j), sum(head).first(down(j, shared, to), &A(shared, j + 1)), alpha);
          continue;
        } else {
          const idx shared = std::min(m, j - 1 + k);
          s.second(down(j, from, shared), &A(from, j)).one(down(j, std::max(from, shared + 1), to));
        }
        gain(y(j), s, alpha);
      }
  }

  // --- rank updates ---

  void rank1() const {
    for (idx j = 1; j <= n; ++j)
      for (idx i = upper ? 1 : j; i <= (upper ? j : n) && x(j) != 0; ++i) gain(A(i, j), x(i), alpha * x(j));
  }
  void rank2() const {
    const auto active = [&](idx j) { return j <= n && (x(j) != 0 || y(j) != 0); };
    for (idx j = 1; j <= n; ++j)
      for (idx i = upper ? 1 : j; i <= (upper ? j : n) && active(j); ++i) {
        const double t1 = alpha * y(j), t2 = alpha * x(j);
        double& a = A(i, j);
        // Columns pair as 1-2, 3-4 and so on; for j = 4 left is 3, and the rows common to both are
        // 1 to 3 in the upper triangle or 4 to n in the lower.
        const idx left = j - (j - 1) % 2, from = upper ? 1 : left + 1, to = upper ? left : n;
        const bool pairs = contiguous && !packed;
        const bool shared = pairs && active(left) && active(left + 1) && i >= from && i <= to;
        bool y_first = set == "avx512_orq" && packed && !contiguous;
        if (trees() && shared) y_first = in_block(i, from, to, 4, &A(from, upper ? left : left + 1), 182);
        if (trees() && !contiguous && !packed)
          y_first = upper ? in_block(i, 1, j, 16, &A(1, j)) : in_block(i, j, n, 16, &A(j, j));

        // With an odd n the last lower column is the single element (n, n). Both terms are equal
        // there, and the order of the factors decides the rounding.
        if (pairs && !upper && left == n) {
          if (trees() && !twin) gain(a, 2 * alpha, x(n) * y(n));
          else if (fused()) gain(a, 2 * x(n), alpha * y(n));
          else if ((set == "brak3" || set == "avx") && !twin) a += 2 * alpha * x(n) * y(n);
          else a += 2 * x(n) * y(n) * alpha;
        } else if (!fused() && (shared || !contiguous)) {
          a += x(i) * t1 + y(i) * t2;
        } else if (y_first) {
          gain(a, y(i), t2), gain(a, x(i), t1);
        } else {
          gain(a, x(i), t1), gain(a, y(i), t2);
        }
      }
  }

  // --- triangular products ---

  // f(first column, columns) for groups of four and for single columns, which are the first n mod 4 or the
  // last.
  template <class F>
  void in_fours(bool ascending, bool singles_at_the_start, F f) const {
    std::vector<std::pair<idx, int>> all;
    // With n = 10 the columns come as 1, 2, 3-6, 7-10 or as 1-4, 5-8, 9, 10. Descending order
    // turns the list round, but f still gets a group's lowest column.
    for (idx j = 1; j <= n; j += all.back().second)
      all.push_back({j, (singles_at_the_start ? j <= n % 4 : j + 3 > n) ? 1 : 4});
    if (!ascending) std::reverse(all.begin(), all.end());
    for (const auto& [j, columns] : all) f(j, columns);
  }
  // The terms of result r of a group that lie in the group's own triangle.
  std::string product_corner(int r) const {
    // Whatever the order, result r takes the digits r to 3 or 0 to r and no others. The first
    // digit stands apart, as its product starts the sum without an addition.
    const std::vector<std::string> on{"0123", "123", "23", "3"}, back{"0", "10", "210", "3210"},
        ascending{"0", "01", "012", "0123"};
    if (!packed) return (upper != transposed ? on : back)[r];
    if (!upper) return (transposed ? on : ascending)[r];
    if (!transposed) return contiguous && r == 0 ? "1230" : on[r];
    if (!contiguous) return unit && r > 1 ? (r == 2 ? "021" : "0312") : ascending[r];
    return r < 2 ? back[r] : r == 2 ? (unit ? "210" : "120") : unit ? "3120" : "1230";
  }
  void triangular_product() const {  // one block of a full triangle, or a packed one
    const auto column = [&](idx j) {
      if (!transposed) add_column(x, j, top(j), bottom(j), x(j)), x(j) = d(j);
      else if (contiguous || packed) x(j) = sum(d(j)).one(down(j, top(j), bottom(j)));
      else x(j) = sum(d(j)).single(down(j, top(j), bottom(j)), &A(top(j), j), false);
    };
    if (transposed && !contiguous && !packed) {
      // x(j) may be overwritten only when no later column reads it: upper columns read the rows
      // above and so run from n down, lower ones from 1 up.
      for (idx j = 1; j <= n; ++j) column(upper ? n + 1 - j : j);
      return;
    }
    in_fours(upper != transposed, packed && !transposed ? !upper : upper, [&](idx g, int columns) {
      if (columns == 1) return column(g);
      const idx from = upper ? 1 : g + 4, to = upper ? g - 1 : n;
      // All four results need the old x of the group, so they wait here until the rows outside
      // have used it too.
      double now[4];
      for (int r = 0; r < 4; ++r) {
        const std::vector<idx> terms = members(g, product_corner(r));
        for (const idx j : terms) {
          const double a = j == g + r && unit ? 1 : transposed ? A(j, g + r) : A(g + r, j);
          if (j == terms[0]) now[r] = a * x(j);
          else gain(now[r], a, x(j));
        }
        const double* aligned = &A(from, upper && !packed ? g : g + 3);
        if (transposed) now[r] = sum(now[r]).group(down(g + r, from, to), aligned, trees() ? 589 : 0);
      }
      for (idx i = from; i <= to && !transposed; ++i) {
        Terms t;
        for (const idx j : members(g, upper || packed ? "0123" : "3210")) t.push_back({A(i, j), x(j)});
        if (packed) x(i) += sum(t[0].a * t[0].x).one({t[1], t[2], t[3]});
        else if (trees() && !(contiguous && in_block(i, from, to, 16, &x(from)))) x(i) = paired(x(i), t);
        else
          for (const Term& term : t) gain(x(i), term.a, term.x);
      }
      for (int r = 0; r < 4; ++r) x(g + r) = now[r];
    });
  }
  void tbmv() const {
    const idx pairs = contiguous ? std::max<idx>(0, n - k) / 2 : 0;
    for (idx done = 0; done < n; ++done) {
      const idx j = upper != transposed ? done + 1 : n - done, i = upper != transposed ? j + 1 : j - 1;
      if (transposed && done < 2 * pairs) {
        const int line = bytes ? 64 : 0, least = trees() ? 17 : 0;
        // Both columns follow the address of x(top(i)). This sum has to come before x(i) is
        // written, since it may read the old x(i).
        const double first = sum(d(j)).first(down(j, top(j), bottom(j)), &x(top(i)), line, least);
        x(i) = sum(d(i)).second(down(i, top(i), bottom(i)), &x(top(i)), line, least);
        x(j) = first, ++done;
      } else if (transposed) {
        x(j) = upper && !contiguous ? sum(d(j)).single(up(j, bottom(j), top(j)), nullptr, false)
                                    : sum(d(j)).single(down(j, top(j), bottom(j)), &A(top(j), j), contiguous);
      } else if (!upper && contiguous && done >= k && i >= 1) {  // the left column goes first
        // The diagonal goes first, because column i also adds to row j and must find x(j) already
        // multiplied.
        const double tj = x(j), ti = x(i);
        x(j) = d(j), x(i) = d(i), ++done;
        add_column(x, i, top(i), bottom(i), ti), add_column(x, j, top(j), bottom(j), tj);
      } else {
        add_column(x, j, top(j), bottom(j), x(j)), x(j) = d(j);
      }
    }
  }

  // --- triangular solves ---

  void eliminate(idx j) const { x(j) = divided(x(j), j), add_column(x, j, top(j), bottom(j), -x(j)); }
  void triangular_solve(bool band) const {  // a band, or one block of a full triangle
    for (idx done = 0; done < n; ++done) {
      const idx j = upper == transposed ? done + 1 : n - done, i = upper ? j + 1 : j - 1;
      if (!transposed) {
        eliminate(j);
      } else if (!contiguous) {
        x(j) = divided(upper ? sum(x(j)).single(down(j, top(j), j - 1, -1), &A(top(j), j), false)
                             : sum(x(j)).single(up(j, bottom(j), j + 1, -1), nullptr, false),
                       j);
      } else if ((band && done < k) || done == n - 1) {
        const bool upwards = !band && !upper && set == "brak3";
        const Terms terms = upwards ? up(j, n, 2, -1) : down(j, top(j), bottom(j), -1);
        x(j) = divided(sum(x(j)).single(terms, &x(top(j))), j);
      } else {
        const int least = trees() ? 29 : 0;
        // Rows that both unknowns need and that are already solved. In a band x(j) can have one
        // more, at the far end, which is added last for upper and first for lower.
        const idx from = upper ? top(i) : j + 1, to = upper ? j - 1 : bottom(i);
        Sum first = sum(x(j)), second = sum(x(i));
        if (upper) {
          first.first(down(j, from, to, -1), &A(from, i), 0, least)
              .one(down(j, top(j), std::min(from, j) - 1, -1));
          second.second(down(i, from, to, -1), &A(from, i), 0, least);
        } else {
          first.one(down(j, std::max(to, j) + 1, bottom(j), -1)).first(up(j, to, from, -1));
          second.second(up(i, to, from, -1));
        }
        x(j) = divided(first, j), x(i) = second, ++done;
        // Only now is x(j) known, so its term enters x(i) apart from the sums. With k = 0 the
        // element (j, i) lies outside the band and is not read.
        if (!band) gain(x(i), -A(j, i), x(j));
        else if (k > 0) x(i) -= A(j, i) * x(j);
        x(i) = divided(x(i), i);
      }
    }
  }
  void tpsv() const {
    in_fours(upper == transposed, upper, [&](idx g, int columns) {
      if (columns == 1 && !transposed) return eliminate(g);
      const idx last = g + columns - 1;
      for (idx j = g; j <= last && transposed; ++j) {
        const Terms known = upper ? down(j, 1, g - 1, -1) : up(j, n, last + 1, -1);
        x(j) = columns == 1 ? sum(x(j)).one(known) : sum(x(j)).group(known, upper ? &A(1, last) : nullptr);
      }
      for (int step = 0; step < columns; ++step) {
        const idx r = upper == transposed ? g + step : last - step;
        std::string terms = upper && transposed ? "012" : upper || transposed ? "321" : "210";
        // Names the unknowns of this group that are already solved: for upper transposed, step 2
        // takes 0 and 1; for lower untransposed, step 2 takes 1, then 0.
        terms = upper || transposed ? terms.substr(0, step) : terms.substr(3 - step);
        if (upper && !transposed && !contiguous && set != "tolv" && step > 1)
          terms = step == 2 ? "23" : "213";
        for (const idx j : members(g, terms)) gain(x(r), transposed ? -A(j, r) : -A(r, j), x(j));
        x(r) = divided(x(r), r);
      }
      for (idx j = g; j <= last && !transposed; ++j)
        add_column(x, j, upper ? 1 : g + 4, upper ? g - 1 : n, -x(j));
    });
  }
};
