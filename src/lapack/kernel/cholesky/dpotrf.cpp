// The Cholesky factorization in full storage: left-looking on one thread, by groups of tiles on a team.
#include "lapack/base/tasks.hpp"
#include "lapack/kernel/cholesky/cholesky.hpp"
#include "lapack/kernel/cholesky/factorization.hpp"
#include "lapack/kernel/cholesky/tile_table.hpp"
#include "lapack/kernel/tuning/tuning.hpp"
#include "serv/helpers.hpp"
#include "serv/scratch.hpp"

namespace lapack {
namespace {

// Below this order the tiles' way from cache to cache takes longer than a team saves.
constexpr idx worth_a_team = 400;

// The leading n columns in tiles of nb.
class Tiles {
 public:
  Tiles(CholeskyFactorization& cholesky, idx n, idx nb, idx parts, idx widest_group)
      : cholesky_(cholesky), n_(n), nb_(nb), memory_(dag1st_dagdatasize((n + nb - 1) / nb)) {
    if (!memory_) return;
    dag1st_init((n + nb - 1) / nb, parts, table());
    while (leading() > max(widest_group, nb)) dag1st_maxtilesreduce(table());
    dag1st_committiles(1, 1, 0, dag1st_maxtiles(table()), table());
  }
  // False without the memory for the table.
  explicit operator bool() const { return bool(memory_); }
  // The order of the block in the corner. It is factored before either of the next two is called.
  idx leading() const { return dag1st_maxtiles(table()) * nb_; }

  // The groups on the diagonal are those of a team, and so are the reports.
  bool factor_alone() {
    const Worker worker{.alone = true};
    cholesky_.solve({leading(), n_ - leading()}, {0, leading()}, worker);
    for (idx tile = dag1st_maxtiles(table()) + 1, edge; tile <= table().tiles; tile += edge) {
      edge = edge_at_stage(tile, table());
      if (!cholesky_.advance({0, n_}, span(tile, edge), worker)) return false;
    }
    return true;
  }

  bool factor_on_a_team(idx parts) {
    const double n = double(n_);
    parallel(parts, n * n * n / 6, [&](Team team) {
      const auto run = [&](const Group& group) { return take_stage(group, {team.rank, true}); };
      tasks_.take(Group{}, [&](Group& group) { return claim(group); }, run);
    });
    return !tasks_.stopped();
  }

 private:
  struct Group {
    idx row = 0, column = 0, stage = -1, edge = 0;
  };

  TileTable& table() const { return *reinterpret_cast<TileTable*>(memory_.get()); }
  Span span(idx tile, idx edge) const { return {(tile - 1) * nb_, min(edge * nb_, n_ - (tile - 1) * nb_)}; }

  Tasks::Claim claim(Group& g) {
    if (g.stage > 0) dag1st_committiles(g.row, g.column, g.stage + g.edge, g.edge, table());
    dag1st_gettiles(g.row, g.column, g.stage, g.edge, table());
    if (g.stage > 0) return Tasks::Claimed;
    return dag1st_threadexit(0, table()) ? Tasks::None : Tasks::NotYet;
  }

  // The table names the tiles of U, the steps those of L.
  bool take_stage(const Group& g, Worker worker) {
    const Span rows = span(g.column, g.edge), columns = span(g.row, g.edge);
    if (g.stage < g.row) cholesky_.update(rows, columns, span(g.stage, g.edge), worker);
    else if (g.row < g.column) cholesky_.solve(rows, columns, worker);
    else return cholesky_.factor(columns, worker);
    return true;
  }

  CholeskyFactorization& cholesky_;
  const idx n_, nb_;
  const Scratch<idx> memory_;
  Tasks tasks_;
};

bool factor_leading(CholeskyFactorization& cholesky, char uplo, idx n) {
  const auto ask = [&](Ask what, idx parts = -1, idx which = -1) {
    return ilaenv(what, "DPOTRF", uplo, n, parts, which);
  };
  if (n < ask(Crossover)) return cholesky.factor_silently({0, n});
  const idx parts = serv::get_max_threads(), nb = ask(BlockSize, parts);
  if (parts <= 1 || nb <= 1 || nb >= n) return cholesky.factor({0, n}, {});
  Tiles tiles(cholesky, n, nb, parts, ask(BlockSize, parts, WidestGroup));
  if (!tiles) return cholesky.factor({0, n}, {});
  if (!factor_leading(cholesky, uplo, tiles.leading())) return false;
  return n < worth_a_team ? tiles.factor_alone() : tiles.factor_on_a_team(parts);
}

}  // namespace

Info dpotrf(char uplo, idx n, DMat a) {
  CholeskyFactorization cholesky(as<Uplo>(uplo), a);
  if (factor_leading(cholesky, uplo, n)) return 0;
  return cholesky.failed_column() > 0 ? cholesky.failed_column() : stopped;
}

Info dpotf2(char uplo, idx n, DMat a) {
  if (Info bad = first_wrong("DPOTF2", {letter<Uplo>(uplo, 1), size(n, 2), holds(a, n, 4)})) return bad;
  return CholeskyBlocks{as<Uplo>(uplo), {}}.factor_leaf(n, a);
}

bool xdpotrf(char uplo, idx n, DMat a, idx& info) { return dpotrf_local(uplo, n, a, info, 0, 0); }

bool dpotrf_local(char uplo, idx n, DMat a, idx& info, std::int32_t thread, idx offset) {
  CholeskyFactorization cholesky(as<Uplo>(uplo), a, offset);
  cholesky.factor({0, n}, {.thread = thread});
  info = cholesky.failed_column();
  return cholesky.stopped();
}

}  // namespace lapack
