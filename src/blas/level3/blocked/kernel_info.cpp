// Which routines serve a blocked level-3 call. BlockedCall (call.hpp) asks for them, and through
// the exports callers who share a product among threads of their own.

#include "blas/level3/blocked/blocking.hpp"
#include "blas/level3/blocked/driver.hpp"
#include "blas/level3/blocked/fallback.hpp"
#include "blas/level3/blocked/multiply_into_triangle.hpp"
#include "blas/level3/blocked/symmetric_pack.hpp"
#include "blas/level3/triangles/triangular.hpp"
#include "blas/level3/unpacked/no_copy.hpp"
#include "blas/scale.hpp"
#include "core_api/mode.hpp"
#include "kernel_api/gemm.hpp"

namespace qel {
namespace {

using Matrix = const GemmMatDesc*;

template <class T>
T* elements(Matrix x) {
  return static_cast<T*>(x->base);
}

// ---- the routines, as the records take them ----

template <class T>
void scale_block(Matrix c, const T* beta) {
  scale(c->rows, c->cols, *beta, elements<T>(c), c->ld);
}

// The triangle comes from the flags of C, while pick_triangle() goes by op->uplo, so the two must
// agree. d tells where the diagonal runs through this block, which may start anywhere in C.
template <class T, bool hermitian>
void scale_triangle_block(Matrix c, const T* beta, const int64_t* d) {
  scale_triangle(c->flags & GemmMatDesc::upper_triangle, hermitian, c->rows, c->cols, *d, *beta,
                 elements<T>(c), c->ld);
}

// The depth of both operands runs along the rows of their panels.
template <class T, char operand, Op op>
void pack_block(Matrix source, GemmMatDesc* panel, const T* factor, const int64_t*) {
  // Sizes are swapped for A only, so that the depth becomes the row count of either panel: an
  // op(A) of 100 by 30 gives a panel of 30 by 100. The flag is_a == is_transposed(op) is true when
  // successive depth steps are neighbours in memory, as in a transposed A or a plain B.
  constexpr bool is_a = operand == 'A';
  panel->rows = is_a ? source->cols : source->rows;
  panel->cols = is_a ? source->rows : source->cols;
  pack<T, is_a ? tile_rows<T> : tile_columns<T>>(panel->rows, panel->cols, elements<T>(source),
                                                 source->ld, *factor, elements<T>(panel),
                                                 is_a == is_transposed(op), is_conjugated(op));
}

// Beta is only tested against zero here: zero overwrites C, and any other value adds to C as it
// stands. A beta other than 0 or 1 therefore has to be applied to C beforehand. The depth is
// a->rows because a is a packed panel.
template <class T, bool strict>
void multiply_block(const T*, Matrix a, Matrix b, const T* beta, Matrix c, const int64_t*) {
  multiply(c->rows, c->cols, a->rows, elements<T>(a), elements<T>(b), !is_zero(*beta), strict,
           elements<T>(c), c->ld);
}

// Unlike multiply_block() this hands on the value of beta, since multiply_into_triangle() can
// scale while it adds. For a Hermitian C that value has to be 0 or 1.
template <class T, bool strict, bool upper, bool hermitian>
void multiply_triangle_block(const T*, Matrix a, Matrix b, const T* beta, Matrix c,
                             const int64_t* d) {
  multiply_into_triangle(upper, hermitian, c->rows, c->cols, a->rows, elements<T>(a),
                         elements<T>(b), *beta, strict, elements<T>(c), c->ld, *d);
}

// Both scalars are ignored, so any factor must already be in the operands. Side, direction and
// strictness are template parameters because the record holds a plain function pointer with no
// room for them.
template <class T, bool solve, Side side, bool forward, bool strict>
void triangular_block(const T*, Matrix a, Matrix b, const T*, Matrix c, const int64_t* d) {
  constexpr auto run = solve ? solve_triangular<T, side> : multiply_triangular<T, side>;
  run(forward, c->rows, c->cols, a->rows, elements<T>(a), elements<T>(b), strict, elements<T>(c),
      c->ld, *d);
}

// Works on the operands where they lie, so the depth is a->cols here and not a->rows as in the
// packed kernels. The buffers and the record are not used.
template <class T>
int32_t no_copy_driver(GemmOpDesc<T>* op, Matrix a, Matrix b, Matrix c, gemm_bufs*,
                       const kernel_info<T>*) {
  // A conjugate transpose counts as a plain one, which holds only for real elements;
  // initialize_kernel_info() installs this driver for no others.
  constexpr uint32_t either = GemmMatDesc::transposed | GemmMatDesc::conjugate_transposed;
  const auto form = [](Matrix x) { return x->flags & either ? Op::transpose : Op::none; };
  gemm_no_copy<T>({form(a), form(b), c->rows, c->cols, a->cols, op->alpha, elements<T>(a), a->ld,
                   elements<T>(b), b->ld, op->beta, elements<T>(c), c->ld});
  return 0;
}

// ---- choosing them ----

template <class T, char operand>
typename kernel_info<T>::Pack pick_pack(uint32_t flags) {
  // The transposed flag is tested first and wins if both are set. For real elements the conjugate
  // form maps to the plain transpose, which spares a second instance of the same routine.
  if (flags & GemmMatDesc::transposed) return pack_block<T, operand, Op::transpose>;
  if (flags & GemmMatDesc::conjugate_transposed)
    return pack_block < T, operand, Complex<T> ? Op::conjugate_transpose : Op::transpose > ;
  return pack_block<T, operand, Op::none>;
}

// Turns run-time choices into one of four instances, so the kernel itself gets them as constants.
template <class T, bool hermitian>
typename kernel_info<T>::Multiply pick_triangle(bool strict, bool upper) {
  if (strict)
    return upper ? multiply_triangle_block<T, true, true, hermitian>
                 : multiply_triangle_block<T, true, false, hermitian>;
  return upper ? multiply_triangle_block<T, false, true, hermitian>
               : multiply_triangle_block<T, false, false, hermitian>;
}

// For operations whose A has a diagonal and may stand on either side of B. Their drivers pack both
// operands, whatever the thread is for.
template <class T, Side side>
void use_packs(typename kernel_info<T>::Pack pack_a, kernel_info<T>* info) {
  // On the right the product is B * A, so the special routine for A must fill the panels of the
  // second factor, and B is packed as the first one. The general pack takes B untransposed in both
  // cases.
  constexpr bool left = side == Side::left;
  info->driver = gemm_driver<T, false>;
  info->pack_a = left ? pack_a : pack_block<T, 'A', Op::none>;
  info->pack_b = left ? pack_block<T, 'B', Op::none> : pack_a;
}

template <class T, bool solve, Side side>
void use_triangular(const GemmMatDesc& a, bool strict, kernel_info<T>* info) {
  use_packs<T, side>(pack_triangle<T, side>, info);
  info->fix_diagonal = diagonal_fix<T, side, solve>(a);
  if (is_forward(side, is_lower(a)))
    info->multiply_triangular = strict ? triangular_block<T, solve, side, true, true>
                                       : triangular_block<T, solve, side, true, false>;
  else
    info->multiply_triangular = strict ? triangular_block<T, solve, side, false, true>
                                       : triangular_block<T, solve, side, false, false>;
  info->driver = triangular_driver<T, solve>;
}

// Expects one of four operations, so the default stands for TRSM. HEMM passes Complex<T> instead
// of true to let the branch compile for real elements, for which known() has already turned HEMM
// into GEMM.
template <class T, Side side>
void use_side(const GemmOpDesc<T>& op, const GemmMatDesc& a, bool strict, kernel_info<T>* info) {
  switch (op.op) {
    case Operation::symm:
      return use_packs<T, side>(pack_symmetric<T, side, false>, info);
    case Operation::hemm:
      return use_packs<T, side>(pack_symmetric<T, side, Complex<T>>, info);
    case Operation::trmm:
      return use_triangular<T, false, side>(a, strict, info);
    default:
      return use_triangular<T, true, side>(a, strict, info);
  }
}

// Codes that name no operation of this precision stand for GEMM.
template <class T>
Operation known(Operation op) {
  // The comparison relies on gemmt being the last operation that has a name; later codes would
  // index past the table in name_of(). HEMM, HERK and HER2K of real elements become GEMM as well.
  const bool hermitian = op == Operation::hemm || op == Operation::herk || op == Operation::her2k;
  return op > Operation::gemmt || (hermitian && !Complex<T>) ? Operation::gemm : op;
}

// Takes only what known() returns, and the rows must stand in the order of the enumerators. The
// column is 2 for complex plus 1 for double precision: float gives 0, double 1, and ComplexDouble
// 3, the Z name. The strings are literals, so nobody has to free them.
template <class T>
const char* name_of(Operation op) {
#define NAMES(routine) \
  { "S" routine, "D" routine, "C" routine, "Z" routine }
  static constexpr const char* names[][4] = {
      NAMES("GEMM"),  NAMES("SYMM"),  NAMES("HEMM"), NAMES("SYRK"), NAMES("HERK"),
      NAMES("SYR2K"), NAMES("HER2K"), NAMES("TRMM"), NAMES("TRSM"), NAMES("GEMMT")};
#undef NAMES
  return names[static_cast<int>(op)][2 * Complex<T> + (sizeof(Real<T>) == 8)];
}

// Hands settle_blocking() the units for the block sizes. Without copies there are no panels to
// fit, so rows go by cache lines of 64 bytes, which is 8 doubles or 16 floats, and columns by one
// and a half tile widths.
template <class T>
uint64_t validate_blocking(blk_info* blocking) {
  constexpr int64_t line = 64 / sizeof(T);
  const bool alternative = blocking->mode == blk_info::no_copy;
  return settle_blocking(alternative ? line : tile_rows<T>,
                         alternative ? tile_columns<T> * 3 / 2 : tile_columns<T>, line, blocking);
}

}  // namespace

// Overwrites the whole record, so a caller's own sizes or mode must be set after it. The vector
// length is 32 bytes, or 4 doubles. It also stores the validate pointer that
// initialize_kernel_info() calls without a null test.
template <class T>
void default_blocking(blk_info* blocking) {
  *blocking = {.m_r = tile_rows<T>,
               .n_r = tile_columns<T>,
               .k_unroll = 1,
               .vector_elems = 32 / sizeof(T),
               .validate = validate_blocking<T>};
}

// Fills the record in two steps: first a complete set for GEMM, then the replacements for the
// operation at hand. The assignment covers the whole record, so routines from an earlier use do
// not survive in it. C is not looked at.
template <class T>
void initialize_kernel_info(const GemmOpDesc<T>* op, const GemmMatDesc* a, const GemmMatDesc* b,
                            const GemmMatDesc*, const blk_info* given, kernel_info<T>* info) {
  const bool strict = core::is_strict();
  const Operation operation = known<T>(op->op);
  // The copy is also needed because validate() may change the sizes, while the caller's record is
  // const.
  blk_info blocking = *given;  // which may lie in *info
  blocking.validate(&blocking);
  // Read only after validate(), which has the record to write to.
  const bool a_is_packed = blocking.mode == blk_info::packed_a;
  // The routines of GEMM: other operations replace some of them.
  *info = {.packed_rows = packed_rows<T>,
           .packed_columns = packed_columns<T>,
           .four = 4,
           .name = name_of<T>(operation),
           .scale = scale_block<T>,
           .pack_a = pick_pack<T, 'A'>(a->flags),
           .pack_b = pick_pack<T, 'B'>(b->flags),
           .multiply = strict ? multiply_block<T, true> : multiply_block<T, false>,
           .driver = a_is_packed ? gemm_driver<T, true> : gemm_driver<T, false>,
           .fallback = fallback<T>,
           .blocking = blocking};

  // GEMMT is left out, so its triangle keeps complex diagonal elements.
  const bool hermitian = operation == Operation::herk || operation == Operation::her2k;
  switch (operation) {
    case Operation::gemm:
      // Only GEMM of real elements can go without packing. Complex products and the other
      // operations keep their packing routines even when this mode is asked for.
      if constexpr (!Complex<T>)
        if (blocking.mode == blk_info::no_copy) {
          // Cleared because the driver set next reads the operands directly.
          info->pack_a = info->pack_b = nullptr;
          info->driver = no_copy_driver<T>;
        }
      break;
    case Operation::syrk:
    case Operation::herk:
    case Operation::syr2k:
    case Operation::her2k:
    case Operation::gemmt:
      // An uplo of 0 means upper, hence the negation; fallback.cpp reads the field the same way.
      // The packing routines of GEMM stay, as only the writing to C differs.
      info->multiply = hermitian ? pick_triangle<T, true>(strict, !op->uplo)
                                 : pick_triangle<T, false>(strict, !op->uplo);
      info->scale_triangle =
          hermitian ? scale_triangle_block<T, true> : scale_triangle_block<T, false>;
      info->triangle_driver = a_is_packed ? triangle_driver<T, true> : triangle_driver<T, false>;
      break;
    case Operation::symm:
    case Operation::hemm:
    case Operation::trmm:
    case Operation::trsm:
      // A side of 0 means left. This comes after the general set because it replaces the packing
      // routines and the driver in it.
      op->side ? use_side<T, Side::right>(*op, *a, strict, info)
               : use_side<T, Side::left>(*op, *a, strict, info);
      break;
    default:
      break;
  }
}

#define KERNEL_INFO(p, T)                                                                       \
  template void default_blocking<T>(blk_info*);                                                 \
  template void initialize_kernel_info(const GemmOpDesc<T>*, const GemmMatDesc*,                \
                                       const GemmMatDesc*, const GemmMatDesc*, const blk_info*, \
                                       kernel_info<T>*);
// The templates are defined in this file alone, so each precision used elsewhere has to be
// instantiated here.
QEL_FOR_SDCZ(KERNEL_INFO)

}  // namespace qel

