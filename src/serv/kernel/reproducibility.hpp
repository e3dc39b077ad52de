#pragma once

namespace serv {

// What cbwr_get(1) answers. From Compatible on, a branch that fixes the results on every machine.
namespace Branch {
enum : int { Off = 1, Auto, Compatible, Sse2, Sse3, Ssse3, Sse41, Sse42, Avx, Avx2, Avx512Orq };
}

}  // namespace serv
