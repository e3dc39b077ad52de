// The inner names of the hybrid factorizations, and those of their scheduler for hosts that drive it
// themselves. To them a context and a task are opaque. Each call takes the scheduler's lock.
#include <new>

#include "lapack/iface/border.hpp"
#include "lapack/kernel/hybrid/transfers.hpp"

using namespace lapack::hybrid;

// --- factorizations ---

static idx cholesky(char uplo, idx n, DMat a, idx& info) {
  return dpotrf(uplo, n, a, info, tuning_for("DPOTRF", n));
}
static idx lu(idx m, idx n, DMat a, Array<idx> ipiv, idx& info) {
  // The tuning is chosen by the number of columns alone: a 5000 by 200 matrix is tuned like a
  // square one of order 200.
  return dgetrf(m, n, a, ipiv, info, tuning_for("DGETRF", n));
}
static idx qr(idx m, idx n, DMat a, DArray tau, DArray work, idx lwork, idx& info) {
  return dgeqrf(m, n, a, tau, work, lwork, info, tuning_for("DGEQRF", n));
}
INTERNAL_AS(jorv_lapack_hao_dag_dpotrf_offload, 5, None, cholesky)
INTERNAL_AS(jorv_lapack_hao_dag_dgetrf_offload, 6, None, lu)
INTERNAL_AS(jorv_lapack_hao_dag_dgeqrf_offload, 8, None, qr)

EXPORT idx jorv_lapack_hao_dgetrf_offload(int device, const idx& m, const idx& n, double* a, const idx& lda,
                                          idx* ipiv, idx& info) {
  // Here the caller picks the device, which comes by value, while the sizes come by reference. No
  // tuning is looked up at this level.
  return dgetrf_with(device, m, n, {a, lda}, ipiv, info);
}
EXPORT idx jorv_lapack_hao_dgeqrf_offload(int device, const idx& m, const idx& n, double* a, const idx& lda,
                                          double* tau, double* work, const idx& lwork, idx& info) {
  return dgeqrf_with(device, m, n, {a, lda}, tau, work, lwork, info);
}

INTERNAL_AS(jorv_lapack_ao_ilaenv, 7, None, ao_ilaenv)
INTERNAL_AS(jorv_lapack_dlarfb_host_pack, 12, None, dlarfb_host_pack)
INTERNAL_AS(jorv_lapack_dpotrf_host_pack, 13, None, dpotrf_host_pack)

// --- contexts and tasks ---

namespace {

// Adds to the scheduler's context two arguments of create that the base constructor is not given.
// jorv_lapack_ao_DAGCardsInit needs them later to choose the tuning.
struct Context : ao_dag_context {
  using ao_dag_context::ao_dag_context;
  // Only the pointer is kept, so the host's string must live until jorv_lapack_ao_DAGCardsInit has
  // read it.
  const char* routine_name;
  idx thread_count;
};

// Undoes a placement new in memory from serv::malloc. A plain delete would hand that memory to
// another allocator.
template <class T>
void destroy(T* object) {
  if (object) object->~T();
  serv::free(object);
}

// Makes a context in memory that the host owns until jorv_lapack_ao_DAG_deallocate. *result is
// written only on success, so after NoHostMemory the host's pointer has its old value.
template <bool by_tiles>
idx create(idx m, idx n, idx lda, idx nb, const char* routine, idx threads, Context** result) {
  void* memory = serv::malloc(sizeof(Context), 64);
  if (!memory) return NoHostMemory;
  Tuning tuning{};
  // A width of 0 or less becomes 1. This tuning is provisional: jorv_lapack_ao_DAGCardsInit
  // replaces it as a whole.
  tuning.nb = max(1, nb);
  Context* dag = new (memory) Context(max(1, m), n, lda, tuning, by_tiles);
  // The object exists even when it reports failure, so its destructor must run before the memory
  // is freed.
  if (!*dag) {
    destroy(dag);
    return NoHostMemory;
  }
  dag->routine_name = routine, dag->thread_count = threads;
  *result = dag;
  return 0;
}

// Runs the body under the scheduler's lock and returns 0, for calls that cannot fail. Whatever the
// body returns is dropped, so calls with a result use scheduling directly and carry it out in a
// captured variable.
template <class Body>
idx locked(Body body) {
  scheduling(body);
  return 0;
}

// The senders tell success as true, the outer names as 0.
idx status_of(bool sent) { return sent ? 0 : idx{SendFailed}; }
// Cards are numbered from 1, as the handle lists read at k - 1 show. The number of the device
// behind a card is the scheduler's to know.
Card card(Context* dag, idx k) { return {dag->card(k).device}; }

}  // namespace

// The context knows whether it has tiles, so most names for Cholesky are second ones.
#define ALSO(other, name) EXPORT void other() __attribute__((alias(#name)));

