// The drivers for symmetric eigenproblems. Their argument lists are made of the same pieces, so one function
// calls them all.
#include <deque>
#include <numbers>

#include "serv/sets.hpp"
#include "support/spectra.hpp"
#include "support/system.hpp"
#include "support/threads.hpp"

namespace {

using namespace spectra;
using Integers = std::vector<int>;

struct Problem {
  std::string driver;  // without its first letter
  char job = 'V', uplo = 'L', range = 'A';
  int il = 0, iu = 0, kd = 3, type = 1;
  double vl = 0, vu = 0, abstol = 0;
  bool best_work = false;

  char storage() const { return driver[1]; }
  bool general() const { return driver[2] == 'g'; }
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

Solution solve(const Problem& p, const Matrix& a, const Matrix& b = {}) {
  const int n = a.n, ldz = n + 2, columns = p.range == 'I' ? p.iu - p.il + 1 : n;
  const char s = p.storage();
  Solution x{0, n, Values(n), Matrix(ldz, columns, NAN), Integers(2 * n, -1)};
  std::vector<const void*> arguments;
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
  if (p.general() && s != 'b') add(&p.type);
  add(&p.job);
  if (p.selects()) add(&p.range);
  if (s != 't') add(&p.uplo);
  add(&n);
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
  arguments.resize(25);
  const auto run = [&]<std::size_t... I>(std::index_sequence<I...>) {
    using Routine = void (*)(std::decay_t<decltype(arguments[I])>...);
    reinterpret_cast<Routine>(symbol("d" + p.driver + "_"))(arguments[I]...);
  };
  if (p.best_work) {
    lwork = -1, run(std::make_index_sequence<25>());
    lwork = int(arrays.back()[0]), arguments[place_of_work] = array(Values(lwork, NAN));
  }
  run(std::make_index_sequence<25>());

  if (s == 't' && !p.selects()) x.w = arrays[0];
  if (s == 'y' && !p.selects()) x.z.entries = arrays[0];
  x.lwork = lwork, x.w.resize(x.m), x.z = part(x.z, 0, 0, n, x.m);
  return x;
}

std::vector<std::string> drivers(bool general) {
  std::vector<std::string> names;
  for (const std::string storage : {"sy", "sp", "sb", "st"})
    for (const std::string method : {"", "d", "x", "r"})
      if (general ? storage != "st" && method != "r" : method != "r" || storage == "sy" || storage == "st")
        names.push_back(storage + (general ? "gv" : "ev") + method);
  return names;
}

// Both triangles and jobs; where the driver selects, also some by number, by value, and all by bisection.
std::vector<Problem> variants(Problem p, const Values& all) {
  const int n = int(all.size());
  const double norm = std::max(-all[0], all[n - 1]);
  std::vector<Problem> list;
  for (const char* letters : {"VL", "VU", "NU"}) {
    p.job = letters[0], p.uplo = letters[1], p.range = 'A', p.il = 1, p.iu = n, p.abstol = 0;
    list.push_back(p);
    if (!p.selects()) continue;
    if (p.uplo == 'L') p.abstol = 1e-17 * norm, list.push_back(p);
    p.range = 'I', p.il = n / 3 + 1, p.iu = n / 2 + 1, list.push_back(p);
    for (int i = n / 2; i + 1 < n && p.range == 'I'; ++i)
      if (all[i + 1] - all[i] > 1e-6 * norm)
        p.range = 'V', p.il = i + 2, p.iu = n, p.vl = (all[i] + all[i + 1]) / 2, p.vu = 2 * norm,
        list.push_back(p);
  }
  return list;
}
std::string describe(const Problem& p) {
  return p.driver + " " + p.job + p.uplo + p.range + (p.abstol > 0 ? " abstol" : "");
}

TEST(SymmetricEigen, EveryDriverSolvesHardMatrices) {
  for (const int n : {1, 2, 5, 44})
    for (const auto& [name, full] : with_extreme_scales(n)) {
      const Values all = eigenvalues(full);
      const int kd = name.size() % 2 ? 3 : 12;
      const Matrix as_band = banded(full, kd), as_diagonals = banded(full, 1);
      for (const std::string& driver : drivers(false))
        for (const Problem& p : variants({.driver = driver, .kd = kd}, all)) {
          SCOPED_TRACE(name + " " + std::to_string(n) + " " + describe(p));
          const Matrix& a = p.storage() == 'b' ? as_band : p.storage() == 't' ? as_diagonals : full;
          const Solution x = solve(p, a);
          ASSERT_EQ((Integers{x.info, x.m}), (Integers{0, p.iu - p.il + 1}));
          expect_values(x.w, all, p.il - 1);
          if (p.job == 'N') continue;
          EXPECT_LT(residual(a, x.w, x.z), p.method() == 'r' ? 200 : 30);
          EXPECT_LT(orthogonality(x.z), p.method() == 'r' ? 5000 : 30);
          if (p.method() == 'x') EXPECT_EQ(Integers(x.list.begin(), x.list.begin() + x.m), Integers(x.m));
        }
    }
}

TEST(SymmetricEigen, EveryDriverSolvesPencils) {
  for (const int n : {1, 2, 33})
    for (const double scale : {1., 1e-170, 1e170})
      for (const int type : {1, 2, 3}) {
        const Matrix a = scale * band(random_symmetric(n), 3, 3), b = stored::definite(n, 3);
        const Values all = solve({.driver = "sygv", .type = type}, a, b).w;
        for (const std::string& driver : drivers(true))
          for (const Problem& p : variants({.driver = driver, .type = type}, all)) {
            if (p.storage() == 'b' && type > 1) continue;
            SCOPED_TRACE(testing::Message() << n << " " << scale << " " << type << " " << describe(p));
            const Solution x = solve(p, a, b);
            ASSERT_EQ((Integers{x.info, x.m}), (Integers{0, p.iu - p.il + 1}));
            expect_values(x.w, all, p.il - 1);
            if (p.job == 'N') continue;
            const Exact scaled = x.z * dense::diagonal(x.m, x.m, x.w);
            const Exact error =
                type == 1 ? a * x.z - b * scaled : (type == 2 ? a * (b * x.z) : b * (a * x.z)) - scaled;
            EXPECT_LT(ratio(error, n * norm(a) * norm(x.z) * (type == 1 ? 1 : norm(b))), 30);
            // For type 3 inv(B) Z = A Z inv(W).
            const Exact gram = transposed(x.z) * (type == 3 ? a * x.z : b * x.z);
            EXPECT_LT(type == 3 ? ratio(gram - dense::diagonal(x.m, x.m, x.w), n * norm(a) * norm(b))
                                : ratio(gram - dense::identity(x.m), n),
                      30);
          }
      }
}

TEST(SymmetricEigen, ASecondMatrixThatIsNotDefiniteIsTold) {
  Matrix b = dense::identity(6);
  b(2, 2) = -1;
  for (const std::string& driver : drivers(true))
    EXPECT_EQ(solve({driver}, dense::identity(6), b).info, 6 + 3) << driver;
}

TEST(SymmetricEigen, WhatIsNotFiniteDoesNotVanish) {
  for (const double bad : {NAN, INFINITY})
    for (const int n : {2, 30})
      for (const int distance : {0, 1}) {
        Matrix a = band(random_symmetric(n), 1, 1);
        a(n / 2, n / 2 - distance) = a(n / 2 - distance, n / 2) = bad;
        for (const bool general : {false, true})
          for (const std::string& driver : drivers(general))
            for (const Problem& p : variants({driver}, Values(n, 1))) {
              const Solution x = solve(p, a, dense::identity(n));
              EXPECT_TRUE(x.info > 0 || (x.info == 0 && !std::ranges::all_of(
                                                            x.w, [](double w) { return std::isfinite(w); })))
                  << describe(p) << " " << bad << " " << n << " " << distance;
            }
      }
}

TEST(SymmetricEigen, BisectionSeesSmallEntriesOfATinyMatrix) {
  const Matrix a = Tridiagonal({1e-160, 1e-160}, {1e-169}).full();
  for (const char* driver : {"syevx", "syevr", "spevx", "sbevx", "stevx", "stevr"}) {
    expect_values(solve({.driver = driver, .range = 'I', .il = 1, .iu = 1}, a).w, eigenvalues(a));
    const Solution none = solve({.driver = driver, .range = 'V', .vl = 1e300, .vu = 2e300}, a);
    EXPECT_EQ((Integers{none.info, none.m}), (Integers{0, 0}));
  }
}

// For a few of these the representations give vectors that are not orthogonal; then no vector is sparse.
// Their clusters are hard for inverse iteration too.
TEST(SymmetricEigen, InverseIterationTakesOverFromPoorRepresentations) {
  int taken_over = 0;
  for (unsigned seed = 1; seed <= 300; ++seed) {
    const int n = 25 + seed % 36;
    Tridiagonal signs(random_symmetric(n, seed)), loose = signs;
    for (int i = 0; i < n; ++i) {
      signs.d[i] = signs.d[i] < 0 ? -1 : 1, signs.e[i] *= 0.49;
      loose.d[i] = loose.d[i] > 0, loose.e[i] = loose.e[i] > 0 ? 1 : std::pow(1e16, loose.e[i]);
    }
    for (const Matrix& a : {graded(signs.full(), n), loose.full()}) {
      const Solution x = solve({seed % 2 ? "syevr" : "stevr"}, a);
      ASSERT_EQ(x.info, 0);
      EXPECT_LT(residual(a, x.w, x.z), 200) << seed;
      EXPECT_LT(orthogonality(x.z), 5000) << seed;
      int whole = 0;
      for (int j = 0; j < n; ++j) whole += x.list[2 * j] == 1 && x.list[2 * j + 1] == n;
      taken_over += whole == n;
    }
  }
  EXPECT_TRUE(taken_over > 0 && taken_over < 60) << taken_over;
}

// From this order on, with the length that it asks for, the driver takes two stages.
TEST(SymmetricEigen, ALargeMatrixGoesThroughABand) {
  use_threads(1);
  const int n = serv::cpu_detect() >= Code::Avx ? 2700 : 1100;
  Values all;
  for (int k = n; k >= 1; --k)
    all.push_back(0.25 / std::pow(std::sin((2 * k - 1) * std::numbers::pi / (4 * n + 2)), 2));
  const Matrix a = dense::made_of(n, n, [](int i, int j) { return 1 + std::min(i, j); });
  const Solution x = solve({.driver = "syev", .job = 'N', .best_work = true}, a);
  EXPECT_EQ(x.lwork, (2 + 3 * 40 + 3 + 1) * n);
  expect_values(x.w, all, 0, 1);
}

}  // namespace