// The mapping function fills the blocking before map_thread() works on it. A caller who passes
// that record on to the initializing function thereby has a valid validate pointer in it.
#define BUILDERS(p, T)                                                                        \
  QEL_EXPORT void qel_blas_avx2_##p##gemm_initialize_kernel_info(                             \
      const qel::GemmOpDesc<T>* op, const qel::GemmMatDesc* a, const qel::GemmMatDesc* b,     \
      const qel::GemmMatDesc* c, const qel::blk_info* blocking, qel::kernel_info<T>* info) {  \
    qel::initialize_kernel_info(op, a, b, c, blocking, info);                                 \
  }                                                                                           \
  QEL_EXPORT uint64_t qel_blas_avx2_##p##gemm_map_thread_to_kernel(const void* thread,        \
                                                                   qel::blk_info* blocking) { \
    qel::default_blocking<T>(blocking);                                                       \
    return qel::map_thread(thread, blocking);                                                 \
  }
QEL_FOR_SDCZ(BUILDERS)

#define PACK(name, T, operand, op)                                                              \
  QEL_EXPORT void qel_blas_avx2_##name(const qel::GemmMatDesc* source, qel::GemmMatDesc* panel, \
                                       const T* factor, const int64_t*) {                       \
    qel::pack_block<T, operand, qel::Op::op>(source, panel, factor, nullptr);                   \
  }
PACK(dgemm_copyan, double, 'A', none)
PACK(dgemm_copyat, double, 'A', transpose)
PACK(dgemm_copybn, double, 'B', none)
PACK(dgemm_copybt, double, 'B', transpose)
PACK(zgemm_copyan, ComplexDouble, 'A', none)
PACK(zgemm_copyat, ComplexDouble, 'A', transpose)
PACK(zgemm_copyac, ComplexDouble, 'A', conjugate_transpose)
PACK(zgemm_copybn, ComplexDouble, 'B', none)
PACK(zgemm_copybt, ComplexDouble, 'B', transpose)
PACK(zgemm_copybc, ComplexDouble, 'B', conjugate_transpose)