// Comes first; jorv_lapack_ao_DAGCardsInit must follow to add the cards. The unnamed string is not
// read.
EXPORT idx jorv_lapack_ao_DAGInit(const idx& m, const idx& n, const idx& lda, const idx& nb,
                                  const char* routine, const char*, const idx& threads, Context** dag) {
  return create<false>(m, n, lda, nb, routine, threads, dag);
}
EXPORT idx jorv_lapack_ao_DAGInit_cholesky(const idx& m, const idx& n, const idx& lda, const idx& nb,
                                           const char* routine, const char*, const idx& threads,
                                           Context** dag) {
  return create<true>(m, n, lda, nb, routine, threads, dag);
}
EXPORT idx jorv_lapack_ao_DAGCardsInit(int single_precision, Context* dag) {
  // A null context is answered like the failed creation that it most likely comes from.
  if (!dag) return NoHostMemory;
  // When the cards are refused, the context keeps the provisional tuning and still has to be
  // deallocated by the host.
  if (const idx refused = dag->add_cards(single_precision)) return refused;
  // Must come after add_cards, because the number of cards enters the choice.
  dag->tuning = tuning_for(dag->routine_name, dag->n, dag->thread_count, dag->cards());
  return 0;
}
EXPORT void jorv_lapack_ao_DAG_deallocate(Context* dag) { destroy(dag); }

// The host owns the task and may use it again for one step after another, until it gives it to
// jorv_lapack_ao_Task_deallocate.
EXPORT idx jorv_lapack_ao_TaskInit(ao_task** task) {
  void* memory = serv::malloc(sizeof(ao_task), 64);
  if (!memory) return NoHostMemory;
  *task = new (memory) ao_task;
  return 0;
}
// An alias is the same function under a second symbol. It takes the arguments of its target,
// although it is declared with none, and the target must be defined in this same source file.
ALSO(jorv_lapack_ao_TaskInit_cholesky, jorv_lapack_ao_TaskInit)
EXPORT void jorv_lapack_ao_Task_deallocate(ao_task* task) { destroy(task); }

// --- bundles ---

EXPORT idx jorv_lapack_ao_InitialMatrixDistribution(Context* dag) { return dag->distribute(); }
EXPORT idx jorv_lapack_ao_ZebraDistribution(Context* dag) {
  return locked([&] { dag->deal_zebra(); });
}
// The task is not used: which bundle comes next is known to the context.
EXPORT idx jorv_lapack_ao_MatrixDistribution(Context* dag, const ao_task*) {
  return locked([&] { dag->give_next_bundle(); });
}
// First half of a transfer to card k. The host asks here which columns to send, copies them
// without holding the lock, and then reports the same start and width to
// jorv_lapack_ao_SetStagesCopyTo.
EXPORT idx jorv_lapack_ao_BundleCopyTo(idx k, Context* dag, idx& index, idx& start, idx& width) {
  Span bundle;
  scheduling([&] { bundle = dag->next_to_send(k, index); });
  start = bundle.from, width = bundle.n;
  return index;
}
// The unnamed index is ignored; start and width alone say which bundle has arrived.
EXPORT idx jorv_lapack_ao_SetStagesCopyTo(idx k, Context* dag, idx, const idx& start, const idx& width) {
  return locked([&] { dag->mark_sent(k, {start, width}); });
}
ALSO(jorv_lapack_setstagescopyto_cholesky, jorv_lapack_ao_SetStagesCopyTo)
EXPORT idx jorv_lapack_ao_BundleCopyFrom(idx k, Context* dag, idx& start, idx& width) {
  // The way back works alike: the host fetches this span from card k and reports it to
  // jorv_lapack_ao_SetStagesCopyFrom.
  return locked([&] {
    const Span bundle = dag->next_to_return(k);
    start = bundle.from, width = bundle.n;
  });
}
EXPORT idx jorv_lapack_ao_SetStagesCopyFrom(idx k, Context* dag, const idx& start, const idx& width) {
  return locked([&] { dag->mark_back(k, {start, width}); });
}
ALSO(jorv_lapack_setstagescopyfrom_cholesky, jorv_lapack_ao_SetStagesCopyFrom)
EXPORT void jorv_lapack_ao_DAG_copyTilesOnHost(Context* dag, idx, const idx& start, const idx& width) {
  scheduling([&] { dag->copy_stages_to_tiles({start, width}); });
}
// The slot is read under the lock and returned as a copy, so it tells the state at that moment.
EXPORT idx jorv_lapack_ao_GetFactorIndex(idx k, Context* dag) {
  idx slot;
  scheduling([&] { slot = dag->card(k).factor_slot(); });
  return slot;
}

// --- tasks ---

