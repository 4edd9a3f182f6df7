// Kernels for products of sparse matrices with a sparse result.
//
// Each name is a loop of result_rows.hpp with elements, blocks or neither in its places.

#include "kernel_api/sparse_products.hpp"
#include "sparse/results/result_rows.hpp"

using namespace qel;
using namespace qel::sparse;

// These macros paste parameter names into the initialiser of a factor: base, values, columns, row
// starts and row ends. The parameters of the kernels must therefore keep the pattern a_base,
// a_col, a_start, a_end.
#define PATTERN(a) \
  { a##_base, nullptr, a##_col, a##_start, a##_end }
#define GIVEN(a) \
  { a##_base, a, a##_col, a##_start, a##_end }
// Base 0 means that nothing is taken off: stored columns and offsets are used as indices just as
// they are, and the pointers passed in have to suit that.
#define AS_STORED(a) \
  { 0, a, a##_col, a##_start, a##_end }
// The base is taken off the row starts of C: with base 1, a start of 1 is element 0, while with
// base 0 it is element 1.
#define C_FROM(base) \
  { base, c, c_col, c_start }

// ---- compressed rows ----

// Patterns have no values, but each type has its names.
#define PATTERNS(w, Int, p, T)                                                                    \
  QEL_EXPORT void qel_sparse_##p##_csr__g_n_spmm_notr_row_struct_##w##_avx2(                      \
      QEL_SPMM_STRUCT(Int)) {                                                                     \
    count<Int>(first, last, marker, {0, nullptr, a_col, a_start, a_end},                          \
               {0, nullptr, b_col, b_start, b_end}, c_start);                                     \
  }                                                                                               \
  QEL_EXPORT void qel_sparse_##p##_csr__g_n_sypr_notr_row_struct_##w##_avx2(                      \
      QEL_SYPR_STRUCT(Int)) {                                                                     \
    count_triple<Int>(first, last, {marker, passed, row_col}, PATTERN(a), PATTERN(b), PATTERN(t), \
                      c_start, c_work);                                                           \
  }                                                                                               \
  QEL_EXPORT void qel_sparse_##p##_csr__g_n_syrk_notr_struct_##w##_avx2(QEL_SYRK_STRUCT(Int)) {   \
    count_upper<Int>(first, last, {marker, passed}, PATTERN(a), PATTERN(t), c_start, c_work);     \
  }
// A range writes the entries first + 1 to last, so ranges that meet do not overlap: rows 0 to 2
// write 1 to 3, and the next range begins with 4. The general count assigns them; the two for
// triangles add to `c_start` and `c_work`, so what these hold before is part of the sum.
QEL_SPARSE_SDCZ(PATTERNS)

template <class, bool>
struct Pattern : Nothing {
  // The unused template parameters match those of Elements, so the macros below take either as
  // `Cells`. It is constexpr because SYPR declares its cells so. product_handles.cpp leaves
  // `until_full` false and checks the length of each row, whereas the kernels here drop that
  // answer.
  constexpr Pattern() : Nothing{.until_full = true} {}
};
// `fused` is known only at run time, so both loops are instantiated and one is chosen per call.
// The offsets of C are used as they are, and its base enters only through the shift of the
// columns. `marker` is indexed by columns as B stores them.
#define SPMM(suffix, stands, Cells, w, Int, p, T)                                          \
  QEL_EXPORT void qel_sparse_##p##_csr__g_n_spmm_notr_row##suffix##_##w##_avx2(            \
      QEL_SPMM_ROW(T, Int)) {                                                              \
    const auto with = [&](const auto& cells) {                                             \
      multiply<stands, T, Int>(first, last, marker, AS_STORED(a), AS_STORED(b), C_FROM(0), \
                               Int(c_base - b_base), cells);                               \
    };                                                                                     \
    fused ? with(Cells<T, true>{}) : with(Cells<T, false>{});                              \
  }
// The unnamed Int is not used, but it holds its position in the parameter list. `marker` serves
// both multiplications: WorkRow sets it back to -1 after the row of A * B, before the product with
// T uses it again.
#define SYPR(suffix, stands, Cells, w, Int, p, T)                                          \
  QEL_EXPORT void qel_sparse_##p##_csr__g_n_sypr_notr_row##suffix##_##w##_avx2(            \
      QEL_SYPR_ROWS(T, Int), Int, QEL_SYPR_MATRICES(T, Int)) {                             \
    constexpr Cells<T, false> cells;                                                       \
    multiply_triple<stands, T, Int>(first, last, {marker, passed, row_col, row}, GIVEN(a), \
                                    GIVEN(b), GIVEN(t), C_FROM(c_base), cells, cells);     \
  }
