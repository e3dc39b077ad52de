#include "blas/blas.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"
#include "lapack/kernel/band_reduction/band_reduction.hpp"
#include "lapack/kernel/band_reduction/rotated_band.hpp"
#include "lapack/kernel/tuning/tuning.hpp"
#include "serv/scratch.hpp"

namespace lapack {
namespace {

using Band = LowerBand<double>;

// Schwarz's method: rotations clear each column from the edge of the band inwards. In each round all fills
// move on and one more is made, so they are kd + 1 columns apart, and their rotations do not wait for each
// other (Kaufman). fill(k) is that of column k.
void by_rotations(Band a, DMat q, bool from_identity, DArray fill) {
  const idx n = a.n, kd = a.kd;
  for (idx column = 1; column <= n - 2; ++column)
    for (idx distance = kd; distance >= 1; --distance) {
      const idx head = column + distance - 1, made = (column - 1) * (kd - 1) + kd - distance;
      // Rotation number `age` of a round clears an entry of column `origin`, or chases what came of that.
      const auto turn = [&](idx p, idx first, idx age, Rotation g) {
        fill(p) = rotate(a, p, first, g);
        if (!q.p) return;
        const idx origin = 1 + (made - age) / (kd - 1);
        const idx top = from_identity ? max(1, p + 1 - origin) : 1;
        const idx bottom = from_identity ? min(n, 1 + (column + age) * kd) : n;
        blas::xdrot(bottom - top + 1, q.down(top, p), q.down(top, p + 1), g.c, g.s);
      };
      for (idx age = min(made, (n - 1 - head) / (kd + 1)); age >= 1; --age) {
        const idx p = head + age * (kd + 1), k = p - kd;
        double c;
        dlargv(1, {&a(p, k)}, fill.from(k), {&c});
        turn(p, k + 1, age, {c, fill(k)});
      }
      if (distance > 1 && head < n)
        turn(head, column + 1, 0, annihilate(a(head, column), a(head + 1, column)));
    }
}

// False without memory for a copy with room for the bulges. A power of two between its columns would crowd
// the cache.
bool by_reflectors(Band a, DArray d, DArray e, DMat q, DArray work) {
  const idx ld = round_up(2 * a.kd, 16) + 9;
  const Scratch<double> memory(ld * a.n);
  if (!memory) return false;
  const DMat copy{memory.get(), ld};
  for (idx j = 1; j <= a.n; ++j) blas::xdcopy(min(a.kd, a.n - j) + 1, {&a(j, j), a.down}, copy.down(1, j));
  chase_bulges(a.n, a.kd, copy, d, e, q, work);
  for (idx j = 1; j <= a.n; ++j) a(j, j) = d(j);
  for (idx j = 1; j < a.n; ++j) a(j + 1, j) = e(j);
  return true;
}

}  // namespace

Info dsbtrd(char vect, char uplo, idx n, idx kd, DMat ab, DArray d, DArray e, DMat q, DArray work) {
  if (Info bad = first_wrong("DSBTRD", {letter(vect, "NVU", 1),
                                        letter<Uplo>(uplo, 2),
                                        size(n, 3),
                                        size(kd, 4),
                                        holds_band(ab, {kd}, 6),
                                        {!is(vect, 'N') && q.ld < max(1, n), 10}}))
    return bad;
  if (n == 0) return 0;
  if (is(vect, 'V')) dlaset('A', n, n, 0, 1, q);
  if (is(vect, 'N')) q = {};
  const Band a = Band::of(as<Uplo>(uplo), n, kd, ab);
  if (kd < n && kd > ilaenv(Crossover, "DSBTRD", uplo, n, kd) && by_reflectors(a, d, e, q, work)) return 0;
  if (a.kd > 1) by_rotations(a, q, is(vect, 'V'), work);
  for (idx j = 1; j <= n; ++j) d(j) = a(j, j);
  for (idx j = 1; j < n; ++j) e(j) = kd > 0 ? a(j + 1, j) : 0;
  return 0;
}

}  // namespace lapack
