// Each block of a shared product meets every pass once and in turn, whoever takes it, with or without memory.
#include "serv/shared_lines.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <thread>
#include <vector>

#include "serv/helpers.hpp"
#include "support/threads.hpp"

extern "C" void* (*tervam_malloc)(std::size_t);

namespace {

constexpr double Much = 1e15;  // work that pays for helpers on any machine

std::atomic<long> taken = 0;

// Not atomic, so the thread sanitizer sees blocks that somebody takes too early or returns too late.
struct Counts : ProductByLines {
  std::vector<idx> passed;  // by each block
  Ticks length;

  Counts(idx passes, idx blocks, std::uint64_t bytes, Ticks length)
      : ProductByLines{passes, blocks, bytes, multiply}, passed(blocks), length(length) {}

  static void multiply(const ProductByLines& shared, const Lot& lot, void* work) {
    auto& counts = const_cast<Counts&>(static_cast<const Counts&>(shared));
    std::memset(work, 1, shared.bytes);
    OwnLines own(shared, lot);
    for (idx pass = lot.pass; pass < shared.passes; ++pass) {
      for (idx block = lot.from; own.take(); ++block) {
        for (const Ticks start = ticks(); ticks() - start < counts.length;) continue;
        if (counts.passed[block] == pass) ++counts.passed[block];
        else counts.passed[block] = -1000;
      }
      own.next_pass();
    }
  }
  bool right() const { return std::ranges::count(passed, passes) == blocks; }
};

// Parts with no product, or with several one after the other. The first has the longest.
int faults_of_a_call(std::minstd_rand& random) {
  std::atomic<int> faults = 0;
  const unsigned seed = random();
  const auto part = [&](Team self) {
    std::minstd_rand own(seed + self.rank);
    for (idx left = self.rank == 0 ? 6 : own() % 3; left > 0; --left) {
      Counts counts(1 + own() % 6, 1 + own() % 20, 8 * (1 + own() % 2000), self.rank == 0 ? 20'000 : 500);
      std::vector<char> work(counts.bytes);
      Counts::multiply(counts, {0, 0, counts.blocks}, work.data());
      faults += !counts.right();
    }
  };
  const idx parts = 2 + random() % 10;
  if (random() % 2) parallel(parts, Much, part);
  else
    Helpers::gather(parts, Much, [&](Helpers& helpers) {
      helpers.each(parts, part);
      part({0, parts});
      helpers.each(parts, part);
    });
  return faults;
}

TEST(SharedLines, MeetEachPassOnceAndInTurn) {
  serv::disable_fast_mm();  // so that each request reaches the allocator
  use_threads(8);
  OwnLines::watch([](bool of_others) { taken.fetch_add(of_others, std::memory_order_relaxed); });
  static void* (*const allocate)(std::size_t) = tervam_malloc;
  const auto faults_of_three_hosts = [] {
    std::atomic<int> faults = 0;
    std::vector<std::thread> hosts;
    for (unsigned i = 1; i <= 3; ++i)
      hosts.emplace_back([&, i] {
        std::minstd_rand random(i);
        for (const double end = platform::seconds() + 1; platform::seconds() < end;)
          faults += faults_of_a_call(random);
      });
    for (std::thread& host : hosts) host.join();
    return faults.load();
  };
  EXPECT_EQ(faults_of_three_hosts(), 0);
  tervam_malloc = [](std::size_t size) { return size % 3 ? allocate(size) : nullptr; };
  EXPECT_EQ(faults_of_three_hosts(), 0) << "with memory refused";
  tervam_malloc = allocate;
  if (platform::usable_processors() > 3) {
    // On a busy machine all others may come too late for a second.
    for (int more = 0; more < 60 && taken == 0; ++more) EXPECT_EQ(faults_of_three_hosts(), 0);
    EXPECT_GT(taken, 0);
  }
}

}  // namespace
