#pragma once

// The records of a blocked level-3 call. The core library builds and reads them too, so their
// layouts are fixed.

#include "base/complex.hpp"
#include "base/export.hpp"
#include "base/options.hpp"

namespace qel {

// ---- the register tile: what the panels, the kernels and the blocks are multiples of ----

template <class T>
inline constexpr int tile_rows = 96 / sizeof(T);
template <class T>
inline constexpr int tile_columns = Complex<T> ? 2 : 4;
// Products up to this depth are never cut along it: small ones can do without the records of a
// call.
inline constexpr int64_t least_depth = 128;
// Of B that are packed at a time.
template <class T>
inline constexpr int64_t most_columns = 1536 / sizeof(T);

// A smaller m, when only A is transposed, or else a smaller n is not worth packing for.
template <class T>
inline constexpr int packed_rows = std::same_as<T, float> ? 12
                                   : sizeof(T) == 8       ? 8
                                                          : 6;
template <class T>
inline constexpr int packed_columns = tile_columns<T>;

// ---- operands ----

// The last four are the products that SYR2K and HER2K consist of, A with B and B with A.
enum class Operation : uint32_t {
  gemm,
  symm,
  hemm,
  syrk,
  herk,
  syr2k,
  her2k,
  trmm,
  trsm,
  gemmt,
  syr2k_ab = 12,
  syr2k_ba,
  her2k_ab,
  her2k_ba
};

template <class T>
struct GemmOpDesc {
  const char *side_opt, *uplo_opt, *diag_opt, *transa_opt, *transb_opt;  // null where there is none
  T alpha, beta;
  int32_t side;            // 0 left, 1 right, 2 none
  int32_t uplo;            // 0 upper, 1 lower, 2 none
  int32_t diag;            // 0 unit, 1 non-unit, 2 none
  int32_t transa, transb;  // 0 none, 1 transposed, 2 conjugate-transposed, 3 no such operand
  Operation op;
};
static_assert(sizeof(GemmOpDesc<float>) == 72 && sizeof(GemmOpDesc<double>) == 80);
static_assert(sizeof(GemmOpDesc<ComplexFloat>) == 80 && sizeof(GemmOpDesc<ComplexDouble>) == 96);
static_assert(offsetof(GemmOpDesc<float>, side) == 48 && offsetof(GemmOpDesc<float>, op) == 68);
static_assert(offsetof(GemmOpDesc<ComplexDouble>, beta) == 56);
static_assert(offsetof(GemmOpDesc<ComplexDouble>, transa) == 84);

// An operand X, described as op(X), or packed panels of it: `rows` is then the depth and `cols` the
// dimension that is cut into panels.
struct GemmMatDesc {
  enum Flags : uint32_t {
    not_transposed = 1,
    transposed = 2,
    conjugate_transposed = 4,
    lower_triangle = 8,
    upper_triangle = 16,
    non_unit_diagonal = 32,
    unit_diagonal = 64,
    packed_panel = 128
  };

  void* base;
  int64_t rows, cols, ld;
  int64_t depth_unroll, panel_width, padded_rows;
  int64_t elem_size;
  uint32_t flags;
  void* (*addr)(int64_t i, int64_t j, const GemmMatDesc*);  // of element (i, j) of op(X)
};
static_assert(sizeof(GemmMatDesc) == 80 && offsetof(GemmMatDesc, addr) == 72);

// ---- blocking, memory and routines of one call ----

struct blk_info {
  enum Mode : uint32_t { ordinary = 2, packed_a = 4, no_copy = 16 };
  enum BufferScheme : uint32_t { packed_scheme = 2 };

  uint32_t variant, mode, loop_order, buffer_scheme;
  uint64_t kernel_flag;
  int64_t m_r, n_r, k_unroll;
  int64_t pack_round, line_round_a, line_round_b, vector_elems;
  uint64_t (*validate)(blk_info*);  // 0 when it had to correct the tile
};
static_assert(sizeof(blk_info) == 88 && offsetof(blk_info, m_r) == 24);

// Block sizes and panels. Integer panels have descriptors of their own
// (integer_records.hpp).
template <class Matrix>
struct Bufs {
  enum Mode : uint32_t { a_only = 1, b_only = 2, both = 3, many_b = 4, many_a = 5 };

