// The triangular solves and products of each kernel set, rounding by rounding, one element at a time. Only
// the matrix products between the diagonal blocks are the set's own.
#pragma once

#include <algorithm>
#include <functional>
#include <string>

#include "serv/services.hpp"
#include "support/sets.hpp"
#include "support/triangles.hpp"

namespace triangles {

// Computes what a kernel set should leave in b, in place. The public functions ending in
// `_unblocked` and `_leaf` model single routines, `solve` and `multiply` the whole path: cut the
// triangle into blocks, treat each in a leaf and join them with the set's own dgemm. Every helper
// works on a Part, so that both sides, both triangles and both operations share one code.
class Model {
 public:
  Model(const KernelSet& set, Letters l, idx m, idx n, CMat a, DMat b)
      : set_(set), name_(set.name), l_(l), m_(m), n_(n), a_(a), b_(b) {
    // Afterwards index k of the list depends only on those before it. For a left upper triangle of
    // order 3 without transposition that is 3, 2, 1.
    for (idx i = 1; i <= (left_ ? m : n); ++i) all_.indices.push_back(i);
    if (!forward_) std::ranges::reverse(all_.indices);
    all_.first = 1, all_.last = left_ ? n : m;
  }

  void solve(double alpha) {
    // This path divides by the diagonal instead of multiplying by its reciprocal, which can
    // overflow for a subnormal number.
    if (old_ && subnormal(all_)) return solve_unblocked(alpha, true);
    scale(all_, alpha);
    cut_solve(all_, solve_cuts());
  }
  void solve_unblocked(double alpha, bool divide_right) {
    // Scaling before or after the substitution gives the same in exact arithmetic but rounds
    // differently.
    const bool last = !left_ && transposed_;
    if (!last) scale(all_, alpha);
    substitute(all_, divide_right);
    if (last) scale(all_, alpha);
  }
  void multiply(double alpha) {
    const idx order = all_.order();
    // The limit 10 is also the number of forms that `tree_text` knows.
    if (wide_ ? order <= 10 : !old_ && left_ && order <= 8) return multiply_small(all_, alpha, false);
    // The left leaves of these sets take no account of alpha, so it is applied here and goes on as
    // 1.
    if (!old_ && left_) scale(all_, alpha), alpha = 1;
    cut_product(all_, product_cuts(), alpha);
  }
  void multiply_unblocked(double alpha) { multiply_unblocked(all_, alpha); }
  void solve_leaf(double alpha) { scale(all_, alpha), solve_leaf(all_); }
  void multiply_leaf(double alpha) { multiply_leaf(all_, alpha); }

 private:
  // Indices of the triangle, each needing those before it, and a range of right-hand sides.
  struct Part {
    std::vector<idx> indices;
    idx first, last;

    idx order() const { return idx(indices.size()); }
    // Positions in the list, from 0 and without `to`, while `sides` takes right-hand sides from 1
    // and includes the last.
    Part of(idx from, idx to) const { return {{indices.begin() + from, indices.begin() + to}, first, last}; }
    Part sides(idx from, idx to) const { return {indices, from, to}; }
    idx lowest() const { return std::ranges::min(indices); }
    // The last right-hand side that belongs to a whole group: for 1 to 10 in fours it is 8. If
    // there is not even one group, it is first - 1, an empty range.
    idx whole(idx group) const { return first - 1 + (last - first + 1) / group * group; }
  };
  struct Term {
    double a, x;
  };
  using Terms = std::vector<Term>;
  using Cuts = std::vector<std::pair<idx, idx>>;  // order, right-hand sides
  // The order in which terms are added up: `towards` ends with the index nearest to the own one,
  // `away` begins with it, and `by_index` ascends whatever the direction of the list.
  enum Turn { towards, away, by_index };

  const KernelSet& set_;
  const std::string name_;
  const Letters l_;
  const idx m_, n_;
  const CMat a_;
  const DMat b_;
  // These initializers use l_ and name_ and each other, so the order of the declarations matters.
  const bool left_ = l_.side == Left, upper_ = l_.uplo == Upper, transposed_ = l_.op == Trans;
  const bool unit_ = l_.diag == Unit, forward_ = left_ ? upper_ == transposed_ : upper_ != transposed_;
  const bool avx512_ = name_ == "avx512_orq", fused_ = fuses(name_), wide_ = name_.starts_with("avx");
  const bool old_ = !wide_ && !name_.starts_with("brak");
  const bool peels_ = name_ == "def" || name_ == "tolv" || name_ == "brak";
  Part all_;

