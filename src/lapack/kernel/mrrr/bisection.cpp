// Bisection on Sturm counts. An interval whose ends have different counts holds as many eigenvalues; it is
// halved, and a half without any is dropped, until all intervals are narrow. To select by number, two points
// with the counts il - 1 and iu are sought first. Within a cluster there may be none, and then some of the
// values found at the two ends are discarded.
#include <iterator>

#include "base/team.hpp"
#include "lapack/kernel/auxiliary/selection_sort.hpp"
#include "lapack/kernel/mrrr/mrrr.hpp"
#include "lapack/kernel/mrrr/selection.hpp"
#include "lapack_ps/sturm.hpp"

namespace lapack {
namespace {

using std::fabs;

// The intervals of dlaebz. Those before `first` have converged.
struct Intervals {
  // One row for each interval, the lower end in column 1 and the upper in column 2. The leading
  // dimension is also the room for intervals.
  DMat ends;
  Mat<idx> counts;
  Array<idx> wanted;  // null unless points with these counts are sought
  idx first, last;

  Interval operator[](idx i) const { return {ends(i, 1), ends(i, 2)}; }
  void set(idx i, idx end, double x, idx count) { ends(i, end) = x, counts(i, end) = count; }

  // False if it takes a new interval and there is no room.
  bool cut(idx i, double x, idx count) {
    // The point becomes the lower end, the upper end, or both when its count is the one sought;
    // the counts are then equal, and the interval retires.
    if (wanted.p) {
      if (count <= wanted(i)) set(i, 1, x, count);
      if (count >= wanted(i)) set(i, 2, x, count);
      return true;
    }
    count = min(counts(i, 2), max(counts(i, 1), count));  // rounding can make counts fall
    // A half without eigenvalues is dropped by moving an end. With counts 2 and 7, a point with
    // count 7 becomes the upper end and one with count 2 the lower.
    if (count == counts(i, 2)) ends(i, 2) = x;
    else if (count == counts(i, 1)) ends(i, 1) = x;
    else if (last >= ends.ld) return false;
    else {
      // Row i keeps the lower part and the new row takes the upper: with counts 2 and 7 and a
      // point of count 4 they hold 2 to 4 and 4 to 7. The new row must copy the old upper end
      // before row i loses it.
      ++last;
      set(last, 1, x, count);
      set(last, 2, ends(i, 2), counts(i, 2));
      set(i, 2, x, count);
    }
    return true;
  }
  // Moves converged intervals to the front. What is swapped into row i was already looked at in
  // this pass and stays active, so no row is missed. Callers cannot rely on the order of the rows
  // afterwards.
  void retire(double abstol, double reltol) {
    for (idx i = first; i <= last; ++i) {
      const Interval x = (*this)[i];
      if (!(fabs(x.width()) < max(abstol, reltol * x.magnitude()) || counts(i, 1) >= counts(i, 2))) continue;
      for (const idx end : {1, 2})
        std::swap(ends(i, end), ends(first, end)), std::swap(counts(i, end), counts(first, end));
      if (wanted.p) std::swap(wanted(i), wanted(first));
      ++first;
    }
  }
};

// The search of dstebz and dlarrd. They differ in their Rules: the bounds of the spectrum, the tolerances,
// and what they tell about each value.
template <class Rules>
struct Search {
  Rules rules;
  Selection wanted;
  idx n;
  CArray d, e2;
  double pivmin, reltol;
  idx& m;
  DArray w;
  Array<idx> iblock;
  DArray work;
  Array<idx> iwork;
  Interval range{wanted.vl, wanted.vu}, inner{};  // what lies outside `inner` may be too much
  // Summed over the blocks: how many eigenvalues count as lying at or below range.left and
  // range.right. discard_surplus compares them with il - 1 and iu.
  idx below_range = 0, up_to_range_end = 0;
  bool unconverged = false;

