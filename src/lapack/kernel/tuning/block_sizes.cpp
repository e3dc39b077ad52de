// Promised: the block sizes of the blocked routines. Work areas and reports follow them.
#include <bit>

#include "lapack/kernel/tuning/query.hpp"
#include "lapack/kernel/tuning/tuning.hpp"

namespace lapack::tuning {
namespace {

idx getrf_many_threads(const Query& q) {
  const idx n = q.n2, threads = q.n3;
  const Processor& cpu = q.cpu;
  if (cpu.path >= Code::Brak3 && n > 1500) {
    if (threads <= 12)
      return by(n, {{2500, 48}, {3500, 80}, {4500, 96}, {7500, 120}, {9500, 160}, {19000, 200}, {35000, 360}},
                480);
    if (threads <= 16)
      return by(n, {{2500, 24}, {3500, 32}, {4500, 64}, {5500, 80}, {11000, 112}, {27500, 192}}, 240);
    if (threads <= 24)
      return by(n,
                {{2500, 24},
                 {3500, 32},
                 {4500, 64},
                 {5500, 80},
                 {9500, 96},
                 {11000, 128},
                 {22500, 160},
                 {27500, 192}},
                240);
    if (cpu.cores > 8 && cpu.path == Code::Brak3 && cpu.any_order)
      return by(n,
                {{2500, 24},
                 {3500, 32},
                 {4500, 48},
                 {5500, 64},
                 {8500, 80},
                 {11000, 96},
                 {17500, 128},
                 {22500, 160},
                 {27500, 192}},
                240);
    return by(n,
              {{2500, 16},
               {4500, round_down(idx(0.011f * float(n)), 8)},
               {5500, round_down(idx(0.01441f * float(n)), 8)},
               {6500, 80},
               {7500, 32},
               {11500, 112},
               {14000, 136},
               {16000, 168},
               {22500, 160},
               {27000, 192}},
              240);
  }
  if (!(cpu.path == Code::Def && cpu.family_10h && n > 1500 && cpu.any_order))
    return by(
        n,
        {{1500, 16}, {2500, 24}, {3500, 32}, {4500, 96}, {5500, 120}, {6500, 140}, {8500, 128}, {20000, 200}},
        q.precision == 'Z'   ? 200
        : q.precision == 'C' ? 240
                             : by(n, {{35000, 240}}, 300));
  if (cpu.cores == 12)
    return by(n,
              {{3000, 32},
               {5000, 48},
               {8000, 64},
               {12000, 80},
               {18000, 112},
               {24000, 128},
               {31500, 160},
               {33000, 200},
               {37000, 232}},
              256);
  return by(n, {{2500, 64}, {3500, 80}, {4500, 120}, {5500, 140}, {6500, 160}, {8500, 200}}, 256);
}

idx getrf_few_threads(const Query& q) {
  const idx n = q.n2, threads = q.n3;
  const Processor& cpu = q.cpu;
  if (threads >= 5) {
    if (cpu.path == Code::Def && cpu.family_10h && cpu.any_order)
      return by(n, {{700, 16}, {1700, 24}, {2400, 80}, {4000, 160}, {10000, 180}}, 200);
    switch (q.precision) {
      case 'D':
        return by(n, {{700, 16}, {1700, 24}, {2400, 80}, {2800, 128}, {10000, 200}},
                  cpu.path == Code::Brak && cpu.sse41 && cpu.any_order && cpu.small_l2 ? 200 : 400);
      case 'S': return by(n, {{1100, 16}, {2000, 32}, {3600, 64}, {4000, 128}, {9000, 200}}, 400);
      case 'C': return by(n, {{1000, 16}, {2100, 32}}, 128);
      default: return by(n, {{1500, 16}, {1800, 64}, {10000, 128}}, 200);
    }
  }
  if (cpu.path >= Code::Avx) return by(n, {{1500, 40}, {3500, 120}, {5500, 200}, {16500, 320}}, 400);
  switch (q.precision) {
    case 'D': return by(n, {{900, 24}, {3100, 64}}, 200);
    case 'S': return by(n, {{1100, 24}, {4000, 64}, {6000, 200}}, 400);
    case 'C': return by(n, {{1300, 32}}, 128);
    default: return by(n, {{900, 24}}, 128);
  }
}

// n1 rows, n2 columns, n3 threads; the option tells the two sequential algorithms apart.
idx getrf(const Query& q) {
  const idx n = q.n2, threads = q.n3;
  const Processor& cpu = q.cpu;
  if (cpu.path == Code::Avx2 && threads > 1 && cpu.any_order)
    return by(n, {{1200, 64}, {2499, 128}, {3500, 232}, {5500, 240}, {8500, 224}, {17500, 240}}, 360);
  if (cpu.path == Code::Avx && cpu.any_order) {
    if (cpu.cores > 8 && threads > 12)
      return by(n, {{1000, 16}, {2000, 24}, {4000, 64}, {5000, 80}, {7000, 112}, {10000, 144}, {20000, 240}},
                256);
    if (cpu.cores > 8 && threads >= 2) return by(n, {{1000, 16}, {2000, 32}, {8000, 112}}, 256);
    if (cpu.cores == 8 && threads > 8)
      return by(n, {{1000, 16}, {2000, 24}, {4000, 64}, {5000, 80}, {10000, 112}}, 368);
  }
  if (threads > 8) return getrf_many_threads(q);
  if (threads >= 2) return getrf_few_threads(q);
  if (q.precision != 'D') return 64;
  if (q.option == 'P') return by(n, {{8, 1}, {32, 8}, {128, 32}}, 128);
  if (q.option == 'S')  // the largest power of two below n
    return n <= 128 ? by(n, {{8, 1}, {32, 8}}, 32)
                    : min(idx(std::bit_floor(static_cast<std::size_t>(n - 1))), 32768);
  return 1;
}

idx geqrf(const Query& q) {
  const idx m = q.n1, n = q.n2, threads = q.n3;
  if (threads <= 0)
    return q.option == 'P' ? by(n, {{200, 8}, {400, 16}, {550, 32}, {800, 48}, {1350, 64}}, 96)
                           : by(n, {{300, 16}, {350, 24}, {800, 48}, {1150, 64}, {3400, 96}}, 128);
  if (q.option == 'B') return 2;
  const double columns = double(n);
  const idx shared = n <= 150 ? 8
                     : threads <= 16
                         ? idx(double(32 / threads + 8) + (0.076 / double(threads) + 0.012) * columns)
                         : idx(0.006649 * columns + 3.7);
  const bool flat = n > 10 * m && m <= 250;
  const idx block = flat ? idx(0.0018 * columns + 32) : max(min(shared, m / 4), 8);
  return min(min(round_down(block, 8), 160), min(m, n));
}

idx general(const Query& q) {
  switch (q.operation) {
    case "TRF"_w: return getrf(q);
    case "QRF"_w: return geqrf(q);
    case "RQF"_w:
    case "LQF"_w:
    case "QLF"_w:
    case "HRD"_w: return 32;
    case "BRD"_w: return q.real() ? 16 : by(q.n2, {{127, 128}, {2499, 8}, {4000, 16}}, 32);
    case "TRI"_w: return 64;
  }
  return 1;
}

// n1 order, n2 threads; n3 may be a CholeskyAsk.
idx potrf(const Query& q) {
  const idx n = q.n1, threads = q.n2;
  const idx block =
      threads <= 1
          ? by(n,
               {{128, 128},
                {450, 24},
                {700, 32},
                {900, 56},
                {1050, 96},
                {1400, 128},
                {1800, 192},
                {2000, 256},
                {3000, 384}},
               512)
          : by(n,
               {{199, 24}, {399, 32}, {749, 40}, {1299, 48}, {1849, 56}, {2999, 64}, {6999, 80}, {15999, 96}},
               224);
  if (q.n3 == TaskSize) return n <= 1949 || threads <= 1 ? n : max(8, n / ((threads + 1) * block));
  if (q.n3 == WidestGroup) return q.cpu.path >= Code::Brak3 || threads <= 8 ? n : 384;
  return block;
}

// The first stage of the reduction to tridiagonal form, full to band.
idx syrdb(const Query& q) {
  const idx n = q.n1, threads = q.n2;
  const bool twice = q.precision == 'D';
  if (q.option_is('N')) {
    if (q.cpu.path < Code::Avx || threads <= 1) return twice && threads >= 2 ? by(n, {{2949, 40}}, 64) : 40;
    if (q.n3 > 0) return by(n, {{14999, 64}}, 96);
    return twice ? by(n, {{3999, 24}, {5999, 56}, {9999, 64}, {12999, 96}}, 128)
                 : by(n, {{4999, 48}, {9999, 64}, {12999, 96}}, 128);
  }
  if (twice)
    return by(
        n, {{511, threads == 1 ? 40 : 64}, {3999, 64}, {7999, 96}, {11999, 128}, {15999, 160}, {19999, 192}},
        224);
  return by(n, {{1023, 40}, {5999, threads >= 5 ? 96 : 128}, {11999, threads >= 5 ? 128 : 192}, {19999, 192}},
            224);
}

// Solves with an indefinite factorization, full and packed.
idx indefinite_solve(const Query& q) {
  const idx block = by(q.n1, {{2499, 64}, {4999, 32}}, 16);
  return q.precision == 'S' ? 2 * block : q.precision == 'Z' ? block / 2 : block;
}

idx symmetric(const Query& q) {
  const idx n = q.n1, threads = q.n2;
  switch (q.operation) {
    case "TRF"_w: return 64;
    case "TRS"_w: return indefinite_solve(q);
  }
  if (!q.real()) return 1;
  switch (q.operation) {
    case "TRD"_w:
      if (q.precision == 'S') return threads >= 2 ? 12 : by(n, {{1399, 20}}, 24);
      if (threads >= 2) return by(n, {{1699, 12}}, 16);
      return by(n, {{q.option_is('U') ? 1549 : 1099, 24}}, 32);
    case "RDB"_w: return syrdb(q);
    case "GST"_w:
      return ilaenv_sygst(BlockSize, q.precision == 'S' ? "SSYGST" : "DSYGST", q.option, n, q.n2, q.n3, -1);
  }
  return 1;
}

idx hermitian(const Query& q) {
  const idx n = q.n1, threads = q.n2;
  if (q.real()) return 1;
  const bool twice = q.precision == 'Z';
  switch (q.operation) {
    case "TRF"_w: return 64;
    case "TRS"_w: return indefinite_solve(q);
    case "TRD"_w:
      if (threads >= 2) return twice ? by(n, {{q.option_is('U') ? 1549 : 1399, 12}}, 16) : 12;
      return twice ? by(n, {{399, 20}, {999, 24}}, q.option_is('U') ? 32 : 40) : by(n, {{749, 24}}, 40);
    case "RDB"_w: return twice ? 40 : by(n, {{threads <= 1 ? 2349 : 2799, 40}}, 64);
    case "GST"_w: return ilaenv_sygst(BlockSize, twice ? "ZHEGST" : "CHEGST", q.option, n, q.n2, q.n3, -1);
  }
  return 1;
}

idx orthogonal(const Query& q) {
  if (!q.real() || !is_orthogonal_operation(q)) return 1;
  const Processor& cpu = q.cpu;
  if (q.kind() == 'G' && q.precision == 'D' && q.n3 >= 10000 && cpu.cores == 8 && cpu.path == Code::Avx &&
      cpu.any_order)
    return 256;
  if (q.n1 <= 64 || q.n2 <= 64) return 16;
  return by(q.n1 * q.n2, {{255999, 32}, {1499999, 64}}, 128);
}

idx unitary(const Query& q) {
  if (q.real() || !is_orthogonal_operation(q)) return 1;
  const Processor& cpu = q.cpu;
  const bool twice = q.precision == 'Z';
  if (q.kind() == 'M' || !cpu.any_order) return 32;
  if (cpu.cores == 8 && cpu.path == Code::Avx)
    return twice ? by(q.n3, {{1499, 32}, {2500, 64}, {5500, 96}, {9000, 128}}, 208)
                 : by(q.n3, {{1499, 32}, {3500, 64}, {10000, 96}, {12000, 176}}, 240);
  if (cpu.cores > 8 && cpu.path == Code::Brak3)
    return twice ? by(q.n3, {{1999, 32}, {2500, 40}, {5000, 80}, {15000, 160}}, 240)
                 : by(q.n3, {{3999, 32}, {6000, 80}}, 160);
  return 32;
}

// Solves with a banded factor: n1 order, n2 right-hand sides, n3 threads.
idx band_solve(const Query& q) {
  const idx columns = q.n2, threads = q.n3;
  const bool pays =
      (columns >= 12 && threads >= 8) || (q.n1 * columns > 131072 && threads >= 3 && threads <= 7);
  if (!pays) return 1;
  const idx cap = q.matrix != "PB"_w && min(threads, 128) * q.n1 > 768000 ? 64 : 128;
  return columns >= cap ? cap : round_down(columns, 4);
}

idx band(const Query& q) {
  switch (q.operation) {
    case "TRF"_w:
      if (q.matrix == "GB"_w) return q.n4 <= 64 ? 1 : 32;
      if (q.matrix == "PB"_w) return q.n2 <= 64 ? 1 : 32;
      return 1;
    case "TRS"_w: return band_solve(q);
  }
  return 1;
}

idx auxiliary(const Query& q) {
  switch (q.operation) {
    case "BRD"_w:
      return q.n1 * q.n2 <= (q.precision == 'S' ? 512000 : q.precision == 'Z' ? 128000 : 256000) ? q.n1 : 32;
    case "TRD"_w:
    case "QPS"_w: return 32;
    case "QRF"_w: return q.n1 <= 350 ? q.n2 : 16;
    case "UUM"_w: return by(q.n1, {{128, 32}, {4500, 64}}, 128);
    case "RFT"_w: return q.n2 <= 64 ? 16 : by(q.n1, {{14999, 32}}, 16);
  }
  return 1;
}

// The QR iterations of tridiagonal and bidiagonal matrices.
idx qr_iteration(const Query& q) {
  if (q.target() != "QR"_w) return 1;
  return q.n2 == 1 ? by(q.n1, {{230, 6}, {300, 56}, {390, 80}, {630, 120}, {1800, 160}, {5200, 200}}, 280)
                   : by(q.n1, {{210, 6}, {330, 56}, {560, 80}, {1200, 120}, {2400, 160}}, 200);
}

// Blocks near `wanted` that give each thread the same number of them.
idx even_blocks(idx n, idx wanted, idx threads) {
  const auto quotient = [](idx a, idx b) { return (a + b - 1) / b; };
  threads = max(threads, 1);
  return max(16, quotient(n, threads * max(1, quotient(n, wanted * threads))));
}

idx packed(const Query& q) {
  const idx n = q.n1, doubled = q.single() ? 2 : 1;
  const bool memory = q.option == 'M';
  switch (q.matrix) {
    case "PP"_w:
      if (q.operation == "TRF"_w) {
        const idx block = memory ? (n <= 3000 ? 64 : even_blocks(n, 200, q.n2)) : q.n2 >= 2 ? 64 : 128;
        return min(n, doubled * block);
      }
      if (q.operation == "TRS"_w) return min(n, even_blocks(q.n2, doubled * (memory ? 200 : 48), q.n3));
      return 1;
    case "SP"_w:
    case "HP"_w:
      if (q.operation == "TRF"_w) return doubled * (n <= 1999 || q.n2 <= 1 ? 64 : 128);
      if (q.operation == "TRS"_w) return indefinite_solve(q);
      return q.operation == "TRD"_w ? 32 : 1;
    case "TP"_w: return q.operation == "TRS"_w ? min(n, 256 * doubled) : 1;
    default: return q.operation == "MTR"_w ? 128 : 1;
  }
}

}  // namespace

idx block_size(const Query& q) {
  switch (q.matrix) {
    case "GE"_w: return general(q);
    case "PO"_w: return q.operation == "TRF"_w ? potrf(q) : 1;
    case "SY"_w: return symmetric(q);
    case "HE"_w: return hermitian(q);
    case "OR"_w: return orthogonal(q);
    case "UN"_w: return unitary(q);
    case "GB"_w:
    case "PB"_w:
    case "TB"_w: return band(q);
    case "TR"_w: return q.operation == "TRI"_w ? 64 : 1;
    case "LA"_w: return auxiliary(q);
    case "ST"_w:
    case "BD"_w: return qr_iteration(q);
    case "PP"_w:
    case "SP"_w:
    case "HP"_w:
    case "TP"_w:
    case "OP"_w:
    case "UP"_w: return packed(q);
    case "PT"_w:
    case "GT"_w: return q.operation == "TRS"_w ? q.n2 : 1;  // all right-hand sides at once
    case "HG"_w: return q.operation == "EQZ"_w ? 48 : 1;
    case "GG"_w: return q.operation == "HRD"_w ? 128 : 1;
  }
  return 1;
}

}  // namespace lapack::tuning
