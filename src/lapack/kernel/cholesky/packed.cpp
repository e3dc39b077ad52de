// The Cholesky factorization in packed storage. Blocks are copied to where the matrix products can reach
// them.
#include <cmath>

#include "blas/blas.hpp"
#include "lapack/base/triangle.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/cholesky/cholesky.hpp"
#include "lapack/kernel/cholesky/factorization.hpp"
#include "lapack/kernel/tuning/tuning.hpp"
#include "serv/helpers.hpp"
#include "serv/scratch.hpp"

namespace lapack {
namespace {

idx by_columns(Uplo uplo, idx n, DArray ap) {
  const WritableTriangle a(packed(uplo, NonUnit, n, ap));
  for (idx j = 1; j <= n; ++j) {
    if (uplo == Upper && j > 1) {
      const DVec above{&a(1, j)};
      blas::dtpsv(Upper, Trans, NonUnit, j - 1, ap.p, above);
      a(j, j) -= blas::xddot(j - 1, above, above);
    }
    if (!(a(j, j) > 0)) return j;
    a(j, j) = std::sqrt(a(j, j));
    if (uplo == Lower && j < n) {
      const DVec below{&a(j + 1, j)};
      blas::dscal(n - j, 1 / a(j, j), below);
      blas::dspr(Lower, n - j, -1, below, &a(j + 1, j + 1));
    }
  }
  return 0;
}

// Left-looking, by panels of nb columns of L. A panel that fails or is stopped is left as it was.
class Staged {
 public:
  // Each part has memory of its own, so many threads have fewer parts. Their panels stay those of all
  // threads, since the host hears of them.
  Staged(Uplo uplo, idx n, DArray ap, idx nb, idx threads)
      : uplo_(uplo),
        n_(n),
        nb_(nb),
        parts_(min(min(threads, Helpers::Most), max(1, n / 32))),
        ap_(ap),
        memory_(n * nb + parts_ * per_part()) {}
  // False without the memory for the copies.
  explicit operator bool() const { return bool(memory_); }

  Info factor() const {
    const CholeskyBlocks blocks{uplo_, {.alone = parts_ == 1}};
    Progress progress = Progress::every("DPPTRF", nb_, n_);
    for (const Span panel : Steps{{0, n_}, nb_}) {
      const DMat rows = unpacked(panel, {0, panel.end()}, memory_.get());
      const DMat diagonal = blocks.at(rows, 1, panel.from + 1);
      blocks.update(panel.n, panel.from, rows, diagonal);
      if (const idx failed = blocks.factor(panel.n, diagonal)) return panel.from + failed;
      if (!progress.done(panel.end())) return stopped;
      pack(panel, panel, diagonal);
      finish_below(panel, rows);
    }
    return 0;
  }

 private:
  // A copy of this many rows and columns stays in the second cache until the product has read it.
  static constexpr idx strip = 192, depth = 256;

  // No part has more rows than its share of all and a few that are left over.
  idx per_part() const { return min(strip, n_ / parts_ + 8) * (nb_ + min(depth, n_)); }

  DMat unpacked(Span rows, Span columns, double* memory) const {
    const DMat copy = CholeskyBlocks{uplo_, {}}.room(memory, rows.n, columns.n);
    if (uplo_ == Upper) std::swap(rows, columns);
    dppunpack(uplo_, ap_, n_, rows.from + 1, columns.from + 1, rows.n, columns.n, copy);
    return copy;
  }
  void pack(Span rows, Span columns, CMat copy) const {
    if (uplo_ == Upper) std::swap(rows, columns);
    dpppack(uplo_, ap_, n_, rows.from + 1, columns.from + 1, rows.n, columns.n, copy);
  }

  // `top` holds the rows of L that cross the panel on the diagonal.
  void finish_below(Span panel, CMat top) const {
    const CholeskyBlocks blocks{uplo_, {.alone = true}};
    const idx below = n_ - panel.end();
    const double work = double(below) * double(panel.n) * double(panel.end());
    parallel(Worker{}.shares(below, panel.n, panel.end()) ? parts_ : 1, work, [&](Team team) {
      const Span own = deal(below, team, 4);
      double* const memory = memory_.get() + n_ * nb_ + team.rank * per_part();
      for (const Span rows : Steps{{panel.end() + own.from, own.n}, strip}) {
        const DMat c = unpacked(rows, panel, memory);
        for (const Span before : Steps{{0, panel.from}, depth})
          blocks.update(rows.n, panel.n, before.n, unpacked(rows, before, memory + rows.n * panel.n),
                        blocks.at(top, 1, before.from + 1), c);
        blocks.solve(rows.n, panel.n, blocks.at(top, 1, panel.from + 1), c);
        pack(rows, panel, c);
      }
    });
  }

  const Uplo uplo_;
  const idx n_, nb_, parts_;
  const DArray ap_;
  const Scratch<double> memory_;
};

Info factor(idx threads, char uplo, idx n, DArray ap) {
  if (Info bad = first_wrong("DPPTRF", {letter<Uplo>(uplo, 1), size(n, 2)})) return bad;
  if (n > ilaenv(Crossover, "DPPTRF", ' ', -1))
    if (const Staged staged(as<Uplo>(uplo), n, ap, ilaenv(BlockSize, "DPPTRF", 'M', n, threads), threads);
        staged)
      return staged.factor();
  return by_columns(as<Uplo>(uplo), n, ap);
}

}  // namespace

Info dpptrf(char uplo, idx n, DArray ap) { return factor(serv::get_max_threads(), uplo, n, ap); }
Info xdpptrf(char uplo, idx n, DArray ap) { return factor(1, uplo, n, ap); }

}  // namespace lapack
