#include <cmath>

#include "blas/blas.hpp"
#include "lapack/kernel/auxiliary/auxiliary.hpp"

namespace lapack {
namespace {

struct Rows {
  idx first, last;
};

Rows stored_rows(char type, idx kl, idx ku, idx m, idx n, idx j) {
  switch (type) {
    case 'L': return {j, m};
    case 'U': return {1, min(j, m)};
    case 'H': return {1, min(j + 1, m)};
    case 'B': return {1, min(kl + 1, n + 1 - j)};
    case 'Q': return {max(ku + 2 - j, 1), ku + 1};
    case 'Z': return {max(kl + ku + 2 - j, kl + 1), min(2 * kl + ku + 1, kl + ku + 1 + m - j)};
    default: return {1, m};
  }
}

}  // namespace

Info dlascl(char type, idx kl, idx ku, double cfrom, double cto, idx m, idx n, DMat a) {
  type = upper(type);
  const bool band = is_any(type, "BQZ"), symmetric_band = is_any(type, "BQ");
  const std::int64_t beside = type == 'B' ? kl : type == 'Q' ? ku : std::int64_t{2} * kl + ku;
  if (Info bad = first_wrong("DLASCL", {letter(type, "GLUHBQZ", 1),
                                        {cfrom == 0 || std::isnan(cfrom), 4},
                                        {std::isnan(cto), 5},
                                        size(m, 6),
                                        {n < 0 || (symmetric_band && n != m), 7},
                                        {!band && a.ld < max(1, m), 9},
                                        {band && (kl < 0 || kl > max(m - 1, 0)), 2},
                                        {band && (ku < 0 || ku > max(n - 1, 0)), 3},
                                        {symmetric_band && kl != ku, 3},
                                        {band && a.ld <= beside, 9}}))
    return bad;
  if (m == 0 || n == 0) return 0;

  // Without gaps it is one long column: short ones take ten times as long.
  if (type == 'G' && a.ld == m) m *= n, n = 1;
  constexpr double small = safe_minimum, big = 1 / small;
  for (bool done = false; !done;) {
    const double smaller_from = cfrom * small, smaller_to = cto / big;
    const bool from_is_infinite = smaller_from == cfrom, to_is_extreme = smaller_to == cto;
    const bool ordinary = !from_is_infinite && !to_is_extreme;
    double factor;
    if (ordinary && std::abs(smaller_from) > std::abs(cto)) {
      factor = small;
      cfrom = smaller_from;
    } else if (ordinary && std::abs(smaller_to) > std::abs(cfrom)) {
      factor = big;
      cto = smaller_to;
    } else {
      factor = from_is_infinite || !to_is_extreme ? cto / cfrom : cto;
      done = true;
    }
    for (idx j = 1; j <= n; ++j) {
      const auto [first, last] = stored_rows(type, kl, ku, m, n, j);
      blas::dscal(last - first + 1, factor, a.down(first, j));
    }
  }
  return 0;
}

}  // namespace lapack
