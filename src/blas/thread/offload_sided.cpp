// Triangular solves and products and the symmetric product on the host and the cards. In all three a square A
// stands on one side, and the lines of the result (columns when A is on the left, else rows) are independent:
// everybody needs all of A and takes some lines.
#include <cstddef>
#include <cstdint>

#include "blas/blas.hpp"
#include "blas/thread/offload_team.hpp"
#include "blas/thread/settings.hpp"
#include "serv/helpers.hpp"

namespace blas {
namespace {

constexpr idx granule = 256;  // lines; also those of a tile

// Each of the three workers reads the fields that its routine has.
struct Record {
  Side side;
  Op trans;
  Uplo uplo;
  Diag diag;
  std::int32_t unused_4 = 0;
  std::int64_t m, n, unused_24 = 0;
  double alpha, beta = 0;
  std::int64_t lda = 0, ldb = 0, ldc = 0, unused_72 = 0;
};
static_assert(offsetof(Record, m) == 8 && offsetof(Record, alpha) == 32 && offsetof(Record, lda) == 48 &&
              sizeof(Record) == 80);

struct Call {
  Record r;
  CMat a, factor;  // the second is B of the symmetric product, else null
  DMat result;

  bool left() const { return r.side == Left; }
  idx order() const { return left() ? r.m : r.n; }
  idx lines() const { return left() ? r.n : r.m; }
  Call part(Span lines) const {
    const idx i = left() ? 1 : lines.from + 1, j = left() ? lines.from + 1 : 1;
    Call c{r, a, factor.p ? factor.from(i, j) : factor, result.from(i, j)};
    (left() ? c.r.n : c.r.m) = lines.n;
    return c;
  }
};

struct Routine {
  const char *name, *worker;
  double flops, host_efficiency, card_efficiency;
  void (*on_thread)(const Call&);
  void (*on_team)(const Call&);
};

// Takes the call's whole tiles of so many lines through the card. Returns how many lines are done.
idx tiles_on_card(Card card, const char* worker, const Call& call, idx lines) {
  const idx k = call.order(), tiles = call.lines() / lines;
  if (tiles == 0) return 0;
  const auto tile = [&](idx t) { return call.part({t * lines, lines}); };
  Record r = tile(0).r;
  const idx m = r.m, n = r.n;
  r.lda = block_ld(k), r.ldb = block_ld(m), r.ldc = call.factor.p ? block_ld(m) : 0;

  CardBuffer a, factor[2], result[2];
  if (!a.take(card, r.lda, k)) return 0;
  for (idx slot = 0; slot < min<idx>(tiles, 2); ++slot)
    if ((call.factor.p && !factor[slot].take(card, r.ldb, n)) || !result[slot].take(card, r.ldb, n)) return 0;
  if (!card.send(NoTrans, k, k, call.a, a)) return 0;

  const auto send = [&](idx t) {
    return (!call.factor.p || card.send(NoTrans, m, n, tile(t).factor, factor[t % 2])) &&
           card.send(NoTrans, m, n, tile(t).result, result[t % 2]);
  };
  const double flops = 2.0 * double(k) * double(k) * double(lines);
  const auto start = [&](idx t) {
    return call.factor.p
               ? card.start(worker, flops, r, {a.handle(), factor[t % 2].handle(), result[t % 2].handle()})
               : card.start(worker, flops, r, {a.handle(), result[t % 2].handle()});
  };
  const auto fetch = [&](idx t) { return card.fetch(m, n, result[t % 2], 0, tile(t).result); };
  return lines * pipeline(card, tiles, send, start, fetch);
}

// A card takes its lines as one tile. If one of them lacks the memory, all stream tiles of a granule.
class SharedCall {
 public:
  SharedCall(const Routine& routine, const Call& call) : routine_(routine), call_(call) {}

  // False when no card has a share, or not even the tiles fit.
  bool divide(offload::Frame& frame, idx parts) {
    const offload::Shares whole = shares(parts);
    frame.commit(whole);
    if (whole[0] >= 1) return false;
    if (fits(whole)) return true;
    streams_ = true;
    return fits(shares(parts));
  }

  void own_work(Team team) {
    if (const auto [card, lines] = division_.own_slab(team); lines.n > 0) {
      const idx done = tiles_on_card(card, routine_.worker, call_.part(lines), streams_ ? granule : lines.n);
      left_[team.rank] = {lines.from + done, lines.n - done};
    }
    if (const Span own = division_.own_part(division_.rest(), team); own.n > 0)
      routine_.on_thread(call_.part(own));
  }

