// Calls of every driver for symmetric eigenproblems. Their argument lists are made of the same few arguments,
// so one function calls them all.
#pragma once

#include <deque>

#include "support/spectra.hpp"
#include "support/system.hpp"

namespace symmetric_drivers {

using namespace spectra;
using Integers = std::vector<int>;

// One call of a driver. `lengths` and `solve` branch on single letters of the name: "syevd" has
// storage 'y', is not general and has the method 'd'. Range 'I' goes by il and iu, range 'V' by vl
// and vu.
struct Problem {
  std::string driver;  // without its first letter
  char job = 'V', uplo = 'L', range = 'A';
  int il = 0, iu = 0, kd = 3, type = 1;
  double vl = 0, vu = 0, abstol = 0;
  bool best_work = false;

  char storage() const { return driver[1]; }
  bool general() const { return driver[2] == 'g'; }
  // A name of four letters such as "syev" gives the null character here, which std::string keeps
  // behind its last letter. So a method that is not zero means that there is a fifth letter.
  char method() const { return driver[4]; }
  bool selects() const { return method() == 'x' || method() == 'r'; }
  // The least lengths of WORK and IWORK.
  std::pair<int, int> lengths(int n) const {
    const char s = storage();
    if (method() == 'r') return {(s == 't' ? 20 : 26) * n, 10 * n};
    if (method() == 'x') return {(s == 't' ? 5 : s == 'b' ? 7 : 8) * n, 5 * n};
    if (method() != 'd')
      return {s == 'y'                 ? 3 * n - 1
              : s == 't'               ? std::max(1, 2 * n - 2)
              : s == 'b' && !general() ? 3 * n - 2
                                       : 3 * n,
              0};
    if (n == 1) return {1, 1};
    if (job == 'N') return {s == 't' ? 1 : 2 * n + (s == 'y'), 1};
    const int squares = s == 't' || driver == "spevd" ? 1 : 2;
    // For syevd with n = 10 this is (2 * 10 + 6) * 10 + 1 = 261 and 53; spevd needs one square
    // less, 161.
    return {(squares * n + (s == 't' ? 4 : s == 'b' ? 5 : 6)) * n + 1, 5 * n + 3};
  }
};
struct Solution {
  int info = 0, m = 0;
  Values w;
  Matrix z;
  Integers list;  // IFAIL or ISUPPZ
  int lwork = 0;
};

inline Solution solve(const Problem& p, const Matrix& a, const Matrix& b = {}) {
  const int n = a.n, ldz = n + 2, columns = p.range == 'I' ? p.iu - p.il + 1 : n;
  const char s = p.storage();
  // m begins as n because only the drivers that select get its address. With range 'V' nobody
  // knows the number beforehand, so z has room for n vectors.
  Solution x{0, n, Values(n), Matrix(ldz, columns, NAN), Integers(2 * n, -1)};
  std::vector<const void*> arguments;
  // Keeps the arrays alive until the last run. The first one stored stays arrays[0], from which
  // some results are read at the end.
  std::deque<Values> arrays;
  const Layout layout{s == 'y'   ? stored::Full
                      : s == 'p' ? stored::Packed
                                 : stored::Band,
                      p.uplo, n, s == 'b' ? p.kd : n};
  const int ld = layout.ld();
  const auto add = [&](const auto*... pointers) { arguments.insert(arguments.end(), {pointers...}); };
  const auto array = [&](Values values) { return arrays.emplace_back(values).data(); };
  const auto matrix = [&](const Matrix& m) {
    add(array(s == 't' ? Tridiagonal(m).d : layout.store(m)));
    if (s == 't') add(array(Tridiagonal(m).e));
    else if (s != 'p') add(&ld);
  };
  // From here to INFO the calls of `add` follow the order of the driver's arguments, so none of
  // them can be moved.
  if (p.general() && s != 'b') add(&p.type);
  add(&p.job);
  if (p.selects()) add(&p.range);
  if (s != 't') add(&p.uplo);
  add(&n);
  // Once for a standard driver and twice for a general one, whose two matrices are stored with the
  // same kd.
  for (int i = 0; s == 'b' && i <= p.general(); ++i) add(&p.kd);
  matrix(a);
  if (p.general()) matrix(b);
  if (s == 'b' && p.selects()) add(array(Values(ldz * n)), &ldz);
  if (p.selects()) add(&p.vl, &p.vu, &p.il, &p.iu, &p.abstol, &x.m);
  if (s != 't' || p.selects()) add(x.w.data());
  if (s != 'y' || p.selects()) add(x.z.data(), &ldz);
  if (p.method() == 'r') add(x.list.data());

  auto [lwork, liwork] = p.lengths(n);
  const Integers iwork(liwork);
  const std::size_t place_of_work = arguments.size();
  const bool has_lengths = p.method() == 'd' || p.method() == 'r';
  add(array(Values(lwork, NAN)));
  if (s == 'y' || has_lengths) add(&lwork);
  if (p.method()) add(iwork.data());
  if (has_lengths) add(&liwork);
  if (p.method() == 'x') add(x.list.data());
  add(&x.info);
  // The longest list, that of sbgvx, has 25 arguments. Shorter ones are filled up with null
  // pointers, so that one function type serves for all.
  arguments.resize(25);
  const auto run = [&]<std::size_t... I>(std::index_sequence<I...>) {
    using Routine = void (*)(std::decay_t<decltype(arguments[I])>...);
    reinterpret_cast<Routine>(symbol("d" + p.driver + "_"))(arguments[I]...);
  };
  // With lwork = -1 a driver only writes the best length to WORK[0]. WORK was stored last, so it
  // is arrays.back(), and the longer array takes its place in the list. This needs a driver that
  // takes LWORK.
  if (p.best_work) {
    lwork = -1, run(std::make_index_sequence<25>());
    lwork = int(arrays.back()[0]), arguments[place_of_work] = array(Values(lwork, NAN));
  }
  run(std::make_index_sequence<25>());

  // stev and stevd leave the eigenvalues in the diagonal, syev and syevd the vectors in the
  // matrix. The entries are taken as they lie, so the full layout must have z's leading dimension,
  // n + 2.
  if (s == 't' && !p.selects()) x.w = arrays[0];
  if (s == 'y' && !p.selects()) x.z.entries = arrays[0];
  x.lwork = lwork, x.w.resize(x.m), x.z = part(x.z, 0, 0, n, x.m);
  return x;
}

// Gives 14 standard names, since of those with "r" only sy and st are taken, and 9 general ones,
// without st and "r".
inline std::vector<std::string> drivers(bool general) {
  std::vector<std::string> names;
  for (const std::string storage : {"sy", "sp", "sb", "st"})
    for (const std::string method : {"", "d", "x", "r"})
      if (general ? storage != "st" && method != "r" : method != "r" || storage == "sy" || storage == "st")
        names.push_back(storage + (general ? "gv" : "ev") + method);
  return names;
}

// Both triangles and jobs; where the driver selects, also some by number, by value, and all by bisection.
inline std::vector<Problem> variants(Problem p, const Values& all) {
  const int n = int(all.size());
  // The greatest absolute value, provided that `all` is ascending and not empty.
  const double norm = std::max(-all[0], all[n - 1]);
  std::vector<Problem> list;
  for (const char* letters : {"VL", "VU", "NU"}) {
    p.job = letters[0], p.uplo = letters[1], p.range = 'A', p.il = 1, p.iu = n, p.abstol = 0;
    list.push_back(p);
    if (!p.selects()) continue;
    if (p.uplo == 'L') p.abstol = 1e-17 * norm, list.push_back(p);
    p.range = 'I', p.il = n / 3 + 1, p.iu = n / 2 + 1, list.push_back(p);
    // Takes the first clear gap from the middle upwards, so that rounding cannot move an
    // eigenvalue across vl. With n = 10 and a gap at i = 5, vl lies between the sixth and the
    // seventh value and il = 7. Without a gap there is no variant by value.
    for (int i = n / 2; i + 1 < n && p.range == 'I'; ++i)
      if (all[i + 1] - all[i] > 1e-6 * norm)
        p.range = 'V', p.il = i + 2, p.iu = n, p.vl = (all[i] + all[i + 1]) / 2, p.vu = 2 * norm,
        list.push_back(p);
  }
  return list;
}
inline std::string describe(const Problem& p) {
  return p.driver + " " + p.job + p.uplo + p.range + (p.abstol > 0 ? " abstol" : "");
}

// Those for band and tridiagonal matrices get a similar one.
inline void expect_every_driver_solves(const Matrix& full, int kd) {
  const Values all = eigenvalues(full);
  const Matrix as_band = banded(full, kd), as_diagonals = banded(full, 1);
  for (const std::string& driver : drivers(false))
    for (const Problem& p : variants({.driver = driver, .kd = kd}, all)) {
      SCOPED_TRACE(describe(p));
      const Matrix& a = p.storage() == 'b' ? as_band : p.storage() == 't' ? as_diagonals : full;
      const Solution x = solve(p, a);
      // Holds for range 'V' too, because `variants` sets il and iu to what vl and vu should
      // select.
      ASSERT_EQ((Integers{x.info, x.m}), (Integers{0, p.iu - p.il + 1}));
      expect_values(x.w, all, p.il - 1);
      EXPECT_FALSE(dense::has_minus_zero(x.w));
      if (p.job == 'N') continue;
      EXPECT_LT(residual(a, x.w, x.z), p.method() == 'r' ? 200 : 30);
      EXPECT_LT(orthogonality(x.z), p.method() == 'r' ? 5000 : 30);
      if (p.method() == 'x') EXPECT_EQ(Integers(x.list.begin(), x.list.begin() + x.m), Integers(x.m));
    }
}

}  // namespace symmetric_drivers
