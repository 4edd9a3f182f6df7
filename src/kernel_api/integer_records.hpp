#pragma once

// The records of a blocked product of small integers,
// C := alpha * (op(A) + ao) * (op(B) + bo) + beta * C + co.
// Like those of the other products they are shared with the core library.

#include "kernel_api/gemm_records.hpp"

namespace qel {

// What co holds: one value, one for each column or one for each row.
enum class OffsetKind : int32_t { fixed, by_column, by_row, none, unknown = -1 };

struct IntegerOpDesc {
  const char *side_opt, *uplo_opt, *diag_opt, *transa_opt, *transb_opt, *offsetc_opt;
  float alpha, beta;
  int32_t side, uplo, diag;  // 2: none
  int32_t transa, transb;    // as in GemmOpDesc
  OffsetKind offsetc;
  uint32_t kind;  // 11
  uint32_t thread_kind;
  const void *ao, *bo;
  const int32_t* co;
};
static_assert(sizeof(IntegerOpDesc) == 112 && offsetof(IntegerOpDesc, alpha) == 48);
static_assert(offsetof(IntegerOpDesc, kind) == 80 && offsetof(IntegerOpDesc, ao) == 88);

struct IntegerMatDesc : GemmMatDesc {
  using OffsetAddress = const void* (*)(int64_t i, int64_t j, const IntegerMatDesc*);

  const void* offset;         // ao, bo or co
  int32_t* sums;              // of the lines of packed panels
  OffsetAddress offset_addr;  // of the offset of element (i, j)
};
static_assert(sizeof(IntegerMatDesc) == 104);

using IntegerBufs = Bufs<IntegerMatDesc>;

// The word blk_info::kernel_flag is the core library's answer about dot-product instructions.
struct IntegerKernelInfo {
  using Matrix = const IntegerMatDesc*;
  // `offset` is the other operand's: where it is not zero, the sums of the lines are needed.
  using Pack = void (*)(Matrix source, IntegerMatDesc* panel, const float*, const int64_t*,
                        const void* offset);
  // C := the product of the packed blocks with their offsets, or C += it when beta is not zero.
  using Multiply = void (*)(const float*, Matrix a, Matrix b, const float* beta, Matrix c,
                            const void*, const OffsetKind* offsetc);

  int64_t sixteen, four, one;  // for the core library
  const char* name;            // in warnings
  Pack pack_a, pack_b;
  void (*scale)(Matrix c, const float* beta, OffsetKind offsetc);
  void* no_diagonal;
  Multiply multiply;
  void* no_triangle;
  int64_t (*driver)(const IntegerOpDesc*, Matrix a, Matrix b, Matrix c, const IntegerBufs*,
                    const IntegerKernelInfo*);
  void (*fallback)(const IntegerOpDesc*, Matrix a, Matrix b, Matrix c);
  void* unused[2];
  blk_info blocking;
};
static_assert(offsetof(IntegerKernelInfo, multiply) == 64);
static_assert(offsetof(IntegerKernelInfo, blocking) == 112);

// Element (i, j) of op(X) is the first of the block.
inline IntegerMatDesc part(const IntegerMatDesc& x, int64_t i, int64_t j, int64_t rows,
                           int64_t cols) {
  IntegerMatDesc block = x;
  static_cast<GemmMatDesc&>(block) = part(static_cast<const GemmMatDesc&>(x), i, j, rows, cols);
  if (x.offset && x.offset_addr) block.offset = x.offset_addr(i, j, &x);
  return block;
}

void initialize_buffers(int64_t elem_size, const IntegerMatDesc* a, const IntegerMatDesc* b,
                        const blk_info*, IntegerBufs*);

}  // namespace qel
