// The one factorization behind QR, QL, LQ and RQ, and the routes that it takes. Spans count steps: they begin
// at the first line of a forward form and at the last line of a backward one.
#include <algorithm>

#include "lapack/base/look_ahead.hpp"
#include "lapack/base/work_area.hpp"
#include "lapack/kernel/qr/algorithms.hpp"
#include "lapack/kernel/qr/turned.hpp"

namespace lapack {
namespace {

// A with the reflectors that it will hold.
struct Shape {
  Form form;
  idx order, lines;
  DMat a;

  idx k() const { return min(order, lines); }
  DMat vectors() const { return skip(form.side(), a, 0, form.among(lines, {0, k()}).from); }
  Reflectors h() const { return {form, order, k(), vectors()}; }
};

struct Factorization : Shape {
  DArray tau;
  Progress& progress;
  idx parts;  // for the steps of a worker that is not alone
  Blocks blocks;
  double *areas, *copy;

  double work() const { return double(order) * double(lines) * double(k()) / 2; }
  bool factor(Span steps, Worker worker) {
    const idx first = h().numbers(steps).from, height = order - steps.from;
    const DMat panel = skip(form.side(), vectors(), h().positions(steps).from, first);
    const idx crew = worker.alone ? 1 : panel_parts(height, steps.n, parts);
    if (copy)
      factor_turned_panel(form, height, steps.n, panel, tau.from(first + 1), blocks.t(steps), crew, copy);
    else factor_panel(height, steps.n, panel, tau.from(first + 1), blocks.t(steps), crew);
    return progress.done(steps.end(), worker.thread);
  }

  void update(Span steps, Span later, Worker worker) const {
    const auto on = [&](Span some, idx area, Products products) {
      apply_steps(form.side(), form.columnwise ? Trans : NoTrans, h(), steps, blocks.t(steps),
                  form.among(lines, {later.from + some.from, some.n}), a,
                  areas + area * area_size(lines, blocks.nb), products);
    };
    if (worker.alone) return on({0, later.n}, worker.thread, {true});
    Sharing(parts, order - steps.from, later.n, steps.n).run([&](const Sharers& sharers) {
      sharers.each(later.n, on);
    });
  }
};

struct Route {
  idx nb, parts;
  bool look_ahead;  // or all threads take each step together
};

Route route_for(Shape s, idx most_parts) {
  const idx k = s.k();
  // A step of a narrow matrix waits for the memory rather than for multiplications.
  const double work = double(s.order) * double(s.lines) * double(max(k, 32));
  const idx parts = idx(std::clamp(work / 2e6, 1.0, double(most_parts)));
  // Too few panels would leave the team waiting for each of them.
  const idx crew = tall_parts(s.order, s.lines, most_parts);
  if (crew > 1 && s.lines < 64 * crew) return {min<idx>(32, k), crew, false};
  // Panels travel from cache to cache. That pays from as many operations on as in the LU, order 290;
  // for the forms that go in lockstep, from order 460.
  const bool queued = s.form.forward && s.form.columnwise;
  if (parts == 1 || work < (queued ? 2.5e7 : 1e8)) return {min(block_width(s.lines), k), 1, false};
  const idx nb = std::clamp<idx>(round_up(s.lines / (5 * max(parts, 8)), 8), 16, 128);
  // With a single panel to factor there is nothing to look ahead to. In thousands of tasks as narrow as that
  // panel, 15 x 100,000 takes a thousand times as long.
  if (k <= nb) return {min(block_width(s.lines), k), parts, false};
  return {min(nb, k), std::clamp<idx>(s.lines / 32, 1, parts), s.lines >= 64};
}

}  // namespace

bool factor_unblocked(Form form, idx order, idx lines, DMat a, DArray tau, DArray work, Progress& progress) {
  const Shape shape{form, order, lines, a};
  if (shape.k() <= 0) return true;
  const Reflectors h = shape.h();
  const Side side = form.side();
  for (idx step = 0; step < h.k; ++step) {
    const idx i = h.numbers({step, 1}).from;
    const DMat line = skip(side, shape.vectors(), 0, i);
    const Span later = form.among(lines, {step + 1, lines - step - 1});
    dlarfg(order - step, *skip(side, line, form.among(order, {step, 1}).from).p,
           along(side, skip(side, line, h.positions({step + 1, 0}).from)), tau(i + 1));
    apply_step(side, h, step, tau, later.n, skip(side, a, 0, later.from), work);
    if (!progress.done(step + 1)) return false;
  }
  return true;
}

bool factor_blocked(Form form, idx order, idx lines, DMat a, DArray tau, DArray work, idx lwork, idx parts,
                    Progress& progress) {
  Shape shape{form, order, lines, a};
  const idx k = shape.k();
  if (k <= 0) return true;
  Route route = route_for(shape, parts);
  const Turned turned(!route.look_ahead, order, lines, shape.form, shape.a, route.parts);
  const bool copies_panels = !(shape.form.forward && shape.form.columnwise);
  if (copies_panels) {
    const double step = double(order) + double(k) + double(route.parts * area_size(lines, 1));
    route.nb = min(route.nb, max(8, idx(most_copied / step)));
  }
  const idx factors = round_up(route.nb * k, 8), areas = route.parts * area_size(lines, route.nb);
  const idx copy = copies_panels ? turned_size(order, route.nb) : 0;
  WorkArea memory(factors + areas + copy, work, lwork);
  if (!memory) return factor_unblocked(shape.form, order, lines, shape.a, tau, work, progress);
  Factorization f{shape,
                  tau,
                  progress,
                  route.parts,
                  {k, route.nb, memory.take(factors)},
                  memory.take(areas),
                  copy ? memory.take(copy) : nullptr};
  if (!route.look_ahead) {
    for (const Span steps : Steps{{0, k}, route.nb}) {
      if (!f.factor(steps, {})) return false;
      f.update(steps, {steps.end(), lines - steps.end()}, {});
    }
    return true;
  }
  // Only the reports of QR may come from any thread.
  if (!copy)
    if (QueuedPanels queue{{lines, k, route.nb}}) return queue.factor(f, route.parts, {});
  return factor_in_lockstep(f, {lines, k, route.nb}, route.parts, {});
}

}  // namespace lapack