  // Seeks the two points with job 3 of dlaebz. Both rows start as the whole spectrum, with the
  // counts -1 and n + 1 that no point can have; the first points tried are its two ends.
  idx find_range() {
    const auto [all, norm] = rules.whole();
    double ends[]{all.left, all.left, all.right, all.right}, start[]{all.left, all.right};
    idx counts[]{-1, -1, n + 1, n + 1}, sought[]{wanted.il - 1, wanted.iu}, intervals;
    const idx failed = dlaebz(3, halvings(norm, pivmin), n, 2, 2, 0, rules.abstol(norm), reltol, pivmin, d,
                              {}, e2, sought, ends, start, intervals, counts);
    if (failed && Rules::strict) return failed;
    // retire may have swapped the two rows, so sought tells which is which. range lies between
    // their outer ends, inner between the ends that face each other.
    const int high = sought[1] == wanted.iu, low = 1 - high;
    range = {ends[low], ends[2 + high]}, inner = {ends[2 + low], ends[high]};
    // A count still at -1 or n + 1 shows that the bounds of the spectrum did not enclose the
    // point.
    return counts[low] < 0 || counts[low] >= n || counts[2 + high] < 1 || counts[2 + high] > n ? 4 : 0;
  }

  // A block of order 1 is its own eigenvalue. With pivmin taken off, a value up to pivmin above an
  // end counts as lying at or below it, in the tallies and in the choice alike.
  void single(idx block, idx row) {
    const double x = d(row) - pivmin;
    below_range += range.left >= x, up_to_range_end += range.right >= x;
    if (wanted.range != 'A' && !(range.left < x && x <= range.right)) return;
    ++m;
    w(m) = d(row), iblock(m) = block;
    rules.found(m, 1, 0);
  }

  // Cuts the bounds of the block to the range, counts at both ends, bisects, and writes each
  // eigenvalue to the place that its number gives. A block wholly above the range adds nothing to
  // either tally.
  idx bisect(idx block, idx first, idx order) {
    Interval bounds = rules.block(first, first + order - 1);
    const double abstol = rules.abstol(bounds.magnitude());
    if (wanted.range != 'A') {
      if (bounds.right <= range.left) {
        below_range += order, up_to_range_end += order;
        return 0;
      }
      bounds = {max(bounds.left, range.left), min(bounds.right, range.right)};
      if (bounds.left >= bounds.right) return 0;
    }
    const DMat ends{work.p, order};
    const Mat<idx> counts{iwork.p, order};
    const auto run = [&](idx job, idx& result) {
      // Room for `order` intervals is enough, since both parts of a split hold at least one
      // eigenvalue. The ends take 2 * order numbers of work, the middles another `order`.
      return dlaebz(job, halvings(bounds.width(), pivmin), order, order, 1, 0, abstol, reltol, pivmin,
                    d.from(first), {}, e2.from(first), {}, work, work.from(2 * order + 1), result, iwork);
    };
    idx found, intervals;
    ends(1, 1) = bounds.left, ends(1, 2) = bounds.right;
    run(1, found);
    below_range += counts(1, 1), up_to_range_end += counts(1, 2);
    // Eigenvalue i of the block goes to w(offset + i): with m = 5 and 2 of them below the range,
    // number 3 goes to w(6). The count must be read before the second run writes over the table.
    const idx offset = m - counts(1, 1), left_over = run(2, intervals);
    if (left_over && Rules::strict) return left_over;
    unconverged |= left_over > 0;
    for (idx j = 1; j <= intervals; ++j)
      for (idx i = counts(j, 1) + 1; i <= counts(j, 2); ++i) {
        // All eigenvalues of an interval get its middle, with half its width as the error. dlaebz
        // leaves unconverged intervals last; their values carry a negative block number.
        const Interval x{ends(j, 1), ends(j, 2)};
        w(offset + i) = x.middle(), iblock(offset + i) = j > intervals - left_over ? -block : block;
        rules.found(offset + i, i, 0.5 * fabs(x.width()));
      }
    m += found;
    return 0;
  }

