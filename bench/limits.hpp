// What the processor can do at most, measured by loops that do nothing else.
#pragma once

#include <cstddef>
#include <vector>

enum class Isa { Sse2, Avx, Avx2, Avx512 };
Isa isa_of_set(int code);
bool runs_here(Isa isa);

// Multiply-adds on registers alone, in flops a second over all threads. The threads draw from one
// supply of work, so that a slow core does not hide what the others can do.
double arithmetic_limit(Isa isa, int threads);

// How a routine goes through its memory, in doubles: what it only reads, and what it reads and writes.
struct Traffic {
  double read, update;
};
// Seconds that plain vectorised loops take for the same traffic, each thread on its own part.
class MemoryLimit {
 public:
  MemoryLimit(Isa isa, Traffic traffic);
  double seconds(int threads);

 private:
  Isa isa_;
  struct alignas(64) Line {
    double values[8];
  };
  std::vector<Line> read_, update_;
};

// C += A B as anybody would write it, compiled for the instructions.
void triple_loop(Isa isa, long m, long n, long k, const double* a, const double* b, double* c);

double now();
