// GEMM of small integers. An export makes the record of its call; small products are multiplied at
// once, the others by integer_driver. Their routines are in integer_routines.cpp, and the kernel of
// all is in integer_kernel.hpp.

#include "blas/level3/narrow/integer_gemm.hpp"

#include "blas/level3/blocked/call.hpp"
#include "blas/level3/blocked/driver.hpp"
#include "core_api/memory.hpp"
#include "kernel_api/integer_gemm.hpp"

namespace qel {
namespace {

using Matrix = const IntegerMatDesc*;

// The cast comes before the addition, so ld counts elements of four bytes and not bytes.
int32_t* column(const IntegerMatDesc& c, int64_t j) {
  return static_cast<int32_t*>(c.base) + j * c.ld;
}

// ---- what floating-point factors do to C ----

void add_offset(const IntegerMatDesc& c, int64_t j, OffsetKind offsetc) {
  // Unsigned sums wrap where signed ones would be undefined: 2147483647 plus an offset of 1
  // becomes -2147483648.
  const auto* const co = static_cast<const uint32_t*>(c.offset);
  auto* const out = reinterpret_cast<uint32_t*>(column(c, j));
  if (offsetc == OffsetKind::by_row)
    for (int64_t i = 0; i < c.rows; ++i) out[i] += co[i];
  if (offsetc == OffsetKind::fixed || offsetc == OffsetKind::by_column) {
    // Both kinds add one value to a whole column. The index j counts from the start of the given
    // `c`, so a part of C must bring the offsets that belong to that part.
    const uint32_t offset = co[offsetc == OffsetKind::fixed ? 0 : j];
    for (int64_t i = 0; i < c.rows; ++i) out[i] += offset;
  }
}

// C := alpha * T + beta * C + co, where T may be C if beta is zero.
void combine(double alpha, const IntegerMatDesc& t, double beta, const IntegerMatDesc& c,
             OffsetKind offsetc) {
  // Doubles hold every int32 exactly, which floats do not beyond 2^24. With alpha = 0.5, beta = 2,
  // a product of 6 and an old value of 10, the result is 2 * 10 + 3 = 23. Each element is read
  // before it is written, which is what lets T be C.
  for (int64_t j = 0; j < c.cols; ++j) {
    const int32_t* const product = column(t, j);
    int32_t* const out = column(c, j);
    if (beta == 0)
      for (int64_t i = 0; i < c.rows; ++i) out[i] = round_i32(alpha * product[i]);
    else
      for (int64_t i = 0; i < c.rows; ++i)
        out[i] = round_i32(fma(beta, double(out[i]), alpha * product[i]));
    // The offset is added after rounding, as an integer, so neither alpha nor beta scales it.
    add_offset(c, j, offsetc);
  }
}

// ---- the blocked product ----

struct Blocks {
  // The members are references, so the descriptors, buffers and kernel record must outlive this
  // object.
  const IntegerOpDesc& op;
  const IntegerMatDesc &a, &b, &c;
  const IntegerBufs& bufs;
  const IntegerKernelInfo& info;
  bool a_is_packed;  // all of it, by the caller

  int64_t k = a.cols;
  int64_t strip = strip_height(info.blocking.kernel_flag);
  // A packed A needs no room for its rows, so mb does not come from the buffers. Its kb is cut to
  // a multiple of four but not below four: 10 becomes 8, and 3 becomes 4.
  int64_t mb = a_is_packed ? 9984 : bufs.mb, nb = bufs.nb;
  // Within panels that go on, a block begins with a whole word.
  int64_t kb = a_is_packed ? std::max<int64_t>(bufs.kb / 4 * 4, 4) : bufs.kb;