  // w is left out here: discard_surplus moves it itself, and selection_sort gets it as an
  // argument.
  void exchange(idx i, idx k) { std::swap(iblock(i), iblock(k)), rules.exchange(i, k); }

  // Drops `count` values at the lower (side = -1) or upper end: those beyond `bound` as they come, if these
  // are too few the outermost. iblock = 0 marks them.
  void discard(idx count, double side, double bound, bool from_behind) {
    const auto at = [&](idx step) { return from_behind ? m + 1 - step : step; };
    for (idx step = 1; step <= m && count > 0; ++step)
      if (iblock(at(step)) != 0 && side * w(at(step)) >= side * bound) iblock(at(step)) = 0, --count;
    for (; count > 0; --count) {
      idx outermost = 0;
      for (idx step = 1; step <= m; ++step)
        if (iblock(at(step)) != 0 && (outermost == 0 || side * w(at(step)) > side * w(outermost)))
          outermost = at(step);
      if (outermost > 0) iblock(outermost) = 0;
    }
  }
  // False if some are missing instead.
  bool discard_surplus() {
    // With il = 5 and 3 eigenvalues up to range.left, number 4 is in the list too, so low = 1
    // value is dropped. A negative number means that wanted values are missing, and discard then
    // does nothing.
    const idx low = wanted.il - 1 - below_range, high = up_to_range_end - wanted.iu;
    discard(low, -1, inner.left, false), discard(high, 1, inner.right, Rules::strict);
    idx kept = 0;
    for (idx i = 1; i <= m; ++i)
      if (iblock(i) != 0) {
        w(++kept) = w(i);
        exchange(kept, i);
      }
    m = kept;
    return low >= 0 && high >= 0;
  }

  // Returns 0, or 1 when some intervals did not converge, 2 when the number of values does not
  // fit, 3 for both; a failure of find_range or bisect is passed on as it is.
  Info operator()(char order, idx nsplit, Array<const idx> isplit) {
    if (wanted.is_all(n)) wanted.range = 'A', range = rules.whole().first;
    if (wanted.range == 'I')
      if (const idx failed = find_range()) return failed;
    for (idx block = 1, first = 1; block <= nsplit; first = isplit(block++) + 1)
      if (isplit(block) == first) single(block, first);
      else if (const idx failed = bisect(block, first, isplit(block) - first + 1)) return failed;
    bool complete = wanted.range != 'I' || discard_surplus();
    // For V the number of values is not known beforehand, so there is nothing to compare m with.
    if (Rules::strict && wanted.range != 'V')
      complete &= m == (wanted.range == 'A' ? n : wanted.iu - wanted.il + 1);
    // Within a block the values already stand by their numbers, so a single block needs no
    // sorting.
    if (is(order, 'E') && nsplit > 1) selection_sort(m, w, [&](idx i, idx k) { exchange(i, k); });
    return unconverged + 2 * !complete;
  }
};

struct ToAbsoluteTolerance {
  static constexpr bool strict = false;  // goes on after a failure
  static constexpr double Fudge = 2.1;
  idx n;
  CArray d, e, e2;
  double pivmin, tolerance;

