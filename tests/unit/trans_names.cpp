// The exported names of the matrix copies: each kernel does what its entry does for the same letters.
#include "serv/services.hpp"
#include "support/lapack_call.hpp"
#include "support/trans_model.hpp"

namespace {

// An operation runs twice: through a set's table into c.expected and through an exported name into
// c.p. check() compares the two and deals a fresh c. The in-place copies also read c, so both
// sides must start equal.
template <class T>
class TransNames : public testing::Test {
 protected:
  const T alpha = number<T>(0.7, -1.3), beta = number<T>(-1.9, 0.3);
  const std::string operations = is_complex<T> ? "ntrc" : "nt";
  Guarded room_a{1 << 17}, room_b{1 << 17}, room_c{1 << 17};
  Watched<T> a{room_a, 400, true}, b{room_b, 400, true}, c{room_c, 400, true};

  // The ? in the name is the precision.
  template <class Result = void, class... A>
  Result call(const std::string& set, std::string name, A... arguments) {
    name[name.find('?')] = precision<T>;
    // An empty set adds no part of its own, so the name follows jorv_trans_ directly.
    void* const address = symbol("jorv_trans_" + (set.empty() ? "" : set + "_") + name);
    if (!address) throw std::runtime_error(set + " lacks " + name);
    // The signature comes from the argument types as passed, with no conversion to what the
    // routine declares. Sizes must therefore be idx, hence the typed constants two and three.
    return reinterpret_cast<Result (*)(A...)>(address)(arguments...);
  }
  void check(const std::string& what) {
    EXPECT_TRUE(c.is_as_expected()) << what;
    c = {room_c, idx(c.expected.size()), true};
  }
};
TYPED_TEST_SUITE(TransNames, AllPrecisions);

// Nine elements at stride 3 reach over 1 + 8 * 3 = 25 places, within ldc, and at stride 2 over 17,
// within lda.
constexpr idx m = 5, n = 9, lda = 20, ldb = 23, ldc = 31, two = 2, three = 3;

TYPED_TEST(TransNames, Entries) {
  auto sets = trans_sets<TypeParam>();
  // The names without a set must match the set that this processor selects. call() adds no prefix
  // for its empty name.
  sets.push_back(sets.at(serv::cpu_detect()));
  sets.back().name = "";
  const auto alpha = this->alpha, beta = this->beta;
  const auto *a = this->a.p, *b = this->b.p;
  for (const auto& set : sets) {
    set.omatcopy('C', 'C', m, n, alpha, a, lda, this->c.expected.data(), ldc);
    this->call(set.name, "jorv_?omatcopy", 'C', 'C', m, n, alpha, a, lda, this->c.p, ldc);
    this->check(set.name + " omatcopy");
    for (const char* name :
         {"jorv_?omatcopy2_seq", set.name.empty() ? "jorv_?omatcopy2_par" : "jorv_?omatcopy2_seq"}) {
      set.omatcopy2_seq('C', 'C', m, n, alpha, a, lda, two, this->c.expected.data(), ldc, three);
      this->call(set.name, name, 'C', 'C', m, n, alpha, a, lda, two, this->c.p, ldc, three);
      this->check(set.name + name);
    }
    set.omatadd('C', 'T', 'R', m, n, alpha, a, lda, beta, b, ldb, this->c.expected.data(), ldc);
    this->call(set.name, "jorv_?omatadd", 'C', 'T', 'R', m, n, alpha, a, lda, beta, b, ldb, this->c.p, ldc);
    this->check(set.name + " omatadd");
    set.imatcopy('C', 'C', m, n, alpha, this->c.expected.data(), lda, ldc);
    this->call(set.name, "jorv_?imatcopy", 'C', 'C', m, n, alpha, this->c.p, lda, ldc);
    this->check(set.name + " imatcopy");
  }
}

TYPED_TEST(TransNames, Kernels) {
  const auto alpha = this->alpha, beta = this->beta;
  const auto *a = this->a.p, *b = this->b.p;
  auto& c = this->c;
  for (const auto& set : trans_sets<TypeParam>()) {
    const auto kernel = [&](const std::string& name, auto... arguments) {
      this->call(set.name, "jorv_?" + name, arguments...);
      this->check(set.name + ' ' + name);
    };
    for (const char op : this->operations) {
      const std::string letter(1, op);
      set.omatcopy2_seq('R', op, m, n, alpha, a, lda, two, c.expected.data(), ldc, three);
      kernel("omatcopy2_" + letter, m, n, a, lda, two, c.p, alpha, ldc, three);
      set.imatcopy('R', op, m, n, alpha, c.expected.data(), lda, ldc);
      kernel("imatcopy_mipt_" + letter, m, n, c.p, lda, ldc, alpha);
      // Of the square kernels t alone takes a leading dimension. The others get a matrix without
      // gaps, so the entry is given n for both.
      const idx ld = op == 't' ? lda : n;
      set.imatcopy('R', op, n, n, alpha, c.expected.data(), ld, ld);
      if (op == 't') kernel("imatcopy_square_t", n, c.p, ld, alpha);
      else kernel("imatcopy_square_" + letter, n, c.p, alpha);
    }
    for (const std::string ops : {"nn", "nt", "tt", "tc", "rt", "rr", "rn", "rc", "nc", "cc"}) {
      if (ops.find_first_not_of(this->operations) != ops.npos) continue;
      // The entry gets the summands in exchanged order, the kernel does not. The value is the
      // same, but with a fused multiply-add the rounding depends on which product is added last.
      if (ops == "tt") set.omatadd('R', 'T', 'T', m, n, beta, b, ldb, alpha, a, lda, c.expected.data(), ldc);
      else set.omatadd('R', ops[0], ops[1], m, n, alpha, a, lda, beta, b, ldb, c.expected.data(), ldc);
      kernel("omatadd_" + ops, m, n, a, lda, b, ldb, alpha, beta, c.p, ldc);
    }
  }
}

TYPED_TEST(TransNames, PartsOfTheSquareTransposition) {
  constexpr idx t = trans::tile<TypeParam>, ld = 12 * t + 1;
  auto& c = this->c = {this->room_c, 12 * t * ld, true};
  // Tile (u, v) of the expected matrix trades places with its mirror image.
  const auto exchange = [&](idx u, idx v) {
    // On the diagonal j stops at i; a full tile would swap each pair twice and so undo itself.
    for (idx i = u * t; i < u * t + t; ++i)
      for (idx j = v * t; j < (u == v ? i : v * t + t); ++j)
        std::swap(c.expected[i * ld + j], c.expected[j * ld + i]);
  };
  for (const auto& set : trans_sets<TypeParam>()) {
    // Thread 1 of 4 has the tile rows 1, 5 and 9. A row takes itself and the tiles after it, round
    // the end: row 9 goes 9, 10, 11, 0, 1, 2. A pair six apart, such as (3, 9), belongs to the
    // lower row, so all rows together make 6 * 7 + 6 * 6 = 78 pairs, each once.
    for (const idx row : {1, 5, 9})
      for (idx d = 0; d < (row < 6 ? 7 : 6); ++d) exchange(row, (row + d) % 12);
    this->call(set.name, "jorv_?imatcopy_square_t_team", 12 * t, c.p, ld, 1, 4);
    this->check(set.name + " thread 1 of 4");

    exchange(0, 3), exchange(1, 3);
    // From tile (0, 3) the first pointer goes down the rows while the second, from (3, 0), goes
    // along the columns. A count of 0 changes nothing.
    this->call(set.name, "jorv_?imatcopy_square_t_64x64n", c.p + 3 * t, c.p + 3 * t * ld, ld, two);
    this->call(set.name, "jorv_?imatcopy_square_t_64x64n", c.p, c.p, ld, idx(0));
    this->check(set.name + " a run of tiles");

    exchange(0, 0), exchange(0, 1), exchange(1, 1);
    EXPECT_EQ(this->template call<int>(set.name, "?sqtrans", c.p, 2 * t, ld), 0);
    // A refused order returns 6 and must leave the matrix alone, as the check below shows.
    EXPECT_EQ(this->template call<int>(set.name, "?sqtrans", c.p, 2 * t + 1, ld), 6);
    EXPECT_EQ(this->template call<int>(set.name, "?sqtrans", c.p, idx(1), t), 0);
    this->check(set.name + " sqtrans");

    std::int32_t status[2]{-1, -1};
    this->call(set.name, "?sqtrans_team", m, m, m, m, m, +status);
    EXPECT_TRUE(status[0] == 6 && status[1] == -1);
  }
  EXPECT_EQ(this->template call<int>("", "jorv_?imatcopy_square_t_par", idx(1), c.p, ld, nullptr), 0);
}

}  // namespace
