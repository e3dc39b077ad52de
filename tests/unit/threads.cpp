// The threaded BLAS against plain loops: every kernel set's way to cut a call, for teams of 1 to 12.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "blas/blas.hpp"
#include "serv/services.hpp"
#include "support/data.hpp"
#include "support/plain.hpp"

namespace {

struct Size {
  idx m, n, k;
};
// Below and above the sizes at which the drivers take a team or another plan.
constexpr Size products[]{{17, 17, 5},     {40, 40, 8},      {200, 3, 300},   {5, 900, 40},
                          {130, 127, 250}, {1030, 200, 300}, {260, 1100, 210}};
constexpr Size triangles[]{{17, 40, 0}, {40, 17, 0}, {100, 131, 0}, {333, 90, 0}, {60, 530, 0}};
constexpr Size updates[]{{0, 4, 100}, {0, 17, 9}, {0, 40, 900}, {0, 103, 50}, {0, 210, 130}};
constexpr Size matrices[]{{70, 70, 0},    {1003, 130, 0}, {130, 1003, 0},
                          {40, 10100, 0}, {10100, 40, 0}, {1600, 1600, 0}};
constexpr idx vectors[]{100, 2001, 10007, 70001};

std::vector<idx> teams;

// Runs the same lines once with the plain loops and once with the library on each team; a difference ends
// this machine's process with a message.
template <class Body>
void check(const char* routine, const Size& s, const std::vector<double>& start, Body body) {
  std::vector<double> expected = start;
  body(std::true_type{}, expected.data());
  for (const idx team : teams) {
    std::vector<double> got = start;
    serv::set_num_threads_local(int(team));
    body(std::false_type{}, got.data());
    for (std::size_t i = 0; i < got.size(); ++i)
      if (got[i] != expected[i]) {
        std::printf("%s %td x %td x %td, team of %td: element %zu is %g, not %g\n", routine, s.m, s.n, s.k,
                    team, i, got[i], expected[i]);
        std::fflush(stdout);
        _exit(1);
      }
  }
}
#define CHECK(name, plain_name, size, start, out, ...)             \
  check(#name, size, start, [&](auto by_definition, double* out) { \
    if constexpr (by_definition) plain::plain_name(__VA_ARGS__);   \
    else blas::name(__VA_ARGS__);                                  \
  })

// Triangles whose products can be solved back exactly: a diagonal of 1 and 2.
std::vector<double> triangle(idx n) {
  std::vector<double> a = integers(n * n);
  for (idx i = 0; i < n; ++i) a[i * (n + 1)] = 1 + i % 2;
  return a;
}

void level3() {
  for (const Size& s : products) {
    const idx ld = max(max(s.m, s.n), s.k) + 1;
    const std::vector<double> va = integers(ld * ld, 1), vb = integers(ld * ld, 2);
    const CMat a{va.data(), ld}, b{vb.data(), ld};
    for (const Op ta : {NoTrans, Trans})
      for (const Op tb : {NoTrans, Trans})
        CHECK(dgemm, xdgemm, s, integers(ld * s.n, 3), c, ta, tb, s.m, s.n, s.k, 2, a, b, -1, {c, ld});
  }
  for (const Size& s : triangles)
    for (const Side side : {Left, Right})
      for (const Uplo uplo : {Upper, Lower}) {
        const idx order = side == Left ? s.m : s.n, ld = s.m + 1;
        const std::vector<double> vt = triangle(order), x = integers(ld * s.n, 2);
        const CMat t{vt.data(), order}, b{x.data(), ld};
        CHECK(dtrmm, xdtrmm, s, x, c, side, uplo, Trans, NonUnit, s.m, s.n, 2, t, {c, ld});
        CHECK(dsymm, xdsymm, s, integers(ld * s.n, 3), c, side, uplo, s.m, s.n, 2, t, b, -1, {c, ld});
        std::vector<double> product = x;
        plain::xdtrmm(side, uplo, NoTrans, NonUnit, s.m, s.n, 1, t, {product.data(), ld});
        check("dtrsm", s, product, [&](auto by_definition, double* c) {
          if (by_definition) std::copy(x.begin(), x.end(), c);
          else blas::dtrsm(side, uplo, NoTrans, NonUnit, s.m, s.n, 1, t, {c, ld});
        });
      }
  for (const Size& s : updates)
    for (const Uplo uplo : {Upper, Lower})
      for (const Op trans : {NoTrans, Trans}) {
        const idx ld = max(s.n, s.k);
        const std::vector<double> va = integers(ld * ld, 1), vb = integers(ld * ld, 2),
                                  start = integers(s.n * s.n, 3);
        const CMat a{va.data(), ld}, b{vb.data(), ld};
        CHECK(dsyrk, xdsyrk, s, start, c, uplo, trans, s.n, s.k, 2, a, -1, {c, s.n});
        CHECK(dsyr2k, xdsyr2k, s, start, c, uplo, trans, s.n, s.k, 2, a, b, -1, {c, s.n});
      }
}