  // Gerschgorin's bounds, where each off-diagonal entry widens the rows on both its sides. d = 1,
  // 4 with radius 2 between them gives -1 to 3 and 2 to 6, together -1 to 6.
  template <class Radius>
  Interval bounds(idx first, idx last, Radius radius) const {
    Interval all{d(first), d(first)};
    double above = 0;
    for (idx j = first; j <= last; ++j) {
      const double beneath = j < last ? radius(j) : 0;
      all = {min(all.left, d(j) - above - beneath), max(all.right, d(j) + above + beneath)};
      above = beneath;
    }
    return all;
  }
  std::pair<Interval, double> whole() const {
    // Uses the roots of e2 instead of e, since dstebz sets e2 to zero where the matrix splits but
    // leaves e as it was.
    const Interval all = bounds(1, n, [&](idx j) { return std::sqrt(e2(j)); });
    const double norm = all.magnitude(), margin = Fudge * norm * ulp * n;
    return {{all.left - margin - 2 * Fudge * pivmin, all.right + margin + Fudge * pivmin}, norm};
  }
  Interval block(idx first, idx last) const {
    const Interval all = bounds(first, last, [&](idx j) { return fabs(e(j)); });
    return all.widened(Fudge * all.magnitude() * ulp * (last - first + 1), Fudge * pivmin);
  }
  double abstol(double norm) const { return tolerance <= 0 ? ulp * norm : tolerance; }
  void found(idx, idx, double) const {}
  void exchange(idx, idx) const {}
};

struct ToRelativeTolerance {
  static constexpr bool strict = true;
  idx n;
  CArray gers;
  double pivmin;
  DArray werr;
  Array<idx> indexw;
  // Must stand behind n and gers, which its initializer reads.
  double norm = gerschgorin(gers, 1, n).magnitude();

