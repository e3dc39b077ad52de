// Room on the stack, no more than a call needs. Every page of a frame is touched on entry, so that none can
// jump the guard, and the 16 pages of a fixed 64 KiB cost a small product a third of its time.
#pragma once

// `count` doubles that begin a cache line and last until the function returns. It must not be inlined.
#define ON_STACK(count) \
  static_cast<double*>(__builtin_alloca_with_align((count) * sizeof(double), 64 * 8 /* bits */))
