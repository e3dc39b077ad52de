// Triangles by their columns, however they are stored: in full, packed or as a band. The entries beside a
// diagonal one stand just before it in an upper triangle and just after it in a lower one.
#pragma once

#include "base/views.hpp"

namespace lapack {

// The entries of one column in the rows row ... row + n - 1.
struct Column {
  const double* p;
  idx row, n;
};

struct Triangle {
  Uplo uplo;
  Diag diag;
  idx n;
  idx width;  // how many entries there are beside a diagonal one, at most
  const double* p;
  idx first;           // where the first diagonal entry is
  idx step, bend = 0;  // from diagonal entry j to the next one: step + j * bend

  INLINE const double& diagonal(idx j) const { return p[first + (j - 1) * step + j * (j - 1) / 2 * bend]; }
  INLINE const double& operator()(idx i, idx j) const { return (&diagonal(j))[i - j]; }  // a stored entry
  INLINE Column beside(idx j) const {
    const idx length = min(width, uplo == Upper ? j - 1 : n - j);
    return uplo == Upper ? Column{&diagonal(j) - length, j - length, length}
                         : Column{&diagonal(j) + 1, j + 1, length};
  }
  // All that is stored of column j: a unit diagonal is not.
  Column column(idx j) const {
    Column all = beside(j);
    if (diag == Unit) return all;
    ++all.n;
    return uplo == Upper ? all : Column{all.p - 1, all.row - 1, all.n};
  }
  double pivot(idx j) const { return diag == Unit ? 1 : diagonal(j); }
};

// One that is made of an array which may be written.
struct WritableTriangle : Triangle {
  INLINE explicit WritableTriangle(const Triangle& triangle) : Triangle(triangle) {}
  INLINE double& operator()(idx i, idx j) const { return const_cast<double&>(Triangle::operator()(i, j)); }

  // Of the symmetric matrix: interchanges the rows and columns r and s in the block from `first` to `last`.
  INLINE void interchange(idx r, idx s, idx first, idx last) const {
    if (r == s) return;
    const idx low = min(r, s), high = max(r, s);
    const WritableTriangle a = *this;
    const auto swap = [](double& x, double& y) INLINED {
      const double moved = x;
      x = y, y = moved;
    };
    swap(a(low, low), a(high, high));
    if (uplo == Lower) {
      for (idx j = first; j < low; ++j) swap(a(low, j), a(high, j));
      for (idx j = low + 1; j < high; ++j) swap(a(j, low), a(high, j));
      for (idx i = high + 1; i <= last; ++i) swap(a(i, low), a(i, high));
    } else {
      for (idx i = first; i < low; ++i) swap(a(i, low), a(i, high));
      for (idx j = low + 1; j < high; ++j) swap(a(low, j), a(j, high));
      for (idx j = high + 1; j <= last; ++j) swap(a(low, j), a(high, j));
    }
  }
};

// Where entry (i, j) of a packed triangle of order n stands, from 1.
INLINE idx packed_place(Uplo uplo, idx n, idx i, idx j) {
  return i + (uplo == Upper ? j : 2 * n - j) * (j - 1) / 2;
}

INLINE Triangle full(Uplo uplo, Diag diag, idx n, CMat a) { return {uplo, diag, n, n - 1, a.p, 0, a.ld + 1}; }
inline Triangle packed(Uplo uplo, Diag diag, idx n, CArray ap) {
  return uplo == Upper ? Triangle{uplo, diag, n, n - 1, ap.p, 0, 1, 1}
                       : Triangle{uplo, diag, n, n - 1, ap.p, 0, n + 1, -1};
}
inline Triangle band(Uplo uplo, Diag diag, idx n, idx kd, CMat ab) {
  return {uplo, diag, n, kd, ab.p, uplo == Upper ? kd : 0, ab.ld};
}

}  // namespace lapack
