// The exported routines that a descriptor holds, and the table it takes them from. A set's names.inc has
// LENT_ROUTINES once, SLOTS for each format, and then its table.
#pragma once

#define LENT_ROUTINES(Facts)                                                                             \
  EXPORT std::int32_t SYMBOL(dgemm_get_bufs)(std::int32_t request, void*& block, GemmDescriptor& desc) { \
    return place_areas(Facts::areas, request, block, desc);                                              \
  }                                                                                                      \
  EXPORT void SYMBOL(dgemm_free_bufs)(void* block) { serv::deallocate(block); }                          \
  EXPORT std::int32_t SYMBOL(dgemm_get_kernel_version)(void*, void*, void*, const idx& n, const idx& k,  \
                                                       void*, void*, void*, void*, void*, void*, void*,  \
                                                       void*, const GemmDescriptor& desc) {              \
    return Facts::own_version(n, k, desc);                                                               \
  }

#define COPY_SLOTS(Facts, op, a_name, b_name)                                                       \
  EXPORT void SYMBOL(a_name)(const idx& rows, const idx& depth, const double* a, const idx& lda,    \
                             double* packed, const idx& panel_size, const double* alpha) {          \
    Slots<Facts>::copya(op, rows, depth, {a, lda}, packed, panel_size, *alpha);                     \
  }                                                                                                 \
  EXPORT void SYMBOL(b_name)(const idx& depth, const idx& columns, const double* b, const idx& ldb, \
                             double* packed, const idx& panel_size, const double*) {                \
    Slots<Facts>::copyb(op, depth, columns, {b, ldb}, packed, panel_size);                          \
  }

#define EXT_SLOT(Facts, routine, suffix)                                                                 \
  EXPORT std::int32_t SYMBOL(dgemm_##routine##suffix)(                                                   \
      std::int32_t format, const char& trans, void*, void*, void*, const idx& rows, const idx& columns,  \
      const double* source, const idx& ld, double* const* packed, const idx& panel_size,                 \
      const double* alpha) {                                                                             \
    return ExtendedPacking<Facts::Extended>::routine(format, trans, rows, columns, {source, ld}, packed, \
                                                     panel_size, alpha);                                 \
  }

#define KER_SLOT(Facts, name)                                                                               \
  EXPORT void SYMBOL(name)(const char*, const char* transb, const idx& m, const idx& n, const idx& k,       \
                           const double*, const double* a, const idx& lda, const double* b, const idx& ldb, \
                           const double& beta, double* c, const idx& ldc, double*, std::int32_t b_form) {   \
    Slots<Facts>::ker(transb, m, n, k, a, lda, b, ldb, beta, {c, ldc}, b_form);                             \
  }

#define SLOTS(Facts, suffix)                                                                \
  EXPORT void SYMBOL(dgemm_get_blks_size##suffix)(const idx& m, const idx& n, const idx& k, \
                                                  GemmDescriptor& desc) {                   \
    Facts::propose(m, n, k, desc);                                                          \
  }                                                                                         \
  COPY_SLOTS(Facts, NoTrans, dgemm_copyan##suffix, dgemm_copybn##suffix)                    \
  COPY_SLOTS(Facts, Trans, dgemm_copyat##suffix, dgemm_copybt##suffix)                      \
  EXT_SLOT(Facts, copya_ext, suffix)                                                        \
  EXT_SLOT(Facts, copyb_ext, suffix)                                                        \
  KER_SLOT(Facts, dgemm_ker0##suffix)

// A line of the table. Conjugation changes nothing in real matrices.
#define KERNEL_ENTRY(Facts, suffix, ker)                                                          \
  GemmKernelEntry {                                                                               \
    Facts::mr, Facts::nr, Facts::kr, Facts::ext_factor, Facts::min_m, Facts::min_n, Facts::min_k, \
        Facts::version_set, SYMBOL(dgemm_get_blks_size##suffix), SYMBOL(dgemm_get_bufs_size),     \
        SYMBOL(dgemm_get_bufs), SYMBOL(dgemm_copyan##suffix), SYMBOL(dgemm_copyat##suffix),       \
        SYMBOL(dgemm_copyat##suffix), SYMBOL(dgemm_copybn##suffix), SYMBOL(dgemm_copybt##suffix), \
        SYMBOL(dgemm_copybt##suffix), SYMBOL(ker), SYMBOL(dgemm_copya_ext##suffix),               \
        SYMBOL(dgemm_copyb_ext##suffix)                                                           \
  }

// All of it, for a set with one kernel.
#define ONE_KERNEL(Facts)                                                            \
  LENT_ROUTINES(Facts)                                                               \
  SLOTS(Facts, )                                                                     \
  constinit const GemmKernelEntry KERNEL_TABLE[]{KERNEL_ENTRY(Facts, , dgemm_ker0)}; \
  constinit const std::int32_t KERNEL_INDEX[]{0};
