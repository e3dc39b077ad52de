// One card's columns of a matrix product. The card only ever forms alpha op(A) op(B); beta C is added as a
// result is fetched. So until then that block of C is untouched, and after any failure exactly the blocks
// that have not arrived are left.
#include <cstddef>
#include <cstdint>

#include "base/export.hpp"
#include "base/letters.hpp"
#include "blas/blas.hpp"
#include "blas/thread/offload_team.hpp"

namespace blas {
namespace {

struct Record {
  Op ta, tb;
  char unused[6];
  std::int64_t m, n, k;
  double alpha;
  std::int64_t lda, ldb;
  double beta;
  std::int64_t ldc;
};
static_assert(offsetof(Record, m) == 8 && offsetof(Record, lda) == 40 && sizeof(Record) == 72);

// Starts the product of g's sizes. On the card B is never transposed, and A as `ta` says.
bool start(Card card, Op ta, const GemmCall& g, CardMat a, CardMat b, CardMat c) {
  const Record record{ta, NoTrans, {}, g.m, g.n, g.k, g.alpha, a.ld, b.ld, 0, c.ld};
  const double flops = 2.0 * double(g.m) * double(g.n) * double(g.k);
  return card.start("jorv_blas_dgemm_ao_worker", flops, record, {a.handle, b.handle, c.handle});
}

// `ta` is the form that A shall have on the card.
bool send_a(Card card, Op ta, const GemmCall& g, CardMat to) {
  const Op op = ta == g.ta ? NoTrans : Trans;
  return ta == NoTrans ? card.send(op, g.m, g.k, g.a, to) : card.send(op, g.k, g.m, g.a, to);
}
bool send_b(Card card, const GemmCall& g, CardMat to) { return card.send(g.tb, g.k, g.n, g.b, to); }
bool fetch_c(Card card, const GemmCall& g, CardMat from) { return card.fetch(g.m, g.n, from, g.beta, g.c); }

// Some steps of the depth. Only the first ones scale C.
GemmCall layer(const GemmCall& g, Span depth) {
  GemmCall part = g.steps(depth.from, depth.n);
  if (depth.from > 0) part.beta = 1;
  return part;
}

// The card takes what is a multiple of 8 x 16 x 16, and the host the edges meanwhile.
void simple(Card card, const GemmCall& g, LeftProducts& left) {
  const idx m = round_down(g.m, 8), n = round_down(g.n, 16), k = round_down(g.k, 16);
  const GemmCall inner = g.rows(0, m).columns(0, n), core = inner.steps(0, k);
  CardBuffer a, b, c;
  if (m == 0 || n == 0 || k == 0 ||
      !(a.take(card, block_ld(m), k) && b.take(card, block_ld(k), n) && c.take(card, block_ld(m), n) &&
        send_a(card, NoTrans, core, a) && send_b(card, core, b) && start(card, NoTrans, core, a, b, c)))
    return left.add(g);
  if (n < g.n) xdgemm_call(g.rows(0, m).columns(n, g.n - n));
  if (m < g.m) xdgemm_call(g.rows(m, g.m - m));
  if (!card.wait() || !fetch_c(card, core, c)) left.add(inner);
  else if (k < g.k) xdgemm_call(layer(inner, {k, g.k - k}));
}

// Returns how many columns are done.
idx stream_columns(Card card, const GemmCall& g, idx granule) {
  const idx width = g.n % (2 * granule) == 0       ? 2 * granule
                    : g.n % (3 * granule / 2) == 0 ? 3 * granule / 2
                                                   : granule;
  CardBuffer a, b[2], c[2];
  if (!(g.ta == NoTrans ? a.take(card, block_ld(g.m), g.k) : a.take(card, block_ld(g.k), g.m))) return 0;
  if (!send_a(card, g.ta, g, a)) return 0;
  for (int slot : {0, 1})
    if (!b[slot].take(card, block_ld(g.k), width) || !c[slot].take(card, block_ld(g.m), width)) return 0;
  const auto part = [&](idx t) { return g.columns(t * width, width); };
  return width * pipeline(
                     card, g.n / width, [&](idx t) { return send_b(card, part(t), b[t % 2]); },
                     [&](idx t) { return start(card, g.ta, part(t), a, b[t % 2], c[t % 2]); },
                     [&](idx t) { return fetch_c(card, part(t), c[t % 2]); });
}

void column_stream(Card card, const GemmCall& g, idx granule, LeftProducts& left) {
  const idx done = stream_columns(card, g, granule);
  left.add(g.columns(done, g.n - done));
}

// A product too large for the card, in layers of the depth. Of one operand a whole layer stays on the card,
// the panel; of the other one tile at a time, which meets all of the panel. The tiles of C in their order,
// when A is streamed:
//
//                | panel of B |
//     tile of A  |  0   1   2 |      the panel arrives strip by strip during this first pass
//     tile of A  |  3   4   5 |
//
// When B is streamed, the picture is transposed.
class TileStream {
 public:
  TileStream(Card card, const GemmCall& g, const OffloadPlan& plan)
      : card_(card),
        g_(g),
        plan_(plan),
        streams_a_(plan.strategy == OffloadPlan::StreamOfA),
        pass_(streams_a_ ? blocks(g.n, plan.tile_columns) : blocks(g.m, plan.tile_rows)),
        tiles_(blocks(g.m, plan.tile_rows) * blocks(g.n, plan.tile_columns)) {}