  // Gives a reference, since `add` and `solve_in_pairs` need the address of the element and not
  // only its value.
  const double& coefficient(idx i, idx k) const { return left_ == transposed_ ? a_(k, i) : a_(i, k); }
  // The diagonal of a unit triangle is not read; it may hold anything, even NaN.
  double own(idx i) const { return unit_ ? 1 : a_(i, i); }
  double& x(idx i, idx r) const { return left_ ? b_(i, r) : b_(r, i); }
  // The terms of index i with the first `count` indices of the part, for right-hand side r.
  Terms terms(const Part& t, idx i, idx count, idx r, Turn turn, double factor) const {
    Terms list;
    // One more than needed here, for the own term that `multiply_small` inserts.
    list.reserve(count + 1);
    for (idx q = 0; q < count; ++q)
      list.push_back({factor * coefficient(i, t.indices[q]), x(t.indices[q], r)});
    if (turn == away || (turn == by_index && !forward_)) std::ranges::reverse(list);
    return list;
  }
  template <class F>
  static void each(const Part& t, bool solving, F f) {
    for (idx r = t.first; r <= t.last; ++r)
      for (idx k = 0; k < t.order(); ++k) {
        // A solve goes forwards, because each index needs the new values before it. A product goes
        // backwards, because it needs the old ones, which must not be overwritten yet.
        const idx p = solving ? k : t.order() - 1 - k;
        f(p, t.indices[p], r);
      }
  }
  void scale(const Part& t, double alpha) const {
    each(t, true, [&](idx, idx i, idx r) { x(i, r) *= alpha; });
  }
  bool subnormal(const Part& t) const {
    return std::ranges::any_of(t.indices, [&](idx i) { return std::fpclassify(own(i)) == FP_SUBNORMAL; });
  }

  // --- sums ---

  static double chain(double s, const Terms& list, bool fused) {
    // Fused rounds once for each term, otherwise the product and the sum round separately.
    for (const Term& t : list) s = fused ? std::fma(t.a, t.x, s) : t.a * t.x + s;
    return s;
  }
  // Neighbouring vectors of `lanes` partial sums are joined first, then the lanes by halves.
  static double join(std::vector<double> p, std::size_t lanes) {
    // Eight sums in lanes of two: 0+2, 1+3, 4+6 and 5+7 first, then both pairs of these, and at
    // last the two lanes. The size must be `lanes` times a power of two.
    for (std::size_t apart = lanes; apart < p.size(); apart *= 2)
      for (std::size_t i = 0; i < p.size(); ++i)
        if (i % (2 * apart) < lanes) p[i] += p[i + apart];
    for (std::size_t half = lanes / 2; half > 0; half /= 2)
      for (std::size_t i = 0; i < half; ++i) p[i] += p[i + half];
    return p[0];
  }
  // Whole blocks go in turn to `sums` partial sums, after a lead to the 16-byte boundary behind `at`.
  double split(double s, const Terms& list, std::size_t sums, std::size_t block,
               const double* at = nullptr) const {
    // One term or none. A null `at` counts as aligned, so it never gives a lead.
    const std::size_t lead = peels_ && reinterpret_cast<std::uintptr_t>(at) % 16 != 0;
    if (list.size() < lead + block) return chain(s, list, false);
    // With 21 terms, a lead of 1 and blocks of 8 this is 17: term 0 goes to the first sum, 1 to 16
    // to the partial sums, and 17 to 20 are added singly at the end.
    const std::size_t end = lead + (list.size() - lead) / block * block;
    std::vector<double> p(sums);
    p[0] = chain(s, {list.begin(), list.begin() + lead}, false);
    for (std::size_t k = lead; k < end; ++k) p[(k - lead) % sums] += list[k].a * list[k].x;
    return chain(join(p, wide_ ? 4 : 2), {list.begin() + end, list.end()}, false);
  }
  // The dot product of the unblocked routines.
  double dot(double s, const Terms& list, const double* at, bool solving) const {
    const std::size_t n = list.size(), blocks = n / 32 * 32;
    if (!fused_) return wide_ ? split(s, list, 16, 16) : split(s, list, 8, 8, at);
    if (n == 0) return s;
    std::vector<double> p(avx512_ ? 16 : 32);
    if (avx512_) {
      for (std::size_t k = 0; k < n; ++k) {
        // Turns the halves of each 32 round: terms 16 to 31 are added before 0 to 15. The
        // remainder goes to the first eight sums only.
        const Term& t = list[k < blocks ? k ^ 16 : k];
        double& sum = p[k % (k < blocks ? 16 : 8)];
        sum = std::fma(t.a, t.x, sum);
      }
      return join(p, 8) + s;
    }
    const double sign = solving ? -1 : 1;  // a solve subtracts the sum of the plain terms
    for (std::size_t k = 0; k < blocks; ++k) p[k % 32] += sign * list[k].a * list[k].x;
    std::vector<double> w(4);
    // Joins eight vectors of four lanes pairwise, one lane at a time.
    for (int u = 0; u < 4; ++u)
      w[u] = join({p[u], p[4 + u], p[8 + u], p[12 + u], p[16 + u], p[20 + u], p[24 + u], p[28 + u]}, 1);
    double singles = solving ? 0 : s;
    // With 39 terms 32 to 35 go to the four lanes and 36 to 38 to `singles`, which for a product
    // already holds s.
    for (std::size_t k = blocks; k < n; ++k)
      (k < n / 4 * 4 ? w[k % 4] : singles) += sign * list[k].a * list[k].x;
    // The terms of a solve come with the factor -1; `sign` took it back, so their sum is
    // subtracted in one step here.
    return solving ? s - (join(w, 4) + singles) : join(w, 4) + singles;
  }
  // The lowest address among these elements of b, whose alignment decides about the lead in
  // `split`.
  const double* first_term(const Part& t, idx count, idx r) const {
    return count > 0 ? &x(t.of(0, count).lowest(), r) : nullptr;
  }

