// Where the sets cut a triangle.
#pragma once

#include "base/views.hpp"

namespace {

struct Cuts {
  static constexpr int levels = 3;
  idx others;         // right-hand sides taken together
  idx block[levels];  // diagonal blocks, outermost first; a triangle within the last is not cut at all
};
// Which triangle: A from the left, its upper half, transposed; its order; the number of right-hand sides.
struct TriShape {
  bool left, upper, transposed;
  idx order, others;
};

// SSE2 and SSE3.
struct OldCuts {
  static constexpr Cuts solve(const TriShape& s) {
    if (!s.left) return {1024, {256, 128, 64}};
    if (s.transposed) return {1024, {s.upper ? 256 : 512, s.upper ? 128 : 256, 64}};
    return {512, {1024, 256, s.upper ? 64 : 128}};
  }
  static constexpr Cuts multiply(const TriShape& s) {
    if (!s.left) return {1024, {128, 64, s.transposed ? 16 : 8}};
    if (!s.transposed) return {2048, {256, 128, 128}};
    return {1024, {s.upper ? 256 : 512, s.upper ? 128 : 64, 64}};
  }
};

// Vectors of 256 bits and more; SSSE3 and SSE4.2 multiply like them.
struct WideCuts {
  static constexpr Cuts solve(const TriShape& s) {
    if (s.order < 256) return {512, {256, 256, 256}};
    if (s.order < (s.left ? 4096 : 512)) return {512, {128, 128, 128}};
    if (s.order < 2048 || (s.order < 4096 && s.others < 200)) return {512, {128, 32, 32}};
    return {512, {512, 128, 128}};
  }
  static constexpr Cuts multiply(const TriShape& s) {
    return s.left ? Cuts{1000, {256, 128, 64}} : Cuts{s.others, {256, 64, 16}};
  }
};

// SSSE3 and SSE4.2.
struct MiddleCuts : WideCuts {
  static constexpr Cuts solve(const TriShape& s) {
    return {s.left ? 1000 : 512, {s.left || s.order < 2000 ? 128 : 256, 32, 32}};
  }
};

}  // namespace
