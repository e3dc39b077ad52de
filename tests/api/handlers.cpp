// Reports, messages and the handlers that a host installs at run time.
#include <gtest/gtest.h>

#include <climits>
#include <string>

#include "platform/platform.hpp"
#include "serv/services.hpp"

extern "C" void dgemv_(const char*, const int*, const int*, const double*, const double*, const int*,
                       const double*, const int*, const double*, double*, const int*);

namespace {

template <class Print>
std::string printed(Print print) {
  testing::internal::CaptureStdout();
  print();
  return testing::internal::GetCapturedStdout();
}

TEST(Reports, DefaultTexts) {
  struct Row {
    int code;
    const char* name;
    int length;
    const char* text;
  };
  for (const Row& r : std::initializer_list<Row>{
           {3, "DGEMM ", 6, "ERROR: Parameter 3 was incorrect on entry to DGEMM ."},
           {0, "DGEEVX", 5, "INTERNAL ERROR: Condition 0 detected in function DGEEV."},
           {-7, "X", 1, "INTERNAL ERROR: Condition 7 detected in function X."},
           {1000, "X", 9, "INTERNAL ERROR: Insufficient workspace available in function X."},
           {1001, "X", 1, "ERROR: Incompatible optional parameters on entry to X."},
           {1089, "X", -1, "INTERNAL ERROR: Not enough work memory in function "},
           {1212, "ABCDEFGHIJKLMNOPQRSTUVWXYZ", 26,
            "INTERNAL ERROR: Issue accessing coprocessor ABCDEFGHIJKLMNOPQRST."},
       })
    EXPECT_EQ(printed([&] { serv::default_xerbla(r.name, &r.code, r.length); }),
              "\nArvon JORV " + std::string(r.text) + "\n");
}

std::string last;
void first_handler(const char* name, const int* code, int length) {
  last = std::string(name, static_cast<std::size_t>(length)) + std::to_string(*code);
}
void second_handler(const char*, const int*, int) {}

TEST(Reports, InstalledHandlerGetsTheLibrarysOwn) {
  EXPECT_EQ(serv::set_xerbla(first_handler), serv::default_xerbla);
  serv::set_xerbla_interface(second_handler);
  EXPECT_EQ(serv::check_ptr(&last, "syrk"), 0);
  EXPECT_EQ(last, "");
  EXPECT_EQ(serv::check_ptr(nullptr, "syrk"), 1);
  EXPECT_EQ(last, "syrk1089");
  // Wrong arguments go to the chain of names.
  const int minus = -1, n = 2;
  const double x[4]{};
  double y[2]{};
  EXPECT_NE(printed([&] { dgemv_("N", &minus, &n, x, x, &n, x, &n, x, y, &n); }).find("DGEMV"),
            std::string::npos);
  EXPECT_EQ(last, "syrk1089");
  EXPECT_EQ(serv::set_xerbla(nullptr), first_handler);
  EXPECT_EQ(serv::set_xerbla(nullptr), serv::default_xerbla);
}

TEST(Messages, PrintsAndFormats) {
  EXPECT_EQ(printed([] { serv::print(0, 0, 0); }), "\n");
  EXPECT_EQ(printed([] { serv::format_print(0, "abc", 0); }), "");
  EXPECT_EQ(printed([] { serv::format_print(0, "%d%%", 1, 5); }), "5%");
  EXPECT_EQ(printed([] { serv::print(1, 1213, 1, 9); }),  // standard error, but not on Windows
            platform::windows ? "Arvon JORV ERROR: CPU 9 is not supported.\n" : "");
  EXPECT_STREQ(serv::get_msg(0, 0), "");
  EXPECT_STREQ(serv::get_msg(1213, 0), "Arvon JORV ERROR: CPU %d is not supported.");
  EXPECT_STREQ(serv::get_msg(1213, 1, 9), "Arvon JORV ERROR: CPU 9 is not supported.");
  for (const int unused : {1, 1405, 1406, -1, INT_MAX}) EXPECT_STREQ(serv::get_msg(unused, 0), "");
}

TEST(Messages, LongTextIsCutAndReported) {
  const std::string fits(511, 'x'), long_one(platform::windows ? 514 : 512, 'x');
  const auto print = [](const std::string& text) {
    return printed([&] { serv::format_print(0, "%s", 1, text.c_str()); });
  };
  EXPECT_EQ(print(fits), fits);
  EXPECT_EQ(print(long_one.substr(1)), fits);
  EXPECT_EQ(print(long_one), "\nJORV INTERNAL ERROR: message buffer overflow.\n       Lenght: " +
                                 std::string(platform::windows ? "513" : "512") + "   Buffer size: 512\n" +
                                 fits);
}

}  // namespace
