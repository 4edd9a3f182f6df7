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

template <class T>  // signed, also where it is for unsigned elements
int32_t value(const void* offset) {
  return *static_cast<const std::make_signed_t<T>*>(offset);
}

// Panels of rows of A or of columns of B, and behind them the sums of these lines.
template <class Step, bool is_a, bool transposed>
void pack_block(Matrix source, IntegerMatDesc* panels, const float*, const int64_t*,
                const void* offset) {
  using T = std::conditional_t<is_a, typename Step::A, typename Step::B>;
  constexpr int64_t tile = is_a ? panel_rows<Step> : panel_columns;
  const int64_t depth = is_a ? source->cols : source->rows;
  const int64_t lines = is_a ? source->rows : source->cols;
  panels->rows = depth;
  panels->cols = lines;
  constexpr bool side_by_side = is_a != transposed;
  const Lines<T> all{static_cast<const T*>(source->base), side_by_side ? 1 : source->ld,
                     side_by_side ? source->ld : 1};
  const bool with_sums = value<T>(offset) && panels->sums;
  for (int64_t i = 0; i < lines; i += tile) {
    const int64_t height = std::min(tile, lines - i), bytes = depth * sizeof(T);
    char* const panel = static_cast<char*>(panels->base) + i * bytes;
    pack_panel<T>(depth, height, {all.at(i, 0), all.from_line, all.from_depth}, panel);
    for (int64_t r = 0; with_sums && r < height; r += Words::lanes)
      store_partial(reinterpret_cast<uint32_t*>(panels->sums) + i + r,
                    line_sums<Step, is_a>(bytes, height, panel, r), height - r);
  }
}

template <class Step>
IntegerProduct product_of(Matrix a, Matrix b, float beta, Matrix c, OffsetKind kind) {
  const auto words = [](const void* p) { return static_cast<const uint32_t*>(p); };
  const uint32_t ao = value<typename Step::A>(a->offset), bo = value<typename Step::B>(b->offset);
  const uint32_t* const co = words(c->offset);
  return {.m = c->rows,
          .n = c->cols,
          .depth = a->rows * int64_t(sizeof(typename Step::A)),
          .a = static_cast<const char*>(a->base),
          .b = static_cast<const char*>(b->base),
          .rows = {.factor = bo,
                   .sums = bo ? words(a->sums) : nullptr,
                   .own = kind == OffsetKind::by_row ? co : nullptr},
          .columns = {.factor = ao,
                      .sums = ao ? words(b->sums) : nullptr,
                      .own = kind == OffsetKind::by_column ? co : nullptr},
          .constant = uint32_t(a->rows) * ao * bo + (kind == OffsetKind::fixed ? *co : 0),
          .accumulate = beta != 0,
          .c = static_cast<uint32_t*>(c->base),
          .ldc = c->ld};
}

template <class Step>
void multiply_block(const float*, Matrix a, Matrix b, const float* beta, Matrix c, const void*,
                    const OffsetKind* offsetc) {
  multiply<Step>(product_of<Step>(a, b, *beta, c, *offsetc));
}

// ---- choosing them ----

// Calls work with the step for the core library's answer about dot-product instructions.
template <class A, class Work>
void with_step(uint64_t answer, const Work& work) {
  constexpr bool words = sizeof(A) == 2;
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

template <class Step>
void choose_routines(bool a_transposed, bool b_transposed, IntegerKernelInfo* info) {
  info->pack_a = a_transposed ? pack_block<Step, true, true> : pack_block<Step, true, false>;
  info->pack_b = b_transposed ? pack_block<Step, false, true> : pack_block<Step, false, false>;
  info->multiply = multiply_block<Step>;
}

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
  blocking->m_r = strip_height(blocking->kernel_flag);
}

template <class A, class B>
void initialize_kernel_info(const IntegerOpDesc* op, const IntegerMatDesc* a,
                            const IntegerMatDesc* b, const blk_info* given,
                            IntegerKernelInfo* info) {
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
bool integer_gemm_in_one_block(const IntegerOpDesc& op, Matrix a, Matrix b, Matrix c) {
  constexpr int64_t most = 8192, lines = 128, spare = 32;  // bytes
  const int64_t m = c->rows, n = c->cols, k = a->cols;
  if (op.alpha != 1 || (op.beta != 0 && op.beta != 1)) return false;
  if (k < 1 || std::max(m, n) > lines || std::max(m, n) * k * int64_t(sizeof(A)) > most)
    return false;
  alignas(64) char panels[2][most + spare];
  int32_t sums[2][lines];
  IntegerMatDesc left, right;
  left.base = panels[0], left.offset = op.ao, left.sums = sums[0];
  right.base = panels[1], right.offset = op.bo, right.sums = sums[1];
  with_step<A>(core::qel_serv_cpuhasavxvnni(), [&]<class Step>(Step) {
    const auto pack_a =
        is_transposed(a) ? pack_block<Step, true, true> : pack_block<Step, true, false>;
    pack_a(a, &left, nullptr, nullptr, op.bo);
    IntegerProduct product = product_of<Step>(&left, &right, op.beta, c, op.offsetc);
    if (is_transposed(b)) {
      pack_block<Step, false, true>(b, &right, nullptr, nullptr, op.ao);
    } else if (value<A>(op.ao)) {
      pack_block<Step, false, false>(b, &right, nullptr, nullptr, op.ao);
    } else {  // columns without sums are read where they lie
      product.b = static_cast<const char*>(b->base);
      product.from_column = b->ld * sizeof(B);
    }
    multiply<Step>(product);
  });
  return true;
}

}  // namespace qel

#define BUILDERS(name, A, B)                                                                      \
  template void qel::initialize_kernel_info<A, B>(                                                \
      const qel::IntegerOpDesc*, const qel::IntegerMatDesc*, const qel::IntegerMatDesc*,          \
      const qel::blk_info*, qel::IntegerKernelInfo*);                                             \
  template bool qel::integer_gemm_in_one_block<A, B>(                                             \
      const qel::IntegerOpDesc&, const qel::IntegerMatDesc*, const qel::IntegerMatDesc*,          \
      const qel::IntegerMatDesc*);                                                                \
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
BUILDERS(s16s16s32, int16_t, int16_t)
BUILDERS(s8u8s32, int8_t, uint8_t)