  // Adds alpha times the triangle's block between the two parts times `from` to `to`. Both must be
  // unbroken runs of indices; the lowest index of each marks the block's corner even where the
  // list descends.
  void add(const Part& to, const Part& from, double alpha, bool unblocked = false) const {
    if (to.order() == 0 || from.order() == 0 || to.last < to.first) return;
    const idx i = to.lowest(), k = from.lowest(), count = to.last - to.first + 1;
    const CMat a{&coefficient(i, k), a_.ld};
    const DMat source{&x(k, to.first), b_.ld}, target{&x(i, to.first), b_.ld};
    const auto gemm = unblocked ? set_.gemm.dgemm_pst : set_.gemm.xdgemm;
    if (left_) gemm(l_.op, NoTrans, to.order(), count, from.order(), alpha, a, source, 1, target);
    else gemm(NoTrans, l_.op, count, to.order(), from.order(), alpha, source, a, 1, target);
  }

  // --- solves ---

  Cuts solve_cuts() const {
    // `every` as a number of right-hand sides means that they are not cut.
    const idx order = all_.order(), every = all_.last;
    if (wide_) {
      if (order < 256) return {{256, 512}};
      if (left_) return {{order < 4096 ? 128 : 512, 512}, {128, 512}};
      if (order < 512) return {{128, 512}};
      return order < 2048 || (order < 4096 && m_ < 200) ? Cuts{{128, 512}, {32, 512}}
                                                        : Cuts{{512, 512}, {128, 512}};
    }
    if (!old_) {
      const bool thousand = name_ == "brak3" ? left_ : left_ ? m_ >= 500 : serv::cpuhasulx();
      return {{!left_ && order >= 2000 ? 256 : 128, thousand ? 1000 : 512}, {32, every}};
    }
    if (!left_) return {{256, 1024}, {128, 1024}, {64, 256}};
    if (name_ == "tolv") return transposed_ ? Cuts{{64, every}, {32, every}} : Cuts{{64, 1024}, {16, 1024}};
    if (transposed_)
      return upper_ ? Cuts{{256, 1024}, {128, 512}, {64, 128}} : Cuts{{512, 1024}, {256, 512}, {64, 64}};
    return {{1024, 512}, {256, 128}, {upper_ ? 64 : 128, upper_ ? 64 : 128}};
  }

