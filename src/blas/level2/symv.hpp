#pragma once

// y := alpha * A * x + beta * y for a real symmetric matrix of which one triangle is stored. Each
// stored element beside the diagonal is loaded once, for its own place and for its mirror image.

#include "base/dispatch.hpp"
#include "blas/level1/copy.hpp"
#include "blas/level2/gemv.hpp"
#include "core_api/memory.hpp"

namespace qel {

// The matrix and the vectors beside it, all of which begin at row and column 0.
template <std::floating_point T>
struct SymvOperands {
  T alpha;
  const T* a;
  int64_t lda;
  const T* x;
  T* y;
};

namespace detail {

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
// takes four columns at a time. A function of its own has all registers for its loop, and finds in
// them what it is given.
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

// The same for some rows of the columns from j on.
template <bool far, int C, class T>
inline void add_symmetric_rows(const SymvOperands<T>& product, Range rows, int64_t j,
                               bool overwrite, Vec<T> (&sum)[C]) {
  const auto& [alpha, a, lda, x, y] = product;
  add_symmetric_rows<far>(rows.size(), alpha, a + rows.begin + j * lda, lda, x + j, x + rows.begin,
                          y + rows.begin, overwrite, sum);
}

// Some rows beside the diagonal of up to eight columns, for their rows and their columns of y.
template <bool far, class T>
void add_beside_diagonal(const SymvOperands<T>& product, Range rows, Range columns,
                         bool overwrite_rows, bool overwrite_columns) {
  const auto add = [&]<int C>(Constant<C>, int64_t j) {
    Vec<T> sum[C] = {};
    add_symmetric_rows<far>(product, rows, j, overwrite_rows && j == columns.begin, sum);
    const T alpha = product.alpha;
    for (int c = 0; c < C; ++c) {
      T& to = product.y[j + c];
      to = overwrite_columns ? alpha * sum_pairs(sum[c]) : fma(alpha, sum_pairs(sum[c]), to);
    }
  };
  int64_t j = columns.begin;
  if (columns.end - j == 8) return add(Constant<8>{}, j);
  for (; columns.end - j >= 4; j += 4) add(Constant<4>{}, j);
  with_constant<1, 3>(columns.end - j, [&](auto rest) { add(rest, j); });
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

// A block on the diagonal and the rows beside it. It is as large as a register, or the last one.
template <bool far, Uplo uplo, bool whole, std::floating_point T>
struct DiagonalBlock {
  using V = Vec<T>;
  static constexpr bool upper = uplo == Uplo::upper;

  const SymvOperands<T>& product;
  int64_t j, size;
  int64_t begin, end;  // the rows beside it
  bool overwrite_beside;
  V x = load_count<V>(product.x + j, size);
  V row = {};  // what the rows of the block receive

  // sum - a * b in the lanes that the stored triangle has: those before `lane`, which are above the
  // diagonal, or the others. The rest subtract +0: that changes nothing, and whatever they held
  // raises no exception.
  V subtract_stored(V a, V b, V sum, int64_t lane) const {
    const auto above = first_lanes<T, V::lanes>(lane);
    const auto mask = upper ? above : whole ? ~above : ~above & first_lanes<T, V::lanes>(size);
    return fnma(select(mask, a, V{}), select(mask, b, V{}), sum);
  }

  // C columns from lane h on.
  template <int h, int C>
  void add_columns() {
    V sum[C], column[C];
#pragma GCC unroll 4
    for (V& s : sum) s = V{};  // as an array it would be cleared in halves, and reads would wait
    const auto add_rows = [&]() {
      if (begin < end)
        add_symmetric_rows<far>(product, {begin, end}, j + h, overwrite_beside && h == 0, sum);
    };

    if (upper) add_rows();
    const T* const columns = product.a + j + (j + h) * product.lda;
    EACH(c, C) {
      column[c] = -load_count<V>(columns + c * product.lda, size);
      sum[c] = subtract_stored(column[c], x, sum[c], upper ? h + c + 1 : h + c);
    }
    if (!upper) add_rows();
    const V sums = column_sums<h>(sum);
    const bool sums_first = upper && size == 2;
    if (sums_first) row += sums;
    EACH(c, C)
      row = subtract_stored(column[c], splat<V>(product.x[j + h + c]), row,
                            upper ? h + c : h + c + 1);
    if (!sums_first) row += sums;
  }

  void add_block(bool overwrite) {
    with_constant<1, 4>(std::min<int64_t>(size, 4),
                        [&]<int C>(Constant<C>) { add_columns<0, C>(); });
    if constexpr (V::lanes > 4)
      with_constant<1, 4>(size - 4, [&]<int C>(Constant<C>) { add_columns<4, C>(); });
    T* const y = product.y + j;
    const V old = load_count<V>(y, size), factor = splat<V>(product.alpha);
    row = overwrite ? row * factor : fma(row, factor, old);
    whole ? store(y, row) : store_partial(y, row, size);
  }
};

// Flat, or the registers of a block would go through memory.
template <bool far, Uplo uplo, std::floating_point T>
[[gnu::flatten]] void add_symmetric_panel(const SymvOperands<T>& product, Range rows, Range columns,
                                          bool overwrite_beside, bool overwrite_own) {
  constexpr bool upper = uplo == Uplo::upper;
  const auto add = [&]<bool whole>(Constant<whole>, int64_t j, int64_t size) {
    const bool first = j == columns.begin;
    const int64_t begin = upper ? rows.begin : j + size, end = upper ? j : rows.end;
    DiagonalBlock<far, uplo, whole, T>{product, j, size, begin, end, overwrite_beside && first}
        .add_block(overwrite_own && (upper || first));
  };
  constexpr int width = Vec<T>::lanes;
  int64_t j = columns.begin;
  for (; columns.end - j >= width; j += width) add(Constant<true>{}, j, width);
  if (j < columns.end) add(Constant<false>{}, j, columns.end - j);
}

}  // namespace detail

// Some columns, as far as the given rows have stored elements of them: an upper panel ends with the
// diagonal, a lower one begins with it. What is reached here first may be overwritten: the rows
// beside the diagonal blocks, and those inside.
template <bool far, std::floating_point T>
void symv_panel(Uplo uplo, const SymvOperands<T>& product, Range rows, Range columns,
                bool overwrite_beside, bool overwrite_own) {
  const auto add = uplo == Uplo::upper ? detail::add_symmetric_panel<far, Uplo::upper, T>
                                       : detail::add_symmetric_panel<far, Uplo::lower, T>;
  add(product, rows, columns, overwrite_beside, overwrite_own);
}

namespace detail {

// The sums of a column are added to y block by block, but the columns are passed over in full,
// eight at a time, which is what memory is fastest at.
template <bool far, class T>
void multiply_blocks(Uplo uplo, int64_t n, const SymvOperands<T>& product, bool overwrite) {
  constexpr int64_t block = symv_block<T>;
  const bool upper = uplo == Uplo::upper;
  for (int64_t j = 0; j < n; j += 8) {
    const Range columns{j, std::min(j + 8, n)};
    const int64_t top = j / block * block, bottom = std::min(top + block, n);
    const bool first = overwrite && j == 0;
    const auto add_beside = [&](int64_t begin, int64_t end) {
      for (int64_t i = begin; i < end; i += block)
        add_beside_diagonal<far>(product, {i, std::min(i + block, end)}, columns, first,
                                 overwrite && upper && i == 0);
    };
    if (upper) {
      add_beside(0, top);
      symv_panel<far>(uplo, product, {top, columns.end}, columns, false, overwrite && top == 0);
    } else {
      symv_panel<far>(uplo, product, {j, bottom}, columns, first, first);
      add_beside(bottom, n);
    }
  }
}

template <class T>
void multiply_symmetric(Uplo uplo, int64_t n, const SymvOperands<T>& product, bool overwrite) {
  if (n <= symv_whole<T>)
    return symv_panel<false>(uplo, product, {0, n}, {0, n}, overwrite, overwrite);
  const auto multiply = from_memory<T>(n) ? multiply_blocks<true, T> : multiply_blocks<false, T>;
  multiply(uplo, n, product, overwrite);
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
    detail::multiply_symmetric<T>(uplo, n, {alpha, a, lda, x, y}, is_zero(beta));
  };
  if (incx == 1 && incy == 1) return multiply(x, y);

  const char* const routine = std::same_as<T, double> ? "DSYMV" : "SSYMV";
  const auto without_copies = [&] {
    apply_beta(n, beta, y, incy);
    detail::multiply_symmetric_strided(uplo, n, alpha, a, lda, start(x, n, incx), incx,
                                       start(y, n, incy), incy);
  };
  const core::Work<T> x_copy(incx == 1 ? 0 : n, 64, routine);
  if (x_copy.refused()) return without_copies();
  const core::Work<T> y_copy(incy == 1 ? 0 : n, 64, routine);
  if (y_copy.refused()) return without_copies();
  if (incx != 1) copy(n, x, incx, x_copy.data, 1);
  if (incy != 1) copy(n, y, incy, y_copy.data, 1);

  T* const to = incy == 1 ? y : y_copy.data;
  multiply(incx == 1 ? x : x_copy.data, to);
  if (incy != 1) copy(n, to, 1, y, incy);
}

}  // namespace qel
