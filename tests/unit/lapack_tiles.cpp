// The table of tiles, with threads that are played in a random order.
#include <gtest/gtest.h>

#include <random>

#include "lapack/kernel/cholesky/tile_table.hpp"

namespace {

using namespace lapack;

struct Table {
  std::vector<idx> words;

  Table(idx tiles, idx threads) : words(dag1st_dagdatasize(tiles)) { dag1st_init(tiles, threads, *this); }
  operator TileTable&() { return *reinterpret_cast<TileTable*>(words.data()); }
};

struct Group {
  idx row = 0, column = 0, stage = -1, edge = 0;
};

TEST(TileTable, EveryTileTakesEachStageOnceAndNoneTooEarly) {
  std::mt19937 generator;
  for (idx tiles = 2; tiles <= 50; ++tiles)
    for (const idx threads : {1, 2, 3, 8}) {
      SCOPED_TRACE(testing::Message() << tiles << " tiles, " << threads << " threads");
      Table table(tiles, threads);
      std::vector<std::vector<idx>> taken(tiles + 1, std::vector<idx>(tiles + 1));  // stages
      const auto each_tile = [&](const Group& g, auto f) {
        for (idx j = g.column; j < g.column + g.edge && j <= tiles; ++j)
          for (idx i = g.row; i < g.row + g.edge && i <= j; ++i) f(i, j);
      };
      std::vector<Group> held(threads);
      for (int turn = 0; !dag1st_threadexit(0, table); ++turn) {
        ASSERT_LT(turn, 1000000);
        Group& g = held[generator() % threads];
        if (g.stage > 0) {
          each_tile(g, [&](idx i, idx j) { taken[i][j] = g.stage == g.row ? i : g.stage + g.edge - 1; });
          dag1st_committiles(g.row, g.column, g.stage + g.edge, g.edge, table);
        }
        dag1st_gettiles(g.row, g.column, g.stage, g.edge, table);
        if (g.stage < 0) continue;
        ASSERT_EQ(g.edge, edge_at_stage(g.stage, table));
        bool sound = g.stage == g.row || g.stage + g.edge <= g.row;
        each_tile(g, [&](idx i, idx j) {
          sound &= taken[i][j] == g.stage - 1;
          if (g.stage == g.row) sound &= g.row == g.column || taken[i][i] == i;
          else
            for (idx s = g.stage; s < g.stage + g.edge; ++s) sound &= taken[s][i] == s && taken[s][j] == s;
        });
        ASSERT_TRUE(sound) << g.row << ", " << g.column << " at stage " << g.stage;
      }
      each_tile({1, 1, 0, tiles}, [&](idx i, idx j) { EXPECT_EQ(taken[i][j], i); });
    }
}

TEST(TileTable, TheWordsAreThoseThatCallersKnow) {
  Table table(4, 1);
  Group g;
  dag1st_gettilesinit(g.row, g.column, g.stage, g.edge, table, 0);
  EXPECT_EQ(g.stage, -1);
  dag1st_committiles(1, 1, 0, 2, table);
  dag1st_gettilesinit(g.row, g.column, g.stage, g.edge, table, 0);
  EXPECT_EQ(table.words, (std::vector<idx>{4, 0, 0, 2, 0, 1, 0, 0, -1, -1, 0, -1, -1, 1, 1, 1}));
}

TEST(TileTable, SingleTilesLeaveTheDiagonalToTheCaller) {
  Table table(5, 8);
  Group g;
  dag1st_gettile(g.row, g.column, g.stage, table);
  EXPECT_TRUE(g.stage == -1 && dag1st_tilecheck(1, 1, table));
  dag1st_committile(1, 1, 2, table);
  dag1st_gettileinit(g.row, g.column, g.stage, table, 0);
  EXPECT_TRUE(g.row == 1 && g.column == 2 && g.stage == 1);
  dag1st_gettile(g.row, g.column, g.stage, table);
  EXPECT_TRUE(g.row == 1 && g.column == 3 && g.stage == 1);
  for (const idx row : {2, 4}) dag1st_committile(row, 5, 0, table);
  EXPECT_TRUE(dag1st_tilefinished(2, 5, table));
  EXPECT_EQ(dag1st_getstageamnt(5, 5, table), 3);
}

}  // namespace
