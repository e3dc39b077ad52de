// Promised: the two parameters of the task queue of the threaded LU factorization, which are how many panels
// in a row a thread owns, and how many of the last ones belong to all threads.
#include "lapack/kernel/tuning/query.hpp"

namespace lapack::tuning {
namespace {

constexpr idx all = 1000000;

bool is_getrf(const Query& q) { return q.matrix == "GE"_w && q.operation == "TRF"_w; }
bool is_family_10h(const Query& q) { return q.cpu.path == Code::Def && q.cpu.family_10h && q.cpu.any_order; }
bool has_small_cache(const Query& q) {
  return q.cpu.path == Code::Brak && q.cpu.sse41 && q.cpu.any_order && q.cpu.small_l2;
}

}  // namespace

idx queue_window(const Query& q) {
  const idx n = q.n2, threads = q.n3;
  if (!is_getrf(q) || threads <= 1) return 1;
  if (threads >= 9) {
    if (q.cpu.path < Code::Brak3 || threads > 32) return 1;
    return n > (threads <= 12 ? 5500 : 35000) ? 2 : 1;
  }
  if (threads >= 5) {
    if (is_family_10h(q)) return by(n, {{2400, 2}}, 1);
    switch (q.precision) {
      case 'D': return by(n, {{2400, 2}, {10000, 1}}, has_small_cache(q) ? 1 : 2);
      case 'S': return by(n, {{3600, 2}, {4000, 1}}, 2);
      case 'C': return by(n, {{2100, 2}, {3200, 1}, {6000, 2}}, 4);
      default: return by(n, {{1800, 2}, {3400, 1}, {10000, 3}}, 4);
    }
  }
  if (q.cpu.path >= Code::Avx) return by(n, {{5500, 2}}, 3);
  switch (q.precision) {
    case 'D': return by(n, {{900, 4}, {3100, 3}, {3600, 2}}, 3);
    case 'S': return by(n, {{4000, 3}, {6000, 2}}, 1);
    case 'C': return by(n, {{1300, 3}, {7000, 2}}, 3);
    default: return by(n, {{900, 2}, {4000, 1}}, 3);
  }
}

idx queue_tail(const Query& q) {
  const idx n = q.n2, threads = q.n3;
  if (!is_getrf(q) || threads <= 1) return 0;
  if (threads > 8) {
    if (q.cpu.path >= Code::Brak3 && n > 1500) {
      if (threads <= 12) return threads;
      const idx far = threads <= 16 ? 11000 : threads <= 24 ? 15000 : 6500;
      return by(n, {{3500, 0}, {far, all}}, threads);
    }
    if (is_family_10h(q) && n > 1500) return threads;
    return n > 6500 ? all : threads == 12 ? 12 : 0;
  }
  if (threads >= 5) {
    if (is_family_10h(q)) return by(n, {{1700, 0}}, all);
    switch (q.precision) {
      case 'D': return by(n, {{1700, 0}, {2800, 4}, {10000, 8}}, has_small_cache(q) ? 100000 : 16);
      case 'S': return by(n, {{3600, 4}}, 8);
      case 'C': return by(n, {{1000, 0}, {2100, 4}, {3200, 16}, {6000, 8}}, 16);
      default: return by(n, {{1500, 4}, {1800, 8}, {2800, all}, {3400, 8}}, 16);
    }
  }
  if (q.cpu.path >= Code::Avx) return threads;
  switch (q.precision) {
    case 'D': return by(n, {{3100, 4}, {3600, 16}}, 4);
    case 'S': return by(n, {{4000, 4}}, 8);
    case 'C': return by(n, {{7000, 4}}, 16);
    default: return by(n, {{1200, 4}, {4000, 8}}, 4);
  }
}

}  // namespace lapack::tuning
