#include "lapack/kernel/qr/qr.hpp"
#include "lapack/kernel/reflectors/block.hpp"

namespace lapack {
namespace {

Info factor(const char* name, Form form, idx m, idx n, DMat a, DArray tau, DArray work) {
  if (const Info wrong = first_wrong(name, {size(m, 1), size(n, 2), holds(a, m, 4)})) return wrong;
  const Side side = form.side();
  const idx order = form.columnwise ? m : n, lines = form.columnwise ? n : m, k = min(m, n);
  const DMat v = skip(side, a, 0, form.among(lines, {0, k}).from);
  const Reflectors h{form, order, k, v};
  for (idx step = 0; step < k; ++step) {
    const idx i = h.numbers({step, 1}).from;
    const Span rest = form.among(lines, {step + 1, lines - step - 1});
    dlarfg(order - step, *skip(side, v, form.among(order, {step, 1}).from, i).p,
           along(side, skip(side, v, h.positions({step + 1, 0}).from, i)), tau(i + 1));
    apply_step(side, h, step, tau, rest.n, skip(side, a, 0, rest.from), work);
  }
  return 0;
}

}  // namespace

Info dgeqr2(idx m, idx n, DMat a, DArray tau, DArray work) {
  return factor("DGEQR2", QR, m, n, a, tau, work);
}
Info dgeql2(idx m, idx n, DMat a, DArray tau, DArray work) {
  return factor("DGEQL2", QL, m, n, a, tau, work);
}
Info dgelq2(idx m, idx n, DMat a, DArray tau, DArray work) {
  return factor("DGELQ2", LQ, m, n, a, tau, work);
}
Info dgerq2(idx m, idx n, DMat a, DArray tau, DArray work) {
  return factor("DGERQ2", RQ, m, n, a, tau, work);
}

}  // namespace lapack
