// Products and updates with the panel of a symmetric or Hermitian matrix that is being reduced to
// tridiagonal form. Only the stored triangle of the panel is touched.

#include "blas/level2/gemv.hpp"
#include "blas/level2/rank_update.hpp"
#include "core_api/mode.hpp"
#include "kernel_api/tridiagonal_reduction.hpp"
#include "lapack/common.hpp"

using namespace qel;
using qel::lapack::in_aligned_rows;

namespace {

// sum + lead * conj(other), with the sign in the factor that several columns share.
template <bool fused, class V>
inline V add_conjugate_product(V sum, V lead, V other) {
  if constexpr (requires(V x) { real_parts(x).v; })
    return sum +
           fma(conj(real_parts(lead)), other, V{imaginary_parts(lead).v * swap_parts(other).v});
  else
    return add_product<fused>(sum, lead, conj(other));
}

// rows(i, sum) for whole rounds of rows, whose sums are in the lanes of a few registers meanwhile.
template <int registers, int round, int C, class T, class Rows>
inline void take_rounds(int64_t& i, int64_t m, T (&sum)[C], Rows rows) {
  using V = Vec<T>;
  if (m - i < round) return;
  V lane_sum[registers][C] = {};
  for (int c = 0; c < C; ++c) lane_sum[0][c] = first_lane<V>(sum[c]);
  for (; m - i >= round; i += round)
    EACH(g, round / V::lanes) rows(i + g * V::lanes, lane_sum[g % registers]);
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
    // One register of rows at a time serves both products. Blocks are free to let t lead.
    const auto in_both = [=]<class V>(auto fused, int64_t i, V* sum) {
      i += begin;
      const V x_row = load<V>(x + i);
      V y_row = load<V>(y + i);
      EACH(c, C) {
        const V column = load<V>(a + i + c * lda), factor = splat<V>(t[c]);
        if constexpr (C > 1 && Complex<T>)
          y_row = y_row + mul(factor, column);
        else
          y_row = add_scaled(y_row, column, factor);
        sum[c] = add_conjugate_product<fused>(sum[c], x_row, column);
      }
      store(y + i, y_row);
    };
    const auto rows = [=](int64_t i, auto* sum) { in_both(Constant<true>{}, i, sum); };
    int64_t i = 0;
    const int64_t m = end - begin;
    if constexpr (Complex<T>) {
      take_rounds<1, C == 1 ? 2 * width : width>(i, m, sum, rows);
    } else {
      if constexpr (C == 1) take_rounds<2, 16>(i, m, sum, rows);
      take_rounds<1, width>(i, m, sum, rows);
    }
    for (; i < m; ++i) in_both(Constant<C != 1>{}, i, sum);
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

// A += x * x_factor' + y * y_factor' for some rows of C columns from j on.
template <int C, class T>
void add_rank2(Range rows, int64_t j, T alpha, const T* x, const T* y, T* a, int64_t lda) {
  T x_factor[C], y_factor[C];
  for (int c = 0; c < C; ++c) {
    x_factor[c] = scaled(conj(y[j + c]), alpha);
    y_factor[c] = scaled(conj(x[j + c]), conj(alpha));
  }
  a += j * lda;
  in_aligned_rows(a, rows.begin, rows.end, [=]<class V>(int64_t i) {
    const V x_row = load<V>(x + i), y_row = load<V>(y + i);
    EACH(c, C) {
      T* const to = a + i + c * lda;
      const V sum = add_scaled(load<V>(to), x_row, splat<V>(x_factor[c]));
      store(to, add_scaled(sum, y_row, splat<V>(y_factor[c])));
    }
  });
}

template <class T>
void panel_rank2(bool upper, int64_t n, int64_t width, T alpha, const T* x, const T* y, T* a,
                 int64_t lda) {
  if (n < 1 || width < 1) return;
  const Panel panel{upper, n, std::min(width, n)};
  const int64_t end = panel.columns().end;
  for (int64_t j = panel.first(); j < end; j += 4) {
    const bool whole = end - j >= 4;
    const Range shared = whole ? overlap(panel.rows(j), panel.rows(j + 3)) : Range{};
    if (whole) add_rank2<4>(shared, j, alpha, x, y, a, lda);
    for (int64_t c = j; c < std::min(j + 4, end); ++c) {
      Range rest = panel.rows(c);
      if (whole) (upper ? rest.begin : rest.end) = upper ? shared.end : shared.begin;
      add_rank2<1>(rest, c, alpha, x, y, a, lda);
    }
  }
  clear_imaginary_diagonal(panel, a, lda);
}

// C -= A * B' + B * A' goes by tiles of two registers of rows and a few columns. The elements of A
// and B for both are copied together first, some columns of A and B at a time: in place they would
// push each other out of the caches. Complex elements are copied in two forms, so that the parts of
// a row times those of a conjugated column, form by form, give the product of `scaled`.
template <class T>
struct Update2k {
  using V = Vec<T>;
  static constexpr int forms = Complex<T> ? 2 : 1, depth = 32, group = Complex<T> ? 3 : 6,
                       groups = 11, registers = 2, height = registers * V::lanes, blocks = 4;
  struct Tile {
    V at[registers][group];
  };
  struct Rows {
    V a[forms][registers], b[forms][registers];
  };
  struct Own {
    T a[forms][group], b[forms][group];
  };

  static void copy_rows(int64_t count, const T* a, V (&to)[forms][registers]) {
    EACH(r, registers) {
      const int64_t first = r * V::lanes < count ? r * V::lanes : 0;
      const V x = load_repeated<V>(a + first, count - first);
      if constexpr (!Complex<T>)
        to[0][r] = x;
      else if constexpr (std::same_as<T, ComplexFloat>)
        to[0][r] = x, to[1][r] = conj(swap_parts(x));
      else
        to[0][r] = conj(real_parts(x)), to[1][r] = imaginary_parts(x);
    }
  }
  static void copy_own(int64_t count, const T* a, T (&to)[forms][group]) {
    for (int w = 0; w < group; ++w) {
      const T x = a[std::min<int64_t>(w, count - 1)];
      if constexpr (!Complex<T>)
        to[0][w] = x;
      else if constexpr (std::same_as<T, ComplexFloat>)
        to[0][w] = real_parts(x), to[1][w] = imaginary_parts(x);
      else
        to[0][w] = x, to[1][w] = swap_parts(x);
    }
  }

  // work(r, w) for the whole tile. What uses the same element of `own` comes together.
  template <class Work>
  static void for_tile(Work work) {
    EACH(w, group)
      EACH(r, registers) work(r, w);
  }

  // Four real products at a time are summed in pairs, complex ones are subtracted one by one.
  static Tile subtracted(int64_t k, const Rows* row, const Own* own, Tile c) {
    auto& sum = c.at;
    const auto a = [&](int t, int w) { return splat<V>(own[t].a[0][w]); };
    const auto b = [&](int t, int w) { return splat<V>(own[t].b[0][w]); };
    int64_t l = 0;
    if constexpr (!Complex<T>)
      for (; k - l >= 4; l += 4, row += 4, own += 4) {
        for (int t : {3, 2})
          for_tile([&](int r, int w) { sum[r][w] = fnma(b(t, w), row[t].a[0][r], sum[r][w]); });
        for_tile([&](int r, int w) {
          sum[r][w] = sum[r][w] - fma(a(2, w), row[2].b[0][r], a(3, w) * row[3].b[0][r]);
        });
        for_tile([&](int r, int w) {
          sum[r][w] = sum[r][w] - (fma(b(0, w), row[0].a[0][r], b(1, w) * row[1].a[0][r]) +
                                   fma(a(0, w), row[0].b[0][r], a(1, w) * row[1].b[0][r]));
        });
      }
    for (; l < k; ++l, ++row, ++own) {
      if constexpr (Complex<T>) {
        const auto subtract = [&](const V(&x)[forms][registers], const T(&y)[forms][group]) {
          for_tile([&](int r, int w) {
            sum[r][w] =
                sum[r][w] - fma(splat<V>(y[0][w]), x[0][r], V{splat<V>(y[1][w]).v * x[1][r].v});
          });
        };
        subtract(row->a, own->b);
        subtract(row->b, own->a);
      } else {
        for_tile([&](int r, int w) {
          sum[r][w] = fnma(a(0, w), row->b[0][r], fnma(b(0, w), row->a[0][r], sum[r][w]));
        });
      }
    }
    return c;
  }

  const Panel panel;
  const T *a, *b;
  const int64_t lda, ldb;
  T* const c;
  const int64_t ldc;

  // The rows from i on in the columns from j on, as far as they are stored.
  void update_tile(int64_t i, int64_t j, int64_t k, const Rows* row, const Own* own) const {
    Tile tile;
    const int64_t columns = std::min<int64_t>(group, panel.columns().end - j);
    const Range inner = overlap(panel.rows(j), panel.rows(j + columns - 1));
    T* const at = c + i + j * ldc;
    if (columns == group && inner.begin <= i && i + height <= inner.end) {
      for_tile([&](int r, int w) { tile.at[r][w] = load<V>(at + r * V::lanes + w * ldc); });
      tile = subtracted(k, row, own, tile);
      for_tile([&](int r, int w) { store(at + r * V::lanes + w * ldc, tile.at[r][w]); });
      return;
    }
    T elements[group][height] = {};
    const auto for_stored = [&](auto work) {
      for (int64_t w = 0; w < columns; ++w) {
        const Range rows = overlap(panel.rows(j + w), {i, i + height});
        for (int64_t r = rows.begin; r < rows.end; ++r)
          work(elements[w][r - i], at[r - i + w * ldc]);
      }
    };
    for_stored([](T& element, const T& stored) { element = stored; });
    for_tile([&](int r, int w) { tile.at[r][w] = load<V>(elements[w] + r * V::lanes); });
    tile = subtracted(k, row, own, tile);
    for_tile([&](int r, int w) { store(elements[w] + r * V::lanes, tile.at[r][w]); });
    for_stored([](const T& element, T& stored) { stored = element; });
  }

  // Up to `depth` columns of A and B from l on, and `groups` groups of columns of C from j on.
  void update(int64_t j, int64_t l, int64_t k) const {
    Own own[groups][depth];
    Rows row[blocks][depth];
    const int64_t end = std::min<int64_t>(panel.columns().end, j + groups * group);
    const T *const a_l = a + l * lda, *const b_l = b + l * ldb;
    for (int64_t g = j; g < end; g += group)
      for (int64_t t = 0; t < k; ++t) {
        Own& to = own[(g - j) / group][t];
        copy_own(end - g, a_l + g + t * lda, to.a);
        copy_own(end - g, b_l + g + t * ldb, to.b);
      }
    const int64_t bottom = panel.rows(end - 1).end;
    for (int64_t top = panel.rows(j).begin; top < bottom; top += blocks * height) {
      const int64_t count = std::min<int64_t>(bottom - top, blocks * height);
      for (int64_t t = 0; t < k; ++t)
        for (int64_t r = 0; r < count; r += height) {
          Rows& to = row[r / height][t];
          copy_rows(count - r, a_l + top + r + t * lda, to.a);
          copy_rows(count - r, b_l + top + r + t * ldb, to.b);
        }
      for (int64_t g = j; g < end; g += group)
        for (int64_t r = 0; r < count; r += height)
          update_tile(top + r, g, k, row[r / height], own[(g - j) / group]);
    }
  }
};

template <class T>
void panel_rank2k(bool upper, int64_t n, int64_t k, int64_t width, const T* a, int64_t lda,
                  const T* b, int64_t ldb, T* c, int64_t ldc) {
  if (n < 1 || k < 1 || width < 1) return;
  using Update = Update2k<T>;
  const Panel panel{upper, n, std::min(width, n)};
  const Update update{panel, a, b, lda, ldb, c, ldc};
  for (int64_t j = panel.first(); j < panel.columns().end; j += Update::groups * Update::group)
    for (int64_t l = 0; l < k; l += Update::depth)
      update.update(j, l, std::min<int64_t>(Update::depth, k - l));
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