  void *raw, *header;
  Matrix a_panel, b_panel;
  uint32_t mode;
  int64_t mb, nb, kb;
  int64_t a_offset, a_align, b_offset, b_align;
  int64_t copies;
  int32_t (*get)(Bufs*);
  int64_t (*size)(const Bufs*);
  int32_t (*carve)(void* block, Bufs*);
  void (*free)(Bufs*);
};
using gemm_bufs = Bufs<GemmMatDesc>;
static_assert(sizeof(gemm_bufs) == 280 && offsetof(gemm_bufs, mode) == 176);
static_assert(offsetof(gemm_bufs, get) == 248);

// The routines of a call. A diagonal offset d says where the diagonal crosses a block: element
// (r, c) lies on it when c - r = d.
template <class T>
struct kernel_info {
  using Matrix = const GemmMatDesc*;
  using Pack = void (*)(Matrix source, GemmMatDesc* panel, const T* factor, const int64_t* d);
  // C := A * B when beta is zero, else C += A * B.
  using Multiply = void (*)(const T* alpha, Matrix a, Matrix b, const T* beta, Matrix c,
                            const int64_t* d);

  int64_t packed_rows, packed_columns;
  int64_t four;      // for the core library
  const char* name;  // in warnings
  void (*scale)(Matrix c, const T* beta);
  Pack pack_a, pack_b;
  void (*fix_diagonal)(GemmMatDesc* panel, int64_t d);
  Multiply multiply, multiply_triangular;
  int32_t (*driver)(GemmOpDesc<T>*, Matrix a, Matrix b, Matrix c, gemm_bufs*, const kernel_info*);
  int32_t (*fallback)(const GemmOpDesc<T>*, Matrix a, Matrix b, Matrix c);
  void (*scale_triangle)(Matrix c, const T* beta, const int64_t* d);
  // 2: no memory, and C is not yet computed.
  int32_t (*triangle_driver)(GemmOpDesc<T>*, Matrix a, Matrix b, Matrix c, const int64_t* d,
                             gemm_bufs*, const kernel_info*);
  blk_info blocking;
};
static_assert(sizeof(kernel_info<float>) == 200 && offsetof(kernel_info<float>, blocking) == 112);

// ---- how front ends fill them ----

inline void* blas_mat_desc_addr_n(int64_t i, int64_t j, const GemmMatDesc* x) {
  return static_cast<char*>(x->base) + (i + j * x->ld) * x->elem_size;
}
inline void* blas_mat_desc_addr_t(int64_t i, int64_t j, const GemmMatDesc* x) {
  return blas_mat_desc_addr_n(j, i, x);
}

// For whole panels: j is a multiple of the panel width.
inline void* packed_panel_addr(int64_t i, int64_t j, const GemmMatDesc* x) {
  const int64_t depth = round_up(x->rows, x->depth_unroll);
  return static_cast<char*>(x->base) + (i * x->panel_width + j * depth) * x->elem_size;
}

// op(X) with `rows` rows and `cols` columns; `triangle` adds flags.
template <class T>
GemmMatDesc describe(const T* x, int64_t rows, int64_t cols, int64_t ld, Op op = Op::none,
                     uint32_t triangle = 0) {
  const uint32_t flags = op == Op::none        ? GemmMatDesc::not_transposed
                         : op == Op::transpose ? GemmMatDesc::transposed
                                               : GemmMatDesc::conjugate_transposed;
  return {.base = const_cast<T*>(x),
          .rows = rows,
          .cols = cols,
          .ld = ld,
          .padded_rows = rows,
          .elem_size = sizeof(T),
          .flags = flags | triangle,
          .addr = is_transposed(op) ? blas_mat_desc_addr_t : blas_mat_desc_addr_n};
}

// The part of op(X) from element (i, j) on.
inline GemmMatDesc part(const GemmMatDesc& x, int64_t i, int64_t j, int64_t rows, int64_t cols) {
  GemmMatDesc block = x;
  block.base = x.addr(i, j, &x);
  block.rows = rows;
  block.cols = cols;
  return block;
}

template <class T>
void default_blocking(blk_info*);
template <class T>
void initialize_kernel_info(const GemmOpDesc<T>*, const GemmMatDesc* a, const GemmMatDesc* b,
                            const GemmMatDesc* c, const blk_info*, kernel_info<T>*);

// Block sizes and panels for op(A), m by k, and op(B), k by n. TRSM cuts the depth at whole tiles
// of the side its triangle is on.
template <class T>
void initialize_buffers(const GemmMatDesc* a, const GemmMatDesc* b, const blk_info*, gemm_bufs*);
template <class T>
void initialize_buffers_trsm(int32_t side, const GemmMatDesc* a, const GemmMatDesc* b,
                             const blk_info*, gemm_bufs*);

}  // namespace qel
