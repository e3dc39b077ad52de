// Where the threads of a region find the lines that they may take from each other.
#pragma once

#include "serv/shared_lines.hpp"
#include "serv/waiting.hpp"

// Those of one thread, while it has a product under way.
class alignas(64) SharedLines {
 public:
  SharedLines(SharedLines* all, idx threads) : all_(all), threads_(threads) {}

  // Opens the product on the lot. False: there is one already, or the word has no room for its numbers.
  bool open(const ProductByLines& product, const Lot& lot);
  bool take();
  void next_pass();
  void close();

  // Multiplies some of them on the calling thread. False: there are none.
  bool give();

  // The others of a region stand side by side with these.
  SharedLines& next(idx steps) { return all_[(this - all_ + steps) % threads_]; }
  idx threads() const { return threads_; }

  // Work of fewer multiplications is over before anybody could help.
  static double least();

  // While it lives, the calling thread belongs to a region with these lines, or to none if there are none.
  class Member {
   public:
    Member(SharedLines* all, idx rank) : before_(own) { own = all ? all + rank : nullptr; }
    ~Member() { own = before_; }

   private:
    SharedLines* const before_;
  };
  __attribute__((tls_model("initial-exec"))) static inline constinit thread_local SharedLines* own = nullptr;

 private:
  // From the lowest bits up: how many blocks the owner has begun in this pass, how many are not taken, the
  // passes left with this one, the lots that others have now, and the work memory that a lot needs, in pages.
  // All that a taker decides by stands here. So it doesn't matter if the word has become that of another
  // product by the time it is exchanged.
  using Word = std::uint64_t;
  struct Field {
    int shift, bits;
    constexpr Word one() const { return Word{1} << shift; }
    constexpr Word most() const { return (Word{1} << bits) - 1; }
    constexpr Word of(Word word) const { return word >> shift & most(); }
  };
  static constexpr Field Begun{0, 14}, Blocks{14, 14}, Passes{28, 14}, Lots{42, 8}, Pages{50, 14};
  static constexpr std::uint64_t Page = 4096;

  std::atomic<Word> word_ = 0;
  const ProductByLines* product_ = nullptr;
  idx first_ = 0;  // block of the owner's lot
  Bell returned_;

  SharedLines* const all_;
  const idx threads_;
};
