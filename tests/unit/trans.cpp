// Matrix copy, addition and transposition in every kernel set, bit for bit against scalar loops.
#include "serv/services.hpp"
#include "support/trans_model.hpp"

namespace {

// Rows and columns of the result; the gaps behind the lines of the sources and of the result.
struct Shape {
  idx m, n, gap_in, gap_out;
};
std::ostream& operator<<(std::ostream& out, const Shape& s) {
  return out << s.m << 'x' << s.n << ", gaps " << s.gap_in << ' ' << s.gap_out;
}
// Empty, thin, around the tiles, with lines that have a head, and of more than one band and block.
const Shape shapes[]{{0, 5, 1, 1},   {5, 0, 1, 1},     {1, 1, 0, 0},    {1, 37, 2, 1},    {37, 1, 0, 3},
                     {3, 5, 0, 0},   {4, 4, 0, 0},     {7, 7, 1, 1},    {7, 7, 0, 0},     {8, 8, 3, 3},
                     {9, 9, 1, 2},   {15, 17, 2, 0},   {16, 16, 0, 0},  {17, 17, 15, 15}, {33, 33, 0, 0},
                     {35, 18, 0, 5}, {17, 259, 1, 13}, {530, 17, 0, 14}};

template <class T>
class Trans : public testing::Test {
 protected:
  const std::vector<TransSet<T>> sets = trans_sets<T>();
  const T alpha = number<T>(0.7, -1.3), beta = number<T>(-1.9, 0.3), one = number<T>(1, -0.0);
  Guarded room_a{1 << 21}, room_b{1 << 21}, room_c{1 << 21};
  int calls = 0;

  void SetUp() override { serv::set_dynamic(0), serv::set_num_threads(1); }
  bool at_end() { return ++calls % 3; }
  const TransSet<T>& own_set() const { return sets.at(serv::cpu_detect()); }

  // `call` gets the sizes of A, then A and B with their leading dimensions.
  template <class Call>
  void check_copy(Form form, char ordering, char op, Shape s, T factor, idx stridea, idx strideb, Call call) {
    const Layout from = seen_as(op, ordering, s.m, s.n, s.gap_in, stridea);
    const Layout to(ordering, s.m, s.n, s.gap_out, strideb);
    Watched<T> a(room_a, from.size(), at_end()), b(room_b, to.size(), at_end());
    const bool transposed = is_any(op, "TC"), moved = transposed && !std::memcmp(&factor, &one, sizeof one);
    for (idx j = 0; j < s.n; ++j)
      for (idx i = 0; i < s.m; ++i) {
        const T x = conjugated_for(op, a.expected[from(i, j)]);
        b.expected[to(i, j)] = moved ? x : product(form, factor, x);
      }
    call(transposed ? s.n : s.m, transposed ? s.m : s.n, a.p, from.ld, b.p, to.ld);
    EXPECT_TRUE(b.is_as_expected()) << ordering << op << ' ' << s << ", strides " << stridea << ' '
                                    << strideb;
  }

  enum Alias { None, AIsC, BIsC };
  void check_addition(const TransSet<T>& set, char ordering, char opa, char opb, Shape s, Alias alias) {
    const Layout to(ordering, s.m, s.n, s.gap_out);
    const Layout in_a = alias == AIsC ? to : seen_as(opa, ordering, s.m, s.n, s.gap_in);
    const Layout in_b = alias == BIsC ? to : seen_as(opb, ordering, s.m, s.n, s.gap_in + 1);
    Watched<T> own_a(room_a, in_a.size(), at_end()), own_b(room_b, in_b.size(), at_end());
    Watched<T> c(room_c, to.size(), at_end());
    const Watched<T>&a = alias == AIsC ? c : own_a, &b = alias == BIsC ? c : own_b;

    const bool turned_a = is_any(opa, "TC"), turned_b = is_any(opb, "TC");
    const bool update = alias != None && (turned_a || turned_b);
    const Form form = form_of(set, update || is_any(opa, "RC") || is_any(opb, "RC"));
    // Of real products, that with the matrix as stored is fused, but in an update the other one.
    const bool fuse_b = turned_a != turned_b ? turned_b == update : is(opa, 'T') && is(opb, 'T');
    for (idx j = 0; j < s.n; ++j)
      for (idx i = 0; i < s.m; ++i) {
        const T x = conjugated_for(opa, a.expected[in_a(i, j)]),
                y = conjugated_for(opb, b.expected[in_b(i, j)]);
        c.expected[to(i, j)] = fuse_b ? sum(form, beta, y, alpha, x) : sum(form, alpha, x, beta, y);
      }
    set.omatadd(ordering, opa, opb, s.m, s.n, alpha, a.p, in_a.ld, beta, b.p, in_b.ld, c.p, to.ld);
    EXPECT_TRUE(c.is_as_expected()) << set.name << ' ' << ordering << opa << opb << ' ' << s << ' ' << alias;
  }