  void cut_solve(const Part& whole, const Cuts& cuts) const {
    if (cuts.empty()) return solve_leaf(whole);
    const auto [size, count] = cuts[0];
    for (idx r = whole.first; r <= whole.last; r += count) {
      const Part t = whole.sides(r, min(r + count - 1, whole.last));
      // Order 300 in blocks of 128 gives 0 to 127, 128 to 255 and 256 to 299. Each solved block is
      // subtracted from all later ones at once, before they are solved; after the last one `add`
      // finds nothing to do.
      for (idx p = 0; p < t.order(); p += size) {
        const idx end = min(p + size, t.order());
        cut_solve(t.of(p, end), {cuts.begin() + 1, cuts.end()});
        add(t.of(end, t.order()), t.of(p, end), -1);
      }
    }
  }

  void substitute(const Part& t, bool divide_right) const {
    each(t, true, [&](idx p, idx i, idx r) {
      const Terms list = terms(t, i, p, r, left_ == transposed_ ? by_index : towards, -1);
      const double s =
          left_ && transposed_ ? dot(x(i, r), list, first_term(t, p, r), true) : chain(x(i, r), list, fused_);
      // The reciprocal rounds twice: 49 * (1 / 49.0) is not 1, while 49 / 49.0 is.
      x(i, r) = left_ || divide_right ? s / own(i) : s * (1 / own(i));
    });
  }

  void solve_in_turn(const Part& t, bool divide, bool apart) const {
    each(t, true, [&](idx p, idx i, idx r) {
      // `apart` sums the terms from 0 and subtracts once, the other way takes each term from x at
      // once.
      const double s = apart ? x(i, r) - chain(0, terms(t, i, p, r, towards, 1), false)
                             : chain(x(i, r), terms(t, i, p, r, towards, -1), fused_);
      x(i, r) = divide ? s / own(i) : s * (1 / own(i));
    });
  }

  void solve_in_pairs(const Part& t) const {
    each(t, true, [&](idx p, idx i, idx r) {
      // Positions go in twos, and so do right-hand sides. `before` counts the terms solved ahead
      // of the pair: position 3 has 2 of them, and in an order of 5 position 4 stands alone.
      const idx before = p / 2 * 2, pair = t.first + (r - t.first) / 2 * 2;
      const bool odd_row = before + 1 == t.order(), odd_column = pair == t.last;
      const Terms list = terms(t, i, before, r, odd_row && odd_column ? by_index : towards, -1);
      const double* const second =
          odd_row || !transposed_ ? nullptr : &coefficient(t.indices[before + 1], t.indices[0]);
      double s = x(i, r);
      if (odd_row && odd_column) s = split(s, list, 8, 8, first_term(t, before, r));
      else if (!forward_) s = split(s, list, 2, 2);
      else if (odd_row) s = split(s, list, r == pair ? 4 : 2, 8, first_term(t, before, pair + 1));
      else if (odd_column) s = split(s, list, p == before ? 4 : 2, 8, second);
      else s = split(s, list, 2, 2, second);
      // The second of a pair still lacks the term of the first, which `each` has solved just
      // before.
      if (p > before) s -= coefficient(i, t.indices[before]) * x(t.indices[before], r);
      x(i, r) = s * (1 / own(i));
    });
  }

  void solve_leaf(const Part& t) const {
    if (old_)
      return !left_            ? substitute(t, false)
             : name_ == "tolv" ? solve_in_turn(t, true, false)
                               : solve_in_pairs(t);
    // Subnormal numbers can have an infinite reciprocal, normal ones cannot. The remaining fused
    // sets keep their path and divide in `solve_in_turn` instead.
    if (subnormal(t) && (avx512_ || !wide_)) return substitute(t, true);
    // A left triangle of order 10 with 7 right-hand sides in fours: 8 indices for sides 1 to 4 in
    // turn, then the corner of 2 after the product with these 8, then sides 5 to 7 unblocked. A
    // right one has no corner.
    const idx group = avx512_ ? 8 : 4, order = left_ ? t.order() / group * group : t.order();
    const Part groups = t.sides(t.first, t.whole(group)), corner = groups.of(order, t.order());
    solve_in_turn(groups.of(0, order), subnormal(t), !wide_);
    add(corner, groups.of(0, order), -1, true);
    substitute(corner, true);
    substitute(t.sides(groups.last + 1, t.last), !avx512_);
  }

  // --- products ---

