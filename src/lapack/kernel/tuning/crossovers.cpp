// Promised: where a blocked or threaded algorithm begins.
#include <cmath>

#include "lapack/kernel/tuning/query.hpp"

namespace lapack::tuning {
namespace {

// n1 rows, n2 columns, n3 threads.
idx general(const Query& q) {
  const idx m = q.n1, n = q.n2, threads = q.n3;
  switch (q.operation) {
    case "TRF"_w: {
      const bool old = q.cpu.path == Code::Def && q.cpu.family_10h && q.cpu.any_order;
      return threads == 8 && !old && q.precision == 'D' && n > 2800 ? 4000 : 64;
    }
    case "QRF"_w:
      if (threads >= 1) return m + n < 200 ? m + n : 0;
      if (q.option == '2')
        return q.single() ? by(m, {{300, 128}, {400, 96}, {800, 80}, {2000, 64}}, 48)
                          : by(m, {{200, 128}, {400, 80}, {800, 56}, {2000, 48}}, 40);
      if (n <= 8) return 128;
      if (q.precision == 'S') return m <= 4000 && std::int64_t{m} * n <= 25000 ? 256 : 8;
      return m <= 4000 && std::int64_t{m} * n <= 12500 ? 128 : 8;
    case "RQF"_w:
    case "LQF"_w:
    case "QLF"_w:
    case "HRD"_w:
    case "BRD"_w: return 32;
  }
  return 0;
}

// Order from which the two-stage reduction finds eigenvalues faster. More threads help it less than in
// proportion; the factors are single-precision constants.
idx two_stage(double threads, double work, float factor, double offset) {
  return idx(std::sqrt(threads * work) * double(factor) - offset);
}

idx symmetric(const Query& q) {
  const idx threads = q.n2;
  const bool twice = q.precision == 'D';
  if (!q.real()) return 0;
  switch (q.operation) {
    case "TRD"_w:
      if (q.n1 == -1) return 32;
      return threads > 1 ? (twice ? 500 : 600) : (twice ? 200 : 250);
    case "TD2"_w: return twice ? 80 : 100;
    case "TRF"_w: return 100;
    case "EVR"_w: return q.option_is('N') ? 6144 : 100000;
  }
  if (q.operation >> 8 != "EV"_w) return 0;
  if (!q.option_is('N')) return twice ? 7800 : 12000;
  const idx order = threads < 2 ? (twice ? 1100 : 1562)
                    : twice     ? two_stage(double(threads), 4e6, 0.6f, 500)
                                : two_stage(double(threads), 8e6, 0.6f, 700);
  return q.cpu.path >= Code::Avx ? order + 1600 : order;
}

idx hermitian(const Query& q) {
  const idx n = q.n1, threads = q.n2;
  const bool twice = q.precision == 'Z', upper = q.option_is('U');
  if (q.real()) return 0;
  switch (q.operation) {
    case "TRD"_w:
      if (n == -1) return 32;
      if (threads > 1) return twice ? by(n, {{upper ? 1549 : 1399, 150}}, 100) : 300;
      return twice ? by(n, {{399, 50}, {999, 100}}, upper ? 150 : 100) : by(n, {{749, 150}}, 200);
    case "TD2"_w: return twice ? by(n, {{upper ? 1549 : 1399, 60}}, 80) : 60;
  }
  if (q.operation >> 8 != "EV"_w) return 0;
  if (!q.option_is('N')) return 1000000;
  if (threads < 2) return twice ? 781 : 1100;
  return twice ? two_stage(double(threads), 8e6, 0.3f, 350) : two_stage(double(threads), 4e6, 0.6f, 500);
}

idx auxiliary(const Query& q) {
  switch (q.operation) {
    case "TRD"_w: return 100000;
    case "BRD"_w: return q.real() ? 250 : 32;
    case "SET"_w: return 100;
    case "EH2"_w: return q.precision == 'D' ? 512 : 1024;
  }
  return 0;
}

// Solves with the factors of diagonally dominant tridiagonal matrices.
idx dominant_solve(const Query& q) {
  if (q.cpu.path >= Code::Brak3) return by(q.n1, {{299, 60}, {699, 30}}, 10);
  if (q.cpu.path >= Code::Tolv)
    return by(q.n1,
              {{399, 2500}, {799, 1900}, {999, 1500}, {1499, 1000}, {2499, 700}, {3499, 500}, {3999, 100}},
              300);
  return by(q.n1, {{99, 3000}, {299, 1900}, {499, 1300}, {1499, 900}, {2499, 500}, {3999, 300}}, 100);
}

}  // namespace

idx crossover(const Query& q) {
  const std::uint32_t operation = q.operation;
  switch (q.matrix) {
    case "GE"_w: return general(q);
    case "PO"_w: return 128;
    case "SY"_w: return symmetric(q);
    case "HE"_w: return hermitian(q);
    case "OR"_w: return q.real() && q.kind() == 'G' && is_orthogonal_operation(q) ? 32 : 0;
    case "UN"_w: return !q.real() && q.kind() == 'G' && is_orthogonal_operation(q) ? 32 : 0;
    case "ST"_w:
    case "BD"_w: return q.target() != "QR"_w ? 0 : q.n1 == 2 ? 230 : 210;
    case "PP"_w:
    case "TP"_w:
      if (operation == "TRF"_w) return 50;
      return operation == "TRS"_w ? by(q.n2, {{5, 50000}, {11, 500}}, 50) : 0;
    case "SP"_w:
    case "HP"_w: return operation == "TRF"_w ? 128 : 0;
    case "PB"_w:
    case "GB"_w:
    case "TB"_w: return operation == "TRS"_w ? by(q.n2, {{127, 4}}, 32) : 0;
    case "PT"_w: return operation == "TRS"_w ? 128 : 0;
    case "GT"_w:
      if (operation == "TRS"_w) return 64;
      return operation == "SV "_w ? by(q.n1, {{3, 128}, {7, 24}, {11, 12}, {15, 8}}, 4) : 0;
    case "LA"_w: return auxiliary(q);
    case "SB"_w:
    case "HB"_w: return operation == "TRD"_w ? 10 : 0;
    case "HG"_w: return operation == "EQZ"_w ? 100 : 0;
    case "GG"_w: return operation == "HRD"_w ? 256 : 0;
    case "DT"_w: return operation == "TRS"_w ? dominant_solve(q) : 0;
  }
  return 0;
}

idx minimum_block(const Query& q) { return q.matrix == "SY"_w && q.operation == "TRF"_w ? 8 : 2; }

idx qz_block(const Query& q) {
  const bool asks =
      (q.matrix == "HG"_w && q.operation == "EQZ"_w) || (q.matrix == "GG"_w && q.operation == "HRD"_w);
  return !asks ? 1 : q.cpu.path >= Code::Brak3 ? 32 : 2;
}

idx multishift_minimum(const Query& q) {
  if (q.operation == "QRF"_w && q.option == 'P')
    return by(q.n2, {{400, 24}, {550, 32}, {800, 48}, {1350, 64}, {1900, 96}}, 128);
  return q.operation == "TRF"_w || q.operation == "QRF"_w ? 16 : 75;
}

}  // namespace lapack::tuning
