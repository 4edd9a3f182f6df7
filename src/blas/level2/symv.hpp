#pragma once

// y := alpha * A * x + beta * y for a real symmetric matrix of which one triangle is stored. Each
// stored element beside the diagonal is loaded once, for its own place and for its mirror image.

#include "blas/level1/copy.hpp"
#include "blas/level2/gemv.hpp"
#include "core_api/memory.hpp"

namespace qel {

namespace detail {

// Calls body<count>() for a count from 1 to 4.
template <class Body>
inline void with_count(int64_t count, const Body& body) {
  switch (count) {
    case 1:
      return body.template operator()<1>();
    case 2:
      return body.template operator()<2>();
    case 3:
      return body.template operator()<3>();
    default:
      return body.template operator()<4>();
  }
}

// Up to this order columns are summed whole, beyond it in blocks.
template <class T>
inline constexpr int64_t symv_whole = std::same_as<T, double> ? 1199 : 2399;
template <class T>
inline constexpr int64_t symv_block = 4096 / sizeof(T);

// Whether a matrix is too large for the caches and better fetched ahead of its use.
template <class T>
constexpr bool from_memory(int64_t n) {
  return n * n * int64_t{sizeof(T)} > 32 << 20;
}

// y += alpha * A * t for m rows of C columns, or y := that; sum[c] += a(i, c) * x_i lane by lane. y
// takes four columns at a time. A function of its own has all registers for its loop.
template <bool far, int C, class T>
[[gnu::noinline]] void add_symmetric_rows(int64_t m, T alpha, const T* a, int64_t lda,
                                          const T* x_columns, const T* x, T* y, bool overwrite,
                                          Vec<T> (&sum)[C]) {
  using V = Vec<T>;
  constexpr int width = std::min(C, 4);
  T t[C];
  std::copy_n(x_columns, C, t);
  sum_in_lanes(m, sum, [=](int64_t i, auto& sum, int64_t count) {
#pragma GCC unroll 2
    for (int g = 0; g < C; g += width) {
      const auto update = [=](V y, const V(&column)[width]) {
        V row = column[0] * splat_count<V>(t[g], count);
#pragma GCC unroll 4
        for (int c = 1; c < width; ++c) row = fma(column[c], splat_count<V>(t[g + c], count), row);
        return overwrite && g == 0 ? row * splat<V>(alpha) : fma(row, splat<V>(alpha), y);
      };
      both_products<width, far ? C : 0>(a + i + g * lda, lda, x + i, y + i, sum + g, update, count);
    }
  });
}

// An m by n block beside the diagonal, n up to eight, for its rows and its columns of y.
template <bool far, class T>
void add_symmetric_block(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x_rows,
                         const T* x_columns, T* y_rows, T* y_columns, bool overwrite_rows,
                         bool overwrite_columns) {
  const auto add = [&]<int C>(int64_t j) {
    Vec<T> sum[C] = {};
    add_symmetric_rows<far>(m, alpha, a + j * lda, lda, x_columns + j, x_rows, y_rows,
                            overwrite_rows && j == 0, sum);
    for (int c = 0; c < C; ++c) {
      T& to = y_columns[j + c];
      to = overwrite_columns ? alpha * sum_pairs(sum[c]) : fma(alpha, sum_pairs(sum[c]), to);
    }
  };
  if (n == 8) return add.template operator()<8>(0);
  for (int64_t j = 0; j < n; j += 4)
    with_count(n - j, [&]<int C>() { add.template operator()<C>(j); });
}

// The sums of up to four columns in lanes h and on, zeros in the others.
template <int h, std::floating_point T, int N, int C>
inline Vec<T, N> column_sums(const Vec<T, N> (&sum)[C]) {
  Vec<T, N> each[4] = {};
  EACH(c, C) each[c] = sum[c];
  const Vec<T, 4> four = sum_pairs(each), none = {};
  if constexpr (N == 4)
    return four;
  else
    return {h == 0 ? __builtin_shufflevector(four.v, none.v, 0, 1, 2, 3, 4, 5, 6, 7)
                   : __builtin_shufflevector(none.v, four.v, 0, 1, 2, 3, 4, 5, 6, 7)};
}

template <bool far, Uplo uplo, std::floating_point T>
void add_symmetric_panel(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, T* y,
                         bool overwrite_rows, bool overwrite_own) {
  using V = Vec<T>;
  constexpr bool upper = uplo == Uplo::upper;
  // The diagonal block is as large as a register, the last one may be smaller.
  const auto add_block = [&]<bool whole>(int64_t j) __attribute__((always_inline)) {
    const int64_t size = whole ? V::lanes : n - j;
    const int64_t top = upper ? m - n + j : j;
    const int64_t begin = upper ? 0 : top + size, end = upper ? top : m;
    const V block_x = load_count<V>(x + top, size);
    V row = {};  // what the rows of the block receive
    // sum - a * b in the lanes that the stored triangle has: those before `lane`, which are above
    // the diagonal, or the others. The rest subtract +0: that changes nothing, and whatever they
    // held raises no exception.
    const auto block = first_lanes<T, V::lanes>(size);
    const auto subtract_stored = [=](V a, V b, V sum, int64_t lane) __attribute__((always_inline)) {
      const auto above = first_lanes<T, V::lanes>(lane);
      const auto mask = upper ? above : whole ? ~above : ~above & block;
      return fnma(select(mask, a, V{}), select(mask, b, V{}), sum);
    };
    const auto add_columns = [&]<int h, int C>() __attribute__((always_inline)) {
      const T* const columns = a + (j + h) * lda;
      V sum[C], column[C];
#pragma GCC unroll 4
      for (V& s : sum) s = V{};  // as an array it would be cleared in halves, and reads would wait
      const auto add_rows = [&]() __attribute__((always_inline)) {
        if (begin < end)
          add_symmetric_rows<far>(end - begin, alpha, columns + begin, lda, x + top + h, x + begin,
                                  y + begin, overwrite_rows && j + h == 0, sum);
      };

      if (upper) add_rows();
      EACH(c, C) {
        column[c] = -load_count<V>(columns + top + c * lda, size);
        sum[c] = subtract_stored(column[c], block_x, sum[c], upper ? h + c + 1 : h + c);
      }
      if (!upper) add_rows();
      const V sums = column_sums<h>(sum);
      const bool sums_first = upper && size == 2;
      if (sums_first) row += sums;
      EACH(c, C)
        row = subtract_stored(column[c], splat<V>(x[top + h + c]), row, upper ? h + c : h + c + 1);
      if (!sums_first) row += sums;
    };

    with_count(size, [&]<int C>() { add_columns.template operator()<0, C>(); });
    if constexpr (V::lanes > 4)
      if (size > 4) with_count(size - 4, [&]<int C>() { add_columns.template operator()<4, C>(); });
    const V old = load_count<V>(y + top, size), factor = splat<V>(alpha);
    row = overwrite_own && (upper || j == 0) ? row * factor : fma(row, factor, old);
    whole ? store(y + top, row) : store_partial(y + top, row, size);
  };
  int64_t j = 0;
  for (; n - j >= V::lanes; j += V::lanes) add_block.template operator()<true>(j);
  if (j < n) add_block.template operator()<false>(j);
}

}  // namespace detail

// n columns with all their stored rows, m in the longest of them: an upper panel ends with the
// diagonal, a lower one begins with it. x and y belong to the m rows. What is reached here first
// may be overwritten: the rows outside the diagonal blocks, and those inside.
template <bool far, std::floating_point T>
void symv_panel(Uplo uplo, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, T* y,
                bool overwrite_rows, bool overwrite_own) {
  const auto add = uplo == Uplo::upper ? detail::add_symmetric_panel<far, Uplo::upper, T>
                                       : detail::add_symmetric_panel<far, Uplo::lower, T>;
  add(m, n, alpha, a, lda, x, y, overwrite_rows, overwrite_own);
}

namespace detail {

// Contiguous vectors. The sums of a column are added to y block by block, but the columns are
// passed over in full, eight at a time, which is what memory is fastest at.
template <bool far, class T>
void multiply_blocks(Uplo uplo, int64_t n, T alpha, const T* a, int64_t lda, const T* x, T* y,
                     bool overwrite) {
  constexpr int64_t block = symv_block<T>;
  const bool upper = uplo == Uplo::upper;
  for (int64_t j = 0; j < n; j += 8) {
    const int64_t width = std::min<int64_t>(8, n - j);
    const int64_t top = j / block * block, bottom = std::min(top + block, n);
    const bool first = overwrite && j == 0;
    const auto add_beside = [&](int64_t begin, int64_t end) {
      for (int64_t i = begin; i < end; i += block)
        add_symmetric_block<far>(std::min(block, end - i), width, alpha, a + i + j * lda, lda,
                                 x + i, x + j, y + i, y + j, first, overwrite && upper && i == 0);
    };
    if (upper) {
      add_beside(0, top);
      symv_panel<far>(uplo, j - top + width, width, alpha, a + top + j * lda, lda, x + top, y + top,
                      false, overwrite && top == 0);
    } else {
      symv_panel<far>(uplo, bottom - j, width, alpha, a + j + j * lda, lda, x + j, y + j, first,
                      first);
      add_beside(bottom, n);
    }
  }
}

template <class T>
void multiply_symmetric(Uplo uplo, int64_t n, T alpha, const T* a, int64_t lda, const T* x, T* y,
                        bool overwrite) {
  if (n <= symv_whole<T>)
    return symv_panel<false>(uplo, n, n, alpha, a, lda, x, y, overwrite, overwrite);
  const auto multiply = from_memory<T>(n) ? multiply_blocks<true, T> : multiply_blocks<false, T>;
  multiply(uplo, n, alpha, a, lda, x, y, overwrite);
}

// Without work memory, column by column. x and y are logical elements 0.
template <class T>
void multiply_symmetric_strided(Uplo uplo, int64_t n, T alpha, const T* a, int64_t lda, const T* x,
                                int64_t incx, T* y, int64_t incy) {
  const bool upper = uplo == Uplo::upper;
  for (int64_t j = 0; j < n; ++j, a += lda) {
    const T element = x[j * incx];
    T sum = upper ? T{} : element * a[j];
    for (int64_t i = upper ? 0 : j + 1; i < (upper ? j : n); ++i) {
      T& to = y[i * incy];
      to = upper ? fma(element, alpha * a[i], to) : fma(element * alpha, a[i], to);
      sum += a[i] * x[i * incx];
    }
    if (upper) sum = fma(a[j], element, sum);
    y[j * incy] = fma(alpha, sum, y[j * incy]);
  }
}

}  // namespace detail

template <std::floating_point T>
void symv(Uplo uplo, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx, T beta,
          T* y, int64_t incy) {
  if (n <= 0) return;
  if (is_zero(alpha)) return apply_beta(n, beta, y, incy);

  const auto multiply = [=](const T* x, T* y) {
    if (!is_zero(beta)) apply_beta(n, beta, y, 1);
    detail::multiply_symmetric(uplo, n, alpha, a, lda, x, y, is_zero(beta));
  };
  if (incx == 1 && incy == 1) return multiply(x, y);

  const char* const routine = std::same_as<T, double> ? "DSYMV" : "SSYMV";
  const auto without_copies = [&] {
    apply_beta(n, beta, y, incy);
    detail::multiply_symmetric_strided(uplo, n, alpha, a, lda, start(x, n, incx), incx,
                                       start(y, n, incy), incy);
  };
  const core::Work<T> x_copy(incx == 1 ? 0 : n, 64, routine);
  if (incx != 1 && !x_copy.data) return without_copies();
  const core::Work<T> y_copy(incy == 1 ? 0 : n, 64, routine);
  if (incy != 1 && !y_copy.data) return without_copies();
  if (incx != 1) copy(n, x, incx, x_copy.data, 1);
  if (incy != 1) copy(n, y, incy, y_copy.data, 1);

  T* const to = incy == 1 ? y : y_copy.data;
  multiply(incx == 1 ? x : x_copy.data, to);
  if (incy != 1) copy(n, to, 1, y, incy);
}

}  // namespace qel
