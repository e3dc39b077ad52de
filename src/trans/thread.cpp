// The two matrix copies that run on a team: out of place, and the transposition of a square in place.
#include <bit>

#include "serv/helpers.hpp"
#include "serv/services.hpp"
#include "trans/kernels.hpp"

namespace trans {
namespace {

struct Block {
  Span rows, cols;
};

// The same for each thread, and one more for the last ones until none is left.
Span lines_of(idx n, Team team) {
  const idx each = n / team.size, plain = team.size - n % team.size;
  return {each * team.rank + max<idx>(team.rank - plain, 0), each + (team.rank >= plain)};
}

// This thread's block of A. Powers of two are cut into a grid, by halving the longer side; all else into
// whole lines of B, which are rows of A or columns.
Block block_of(idx rows, idx cols, bool lines_are_rows, Team team) {
  const auto power_of_two = [](idx n) { return std::has_single_bit(std::size_t(n)); };
  if (!power_of_two(team.size) || !power_of_two(rows) || !power_of_two(cols) ||
      double(team.size) > double(rows) * double(cols))
    return lines_are_rows ? Block{lines_of(rows, team), {0, cols}} : Block{{0, rows}, lines_of(cols, team)};
  idx height = rows, width = cols;
  for (idx blocks = 1; blocks < team.size; blocks *= 2) (height >= width ? height : width) /= 2;
  const idx across = cols / width;
  return {{team.rank / across * height, height}, {team.rank % across * width, width}};
}

template <class T>
void copy_on_team(char ordering, char op, idx rows, idx cols, T alpha, const T* a, idx lda, idx stridea, T* b,
                  idx ldb, idx strideb) {
  const idx parts = serv::domain_get_max_threads(serv::AllDomains);
  if (!is_ordering(ordering) || !is_operation(op)) return;
  const bool a_by_rows = is(ordering, 'R'), b_by_rows = a_by_rows != transposes(op);
  parallel(parts, double(rows) * double(cols), [&](Team team) {
    const auto [r, c] = block_of(rows, cols, b_by_rows, team);
    if (r.n <= 0 || c.n <= 0) return;
    const idx in_a = a_by_rows ? r.from * lda + c.from * stridea : c.from * lda + r.from * stridea;
    const idx in_b = b_by_rows ? r.from * ldb + c.from * strideb : c.from * ldb + r.from * strideb;
    omatcopy2_seq(ordering, op, r.n, c.n, alpha, a + in_a, lda, stridea, b + in_b, ldb, strideb);
  });
}

template <class T>
bool transpose_on_team(idx n, T* ab, idx ld, SquareShare<T> share) {
  const idx parts = min<idx>(serv::domain_get_max_threads(serv::AllDomains), Helpers::Most);
  if (reinterpret_cast<std::uintptr_t>(ab) % 64 != 0 || n % tile<T> != 0 || ld % tile<T> != 0) return false;
  if (parts <= 1 || n / tile<T> % parts != 0) return false;
  parallel(parts, double(n) * double(n),
           [&](Team part) { share(n, ab, ld, std::int32_t(part.rank), std::int32_t(part.size)); });
  return true;
}

}  // namespace

#define TEAMS(p, T)                                                                                         \
  void omatcopy2_par(char ordering, char op, idx rows, idx cols, T alpha, const T* a, idx lda, idx stridea, \
                     T* b, idx ldb, idx strideb) {                                                          \
    copy_on_team(ordering, op, rows, cols, alpha, a, lda, stridea, b, ldb, strideb);                        \
  }                                                                                                         \
  std::int32_t imatcopy_square_t_par(idx n, T* ab, idx ld, SquareShare<T> share) {                          \
    return transpose_on_team(n, ab, ld, share);                                                             \
  }
TRANS_PRECISIONS(TEAMS)

}  // namespace trans
