// A host program that defines one name of each chain of handlers, ERROR_LINK and PROGRESS_LINK, and so gets
// every call. A definition lasts for the whole program, so each name has its own.
#include <gtest/gtest.h>

#include <string>

#include "serv/services.hpp"

extern "C" void dgemm_(const char*, const char*, const int*, const int*, const int*, const double*,
                       const double*, const int*, const double*, const int*, const double*, double*,
                       const int*);

static std::string reported;

extern "C" void ERROR_LINK(const char* name, const int* code, int length) {
  reported += std::string(name, static_cast<std::size_t>(length)) + std::to_string(*code);
}
extern "C" int PROGRESS_LINK(const int* thread, const int* step, const char*, int) { return *thread + *step; }

TEST(HostThatDefinesALink, GetsEveryReport) {
  const int minus = -1, n = 2;
  const double x[4]{};
  double c[4]{};
  testing::internal::CaptureStdout();
  dgemm_("N", "N", &minus, &n, &n, x, x, &n, x, &n, x, c, &n);
  serv::set_xerbla_interface(cdecl_xerbla);
  EXPECT_EQ(serv::check_ptr(nullptr, "syrk"), 1);
  EXPECT_EQ(reported, "DGEMM 3syrk1089");
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "");

  const int thread = 2, step = 40;
  EXPECT_EQ(serv::progress(&thread, &step, "DGETRF", 6), 0);
  serv::set_progress_interface(cdecl_progress);
  EXPECT_EQ(serv::progress(&thread, &step, "DGETRF", 6), 42);
}
