// Matrix copies of m x n. The column "memory" compares them with a plain pass over the same bytes.
#include "trans/trans.hpp"

#include "routines.hpp"

namespace {

using trans::Complex;

// From the first cache line on: only there a square is transposed on a team.
template <class T>
T* elements(Operand& x) {
  return reinterpret_cast<T*>(__builtin_align_up(x.values.data(), 64));
}
template <class T>
T real(float x) {
  if constexpr (std::is_floating_point_v<T>) return x;
  else return {x, 0};
}
// The leading dimension of a matrix that has m x n after the operation, or before it.
idx ld(const Problem& p, int letter) {
  return p.letters[letter] == 'T' || p.letters[letter] == 'C' ? p.size.n : p.size.m;
}

template <class T, int Sources>
void operands(Problem& p) {
  const std::int64_t doubles = (std::int64_t(sizeof(T)) * p.size.m * p.size.n + 7) / 8;
  Operand* const all[]{&p.c, &p.a, &p.b};
  for (int i = 0; i <= Sources; ++i) {
    *all[i] = Operand(doubles + 7);
    // The low half of a random double may be any float, a slow subnormal one too.
    if (alignof(T) == alignof(float))
      for (double& x : all[i]->values) x = __builtin_bit_cast(double, (Complex<float>{float(x), float(-x)}));
  }
  p.traffic = {double(Sources * doubles), double(doubles)};
}

// The last letter of a copy is its factor: 1, or - for -1.
template <class T>
T factor(const Problem& p) {
  return p.letters.back() == '1' ? real<T>(1) : real<T>(-1);
}
template <class T>
void copy(Problem& p) {
  trans::omatcopy('C', p.letters[0], p.size.m, p.size.n, factor<T>(p), elements<T>(p.a), p.size.m,
                  elements<T>(p.c), ld(p, 0));
}
template <class T>
void copy_in_place(Problem& p) {
  trans::imatcopy('C', p.letters[0], p.size.m, p.size.n, factor<T>(p), elements<T>(p.c), p.size.m, ld(p, 0));
}
template <class T>
void add(Problem& p) {
  trans::omatadd('C', p.letters[0], p.letters[1], p.size.m, p.size.n, real<T>(2), elements<T>(p.a), ld(p, 0),
                 real<T>(3), elements<T>(p.b), ld(p, 1), elements<T>(p.c), p.size.m);
}
// C := op(A) - C
template <class T>
void update(Problem& p) {
  trans::omatadd('C', p.letters[0], 'N', p.size.m, p.size.n, real<T>(1), elements<T>(p.a), ld(p, 0),
                 real<T>(-1), elements<T>(p.c), p.size.m, elements<T>(p.c), p.size.m);
}

// clang-format off
#define MEMBERS(p, T)                                                   \
  {#p "omatcopy", {{"NTRC", "1-"}, operands<T, 1>, copy<T>}},           \
  {#p "imatcopy", {{"NTRC", "1-"}, operands<T, 0>, copy_in_place<T>}},  \
  {#p "omatadd",  {{"NTRC", "NTRC"}, operands<T, 2>, add<T>}},          \
  {#p "omatadd_update", {{"NTRC"}, operands<T, 1>, update<T>}},
const Family family{TRANS_PRECISIONS(MEMBERS)};
// clang-format on

}  // namespace
