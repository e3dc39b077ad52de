// The matrix products that blocks of reflectors are made of, and who computes them.
#pragma once

#include "serv/helpers.hpp"

namespace lapack {

// Long reflectors that meet few lines leave a team nothing to share but their positions. Such a team is a
// crew: all its threads take every step together, each on its own piece of the tails, and the leader does
// what is small. Sums over all positions are added in the order of the threads, so their bits do not depend
// on who was faster. The pieces of a sum lie on the threads' stacks: a crew needs no work memory.
struct Crew {
  static constexpr idx most = 64;  // threads
  const double* pieces[most];
};

struct Products {
  bool alone = false;   // keeps even large products from the threaded BLAS, as every member of a team must
  Thread team{{0, 1}};  // of a crew
  Crew* crew = nullptr;

  bool leads() const { return team.rank == 0; }
  Span share(idx positions) const { return deal(positions, team, 8); }

  // By whoever calls them.
  void gemm(Op ta, Op tb, idx m, idx n, idx k, double alpha, CMat a, CMat b, double beta, DMat c) const;
  void trmm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) const;

  // By a whole crew, for a long k. C += op(A) op(B); and C := op(A) op(A)', of which only a crew writes more
  // than the triangle.
  void add_inner(Op ta, Op tb, idx m, idx n, idx k, CMat a, CMat b, DMat c) const;
  void gram(Uplo uplo, Op trans, idx n, idx k, CMat a, DMat c) const;
};

// One thread's view of a team that applies reflectors to many lines: either it has its own lines and its own
// work area, or it belongs to a crew, which has all lines and one work area.
struct Member {
  Thread team;
  Products products;

  bool in_crew() const { return products.crew != nullptr; }
  Span lines(idx n) const { return in_crew() ? Span{0, n} : deal(n, team, 8); }
  idx area() const { return in_crew() ? 0 : team.rank; }
};

// How many threads apply k reflectors of some order to some lines, and in which of the two ways.
struct Sharing {
  idx threads;
  bool as_crew;

  Sharing(idx most_threads, idx order, idx lines, idx k);

  template <class Body>
  void run(Body body) const {
    Crew crew;
    together(threads, [&](Thread team) {
      body(Member{team, as_crew ? Products{true, team, &crew} : Products{true}});
    });
  }
};

}  // namespace lapack