  void check_in_place(const TransSet<T>& set, char ordering, char op, Shape s, T factor, bool last) {
    const Layout from = seen_as(op, ordering, s.m, s.n, s.gap_in), to(ordering, s.m, s.n, s.gap_out);
    Watched<T> ab(room_a, std::max(from.size(), to.size()), last);
    const bool transposed = is_any(op, "TC"), conjugated = is_complex<T> && is_any(op, "RC");
    const bool square = s.m == s.n && from.ld == to.ld, dense = square && to.ld == s.m;
    const bool moved = square && transposed && !conjugated && !std::memcmp(&factor, &one, sizeof one) &&
                       (s.m % trans::tile<T> == 0 || to.ld % trans::tile<T> == 0);
    const bool alpha_fused = transposed ? conjugated || !square
                             : dense    ? conjugated || set.name == "avx2"
                                        : from.ld < to.ld;
    const std::vector<T> old = ab.expected;
    for (idx j = 0; j < s.n; ++j)
      for (idx i = 0; i < s.m; ++i) {
        const T x = conjugated_for(op, old[from(i, j)]);
        ab.expected[to(i, j)] = moved ? x : product(form_of(set, alpha_fused), factor, x);
      }
    set.imatcopy(ordering, op, transposed ? s.n : s.m, transposed ? s.m : s.n, factor, ab.p, from.ld, to.ld);
    EXPECT_TRUE(ab.is_as_expected()) << set.name << ' ' << ordering << op << ' ' << s;
  }
};
TYPED_TEST_SUITE(Trans, AllPrecisions);

TYPED_TEST(Trans, Copies) {
  for (const auto& set : this->sets) {
    SCOPED_TRACE(set.name);
    for (const Shape& s : shapes)
      for (const char* letters : {"CN", "rn", "Ct", "RT", "cR", "Rr", "Cc", "RC"})
        for (const auto [factor, stridea, strideb] :
             {std::tuple{this->alpha, 1, 1}, {this->one, 1, 1}, {this->alpha, 2, 1}, {this->one, 0, 3}})
          this->check_copy(form_of(set), letters[0], letters[1], s, factor, stridea, strideb,
                           [&](idx m, idx n, auto* a, idx lda, auto* b, idx ldb) {
                             set.omatcopy2_seq(letters[0], letters[1], m, n, factor, a, lda, stridea, b, ldb,
                                               strideb);
                           });
  }
}

TYPED_TEST(Trans, Additions) {
  for (const auto& set : this->sets)
    for (const Shape& s : shapes)
      for (const char opa : {'N', 'T', 'r', 'C'})
        for (const char opb : {'n', 't', 'R', 'c'}) {
          const char ordering = "CRcX"[(opa + opb / 2 + s.m) % 4];
          this->check_addition(set, ordering, opa, opb, s, this->None);
          if (is_any(opa, "NR")) this->check_addition(set, ordering, opa, opb, s, this->AIsC);
          if (is_any(opb, "NR")) this->check_addition(set, ordering, opa, opb, s, this->BIsC);
        }
}

TYPED_TEST(Trans, CopiesInPlace) {
  std::vector<Shape> all(std::begin(shapes), std::end(shapes));
  all.insert(all.end(), {{65, 65, 0, 0}, {261, 261, 11, 11}, {3, 2, 100001, 100016}});
  for (const auto& set : this->sets)
    for (const Shape& s : all)
      for (const char* letters : {"CN", "rn", "Ct", "RT", "cR", "Rc"})
        this->check_in_place(set, letters[0], letters[1], s, letters[0] == 'C' ? this->one : this->alpha,
                             true);
  // Every way in which small chains and cycles can lie.
  for (idx k = 0; k < 6 * 6 * 5 * 5; ++k)
    this->check_in_place(this->own_set(), 'R', 'T', {1 + k % 6, 1 + k / 6 % 6, k / 36 % 5, k / 180},
                         this->alpha, k % 2);
}

// From 8 MiB on results go past the caches, if their lines allow it.
TYPED_TEST(Trans, LargeTranspositions) {
  const idx m = 1037, n = (8 << 20) / sizeof(TypeParam) / m + 3;
  for (const auto& set : this->sets) {
    if (set.name != "def" && !set.fuses()) continue;  // these three have every width of vector
    SCOPED_TRACE(set.name);
    this->calls = 0;  // at the end of their rooms, so that lines have a head
    this->check_copy(form_of(set), 'C', 'T', {m, n, 0, 3}, this->one, 1, 1,
                     [&](idx rows, idx cols, auto* a, idx lda, auto* b, idx ldb) {
                       set.omatcopy2_seq('C', 'T', rows, cols, this->one, a, lda, 1, b, ldb, 1);
                     });
  }
  this->check_addition(this->own_set(), 'C', 'N', 'T', {m, n, 0, 3}, this->None);
  this->check_addition(this->own_set(), 'C', 'T', 'T', {m, n, 0, 2}, this->None);
}

// A team works with the processor's set, whichever set was called: the rounding tells when one was asked for.
TYPED_TEST(Trans, CopiesOnTeams) {
  const idx most = 32768 / sizeof(TypeParam) / 32;
  const std::pair<Shape, bool> cases[]{{{32, most, 1, 2}, false}, {{32, most + 1, 1, 2}, true},
                                       {{16, 600, 0, 0}, false},  {{600, 16, 0, 0}, false},
                                       {{17, 600, 0, 0}, true},   {{256, 64, 3, 0}, true}};
  const auto& def = this->sets[0];
  for (const int threads : {1, 3, 8})
    for (const char* letters : {"CN", "Rr", "cT", "RC"}) {
      serv::set_num_threads(threads);
      for (const auto& [s, on_team] : cases)
        this->check_copy(form_of(on_team ? this->own_set() : def), letters[0], letters[1], s, this->alpha, 1,
                         1, [&](idx m, idx n, auto* a, idx lda, auto* b, idx ldb) {
                           def.omatcopy(letters[0], letters[1], m, n, this->alpha, a, lda, b, ldb);
                         });
      for (const Shape& s : {Shape{2, 2, 1, 1}, {0, 4, 0, 0}, {1, 8, 0, 1}, {8, 16, 1, 0}, {11, 5, 0, 2}})
        this->check_copy(form_of(this->own_set()), letters[0], letters[1], s, this->alpha, 2, 3,
                         [&](idx m, idx n, auto* a, idx lda, auto* b, idx ldb) {
                           trans::omatcopy2_par(letters[0], letters[1], m, n, this->alpha, a, lda, 2, b, ldb,
                                                3);
                         });
    }
}

TYPED_TEST(Trans, SquaresOnTeams) {
  using T = TypeParam;
  constexpr idx t = trans::tile<T>;
  for (const auto& [threads, tiles] : {std::pair{3, 21}, {8, 24}, {8, 21}}) {
    serv::set_num_threads(threads);
    for (const auto& set : this->sets)
      this->check_in_place(set, 'C', 'T', {tiles * t, tiles * t, t, t}, this->one, false);
  }

  static std::atomic<int> ranks;
  const auto note_rank = [](idx, T*, idx, std::int32_t rank, std::int32_t) { ranks += 1 << rank; };
  T* const aligned = this->room_a.template hold<T>({}, false);
  const struct {
    idx threads, n, ld, offset, done;
  } cases[]{{3, 9 * t, 10 * t, 0, 1}, {2, 9 * t, 10 * t, 0, 0},     {1, 9 * t, 10 * t, 0, 0},
            {3, 9 * t, 10 * t, 1, 0}, {3, 9 * t + 1, 10 * t, 0, 0}, {3, 9 * t, 10 * t + 1, 0, 0}};
  for (const auto& c : cases) {
    serv::set_num_threads(int(c.threads)), ranks = 0;
    EXPECT_EQ(trans::imatcopy_square_t_par(c.n, aligned + c.offset, c.ld, +note_rank), c.done);
    EXPECT_EQ(ranks, c.done ? 7 : 0);
  }
}

TYPED_TEST(Trans, WrongLettersAndLeadingDimensionsDoNothing) {
  Watched<TypeParam> a(this->room_a, 10000, true), b(this->room_b, 10000, true);
  const auto alpha = this->alpha;
  for (const char wrong : {'X', '\0', char('N' | 0x80), char('C' | 0x80)}) {
    for (const idx n : {3, 100}) {
      trans::omatcopy(wrong, 'N', n, n, alpha, a.p, n, b.p, n);
      trans::omatcopy('C', wrong, n, n, alpha, a.p, n, b.p, n);
    }
    trans::omatadd('C', wrong, 'N', 3, 3, alpha, a.p, 3, alpha, a.p, 3, b.p, 3);
    trans::omatadd('C', 'N', wrong, 3, 3, alpha, a.p, 3, alpha, a.p, 3, b.p, 3);
    trans::imatcopy('C', wrong, 3, 3, alpha, b.p, 3, 3);
    trans::imatcopy(wrong, 'N', 3, 3, alpha, b.p, 4, 4);
  }
  for (const auto& [lda, ldb] : {std::pair{0, 3}, {4, 3}, {5, 2}, {5, 0}})
    trans::imatcopy('R', 'T', 3, 5, alpha, b.p, lda, ldb);
  EXPECT_TRUE(b.is_as_expected());
  // A square kernel needs no ordering.
  this->check_in_place(this->own_set(), 'X', 'N', {5, 5, 0, 0}, alpha, true);
  this->check_in_place(this->own_set(), 'X', 'T', {5, 5, 2, 2}, alpha, true);
}

// --- results that share addresses: the last write stays ---

struct Leaf {
  idx top, bottom, left, right;
};
std::vector<double> counted(int n) {
  std::vector<double> v(n);
  for (int i = 0; i < n; ++i) v[i] = i + 1;
  return v;
}

TEST(TransOverlap, TranspositionsGoByHalves) {
  const Leaf leaves[]{{0, 2, 0, 4}, {2, 5, 0, 4}, {0, 2, 4, 6}, {2, 5, 4, 6}, {0, 2, 6, 9}, {2, 5, 6, 9}};
  const std::vector<double> a = counted(45);
  for (const auto& set : trans_sets<double>())
    for (const idx ldb : {0, 1, 3}) {
      std::vector<double> b(30), expected(30);
      for (const Leaf& leaf : leaves)
        for (idx i = leaf.top; i < leaf.bottom; ++i)
          for (idx j = leaf.left; j < leaf.right; ++j) expected[j * ldb + i] = a[i * 9 + j];
      set.omatcopy('R', 'T', 5, 9, 1, a.data(), 9, b.data(), ldb);
      EXPECT_EQ(b, expected) << set.name << ' ' << ldb;
    }
}

TEST(TransOverlap, UpdatesGoByHalvesToo) {
  const Leaf leaves[]{{0, 3, 0, 3}, {3, 5, 0, 3}, {0, 3, 3, 5}, {3, 5, 3, 5}};
  const std::vector<double> a = counted(25);
  std::vector<double> c = counted(9), expected = c;
  for (const Leaf& leaf : leaves)
    for (idx j = leaf.left; j < leaf.right; ++j)
      for (idx i = leaf.top; i < leaf.bottom; ++i) expected[i + j] = a[j * 5 + i] + 2 * expected[i + j];
  trans::omatadd('R', 'T', 'N', 5, 5, 1.0, a.data(), 5, 2.0, c.data(), 1, c.data(), 1);
  EXPECT_EQ(c, expected);
}

TEST(TransOverlap, AllElseGoesLineByLine) {
  const idx n = 70;
  const std::vector<double> a = counted(n * n), start = counted(2 * n * n);
  for (const auto& set : trans_sets<double>())
    for (const idx ld : {idx(0), idx(3), n}) {
      std::vector<double> c, expected;
      const auto in_turn = [&](auto step) {
        c = expected = start;
        for (idx k = 0; k < n * n; ++k) step(k / n, k % n);
      };
      in_turn([&](idx i, idx j) { expected[i * ld + j] = 2 * a[i * n + j]; });
      set.omatcopy2_seq('R', 'N', n, n, 2, a.data(), n, 1, c.data(), ld, 1);
      EXPECT_EQ(c, expected) << set.name << ' ' << ld;
      // The first operand is C with longer lines.
      in_turn([&](idx i, idx j) { expected[i * ld + j] = expected[i * (n + 1) + j] + 2 * a[j * n + i]; });
      set.omatadd('R', 'N', 'T', n, n, 1, c.data(), n + 1, 2, a.data(), n, c.data(), ld);
      EXPECT_EQ(c, expected) << set.name << ' ' << ld;
      in_turn([&](idx i, idx j) { expected[i * ld + j] = -expected[i * (ld + 1) + j]; });
      set.imatcopy('R', 'N', n, n, -1, c.data(), ld + 1, ld);
      EXPECT_EQ(c, expected) << set.name << ' ' << ld;
    }
}

TEST(TransAddresses, LinesMoreThanTwoGigabytesApart) {
  if (platform::windows) GTEST_SKIP() << "there 36 GB that nobody touches need memory all the same";
  const idx n = 17, ld = (idx(1) << 28) + 8;
  Guarded room(n * ld);
  double *const a = room.hold({}, false), *const b = a + n, *const c = b + n;
  const auto each = [&](auto step) {
    for (idx k = 0; k < n * n; ++k) step(k / n * ld + k % n, k % n * ld + k / n);
  };
  for (const auto& set : trans_sets<double>()) {
    each([&](idx at, idx) { a[at] = double(at); });
    set.omatcopy('C', 'T', n, n, 2, a, ld, b, ld);
    set.omatadd('C', 'T', 'T', n, n, 1, a, ld, 3, b, ld, c, ld);
    set.imatcopy('C', 'T', n, n, 1, c, ld, ld);
    each([&](idx at, idx mirror) { ASSERT_EQ(c[at], double(at + 6 * mirror)) << set.name; });
  }
}

}  // namespace
