#include <algorithm>

#include "routines.hpp"

extern "C" void dgetrf_(), dgesv_();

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

// clang-format off
const Family family{
    {"dgetrf", {{}, factorization, CALL(dgetrf, M, N, MATRIX(a), p.pivots.data(), &info)}},
    {"dgesv",  {{}, square_system, CALL(dgesv, M, &one, MATRIX(a), p.pivots.data(), MATRIX(b), &info)}},
};
// clang-format on

}  // namespace