  // What the cards have not done, by the whole team. While the frame is open this stays on the host.
  void finish() const {
    for (const Span lines : left_)
      if (lines.n > 0) routine_.on_team(call_.part(lines));
  }

 private:
  // A and the factor go to a card, the result there and back.
  double transfer_seconds(double host_share) const {
    const double k = call_.order(), tile = streams_ ? k * granule : k * call_.lines() * (1 - host_share);
    return offload::time_to_move(k * k) + (call_.factor.p ? 3 : 2) * offload::time_to_move(tile);
  }

  // The transfers depend on the shares: equal ones are the first guess.
  offload::Shares shares(idx parts) const {
    const idx cards = offload::running_cards();
    const offload::Estimate estimate{routine_.flops, min(cards + 1, parts), parts - cards,
                                     routine_.host_efficiency, routine_.card_efficiency};
    return estimate.shares(transfer_seconds(estimate.shares(transfer_seconds(1.0 / (cards + 1)))[0]));
  }

  // The padding and a stream's second slot are not counted. A card that lacks them leaves its lines to the
  // team.
  bool fits(const offload::Shares& shares) {
    division_ = {shares, call_.lines(), granule};
    for (const auto& [card, lines] : division_) {
      const double k = call_.order(),
                   need = k * (k + (call_.factor.p ? 2 : 1) * (streams_ ? granule : lines.n));
      const std::optional<double> bytes = card.usable_bytes();
      if (!bytes || sizeof(double) * need > *bytes) return false;
    }
    return true;
  }

  const Routine& routine_;
  const Call& call_;
  bool streams_ = false;
  Division division_;
  Span left_[offload::most_cards]{};  // by driver
};

bool share_out(const Routine& routine, const Call& call) {
  offload::Frame frame(routine.name);
  if (!frame) return false;
  SharedCall shared(routine, call);
  const idx parts = allowed_threads();
  if (!shared.divide(frame, parts)) return false;
  parallel(parts, routine.flops / 2, [&](Team part) { shared.own_work(part); });
  shared.finish();
  return true;
}

Call triangular(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) {
  return {
      {.side = side, .trans = trans, .uplo = uplo, .diag = diag, .m = m, .n = n, .alpha = alpha}, a, {}, b};
}

// By a kernel of this thread, or by the driver that takes the team.
template <auto routine>
void on_host(const Call& c) {
  const Record& r = c.r;
  if constexpr (requires { routine(r.side, r.uplo, r.trans, r.diag, r.m, r.n, r.alpha, c.a, c.result); })
    routine(r.side, r.uplo, r.trans, r.diag, r.m, r.n, r.alpha, c.a, c.result);
  else routine(r.side, r.uplo, r.m, r.n, r.alpha, c.a, c.factor, r.beta, c.result);
}

double triangular_flops(const Call& call) { return (call.order() + 1.0) * call.lines() * call.order(); }

}  // namespace

bool offload_dtrsm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) {
  const Call call = triangular(side, uplo, trans, diag, m, n, alpha, a, b);
  const double efficiency = call.order() >= 4096 ? 0.25 : 0.125;
  return share_out({"DTRSM", "jorv_blas_dtrsm_ao_worker", triangular_flops(call), 0.9, efficiency,
                    on_host<xdtrsm>, on_host<dtrsm>},
                   call);
}

bool offload_dtrmm(Side side, Uplo uplo, Op trans, Diag diag, idx m, idx n, double alpha, CMat a, DMat b) {
  const Call call = triangular(side, uplo, trans, diag, m, n, alpha, a, b);
  return share_out({"DTRMM", "jorv_blas_dtrmm_ao_worker", triangular_flops(call), 0.9, 0.15, on_host<xdtrmm>,
                    on_host<dtrmm>},
                   call);
}

bool offload_dsymm(Side side, Uplo uplo, idx m, idx n, double alpha, CMat a, CMat b, double beta, DMat c) {
  const Call call{
      {.side = side, .trans = {}, .uplo = uplo, .diag = {}, .m = m, .n = n, .alpha = alpha, .beta = beta},
      a,
      b,
      c};
  return share_out({"DSYMM", "jorv_blas_dsymm_ao_worker", 2.0 * call.order() * m * n, 0.8, 0.5,
                    on_host<xdsymm>, on_host<dsymm>},
                   call);
}

}  // namespace blas
