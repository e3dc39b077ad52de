// Promised: the tuning tables of the hybrid factorizations.
#include "lapack/kernel/hybrid/hybrid.hpp"
#include "lapack/kernel/hybrid/schedule.hpp"
#include "lapack/kernel/tuning/query.hpp"

namespace lapack::hybrid {
namespace {

using tuning::by;

// Each table pairs rising upper limits of n with values and ends with the value for larger n: n =
// 13000 gets quantum 4 and n = 20000 gets 6. memory_percent is not named, so it keeps the default
// of Tuning.
Tuning cholesky_one_card(idx n) {
  return {
      .nb = 240,
      .quantum = by(n, {{11999, 2}, {15999, 4}}, 6),
      .front = by(
          n, {{5999, 8}, {11999, 10}, {13999, 12}, {21999, 14}, {25999, 16}, {30999, 24}, {32999, 16}}, 20),
      .tail = by(n, {{5999, 2}, {14000, 10}, {14999, 6}, {30999, 10}, {32999, 8}, {34999, 12}}, 10),
      .bundle_percent =
          by(n, {{14000, 60}, {24999, 100}, {29999, 60}, {31999, 40}, {33999, 30}, {35999, 40}, {37999, 30}},
             40),
      .lookahead = by(n, {{4999, 4}}, 2),
  };
}

// nb is 240 as with one card, so Cholesky's tile width depends on neither n nor the cards. This
// table also serves when no card takes part, since tuning_for tests for exactly one.
Tuning cholesky_more_cards(idx n) {
  return {
      .nb = 240,
      .quantum = by(n, {{9500, 2}, {10499, 6}}, 2),
      .front = by(n, {{13999, 8}, {15999, 4}, {19999, 8}, {21999, 10}, {23999, 6}, {38999, 14}}, 15),
      .tail = by(n, {{9999, 6}, {11999, 10}, {13999, 12}, {17999, 10}, {23999, 14}, {38999, 16}}, 15),
      .bundle_percent = by(n, {{38999, 50}}, 30),
      .lookahead = 2,
  };
}

// nb follows n in the same way as in lu_more_cards: 5000 gives 64 and 10000 gives 128. The
// tuning_for that counts the cards itself takes LU's nb from this table, however many there are.
Tuning lu_one_card(idx n) {
  return {
      .nb = by(n, {{8999, 64}}, 128),
      .quantum = by(n, {{15000, 6}, {19000, 8}, {23000, 4}, {25000, 6}, {27000, 4}, {29000, 6}}, 4),
      .front = by(n,
                  {{9000, 30},
                   {13000, 10},
                   {15000, 40},
                   {17000, 30},
                   {19000, 40},
                   {21000, 50},
                   {23000, 30},
                   {25000, 40},
                   {27000, 60},
                   {31000, 50},
                   {33000, 40}},
                  20),
      .tail = by(n, {{20999, 10}, {22999, 20}, {28999, 10}, {40999, 20}}, 10),
      .bundle_percent = by(n, {{27000, 80}, {29000, 60}, {31000, 40}, {33000, 60}}, 80),
      .lookahead = by(n, {{8999, 6}, {22999, 4}, {28999, 6}, {38999, 4}}, 2),
  };
}

// Each table has limits of its own, so a small change of n can move several fields at once: 12000
// gives quantum 2, front 20, tail 20 and lookahead 4, but 14000 gives 8, 30, 10 and 8.
Tuning lu_more_cards(idx n) {
  return {
      .nb = by(n, {{8999, 64}}, 128),
      .quantum = by(
          n,
          {{9000, 8}, {11000, 6}, {13000, 2}, {16000, 8}, {62000, 4}, {92000, 8}, {102000, 4}, {122000, 8}},
          4),
      .front = by(n, {{9000, 15}, {12999, 20}, {18999, 30}, {34999, 40}, {45999, 50}, {61999, 30}}, 20),
      .tail = by(n, {{10999, 10}, {13000, 20}, {102000, 10}}, 20),
      .bundle_percent = 80,
      .lookahead = by(n,
                      {{8999, 8},
                       {10999, 6},
                       {12999, 4},
                       {24999, 8},
                       {34999, 4},
                       {44999, 8},
                       {69999, 4},
                       {91999, 8},
                       {101999, 4}},
                      6),
  };
}

// A bundle is called back once at most lookahead columns of the host's front are unfinished, so n
// = 30000, with 12, gets its bundles back earlier than n = 20000, with 8.
Tuning qr_one_card(idx n) {
  return {
      .nb = by(n, {{39000, 64}}, 128),
      .quantum = by(n, {{9000, 8}, {17000, 12}, {23000, 8}, {25000, 16}, {27000, 12}}, 8),
      .front = by(n,
                  {{8999, 15},
                   {12999, 50},
                   {16999, 40},
                   {22999, 80},
                   {24999, 90},
                   {26999, 100},
                   {28999, 60},
                   {34999, 20},
                   {36999, 40}},
                  60),
      .tail = by(n,
                 {{8999, 10},
                  {10999, 20},
                  {12999, 25},
                  {14999, 35},
                  {16999, 40},
                  {28999, 30},
                  {32999, 20},
                  {34999, 10},
                  {38999, 20}},
                 30),
      .bundle_percent = by(n, {{28999, 80}, {31000, 40}, {33000, 50}, {35000, 60}, {39000, 50}}, 80),
      .lookahead = by(n, {{8999, 4}, {17000, 6}, {27000, 8}, {31000, 12}, {33000, 16}, {35000, 12}}, 8),
  };
}

// nb is 64 for every n, while qr_one_card goes up to 128 for the largest, so QR's nb depends on
// which table is asked.
Tuning qr_more_cards(idx n) {
  return {
      .nb = 64,
      .quantum =
          by(n, {{11000, 12}, {13000, 4}, {15000, 16}, {17000, 4}, {19000, 16}, {23000, 8}, {25000, 4}}, 8),
      .front = by(n,
                  {{9000, 50},
                   {15000, 40},
                   {17000, 60},
                   {19000, 40},
                   {29000, 30},
                   {31000, 40},
                   {33000, 70},
                   {35000, 90},
                   {37000, 70},
                   {39000, 100}},
                  130),
      .tail = by(n, {{9000, 20}, {11000, 25}, {19000, 30}, {35000, 10}}, 30),
      .bundle_percent = by(n, {{38999, 80}}, 70),
      .lookahead = by(n, {{8999, 2}, {13000, 6}, {15000, 4}, {19000, 8}, {23000, 12}, {27000, 8}}, 12),
  };
}

Tuning lu(idx n, idx threads, idx cards) {
  Tuning t = cards <= 1 ? lu_one_card(n) : lu_more_cards(n);
  // Few threads replace four fields of either table, while nb and bundle_percent stay. From 12
  // threads on the table holds unchanged.
  if (threads <= 7) t.quantum = 2, t.front = 5, t.tail = 1, t.lookahead = 2;
  else if (threads <= 11) t.quantum = 3, t.front = 5, t.tail = 5, t.lookahead = 3;
  return t;
}

// Whether the five letters after the precision are these. No null character need follow them.
bool names(const char* routine, const char* capitals) {
  // The precision letter itself is only tested for the end of the string. Each round makes sure
  // that routine[i] is no null before it reads routine[i + 1], so a short name is not read beyond
  // its end.
  for (int i = 0; i < 5; ++i)
    if (!routine[i] || !is(routine[i + 1], capitals[i])) return false;
  return true;
}

}  // namespace

Tuning tuning_for(const char* routine, idx n, idx threads, idx cards) {
  if (names(routine, "POTRF")) return cards == 1 ? cholesky_one_card(n) : cholesky_more_cards(n);
  if (names(routine, "GETRF")) return lu(n, threads, cards);
  if (names(routine, "GEQRF")) return cards <= 1 ? qr_one_card(n) : qr_more_cards(n);
  return {128, 8, 16, 10, 50, 2};
}

Tuning tuning_for(const char* routine, idx n) {
  const idx threads = serv::get_max_threads();
  idx cards = 0;
  for (int device = 1; device <= offload::card_count(); ++device) cards += takes_part(device);
  Tuning t = tuning_for(routine, n, threads, cards);
  // With -1, QR takes nb from qr_one_card: for n = 40000 and two cards the other fields come from
  // qr_more_cards, but nb is 128 and not 64.
  t.nb = tuning_for(routine, n, threads, -1).nb;  // the length of QR's work area must not depend on the cards
  return t;
}

idx ao_ilaenv(idx query, const char* routine, const char*, idx, idx n, idx threads, idx cards) {
  const Tuning t = tuning_for(routine, n, threads, cards);
  const idx answers[]{t.nb, t.quantum, t.front, t.tail, t.bundle_percent, t.lookahead, t.memory_percent};
  // Queries count from 1 in the order of the array. The number of cards is the caller's here, so
  // for QR with n = 40000 and 2 cards query 1 gives 64.
  return query >= 1 && query <= 7 ? answers[query - 1] : -1;
}

}  // namespace lapack::hybrid
