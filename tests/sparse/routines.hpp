/*
 * Maps a value type and an index type to the C routines for them at compile time, so that a typed
 * test can write Routines<T, Int>::mv instead of a name with letters in it. Each member is a
 * constant function pointer with the exact type of its routine, so arguments are still checked
 * against the C signature.
 */
#pragma once

// The routines that make handles and the drivers behind them, by types instead of names.

#include "core_api/sparse.hpp"
#include "kernel_api/sparse_handles.hpp"

namespace qel::test {

// Declared without a body: a pair of types that has no specialization below fails to compile
// instead of picking a wrong routine.
template <class T, class Int>
struct Routines;
// p goes into the names that depend on the value type, w into all of them. Hints, optimize and
// destroy have no p, so specializations with the same w share them. The names up to destroy end in
// _avx2, those from mv on do not.
#define ROUTINES(w, Int, p, T)                                                  \
  template <>                                                                   \
  struct Routines<T, Int> {                                                     \
    static constexpr auto create_csr = qel_sparse_##p##_create_csr_##w##_avx2;  \
    static constexpr auto create_csc = qel_sparse_##p##_create_csc_##w##_avx2;  \
    static constexpr auto create_coo = qel_sparse_##p##_create_coo_##w##_avx2;  \
    static constexpr auto create_bsr = qel_sparse_##p##_create_bsr_##w##_avx2;  \
    static constexpr auto set_value = qel_sparse_##p##_set_value_##w##_avx2;    \
    static constexpr auto mv_hint = qel_sparse_set_mv_hint_##w##_avx2;          \
    static constexpr auto dotmv_hint = qel_sparse_set_dotmv_hint_##w##_avx2;    \
    static constexpr auto mm_hint = qel_sparse_set_mm_hint_##w##_avx2;          \
    static constexpr auto sv_hint = qel_sparse_set_sv_hint_##w##_avx2;          \
    static constexpr auto sm_hint = qel_sparse_set_sm_hint_##w##_avx2;          \
    static constexpr auto symgs_hint = qel_sparse_set_symgs_hint_##w##_avx2;    \
    static constexpr auto lu_hint = qel_sparse_set_lu_smoother_hint_##w##_avx2; \
    static constexpr auto sorv_hint = qel_sparse_set_sorv_hint_##w##_avx2;      \
    static constexpr auto optimize = qel_sparse_optimize_##w##_avx2;            \
    static constexpr auto destroy = qel_sparse_destroy_##w##_avx2;              \
    static constexpr auto mv = qel_sparse_##p##_mv_##w;                         \
    static constexpr auto dotmv = qel_sparse_##p##_dotmv_##w;                   \
    static constexpr auto mm = qel_sparse_##p##_mm_##w;                         \
    static constexpr auto trsv = qel_sparse_##p##_trsv_##w;                     \
    static constexpr auto trsm = qel_sparse_##p##_trsm_##w;                     \
    static constexpr auto symgs = qel_sparse_##p##_symgs_##w;                   \
    static constexpr auto symgs_mv = qel_sparse_##p##_symgs_mv_##w;             \
    static constexpr auto lu_smoother = qel_sparse_##p##_lu_smoother_##w;       \
    static constexpr auto sorv = qel_sparse_##p##_sorv_##w;                     \
  };
// The list macro supplies the four arguments of each specialization, so the pairs available are
// those it lists.
QEL_SPARSE_SDCZ(ROUTINES)
#undef ROUTINES

}  // namespace qel::test
