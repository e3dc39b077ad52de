// How a matrix product is dealt out to a team: what the processor and the shape decide.
#pragma once

#include "blas/thread/product.hpp"

// The processor classes that want different plans.
enum class GemmClass { Other, Ssse3, Sse41Large, Sse42, Sse41Small, Avx, Barcelona, Avx2, Bulldozer };

enum class Strategy {
  Rows,       // rows of C, the whole depth
  Columns,    // columns of C, the whole depth
  Grid,       // blocks of C, the whole depth
  Steps,      // blocks of C in steps that stay in the cache
  SharedA,    // each row of the grid packs its rows of A together
  SharedB,    // everybody packs B together
  PrivateAB,  // everybody packs for itself and starts at other columns
};

// What the plan depends on beside the shape. Read once, before the team starts, so that all threads agree.
struct GemmMachine {
  GemmClass type;
  bool descriptor;      // the kernel set lends its packing routines
  bool far_memory;      // JORV_VSMP: the threads' memories are far apart
  idx last_cache;       // bytes
  GemmDescriptor desc;  // with its blocks set for the product
};

struct GemmPlan {
  Strategy strategy;
  idx threads;                // of the team, those that get a part
  idx rows = 1, columns = 1;  // the grid
  idx unit = 1;               // rows of C are dealt in multiples of this
  idx mb = 0, nb = 0;         // blocks, 0 the machine's
  int version = 0;            // the packing scheme of the product by its descriptor
  void (*kernel)(GEMM_ARGUMENTS) = decltype(blas::xdgemm)::call;
};

GemmClass gemm_class();
GemmMachine gemm_machine(GemmClass type, idx m, idx n, idx k);
// Whether a product is worth more than one thread.
bool threads_pay(GemmClass type, idx threads, idx m, idx n, idx k);
GemmPlan plan_gemm(const GemmMachine& machine, idx threads, idx m, idx n, idx k);
// The calling thread's part of the product.
void run(const GemmPlan& plan, const GemmMachine& machine, const Product& job, Team team, double* packed);
// Doubles of one packed block that several threads share: every row of the grid has one for A, all have one
// for B. 0 when nothing is shared.
idx shared_block(const GemmPlan& plan, const GemmDescriptor& desc, idx m, idx n, idx k);