  std::pair<Interval, double> whole() const {
    return {gerschgorin(gers, 1, n).widened(2 * norm * ulp * n, 4 * pivmin), norm};
  }
  Interval block(idx first, idx last) const {
    return gerschgorin(gers, first, last).widened(2 * norm * ulp * (last - first + 1), 2 * pivmin);
  }
  // Tiny, so that reltol decides except for intervals close to zero.
  double abstol(double) const { return 4 * safe_minimum + 4 * pivmin; }
  void found(idx i, idx number, double error) const { werr(i) = error, indexw(i) = number; }
  void exchange(idx i, idx k) const { std::swap(werr(i), werr(k)), std::swap(indexw(i), indexw(k)); }
};

Info check(std::string_view name, const Selection& wanted, char order, idx n, serv::XerblaHandler handler) {
  return first_wrong(name,
                     {wanted.known(1),
                      letter(order, "BE", 2),
                      size(n, 3),
                      {wanted.is_empty_interval(), 5},
                      wanted.bounds(n, 5)},
                     handler);
}

}  // namespace

// Job 1 counts at the ends of the minp intervals and puts the sum of their eigenvalues in mout.
// Job 2 bisects them, beginning at their middles; job 3 seeks points with the counts in nval,
// beginning at those in c. Both return how many intervals have not converged, or mmax + 1 when the
// room runs out.
Info dlaebz(idx job, idx steps, idx n, idx mmax, idx minp, idx nbmin, double abstol, double reltol,
            double pivmin, CArray d, CArray, CArray e2, Array<idx> nval, DArray ab, DArray c, idx& mout,
            Array<idx> nab, DArray, Array<idx>) {
  if (Info bad = first_wrong("DLAEBZ", {between(job, 1, 3, 1)}, [](auto...) {}))
    return bad;  // it tells no handler
  if (n <= 0) return 0;
  Intervals x{{ab.p, mmax}, {nab.p, mmax}, job == 3 ? nval : nullptr, 1, minp};
  if (job == 1) {
    for (const idx end : {1, 2})
      ps::count_guarded(n, d, e2, pivmin, below(pivmin), minp, &x.ends(1, end), &x.counts(1, end));
    mout = 0;
    for (idx i = 1; i <= minp; ++i) mout += x.counts(i, 2) - x.counts(i, 1);
    return 0;
  }
  const auto to_the_middles = [&] {
    for (idx i = x.first; i <= x.last; ++i) c(i) = x[i].middle();
  };
  if (job == 2) to_the_middles();
  for (idx step = 0; step < steps && x.first <= x.last; ++step) {
    const idx active = x.last - x.first + 1;
    const bool ends_its_pass = nbmin > 0 && active >= nbmin;  // even when room runs out
    bool fits = true;
    idx counts[64];
    // New intervals go behind the last one, so the rows, middles and counts of this pass still
    // match while rows are being cut.
    for (const Span group : Steps{{x.first, active}, std::ssize(counts)}) {
      ps::count_guarded(n, d, e2, pivmin, pivmin, group.n, &c(group.from), counts);
      for (idx k = 0; k < group.n && (fits || ends_its_pass); ++k)
        fits &= x.cut(group.from + k, c(group.from + k), counts[k]);
    }
    if (!fits) return mmax + 1;
    x.retire(max(abstol, pivmin), reltol);
    to_the_middles();
    // An interval whose end is not finite stays as it is.
    if (std::none_of(&c(x.first), &c(x.last) + 1, [](double middle) { return std::isfinite(middle); })) break;
  }
  mout = x.last;
  return max(0, x.last + 1 - x.first);
}

Info dstebz(char range, char order, idx n, const double& vl, const double& vu, const idx& il, const idx& iu,
            double abstol, CArray d, CArray e, idx& m, idx& nsplit, DArray w, Array<idx> iblock,
            Array<idx> isplit, DArray work, Array<idx> iwork) {
  const Selection wanted(range, vl, vu, il, iu);
  if (Info bad = check("DSTEBZ", wanted, order, n, serv::xerbla)) return bad;
  m = 0;
  if (n == 0) return 0;
  // e2 fills the first n numbers of work; the search uses up to 3 n behind them.
  const DArray e2 = work;
  double largest = 1;
  bool finite = std::isfinite(d(1));
  nsplit = 1;
  for (idx j = 1; j < n; ++j) {
    e2(j) = e(j) * e(j);
    finite &= std::isfinite(d(j + 1)) && std::isfinite(e2(j));
    // The matrix splits where the square of e(j) is negligible beside its diagonal neighbours:
    // between two entries of 1, when e(j) is below about ulp in size. isplit keeps the last row of
    // each block.
    if (fabs((ulp * d(j)) * (ulp * d(j + 1))) + safe_minimum > e2(j)) isplit(nsplit++) = j, e2(j) = 0;
    largest = max(largest, e2(j));
  }
  isplit(nsplit) = n;
  if (!finite) return 4;
  if (n == 1) {
    if (wanted.takes(1, d(1))) m = 1, w(1) = d(1), iblock(1) = 1;
    return 0;
  }
  const double pivmin = largest * safe_minimum;
  const ToAbsoluteTolerance rules{n, d, e, e2, pivmin, abstol};
  return Search<ToAbsoluteTolerance>{rules,  wanted,           n,    d, e2, pivmin, 2 * ulp, m, w,
                                     iblock, work.from(n + 1), iwork}(order, nsplit, isplit);
}

Info dlarrd(char range, char order, idx n, const double& vl, const double& vu, const idx& il, const idx& iu,
            CArray gers, double reltol, CArray d, CArray, CArray e2, double pivmin, idx nsplit,
            Array<const idx> isplit, idx& m, DArray w, DArray werr, double& wl, double& wu, Array<idx> iblock,
            Array<idx> indexw, DArray work, Array<idx> iwork) {
  const Selection wanted(range, vl, vu, il, iu);
  if (Info bad = check("DLARRD", wanted, order, n, [](auto...) {})) return bad;  // it tells no handler
  m = 0;
  if (n == 1 && wanted.takes(1, d(1))) m = 1, w(1) = d(1), werr(1) = 0, iblock(1) = indexw(1) = 1;
  if (n <= 1) return 0;
  Search<ToRelativeTolerance> search{
      {n, gers, pivmin, werr, indexw}, wanted, n, d, e2, pivmin, reltol, m, w, iblock, work, iwork};
  const Info info = search(order, nsplit, isplit);
  // Written only after the search, because dlarre passes the same variables as vl and vu.
  wl = search.range.left, wu = search.range.right;
  return info;
}

}  // namespace lapack
