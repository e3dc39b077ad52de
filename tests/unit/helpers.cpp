// Every part of a round runs once, however many threads come to help and however late.
#include "serv/helpers.hpp"

#include <gtest/gtest.h>
#include <omp.h>

#include <random>
#include <thread>
#include <vector>

#include "support/threads.hpp"

namespace {

constexpr double Much = 1e15;  // work that pays for helpers on any machine

struct Count {
  std::atomic<long> rounds = 0, faults = 0, helped = 0;
};

// Calls of several rounds and of one, with parts that take from nothing to 100 microseconds.
void call_for(double time, unsigned seed, Count& count) {
  static thread_local char here;
  const char* const caller = &here;
  std::minstd_rand random(seed);
  std::vector<int> runs(Helpers::Most);  // not atomic, so the thread sanitizer sees a round that ends early
  const auto check = [&](idx parts) {
    for (idx i = 0; i < std::ssize(runs); ++i) count.faults += std::exchange(runs[i], 0) != (i < parts);
    ++count.rounds;
  };
  const auto round = [&](auto run) {
    const unsigned long_part = random() % 64, length = random() % 4 == 0 ? 200'000 : 2'000;
    run([&, long_part, length](Team part) {
      if (part.rank % 64 == long_part)
        for (const Ticks start = ticks(); ticks() - start < length;) continue;
      ++runs[part.rank];
      count.helped += &here != caller;
      count.faults += serv::get_max_threads() != 1;
      const char* const runner = &here;
      if (part.rank == 0) parallel(3, Much, [&](Team) { count.faults += &here != runner; });
    });
  };
  for (const double end = platform::seconds() + time; platform::seconds() < end;) {
    kmp_set_blocktime(random() % 2 ? 0 : 1);  // helpers that sleep come in the middle of a later round
    const idx most = random() % 20 == 0 ? Helpers::Most : 2 + random() % 15;
    Helpers::gather(most, Much, [&](Helpers& helpers) {
      for (int i = 0; i < 20; ++i) {
        const idx parts = 1 + random() % most;
        round([&](auto body) { helpers.each(parts, body); });
        check(parts);
      }
    });
    round([&](auto body) { parallel(most, Much, body); });
    check(most);
  }
}

// What a thread waits for may be a lock, which it has when the answer is yes.
TEST(Bell, DoesNotAskAgainAfterAYes) {
  for (int yes = 1; yes < 250; ++yes) {
    Bell bell;
    int asked = 0;
    bell.wait([&] { return ++asked >= yes; }, [] { return false; }, 0);
    EXPECT_EQ(asked, yes);
  }
}

TEST(Helpers, RunEachPartOnce) {
  use_threads(8);
  for (const unsigned hosts : {1, 2, 3, 50}) {
    Count count;
    const auto call_from_all = [&] {
      std::vector<std::thread> threads;
      for (unsigned i = 1; i <= hosts; ++i) threads.emplace_back([&, i] { call_for(0.5, i, count); });
      for (std::thread& thread : threads) thread.join();
    };
    call_from_all();
    if (hosts == 1 && platform::usable_processors() > 1) {
      // On a busy machine all helpers may come too late for half a second.
      for (int more = 0; more < 100 && count.helped == 0; ++more) call_from_all();
      EXPECT_GT(count.helped, 0);
    }
    EXPECT_EQ(count.faults, 0) << hosts << " host threads, " << count.rounds << " rounds";
  }
}

}  // namespace
