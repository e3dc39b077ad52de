// How the arguments of a public LAPACK routine travel: a made-up routine with every kind of integer.
#include <gtest/gtest.h>

#include <array>
#include <string>
#include <utility>

#include "lapack/iface/border.hpp"
#include "serv/kernel/jorv_memory.hpp"

namespace lapack {

// Doubles what it gets; `read` is looked at only for job 'R'.
static Info dprobe(char job, idx n, Array<const idx> in, Array<idx> out, Array<idx> inout, idx lwork,
                   Array<idx> work, idx liwork, idx& found, idx& kept, const idx& read, double& scalar) {
  if (is(job, 'S')) return stopped;
  if (lwork == -1 || liwork == -1) {
    work(1) = n;
    return lwork != liwork;
  }
  found = is(job, 'R') ? read : -7;
  kept *= 2;
  scalar = in.p ? 1 : 0;
  for (idx i = 1; i <= n; ++i) {
    work(i) = in.p ? in(i) : 0;
    inout(i) += work(i);
    if (i != 2) out(i) = 2 * work(i);
  }
  return n;
}

static Info errchk_dprobe(char job, idx n, Array<const idx>, Array<idx>, Array<idx>, idx, Array<idx>, idx,
                          idx&, idx&, const idx&, double&) {
  return first_wrong("DPROBE", {{!is_any(job, "RNS"), 1}, {n < 0, 2}}, cdecl_xerbla);
}

}  // namespace lapack

CHECKED(dprobe, DPROBE, 13, Progress, dprobe, IN(3, a[2], !a.is(1, "N")), OUT(4, a[2]),
        INOUT(5, a[2], a[6] != -1), IWORK(7), INOUT(10, 1), IN(11, 1, a.is(1, "R")))

namespace {

struct Call {
  using Three = std::array<int, 3>;
  Three in{10, 20, 30}, out{-1, -1, -1}, inout{1, 2, 3}, work{-4, -4, -4};
  int found = 99, kept = 21, info = 99;
  double scalar = 0;

  void operator()(char job, int n, int* read, int lwork = 3, int liwork = 3) {
    dprobe_(&job, &n, in.data(), out.data(), inout.data(), &lwork, work.data(), &liwork, &found, &kept, read,
            &scalar, &info);
  }
};

TEST(LapackBorder, CarriesIntegersBothWays) {
  Call call;
  int read = -5;
  call('r', 3, &read);
  EXPECT_EQ(call.info, 3);
  EXPECT_EQ(call.found, -5);
  EXPECT_EQ(call.kept, 42);
  EXPECT_EQ(call.out, (Call::Three{20, -1, 60}));  // the second was never written
  EXPECT_EQ(call.inout, (Call::Three{11, 22, 33}));
  EXPECT_EQ(call.work, (Call::Three{10, -4, -4}));
}

TEST(LapackBorder, AQueryTellsTheLengthOfAnIntegerWorkArea) {
  for (const auto [lwork, liwork] : {std::pair(-1, INT32_MAX), {3, -1}}) {
    Call call;
    call('N', 3, nullptr, lwork, liwork);
    EXPECT_EQ(call.info, 0);  // it is a query in both lengths
    EXPECT_EQ(call.work, (Call::Three{3, -4, -4}));
  }
}

TEST(LapackBorder, LeavesAloneWhatACallGivesNoMeaning) {
  Call call;
  call('N', 3, nullptr);
  EXPECT_EQ(call.info, 3);
  EXPECT_EQ(call.scalar, 0);
  EXPECT_EQ(call.found, -7);
}

TEST(LapackBorder, AFailedCallKeepsTheArrays) {
  Call call;
  call('X', 3, nullptr);
  EXPECT_EQ(call.info, -1);
  EXPECT_EQ(call.out, (Call::Three{-1, -1, -1}));
  EXPECT_EQ(call.inout, (Call::Three{1, 2, 3}));
}

TEST(LapackBorder, AStopIsAFailureOnlyInside) {
  Call call;
  call('S', 3, nullptr);
  EXPECT_EQ(call.info, 0);
}

TEST(LapackBorder, ARefusedCopyIsReportedAndNothingElseHappens) {
  Call call;
  serv::free_buffers();  // the library would take one of those again
  testing::internal::CaptureStdout();
  const auto usual = std::exchange(tervam_malloc, [](std::size_t) -> void* { return nullptr; });
  call('N', 65, nullptr);  // fewer elements need no memory
  tervam_malloc = usual;
  EXPECT_NE(testing::internal::GetCapturedStdout().find("Not enough work memory in function DPROBE"),
            std::string::npos);
  EXPECT_EQ(call.info, -1023);
  EXPECT_EQ(call.found, 99);
  EXPECT_EQ(call.out, (Call::Three{-1, -1, -1}));
}

}  // namespace
