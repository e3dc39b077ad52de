// A kernel call that finds its way on the first use: the processor's kernel is looked up once and the
// call goes straight to it from then on.
#pragma once

#include <atomic>

// The table of the kernel set that this processor runs.
template <class Table>
const Table& kernel_table();

template <auto Member>
struct Dispatch;

template <class Table, class Result, class... A, Result (*Table::*Member)(A...)>
struct Dispatch<Member> {
  using Kernel = Result (*)(A...);

  Result operator()(A... a) const { return call(a...); }
  static Result call(A... a) { return cached.load(std::memory_order_relaxed)(a...); }

 private:
  static Result first(A... a) {
    const Kernel kernel = kernel_table<Table>().*Member;
    cached.store(kernel, std::memory_order_relaxed);
    return kernel(a...);
  }
  // Every first caller finds the same kernel, so the last store wins nothing.
  inline static constinit std::atomic<Kernel> cached{first};
};
