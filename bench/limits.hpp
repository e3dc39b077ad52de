// What the processor can do at most, measured by loops that do nothing else.
#pragma once

#include <cstddef>
#include <vector>

enum class Isa { Sse2, Avx, Avx2, Avx512 };

// Multiply-adds on registers alone, in flops a second over all threads.
double arithmetic_limit(Isa isa, int threads);

// How a routine goes through its memory, in doubles: what it only reads, and what it reads and writes.
struct Traffic {
  double read, update;
};
// Seconds that plain vectorised loops take for the same traffic, each thread on its own part.
class MemoryLimit {
 public:
  MemoryLimit(Isa isa, int threads, Traffic traffic);
  double seconds();

 private:
  Isa isa_;
  int threads_;
  std::size_t n_, m_;
  std::vector<double> read_, update_;
};

double now();
