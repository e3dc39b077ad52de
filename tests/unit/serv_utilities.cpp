// The helpers for Fortran programs, and the clocks.
#include "serv/utilities.hpp"

#include <gtest/gtest.h>

#include <cfenv>
#include <chrono>
#include <cmath>
#include <limits>
#include <random>
#include <string>
#include <thread>

#include "support/processors.hpp"

namespace {

constexpr double Infinity = std::numeric_limits<double>::infinity(),
                 NaN = std::numeric_limits<double>::quiet_NaN();

TEST(Utilities, Strings) {
  EXPECT_TRUE(serv::lsame("a", "A"));
  EXPECT_TRUE(serv::lsame("Upper", "u"));
  EXPECT_FALSE(serv::lsame("[", "{"));
  const auto joined = [](int length, const char* a, const char* b) {
    std::string to(5, '.');
    serv::strcat2(to.data(), a, b, length, static_cast<int>(std::strlen(a)),
                  static_cast<int>(std::strlen(b)));
    return to;
  };
  EXPECT_EQ(joined(2, "L", "N"), "LN...");
  EXPECT_EQ(joined(4, "L", "N"), "LN  .");
  EXPECT_EQ(joined(1, "L", "N"), "L....");
  EXPECT_EQ(joined(3, "ABCDEF", "N"), "ABC..");
  std::string to(6, '.');
  serv::strcpy(to.data(), "ABCDEFG", 5, 2);
  EXPECT_EQ(to, "AB   .");
}

TEST(Utilities, Numbers) {
  const auto sign = [](double a, double b) { return serv::sign(&a, &b); };
  EXPECT_EQ(sign(3, -0.0), 3);
  EXPECT_EQ(sign(-3, NaN), 3);
  EXPECT_EQ(sign(3, -2), -3);
  EXPECT_EQ(sign(-3, -2), -3);
  EXPECT_TRUE(std::signbit(sign(-0.0, -2)));
  EXPECT_FALSE(std::signbit(sign(0.0, -2)));

  const auto power = [](double x, int n) { return serv::powi(&x, &n); };
  EXPECT_EQ(power(2, -3), 0.125);
  EXPECT_EQ(power(-3, 5), -243);
  EXPECT_EQ(power(0, 0), 1);
  EXPECT_EQ(power(0, -1), Infinity);
  EXPECT_EQ(power(2, std::numeric_limits<int>::min()), 0);
  std::feclearexcept(FE_OVERFLOW);
  EXPECT_EQ(power(1e200, 1), 1e200);
  EXPECT_FALSE(std::fetestexcept(FE_OVERFLOW));

  const auto truncated = [](double x) { return serv::truncated(&x); };
  EXPECT_EQ(truncated(-2.7), -2);
  EXPECT_EQ(truncated(3e10), std::numeric_limits<int>::min());
  EXPECT_EQ(truncated(NaN), std::numeric_limits<int>::min());

  for (const std::int64_t n : {std::int64_t{0}, std::int64_t{1} << 53, (std::int64_t{1} << 53) + 1,
                               (std::int64_t{1} << 62) + 1, std::numeric_limits<std::int64_t>::max()}) {
    const long double as_double = serv::int2d_ceil(&n), as_float = serv::int2f_ceil(&n);
    EXPECT_GE(as_double, n);
    EXPECT_LE(as_double, n * (1 + 0x1p-51L));
    EXPECT_GE(as_float, n);
    EXPECT_LE(as_float, n * (1 + 0x1p-22L));
  }
  const std::int64_t odd = (1 << 24) + 1, two_ties = (1 << 25) + 1;
  EXPECT_EQ(serv::int2f_ceil(&odd), (1 << 24) + 2);
  EXPECT_EQ(serv::int2f_ceil(&two_ties), (1 << 25) + 8);
}

TEST(Utilities, Modulus) {
  EXPECT_EQ(serv::hypot(3, 4), 5);
  EXPECT_EQ(serv::hypot(0.1, 0.1), 0x1.21a1851ff630bp-3);  // its own roundings, not the nearest number
  EXPECT_EQ(serv::hypot(0.2, 0.7), 0x1.74bddb3926320p-1);
  EXPECT_EQ(serv::hypot(NaN, -Infinity), Infinity);
  EXPECT_TRUE(std::isnan(serv::hypot(1, NaN)));
  EXPECT_EQ(serv::hypot(1e-310, 0), 1e-310);
  std::mt19937_64 random(1);
  std::uniform_real_distribution<double> fraction(-1, 1);
  for (int exponent = -1070; exponent <= 1023; ++exponent)
    for (const int lower : {0, 1, 2, 3, 10, 27, 56, 700}) {
      const double x = std::ldexp(fraction(random), exponent),
                   y = std::ldexp(fraction(random), exponent - lower);
      const long double exact = std::hypot(static_cast<long double>(x), static_cast<long double>(y));
      ASSERT_LE(std::fabs(serv::hypot(x, y) - exact), exact * 0x1p-52 + 0x1p-1074) << x << " " << y;
      ASSERT_EQ(serv::hypot(x, y), serv::hypot(y, x));
    }
}

TEST(Utilities, ComplexRoots) {
  const double most = std::numeric_limits<double>::max();
  for (const auto& [a, b] :
       {std::pair{3.0, 4.0}, {-3.0, 4.0}, {-3.0, -4.0}, {0.0, -2.0}, {-4.0, 0.0}, {1e-320, 0.0}}) {
    double x, y;
    serv::sqrt(&x, &y, a, b);
    EXPECT_GE(x, 0);
    EXPECT_NEAR(x * x - y * y, a, 1e-15);
    EXPECT_NEAR(2 * x * y, b, 1e-15);
  }
  double root[2];
  serv::sqrt(root, std::begin({-4.0, -0.0}));
  EXPECT_EQ(root[1], 2);  // minus zero is not below zero
  serv::sqrt(root, std::begin({most, most}));
  EXPECT_NEAR(root[0] / std::sqrt(most), 1.09868411346781, 1e-14);
  serv::sqrt(root, std::begin({0.0, 0x1p-1074}));
  EXPECT_DOUBLE_EQ(root[0], 0x1p-537 / std::sqrt(2));
}

TEST(Utilities, SharesOfARange) {
  const auto shares = [](std::int64_t n, std::int64_t threads, std::int64_t block) {
    std::string text;
    for (std::int64_t t = 0, count; t < threads; ++t) {
      text += std::to_string(serv::divbythreadsnb(&t, &threads, &n, &block, &count));
      text += "+" + std::to_string(count) + " ";
    }
    return text;
  };
  EXPECT_EQ(shares(10, 4, 1), "0+3 3+3 6+2 8+2 ");
  EXPECT_EQ(shares(2, 4, 1), "0+1 1+1 2+0 2+0 ");
  EXPECT_EQ(shares(11, 3, 2), "0+4 4+4 8+3 ");
  EXPECT_EQ(shares(11, 3, 0), "0+11 0+0 0+0 ");
  EXPECT_EQ(shares(11, 1, 2), "0+11 ");
}

TEST(Timers, TellTheTime) {
  const auto start = std::chrono::steady_clock::now();
  const double from = serv::dsecnd();
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  const double elapsed = serv::dsecnd() - from;
  const std::chrono::duration<double> outside = std::chrono::steady_clock::now() - start;
  EXPECT_GT(elapsed, 0.099);
  EXPECT_LT(elapsed, outside.count() * 1.01);
}

TEST(Timers, RatedFrequencyStandsInTheName) {
  const auto rated = [](const char* name_end) {
    Cpu cpu;
    std::strncpy(cpu.name_end, name_end, 16);
    const UseCpu use(cpu);
    return serv::get_max_cpu_frequency();
  };
  EXPECT_DOUBLE_EQ(rated("CPU @ 3.40GHz"), 3.4);
  EXPECT_DOUBLE_EQ(rated("abcdefghi2600MHz"), 2.6);
  for (const char* unusable : {"CPU @ 0.1GHz", "GHz", ""}) EXPECT_GT(rated(unusable), 0.1);  // from elsewhere
}

}  // namespace
