/*
 * Gives the drivers a table of kernels that is fixed at compile time: a member of Kernels<T, Int>
 * carries the library, the symbol and the signature of one kernel in its type. A driver picks the
 * table by its own template parameters and calls the members like functions, as Product in
 * sparse_mm.cpp does through K. KERNEL declares one member, KERNELS the table for one pair of
 * types, and QEL_SPARSE_SDCZ repeats it for the pairs it lists, so a new row names a symbol for
 * every one of those pairs.
 */
#pragma once

// The kernels that the drivers of sparse matrices call, by type: Kernels<T, Int>::csr_mv_def_ker
// is qel_sparse_d_csr_mv_def_ker_i4_avx2 for double and int32_t.

#include "kernel_api/sparse_mm.hpp"
#include "kernel_api/sparse_mv.hpp"
#include "kernel_api/sparse_products.hpp"
#include "kernel_api/sparse_smoothers.hpp"
#include "kernel_api/sparse_solves.hpp"

namespace qel::sparse {

// Has no general definition, so a pair of types without a table stops the build as soon as a
// member is named.
template <class T, class Int>
struct Kernels;

// The member's name goes into the symbol as it is written, so renaming a member asks for another
// symbol. Result and parameters do not show in the symbol; they have to agree with the kernel
// itself. The parameters come last, as `...`, because their lists contain commas.
#define KERNEL(w, p, result, name, ...)                                                 \
  static constexpr Bound<"libqel_avx2.so.2", "qel_sparse_" #p "_" #name "_" #w "_avx2", \
                         result(__VA_ARGS__)>                                           \
      name{};
// `w` and `p` go into the symbols, `Int` and `T` into the types, so they have to match: i4 with
// int32_t, d with double. Some rows add parameters to those of their macro: `T, T, T*, Int` ends
// the signature with double, double, double*, int32_t for that pair.
#define KERNELS(w, Int, p, T)                                                                   \
  template <>                                                                                   \
  struct Kernels<T, Int> {                                                                      \
    /* products with a vector */                                                                \
    KERNEL(w, p, int32_t, csr_mv_def_ker, QEL_SPARSE_MV_DEFAULT(T, Int))                        \
    KERNEL(w, p, int32_t, csc_mv_def_ker, QEL_SPARSE_MV_DEFAULT(T, Int))                        \
    KERNEL(w, p, int32_t, bsr_mv_def_ker, QEL_SPARSE_BSR_MV_DEFAULT(T, Int))                    \
    KERNEL(w, p, void, bsr0ng_n_mv_ker, QEL_SPARSE_BSR_MV(T, Int))                              \
    KERNEL(w, p, void, bsr1ng_n_mv_ker, QEL_SPARSE_BSR_MV(T, Int))                              \
    KERNEL(w, p, void, csr_ng_n_mv_ker_b, QEL_SPARSE_MV_PATTERN(T, Int))                        \
    KERNEL(w, p, void, csr_ng_t_mv_ker, QEL_SPARSE_MV_TRANSPOSED(T, Int))                       \
    KERNEL(w, p, void, csr_mv_merge, QEL_SPARSE_MERGE(T, Int))                                  \
    KERNEL(w, p, void, xESB_SpMV_8, QEL_SPARSE_MV_SLICES(T, Int))                               \
    KERNEL(w, p, void, ESB_SpDOTMV_8, QEL_SPARSE_DOTMV_SLICES(T, Int))                          \
    /* with a dense matrix */                                                                   \
    KERNEL(w, p, int32_t, csr_ng_n_mm_c_ker, QEL_SPARSE_CSR_MM(T, Int))                         \
    KERNEL(w, p, int32_t, csr_ng_n_mm_f_ker, QEL_SPARSE_CSR_MM(T, Int))                         \
    KERNEL(w, p, int32_t, bsr_ng_n_mm_rows, QEL_SPARSE_BSR_MM(T, Int))                          \
    /* with a dense result, and sums */                                                         \
    KERNEL(w, p, void, csr__g_n_syrkd_alf_c_ker, QEL_SYRKD_N(T, Int), T, T, T*, Int)            \
    KERNEL(w, p, void, csr__g_n_syrkd_alf_f_ker, QEL_SYRKD_N(T, Int), T, T, T*, Int)            \
    KERNEL(w, p, void, csr__g_t_syrkd_alf_c_ker, QEL_SYRKD_T(T, Int), T, T, T*, Int)            \
    KERNEL(w, p, void, csr__g_t_syrkd_alf_f_ker, QEL_SYRKD_T(T, Int), T, T, T*, Int)            \
    KERNEL(w, p, void, csr__g_n_syprd_c_ker, QEL_SYPRD(T, Int))                                 \
    KERNEL(w, p, void, csr__g_n_syprd_f_ker, QEL_SYPRD(T, Int))                                 \
    KERNEL(w, p, void, add_sorted_ker, QEL_ADD_SORTED(T, Int))                                  \
    KERNEL(w, p, void, add_unsorted_ker, QEL_ADD_UNSORTED(T, Int))                              \
    /* solves and smoothers */                                                                  \
    KERNEL(w, p, int32_t, bsr_ntl_sv_ker, QEL_SPARSE_BSR_SV_ROW(T, Int))                        \
    KERNEL(w, p, int32_t, bsr_ntu_sv_ker, QEL_SPARSE_BSR_SV_ROW(T, Int))                        \
    KERNEL(w, p, int32_t, bsr_ntd_sv_ker, QEL_SPARSE_BSR_SV_DIAGONAL(T, Int))                   \
    KERNEL(w, p, int32_t, csr__g_n_symgs_def, QEL_SPARSE_SYMGS_DEF(T, Int))                     \
    KERNEL(w, p, int32_t, csr__g_n_symgs_mv_def, QEL_SPARSE_SYMGS_MV_DEF(T, Int))               \
    KERNEL(w, p, int32_t, csr_seq_fw_sor_def, QEL_SPARSE_SOR(T, Int))                           \
    KERNEL(w, p, int32_t, csr_lu_smoother_def_ker, QEL_SPARSE_LU_ROWS(T, Int)) /* benchmarks */ \
    KERNEL(w, p, int32_t, bsr_ng_lu_smoother_lower_solve_def, QEL_SPARSE_LU_DOWN(T, Int))       \
    KERNEL(w, p, int32_t, bsr_ng_lu_smoother_upper_solve_def, QEL_SPARSE_LU_UP(T, Int))         \
  };
// The list passes its arguments in the order w, Int, p, T, on which DRIVER in sparse.hpp relies as
// well.
QEL_SPARSE_SDCZ(KERNELS)
#undef KERNELS
#undef KERNEL

}  // namespace qel::sparse
