#pragma once

// C += alpha * op(A) * op(B) for complex matrices of at most ten rows, columns and terms.

#include <algorithm>

#include "base/dispatch.hpp"
#include "blas/level3/gemm.hpp"
#include "simd/transpose.hpp"

namespace qel {

namespace small_k {
inline constexpr int limit = 10;  // rows, columns and terms
}

// Whether a complex GEMM is one for gemm_small_k.
template <Complex T>
constexpr bool small_k_serves(int64_t m, int64_t n, int64_t k, T beta) {
  using small_k::limit;
  return 3 <= m && m <= limit && 3 <= n && n <= limit && 1 <= k && k <= limit && is_one(beta);
}

namespace small_k {

// What a factor brings to a complex product: the leading one its real and its imaginary parts, the
// other one itself and itself with the parts swapped.
template <class V>
struct Factor {
  V direct, crossed;
};
template <bool leads, class V>
inline Factor<V> factor(V x) {
  if constexpr (leads)
    return {real_parts(x), imaginary_parts(x)};
  else
    return {x, swap_parts(x)};
}

// alpha * sum is rounded as scaled(sum, alpha) in the first rows of a column and as
// scaled(alpha, sum) below them. This many are the first ones, a multiple of a register's lanes.
template <Complex T>
constexpr int64_t leading_rows(Op opa, Op opb, int64_t m, int64_t k, bool in_column_pair) {
  const int64_t pairs = m / 2 * 2, fours = m / 4 * 4;
  if (std::same_as<T, ComplexFloat>) return fours;
  if (in_column_pair) return k >= 6 && opa == Op::transpose && !is_conjugated(opb) ? 0 : pairs;
  return k <= 3 || (k == 4 && !is_conjugated(opa)) ? fours : pairs;
}

template <class T>
inline constexpr bool a_leads = std::same_as<T, ComplexDouble>;

// `height` registers cover the m rows of a column; the idle lanes of the last one repeat a row.
template <int height, class T>
inline Vec<T> load_rows(const T* column, int64_t m, int r) {
  constexpr int lanes = Vec<T>::lanes;
  if (r < height - 1) return load<Vec<T>>(column + r * lanes);
  return load_repeated<Vec<T>>(column + r * lanes, m - r * lanes);
}

// op(A) as factors, one line a term.
template <int height, class T>
void lay_out(Op opa, int64_t m, int64_t k, const T* a, int64_t lda,
             Factor<Vec<T>> (*left)[height]) {
  using V = Vec<T>;
  constexpr int lanes = V::lanes;
  if (!is_transposed(opa)) {
    for (int64_t l = 0; l < k; ++l)
      EACH(r, height) left[l][r] = factor<a_leads<T>>(load_rows<height>(a + l * lda, m, r));
    return;
  }
  for (int64_t l = 0; l < k; l += lanes)
    EACH(r, height) {
      V x[lanes];
      EACH(i, lanes)
        x[i] = load_repeated<V>(a + l + std::min<int64_t>(r * lanes + i, m - 1) * lda, k - l);
      transpose(x);
      EACH(i, lanes) left[l + i][r] = factor<a_leads<T>>(is_conjugated(opa) ? conj(x[i]) : x[i]);
    }
}

template <int height, class T>
void multiply(const MatrixProduct<T>& x) {
  auto [opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc] = x;
  using V = Vec<T>;
  constexpr int lanes = V::lanes;
  Factor<V> left[round_up(limit, lanes)][height];
  lay_out<height>(opa, m, k, a, lda, left);

  const int64_t step = is_transposed(opb) ? ldb : 1, column = is_transposed(opb) ? 1 : ldb;
  const bool from_c = is_one(alpha);
  const V factor_of_sum = splat<V>(alpha), nothing = splat<V>(-T{});  // -0 + x is x for every x
  for (int64_t j = 0; j < n; ++j, b += column, c += ldc) {
    V old[height], sum[height];
    EACH(r, height) {
      old[r] = load_rows<height>(c, m, r);
      sum[r] = from_c ? old[r] : nothing;
    }
    for (int64_t l = 0; l < k; ++l) {
      const T y = b[l * step];
      const auto right = factor<!a_leads<T>>(splat<V>(is_conjugated(opb) ? conj(y) : y));
      EACH(r, height)
        sum[r] +=
            fmaddsub(left[l][r].direct, right.direct, V{left[l][r].crossed.v * right.crossed.v});
    }
    if (!from_c) {
      const int64_t leading = leading_rows<T>(opa, opb, m, k, j < n / 2 * 2);
      EACH(r, height)
        sum[r] = old[r] + (r * lanes < leading ? scaled(sum[r], factor_of_sum)
                                               : scaled(factor_of_sum, sum[r]));
    }
    EACH(r, height - 1) store(c + r * lanes, sum[r]);
    store_partial(c + (height - 1) * lanes, sum[height - 1], m - (height - 1) * lanes);
  }
}

}  // namespace small_k

// For sizes that small_k_serves.
template <Complex T>
void gemm_small_k(const MatrixProduct<T>& x) {
  if (x.k == 1 && !is_one(x.alpha)) {  // a single term: alpha goes into the row of B
    T row[small_k::limit];
    for (int64_t j = 0; j < x.n; ++j) {
      const T y = x.b[is_transposed(x.opb) ? j : j * x.ldb];
      row[j] = is_conjugated(x.opb) ? scaled(x.alpha, conj(y)) : mul(y, x.alpha);
    }
    MatrixProduct<T> plain = x;
    plain.opb = Op::none, plain.alpha = T{1}, plain.b = row, plain.ldb = 1;
    return gemm_small_k(plain);
  }
  constexpr int lanes = Vec<T>::lanes, highest = (small_k::limit + lanes - 1) / lanes;
  with_constant<1, highest>((x.m + lanes - 1) / lanes,
                            [&](auto height) { small_k::multiply<height>(x); });
}

}  // namespace qel
