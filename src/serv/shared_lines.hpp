// The lines of a matrix product, its rows or its columns, which other threads may take over while it is under
// way. So a part whose thread has lost its processor, or has a slow one, doesn't keep the others waiting.
//
// A product goes through its lines block by block, and that in several passes, one for each block of the
// depth. One atomic word holds where it is:
//
//              blocks of lines
//           0  1  2  3  4  5  6  7
//   pass 0  x  x  x  x  x  x  x  x     x: done
//   pass 1  x  x  .  .  .  o  o  o     .: still the owner's, which has just begun block 2
//   pass 2  .  .  .  .  .  o  o  o     o: taken at pass 1, by a thread that had no work
//
// Whoever takes blocks has them from the present pass to the last one, with copies of the operands of its
// own. So each entry of the result gets its sums in the same order, whoever adds them, and nothing has to be
// cut beforehand. What was taken can be taken again, in part. In the end each waits for what it gave away.
#pragma once

#include <cstdint>

#include "base/views.hpp"

// Some blocks of lines, from a pass on.
struct Lot {
  idx pass, from, to;
};

// Kernels include this, so nothing here is inline.
struct ProductByLines {
  idx passes, blocks;
  std::uint64_t bytes;  // of work memory that a thread needs for it
  void (*multiply)(const ProductByLines& product, const Lot& lot, void* work);
};

// What the calling thread has of a product. Without other threads around, or within a product that is shared
// already, all of it stays with this one.
class OwnLines {
 public:
  OwnLines(const ProductByLines& product, const Lot& lot);
  ~OwnLines();  // waits for the lines that were taken
  OwnLines(const OwnLines&) = delete;
  OwnLines& operator=(const OwnLines&) = delete;

  bool take();       // whether the next block of this pass is still here; the first one comes first
  void next_pass();  // after a take() that was false

  // So many multiplications make a product worth sharing, and a quarter of them a block; none are enough
  // where nobody else is there.
  static double least();

  // Tests hear by it of each block before a thread begins it, and whether that has taken the block from
  // another one. Then small products are shared too.
  static void watch(void (*hear)(bool taken));

 private:
  class SharedLines* shared_;
  const idx count_;
  idx next_ = 0;
  const bool taken_;
};

// For a thread that waits: takes lines from another one of the same call. False when there are none.
bool help_others();