  // The panel for `rows` rows from row i0 + i on and the depth from p on. Without further columns
  // (`once`) all strips go to the same place.
  IntegerMatDesc a_panel(int64_t i0, int64_t i, int64_t rows, int64_t p, int64_t depth,
                         bool once) const {
    // This is a copy of the descriptor, so moving its base leaves the one in `bufs` as it was.
    IntegerMatDesc panel = bufs.a_panel;
    const int64_t line = a_is_packed ? i0 + i : once ? 0 : i;
    const int64_t elements = a_is_packed ? line * k + rows * p : line * depth;
    panel.base = static_cast<char*>(panel.base) + elements * panel.elem_size;
    // The panel is described with the depth as its rows and the rows of A as its columns.
    panel.rows = depth;
    panel.cols = rows;
    // The sums of a packed A are those of the whole depth.
    if (panel.sums) panel.sums = a_is_packed && p ? nullptr : panel.sums + line;
    // Sums of a packed A are passed on with the block at p = 0 and withheld from later ones;
    // otherwise they would be counted again for each block of depth.
    return panel;
  }

  // The part of the product that begins at (i0, j0), into `target` if `into` is zero, else added to
  // it. co comes with the last of the depth.
  void multiply(int64_t i0, int64_t j0, const IntegerMatDesc& target, float into,
                OffsetKind offsetc) const {
    const float one = 1;
    const int64_t position = 0;
    IntegerMatDesc b_panel = bufs.b_panel;
    // For k = 1000 and kb = 400 the depths are 400, 400 and 200. The first block applies `into`,
    // the others add to what it left, and the third brings the offset of C.
    for (int64_t p = 0; p < k; p += kb, into = one) {
      const int64_t depth = std::min(kb, k - p);
      const OffsetKind now = p + depth == k ? offsetc : OffsetKind::none;
      for (int64_t j = 0; j < target.cols; j += nb) {
        const int64_t columns = std::min(nb, target.cols - j);
        const IntegerMatDesc b_block = part(b, p, j0 + j, depth, columns);
        // Expanding (a + ao) * (b + bo) multiplies ao by sums over B and bo by sums over A. So ao
        // goes to the packing of B, and bo to that of A.
        info.pack_b(&b_block, &b_panel, &one, &position, op.ao);
        // The first columns meet A strip by strip, each just packed and still in the cache.
        for (int64_t i = 0; i < target.rows; i += strip) {
          const int64_t rows = std::min(strip, target.rows - i);
          // If one block of columns covers the target, no strip is needed again and `once` lets
          // them share one place. Otherwise each strip keeps its own for the later columns.
          IntegerMatDesc panel = a_panel(i0, i, rows, p, depth, columns == target.cols);
          // Strips are packed during the first block of columns, and later blocks reuse them.
          // Every strip must have been through j = 0 at this depth before j moves on.
          if (j == 0 && !a_is_packed) {
            const IntegerMatDesc a_block = part(a, i0 + i, p, rows, depth);
            info.pack_a(&a_block, &panel, &op.alpha, &position, op.bo);
          }
          const IntegerMatDesc c_block = part(target, i, j, rows, columns);
          info.multiply(&one, &panel, &b_panel, &into, &c_block, c_block.offset, &now);
        }
      }
    }
  }

