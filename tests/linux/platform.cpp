// The message catalogs of Linux, and its description of the machine.
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>

#include "platform/linux/processors.hpp"
#include "serv/services.hpp"
#include "support/child_rows.hpp"

namespace {

TEST(Linux, Language) {
  const auto after_a_message = [] {
    serv::get_msg(6, 0);
    const char* language = std::getenv("LANG");
    return language ? Answers(language, language + std::strlen(language)) : Answers{-1};
  };
  check({
      {{"LANG=xy.UTF-8"}, after_a_message, {'x', 'y'}},  // as catalogs are named
      {{"LANG=xy"}, after_a_message, {'x', 'y'}},
      {{}, after_a_message, {-1}},
  });
}

TEST(Linux, CatalogTranslates) {
  std::string folder = testing::TempDir() + "catalogXXXXXX";
  ASSERT_TRUE(mkdtemp(folder.data()));
  const std::string catalog = folder + "/xy.jorv_msg.cat";
  std::FILE* source = popen(("gencat -o '" + catalog + "' -").c_str(), "w");
  std::fputs("$set 1\n6 Nummer %d in %s\n7 %s %s\n", source);
  ASSERT_EQ(pclose(source), 0);
  const auto first_letters = [] {
    return Answers{*serv::get_msg(6, 2, 1, "X"), *serv::get_msg(7, 2, 1, "X"), *serv::get_msg(8, 1, "X")};
  };
  const std::string path = "NLSPATH=" + folder + "/%L.%N";
  check({
      {{path, "LANG=xy.UTF-8"}, first_letters, {'N', 'A', 'A'}},  // translated; other values; missing
      {{path, "LANG=yz"}, first_letters, {'A', 'A', 'A'}},
  });
  std::filesystem::remove_all(folder);
}

TEST(Linux, MachineFromItsDescription) {
  const auto read = [](int processors, const char* siblings) {
    std::string text;
    for (int i = 0; i < processors; ++i)
      text += "processor\t: " + std::to_string(i) + "\nphysical id\t: " + std::to_string(i % 2) +
              "\nsiblings\t: " + siblings + "\nflags without a colon\ncpu cores\t: 8\n\n";
    std::FILE* file = fmemopen(text.data(), text.size(), "r");
    const platform::Cores cores = platform::read_cpuinfo(file);
    std::fclose(file);
    return Answers{cores.logical, cores.physical, cores.packages};
  };
  EXPECT_EQ(read(32, "16"), (Answers{32, 16, 2}));
  EXPECT_EQ(read(32, "8"), (Answers{0, 0, 0}));  // contradicts itself
}

}  // namespace
