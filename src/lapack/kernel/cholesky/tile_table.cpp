#include "lapack/kernel/cholesky/tile_table.hpp"

#include <bit>
#include <cstdlib>

namespace lapack {
namespace {

idx place(const TileTable& t, idx row, idx column) {
  return (row - 1) * (2 * t.tiles - row) / 2 + column - 1;
}

// Acquires, so that a thread that finds a tile finished also sees the entries of the matrix in it.
idx entry(const TileTable& t, idx row, idx column) {
  return __atomic_load_n(reinterpret_cast<const idx*>(&t + 1) + place(t, row, column), __ATOMIC_ACQUIRE);
}
void set_group(TileTable& t, idx row, idx column, idx edge, idx value) {
  for (idx j = column; j <= min(column + edge - 1, t.tiles); ++j)
    for (idx i = row; i <= min(row + edge - 1, j); ++i)
      __atomic_store_n(reinterpret_cast<idx*>(&t + 1) + place(t, i, j), value, __ATOMIC_RELEASE);
}

// Returns the stage.
idx claim(TileTable& t, idx row, idx column, idx edge) {
  const idx stage = entry(t, row, column);
  set_group(t, row, column, edge, -stage);
  return stage;
}

bool is_finished(const TileTable& t, idx row) {
  for (idx column = row; column <= t.tiles; ++column)
    if (entry(t, row, column) != 0) return false;
  return true;
}

void notice_the_end(TileTable& t) {
  for (idx row = t.finished_rows + 1; row <= t.tiles; ++row)
    if (!is_finished(t, row)) return;
  __atomic_store_n(&t.done, 1, __ATOMIC_RELEASE);
}

bool has_its_update(const TileTable& t, idx row, idx column, idx stage) {
  return entry(t, stage, row) == 0 && entry(t, stage, column) == 0;
}

// The first group of that edge, row by row, that is wanted.
template <class Wanted>
bool search(TileTable& t, idx edge, idx& row, idx& column, Wanted wanted) {
  for (idx i = round_down(t.finished_rows, edge) + 1; i <= t.tiles; i += edge) {
    for (idx j = i; j <= t.tiles; j += edge)
      if (dag1st_tilecheck(i, j, t) && wanted(i, j)) {
        row = i, column = j;
        return true;
      }
    if (edge == 1 && is_finished(t, i)) t.finished_rows = i;
  }
  return false;
}

bool search_nearby(const TileTable& t, idx edge, idx& row, idx& column) {
  if (edge < 1 || edge > t.largest_edge || (row - 1) % edge != 0 || (column - 1) % edge != 0) return false;
  const idx corners[][2]{{row, column}, {row + edge, column}, {row, column + edge}};
  for (const auto [i, j] : corners)
    if (i >= 1 && i <= j && j <= t.tiles && dag1st_tilecheck(i, j, t) && dag1st_tilec(i, j, t) == edge) {
      row = i, column = j;
      return true;
    }
  return false;
}

idx claim_first(TileTable& t, idx edge, idx thread, idx& row, idx& column) {
  const idx before = (thread + 1) * edge;
  if (before >= t.tiles || entry(t, 1, 1) != 0) return -1;
  row = 1, column = before + 1;
  claim(t, row, column, edge);
  return 1;
}

}  // namespace

idx dag1st_dagdatasize(idx tiles) { return idx(sizeof(TileTable) / sizeof(idx)) + tiles * (tiles + 1) / 2; }

void dag1st_init(idx tiles, idx parts, TileTable& t) {
  t.tiles = tiles, t.parts = parts, t.done = t.finished_rows = 0;
  t.largest_edge = idx(std::bit_floor(std::size_t(max(tiles / (parts + 1), 1))));
  set_group(t, 1, 1, tiles, 1);
}

idx dag1st_maxtiles(const TileTable& t) { return max(t.largest_edge, 1); }
void dag1st_maxtilesreduce(TileTable& t) { t.largest_edge = max(t.largest_edge / 2, 1); }

// The largest edge for the first half of the stages, half of it for the next quarter, and so on.
idx edge_at_stage(idx stage, const TileTable& t) {
  idx edge = t.largest_edge;
  for (idx half = t.tiles / 2; edge > 1 && half < stage + edge; half /= 2) edge /= 2, stage -= half;
  return edge;
}

bool dag1st_tilecheck(idx row, idx column, const TileTable& t) {
  const idx stage = entry(t, row, column);
  if (stage <= 0) return false;
  return stage < row ? has_its_update(t, row, column, stage) : row == column || entry(t, row, row) == 0;
}

idx dag1st_tilec(idx row, idx column, const TileTable& t) {
  return edge_at_stage(std::abs(entry(t, row, column)), t);
}

idx dag1st_getstageamnt(idx row, idx column, const TileTable& t) {
  idx stages = 1;
  for (idx stage = std::abs(entry(t, row, column)) + 1; stage < row; ++stage)
    stages += has_its_update(t, row, column, stage);
  return stages;
}

bool dag1st_tilefinished(idx row, idx column, const TileTable& t) { return entry(t, row, column) == 0; }

void dag1st_gettiles(idx& row, idx& column, idx& stage, idx& edge, TileTable& t) {
  bool found = search_nearby(t, edge, row, column);
  for (idx size = dag1st_maxtiles(t); !found && size >= 1; size /= 2)
    found = search(t, size, row, column, [&](idx i, idx j) {
      edge = dag1st_tilec(i, j, t);
      return edge == size;
    });
  stage = found ? claim(t, row, column, edge) : -1;
  if (!found) notice_the_end(t);
}

void dag1st_gettilesinit(idx& row, idx& column, idx& stage, idx& edge, TileTable& t, idx thread) {
  stage = claim_first(t, t.largest_edge, thread, row, column);
  if (stage > 0) edge = t.largest_edge;
}

void dag1st_committiles(idx row, idx column, idx stage, idx edge, TileTable& t) {
  set_group(t, row, column, edge, stage > row ? 0 : stage);
}

void dag1st_gettile(idx& row, idx& column, idx& stage, TileTable& t) {
  const bool found = search(t, 1, row, column, [&](idx i, idx j) { return i < j || entry(t, i, i) < i; });
  stage = found ? claim(t, row, column, 1) : -1;
  if (!found) notice_the_end(t);
}

void dag1st_gettileinit(idx& row, idx& column, idx& stage, TileTable& t, idx thread) {
  stage = claim_first(t, 1, thread, row, column);
}

void dag1st_committile(idx row, idx column, idx stage, TileTable& t) {
  dag1st_committiles(row, column, stage, 1, t);
}

bool dag1st_threadexit(idx, const TileTable& t) { return __atomic_load_n(&t.done, __ATOMIC_ACQUIRE) == 1; }

}  // namespace lapack
