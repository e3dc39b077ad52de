// The Cholesky factorization of band matrices.
#include <cmath>

#include "blas/blas.hpp"
#include "lapack/base/band.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/cholesky/cholesky.hpp"
#include "lapack/kernel/cholesky/factorization.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack {
namespace {

constexpr idx widest_panel = 32, longest_copy = 256;

struct Band {
  Uplo uplo;
  idx kd;
  DMat a;

  Band(char letter, idx kd, DMat ab)
      : uplo(as<Uplo>(letter)), kd(kd), a(as_full(ab, uplo == Upper ? kd : 0)) {}

  // Takes pivot j out of its neighbours on one side.
  bool eliminate(idx j, Span neighbours) const {
    if (!(a(j, j) > 0)) return false;
    a(j, j) = std::sqrt(a(j, j));
    if (neighbours.n == 0) return true;
    const idx first = neighbours.from + 1;
    const DVec line = (uplo == Upper) == (first < j) ? a.down(first, j) : a.right(j, first);
    const double reciprocal = 1 / a(j, j);
    // The update reads the line again for every four columns, so a row is worth a contiguous copy.
    double copy[longest_copy];
    const bool copied = line.inc != 1 && neighbours.n <= longest_copy;
    if (copied)
      for (idx i = 1; i <= neighbours.n; ++i) copy[i - 1] = line(i) *= reciprocal;
    else blas::dscal(neighbours.n, reciprocal, line);
    blas::xdsyr(uplo, neighbours.n, -1, copied ? DVec{copy} : line, a.from(first, first));
    return true;
  }

  // The leading block of order n.
  idx by_columns(idx n) const {
    for (idx j = 1; j <= n; ++j)
      if (!eliminate(j, {j, min(kd, n - j)})) return j;
    return 0;
  }

  // Of the rows of L below a factored panel the near ones lie in the band. The far ones meet it in an upper
  // triangle, which is copied with zeros for the rest:
  //
  //   panel  [ x       ]
  //          [ x x     ]
  //   near   [ x x x   ]
  //          [ x x x   ]
  //   far    [ x x x   ]
  //          [ 0 x x   ]
  void update_behind(Span panel, idx n) const {
    const CholeskyBlocks blocks{uplo, {}};
    const idx top = panel.from + 1, k = panel.n, near = top + k, far = top + kd;
    const idx near_rows = min(kd - k, n - near + 1), far_rows = min(k, n - far + 1);
    const DMat below = blocks.at(a, near, top);
    blocks.solve(near_rows, k, a.from(top, top), below);
    blocks.update(near_rows, k, below, a.from(near, near));
    if (far_rows <= 0) return;

    double memory[widest_panel * widest_panel]{};
    const DMat corner{memory, widest_panel}, stored = blocks.at(a, far, top);
    const auto copy = [&](CMat from, DMat to) {
      if (uplo == Lower) xdlacpy('U', far_rows, k, from, to);
      else xdlacpy('L', k, far_rows, from, to);
    };
    copy(stored, corner);
    blocks.solve(far_rows, k, a.from(top, top), corner);
    blocks.update(far_rows, near_rows, k, corner, below, blocks.at(a, far, near));
    blocks.update(far_rows, k, corner, a.from(far, far));
    copy(corner, stored);
  }
};

Info wrong(std::string_view name, char uplo, idx n, idx kd, CMat ab) {
  return first_wrong(name, {letter<Uplo>(uplo, 1), size(n, 2), size(kd, 3), holds_band(ab, {kd}, 5)});
}

}  // namespace

Info dpbtrf(char uplo, idx n, idx kd, DMat ab) {
  if (Info bad = wrong("DPBTRF", uplo, n, kd, ab)) return bad;
  const Band band(uplo, kd, ab);
  const idx nb = min(ilaenv(BlockSize, "DPBTRF", uplo, n, kd), widest_panel);
  if (nb <= 1 || nb > kd) return band.by_columns(n);
  Progress progress = Progress::every("DPBTRF", nb, n);
  for (const Span panel : Steps{{0, n}, nb}) {
    const DMat diagonal = band.a.from(panel.from + 1, panel.from + 1);
    if (const idx failed = CholeskyBlocks{band.uplo, {}}.factor(panel.n, diagonal))
      return panel.from + failed;
    if (!progress.done(panel.end())) return stopped;
    band.update_behind(panel, n);
  }
  return 0;
}

Info dpbtf2(char uplo, idx n, idx kd, DMat ab) {
  if (Info bad = wrong("DPBTF2", uplo, n, kd, ab)) return bad;
  return Band(uplo, kd, ab).by_columns(n);
}

Info dpbstf(char uplo, idx n, idx kd, DMat ab) {
  if (Info bad = wrong("DPBSTF", uplo, n, kd, ab)) return bad;
  const Band band(uplo, kd, ab);
  const idx split = split_point(n, kd);
  for (idx j = n; j > split; --j)
    if (const idx before = min(kd, j - 1); !band.eliminate(j, {j - 1 - before, before})) return j;
  return band.by_columns(split);
}

}  // namespace lapack
