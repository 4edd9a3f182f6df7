#pragma once

// The way to Hessenberg form: balancing, the reduction by reflectors, and the product of these.
// Windows of rows and columns go from `begin` to before `end`.

#include <algorithm>
#include <cmath>

#include "blas/level1/extreme.hpp"
#include "lapack/common.hpp"
#include "simd/lane_sum.hpp"

namespace qel::lapack::dgeev_small {

using Matrix = Columns<double>;

struct Window {
  int64_t begin, end;
};

inline void scale_by(double factor, int64_t n, double* x, int64_t incx = 1) {
  for (int64_t i = 0; i < n; ++i) x[i * incx] *= factor;
}

// ---- balancing ----

// Moves rows and columns that show an eigenvalue to the end and to the beginning, then scales the
// rows and columns of the window between by powers of two until their norms are alike. For these
// `record` has the factors, for the others the position, from 1, that each one was exchanged with.
inline Window gebal(int64_t n, Matrix a, double* record) {
  constexpr double most = 0x1p969, least = 0x1p-970;
  int64_t k = 0, l = n;
  const auto exchange = [&](int64_t j, int64_t with) {
    record[with] = static_cast<double>(j + 1);
    if (j == with) return;
    std::swap_ranges(a[j], a[j] + l, a[with]);
    for (int64_t c = k; c < n; ++c) std::swap(a[c][j], a[c][with]);
  };
  const auto row_is_alone = [&](int64_t j) {
    for (int64_t i = 0; i < l; ++i)
      if (i != j && a[i][j] != 0) return false;
    return true;
  };
  const auto column_is_alone = [&](int64_t j) {
    for (int64_t i = k; i < l; ++i)
      if (i != j && a[j][i] != 0) return false;
    return true;
  };
  for (int64_t j = l - 1; j >= 0; --j)
    if (row_is_alone(j)) {
      exchange(j, l - 1);
      if (l == 1) return {0, 1};
      j = --l;
    }
  for (int64_t j = k; j < l; ++j)
    if (column_is_alone(j)) {
      exchange(j, k);
      j = k++;
    }
  std::fill(record + k, record + l, 1.0);

  for (bool is_changed = true; is_changed;) {
    is_changed = false;
    for (int64_t i = k; i < l; ++i) {
      double c = scaled_norm(l - k, a[i] + k), r = scaled_norm(l - k, a[k] + i, a.ld);
      if (c == 0 || r == 0) continue;
      double column = extreme_magnitude<Extreme::largest>(l, a[i]), row = 0;
      for (int64_t j = k; j < n; ++j) row = std::max(row, std::abs(a[j][i]));
      const double before = c + r;
      double f = 1;
      for (; c < r / 2 && std::max({f, c, column}) < most && std::min(r / 2, row) > least;
           r /= 2, row /= 2)
        f *= 2, c *= 2, column *= 2;
      for (; c / 2 >= r && std::max(r, row) < most && std::min({f, c / 2, column}) > least;
           r *= 2, row *= 2)
        f /= 2, c /= 2, column /= 2;
      if (c + r >= 0.95 * before) continue;
      if (f < 1 && record[i] < 1 && f * record[i] <= least) continue;
      if (f > 1 && record[i] > 1 && record[i] >= 1 / least / f) continue;
      record[i] *= f;
      is_changed = true;
      scale_by(1 / f, n - k, a[k] + i, a.ld);
      scale_by(f, l, a[i]);
    }
  }
  return {k, l};
}

// Takes the eigenvectors in the columns of v back to the matrix before the balancing.
inline void gebak(Side side, int64_t n, Window window, const double* record, Matrix v) {
  if (window.end - window.begin > 1)
    for (int64_t i = window.begin; i < window.end; ++i)
      scale_by(side == Side::right ? record[i] : 1 / record[i], n, v[0] + i, v.ld);
  const auto exchange = [&](int64_t i) {
    const int64_t with = static_cast<int64_t>(record[i]) - 1;
    if (with == i) return;
    for (int64_t j = 0; j < n; ++j) std::swap(v[j][i], v[j][with]);
  };
  for (int64_t i = window.begin - 1; i >= 0; --i) exchange(i);
  for (int64_t i = window.end; i < n; ++i) exchange(i);
}

// ---- reflectors ----

// Groups of four products, one to a lane.
inline constexpr SumPlan by_fours = plan({.lanes = 4});

// a := (I - tau * v * v^T) * a, for several columns at once to keep more than one sum going.
inline void reflect_columns(int64_t m, const double* v, double tau, int64_t columns, Matrix a) {
  using V = Vec<double>;
  const auto reflect = [&]<int count>(Constant<count>, int64_t c) {
    double sums[count] = {};
    lane_sums<by_fours>(m, sums, [&]<class W>(int64_t i, int s) {
      return Factors{load<W>(v + i), load<W>(a[c + s] + i)};
    });
    for (double& sum : sums) sum *= tau;
    int64_t i = 0;
    for (; i + V::lanes <= m; i += V::lanes)
      for (int s = 0; s < count; ++s)
        store(a[c + s] + i, fnma(splat<V>(sums[s]), load<V>(v + i), load<V>(a[c + s] + i)));
    for (; i < m; ++i)
      for (int s = 0; s < count; ++s) a[c + s][i] = fma(-sums[s], v[i], a[c + s][i]);
  };
  int64_t c = 0;
  for (; c + 4 <= columns; c += 4) reflect(Constant<4>{}, c);
  for (; c < columns; ++c) reflect(Constant<1>{}, c);
}

// y += a * x. Rows that fill no vector add eight columns at a time.
inline void add_columns(int64_t rows, int64_t columns, Matrix a, const double* x, double* y) {
  using V = Vec<double>;
  int64_t r = 0;
  const auto take_rows = [&]<int count>(Constant<count>) {
    for (; r + count * V::lanes <= rows; r += count * V::lanes) {
      V sum[count];
      for (int i = 0; i < count; ++i) sum[i] = load<V>(y + r + i * V::lanes);
      for (int64_t c = 0; c < columns; ++c)
        for (int i = 0; i < count; ++i)
          sum[i] = fma(load<V>(a[c] + r + i * V::lanes), splat<V>(x[c]), sum[i]);
      for (int i = 0; i < count; ++i) store(y + r + i * V::lanes, sum[i]);
    }
  };
  take_rows(Constant<8>{});
  take_rows(Constant<2>{});
  take_rows(Constant<1>{});
  for (; r < rows; ++r) {
    double sum = y[r];
    int64_t c = 0;
    for (; c + 8 <= columns; c += 8) {
      double pair[4];
      for (int i = 0; i < 4; ++i)
        pair[i] = fma(a[c + i + 4][r], x[c + i + 4], a[c + i][r] * x[c + i]);
      sum += (pair[0] + pair[2]) + (pair[1] + pair[3]);
    }
    for (; c < columns; ++c) sum = fma(a[c][r], x[c], sum);
    y[r] = sum;
  }
}

// Reduces the window to Hessenberg form. Reflector i stays below the subdiagonal of column i, its
// factor in tau[i]; `work` takes as many elements as the window has rows before its end.
inline void gehrd(int64_t n, Window window, Matrix a, double* tau, double* work) {
  const int64_t end = window.end;
  for (int64_t i = window.begin; i + 1 < end; ++i) {
    const int64_t m = end - 1 - i;
    double *const v = a[i] + i + 1, beta = v[0];
    tau[i] =
        make_reflector(beta, m - 1, v + 1, [&] { return lapy2(beta, scaled_norm(m - 1, v + 1)); });
    if (tau[i] != 0) {
      v[0] = 1;
      std::fill_n(work, end, 0.0);
      add_columns(end, m, {a[i + 1], a.ld}, v, work);
      for (int64_t r = 0; r < end; ++r) work[r] *= -tau[i];
      for (int64_t c = 0; c < m; ++c) subtract_scaled(end, -v[c], work, a[i + 1 + c]);
      reflect_columns(m, v, tau[i], n - 1 - i, {a[i + 1] + i + 1, a.ld});
    }
    v[0] = beta;
  }
}

// Replaces the reflectors that gehrd left below the subdiagonal of q by their product.
inline void orghr(int64_t n, Window window, Matrix q, const double* tau) {
  const auto [begin, end] = window;
  for (int64_t j = n - 1; j >= 0; --j) {
    const bool has_reflector = begin < j && j < end;
    if (has_reflector) std::copy(q[j - 1] + j + 1, q[j - 1] + end, q[j] + j + 1);
    std::fill_n(q[j], has_reflector ? j : n, 0.0);
    if (has_reflector) std::fill(q[j] + end, q[j] + n, 0.0);
    q[j][j] = 1;
  }
  for (int64_t j = end - 1; j > begin; --j) {
    const double factor = tau[j - 1];
    if (factor != 0) reflect_columns(end - j, q[j] + j, factor, end - 1 - j, {q[j + 1] + j, q.ld});
    scale_by(-factor, end - 1 - j, q[j] + j + 1);
    q[j][j] = 1 - factor;
  }
}

}  // namespace qel::lapack::dgeev_small