  // False when something is left.
  bool run(LeftProducts& left) {
    if (!take_buffers()) {
      left.add(g_);
      return false;
    }
    for (Span depth{0, 0}; depth.end() < g_.k;) {
      depth = next_layer(depth.end());
      const GemmCall g = layer(g_, depth);
      const idx done = run_layer(g);
      if (done == tiles_) continue;
      leave_tiles(g, done, left);
      if (depth.end() < g_.k) left.add(layer(g_, {depth.end(), g_.k - depth.end()}));
      return false;
    }
    return true;
  }

 private:
  static idx blocks(idx n, idx size) { return (n + size - 1) / size; }

  bool take_buffers() {
    const idx rows = block_ld(plan_.tile_rows), depth = block_ld(plan_.tile_depth);
    if (!panel_.take(card_, depth, streams_a_ ? g_.n : g_.m)) return false;
    for (int slot : {0, 1})
      if (!(streams_a_ ? streamed_[slot].take(card_, rows, plan_.tile_depth)
                       : streamed_[slot].take(card_, depth, plan_.tile_columns)) ||
          !c_[slot].take(card_, rows, plan_.tile_columns))
        return false;
    return true;
  }

  // A last layer of less than 256 would not pay for its transfers of C: the last two are made alike.
  Span next_layer(idx from) const {
    const idx left = g_.k - from, beyond = left - plan_.tile_depth;
    return {from, beyond <= 0 ? left : beyond < 256 ? round_up(left / 2, 128) : plan_.tile_depth};
  }

  GemmCall tile(const GemmCall& g, idx t) const {
    const idx i = (streams_a_ ? t / pass_ : t % pass_) * plan_.tile_rows;
    const idx j = (streams_a_ ? t % pass_ : t / pass_) * plan_.tile_columns;
    return g.rows(i, min(plan_.tile_rows, g.m - i)).columns(j, min(plan_.tile_columns, g.n - j));
  }

  // The tiles from t on: the rest of its pass, and all later passes.
  void leave_tiles(const GemmCall& g, idx t, LeftProducts& left) const {
    const idx pass = t / pass_, strip = t % pass_;
    const idx i = (streams_a_ ? pass : strip) * plan_.tile_rows,
              j = (streams_a_ ? strip : pass) * plan_.tile_columns;
    if (streams_a_) {
      const idx end = min(i + plan_.tile_rows, g.m);
      left.add(g.rows(i, end - i).columns(j, g.n - j));
      left.add(g.rows(end, g.m - end));
    } else {
      const idx end = min(j + plan_.tile_columns, g.n);
      left.add(g.columns(j, end - j).rows(i, g.m - i));
      left.add(g.columns(end, g.n - end));
    }
  }

  struct Places {
    CardMat a, b, c;
  };
  Places places(const GemmCall& part, idx t) const {
    const idx strip = t % pass_ * (streams_a_ ? plan_.tile_columns : plan_.tile_rows);
    const CardMat resident = CardMat{panel_.handle(), block_ld(part.k)}.from(1, strip + 1);
    const CardMat streamed{streamed_[t / pass_ % 2].handle(), block_ld(streams_a_ ? part.m : part.k)};
    const CardMat c{c_[t % 2].handle(), block_ld(part.m)};
    return streams_a_ ? Places{streamed, resident, c} : Places{resident, streamed, c};
  }

  // Returns how many tiles are done.
  idx run_layer(const GemmCall& g) const {
    const Op ta = streams_a_ ? NoTrans : Trans;  // the strips of a panel lie side by side
    const auto send = [&](idx t) {
      const GemmCall part = tile(g, t);
      const Places at = places(part, t);
      const bool new_strip = t < pass_, new_tile = t % pass_ == 0;
      if ((streams_a_ ? new_strip : new_tile) && !send_b(card_, part, at.b)) return false;
      return !(streams_a_ ? new_tile : new_strip) || send_a(card_, ta, part, at.a);
    };
    const auto compute = [&](idx t) {
      const auto [a, b, c] = places(tile(g, t), t);
      return start(card_, ta, tile(g, t), a, b, c);
    };
    return pipeline(card_, tiles_, send, compute,
                    [&](idx t) { return fetch_c(card_, tile(g, t), places(tile(g, t), t).c); });
  }

