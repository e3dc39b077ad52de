// The matrix copies take their complex factors by value, as C passes them.
#include <complex.h>
#include <stddef.h>

// Chains the three copies so that a factor lost or wrongly passed in one shows at the end. For the
// second element, b = (2 - i)(3 + 4i) = 10 + 5i, then c = (2 - 11i) + (3 + 5i)(10 + 5i) = 7 + 54i,
// and scaling by beta gives -249 + 197i. These small whole numbers are exact even in float, so the
// comparison can be for equality.
#define CHECK(p, T)                                                                                     \
  void jorv_trans_jorv_##p##omatcopy(char, char, size_t, size_t, T, const T*, size_t, T*, size_t);      \
  void jorv_trans_jorv_##p##omatadd(char, char, char, size_t, size_t, T, const T*, size_t, T, const T*, \
                                    size_t, T*, size_t);                                                \
  void jorv_trans_jorv_##p##imatcopy(char, char, size_t, size_t, T, T*, size_t, size_t);                \
  static int p##_is_right(void) {                                                                       \
    const T alpha = 2 - I, beta = 3 + 5 * I, a[2] = {1 + 2 * I, 3 - 4 * I};                             \
    T b[2], c[2];                                                                                       \
    jorv_trans_jorv_##p##omatcopy('C', 'C', 2, 1, alpha, a, 2, b, 1);                                   \
    jorv_trans_jorv_##p##omatadd('C', 'N', 'T', 2, 1, alpha, a, 2, beta, b, 1, c, 2);                   \
    jorv_trans_jorv_##p##imatcopy('C', 'N', 2, 1, beta, c, 2, 2);                                       \
    return c[1] == beta * (alpha * a[1] + beta * alpha * (3 + 4 * I));                                  \
  }
// Both precisions are needed, as calling conventions may pass the two complex types in different
// registers.
CHECK(c, float _Complex)
CHECK(z, double _Complex)

// The first calls find their kernels, the second go straight there.
int main(void) { return !(c_is_right() && z_is_right() && c_is_right() && z_is_right()); }
