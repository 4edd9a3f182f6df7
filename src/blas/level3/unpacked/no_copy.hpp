#pragma once

// GEMM of real matrices on the caller's arrays: nothing is packed but a panel of A that would be
// slow to read in place.

#include <algorithm>

#include "base/dispatch.hpp"
#include "base/options.hpp"
#include "blas/level3/unpacked/flat.hpp"
#include "blas/level3/unpacked/unpacked.hpp"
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
    EACH(r, height) {
      x[r] = load_rows<height>(a, rows, r);
      if constexpr (copies) store(copy + rows.at(r), x[r]);
    }
    EACH(w, width) {
      const V y = splat<V>(b[w * block.column]);
      EACH(r, height) s[w][r] = add_product<fused>(s[w][r], x[r], y);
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
    EACH(w, width)
      EACH(r, height) sum[0][w][r] += sum[1][w][r];
  if (block.k % 2) add_term(sum[0]);

  // What the block says is read before a store to C could change it.
  const V alpha = splat<V>(block.alpha), beta = splat<V>(block.beta);
  const int64_t ldc = block.ldc;
  T* c = block.c + i + j * ldc;
  const auto write = [&](auto reads) {
#pragma GCC unroll 6
    for (int w = 0; w < width; ++w, c += ldc) {
      V result[height];
      EACH(r, height) {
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
    write(Constant<false>{});
  else
    write(Constant<true>{});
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
    EACH(r, height) {
      V x[V::lanes];
      EACH(i, V::lanes)
        x[i] = load_partial<V>(a + p + std::min(rows.at(r) + i, rows.count - 1) * lda, k - p);
      transpose(x);
      EACH(i, V::lanes) store(panel + (p + i) * highest<T> + rows.at(r), x[i]);
    }
}

template <class T>
void multiply_block(const Block<T>& block, bool transposed, int64_t m, const T* a, int64_t lda);

// One or two rows. Elements take the steps of a tile of height 1; the last columns, where these
// round their products first, stay with the tiles.
template <int rows, class T>
[[gnu::noinline]] void multiply_flat_block(Block<T> block, bool transposed, const T* a,
                                           int64_t lda) {
  const int64_t last = block.n % 6, done = last <= 2 ? block.n - last : block.n;
  const int64_t down = transposed ? lda : 1, right = transposed ? 1 : lda;
  const bool in_pairs = block.column != 1, in_place = rows == 1 && right == 1;
  T copy[rows * longest];
  for (int64_t p = 0; p < block.k && !in_place; ++p)
    EACH(i, rows)
      copy[in_pairs ? p / 2 * 2 * rows + 2 * i + p % 2 : p * rows + i] = a[i * down + p * right];
  const FlatFactors<T> factors{block.k, block.k / 2 * 2, in_place ? a : copy,
                               block.b, block.step,      block.column};
  const auto put = [=, clear = is_zero(block.beta)](int64_t i, int64_t j, T sum) {
    T& c = block.c[i + j * block.ldc];
    c = clear ? block.alpha * sum : fma(block.beta, c, block.alpha * sum);
  };
  multiply_flat<rows>(done, factors, put);
  block.b += done * block.column, block.c += done * block.ldc, block.n -= done;
  if (block.n > 0) multiply_block(block, transposed, rows, a, lda);
}

template <class T>
void multiply_block(const Block<T>& block, bool transposed, int64_t m, const T* a, int64_t lda) {
  if (m <= 2 && block.n >= 32 * m - 16 && block.k >= 16)
    return m == 1 ? multiply_flat_block<1>(block, transposed, a, lda)
                  : multiply_flat_block<2>(block, transposed, a, lda);
  // Short sums wait for C, whose columns may drive each other out of the cache: few at a time.
  constexpr int64_t some = 6;
  if (!transposed && m > highest<T> && block.n > 3 * some && block.k < 12 &&
      block.ldc * sizeof(T) % 4096 == 0) {
    Block<T> part = block;
    for (int64_t j = 0; j < block.n; j += some) {
      part.n = std::min(some, block.n - j);
      part.b = block.b + j * block.column, part.c = block.c + j * block.ldc;
      multiply_block(part, transposed, m, a, lda);
    }
    return;
  }
  alignas(64) T panel[highest<T> * longest];
  // Columns on more pages than the processor has at hand are slow to read again and again.
  constexpr int64_t page = 4096;
  const int64_t pages = block.k * std::min<int64_t>(lda * sizeof(T), page) / page;
  const int64_t few = lda * sizeof(T) % 1024 ? 24 : 6;
  const bool copied = !transposed && pages > 64 && block.n > few;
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
void gemm_no_copy(const MatrixProduct<T>& x) {
  const auto [opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc] = x;
  if (m < 1 || n < 1) return;
  if (has_no_terms(m, n, k, alpha, beta, c, ldc)) return;
  const bool ta = is_transposed(opa), tb = is_transposed(opb);
  if (std::same_as<T, float> && ta && !tb && m <= 3 && n <= 15 && m * n <= 31)
    return gemm_unpacked(x);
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
