// What the core library asks before it uses anything else, and the names behind which this
// processor level has nothing.

#include "base/export.hpp"

// Defines a set of exported functions entirely through macros, with no shared state and no
// required order of calls. ANSWER produces functions that take nothing and return a constant,
// while EMPTY produces functions whose body does nothing. The list macros build names by pasting a
// type letter into them: with p as d, GEMM_SLOTS yields qel_blas_avx2_dgemm_get_kernel and
// qel_blas_avx2_xdgemm_par. A call to an empty slot computes nothing and reports no failure, since
// it returns void. Each name may be defined just once, so a slot that GEMM_SLOTS already produces
// must not be listed again by hand.
#define ANSWER(name, value) \
  QEL_EXPORT int32_t name() { return value; }

// The answer is a constant fixed at build time: nothing here examines the processor, so it reads 5
// on whatever machine the library is loaded. Uses of ANSWER need no semicolon, because the macro
// already expands to a whole function body.
ANSWER(dll_cpu_version, 5)  // AVX2 with FMA

ANSWER(qel_blas_avx2_get_kernel_api_version, 2)
ANSWER(qel_blas_avx2_get_ikernel_api_version, 2)
ANSWER(qel_blas_avx2_get_fkernel_api_version, 1)
ANSWER(qel_blas_avx2_get_hkernel_api_version, 1)
ANSWER(qel_blas_avx2_get_bkernel_api_version, 1)
ANSWER(qel_blas_avx2_get_e4m3kernel_api_version, 1)
ANSWER(qel_blas_avx2_get_e5m2kernel_api_version, 1)

#define SUPPORT(p, T) ANSWER(qel_blas_avx2_##p##gemm_api_support, 4)
QEL_FOR_SDCZ(SUPPORT)

// The core expects these slots under every kernel library.
#define EMPTY(name) \
  QEL_EXPORT void name() {}

#define GEMM_SLOTS(p, T)                            \
  EMPTY(qel_blas_avx2_##p##gemm_blk_info_bdz)       \
  EMPTY(qel_blas_avx2_##p##gemm_get_blks_size)      \
  EMPTY(qel_blas_avx2_##p##gemm_get_bufs_size)      \
  EMPTY(qel_blas_avx2_##p##gemm_get_kernel)         \
  EMPTY(qel_blas_avx2_##p##gemm_get_optimal_kernel) \
  EMPTY(qel_blas_avx2_##p##gemm_num_kernels)        \
  EMPTY(qel_blas_avx2_##p##gemm_set_blks_size)      \
  EMPTY(qel_blas_avx2_##p##gemm_zero_desc)          \
  EMPTY(qel_blas_avx2_x##p##gemm_bdz)               \
  EMPTY(qel_blas_avx2_x##p##gemm_par)
QEL_FOR_SDCZ(GEMM_SLOTS)

EMPTY(qel_blas_avx2_dgemm_blk_info_0_brc)
EMPTY(qel_blas_avx2_dgemm_blk_info_1_brc)
EMPTY(qel_blas_avx2_dgemm_blk_info_hi_thr_bdz)
EMPTY(qel_blas_avx2_xdgemm0_brc)
EMPTY(qel_blas_avx2_xdgemm1_1_brc)
EMPTY(qel_blas_avx2_xdgemm_hi_thr_bdz)
EMPTY(qel_blas_avx2_xsgemm0_brc)
EMPTY(qel_blas_avx2_hsum_all_matrices)
EMPTY(qel_blas_avx2_hsum_and_scale_matrices)

#define NARROW_GEMM_SLOTS(name)                        \
  EMPTY(qel_blas_avx2_##name##_initialize_buffers)     \
  EMPTY(qel_blas_avx2_##name##_initialize_kernel_info) \
  EMPTY(qel_blas_avx2_##name##_map_thread_to_kernel)
NARROW_GEMM_SLOTS(gemm_bf16bf16f32)
NARROW_GEMM_SLOTS(gemm_e4m3e4m3f32)
NARROW_GEMM_SLOTS(gemm_e5m2e5m2f32)
NARROW_GEMM_SLOTS(gemm_f16f16f32)
NARROW_GEMM_SLOTS(hgemm)

#define BOTH_WIDTHS(name) EMPTY(name##_i4_avx2) EMPTY(name##_i8_avx2)
#define SPARSE_SOLVE_SLOTS(p, T)                      \
  BOTH_WIDTHS(qel_sparse_##p##_sv_fwd_ker0_high_opt)  \
  BOTH_WIDTHS(qel_sparse_##p##_sv_fwd_ker1_high_opt)  \
  BOTH_WIDTHS(qel_sparse_##p##_sv_bwd_ker0_high_opt)  \
  BOTH_WIDTHS(qel_sparse_##p##_sv_bwd_ker1_high_opt)  \
  BOTH_WIDTHS(qel_sparse_##p##_sv_fwd_ker_n_high_opt) \
  BOTH_WIDTHS(qel_sparse_##p##_sv_esb_bwd_ker0_1thr)  \
  BOTH_WIDTHS(qel_sparse_##p##_sv_esb_fwd_ker_n_1thr)
QEL_FOR_SDCZ(SPARSE_SOLVE_SLOTS)
BOTH_WIDTHS(qel_sparse_s_void_foo)
BOTH_WIDTHS(qel_sparse_d_void_foo)