  const Card card_;
  const GemmCall& g_;
  const OffloadPlan& plan_;
  const bool streams_a_;
  const idx pass_, tiles_;  // tiles in a pass over the panel, and in a layer
  CardBuffer panel_, streamed_[2], c_[2];
};

// In chunks whose panels fit beside two pairs of tiles into 85 % of the card's memory.
void stream_tiles(Card card, const GemmCall& g, const OffloadPlan& plan, double bytes, LeftProducts& left) {
  const bool streams_a = plan.strategy == OffloadPlan::StreamOfA;
  const idx mb = plan.tile_rows, nb = plan.tile_columns, kb = plan.tile_depth;
  const double room = (bytes * 0.10625 - 2.0 * ((streams_a ? mb : nb) * kb + mb * nb)) / kb;
  if (room < 64) return left.add(g);
  const idx lines = streams_a ? g.n : g.m, strip = streams_a ? nb : mb, fit = idx(room);
  const auto part = [&](idx from, idx n) { return streams_a ? g.columns(from, n) : g.rows(from, n); };
  for (Span chunk : Steps{{0, lines}, fit < lines && fit > strip ? round_down(fit, strip) : fit})
    if (const GemmCall own = part(chunk.from, chunk.n); !TileStream(card, own, plan).run(left))
      return left.add(part(chunk.end(), lines - chunk.end()));
}

}  // namespace

void product_on_card(Card card, const GemmCall& g, const OffloadPlan& plan, LeftProducts& left) {
  const idx granules = g.n / plan.granule;
  const std::optional<double> bytes = granules > 0 ? card.usable_bytes() : std::nullopt;
  if (!bytes) return left.add(g);
  switch (plan.strategy) {
    case OffloadPlan::StreamOfA:
    case OffloadPlan::StreamOfB: return stream_tiles(card, g, plan, *bytes, left);
    case OffloadPlan::ColumnStream:
      return granules == 1 ? simple(card, g, left) : column_stream(card, g, plan.granule, left);
    case OffloadPlan::Simple: return simple(card, g, left);
  }
}

// --- for hosts that drive a card themselves. The product is always complete, and the status 0 ---

// Computes on this thread what the strategy leaves.
template <class Strategy>
static int complete(Strategy strategy) {
  LeftProducts left;
  strategy(left);
  for (const GemmCall& g : left) xdgemm_call(g);
  return 0;
}

struct dgemm_offload_plan {
  std::int32_t strategy;
  std::int64_t m, granule, k, tile_rows, tile_cols, tile_depth;
  double device_factor;
  void* ctx;
};

#define SHAPE const char &ta, const char &tb, const idx &m, const idx &n, const idx &k
#define OPERANDS                                                                                             \
  const double &alpha, const double *a, const idx &lda, const double *b, const idx &ldb, const double &beta, \
      double *c, const idx &ldc
#define CALL                                                                     \
  GemmCall {                                                                     \
    as<Op>(ta), as<Op>(tb), m, n, k, alpha, {a, lda}, {b, ldb}, beta, { c, ldc } \
  }

EXPORT int jorv_blas_gemm_offload(int device, SHAPE, dgemm_offload_plan p, OPERANDS) {
  const OffloadPlan plan{
      OffloadPlan::Strategy(p.strategy), p.granule, p.device_factor, p.tile_rows, p.tile_cols, p.tile_depth};
  return complete([&](LeftProducts& left) { product_on_card({device}, CALL, plan, left); });
}
EXPORT int jorv_blas_gemm_offload_simple(int device, idx, idx, idx, SHAPE, OPERANDS) {
  return complete([&](LeftProducts& left) { simple({device}, CALL, left); });
}
EXPORT int jorv_blas_gemm_offload_stream_1d(int device, idx, idx granule, idx, SHAPE, OPERANDS) {
  return complete([&](LeftProducts& left) { column_stream({device}, CALL, granule, left); });
}
EXPORT int jorv_blas_gemm_offload_stream_2d_anbn(int device, idx mb, idx nb, idx kb, SHAPE, OPERANDS) {
  const OffloadPlan plan{OffloadPlan::StreamOfA, 0, 0, mb, nb, kb};
  return complete([&](LeftProducts& left) { TileStream({device}, CALL, plan).run(left); });
}
EXPORT int jorv_blas_gemm_offload_stream_2d_atbn(int device, idx mb, idx nb, idx kb, SHAPE, OPERANDS) {
  const OffloadPlan plan{OffloadPlan::StreamOfB, 0, 0, mb, nb, kb};
  return complete([&](LeftProducts& left) { TileStream({device}, CALL, plan).run(left); });
}

}  // namespace blas