EXPORT idx jorv_lapack_ao_GetTask(Context* dag, ao_task* task, idx thread) {
  // Fills the host's task in place. The same task, unchanged, goes to
  // jorv_lapack_ao_TaskHostCommit when its work is done.
  return locked([&] { dag->get_task(*task, thread); });
}
ALSO(jorv_lapack_ao_GetTask_cholesky, jorv_lapack_ao_GetTask)
EXPORT idx jorv_lapack_ao_TaskHostCommit(Context* dag, ao_task* task) {
  return locked([&] { dag->commit_host_task(*task); });
}
ALSO(jorv_lapack_ao_TaskHostCommit_cholesky, jorv_lapack_ao_TaskHostCommit)
EXPORT void jorv_lapack_ao_DAG_gettile(Context* dag, ao_task* task) {
  scheduling([&] { dag->get_tile(*task); });
}
EXPORT void jorv_lapack_ao_DAG_committile(Context* dag, const ao_task* task) {
  scheduling([&] { dag->commit_tile(*task); });
}
// Unlike jorv_lapack_ao_GetTask this returns what the scheduler answers, so its result is no plain
// status.
EXPORT idx jorv_lapack_ao_TaskCardGet(Context* dag, ao_task* task, idx thread) {
  idx result;
  scheduling([&] { result = dag->get_cards(*task, thread); });
  return result;
}
ALSO(jorv_lapack_taskcardget_cholesky, jorv_lapack_ao_TaskCardGet)
EXPORT idx jorv_lapack_ao_TaskCardCommit(Context* dag, const ao_task*, idx thread) {
  // The thread number alone says whose work is finished; the task is not read.
  return locked([&] { dag->commit_cards(thread); });
}
ALSO(jorv_lapack_ao_TaskCardCommit_cholesky, jorv_lapack_ao_TaskCardCommit)

// --- panels to the cards. The lists have a handle for each card, and the elements are doubles ---

EXPORT idx jorv_lapack_dropfactorsoncard_cholesky(idx upper, Context* dag, ao_task* task, const double* a,
                                                  const Handle* slots, idx) {
  // Any value but 0 means the upper triangle.
  const Uplo uplo = upper ? Upper : Lower;
  // drop_factors calls this with a card k and a drop, whose factor is the panel to send and whose
  // slot is the place for it on the card.
  const auto send = [&](idx k, const Drop& d) {
    return send_cholesky_panel(card(dag, k), uplo, dag->n, {a, dag->lda}, dag->span(d.factor),
                               cholesky_slot(uplo, slots[k - 1], dag->lda, dag->nb, d.slot));
  };
  return status_of(drop_factors(*dag, *task, send, dag->last_tile));
}

EXPORT idx jorv_lapack_ao_DropFactorsOnCard_LU(Context* dag, ao_task* task, const double* a,
                                               const Handle* slots, const idx* ipiv, const Handle* pivots,
                                               idx) {
  // The pivots go along with the panel, to a buffer of their own on the card. ipiv is the whole
  // array, and the span tells which part belongs to this panel.
  const auto send = [&](idx k, const Drop& d) {
    return send_lu_panel(card(dag, k), dag->m, {a, dag->lda}, ipiv, dag->span(d.factor),
                         column_slot(slots[k - 1], dag->lda, dag->nb, d.slot), pivots[k - 1]);
  };
  return status_of(drop_factors(*dag, *task, send, dag->last_tile));
}

EXPORT idx jorv_lapack_ao_DropFactorsOnCard_QR(Context* dag, ao_task* task, const double* a,
                                               const Handle* slots, const double* t, const Handle* their_t,
                                               idx) {
  const auto send = [&](idx k, const Drop& d) {
    // Each panel has a block of nb * nb elements for T. Factor 3 with nb = 64 starts at element
    // 12288, which on the card is byte 98304, since handles count bytes and host pointers count
    // doubles.
    const idx at = d.factor * dag->nb * dag->nb;
    return send_qr_panel(card(dag, k), dag->m, {a, dag->lda}, t + at, dag->span(d.factor),
                         column_slot(slots[k - 1], dag->lda, dag->nb, d.slot),
                         their_t[k - 1] + sizeof(double) * at);
  };
  return status_of(drop_factors(*dag, *task, send, dag->last_tile));
}

// For a lower triangle of order lda, packed by tile columns: each is its triangle, then the rectangle below
// that. A panel is that rectangle and nb elements of a vector.
EXPORT idx jorv_lapack_ao_DropFactorsOnCard_KESTO(Context* dag, ao_task* task, idx factors,
                                                  const double* packed, const Handle* slots,
                                                  const double* vector, const Handle* vectors, idx) {
  const idx order = dag->lda, nb = dag->nb;
  const auto send = [&](idx k, const Drop& d) {
    // With order 10, nb 2 and factor 1, c is 2. The first two columns take 3 + 16 = 19 elements
    // and the triangle of this tile 3 more, so the rectangle starts at 22. It has (10 - 2 - 2) * 2
    // = 12 elements and goes to row 5 of the slot.
    const idx c = d.factor * nb, before = c * (c + 1) / 2 + c * (order - c) + nb * (nb + 1) / 2;
    const Handle place = column_slot(slots[k - 1], order, nb, d.slot).from(c + nb + 1, 1).handle;
    // The vector's part is sent only when the rectangle went well; here it is 2 elements from
    // vector + 2, at byte 16 on the card.
    return send_words(card(dag, k), (order - nb - c) * nb, packed + before, place) &&
           send_words(card(dag, k), nb, vector + c, vectors[k - 1] + sizeof(double) * c);
  };
  // factors is a count while tiles are numbered from 0, so 4 factors end at tile 3, or sooner at
  // the context's last tile.
  return status_of(drop_factors(*dag, *task, send, min(factors - 1, dag->last_tile), true));
}
