// The routines of a blocked product of small integers, as the records take them, and which of them
// serve a call.

#include "blas/level3/blocked/blocking.hpp"
#include "blas/level3/narrow/integer_gemm.hpp"
#include "blas/level3/narrow/integer_pack.hpp"
#include "core_api/mode.hpp"
#include "kernel_api/integer_gemm.hpp"

namespace qel {
namespace {

using Matrix = const IntegerMatDesc*;

// The sign extension lets the offset take part in sums modulo 2^32: a byte of 0xFF becomes -1, and
// as uint32_t 4294967295, which adds like -1.
template <class T>  // signed, also where it is for unsigned elements
int32_t value(const void* offset) {
  return *static_cast<const std::make_signed_t<T>*>(offset);
}

// Panels of rows of A or of columns of B, and the sums of these lines where they are asked for.
template <class Step, bool is_a, class T>
void pack_lines(int64_t depth, int64_t count, const MatrixLines<T>& lines, char* panels,
                int32_t* sums) {
  // Whole panels have this many lines, and the last one holds just those left, without padding. So
  // line i of a panel's start lies at i * bytes, where multiply and multiply_strip look for it.
  constexpr int64_t tile = is_a ? panel_rows<Step> : panel_columns;
  const int64_t bytes = depth * sizeof(T);
  for (int64_t i = 0; i < count; i += tile, panels += tile * bytes) {
    const int64_t height = std::min(tile, count - i);
    pack_panel(depth, height, lines, i, panels);
    // Eight lanes of A or four of B at a time; null sums skip the loop. For a panel of 20 rows r
    // is 0, 8 and 16, and the last store keeps 4 lanes, since the others hold no row of it.
    // Multiplying by ones cannot saturate, so the sums are exact for bytes too.
    for (int64_t r = 0; sums && r < height; r += Words::lanes)
      store_partial(reinterpret_cast<uint32_t*>(sums) + i + r,
                    line_sums<Step, is_a>(bytes, height, panels, r), height - r);
  }
}

template <class Step, bool is_a, bool transposed>
void pack_block(Matrix source, IntegerMatDesc* panels, const float*, const int64_t*,
                const void* offset) {
  using T = std::conditional_t<is_a, typename Step::A, typename Step::B>;
  // In packed form rows is the depth and cols the number of lines for both factors; multiply_block
  // relies on this when it takes the depth from a->rows.
  panels->rows = is_a ? source->cols : source->rows;
  panels->cols = is_a ? source->rows : source->cols;
  // Lines lie side by side in an untransposed A, whose rows are packed, and in a transposed B; in
  // the other two cases each line is contiguous.
  const MatrixLines<T> lines(static_cast<const T*>(source->base), source->ld, is_a != transposed);
  // set_offsets reads the sums of A where the offset of B is nonzero, and the reverse. The offset
  // given here therefore has to be the other factor's, or needed sums stay unwritten.
  pack_lines<Step, is_a>(panels->rows, panels->cols, lines, static_cast<char*>(panels->base),
                         value<T>(offset) ? panels->sums : nullptr);
}

// What (A + ao) * (B + bo) + co has beside the product of the k columns of A and rows of B.
void set_offsets(int64_t k, uint32_t ao, const int32_t* sums_of_b, uint32_t bo,
                 const int32_t* sums_of_a, OffsetKind kind, const void* co, IntegerProduct* x) {
  const auto words = [](const void* p) { return static_cast<const uint32_t*>(p); };
  // A zero offset makes the sums null, so they need not have been filled; with nothing else to
  // add, multiply_strip skips the offsets altogether.
  x->rows = {.factor = bo,
             .sums = bo ? words(sums_of_a) : nullptr,
             .own = kind == OffsetKind::by_row ? words(co) : nullptr};
  x->columns = {.factor = ao,
                .sums = ao ? words(sums_of_b) : nullptr,
                .own = kind == OffsetKind::by_column ? words(co) : nullptr};
  // The term that is the same for all elements. For a row 1 2 4, a column 1 1 2, ao = 2 and bo =
  // 5, the product 11 gains 5 * 7 from the row, 2 * 4 from the column and 3 * 2 * 5 here: 84, as
  // is 3 * 6 + 4 * 6 + 6 * 7.
  x->constant = uint32_t(k) * ao * bo + (kind == OffsetKind::fixed ? *words(co) : 0);
}

template <class Step>
void multiply_block(const float*, Matrix a, Matrix b, const float* beta, Matrix c, const void*,
                    const OffsetKind* offsetc) {
  // Fields not named are zero, so both factors are read from panels. Beta only decides between
  // adding to C and overwriting it; any other scaling of C has to come before.
  IntegerProduct product{.m = c->rows,
                         .n = c->cols,
                         .depth = a->rows * int64_t(sizeof(typename Step::A)),
                         .a = static_cast<const char*>(a->base),
                         .b = static_cast<const char*>(b->base),
                         .accumulate = *beta != 0,
                         .c = static_cast<uint32_t*>(c->base),
                         .ldc = c->ld};
  set_offsets(a->rows, value<typename Step::A>(a->offset), b->sums,
              value<typename Step::B>(b->offset), a->sums, *offsetc, c->offset, &product);
  multiply<Step>(product);
}

// ---- choosing them ----

// Calls work with the step for the core library's answer about dot-product instructions.
template <class A, class Work>
void with_step(uint64_t answer, const Work& work) {
  constexpr bool words = sizeof(A) == 2;
  // Zero means no dot products and 2 the AVX-512 encoding; any other answer takes the AVX one.
  // This has to agree with strip_height, where nonzero gives 24 rows, three vectors, and zero 16.
  switch (static_cast<Vnni>(answer)) {
    case Vnni::none:
      return work(std::conditional_t<words, PairWords, PairBytes>{});
    case Vnni::avx512:
      return work(std::conditional_t<words, DotWords<Vnni::avx512>, DotBytes<Vnni::avx512>>{});
    default:
      return work(std::conditional_t<words, DotWords<Vnni::avx>, DotBytes<Vnni::avx>>{});
  }
}

bool is_transposed(Matrix x) {
  return x->flags & (GemmMatDesc::transposed | GemmMatDesc::conjugate_transposed);
}

// All three routines come from one step, because the packed panels must have the height that the
// multiplication expects.
template <class Step>
void choose_routines(bool a_transposed, bool b_transposed, IntegerKernelInfo* info) {
  info->pack_a = a_transposed ? pack_block<Step, true, true> : pack_block<Step, true, false>;
  info->pack_b = b_transposed ? pack_block<Step, false, true> : pack_block<Step, false, false>;
  info->multiply = multiply_block<Step>;
}

// In no_copy mode the height is 16 whatever the processor, and 6 replaces 4.
uint64_t validate_blocking(blk_info* blocking) {
  const bool alternative = blocking->mode == blk_info::no_copy;
  return settle_blocking(strip_height(blocking->kernel_flag && !alternative), alternative ? 6 : 4,
                         16, blocking);
}

}  // namespace

void default_integer_blocking(blk_info* blocking) {
  *blocking = {.kernel_flag = uint64_t(core::qel_serv_cpuhasavxvnni()),
               .n_r = panel_columns,
               .k_unroll = 1,
               .vector_elems = 16,
               .validate = validate_blocking};
  // Set last because it depends on the flag just stored; it equals panel_rows of the step that
  // with_step picks for the same flag.
  blocking->m_r = strip_height(blocking->kernel_flag);
}

template <class A, class B>
void initialize_kernel_info(const IntegerOpDesc* op, const IntegerMatDesc* a,
                            const IntegerMatDesc* b, const blk_info* given,
                            IntegerKernelInfo* info) {
  // The caller may pass the record's own blocking, which needs no copy. Validation comes through a
  // pointer in that record, so it must be filled already, and it runs before the mode and the flag
  // are used below.
  if (given != &info->blocking) info->blocking = *given;
  info->blocking.validate(&info->blocking);
  info->sixteen = 16;
  info->four = 4;
  info->one = 1;
  if (op->kind == 11) info->name = integer_gemm_name(sizeof(A));
  info->scale = integer_scale;
  info->no_diagonal = info->no_triangle = nullptr;
  info->fallback = integer_fallback<A, B>;
  info->driver =
      info->blocking.mode == blk_info::packed_a ? integer_driver<true> : integer_driver<false>;

  with_step<A>(info->blocking.kernel_flag, [&]<class Step>(Step) {
    choose_routines<Step>(is_transposed(a), is_transposed(b), info);
  });
}

template <class A, class B>
bool multiply_in_one_block(const IntegerCall<A, B>& x) {
  constexpr int64_t most = 32768, most_lines = 1024, spare = 32;  // bytes
  const int64_t lines = std::max(x.m, x.n);
  // The longer side must fit one panel buffer and the sums: 256 lines of bytes fit up to a depth
  // of 128. Each refusal comes before C is touched, so the caller can still take another way.
  if (x.k < 1 || lines > most_lines || lines * x.k * int64_t(sizeof(A)) > most) return false;
  if (x.alpha != 1 || (x.beta != 0 && x.beta != 1)) return false;
  // The blocked road halves these depths, and where pairs of products saturate the cut shows.
  const int32_t form = core::qel_serv_cpuhasavxvnni();
  // Depths 257 to 767 are refused; 768 passes again, with at most 42 lines.
  if (sizeof(A) == 1 && !form && x.k > 256 && x.k < 768) return false;
  // Index 0 is for A and 1 for B. The spare bytes take the reads of load_lines, which go up to 28
  // bytes past the last panel.
  alignas(32) char panels[2][most + spare];
  int32_t sums[2][most_lines];
  IntegerProduct product{.m = x.m,
                         .n = x.n,
                         .depth = x.k * int64_t(sizeof(A)),
                         .a = panels[0],
                         .b = panels[1],
                         .accumulate = x.beta != 0,
                         .c = reinterpret_cast<uint32_t*>(x.c),
                         .ldc = x.ldc};
  // Only the pointers to the sums are stored here; packing fills them before multiply reads them.
  set_offsets(x.k, *x.ao, sums[1], *x.bo, sums[0], x.offsetc, x.co, &product);
  with_step<A>(form, [&]<class Step>(Step) {
    const MatrixLines<A> rows(x.a, x.lda, !is_transposed(x.opa));
    // Without a panel every tile interleaves the rows of A anew: that pays for few columns.
    constexpr int few = (sizeof(A) == 2 ? 3 : 2) * panel_columns;
    // A nonzero offset of B needs the sums of A, which are formed from panels, so only without it
    // can A stay in place.
    if (x.n <= few && !is_transposed(x.opa) && !*x.bo) {
      product.a_in_place = x.a, product.from_depth = x.lda;
      // Rows in place are loaded eight at a time, so a last strip of fewer is packed, at the
      // position multiply computes for it. With strips of 24, 52 rows leave 4 to pack; 60 leave
      // 12, read in place as two overlapping vectors.
      const int64_t rest = x.m % panel_rows<Step>;
      if (rest < Words::lanes)
        pack_panel(x.k, rest, rows, x.m - rest, panels[0] + (x.m - rest) * product.depth);
    } else {
      pack_lines<Step, true>(x.k, x.m, rows, panels[0], *x.bo ? sums[0] : nullptr);
    }
    if (is_transposed(x.opb) || *x.ao) {
      pack_lines<Step, false>(x.k, x.n, MatrixLines<B>(x.b, x.ldb, is_transposed(x.opb)), panels[1],
                              *x.ao ? sums[1] : nullptr);
    } else {  // columns without sums are read where they lie
      // A nonzero from_column tells multiply_strip to step through B by columns. splat_line copies
      // just the bytes of each group, so nothing behind a column is read.
      product.b = reinterpret_cast<const char*>(x.b);
      product.from_column = x.ldb * sizeof(B);
    }
    multiply<Step>(product);
  });
  return true;
}

}  // namespace qel

