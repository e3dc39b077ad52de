// A call of a public LAPACK routine as data: each argument knows its value, its memory and a value that the
// routine must refuse. So one line describes a routine to every test that goes through all of them.
#pragma once

#include <dlfcn.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace lapack_call {

struct Argument {
  enum Kind { Letter, Integer, Real, Doubles, Integers, Work, IntegerWork, Info, Result, Truth } kind;
  double value = 0;
  std::optional<int> wrong{};
  long size = 0, rows = 0;
  bool is_length = false;  // of the work area before it: `value` is the least that will do
};

inline Argument letter(char value) { return {Argument::Letter, double(value), '?'}; }
inline Argument option(char value) { return {Argument::Letter, double(value)}; }  // any letter will do
inline Argument size(int value) { return {Argument::Integer, double(value), -1}; }
inline Argument ld(int rows) {
  const int least = std::max(1, rows);
  return {Argument::Integer, double(least), least - 1};
}
inline Argument number(int value) { return {Argument::Integer, double(value)}; }
inline Argument real(double value) { return {Argument::Real, value}; }
inline Argument positive(double value) { return {Argument::Real, value, -1}; }
inline Argument matrix(long rows, long columns) { return {Argument::Doubles, 0, {}, rows * columns, rows}; }
inline Argument vector(long n) { return matrix(n, 1); }
inline Argument pivots(long n) { return {Argument::Integers, 0, {}, n}; }
inline const Argument work{Argument::Work}, iwork{Argument::IntegerWork}, info{Argument::Info},
    result{Argument::Result}, truth{Argument::Truth};  // the last two: what a function returns
inline Argument length(int least) { return {Argument::Integer, double(least), least - 1, 0, 0, true}; }
inline Argument scratch(long n) { return {Argument::Work, 0, {}, n}; }  // work areas without a length
inline Argument iscratch(long n) { return {Argument::IntegerWork, 0, {}, n}; }

inline void* symbol(const std::string& name) { return dlsym(RTLD_DEFAULT, name.c_str()); }

// The arguments in memory, every array exactly as long as it must be.
template <class Int>
class Call {
 public:
  Call(void* routine, std::vector<Argument> arguments)
      : routine_(routine), arguments_(std::move(arguments)) {}

  // Replaces the value of argument i, counted from 1.
  Call& with(std::size_t i, double value) {
    arguments_[i - 1].value = value;
    return *this;
  }

  // Returns INFO, or 0 where there is none.
  int operator()() {
    fill();
    void* p[32]{};
    for (std::size_t i = 0; i < arguments_.size(); ++i)
      p[i] = doubles_[i].empty() ? static_cast<void*>(integers_[i].data()) : doubles_[i].data();
    const auto run = [&]<class R, std::size_t... I>(R, std::index_sequence<I...>) {
      // Who takes fewer arguments does not see the rest.
      return reinterpret_cast<R (*)(std::decay_t<decltype(p[I])>...)>(routine_)(p[I]...);
    };
    const auto all = std::make_index_sequence<32>();
    if (arguments_.back().kind == Argument::Result) doubles_.back() = {run(0.0, all)};
    else returned_ = run(Int{}, all);
    if (arguments_.back().kind == Argument::Truth) integers_.back() = {returned_};
    return has_info() ? int(integers_.back()[0]) : 0;
  }
  Int returned() const { return returned_; }
  bool has_info() const { return arguments_.back().kind == Argument::Info; }

  // The first element of argument i.
  double first(std::size_t i) const {
    return doubles_[i - 1].empty() ? double(integers_[i - 1].at(0)) : doubles_[i - 1][0];
  }

  // What the last call left in everything but work areas, their lengths and INFO, and what it found there.
  std::vector<double> results() const {
    std::vector<double> all;
    for (std::size_t i = 0; i < arguments_.size(); ++i) {
      const Argument& a = arguments_[i];
      if (a.kind == Argument::Work || a.kind == Argument::IntegerWork || a.kind == Argument::Info ||
          a.is_length)
        continue;
      all.insert(all.end(), doubles_[i].begin(), doubles_[i].end());
      all.insert(all.end(), integers_[i].begin(), integers_[i].end());
    }
    return all;
  }
  std::vector<double> untouched() const {
    Call fresh = *this;
    fresh.fill();
    return fresh.results();
  }
  explicit operator bool() const { return routine_; }

 private:
  void fill() {
    const std::size_t n = arguments_.size();
    doubles_.assign(n, {});
    integers_.assign(n, {});
    for (std::size_t i = 0; i < n; ++i) {
      const Argument& a = arguments_[i];
      const bool has_length = i + 1 < n && arguments_[i + 1].is_length;
      const long size = has_length ? std::max(1L, long(arguments_[i + 1].value)) : a.size;
      std::vector<double> doubles;
      std::vector<Int> integers;
      switch (a.kind) {
        case Argument::Letter:  // its first byte
        case Argument::Integer: integers = {Int(a.value)}; break;
        case Argument::Info: integers = {12345}; break;
        case Argument::Real: doubles = {a.value}; break;
        case Argument::Result:
        case Argument::Truth: break;
        case Argument::Work: doubles.assign(size, 0); break;
        case Argument::Integers:
        case Argument::IntegerWork:
          for (int k = 1; k <= size; ++k) integers.push_back(k);
          break;
        case Argument::Doubles:  // symmetric, positive definite, and good as triangular factors too
          for (long k = 0; k < size; ++k) {
            const long row = k % a.rows, column = k / a.rows;
            doubles.push_back(1.0 / double(1 + std::abs(row - column)) + (row == column ? 4 : 0));
          }
      }
      doubles_[i] = doubles;  // a copy has no room to spare
      integers_[i] = integers;
    }
  }

  void* routine_;
  std::vector<Argument> arguments_;
  std::vector<std::vector<double>> doubles_;
  std::vector<std::vector<Int>> integers_;
  Int returned_ = 0;
};

struct Routine {
  std::string name;
  std::vector<Argument> (*arguments)(int n);

  Call<std::int32_t> call(int n) const { return {symbol(name + "_"), arguments(n)}; }
  // Of a form with 64-bit integers, such as jorv_lapack_<name>.
  Call<std::int64_t> call(int n, const std::string& prefix) const {
    return {symbol(prefix + name), arguments(n)};
  }
};

}  // namespace lapack_call