void level2() {
  for (const Size& s : matrices) {
    const std::vector<double> va = integers(s.m * s.n), vx = integers(2 * max(s.m, s.n), 2);
    const std::vector<double> start = integers(2 * max(s.m, s.n), 3);
    const CMat a{va.data(), s.m};
    for (const idx inc : {1, -2}) {
      const CVec x{vx.data(), inc}, w{start.data(), inc};
      for (const Op trans : {NoTrans, Trans})
        CHECK(dgemv, xdgemv, s, start, y, trans, s.m, s.n, 2, a, x, -1, {y, inc});
      if (s.m != s.n) continue;
      for (const Uplo uplo : {Upper, Lower}) {
        CHECK(dsymv, xdsymv, s, start, y, uplo, s.n, 2, a, x, -1, {y, inc});
        CHECK(dsyr, xdsyr, s, va, c, uplo, s.n, 2, x, {c, s.n});
        CHECK(dsyr2, xdsyr2, s, va, c, uplo, s.n, 2, x, w, {c, s.n});
        for (const Op trans : {NoTrans, Trans})
          CHECK(dtrmv, xdtrmv, s, start, y, uplo, trans, NonUnit, s.n, a, {y, inc});
      }
    }
  }
}

void level1() {
  for (const idx n : vectors)
    for (const idx inc : {1, -2}) {
      const Size s{n, 0, 0};
      const std::vector<double> vx = integers(2 * n, 1), y = integers(2 * n, 2);
      const CVec x{vx.data(), inc};
      CHECK(daxpy, xdaxpy, s, y, v, n, 2, x, {v, 1});
      CHECK(dcopy, xdcopy, s, y, v, n, x, {v, 1});
      CHECK(dswap, xdswap, s, y, v, n / 2, {v, 1}, {v + n, inc});
      CHECK(drot, xdrot, s, y, v, n / 2, {v, 1}, {v + n, inc}, 2, 3);
      check("ddot", s, {0.}, [&](auto by_definition, double* v) {
        *v = by_definition ? plain::xddot(n, x, {y.data(), 1}) : blas::ddot(n, x, {y.data(), 1});
      });
    }
}

// A process decides its processor once, so each set has a process of its own.
TEST(Threads, EveryTeamGivesTheSameResultInEverySet) {
  pid_t processes[7];
  for (int code = 0; code < 7; ++code)
    if ((processes[code] = fork()) == 0) {
      setenv("JORV_DEBUG_CPU_TYPE", std::to_string(code).c_str(), 1);
      teams = {1, 2, 3, 8, 12};
      level3();
      level2();
      level1();
      _exit(0);
    }
  for (int code = 0; code < 7; ++code) {
    int status = 0;
    waitpid(processes[code], &status, 0);
    EXPECT_EQ(status, 0) << "set " << code;
  }
}

}  // namespace
