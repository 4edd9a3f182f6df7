// Products and updates with the panel of a symmetric or Hermitian matrix that is being reduced to
// tridiagonal form. Only the stored triangle of the panel is touched.

#include "blas/level2/gemv.hpp"
#include "blas/level2/rank_update.hpp"
#include "core_api/mode.hpp"
#include "kernel_api/tridiagonal_reduction.hpp"

using namespace qel;

namespace {

// sum + element * factor, with the product of `scaled`.
template <class V>
inline V add_scaled(V sum, V element, V factor) {
  if constexpr (requires { real_parts(sum); })
    return sum + scaled(element, factor);
  else
    return fma(element, factor, sum);
}

// rows(i, sum) for whole rounds of rows, whose sums are in the lanes of a few registers meanwhile.
template <int registers, int round, int C, class T, class Rows>
inline void take_rounds(int64_t& i, int64_t m, T (&sum)[C], Rows rows) {
  using V = Vec<T>;
  if (m - i < round) return;
  V lane_sum[registers][C] = {};
  for (int c = 0; c < C; ++c) lane_sum[0][c] = first_lane<V>(sum[c]);
  for (; m - i >= round; i += round)
#pragma GCC unroll 4
    for (int g = 0; g < round / V::lanes; ++g) rows(i + g * V::lanes, lane_sum[g % registers]);
  for (int c = 0; c < C; ++c)
    sum[c] = sum_halves(registers == 2 ? lane_sum[0][c] + lane_sum[1][c] : lane_sum[0][c]);
}

// Both halves of the C columns from j on: what they add to the rows beside the diagonal block, and
// the sums that those rows add to the block's own.
template <int C, class T>
void multiply_columns(bool upper, int64_t n, int64_t j, T alpha, const T* a, int64_t lda,
                      const T* x, T* y) {
  constexpr int width = Vec<T>::lanes;
  a += j * lda;
  T t[C], sum[C] = {};
  for (int c = 0; c < C; ++c) t[c] = scaled(x[j + c], alpha);

  const auto add_rows = [&](int64_t begin, int64_t end) {
    const auto update = [=]<class V>(V y, const V(&column)[C]) {
#pragma GCC unroll 4
      for (int c = 0; c < C; ++c) y = add_scaled(y, column[c], splat<V>(t[c]));
      return y;
    };
    const auto rows = [=](int64_t i, auto& sum) {
      i += begin;
      both_products<C>(a + i, lda, x + i, y + i, sum, update);
    };
    int64_t i = 0;
    const int64_t m = end - begin;
    if constexpr (Complex<T>) {
      take_rounds<1, C == 1 ? 2 * width : width>(i, m, sum, rows);
    } else {
      if constexpr (C == 1) take_rounds<2, 16>(i, m, sum, rows);
      take_rounds<1, width>(i, m, sum, rows);
    }
    for (; i < m; ++i)
      both_products<C, C, true, C != 1>(a + begin + i, lda, x + begin + i, y + begin + i, sum + 0,
                                        update);
  };
  const auto add_sums = [&] {
    for (int c = 0; c < C; ++c) y[j + c] = add_scaled(y[j + c], sum[c], alpha);
  };

  if (upper) add_rows(0, j), add_sums();
  for (int r = 0; r < C; ++r)
    for (int c = 0; c < C; ++c) {
      const bool stored = upper ? r < c : r > c;
      const T element = a[j + (stored ? r : c) + (stored ? c : r) * lda];
      T& to = y[j + r];
      if (r != c)
        to = add_scaled(to, stored ? element : conj(element), t[c]);
      else if constexpr (Complex<T>)
        to = fma(real_parts(element), t[c], to);
      else
        to = fma(element, t[c], to);
    }
  if (!upper) add_rows(j + C, n), add_sums();
}

// Columns go four at a time, but one by one where results must not depend on the mode.
template <class T>
void panel_mv(bool upper, int64_t n, int64_t width, T alpha, const T* a, int64_t lda, const T* x,
              T beta, T* y) {
  if (n < 1 || width < 1) return;
  width = std::min(width, n);
  const int64_t beta_first = std::same_as<T, ComplexFloat> ? n / 8 * 8 : 0;
  apply_beta(beta_first, beta, y, 1, true);
  apply_beta(n - beta_first, beta, y + beta_first, 1);
  const int64_t blocks = core::qel_serv_cbwr_get(1) == 1 ? width / 4 : 0;
  const auto column = [=](int64_t done, int64_t count) { return upper ? n - done - count : done; };
  for (int64_t b = 0; b < blocks; ++b)
    multiply_columns<4>(upper, n, column(4 * b, 4), alpha, a, lda, x, y);
  for (int64_t done = 4 * blocks; done < width; ++done)
    multiply_columns<1>(upper, n, column(done, 1), alpha, a, lda, x, y);
}

// The columns of the panel and the stored rows of each.
struct Panel {
  bool upper;
  int64_t n, width;
  int64_t first() const { return upper ? n - width : 0; }
  Range columns() const { return {first(), first() + width}; }
  Range rows(int64_t j) const { return upper ? Range{0, j + 1} : Range{j, n}; }
};

template <class T>
void clear_imaginary_diagonal(const Panel& panel, T* a, int64_t lda) {
  if constexpr (Complex<T>)
    for (int64_t j = panel.first(); j < panel.columns().end; ++j) a[j * (lda + 1)].im = 0;
}

template <class T>
[[gnu::flatten]] void panel_rank2(bool upper, int64_t n, int64_t width, T alpha, const T* x,
                                  const T* y, T* a, int64_t lda) {
  if (n < 1 || width < 1) return;
  const Panel panel{upper, n, std::min(width, n)};
  const auto target = [=](int64_t j) {
    return Target<T, 2>{
        a + j * lda, panel.rows(j), {scaled(conj(y[j]), alpha), scaled(conj(x[j]), conj(alpha))}};
  };
  const auto add = [](auto a, const auto& factors, const auto& x_y) {
    return add_scaled(add_scaled(a, x_y[0], factors[0]), x_y[1], factors[1]);
  };
  update_columns({0, n}, panel.columns(), target, add,
                 std::array{RowVector<T>{x, 0}, RowVector<T>{y, 0}});
  clear_imaginary_diagonal(panel, a, lda);
}

// The factors of a rank-2k update; rows of them stand side by side in a register.
template <class T>
struct Factor2k {
  const T *a, *b;
  int64_t lda, ldb, k;
};

// C -= A * B' + B * A' for the rows of a register from i on and W columns from j on. Four real
// products at a time are summed in pairs, complex ones are subtracted one by one.
template <int W, class V, class T>
[[gnu::always_inline]] inline void subtract_products(const Factor2k<T>& f, int64_t i, int64_t j,
                                                     T* c, int64_t ldc) {
  V sum[W];
  c += i + j * ldc;
#pragma GCC unroll 4
  for (int w = 0; w < W; ++w) sum[w] = load<V>(c + w * ldc);
  int64_t l = 0;
  if constexpr (!Complex<T>)
    for (; f.k - l >= 4; l += 4) {
      const T *a = f.a + l * f.lda, *b = f.b + l * f.ldb;
      V a_row[4], b_row[4];
#pragma GCC unroll 4
      for (int t = 0; t < 4; ++t)
        a_row[t] = load<V>(a + i + t * f.lda), b_row[t] = load<V>(b + i + t * f.ldb);
#pragma GCC unroll 4
      for (int w = 0; w < W; ++w) {
        const auto own_a = [&](int t) { return splat<V>(a[j + w + t * f.lda]); };
        const auto own_b = [&](int t) { return splat<V>(b[j + w + t * f.ldb]); };
        const V first = fnma(own_b(2), a_row[2], fnma(own_b(3), a_row[3], sum[w]));
        const V second = fma(own_a(2), b_row[2], own_a(3) * b_row[3]);
        const V third = fma(own_b(0), a_row[0], own_b(1) * a_row[1]);
        const V fourth = fma(own_a(0), b_row[0], own_a(1) * b_row[1]);
        sum[w] = first - second - (third + fourth);
      }
    }
  for (; l < f.k; ++l) {
    const T *a = f.a + l * f.lda, *b = f.b + l * f.ldb;
    const V a_row = load<V>(a + i), b_row = load<V>(b + i);
#pragma GCC unroll 4
    for (int w = 0; w < W; ++w) {
      const V own_a = splat<V>(conj(a[j + w])), own_b = splat<V>(conj(b[j + w]));
      if constexpr (Complex<T>)
        sum[w] = sum[w] - scaled(a_row, own_b) - scaled(b_row, own_a);
      else
        sum[w] = fnma(own_a, b_row, fnma(own_b, a_row, sum[w]));
    }
  }
#pragma GCC unroll 4
  for (int w = 0; w < W; ++w) store(c + w * ldc, sum[w]);
}

// The rows go in blocks, so that those of A and B stay near for all columns of the panel.
template <class T>
void panel_rank2k(bool upper, int64_t n, int64_t k, int64_t width, const T* a, int64_t lda,
                  const T* b, int64_t ldb, T* c, int64_t ldc) {
  if (n < 1 || k < 1 || width < 1) return;
  using V = Vec<T>;
  constexpr int64_t block = 8 * V::lanes;
  const Panel panel{upper, n, std::min(width, n)};
  const Factor2k<T> factor{a, b, lda, ldb, k};
  const auto subtract = [&]<int W>(Range rows, int64_t j) {
    int64_t i = rows.begin;
    for (; rows.end - i >= V::lanes; i += V::lanes) subtract_products<W, V>(factor, i, j, c, ldc);
    for (; i < rows.end; ++i) subtract_products<W, T>(factor, i, j, c, ldc);
  };
  for (int64_t top = 0; top < n; top += block) {
    const Range rows{top, std::min(top + block, n)};
    int64_t j = panel.first();
    const int64_t end = panel.columns().end;
    for (; end - j >= 4; j += 4) {
      const Range shared = overlap(panel.rows(j), panel.rows(j + 3));
      subtract.template operator()<4>(overlap(rows, shared), j);
      for (int64_t column = j; column < j + 4; ++column) {
        const Range own = panel.rows(column);
        subtract.template operator()<1>(
            overlap(rows, upper ? Range{shared.end, own.end} : Range{own.begin, shared.begin}),
            column);
      }
    }
    for (; j < end; ++j) subtract.template operator()<1>(overlap(rows, panel.rows(j)), j);
  }
  clear_imaginary_diagonal(panel, c, ldc);
}

bool is_upper(const char* uplo) { return decode_uplo(*uplo) == Uplo::upper; }

}  // namespace