  // False without memory for products that wait for their beta * C; C is then as it was.
  bool run() const {
    // Factors of one, or a beta of zero, can be left to the kernel, which then writes to C itself.
    // Any other pair takes a pass of `combine` afterwards.
    const bool direct = op.alpha == 1 && (op.beta == 0 || op.beta == 1);
    // With alpha = 2 and beta = 0 the product may be formed in C and scaled in place. With alpha =
    // 2 and beta = 3 the old C is still needed, so the product goes to a buffer.
    const bool apart = !direct && op.beta != 0;
    // The distance covers the tallest block: 1500 rows give 2048 + 256 = 2304.
    const int64_t ld = round_up(std::min(c.rows, mb), 1024) + 256;
    const core::Work<int32_t> products(apart ? ld * std::min(c.cols, nb) : 0, 4096,
                                       integer_gemm_name(a.elem_size));
    // Nothing has been written to C yet, so the caller can start over by another method.
    if (products.refused()) return false;
    // The buffer has room for nb columns, which limits the slab. When writing to C, all columns go
    // in one call, so that each strip of A is packed once for all of them.
    const int64_t slab = apart ? nb : c.cols;
    for (int64_t j = 0; j < c.cols; j += slab)
      for (int64_t i = 0; i < c.rows; i += mb) {
        const IntegerMatDesc block =
            part(c, i, j, std::min(mb, c.rows - i), std::min(slab, c.cols - j));
        IntegerMatDesc target = block;
        if (apart) target.base = products.data, target.ld = ld;
        // An offset given to the kernel here would be multiplied by alpha later, so `combine` adds
        // it instead when it runs.
        multiply(i, j, target, direct ? op.beta : 0, direct ? op.offsetc : OffsetKind::none);
        if (!direct) combine(op.alpha, target, op.beta, block, op.offsetc);
      }
    return true;
  }
};

// ---- without panels ----

// op(X) by its elements.
template <class T>
struct Elements {
  const T* first;
  // Distances between neighbours, in elements, down and across op(X).
  int64_t down, right;

