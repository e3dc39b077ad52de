// The inner routines of the triangular solves and products under their exported names, bit for bit.
#include <map>

#include "support/triangular_model.hpp"

namespace {

using namespace triangles;

// An inner routine of some sets. A `*` in its name stands for the triangle and the transposition.
struct Inner {
  // Names in sets have a space on both sides, so that a search for avx does not find avx2. sides
  // holds the values of Side the routine is tested with.
  std::string sets, name, sides;
  // Its arguments: Side, Uplo, Op, Diag; m, n, alpha as f, a and b with their leading dimensions; A and B for
  // those that come by value, before the matrix.
  std::string arguments;
  std::vector<idx> orders;
  // Works out the expected B in the model. It gets the same alpha as the routine but may ignore
  // it.
  void (*model)(Model&, double alpha);
};
// all expands to eleven pointers, the full argument list, as a and b give two each. member leaves
// out Side, Uplo and Op: its rows have one side and a name with `*`.
const std::string all = "SUODmnfab", member = "Dmnfab";
const std::string sse2 = " def cnr_def ", pairs = sse2 + "tolv ", narrow = " brak brak3 ",
                  wide = " avx avx2 avx512_orq ";

// Such a level is still called with 0.3, or has no alpha at all, and must solve as for 1: scaling
// B is not its task.
void solve(Model& m, double) { m.solve(1); }
void product(Model& m, double alpha) { m.multiply(alpha); }
void solve_leaf(Model& m, double alpha) { m.solve_leaf(alpha); }
void product_leaf(Model& m, double alpha) { m.multiply_leaf(alpha); }
// x / d and x * (1 / d) can differ in the last bit, so the model is told which one the routine
// uses.
void dividing(Model& m, double alpha) { m.solve_unblocked(alpha, true); }
void reciprocal(Model& m, double) { m.solve_unblocked(1, false); }
void unblocked(Model& m, double alpha) { m.multiply_unblocked(alpha); }

// Of the largest order that the levels above it pass on whole, a level is the whole routine.
const Inner table[]{
    {pairs + narrow + "avx avx2 ", "dtrsm_pst", "LR", all, {3, 45}, dividing},
    {" avx512_orq ", "dtrsm_pst", "LR", all, {3, 45}, reciprocal},
    {sse2, "dtrsm_l1", "LR", all, {256}, solve},
    {sse2, "dtrsm_l2", "LR", all, {128}, solve},
    {" tolv ", "dtrsm_l1", "R", all, {256}, solve},
    {" tolv ", "dtrsm_l2", "R", all, {128}, solve},
    {pairs, "dtrsm_i", "R", all, {70}, [](Model& m, double alpha) { m.solve_unblocked(alpha, false); }},
    {" cnr_def ", "dtrsm_i", "L", all, {20}, dividing},
    {sse2, "dtrsml_l*", "L", member, {7, 255}, solve_leaf},
    {sse2, "dtrsml2x2_l*", "L", member, {256}, solve_leaf},
    {" tolv ", "dtrsm_l*_r", "L", "Dmnab", {150}, solve},
    {" tolv ", "dtrsm_l*_rec", "L", "Dmnab", {64}, solve},
    {" tolv ", "dtrsm_l*", "L", "Dmnab", {16}, solve},
    {pairs, "dtrmm_l1", "LR", all, {128}, product},
    {pairs, "dtrmm_l2", "LR", all, {64}, product},
    {pairs, "dtrmm_inn", "R", all, {20}, unblocked},
    {" cnr_def ", "dtrmm_inn", "L", all, {20}, unblocked},
    {pairs, "dtrmml_l*", "L", member, {7, 127}, product_leaf},
    {pairs, "dtrmml2x2_l*", "L", member, {128}, product_leaf},
    {" brak ", "dtrmm_pst", "LR", "SUODmnab", {3, 45}, [](Model& m, double) { m.multiply_unblocked(1); }},
    {wide + "brak3 ", "dtrmm_pst", "LR", all, {3, 45}, unblocked},
    {narrow + wide, "dtrmm_r*", "R", member, {1, 8, 45}, product_leaf},
    {narrow, "dtrmm_sm_01_08", "LR", "SUODmnfAB", {1, 8}, product},
    {narrow, "dtrmm_sm_01_08", "LR", "SUODmnfAB", {9}, [](Model&, double) {}},
    {wide, "dtrmm_sm", "LR", "SUODmnfAB", {1, 10}, product},
    {wide, "dtrmm_sm", "LR", "SUODmnfAB", {11}, [](Model&, double) {}},
};

void call(const KernelSet& set, const Inner& inner, Letters l, double alpha, Matrix& a, Matrix& b) {
  std::string name = inner.name;
  // Upper and Trans turn dtrsml_l* into dtrsml_lut.
  if (const auto star = name.find('*'); star != name.npos)
    name.replace(star, 1, {l.uplo == Upper ? 'u' : 'l', l.op == Trans ? 't' : 'n'});
  using P = const void*;
  const auto routine = exported<void(P, P, P, P, P, P, P, P, P, P, P)>(set, name);
  ASSERT_NE(routine, nullptr);
  // a and b pass the addresses of the matrix and of its leading dimension. A and B put the leading
  // dimension first, as a value inside a pointer.
  const std::map<char, std::vector<P>> meaning{{'S', {&l.side}},
                                               {'U', {&l.uplo}},
                                               {'O', {&l.op}},
                                               {'D', {&l.diag}},
                                               {'m', {&b.m}},
                                               {'n', {&b.n}},
                                               {'f', {&alpha}},
                                               {'a', {a.mat().p, &a.ld}},
                                               {'b', {b.mat().p, &b.ld}},
                                               {'A', {P(a.ld), a.mat().p}},
                                               {'B', {P(b.ld), b.mat().p}}};
  std::vector<P> p;
  for (const char c : inner.arguments) p.insert(p.end(), meaning.at(c).begin(), meaning.at(c).end());
  // Routines with fewer arguments get null pointers behind their own and do not look at them.
  p.resize(11);
  routine(p[0], p[1], p[2], p[3], p[4], p[5], p[6], p[7], p[8], p[9], p[10]);
}

TEST(TriangularNames, InnerRoutines) {
  for (const KernelSet& set : kernel_sets())
    for (const Inner& inner : table) {
      if (inner.sets.find(" " + std::string(set.name) + " ") == std::string::npos) continue;
      SCOPED_TRACE(set.name + (" " + inner.name));
      for (const idx order : inner.orders)
        each_case([&](Letters l) {
          if (inner.sides.find(l.side) == std::string::npos) return;
          Matrix a(order, order), found = right_hand_sides(l, order, order % 2 ? 5 : 6);
          // The elements off the diagonal shrink with the root of the order, which offsets the
          // larger number of terms in a sum.
          a.fill_triangle(l, [] { return 2 + inexact(); }, [&] { return inexact() / std::sqrt(order); });
          // fill() returns the matrix, so expected is a copy of the filled B, and the model works
          // on it in place.
          Matrix expected = found.fill([](idx, idx) { return inexact(); });
          Model model(set, l, found.m, found.n, a.mat(), expected.mat());
          // The model has to run before the letter X goes into diag, and alpha must be the 0.3 of
          // the call below.
          inner.model(model, 0.3);
          // Only the leaves on the left ask for the U. For the others all but N is a unit diagonal.
          if (l.diag == Unit && inner.sides != "L" && order % 2 == 1) l.diag = Diag('X');
          call(set, inner, l, 0.3, a, found);
          ASSERT_TRUE(same(found, expected));
        });
    }
}

TEST(TriangularNames, SubnormalElements) {
  // Positions 1 and 5 hold subnormal numbers; 2^-1022 at 4 is the smallest normal one.
  const double x[]{0, 0x1p-1074, -0.0, NAN, 0x1p-1022, -0x1.8p-1023};
  for (const KernelSet& set : kernel_sets()) {
    if (pairs.find(" " + std::string(set.name) + " ") == std::string::npos) continue;
    const auto found =
        exported<std::int32_t(const idx&, const double*, const idx&)>(set, "dtrsm_has_denormal");
    ASSERT_NE(found, nullptr);
    // Stride 2 visits 0, -0.0 and 2^-1022, none of them subnormal. From x + 3 it meets a NaN
    // first, which must not hide the number behind it. A length of 0 finds nothing, though its
    // pointer is at a subnormal.
    EXPECT_EQ(found(3, x, 2), 0);
    EXPECT_EQ(found(2, x, 1), 1);
    EXPECT_EQ(found(2, x + 3, 2), 1);
    EXPECT_EQ(found(0, x + 1, 1), 0);
  }
}

}  // namespace