#define MULTIPLY(p, T, name)                                                                \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##name##_nb(                                        \
      const char* uplo, const int64_t* n, const int64_t* width, const T* alpha, const T* a, \
      const int64_t* lda, const T* x, const int64_t*, const T* beta, T* y) {                \
    panel_mv(is_upper(uplo), *n, *width, *alpha, a, *lda, x, *beta, y);                     \
  }
#define RANK_2(p, T, name)                                                                  \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##name##_nb(                                        \
      const char* uplo, const int64_t* n, const int64_t* width, const T* alpha, const T* x, \
      const int64_t*, const T* y, const int64_t*, T* a, const int64_t* lda) {               \
    panel_rank2(is_upper(uplo), *n, *width, *alpha, x, y, a, *lda);                         \
  }
#define RANK_2K(p, T, name)                                                                     \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##name##_nb(                                            \
      const char* uplo, const char*, const int64_t* n, const int64_t* k, const int64_t* width,  \
      const T*, const T* a, const int64_t* lda, const T* b, const int64_t* ldb, const T*, T* c, \
      const int64_t* ldc) {                                                                     \
    panel_rank2k(is_upper(uplo), *n, *k, *width, a, *lda, b, *ldb, c, *ldc);                    \
  }
#define SYMMETRIC(p, T) MULTIPLY(p, T, symv) RANK_2(p, T, syr2) RANK_2K(p, T, syr2k)
#define HERMITIAN(p, T) MULTIPLY(p, T, hemv) RANK_2(p, T, her2) RANK_2K(p, T, her2k)
QEL_FOR_SD(SYMMETRIC)
QEL_FOR_CZ(HERMITIAN)