  explicit Elements(Matrix x) : first(static_cast<const T*>(x->base)) {
    // Measuring two addresses puts a transposition into the strides, so reading an element takes
    // no branch. If addr steps by 1 down and by ld across, its transposed counterpart gives ld and
    // 1.
    const auto distance = [&](int64_t i, int64_t j) {
      return static_cast<const T*>(x->addr(i, j, x)) - first;
    };
    down = distance(1, 0), right = distance(0, 1);
  }
  T operator()(int64_t i, int64_t j) const { return first[i * down + j * right]; }
};

}  // namespace

const char* integer_gemm_name(int64_t elem_size) {
  return elem_size == 1 ? "GEMM_S8U8S32" : "GEMM_S16S16S32";
}

// In single precision, unlike the products that are scaled together with C.
void integer_scale(Matrix c, const float* beta, OffsetKind offsetc) {
  // A float cannot hold every int32: 16777217 becomes 16777216 on the way. Skipping the
  // multiplication for a beta of one therefore keeps C exact as well as saving work, and the
  // offset is still added.
  for (int64_t j = 0; j < c->cols; ++j) {
    int32_t* const out = column(*c, j);
    if (*beta != 1)
      for (int64_t i = 0; i < c->rows; ++i) out[i] = round_i32(*beta * float(out[i]));
    add_offset(*c, j, offsetc);
  }
}

// The result is 0 on every path, also when the fallback had to be used.
template <bool a_is_packed>
int64_t integer_driver(const IntegerOpDesc* op, Matrix a, Matrix b, Matrix c,
                       const IntegerBufs* given, const IntegerKernelInfo* info) {
  if (c->rows < 1 || c->cols < 1) return 0;
  // Without a product, C still takes beta and its offset. This comes before any buffer is planned
  // or checked.
  if (a->cols < 1 || op->alpha == 0) {
    info->scale(c, &op->beta, op->offsetc);
    return 0;
  }
  // The buffer is checked before the product starts. Either failure returns false with C
  // unchanged, which the fallback depends on, as it applies beta to C itself.
  const auto run = [&](const IntegerBufs& bufs) {
    return core::usable(bufs.raw, integer_gemm_name(a->elem_size)) &&
           Blocks{*op, *a, *b, *c, bufs, *info, a_is_packed}.run();
  };
  bool done;
  if constexpr (a_is_packed) {
    // With a packed A, `given` is dereferenced unchecked, so the caller must supply the buffers
    // that hold it.
    done = run(*given);
  } else {
    IntegerBufs plan;
    if (given)
      plan = *given;
    else
      initialize_buffers(a->elem_size, a, b, &info->blocking, &plan);
    // The temporary Panels lives until the end of this full expression, so its buffers last for
    // the whole run. Splitting the line would need a named object.
    done = run(Panels(plan).bufs);
  }
  if (!done) info->fallback(op, a, b, c);
  return 0;
}
template int64_t integer_driver<true>(const IntegerOpDesc*, Matrix, Matrix, Matrix,
                                      const IntegerBufs*, const IntegerKernelInfo*);
template int64_t integer_driver<false>(const IntegerOpDesc*, Matrix, Matrix, Matrix,
                                       const IntegerBufs*, const IntegerKernelInfo*);

// Exact up to the one rounding, which also saturates; even the offset of C is inside it. A thread's
// part of C has offsets of its own.
template <class A, class B>
void integer_fallback(const IntegerOpDesc* op, Matrix a, Matrix b, Matrix c) {
  const Elements<A> left(a);
  const Elements<B> right(b);
  // Both offsets are read unconditionally and must point to an element. That of B has the signed
  // type even where B is unsigned. Widening to 64 bits comes before the additions below, so an
  // element plus its offset cannot overflow.
  const int64_t ao = *static_cast<const A*>(a->offset);
  const int64_t bo = *static_cast<const std::make_signed_t<B>*>(b->offset);
  const auto* const co = static_cast<const int32_t*>(c->offset);
  // Rows go in batches, 130 of them as 64, 64 and 2, so that the inner loop runs down a column of
  // A with one element of B while the sums stay in a small array.
  constexpr int64_t several = 64;
  for (int64_t j = 0; j < c->cols; ++j)
    for (int64_t i = 0; i < c->rows; i += several) {
      const int64_t rows = std::min(several, c->rows - i);
      // For 16-bit operands a term is at most 65536 * 65536 = 2^32 in magnitude, which leaves room
      // for 2^31 - 1 terms.
      int64_t sums[several] = {};
      for (int64_t p = 0; p < a->cols; ++p)
        for (int64_t r = 0; r < rows; ++r) sums[r] += (left(i + r, p) + ao) * (right(p, j) + bo);
      for (int64_t r = 0; r < rows; ++r) {
        int32_t& out = column(*c, j)[i + r];
        double value = op->alpha * double(sums[r]);
        // With a beta of zero the old C is not read.
        if (op->beta != 0) value = fma(double(op->beta), double(out), value);
        if (op->offsetc == OffsetKind::fixed) value += co[0];
        if (op->offsetc == OffsetKind::by_column) value += co[j];
        if (op->offsetc == OffsetKind::by_row) value += co[i + r];
        out = round_i32(value);
      }
    }
}
template void integer_fallback<int16_t, int16_t>(const IntegerOpDesc*, Matrix, Matrix, Matrix);
template void integer_fallback<int8_t, uint8_t>(const IntegerOpDesc*, Matrix, Matrix, Matrix);

// ---- the entry ----

namespace {

// These give the address of the offset that belongs to element (i, j). A single offset serves all
// elements, so both indices are ignored.
const void* offset_fixed(int64_t, int64_t, Matrix x) { return x->offset; }
// The step is in bytes, hence the char pointer and the element size.
const void* offset_by_row(int64_t i, int64_t, Matrix x) {
  return static_cast<const char*>(x->offset) + i * x->elem_size;
}
const void* offset_by_column(int64_t, int64_t j, Matrix x) {
  return static_cast<const char*>(x->offset) + j * x->elem_size;
}

// A null letter means that the operand is taken as it is.
Op decode_optional(const char* letter) {
  return letter ? decode_op(*letter, Op::transpose) : Op::none;
}
// The letters name the shape of co, the kinds name its index: 'R' is a row of offsets, one for
// each column of C, and 'C' a column of them, one for each row.
OffsetKind decode_offset(const char* letter) {
  if (!letter) return OffsetKind::none;
  return same_letter(*letter, 'F')   ? OffsetKind::fixed
         : same_letter(*letter, 'R') ? OffsetKind::by_column
         : same_letter(*letter, 'C') ? OffsetKind::by_row
                                     : OffsetKind::unknown;
}

template <class A, class B>
void integer_gemm(const char* transa, const char* transb, const char* offsetc,
                  const IntegerCall<A, B>& x) {
  // True means that the small product is finished, offset included, and no record is needed.
  if (multiply_in_one_block(x)) return;
  const IntegerOpDesc operation{.transa_opt = transa,
                                .transb_opt = transb,
                                .offsetc_opt = offsetc,
                                .alpha = x.alpha,
                                .beta = x.beta,
                                .side = no_side,
                                .uplo = no_uplo,
                                .diag = no_diag,
                                .transa = code(x.opa),
                                .transb = code(x.opb),
                                .offsetc = x.offsetc,
                                .kind = 11,
                                .ao = x.ao,
                                .bo = x.bo,
                                .co = x.co};
  // The index is the kind plus one, so the first entry belongs to the value -1. The order must
  // follow that of the enumeration.
  constexpr IntegerMatDesc::OffsetAddress of_c[] = {nullptr, offset_fixed, offset_by_column,
                                                    offset_by_row, nullptr};
  // The sizes are those of op(A), m by k, whatever its storage. A and B each have a single offset,
  // unlike C.
  const IntegerMatDesc a{describe(x.a, x.m, x.k, x.lda, x.opa), x.ao, nullptr, offset_fixed};
  const IntegerMatDesc b{describe(x.b, x.k, x.n, x.ldb, x.opb), x.bo, nullptr, offset_fixed};
  const IntegerMatDesc c{describe(x.c, x.m, x.n, x.ldc), x.co, nullptr,
                         of_c[static_cast<int>(x.offsetc) + 1]};
  IntegerKernelInfo info;
  // The blocking must be filled in first, as the kernel record is made from it.
  default_integer_blocking(&info.blocking);
  initialize_kernel_info<A, B>(&operation, &a, &b, &info.blocking, &info);
  // The null stands for buffers from the caller; integer_driver plans its own then. All records
  // are locals, so they must not be kept beyond the call.
  info.driver(&operation, &a, &b, &c, nullptr, &info);
}

}  // namespace
}  // namespace qel

