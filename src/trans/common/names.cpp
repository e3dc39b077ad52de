// The matrix copies of one kernel set: its table, and its exported names, jorv_trans_<set>_...
#include "trans/common/in_place.hpp"
#include "trans/common/out_of_place.hpp"

// Turns the templates for copying and adding matrices into plain functions, stamped out by macros
// for each element type and operation, in a namespace that the macro SET names. There are two
// levels: the entries read the ordering and operation letters at run time and work out lines and
// length from them, while the kernels have their operation fixed in the name and take lines and
// length as given. The entries call the templates directly, not the named kernels, so a change to
// a kernel's wrapper does not reach them. The table at the end gathers four entries for each
// precision.
#define TEXT_OF(word) #word
// The detour through a second macro is needed because # does not expand its argument: TEXT_OF(SET)
// would give "SET", while TEXT(SET) gives the text of what SET stands for.
#define TEXT(word) TEXT_OF(word)
// Declares the function with its exported name, then repeats the header so that the body can
// follow the macro call. The parameters come in their own parentheses, which keep their commas
// from splitting the argument.
#define NAMED(name, result, parameters)                          \
  result name parameters API("jorv_trans_" TEXT(SET) "_" #name); \
  result name parameters

// There is no ordering here, so a caller with columns as lines has to swap rows and cols itself,
// as copy_entry does.
#define COPY(p, T, name, op)                                                                           \
  NAMED(jorv_##p##omatcopy2_##name, void,                                                              \
        (idx rows, idx cols, const T* a, idx lda, idx stridea, T* b, T alpha, idx ldb, idx strideb)) { \
    copy<T>(op, rows, cols, alpha, {a, lda, stridea}, {b, ldb, strideb});                              \
  }
// The two letters of the name become the operations: for nt, "nt"[0] gives 'N' and "nt"[1] gives
// 'T'. They must be upper case because add compares them with 'N' and 'T' directly. A name with
// only its first term transposed, such as tn, must not be added: add looks at the second to choose
// its way and would read the first untransposed.
#define ADD(p, T, name)                                                                            \
  NAMED(jorv_##p##omatadd_##name, void,                                                            \
        (idx rows, idx cols, const T* x, idx ldx, const T* y, idx ldy, T a, T b, T* c, idx ldc)) { \
    add<T>(rows, cols, {upper(#name[0]), a, x, ldx}, {upper(#name[1]), b, y, ldy}, {c, ldc});      \
  }
// n is the leading dimension as well, so the square must have no gaps between its lines.
#define DENSE_SQUARE(p, T, name, op) \
  NAMED(jorv_##p##imatcopy_square_##name, void, (idx n, T * ab, T alpha)) { dense_square(op, n, ab, alpha); }
// lda is the distance between lines before the move and ldb the one after it. With follow_cycles,
// 2 lines of 3 with lda 3 and ldb 2 send position 1 to 2, 2 to 4, 4 to 3 and 3 back to 1.
#define ANY_SHAPE(p, T, name, kernel, conjugate)                                                            \
  NAMED(jorv_##p##imatcopy_mipt_##name, void, (idx lines, idx length, T * ab, idx lda, idx ldb, T alpha)) { \
    kernel(conjugate, lines, length, ab, lda, ldb, alpha);                                                  \
  }

// Of these, only omatcopy may hand over to omatcopy2_par, when both sides exceed 16 and the
// elements take more than 32768 bytes: 90 x 90 floats are 32400 bytes and stay here, 91 x 91 are
// 33124 and go.
#define ENTRIES(p, T)                                                                                    \
  NAMED(jorv_##p##omatcopy2_seq, void,                                                                   \
        (char ordering, char op, idx rows, idx cols, T alpha, const T* a, idx lda, idx stridea, T* b,    \
         idx ldb, idx strideb)) {                                                                        \
    copy_entry(ordering, op, rows, cols, alpha, a, lda, stridea, b, ldb, strideb);                       \
  }                                                                                                      \
  NAMED(jorv_##p##omatcopy, void,                                                                        \
        (char ordering, char op, idx rows, idx cols, T alpha, const T* a, idx lda, T* b, idx ldb)) {     \
    if (wants_team<T>(rows, cols)) omatcopy2_par(ordering, op, rows, cols, alpha, a, lda, 1, b, ldb, 1); \
    else copy_entry(ordering, op, rows, cols, alpha, a, lda, 1, b, ldb, 1);                              \
  }                                                                                                      \
  NAMED(jorv_##p##omatadd, void,                                                                         \
        (char ordering, char opa, char opb, idx rows, idx cols, T alpha, const T* a, idx lda, T beta,    \
         const T* b, idx ldb, T* c, idx ldc)) {                                                          \
    add_entry(ordering, opa, opb, rows, cols, alpha, a, lda, beta, b, ldb, c, ldc);                      \
  }                                                                                                      \
  NAMED(jorv_##p##imatcopy, void,                                                                        \
        (char ordering, char op, idx rows, idx cols, T alpha, T* ab, idx lda, idx ldb)) {                \
    in_place_entry(ordering, op, rows, cols, alpha, ab, lda, ldb);                                       \
  }
// The initializers go by position, so their order has to follow the members of the table's row.
#define ROUTINES(p, T) {jorv_##p##omatcopy, jorv_##p##omatcopy2_seq, jorv_##p##omatadd, jorv_##p##imatcopy},

// No kernel set has a team of its own for squares: the last name only says so.
#define SQUARES(p, T)                                                                                        \
  NAMED(jorv_##p##imatcopy_square_t, void, (idx n, T * ab, idx ld, T alpha)) { square_t(n, ab, ld, alpha); } \
  NAMED(jorv_##p##imatcopy_square_t_team, void,                                                              \
        (idx n, T * ab, idx ld, std::int32_t rank, std::int32_t threads)) {                                  \
    square_share(n, ab, ld, rank, threads);                                                                  \
  }                                                                                                          \
  NAMED(jorv_##p##imatcopy_square_t_64x64n, void, (T * a, T * b, idx ld, idx count)) {                       \
    exchange_tiles(a, b, ld, count);                                                                         \
  }                                                                                                          \
  NAMED(p##sqtrans, std::int32_t, (T * ab, idx n, idx ld)) { return sqtrans(ab, n, ld); }                    \
  NAMED(p##sqtrans_team, void, (idx, idx, idx, idx, idx, std::int32_t* status)) { *status = Unsupported; }

// clang-format off
#define KERNELS(p, T)                                                             \
  COPY(p, T, n, 'N') COPY(p, T, t, 'T')                                           \
  ADD(p, T, nn) ADD(p, T, nt) ADD(p, T, tt)                                       \
  DENSE_SQUARE(p, T, n, 'N')                                                      \
  ANY_SHAPE(p, T, n, move_lines, false) ANY_SHAPE(p, T, t, follow_cycles, false)
// Only for complex types, as conjugation changes nothing in a real one. With those in KERNELS, the
// additions cover every pair in the order R, N, T, C, which is how add_entry arranges its terms.
#define CONJUGATING_KERNELS(p, T)                                                                   \
  COPY(p, T, r, 'R') COPY(p, T, c, 'C')                                                             \
  ADD(p, T, tc) ADD(p, T, rt) ADD(p, T, rr) ADD(p, T, rn) ADD(p, T, rc) ADD(p, T, nc) ADD(p, T, cc) \
  DENSE_SQUARE(p, T, r, 'R') DENSE_SQUARE(p, T, c, 'C')                                             \
  ANY_SHAPE(p, T, r, move_lines, true) ANY_SHAPE(p, T, c, follow_cycles, true)

namespace trans::SET {
// The entries must come before `routines`, which takes their addresses.
TRANS_PRECISIONS(ENTRIES)
TRANS_PRECISIONS(SQUARES)
TRANS_PRECISIONS(KERNELS)
CONJUGATING_KERNELS(c, Complex<float>)
CONJUGATING_KERNELS(z, Complex<double>)
const Precisions routines{TRANS_PRECISIONS(ROUTINES)};
}  // namespace trans::SET
// clang-format on
