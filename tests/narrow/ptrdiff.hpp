// Comes before all else in the kernels of this folder's library, whose longest length is that of its idx.
#include <cstdint>
#undef PTRDIFF_MAX
#define PTRDIFF_MAX INT32_MAX