// Each use defines two exports: the product, and the planning of buffers for a caller who brings
// them. An empty C returns before anything else is read, but k = 0 goes on, since beta and the
// offset still apply.
#define INTEGER_GEMM(name, A, B)                                                                 \
  QEL_EXPORT void qel_blas_avx2_xgemm_##name(                                                    \
      const char* transa, const char* transb, const char* offsetc, const int64_t* m,             \
      const int64_t* n, const int64_t* k, const float* alpha, const A* a, const int64_t* lda,    \
      const A* ao, const B* b, const int64_t* ldb, const std::make_signed_t<B>* bo,              \
      const float* beta, int32_t* c, const int64_t* ldc, const int32_t* co) {                    \
    if (*m > 0 && *n > 0)                                                                        \
      qel::integer_gemm<A, B>(transa, transb, offsetc,                                           \
                              {qel::decode_optional(transa), qel::decode_optional(transb),       \
                               qel::decode_offset(offsetc), *m, *n, *k, *alpha, *beta, a, *lda,  \
                               ao, b, *ldb, bo, c, *ldc, co});                                   \
  }                                                                                              \
  QEL_EXPORT void qel_blas_avx2_gemm_##name##_initialize_buffers(                                \
      const qel::IntegerMatDesc* a, const qel::IntegerMatDesc* b, const qel::blk_info* blocking, \
      qel::IntegerBufs* bufs) {                                                                  \
    qel::initialize_buffers(sizeof(A), a, b, blocking, bufs);                                    \
  }
INTEGER_GEMM(s16s16s32, int16_t, int16_t)
INTEGER_GEMM(s8u8s32, int8_t, uint8_t)
