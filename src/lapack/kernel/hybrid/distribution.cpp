// How the tile columns are dealt to the cards, go there and come back.
#include <algorithm>

#include "lapack/kernel/hybrid/schedule.hpp"
#include "offload/card.hpp"
#include "offload/frame.hpp"

namespace lapack::hybrid {
namespace {

// In tile columns. A single card with less room makes distribute refuse the whole run.
constexpr idx min_capacity = 2;

// Of a number of columns that was reckoned with rates.
idx at_most(double columns, idx most) { return columns < double(most) ? idx(columns) : most; }

}  // namespace

bool takes_part(int device) {
  return offload::fraction(device) != 0 && offload::peak_rate(device, 0, -1) > 0 &&
         offload::is_running_card(device);
}

// The first fixed_slots slots outlast a new load. With 3 of them, factors_dropped falls from 7 to
// 3, but a 2 stays.
void ao_card_record::empty_ring() {
  factors_dropped = min(fixed_slots, factors_dropped);
  std::fill(factor_in_slot + fixed_slots, factor_in_slot + factor_slots, 0);
  ++loads;
}

ao_dag_context::ao_dag_context(idx m, idx n, idx lda, const Tuning& tuning, bool by_tiles)
    : m(m),
      n(n),
      lda(lda),
      nb(tuning.nb),
      tile_count((m - 1) / nb + 1),
      last_tile(tile_count - 1),
      tuning(tuning) {
  const idx tiles = by_tiles ? tile_count * (tile_count + 1) / 2 : 0;
  // One zeroed block holds the stages, the owners and, by tiles, the stages of the lower triangle;
  // the destructor frees it through its first pointer. For m = 1000 and nb = 256 there are 4 tile
  // columns, so it has 4 + 4 + 10 numbers.
  column_stage_ = static_cast<idx*>(serv::calloc(2 * tile_count + tiles, sizeof(idx), 64));
  if (!column_stage_) return;
  column_owner_ = column_stage_ + tile_count;
  if (by_tiles) tile_stage_ = column_owner_ + tile_count;
  // A factored column has its own number plus 1 as its stage. Column 0 starts that way because
  // first_panel deals with it.
  column_stage_[0] = 1;
}

ao_dag_context::~ao_dag_context() {
  serv::free(column_stage_);
  serv::free(all_bundles_);
}

idx ao_dag_context::add_cards(int single_precision) {
  idx count = 0;
  for (int device = 1; device <= offload::card_count(); ++device) {
    if (!takes_part(device)) continue;
    const std::optional<double> memory = offload::Card{device}.usable_bytes();
    if (!memory) return MemoryUnknown;
    // Cards are numbered from 1 without gaps, apart from their devices: if devices 1 and 3 take
    // part, they are cards 1 and 2.
    card_records_[count++] = {device, *memory, offload::peak_rate(device, single_precision, -1), 0};
  }
  if (count == 0) return NoCard;
  all_bundles_ = static_cast<Span*>(serv::calloc(count * tile_count, sizeof(Span), 64));
  if (!all_bundles_) return NoHostMemory;
  active_cards_ = cards_ = count;
  // Room for tile_count bundles is enough for each card, since a bundle has at least one column
  // and no column is given twice.
  for (idx k = 1; k <= cards_; ++k) card(k).bundles = all_bundles_ + (k - 1) * tile_count;
  return 0;
}

// Up to that many of the next columns become a bundle of the card; returns how many.
idx ao_dag_context::give(idx k, idx width) {
  ao_card_record& c = card(k);
  // The limit is the whole capacity, not what is still free, so deal_zebra itself subtracts what
  // its earlier turns gave.
  width = min(width, min(c.capacity, unassigned()));
  if (width <= 0) return 0;
  c.bundles[c.bundle_count++] = {last_assigned_column_ + 1, width};
  std::fill_n(column_owner_ + last_assigned_column_ + 1, width, k);
  last_assigned_column_ += width;
  return width;
}

idx ao_dag_context::distribute() {
  total_capacity_ = 0;
  for (idx k = 1; k <= cards_; ++k) {
    if (card(k).capacity < min_capacity) return Unsuitable;
    total_capacity_ += card(k).capacity;
  }
  last_assigned_column_ = host_front_ = tuning.front, host_tail_ = tile_count - tuning.tail;
  if (cards_ == 0 || unassigned() < 1) return Unsuitable;

  // What exceeds the room of all cards together. If it is small, the first card's bundle is cut to
  // it, for that already brings the rest within their capacity: with an excess of 3 and a width of
  // 5, card 1 gets 3 columns and card 2 gets 5.
  const idx excess = host_tail_ - host_front_ - total_capacity_;
  zebra_mode_ = excess <= 0;
  if (zebra_mode_) deal_zebra();
  for (idx k = 1; k <= cards_; ++k) {
    const idx width = max(1, card(k).capacity * tuning.bundle_percent / 100);
    if (!zebra_mode_) give(k, k == 1 ? min(excess, width) : width);
    card(k).zebra_card = zebra_mode_;
    if (!card(k).has_bundle()) retire(k);
  }
  return 0;
}

// When the zebra begins late, the cards are at different points of their last bundles. A first turn of its
// own size lets each be ready when the one after it is.
void ao_dag_context::level_the_cards(const idx* order, idx* given) {
  const auto work_left = [&](idx k) {
    const Span latest = card(k).bundles[card(k).bundle_count - 1];
    return double(latest.from + 1 - card(k).applied) * double(latest.n);
  };
  const auto turn = [&](idx k, double columns) {
    given[k] = give(k, max(tuning.quantum, at_most(columns, tile_count)));
  };
  const auto rate = [&](idx i) { return card(order[i]).peak_flops; };
  // The free card gets what it can finish while the next one completes its bundle. A new column
  // costs about as many updates as there are columns before it: at equal rates, 200 column updates
  // left and 39 as the last assigned column, that makes 200 / 40 = 5 columns.
  turn(order[0], work_left(order[1]) * (rate(0) / rate(1)) / double(last_assigned_column_ + 1));
  double rates = rate(0) + rate(1);
  for (idx i = 2; i < cards_; rates += rate(i++))
    turn(order[i], rates / rate(i) * work_left(order[i]) / double(last_assigned_column_));
}

void ao_dag_context::deal_zebra() {
  idx order[offload::most_cards], given[offload::table_size]{};
  for (idx i = 0; i < cards_; ++i) order[i] = i + 1;
  if (!zebra_mode_ && reload_card != 0 && cards_ > 1 && unassigned() > 0) {
    // First the card that is free now, then the others, from the one whose bundle returns next.
    const idx next = column_owner_[host_front_ + 1];
    // Owners count from 1, and 0 means none, in which case the card after the free one leads. With
    // 3 cards and card 2 free, the order becomes 3, 1, 2 here and 2, 3, 1 after the second
    // rotation.
    std::rotate(order, order + (next != 0 ? next - 1 : reload_card % cards_), order + cards_);
    idx* const free = std::find(order, order + cards_, reload_card);
    std::rotate(order, free, free + 1);
    level_the_cards(order, given);
  }
  double slowest = card(1).peak_flops;
  for (idx k = 2; k <= cards_; ++k) slowest = min(slowest, card(k).peak_flops);
  // Rounds go on until one gives nothing, because the columns or the capacities are used up. A
  // card 2.5 times as fast as the slowest gets twice the quantum in a turn, as the ratio is cut to
  // a whole number.
  for (idx before = -1; before != last_assigned_column_;) {
    before = last_assigned_column_;
    for (idx i = 0; i < cards_; ++i) {
      const idx k = order[i], share = tuning.quantum * at_most(card(k).peak_flops / slowest, tile_count);
      given[k] += give(k, min(share, card(k).capacity - given[k]));
    }
  }
}

void ao_dag_context::give_next_bundle() {
  if (zebra_mode_ || reload_card == 0) return;
  ao_card_record& c = card(reload_card);
  if (unassigned() <= total_capacity_) {
    // Has to come before zebra_mode_ is set, since deal_zebra takes the unset mode as the sign of
    // a late start.
    deal_zebra();
    zebra_mode_ = c.zebra_card = true;
  } else {
    give(reload_card, max(1, c.capacity * tuning.bundle_percent / 100));
  }
  c.empty_ring();
  if (!c.has_bundle()) retire(reload_card);
}

// Start with index 0 and call again until it is -1. A zebra card goes through all its bundles:
// with the cursor at 3 and 5 bundles, index becomes 3, 4 and then -1 along with the fifth. Another
// card starts a new load with each call.
Span ao_dag_context::next_to_send(idx k, idx& index) {
  ao_card_record& c = card(k);
  if (!c.has_bundle()) {
    index = -1;
    return Span{0, 0};
  }
  if (c.zebra_card && index > 0) {
    ++index;
  } else {
    index = c.bundle_cursor;
    c.applied = 0;
    c.empty_ring();
  }
  const Span bundle = c.bundles[index - 1];
  c.resident_columns += bundle.n;
  ++c.bundles_sent;
  if (index >= c.bundle_count) index = -1;
  return bundle;
}

void ao_dag_context::mark_sent(idx k, Span bundle) {
  // The complement makes even stage 0 negative (-1), which sets a column on a card apart from one
  // at the host.
  for (idx column = bundle.from; column < bundle.end(); ++column)
    column_stage_[column] = ~column_stage_[column], column_owner_[column] = k;
  copy_stages_to_tiles(bundle);
  card(k).copyback_slot = 0;
}

Span ao_dag_context::next_to_return(idx k) {
  card(k).resident_columns -= card(k).bundle().n;
  return card(k).bundle();
}

void ao_dag_context::mark_column_back(idx k, idx column) {
  if (column_owner_[column] != k) return;  // it came before the rest of its bundle
  // The host goes on after the panels that the card has applied.
  column_stage_[column] = card(k).applied, column_owner_[column] = 0;
  copy_stages_to_tiles({column, 1});
}

void ao_dag_context::mark_back(idx k, Span bundle) {
  ao_card_record& c = card(k);
  for (idx column = bundle.from; column < bundle.end(); ++column) mark_column_back(k, column);
  ++c.bundle_cursor;
  c.copyback_slot += bundle.n;
  // Other cards stay active without a bundle, because give_next_bundle may still have one for
  // them.
  if (c.zebra_card && !c.has_bundle()) retire(k);
}

void ao_dag_context::copy_stages_to_tiles(Span columns) {
  for (idx j = columns.from; tile_stage_ && j < min(columns.end(), tile_count); ++j)
    std::fill_n(&tile(j, j), tile_count - j, column_stage_[j]);
}

// What it still holds is lost: the host starts anew on these columns.
void ao_dag_context::retire(idx k) {
  card(k).holder = ao_card_record::retired;
  // Must precede the loop, which copies this number into the stages of the card's columns.
  card(k).applied = 0;
  for (idx column = 0; column < tile_count; ++column) mark_column_back(k, column);
  if (copyback_card == k) copyback_card = 0;
  if (reload_card == k) reload_card = 0;
  --active_cards_;
}

}  // namespace lapack::hybrid
