/*
 * Copies a triangle between full, packed and rectangular full packed storage. The first two are
 * both described by a Triangle, so one pair of helpers, fold and unfold, serves either of them
 * against the rectangle. These walk the columns of the triangle and leave it to rfp::Layout to
 * find the place of each entry.
 */
#include "lapack/kernel/rfp/layout.hpp"
#include "lapack/kernel/rfp/rfp.hpp"
#include "lapack/kernel/triangular/storage.hpp"

namespace lapack {
namespace {

// Entry by entry, over the triangle of `shape`.
template <class From, class To>
Info copy_entries(const Triangle& shape, const From& from, const To& to) {
  for (idx j = 1; j <= shape.n; ++j) {
    const Column column = shape.column(j);
    // Both sides are indexed by the row and column of the caller's matrix. For an upper n = 6,
    // entry (2, 5) becomes row 5, column 2 of L, then (2, 2) of the block between.
    for (idx i = column.row; i < column.row + column.n; ++i) to(i, j) = from(i, j);
  }
  return 0;
}

Info fold(const Triangle& a, char transr, DArray arf) {
  return copy_entries(a, a, rfp::Layout(transr, a.uplo, a.n, arf));
}
Info unfold(char transr, CArray arf, const Triangle& a) {
  // The Triangle gives the shape as well as the destination, so the other half of a full matrix is
  // not written.
  return copy_entries(a, rfp::Layout(transr, a.uplo, a.n, arf), WritableTriangle(a));
}

}  // namespace

Info dtrttp(char uplo, idx n, CMat a, DArray ap) {
  // The numbers follow the LAPACK argument list, where the leading dimension counts: lda is the
  // fourth there, though ap is the fourth here.
  if (Info bad = first_wrong("DTRTTP", {letter<Uplo>(uplo, 1), size(n, 2), holds(a, n, 4)})) return bad;
  copy(full(as<Uplo>(uplo), NonUnit, n, a), WritableTriangle(packed(as<Uplo>(uplo), NonUnit, n, ap)));
  return 0;
}

Info dtpttr(char uplo, idx n, CArray ap, DMat a) {
  if (Info bad = first_wrong("DTPTTR", {letter<Uplo>(uplo, 1), size(n, 2), holds(a, n, 5)})) return bad;
  copy(packed(as<Uplo>(uplo), NonUnit, n, ap), WritableTriangle(full(as<Uplo>(uplo), NonUnit, n, a)));
  return 0;
}

Info dtrttf(char transr, char uplo, idx n, CMat a, DArray arf) {
  if (Info bad =
          first_wrong("DTRTTF", {letter(transr, "NT", 1), letter<Uplo>(uplo, 2), size(n, 3), holds(a, n, 5)}))
    return bad;
  return fold(full(as<Uplo>(uplo), NonUnit, n, a), transr, arf);
}

Info dtfttr(char transr, char uplo, idx n, CArray arf, DMat a) {
  if (Info bad =
          first_wrong("DTFTTR", {letter(transr, "NT", 1), letter<Uplo>(uplo, 2), size(n, 3), holds(a, n, 6)}))
    return bad;
  return unfold(transr, arf, full(as<Uplo>(uplo), NonUnit, n, a));
}

Info dtpttf(char transr, char uplo, idx n, CArray ap, DArray arf) {
  if (Info bad = first_wrong("DTPTTF", {letter(transr, "NT", 1), letter<Uplo>(uplo, 2), size(n, 3)}))
    return bad;
  return fold(packed(as<Uplo>(uplo), NonUnit, n, ap), transr, arf);
}

Info dtfttp(char transr, char uplo, idx n, CArray arf, DArray ap) {
  if (Info bad = first_wrong("DTFTTP", {letter(transr, "NT", 1), letter<Uplo>(uplo, 2), size(n, 3)}))
    return bad;
  return unfold(transr, arf, packed(as<Uplo>(uplo), NonUnit, n, ap));
}

}  // namespace lapack