// The templates are defined in this file, so other files can link only to the type pairs
// instantiated here.
#define BUILDERS(name, A, B)                                                                      \
  template void qel::initialize_kernel_info<A, B>(                                                \
      const qel::IntegerOpDesc*, const qel::IntegerMatDesc*, const qel::IntegerMatDesc*,          \
      const qel::blk_info*, qel::IntegerKernelInfo*);                                             \
  template bool qel::multiply_in_one_block(const qel::IntegerCall<A, B>&);                        \
  QEL_EXPORT void qel_blas_avx2_gemm_##name##_initialize_kernel_info(                             \
      const qel::IntegerOpDesc* op, const qel::IntegerMatDesc* a, const qel::IntegerMatDesc* b,   \
      const qel::IntegerMatDesc*, const qel::blk_info* blocking, qel::IntegerKernelInfo* info) {  \
    qel::initialize_kernel_info<A, B>(op, a, b, blocking, info);                                  \
  }                                                                                               \
  QEL_EXPORT uint64_t qel_blas_avx2_gemm_##name##_map_thread_to_kernel(const void* thread,        \
                                                                       qel::blk_info* blocking) { \
    qel::default_integer_blocking(blocking);                                                      \
    return qel::map_thread(thread, blocking);                                                     \
  }
// The byte pair has to be signed A with unsigned B, the operand order that the byte steps are
// built on.
BUILDERS(s16s16s32, int16_t, int16_t)
BUILDERS(s8u8s32, int8_t, uint8_t)
