// Compares a matrix product, bit for bit, with the same sums spelled out element by element.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <functional>

#include "blas/kernel/gemm_region.hpp"
#include "blas/kernel/kernels.hpp"
#include "support/guarded.hpp"
#include "support/placed.hpp"
#include "support/system.hpp"

using blas::GemmCall;
using Route = std::function<void(const GemmCall&)>;
using Products = std::vector<double>;

// Under a mode cnr_def leaves its last columns to the threaded driver. No other route here looks at it.
[[maybe_unused]] const bool mode = set_variable("JORV_CBWR=AUTO");

inline double a_at(const GemmCall& g, idx i, idx l) {
  return g.ta == NoTrans ? g.a(i + 1, l + 1) : g.a(l + 1, i + 1);
}
inline double b_at(const GemmCall& g, idx l, idx j) {
  return g.tb == NoTrans ? g.b(l + 1, j + 1) : g.b(j + 1, l + 1);
}
inline Products products(const GemmCall& g, idx i, idx j, double of_a = 1, double of_b = 1) {
  Products p;
  for (idx l = 0; l < g.k; ++l) p.push_back((of_a * a_at(g, i, l)) * (of_b * b_at(g, l, j)));
  return p;
}
template <class F>
void each_element(const GemmCall& g, F f) {
  for (idx j = 0; j < g.n; ++j)
    for (idx i = 0; i < g.m; ++i) f(i, j, g.c(i + 1, j + 1));
}
inline double in_turn(double sum, const Products& p, std::size_t from = 0, std::size_t to = -1) {
  for (; from < std::min(to, p.size()); ++from) sum += p[from];
  return sum;
}

inline void scale(const GemmCall& g) {
  if (g.beta != 1) each_element(g, [&](idx, idx, double& c) { c = g.beta == 0 ? 0 : g.beta * c; });
}
inline GemmCall added(GemmCall g) { return g.beta = 1, g; }

inline Route by(void (*xdgemm)(GEMM_ARGUMENTS)) {
  return [=](const GemmCall& g) { xdgemm(g.ta, g.tb, g.m, g.n, g.k, g.alpha, g.a, g.b, g.beta, g.c); };
}

using Size = std::array<idx, 3>;

// Both routes on the same operands, whose letters, scalars and addresses change with the turn. The operands
// end at a page that nobody may touch, or else begin 8 or 4 bytes off a boundary.
inline testing::AssertionResult same_bits(Size size, int turn, const Route& product, const Route& model) {
  const auto [m, n, k] = size;
  const Op ta = turn & 1 ? Trans : NoTrans, tb = turn & 2 ? Trans : NoTrans;
  const unsigned chance = turn * 2654435761u >> 8;
  const double alpha = std::array{1., -0.3, 1.7}[chance % 3],
               beta = std::array{1., 1., 0., -0.6}[chance / 3 % 4];
  struct Operand {
    Operand(idx rows, idx columns, unsigned chance)
        : ld(rows + chance % 2),
          values(full_mantissas(max<idx>(1, ld * (columns - 1) + rows), chance)),
          placed(values, std::array{0, 8, 8, off_grid}[chance / 2 % 4]),
          guarded(values.size()),
          p(chance / 8 % 2 ? guarded.hold(values) : placed.p) {}
    DMat view() const { return {p, ld}; }
    idx ld;
    std::vector<double> values;
    Placed placed;
    Guarded guarded;
    double* p;
  };
  const Operand a(ta == NoTrans ? m : k, ta == NoTrans ? k : m, chance >> 4);
  const Operand b(tb == NoTrans ? k : n, tb == NoTrans ? n : k, chance >> 8);
  const Operand c(m, n, chance >> 12);
  const auto result = [&](const Route& route) {
    std::vector<double> v = c.values;
    if (beta == 0) v.assign(v.size(), NAN);
    std::memcpy(c.p, v.data(), 8 * v.size());
    route({ta, tb, m, n, k, alpha, a.view(), b.view(), beta, c.view()});
    std::memcpy(v.data(), c.p, 8 * v.size());
    return bits(v);
  };
  if (result(product) == result(model)) return testing::AssertionSuccess();
  return testing::AssertionFailure() << char(ta) << char(tb) << ' ' << m << " x " << n << " x " << k
                                     << ", turn " << turn;
}
