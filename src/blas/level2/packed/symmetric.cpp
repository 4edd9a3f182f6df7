// y := alpha * A * x + beta * y for a symmetric or Hermitian matrix in packed storage.

#include "blas/level2/band/beta.hpp"
#include "blas/level2/symmetric_block.hpp"
#include "kernel_api/level2_band.hpp"

namespace qel {
namespace {

// Blocks of columns from the first on, then the columns left over, one at a time.
struct Schedule {
  SymmetricOrder blocks, last;
};

// The schedules for strided and for adjacent vectors, each for the upper and the lower triangle.
template <class T>
struct Packed {
  static constexpr int width = Vec<T>::lanes;
  static constexpr bool single = std::same_as<T, float>;
  static constexpr SumPlan strided = plan({2, 1, 2, single ? separate : fused}, Rest::fused),
                           pair = plan({1, width, width, fused}),
                           alone = plan({2, width, 16, fused}, {1, width, width, fused});

  static constexpr SymmetricOrder strided_upper{
      .uplo = Uplo::upper, .columns = 1, .sums = strided, .rows = "+0", .after = {"+DC"}};
  static constexpr SymmetricOrder strided_lower{.uplo = Uplo::lower,
                                                .columns = 1,
                                                .sums = strided,
                                                .rows = "+0",
                                                .before = {"+D"},
                                                .after = {"+C"}};
  static constexpr Schedule schedules[2][2] = {
      {{strided_upper, strided_upper}, {strided_lower, strided_lower}},
      {{{.uplo = Uplo::upper,
         .columns = 2,
         .sums = pair,
         .rows = "+01",
         .seeds = {"", "0"},
         .after = {"+D1C", "+DC"}},
        {.uplo = Uplo::upper, .columns = 1, .sums = alone, .rows = "+0", .after = {"+DC"}}},
       {{.uplo = Uplo::lower,
         .columns = 2,
         .sums = pair,
         .rows = "+10",
         .seeds = {"1", ""},
         .before = {"+D", "+D0"},
         .after = {"+C", "+C"}},
        {.uplo = Uplo::lower, .columns = 1, .before = {"+D"}}}}};
};

template <>
struct Packed<ComplexFloat> {
  static constexpr Block lower_seeds{"123", "23", "3", ""}, close{"+C", "+C", "+C", "+C"};
  static constexpr SymmetricOrder lower_last{.uplo = Uplo::lower,
                                             .columns = 1,
                                             .leads = matrix_leads,
                                             .rows = "+a",
                                             .before = {"+D"},
                                             .after = {"+C"}};
  static constexpr Schedule schedules[2][2] = {
      {{{.uplo = Uplo::upper,
         .columns = 4,
         .leads = matrix_leads,
         .rows = "abcd+",
         .totals = {"+", "+0", "1+0", "12+0"},
         .after = {"+DC123", "+D23C", "+D3C", "+DC"}},
        {.uplo = Uplo::upper, .columns = 1, .leads = matrix_leads, .rows = "+a", .after = {"+DC"}}},
       {{.uplo = Uplo::lower,
         .columns = 4,
         .leads = vector_leads,
         .rows = "+abcd",
         .seeds = lower_seeds,
         .before = {"+D", "+0D", "+01D", "+012D"},
         .after = close},
        lower_last}},
      {{{.uplo = Uplo::upper,
         .columns = 4,
         .sums = plan({1, 4, 4}),
         .leads = vector_leads,
         .rows = "+abcd",
         .totals = {"+", "+0", "10+", "120+"},
         .after = {"+123DC", "+D23C", "+D3C", "+DC"}},
        {.uplo = Uplo::upper,
         .columns = 1,
         .sums = plan({2, 4, 8}),
         .leads = {false, true},
         .rows = "+a",
         .after = {"+DC"}}},
       {{.uplo = Uplo::lower,
         .columns = 4,
         .sums = plan({1, 4, 4}),
         .leads = vector_leads,
         .rows = "+abcd",
         .last_rows = "abcd+",
         .seeds = lower_seeds,
         .before = {"+D", "0D+", "01D+", "012D+"},
         .after = close},
        lower_last}}};
};

template <>
struct Packed<ComplexDouble> {
  static constexpr Schedule schedules[2][2] = {
      {{{.uplo = Uplo::upper,
         .columns = 4,
         .leads = vector_leads,
         .rows = "0123+",
         .totals = {"+", "+a", "b+a", "bc+a"},
         .after = {"+CD123", "+D23C", "+D3C", "+DC"},
         .alpha_leads_sum = true},
        {.uplo = Uplo::upper,
         .columns = 1,
         .leads = vector_leads,
         .rows = "+0",
         .after = {"+CD"},
         .alpha_leads_sum = true}},
       {{.uplo = Uplo::lower,
         .columns = 2,
         .leads = vector_leads,
         .rows = "10+",
         .seeds = {"b", ""},
         .before = {"+D", "0D+"},
         .after = {"+C", "+C"},
         .alpha_leads_sum = true},
        {.uplo = Uplo::lower, .columns = 1, .before = {"+D"}}}},
      {{{.uplo = Uplo::upper,
         .columns = 4,
         .sums = plan({2, 2, 4}),
         .leads = vector_leads,
         .rows = "+1023",
         .totals = {"+", "+a", "ba+", "bca+"},
         .after = {"+123CD", "+D23C", "+D3C", "+DC"},
         .alpha_leads_sum = true},
        {.uplo = Uplo::upper,
         .columns = 1,
         .sums = plan({2, 2, 4}),
         .leads = vector_leads,
         .rows = "+0",
         .after = {"+CD"},
         .alpha_leads_sum = true}},
       {{.uplo = Uplo::lower,
         .columns = 4,
         .sums = plan({1, 2, 2}),
         .leads = vector_leads,
         .rows = "+1023",
         .last_rows = "1023+",
         .seeds = {"bcd", "cd", "d", ""},
         .before = {"+D", "0D+", "10D+", "102D+"},
         .after = {"+C", "+C", "+C", "+C"},
         .alpha_leads_sum = true},
        {.uplo = Uplo::lower,
         .columns = 1,
         .leads = vector_leads,
         .rows = "+0",
         .before = {"+D"},
         .after = {"+C"},
         .alpha_leads_sum = true}}}};
};

template <class T>
void packed_mv(Uplo uplo, int64_t n, T alpha, const T* ap, const T* x, int64_t incx, T beta, T* y,
               int64_t incy) {
  if (is_zero(alpha) && is_one(beta)) return;
  with_vectors(n, x, incx, n, y, incy, [&](auto x, auto y) {
    apply_band_beta(n, beta, y);
    if (is_zero(alpha)) return;
    const auto add = [&]<Uplo uplo>() {
      constexpr bool adjacent = std::is_pointer_v<decltype(y)>;
      constexpr Schedule schedule = Packed<T>::schedules[adjacent][uplo == Uplo::lower];
      const PackedTriangle<const T> a{ap, n, uplo};
      int64_t j = 0;
      for (; n - j >= schedule.blocks.columns; j += schedule.blocks.columns)
        add_symmetric_block<schedule.blocks>(a, j, alpha, x, y);
      for (; j < n; ++j) add_symmetric_block<schedule.last>(a, j, alpha, x, y);
    };
    if (uplo == Uplo::upper)
      add.template operator()<Uplo::upper>();
    else
      add.template operator()<Uplo::lower>();
  });
}

}  // namespace
}  // namespace qel

#define PACKED_MV(name, T)                                                                 \
  QEL_EXPORT void qel_blas_avx2_##name(const char* uplo, const int64_t* n, const T* alpha, \
                                       const T* ap, const T* x, const int64_t* incx,       \
                                       const T* beta, T* y, const int64_t* incy) {         \
    if (*n > 0)                                                                            \
      qel::packed_mv(qel::decode_uplo(*uplo), *n, *alpha, ap, x, *incx, *beta, y, *incy);  \
  }
PACKED_MV(sspmv, float)
PACKED_MV(dspmv, double)
PACKED_MV(chpmv, ComplexFloat)
PACKED_MV(zhpmv, ComplexDouble)
