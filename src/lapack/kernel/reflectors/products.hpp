// The matrix products that blocks of reflectors are made of, and who computes them.
#pragma once

#include "lapack/base/worker.hpp"
#include "serv/helpers.hpp"
#include "serv/scratch.hpp"

namespace lapack {

// Long reflectors that meet few lines leave nothing to share but their positions. Then all parts take every
// step together, each on its own part of the tails, and the calling thread does what is small. Sums over all
// positions are added in the order of the parts.
class Crew {
 public:
  static constexpr idx most = most_row_parts;

  Crew(idx parts, Helpers& helpers)
      : parts(parts), helpers(helpers), sums_(parts > 1 ? parts * tile * tile : 0) {}
  // C += op(A) op(B), for a long k.
  void add_inner(Op ta, Op tb, idx m, idx n, idx k, CMat a, CMat b, DMat c) const;

  const idx parts;
  Helpers& helpers;

 private:
  static constexpr idx tile = 64;
  const Scratch<double> sums_;  // a tile for each part; without memory they take turns
};

struct Products {
  bool alone = false;  // keeps even large products from the threaded BLAS
  Crew* crew = nullptr;

  // body(Team part, Span) on each part's share of the positions.
  template <class Body>
  void each(idx positions, Body body) const {
    if (!crew) return body(Team{0, 1}, Span{0, positions});
    crew->helpers.each(crew->parts, [&](Team part) { body(part, deal(positions, part, 8)); });
  }

  void gemm(Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c) const;
  void trmm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) const;

  // For a long k: C += op(A) op(B); and C := op(A) op(A)', of which only a crew writes more than the
  // triangle.
  void add_inner(Op ta, Op tb, idx m, idx n, idx k, CMat a, CMat b, DMat c) const;
  void gram(Uplo uplo, Op trans, idx n, idx k, CMat a, DMat c) const;
};

// Reflectors on their way to many lines. Either each part has its own lines and its own work area, or a crew
// has all lines and one work area.
struct Sharers {
  idx parts;
  Helpers& helpers;
  Crew* crew;

  // body(lines, area, products)
  template <class Body>
  void each(idx lines, Body body) const {
    if (crew) return body(Span{0, lines}, idx(0), Products{true, crew});
    helpers.each(parts, [&](Team part) { body(deal(lines, part, 8), part.rank, Products{true}); });
  }
};

// In how many parts k reflectors of some order are applied to some lines, and in which of the two ways.
struct Sharing {
  idx parts;
  bool as_crew;
  double work;

  Sharing(idx most_parts, idx order, idx lines, idx k);

  template <class Lead>
  void run(Lead lead) const {
    Helpers::gather(parts, work, [&](Helpers& helpers) {
      if (!as_crew) return lead(Sharers{parts, helpers, nullptr});
      Crew crew(parts, helpers);
      lead(Sharers{parts, helpers, &crew});
    });
  }
};

}  // namespace lapack
