#include <algorithm>

#include "routines.hpp"

extern "C" void dgetrf_(), dgesv_(), dgetrs_(), dgetri_(), dgecon_(), dgerfs_();

namespace {

// Random numbers, so that a factorization interchanges its rows.
void factorization(Problem& p) {
  const double longer = std::max(p.size.m, p.size.n), shorter = std::min(p.size.m, p.size.n);
  p.a = random_matrix(p.size.m, p.size.n), p.b = random_matrix(p.size.m, 1);
  p.renewed({&p.a, &p.b});
  p.pivots.resize(p.size.m);
  p.flops = shorter * shorter * (longer - shorter / 3);
  p.traffic = {0, longer * shorter};
}
void square_system(Problem& p) {
  p.size.n = p.size.m;
  factorization(p);
}

// The factors in a and the matrix itself in b; n right-hand sides in c and solutions in d.
void factors(Problem& p) {
  const std::int32_t order = p.size.m, sides = p.size.n;
  p.a = p.b = random_matrix(order, order), p.c = random_matrix(order, sides);
  p.u = p.v = Operand(sides), p.pivots.resize(order), p.iwork.resize(order), p.work.resize(4 * order);
  by_address(dgetrf_, M, M, MATRIX(a), p.pivots.data(), &info);
  p.d = p.c;
  p.renewed({&p.d});
  p.flops = 2.0 * order * order * sides;
}
void inverse(Problem& p) {
  factors(p);
  p.originals.clear(), p.renewed({&p.a});
  p.flops = 4.0 / 3 * p.size.m * p.size.m * p.size.m;
}
// Only the time counts: the estimates decide how often they solve.
void estimates(Problem& p) {
  factors(p);
  p.flops = 0;
}

const double norm = 1;
double rcond;

// clang-format off
const Family family{
    {"dgetrf", {{}, factorization, CALL(dgetrf, M, N, MATRIX(a), p.pivots.data(), &info)}},
    {"dgesv",  {{}, square_system, CALL(dgesv, M, &one, MATRIX(a), p.pivots.data(), MATRIX(b), &info)}},
    {"dgetrs", {{"NT"}, factors, CALL(dgetrs, L(0), M, N, MATRIX(a), p.pivots.data(), MATRIX(d), &info)}},
    {"dgetri", {{}, inverse, QUERIED(dgetri, M, MATRIX(a), p.pivots.data(), WORK, &info)}},
    {"dgecon", {{"1I"}, estimates, CALL(dgecon, L(0), M, MATRIX(a), &norm, &rcond, p.work.data(), p.iwork.data(), &info)}},
    {"dgerfs", {{"NT"}, estimates, CALL(dgerfs, L(0), M, N, MATRIX(b), MATRIX(a), p.pivots.data(), MATRIX(c), MATRIX(d), ARRAY(u), ARRAY(v), p.work.data(), p.iwork.data(), &info)}},
};
// clang-format on

}  // namespace