  Cuts product_cuts() const {
    const idx every = all_.last;
    if (name_ == "brak")
      return left_ ? Cuts{{128, 1000}, {64, 1000}} : n_ > 8 ? Cuts{{128, 512}, {4, 512}} : Cuts{};
    if (!old_)
      return left_ ? Cuts{{256, 1000}, {128, 1000}, {64, 1000}}
                   : Cuts{{256, every}, {64, every}, {16, every}};
    if (!left_) return {{128, 1024}, {64, 128}, {transposed_ ? 16 : 8, 128}};
    if (!transposed_) return {{256, 2048}, {128, 512}, {128, 128}};
    return upper_ ? Cuts{{256, 1024}, {128, 512}, {64, 128}} : Cuts{{512, 1024}, {64, 512}, {64, 32}};
  }

  void cut_product(const Part& whole, const Cuts& cuts, double alpha) const {
    if (cuts.empty()) return multiply_leaf(whole, alpha);
    const auto [size, count] = cuts[0];
    // Either a block gathers from the earlier ones after its own product, or it is spread to the
    // later ones before it.
    const bool collects = old_ || size == 4;
    for (idx r = whole.first; r <= whole.last; r += count) {
      const Part t = whole.sides(r, min(r + count - 1, whole.last));
      for (idx p, end = t.order(); end > 0; end = p) {
        // Order 300 in blocks of 128: the first way leaves the short block at the end, 256 to 299,
        // the second at the start, 0 to 43.
        p = name_ == "brak" && left_ ? (end - 1) / size * size : max(end - size, 0);
        // Must come before the block's own product, for it needs the block's old values. The later
        // `add` reads blocks whose turn has not come yet, so they are old as well.
        if (!collects) add(t.of(end, t.order()), t.of(p, end), alpha);
        cut_product(t.of(p, end), {cuts.begin() + 1, cuts.end()}, alpha);
        if (collects) add(t.of(p, end), t.of(0, p), alpha);
      }
    }
  }

  void multiply_unblocked(const Part& t, double alpha) const {
    const bool skips = !old_ && name_ != "brak";
    each(t, false, [&](idx p, idx i, idx r) {
      double& s = x(i, r);
      if (!left_) {
        s = chain(alpha * own(i) * s, terms(t, i, p, r, transposed_ ? away : by_index, alpha), fused_);
      } else if (transposed_) {
        s = alpha * dot(s * own(i), terms(t, i, p, r, by_index, 1), first_term(t, p, r), false);
      } else {
        // Where zeros are skipped, a zero in b stays as it is even beside an infinite or NaN
        // coefficient, whose product with it would be NaN.
        if (!skips || s != 0) s = alpha * s * own(i);
        for (const Term& term : terms(t, i, p, r, away, 1))
          if (!skips || term.x != 0) s = chain(s, {{term.a, alpha * term.x}}, fused_);
      }
    });
  }

  void multiply_in_pairs(const Part& t) const {
    each(t, false, [&](idx p, idx i, idx r) {
      // Pairs count from the end here: in an order of 5 they are 3 and 4, then 1 and 2, and
      // position 0 stays alone with before = -1.
      const idx before = p - (t.order() + p) % 2, second = min(t.first + (r - t.first) / 2 * 2 + 1, t.last);
      double s = own(i) * x(i, r);
      if (before >= 0 && p > before) s += coefficient(i, t.indices[before]) * x(t.indices[before], r);
      if (before > 0)
        s = split(s, terms(t, i, before, r, by_index, 1), 2, 2,
                  transposed_ ? first_term(t, before, second) : nullptr);
      x(i, r) = s;
    });
  }

