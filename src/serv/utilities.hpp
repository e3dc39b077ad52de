// Small helpers that the library exports for programs that call it the Fortran way: arguments by address.
#pragma once

#include <cstdint>

#include "base/export.hpp"

namespace serv {

using std::int32_t;
using std::int64_t;
using std::uint64_t;

// --- strings of fixed length, padded with blanks (jorv_support) ---
int64_t lsame(const char* a, const char* b) API("jorv_serv_lsame");  // the same letter, whatever its case
void strcpy(char* to, const char* from, int32_t to_length, int32_t from_length) API("jorv_serv_strcpy");
void strcat2(char* to, const char* a, const char* b, int32_t to_length, int32_t a_length, int32_t b_length)
    API("jorv_serv_strcat2");

// --- numbers (jorv_support) ---
double sign(const double* a, const double* b) API("jorv_serv_d_sign");  // |a| with the sign of b
float sign(const float* a, const float* b) API("jorv_serv_s_sign");
double powi(const double* x, const int32_t* n) API("jorv_serv_d_powi");
float powi(const float* x, const int32_t* n) API("jorv_serv_s_powi");
int32_t truncated(const double* x) API("jorv_serv_d_int");
int32_t truncated(const float* x) API("jorv_serv_s_int");
float cosine(const float* x) API("jorv_serv_s_cos");
// A workspace size as a number that never reads back smaller.
double int2d_ceil(const int64_t* n) API("jorv_serv_int2d_ceil");
float int2f_ceil(const int64_t* n) API("jorv_serv_int2f_ceil");

// --- this thread's share of 0 ... n-1, in whole blocks: its first item, and how many ---
int64_t divbythreads(const int64_t* thread, const int64_t* threads, const int64_t* n, int64_t* count)
    API("jorv_serv_divbythreads");
int64_t divbythreadsnb(const int64_t* thread, const int64_t* threads, const int64_t* n, const int64_t* block,
                       int64_t* count) API("jorv_serv_divbythreadsnb");

// --- complex numbers: real part, imaginary part (libm_abs_sqrt) ---
double hypot(double x, double y) API("jorv_serv_hypot");
double abs(const double* z) API("jorv_serv_z_abs");
float abs(const float* z) API("jorv_serv_c_abs");
void sqrt(double* real, double* imaginary, double a, double b) API("jorv_serv_sqrt");
void sqrt(double* root, const double* z) API("jorv_serv_z_sqrt");
void sqrt(float* root, const float* z) API("jorv_serv_c_sqrt");

// --- time (timers): seconds, and frequencies in GHz ---
void get_cpu_clocks(uint64_t* ticks) API("jorv_serv_get_cpu_clocks");
double get_clocks_frequency() API("jorv_serv_get_clocks_frequency");  // of those ticks
double dsecnd() API("jorv_serv_dsecnd");                              // only differences mean something
float second() API("jorv_serv_second");
double get_max_cpu_frequency() API("jorv_serv_get_max_cpu_frequency");  // the rated one
double get_cpu_frequency() API("jorv_serv_get_cpu_frequency");          // measured now
void set_cpu_frequency() API("jorv_serv_set_cpu_frequency");            // accepted, without effect
int32_t fixedloop(int32_t count) API("fixedloop");                      // a chain of `count` decrements

}  // namespace serv
