// Tables of questions to fresh processes, with the answers that they must give.
#pragma once

#include <gtest/gtest.h>

#include "support/system.hpp"

using Answers = std::vector<int>;
using Environment = std::vector<std::string>;

struct Row {
  Environment environment;
  Answers (*ask)();
  Answers expected;
};

inline void check(std::initializer_list<Row> rows) {
  int number = 0;
  for (const Row& row : rows) {
    ++number;
    EXPECT_EQ(in_child(row.environment, row.ask), row.expected)
        << "row " << number << ": " << testing::PrintToString(row.environment);
  }
}