  // A tree as text. A term alone is its product, "3(s)" adds the product of term 3 to s in one rounding, "D"
  // is the old element; "[s t]" is a sum. The tenth term is ":".
  static double tree(const char*& text, const Terms& list, double old) {
    // Each call reads one expression and leaves `text` behind it. "[D 2(1)]" is the old element
    // plus fma(term 2, product of term 1).
    const char c = *text++;
    if (c == 'D') return old;
    if (c == '[') {
      const double s = tree(text, list, old), t = tree(++text, list, old);
      return ++text, s + t;
    }
    // The character after '9' is ':', so the subtraction finds the tenth term too.
    const Term term = list.at(c - '1');
    if (*text != '(') return term.a * term.x;
    const double s = tree(++text, list, old);
    return ++text, std::fma(term.a, term.x, s);
  }
  const char* tree_text(idx p, double alpha, bool leaf) const {
    // Here the own element enters as "D" without a product, and the list has p terms. In the other
    // forms it is one of p + 1 terms.
    if (unit_ && alpha == 1) {
      static const char* const own_last[]{"D",          "1(D)",           "1(2(D))",
                                          "1(2(3(D)))", "[D 4(3(1(2)))]", "1(2(3(4(5(D)))))"};
      static const char* const own_first[]{"D",          "1(D)",          "2(1(D))",
                                           "3(2(1(D)))", "4(3(2(1(D))))", "5(4(3(2(1(D)))))"};
      static const char* const longer[]{"[1(3(5)) 2(4(6(D)))]", "[[4(6(D)) 5(7)] 1(2(3))]",
                                        "[[1(3) 2(4)] [5(7(D)) 6(8)]]"};
      if (p == 9) return forward_ ? "[[6(8(D)) 7(9)] 2([1(4) 3(5)])]" : "[[6(8(D)) 7(9)] 1([2(4) 3(5)])]";
      return p > 5 ? longer[p - 6] : forward_ ? own_last[p] : own_first[p];
    }
    if (leaf && unit_ && forward_ && p > 5)
      return p == 6 ? "[[4(6) 7(5)] 1(2(3))]" : "[[1(3) 2(4)] [5(7) 8(6)]]";
    static const char* const scaled[]{"1",
                                      "1(2)",
                                      "3(1(2))",
                                      "4(3(1(2)))",
                                      "5(4(3(1(2))))",
                                      "6(5(4(3(1(2)))))",
                                      "[1(2(3)) [4(6) 5(7)]]",
                                      "[[1(3) 2(4)] [5(7) 6(8)]]",
                                      "[2([1(4) 3(5)]) [6(8) 7(9)]]",
                                      "[1(2) [[3(5) 4(6)] [7(9) 8(:)]]]"};
    return scaled[p];
  }

  void multiply_small(const Part& t, double alpha, bool leaf) const {
    each(t, false, [&](idx p, idx i, idx r) {
      Terms list = terms(t, i, p, r, by_index, alpha);
      // The own term goes where its index belongs, last in an ascending list and first otherwise,
      // as the numbers in the trees assume.
      if (!fused_ || !unit_ || alpha != 1)
        list.insert(forward_ ? list.end() : list.begin(), {alpha * own(i), x(i, r)});
      const char* text = tree_text(p, alpha, leaf);
      // Starting from -0.0 leaves the first product as it is, even a negative zero, which +0.0
      // would turn positive.
      x(i, r) = fused_ ? tree(text, list, x(i, r)) : chain(-0.0, list, false);
    });
  }

  void multiply_leaf(const Part& t, double alpha) const {
    if (!left_) {
      const idx i = t.indices.back(), count = t.last - t.first + 1;
      if (old_ || t.order() > 8) return multiply_unblocked(t, alpha);
      if (t.order() == 1) return set_.level1.dscal(count, alpha * own(i), {&x(i, t.first)});
      if (t.order() > 2 || !unit_ || alpha != 1) return multiply_small(t, alpha, true);
      // Only an order of 2 with a unit diagonal and alpha = 1 remains: the first index keeps its
      // values and is added to the second.
      return set_.level1.xdaxpy(count, coefficient(i, t.indices[0]), {&x(t.indices[0], t.first)},
                                {&x(i, t.first)});
    }
    if (old_) return scale(t, alpha), multiply_in_pairs(t);
    const Part groups = t.sides(t.first, t.whole(4));
    // For order 10 the corner is the first 2 indices and the tiles the other 8. The tiles gather
    // from the corner before it gets its own product, so they see its old values.
    const Part corner = groups.of(0, t.order() % 4), tiles = groups.of(t.order() % 4, t.order());
    each(tiles, false, [&](idx p, idx i, idx r) {
      // At even positions the added +0.0 turns a product of -0.0 into +0.0, at odd ones its sign
      // survives.
      x(i, r) = chain((p % 2 ? -0.0 : 0.0) + own(i) * x(i, r), terms(tiles, i, p, r, away, 1), false);
    });
    each(tiles, false, [&](idx, idx i, idx r) {
      const Terms list = terms(corner, i, corner.order(), r, by_index, 1);
      if (!list.empty())
        x(i, r) = transposed_ ? x(i, r) + chain(0, list, fused_) : chain(x(i, r), list, fused_);
    });
    multiply_unblocked(corner, 1);
    multiply_unblocked(t.sides(groups.last + 1, t.last), 1);
  }
};

}  // namespace triangles
