#include "lapack/kernel/tridiagonal_eigen/tridiagonal_eigen.hpp"
#include "lapack/iface/border.hpp"
#include "lapack/kernel/tridiagonal_eigen/secular.hpp"

namespace {

using lapack::tree_entry, lapack::border::Arguments;

// The arrays of a tree of merges are as long as the whole tree needs, which no argument tells. A call reaches
// as far as the last node that it reads or writes, and as far as the pointers of that node say. The tree is
// given by the arguments `at` to `at + 2`.
bool is_node(Arguments a, int at) {
  return a[at + 1] >= 1 && a[at + 1] <= a[at] && a[at] < 30 && a[at + 2] >= 0;
}
idx node(Arguments a, int at) { return tree_entry(a[at], a[at + 1], a[at + 2]); }
idx behind_children(Arguments a, int at) { return tree_entry(a[at], a[at + 1] - 1, 2 * a[at + 2] + 2); }
idx used(Arguments a, int pointers, idx node) {
  return static_cast<const edge::Public*>(a.p[pointers - 1])[node - 1] - 1;
}

bool merges(Arguments a) { return a[2] > 0 && is_node(a, 4); }
// dlaed7 appends its record, or at the root writes it over the others.
idx with_record(Arguments a, int pointers, idx length) {
  const idx before = used(a, pointers, node(a, 4));
  return a[5] == a[4] ? max(before, length) : before + length;
}
bool reads_from_level(Arguments a, idx level) { return a[1] > 0 && is_node(a, 2) && a[3] > level; }

}  // namespace

LAPACK(dlae2, DLAE2, 5)
LAPACK(dlaev2, DLAEV2, 7)
LAPACK(dsteqr, DSTEQR, 8)
INTERNAL(dlaq5, 6)
INTERNAL(dlaq6, 6)
LAPACK(dsterf, DSTERF, 4)
LAPACK(dpteqr, DPTEQR, 8)

LAPACK(dstedc, DSTEDC, 11, IWORK(9))
LAPACK(dlaed0, DLAED0, 12, WORK(11, 5 * a[3]))
INTERNAL(xdlaed0, 12)
LAPACK(dlaed1, DLAED1, 10, INOUT(5, a[1]), WORK(9, 4 * a[1]))
LAPACK(dlaed2, DLAED2, 17, INOUT(7, a[2]), OUT(13, a[2]), OUT(14, a[2]), OUT(15, a[2]), OUT(16, a[2]))
LAPACK(dlaed3, DLAED3, 14, IN(10, min(a[1], a[2])), IN(11, min(a[2], 2)))
LAPACK(dlaed4, DLAED4, 8)
LAPACK(dlaed5, DLAED5, 6)
LAPACK(dlaed6, DLAED6, 8)
LAPACK(dlaed7, DLAED7, 22, INOUT(10, a[2]), INOUT(14, node(a, 4) + 1, merges(a)),
       INOUT(15, node(a, 4) + 1, merges(a)), INOUT(16, with_record(a, 15, a[2]), merges(a)),
       INOUT(17, node(a, 4) + 1, merges(a)), INOUT(18, 2 * with_record(a, 17, a[2] - 1), merges(a)),
       WORK(21, 4 * a[2]))
LAPACK(dlaed8, DLAED8, 22, IN(8, a[3]), OUT(16, a[3]), OUT(18, 2 * a[3]), OUT(20, a[3]), OUT(21, a[3]))
LAPACK(dlaed9, DLAED9, 13)
LAPACK(dlaeda, DLAEDA, 14, IN(5, behind_children(a, 2), reads_from_level(a, 1)),
       IN(6, used(a, 5, behind_children(a, 2)), reads_from_level(a, 1)),
       IN(7, behind_children(a, 2), reads_from_level(a, 1)),
       IN(8, 2 * used(a, 7, behind_children(a, 2)), reads_from_level(a, 1)),
       IN(11, behind_children(a, 2), reads_from_level(a, 0)))