// Without a suffix a kernel writes columns and values, with _pattern only columns, with _values
// only values. The last needs the columns of C in place, in any order within a row, since it looks
// up each position from them.
#define ROWS(w, Int, p, T)                                                                   \
  SPMM(, false, Elements, w, Int, p, T)                                                      \
  SPMM(_pattern, false, Pattern, w, Int, p, T)                                               \
  SPMM(_values, true, Elements, w, Int, p, T)                                                \
  SYPR(, false, Elements, w, Int, p, T)                                                      \
  SYPR(_pattern, false, Pattern, w, Int, p, T)                                               \
  SYPR(_values, true, Elements, w, Int, p, T)                                                \
  QEL_EXPORT void qel_sparse_##p##_csr__g_n_syrk_notr_row_##w##_avx2(QEL_SYRK_ROW(T, Int)) { \
    multiply_upper<false, T, Int>(first, last, {marker, passed}, GIVEN(a), GIVEN(t),         \
                                  C_FROM(c_base), Elements<T, false>{});                     \
  }
QEL_SPARSE_SDCZ(ROWS)

// ---- blocks; names say which factors and results have blocks by rows, which by columns ----

constexpr bool by_columns(const char* layouts, int i) { return layouts[i] == 'c'; }

// The three letters stand for A, B and C, so crr has only A by columns. Here `marker` is indexed
// by columns as C stores them, unlike in the kernels for elements: with B from 1 and C from 0,
// column 5 of B uses marker[4].
#define BSR_SPMM(layouts, suffix, stands, w, Int, p, T)                                           \
  QEL_EXPORT void qel_sparse_##p##_bsr__g_n_spmm_notr_row_##layouts##suffix##_##w##_avx2(         \
      QEL_SPMM_ROW(T, Int), Int size) {                                                           \
    const Blocks<T> blocks{{stands ? Pass::values : Pass::all, size, by_columns(#layouts, 0),     \
                            by_columns(#layouts, 1), by_columns(#layouts, 2)}};                   \
    multiply<stands, T, Int>(first, last, marker + (c_base - b_base), AS_STORED(a), AS_STORED(b), \
                             C_FROM(0), Int(c_base - b_base), blocks);                            \
  }
// The first letter stands for A and T, the second for B and C. With rc the work row of A * B is
// kept by rows, as it lies by columns only if both letters are c.
#define BSR_SYPR(layouts, suffix, stands, w, Int, p, T)                                           \
  QEL_EXPORT void qel_sparse_##p##_bsr__g_n_sypr_notr_##layouts##suffix##_##w##_avx2(             \
      QEL_SYPR_ROWS(T, Int), QEL_SYPR_MATRICES(T, Int), Int size) {                               \
    const auto blocks = triple_blocks<T>(size, by_columns(#layouts, 0), by_columns(#layouts, 1)); \
    multiply_triple<stands, T, Int>(first, last, {marker, passed, row_col, row}, GIVEN(a),        \
                                    GIVEN(b), GIVEN(t), C_FROM(c_base), blocks.first,             \
                                    blocks.second);                                               \
  }
// One letter is read, as A, T and C share a storage; so only rr and cc are made.
#define BSR_SYRK(layouts, w, Int, p, T)                                                            \
  QEL_EXPORT void qel_sparse_##p##_bsr__g_n_syrk_notr_##layouts##_##w##_avx2(QEL_SYRK_ROW(T, Int), \
                                                                             Int size) {           \
    constexpr bool columns = by_columns(#layouts, 0);                                              \
    multiply_upper<false, T, Int>(first, last, {marker, passed}, GIVEN(a), GIVEN(t),               \
                                  C_FROM(c_base),                                                  \
                                  Blocks<T>{{Pass::all, size, columns, columns, columns}});        \
  }
// The empty argument leaves the name without a suffix.
#define ALL_AND_VALUES(M, layouts, ...) \
  M(layouts, , false, __VA_ARGS__) M(layouts, _values, true, __VA_ARGS__)
// For general products C is by columns only if both factors are, the rule by which
// multiply_handles() sets the storage of its result. Other combinations have no kernel.
#define BLOCKS(...)                          \
  ALL_AND_VALUES(BSR_SPMM, rrr, __VA_ARGS__) \
  ALL_AND_VALUES(BSR_SPMM, ccc, __VA_ARGS__) \
  ALL_AND_VALUES(BSR_SPMM, crr, __VA_ARGS__) \
  ALL_AND_VALUES(BSR_SPMM, rcr, __VA_ARGS__) \
  ALL_AND_VALUES(BSR_SYPR, rr, __VA_ARGS__)  \
  ALL_AND_VALUES(BSR_SYPR, rc, __VA_ARGS__)  \
  ALL_AND_VALUES(BSR_SYPR, cc, __VA_ARGS__)  \
  ALL_AND_VALUES(BSR_SYPR, cr, __VA_ARGS__) BSR_SYRK(rr, __VA_ARGS__) BSR_SYRK(cc, __VA_ARGS__)
// Each width and type gets 8 kernels for A * B, 8 for A * B * T and 2 for A * T.
QEL_SPARSE_SDCZ(BLOCKS)
