// What the threads of a Cholesky factorization do next. The triangle is cut into square tiles, named as in an
// upper triangle and counted from 1. Tile (a, b) goes through the stages 1 to a: a stage s < a is the update
// with the finished tiles (s, a) and (s, b), stage a the factorization or the solution with tile (a, a).
//
// Tiles are handed out in square groups, whose edge is a power of two and whose corner lies at a multiple of
// it. A group takes as many stages at once as it is wide. The edge depends on the stage alone: it shrinks
// towards the end, so that all threads have work, and no result depends on which of them was faster.
//
// The table holds no matrix, and its layout is known to callers outside. Claims are for one thread at a time;
// a commit needs no lock.
#pragma once

#include "base/views.hpp"

namespace lapack {

struct TileTable {
  idx tiles;          // in a row
  idx done;           // 1 once a claim has found all tiles finished
  idx finished_rows;  // as far as is known
  idx largest_edge;
  idx reserved, parts;
  // A word for each tile follows, row by row: the stage that it waits for, minus the stage that a thread is
  // taking it through, or 0 when it is finished.
};

// The length of a table in words.
idx dag1st_dagdatasize(idx tiles);
void dag1st_init(idx tiles, idx parts, TileTable& table);
idx dag1st_maxtiles(const TileTable& table);   // the largest edge
void dag1st_maxtilesreduce(TileTable& table);  // halves it
idx edge_at_stage(idx stage, const TileTable& table);

// Of one tile: whether it can take its stage now, the edge of its group, how many of its stages have what
// they need, whether it is finished.
bool dag1st_tilecheck(idx row, idx column, const TileTable& table);
idx dag1st_tilec(idx row, idx column, const TileTable& table);
idx dag1st_getstageamnt(idx row, idx column, const TileTable& table);
bool dag1st_tilefinished(idx row, idx column, const TileTable& table);

// Claims a group, if possible the caller's last one or a neighbour, whose data it has in its cache. The stage
// is -1 when there is none.
void dag1st_gettiles(idx& row, idx& column, idx& stage, idx& edge, TileTable& table);
// A thread's first claim, in the first row of groups, once the group in the corner is finished.
void dag1st_gettilesinit(idx& row, idx& column, idx& stage, idx& edge, TileTable& table, idx thread);
// The group now waits for `stage`; with a stage of 0 or beyond its row it is finished.
void dag1st_committiles(idx row, idx column, idx stage, idx edge, TileTable& table);
// The same with single tiles. The last stage of a tile on the diagonal is never handed out.
void dag1st_gettile(idx& row, idx& column, idx& stage, TileTable& table);
void dag1st_gettileinit(idx& row, idx& column, idx& stage, TileTable& table, idx thread);
void dag1st_committile(idx row, idx column, idx stage, TileTable& table);

bool dag1st_threadexit(idx thread, const TileTable& table);

}  // namespace lapack
