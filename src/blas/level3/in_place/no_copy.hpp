#pragma once

// GEMM of real matrices on the caller's arrays: nothing is packed but a panel of A that would be
// slow to read in place.

#include <algorithm>

#include "base/dispatch.hpp"
#include "base/options.hpp"
#include "blas/level3/in_place/unpacked.hpp"
#include "blas/scale.hpp"
#include "simd/transpose.hpp"

namespace qel {
namespace no_copy {

// The most terms and rows of a panel.
inline constexpr int64_t longest = 256;
template <class T>
inline constexpr int highest = 2 * Vec<T>::lanes;

// The rows of a panel lie in one register, or in two that overlap when they do not fill both.
template <class T>
struct Rows {
  int64_t count;
  int64_t at(int r) const { return r * (count - Vec<T>::lanes); }
};
template <int height, class T>
inline Vec<T> load_rows(const T* column, Rows<T> rows, int r) {
  if constexpr (height == 1) return load_repeated<Vec<T>>(column, rows.count);
  return load<Vec<T>>(column + rows.at(r));
}

// A panel: rows of op(A), the terms `step` apart.
template <class T>
struct Left {
  const T* a;
  int64_t step;
};

// What all tiles of a block share. op(B)(p, j) = b[p * step + j * column].
template <class T>
struct Block {
  int64_t n, k;
  const T* b;
  int64_t step, column;
  T* c;
  int64_t ldc;
  T alpha, beta;
};

// The tile of C that begins at row i and column j. The order of the additions depends on its size:
// with two sums the terms go to them in turn, and the last one of an odd number is added after they
// have been joined. Narrow tiles round their products first. The rows of op(A) can be copied on the
// way, for the other tiles of the panel.
template <int height, int width, bool copies = false, class T>
void multiply_tile(const Block<T>& block, Left<T> left, Rows<T> rows, int64_t i, int64_t j,
                   [[maybe_unused]] T* copy = nullptr) {
  using V = Vec<T>;
  constexpr int sums = height == 1 || width <= 3 ? 2 : 1;
  constexpr bool fused = width > 2;

  V sum[sums][width][height] = {};
  const T *a = left.a, *b = block.b + j * block.column;
  const auto add_term = [&](auto& s) {
    V x[height];
#pragma GCC unroll 2
    for (int r = 0; r < height; ++r) {
      x[r] = load_rows<height>(a, rows, r);
      if constexpr (copies) store(copy + rows.at(r), x[r]);
    }
#pragma GCC unroll 6
    for (int w = 0; w < width; ++w) {
      const V y = splat<V>(b[w * block.column]);
#pragma GCC unroll 2
      for (int r = 0; r < height; ++r) s[w][r] = add_product<fused>(s[w][r], x[r], y);
    }
    a += left.step;
    b += block.step;
    if constexpr (copies) copy += highest<T>;
  };
  for (int64_t p = 0; p < block.k / 2; ++p) {
    add_term(sum[0]);
    add_term(sum[sums - 1]);
  }
  if constexpr (sums == 2)
#pragma GCC unroll 6
    for (int w = 0; w < width; ++w)
#pragma GCC unroll 2
      for (int r = 0; r < height; ++r) sum[0][w][r] += sum[1][w][r];
  if (block.k % 2) add_term(sum[0]);

  // What the block says is read before a store to C could change it.
  const V alpha = splat<V>(block.alpha), beta = splat<V>(block.beta);
  const int64_t ldc = block.ldc;
  T* c = block.c + i + j * ldc;
  const auto write = [&](auto reads) {
#pragma GCC unroll 6
    for (int w = 0; w < width; ++w, c += ldc) {
      V result[height];
#pragma GCC unroll 2
      for (int r = 0; r < height; ++r) {
        result[r] = alpha * sum[0][w][r];
        if (reads) result[r] = add_product<fused>(result[r], beta, load_rows<height>(c, rows, r));
      }
      if constexpr (height == 1) {
        store_partial(c, result[0], rows.count);
      } else {
        store(c, result[0]);
        store(c + rows.at(1), result[1]);
      }
    }
  };
  if (is_zero(block.beta))
    write(std::false_type{});
  else
    write(std::true_type{});
}

// With a place for a copy, all tiles but the first read the panel from there.
template <int height, class T>
void multiply_panel(const Block<T>& block, Left<T> left, Rows<T> rows, int64_t i, T* copy) {
  int64_t j = 0;
  if (copy) {
    multiply_tile<height, 6, true>(block, left, rows, i, j, copy);
    left = {copy, highest<T>};
    j = 6;
  }
  for (; j + 6 <= block.n; j += 6) multiply_tile<height, 6>(block, left, rows, i, j);
  with_constant<1, 5>(block.n - j,
                      [&](auto width) { multiply_tile<height, width>(block, left, rows, i, j); });
}

// Row i of op(A) is column i of the array.
template <int height, class T>
void transpose_panel(Rows<T> rows, int64_t k, const T* a, int64_t lda, T* panel) {
  using V = Vec<T>;
  for (int64_t p = 0; p < k; p += V::lanes)
#pragma GCC unroll 2
    for (int r = 0; r < height; ++r) {
      V x[V::lanes];
#pragma GCC unroll 8
      for (int i = 0; i < V::lanes; ++i)
        x[i] = load_partial<V>(a + p + std::min(rows.at(r) + i, rows.count - 1) * lda, k - p);
      transpose(x);
#pragma GCC unroll 8
      for (int i = 0; i < V::lanes; ++i) store(panel + (p + i) * highest<T> + rows.at(r), x[i]);
    }
}

// One or two rows would leave the other lanes of a tile idle: neighbouring columns take their
// place. Elements take the steps of a tile of height 1; the last columns of a narrow one stay where
// they are. Element (i, p) of op(A) is a[i * down + p * right].
template <int rows, int registers, class T>
void multiply_columns(const Block<T>& block, const T* a, int64_t down, int64_t right, int64_t j,
                      int64_t columns) {
  using V = Vec<T>;
  constexpr int lanes = V::lanes;
  V sum[2][rows][registers] = {};
  const auto add_term = [&](V(&s)[rows][registers], int64_t p, const V* x) {
#pragma GCC unroll 2
    for (int i = 0; i < rows; ++i) {
      const V factor = splat<V>(a[i * down + p * right]);
#pragma GCC unroll 4
      for (int r = 0; r < registers; ++r) s[i][r] = fma(factor, x[r], s[i][r]);
    }
  };
  const auto join = [&] {
#pragma GCC unroll 2
    for (int i = 0; i < rows; ++i)
#pragma GCC unroll 4
      for (int r = 0; r < registers; ++r) sum[0][i][r] += sum[1][i][r];
  };
  const T* const b = block.b + j * block.column;
  const int64_t k = block.k, even = k / 2 * 2;
  if (block.column == 1) {
    const auto load_term = [&](int64_t p, V* x) {
#pragma GCC unroll 4
      for (int r = 0; r < registers; ++r)
        x[r] = r < registers - 1
                   ? load<V>(b + p * block.step + r * lanes)
                   : load_count<V>(b + p * block.step + r * lanes, columns - r * lanes);
    };
    V x[registers];
    for (int64_t p = 0; p < even; p += 2) {
      load_term(p, x), add_term(sum[0], p, x);
      load_term(p + 1, x), add_term(sum[1], p + 1, x);
    }
    join();
    if (k % 2) load_term(k - 1, x), add_term(sum[0], k - 1, x);
  } else if constexpr (registers == 1) {
    V x[lanes] = {};
    int64_t p = 0;
    const auto load_terms = [&](int64_t count) {
#pragma GCC unroll 8
      for (int c = 0; c < lanes; ++c)
        x[c] = load_count<V>(b + std::min<int64_t>(c, columns - 1) * block.column + p, count);
      transpose(x);
    };
    for (; k - p >= lanes; p += lanes) {
      load_terms(lanes);
#pragma GCC unroll 8
      for (int t = 0; t < lanes; ++t) add_term(sum[t % 2], p + t, x + t);
    }
    if (p < k) load_terms(k - p);
#pragma GCC unroll 8
    for (int t = 0; t < lanes; ++t)
      if (p + t < even) add_term(sum[t % 2], p + t, x + t);
    join();
#pragma GCC unroll 4
    for (int t = 0; t < lanes; t += 2)
      if (k % 2 && p + t == k - 1) add_term(sum[0], k - 1, x + t);
  }
  for (int i = 0; i < rows; ++i)
    for (int r = 0; r < registers; ++r) {
      T out[lanes];
      store(out, splat<V>(block.alpha) * sum[0][i][r]);
      T* c = block.c + i + (j + r * lanes) * block.ldc;
      for (int64_t l = 0; l < std::min<int64_t>(lanes, columns - r * lanes); ++l, c += block.ldc)
        *c = is_zero(block.beta) ? out[l] : fma(block.beta, *c, out[l]);
    }
}

// Returns how many columns are done.
template <int rows, class T>
int64_t multiply_few_rows(const Block<T>& block, const T* a, int64_t down, int64_t right) {
  constexpr int64_t lanes = Vec<T>::lanes;
  const int64_t last = block.n % 6, whole = last <= 2 ? block.n - last : block.n;
  int64_t j = 0;
  while (j < whole) {
    const int64_t left = whole - j;
    if (block.column == 1 && left > 3 * lanes) {
      const int64_t columns = std::min(left, 4 * lanes);
      multiply_columns<rows, 4>(block, a, down, right, j, columns);
      j += columns;
    } else {
      const int64_t columns = std::min(left, lanes);
      multiply_columns<rows, 1>(block, a, down, right, j, columns);
      j += columns;
    }
  }
  return whole;
}

template <class T>
void multiply_block(const Block<T>& block, bool transposed, int64_t m, const T* a, int64_t lda);

// Apart from the others, which would notice the registers that this needs.
template <class T>
[[gnu::noinline]] void multiply_flat_block(Block<T> block, bool transposed, int64_t m, const T* a,
                                           int64_t lda) {
  const int64_t down = transposed ? lda : 1, right = transposed ? 1 : lda;
  const int64_t done = m == 1 ? multiply_few_rows<1>(block, a, down, right)
                              : multiply_few_rows<2>(block, a, down, right);
  block.b += done * block.column, block.c += done * block.ldc, block.n -= done;
  if (block.n > 0) multiply_block(block, transposed, m, a, lda);
}

template <class T>
void multiply_block(const Block<T>& block, bool transposed, int64_t m, const T* a, int64_t lda) {
  if (m <= 2 && block.n >= 32 * m - 16 && block.k >= 16)
    return multiply_flat_block(block, transposed, m, a, lda);
  alignas(64) T panel[highest<T> * longest];
  // Columns on more pages than the processor has at hand are slow to read again and again.
  constexpr int64_t page = 4096;
  const int64_t pages = block.k * std::min<int64_t>(lda * sizeof(T), page) / page;
  const bool copied = !transposed && pages > 64 && block.n > 24;
  for (int64_t i = 0; i < m; i += highest<T>) {
    const Rows<T> rows = {std::min<int64_t>(m - i, highest<T>)};
    with_constant<1, 2>(rows.count > Vec<T>::lanes ? 2 : 1, [&](auto height) {
      if (transposed) transpose_panel<height>(rows, block.k, a + i * lda, lda, panel);
      const Left<T> left = transposed ? Left<T>{panel, highest<T>} : Left<T>{a + i, lda};
      multiply_panel<height>(block, left, rows, i, copied ? panel : nullptr);
    });
  }
}

// A dimension is taken whole up to `whole`, then in two halves, then in pieces of `usual`.
constexpr int64_t next_block(int64_t rest, int64_t usual, int64_t whole) {
  if (rest <= whole) return rest;
  return rest < 2 * usual ? (rest + 1) / 2 : usual;
}

}  // namespace no_copy

template <std::floating_point T>
void gemm_no_copy(Op opa, Op opb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda,
                  const T* b, int64_t ldb, T beta, T* c, int64_t ldc) {
  if (m < 1 || n < 1) return;
  if (has_no_terms(m, n, k, alpha, beta, c, ldc)) return;
  const bool ta = is_transposed(opa), tb = is_transposed(opb);
  if (std::same_as<T, float> && ta && !tb && m <= 3 && n <= 15 && m * n <= 31)
    return gemm_unpacked(opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  const int64_t terms = tb ? 96 : ta && std::same_as<T, double> ? 192 : no_copy::longest;
  const int64_t columns = ta ? 96 : 48;
  no_copy::Block<T> block = {n, k, b, tb ? ldb : 1, tb ? 1 : ldb, c, ldc, alpha, beta};
  if (k <= terms && m <= 6048 && n <= columns * 3 / 2)
    return no_copy::multiply_block(block, ta, m, a, lda);
  for (int64_t p = 0; p < k; p += block.k, block.beta = 1) {
    block.k = no_copy::next_block(k - p, terms, terms);
    for (int64_t i = 0, mb; i < m; i += mb) {
      mb = no_copy::next_block(m - i, 4032, 6048);
      for (int64_t j = 0; j < n; j += block.n) {
        block.n = no_copy::next_block(n - j, columns, columns * 3 / 2);
        block.b = b + p * block.step + j * block.column;
        block.c = c + i + j * ldc;
        no_copy::multiply_block(block, ta, mb, ta ? a + p + i * lda : a + i + p * lda, lda);
      }
    }
  }
}

}  // namespace qel
