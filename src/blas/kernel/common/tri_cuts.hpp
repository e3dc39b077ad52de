// Where the sets cut a triangle.
#pragma once

#include "base/views.hpp"

namespace {

struct Cuts {
  static constexpr int levels = 3;
  idx others;         // right-hand sides taken together
  idx block[levels];  // diagonal blocks, outermost first; a triangle within the last is not cut at all
};

// The sets with 256-bit vectors and more.
struct WideCuts {
  static constexpr Cuts solve(bool left, idx order, idx others) {
    if (order < 256) return {512, {256, 256, 256}};
    if (left) return order < 4096 ? Cuts{512, {128, 128, 128}} : Cuts{512, {512, 128, 128}};
    if (order < 512) return {512, {128, 128, 128}};
    if (order < 2048 || (order < 4096 && others < 200)) return {512, {128, 32, 32}};
    return {512, {512, 128, 128}};
  }
  static constexpr Cuts multiply(bool left) {
    return left ? Cuts{1000, {256, 128, 64}} : Cuts{1 << 30, {256, 64, 16}};
  }
};

}  // namespace
