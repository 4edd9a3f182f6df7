#include "base/export.hpp"
#include "blas/level3/unpacked/few_rows.hpp"
#include "blas/level3/unpacked/unpacked.hpp"
#include "blas/scale.hpp"

namespace qel {
namespace {

// ---- real products ----

// Two columns of C, or the last one, gain A times the columns of B; inner steps of B lie `inner`
// apart.
template <int columns, class T>
struct ColumnUpdate {
  int64_t m;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t inner, outer;
  T* c;
  int64_t ldc;

  // `take` serves the rows before `split`, `take_rest` the others.
  template <int depth, class Take, class TakeRest>
  void add(int64_t l, int64_t split, Take take, TakeRest take_rest) const {
    T factor[columns][depth];
    for (int j = 0; j < columns; ++j)
      for (int t = 0; t < depth; ++t) factor[j][t] = alpha * b[(l + t) * inner + j * outer];
    const auto rows = [&](int64_t begin, int64_t end, auto form) {
      each_row<T>(begin, end, [&]<class V>(int64_t i) {
        V x[depth], y[depth];
        for (int t = 0; t < depth; ++t) x[t] = load<V>(a + i + (l + t) * lda);
        EACH(j, columns) {
          for (int t = 0; t < depth; ++t) y[t] = splat<V>(factor[j][t]);
          T* at = c + i + j * ldc;
          store(at, form(load<V>(at), x, y));
        }
      });
    };
    rows(0, split, take);
    rows(split, m, take_rest);
  }

  void add_all(int64_t k) const {
    constexpr int width = Vec<T>::lanes;
    const int64_t whole = m / width * width, whole_of_four = columns == 2 ? whole : m / 4 * 4;
    int64_t l = 0;
    for (; l + 8 <= k; l += 8)
      if constexpr (columns == 2)
        add<8>(l, whole, take_eight, take_four_and_four);
      else
        add<8>(l, whole, take_eight, take_eight_in_last_column);
    if (l + 4 <= k) {
      add<4>(l, whole_of_four, take_four, take_four_in_halves);
      l += 4;
    }
    for (; l < k; ++l) add<1>(l, m, take_one, take_one);
  }
};

// The rows of the last column of an odd number that make whole groups of four are summed so; all
// other sums are those of product_column.hpp, where the columns of a pair stand for its rows.
template <class T>
inline constexpr SumPlan last_column_in_fours = std::same_as<T, float>
                                                    ? plan({.lanes = 8, .fused = fused})
                                                    : plan({.lanes = 4, .fused = fused},
                                                           Rest::fused);

// Rows begin to end of one column of C: the columns of A times the column b.
template <SumPlan order, class T>
void write_dots(int64_t begin, int64_t end, int64_t k, T alpha, const T* a, int64_t lda, const T* b,
                T beta, T* c) {
  const auto write = [&]<int count>(Constant<count>, int64_t i) {
    T sums[count] = {};
    lane_sums<order>(k, sums, [&]<class V>(int64_t l, int s) {
      return Factors<V>{load<V>(a + (i + s) * lda + l), load<V>(b + l)};
    });
    for (int s = 0; s < count; ++s) write_sum(sums[s], alpha, beta, c[i + s]);
  };
  int64_t i = begin;
  for (; i + 4 <= end; i += 4) write(Constant<4>{}, i);
  for (; i < end; ++i) write(Constant<1>{}, i);
}

// Terms of A transposed times B transposed: the one at l, or four from there on. The lanes of V are
// neighbouring columns of B.
template <class V, class T>
struct ColumnTerms {
  const T *a, *b;
  int64_t ldb;
  Factors<V> operator()(int64_t l) const { return {splat<V>(a[l]), load<V>(b + l * ldb)}; }
  void four(int64_t l, V* x, V* y) const {
    for (int t = 0; t < 4; ++t) x[t] = splat<V>(a[l + t]), y[t] = load<V>(b + (l + t) * ldb);
  }
};
// The same with four columns of A in the lanes.
template <class V, class T>
struct RowTerms {
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  Factors<V> operator()(int64_t l) const {
    return {gathered<V>([&](int i) { return a + l + i * lda; }), splat<V>(b[l * ldb])};
  }
  void four(int64_t l, V (&x)[4], V* y) const {
    for (int t = 0; t < 4; ++t) x[t] = load<V>(a + l + t * lda), y[t] = splat<V>(b[(l + t) * ldb]);
    transpose(x);
  }
};

// Their sums go in groups of four; the last column of an odd number has an order of its own.
template <template <class, class> class Terms, class V, class T>
struct GroupedSum {
  Terms<V, T> terms;

  template <int... order>
  V group(int64_t l) const {
    V x[4], y[4];
    terms.four(l, x, y);
    return chain<order...>(x, y);
  }
  V add_rest(V sum, int64_t l, int64_t k) const {
    for (; l < k; ++l) {
      const Factors<V> f = terms(l);
      sum = add_product<false>(sum, f.lead, f.other);
    }
    return sum;
  }

  V of_pair(int64_t k) const {
    V sum{};
    int64_t l = 0;
    for (; l + 4 <= k; l += 4) sum = group<2, 3, 1, 0>(l) + sum;
    return add_rest(sum, l, k);
  }
  V of_last(int64_t k) const {
    V sum{};
    int64_t l = 0;
    if constexpr (std::same_as<T, double>) {
      if (k >= 32) {
        V part[4] = {};
        for (; l + 32 <= k; l += 32)
          for (int g = 0; g < 8; ++g) part[g % 4] += group<1, 0, 2, 3>(l + 4 * g);
        sum = (part[0] + part[2]) + (part[1] + part[3]);
      }
      if (l + 8 <= k) {
        V odd{};
        for (; l + 8 <= k; l += 8) {
          sum += group<3, 2, 1, 0>(l);
          odd += group<3, 2, 1, 0>(l + 4);
        }
        sum += odd;
      }
    }
    for (; l + 4 <= k; l += 4) sum = group<1, 0, 2, 3>(l) + sum;
    return add_rest(sum, l, k);
  }
};

// Columns of C go in pairs; the last one of an odd number has orders of its own. With A as it is,
// they gain its columns.
template <std::floating_point T>
void add_columns(const MatrixProduct<T>& x) {
  const auto [opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc] = x;
  const bool plain_b = !is_transposed(opb);
  const int64_t inner = plain_b ? 1 : ldb, outer = plain_b ? ldb : 1;
  if (!is_one(beta)) scale(m, n, beta, c, ldc);
  int64_t j = 0;
  for (; j + 2 <= n; j += 2)
    ColumnUpdate<2, T>{m, alpha, a, lda, b + j * outer, inner, outer, c + j * ldc, ldc}.add_all(k);
  if (j < n)
    ColumnUpdate<1, T>{m, alpha, a, lda, b + j * outer, inner, outer, c + j * ldc, ldc}.add_all(k);
}

// With a transposed A, dot products of columns.
template <std::floating_point T>
void write_columns(const MatrixProduct<T>& x) {
  const auto [opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc] = x;
  constexpr RowSums order = row_sums<T>(false);
  int64_t j = 0;
  for (; j + 2 <= n; j += 2) {
    write_dots<order.first>(0, m, k, alpha, a, lda, b + j * ldb, beta, c + j * ldc);
    write_dots<order.second>(0, m, k, alpha, a, lda, b + (j + 1) * ldb, beta, c + (j + 1) * ldc);
  }
  if (j == n) return;
  const int64_t in_fours = m / 4 * 4;
  write_dots<last_column_in_fours<T>>(0, in_fours, k, alpha, a, lda, b + j * ldb, beta,
                                      c + j * ldc);
  write_dots<order.lone>(in_fours, m, k, alpha, a, lda, b + j * ldb, beta, c + j * ldc);
}

// With both transposed, sums in groups: of four rows at once, then of two columns of a single row.
template <std::floating_point T>
void write_grouped(const MatrixProduct<T>& x) {
  using Rows = Vec<T, 4>;
  using Pair = Vec<T, 2>;
  const auto [opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc] = x;
  const int64_t paired = n / 2 * 2;
  int64_t i = 0;
  for (; i + 4 <= m; i += 4)
    for (int64_t j = 0; j < n; ++j) {
      const GroupedSum<RowTerms, Rows, T> sum{{a + i * lda, lda, b + j, ldb}};
      T* const out = c + i + j * ldc;
      Rows old = is_zero(beta) ? Rows{} : load<Rows>(out);
      write_sum(j < paired ? sum.of_pair(k) : sum.of_last(k), alpha, beta, old);
      store(out, old);
    }
  for (; i < m; ++i) {
    const T* const row = a + i * lda;
    for (int64_t j = 0; j < paired; j += 2) {
      const auto sums = GroupedSum<ColumnTerms, Pair, T>{{row, b + j, ldb}}.of_pair(k);
      write_sum(sums[0], alpha, beta, c[i + j * ldc]);
      write_sum(sums[1], alpha, beta, c[i + (j + 1) * ldc]);
    }
    if (paired < n)
      write_sum(GroupedSum<ColumnTerms, T, T>{{row, b + paired, ldb}}.of_last(k), alpha, beta,
                c[i + paired * ldc]);
  }
}

template <std::floating_point T>
void multiply(const MatrixProduct<T>& x) {
  if (!is_transposed(x.opa)) return add_columns(x);
  is_transposed(x.opb) ? write_grouped(x) : write_columns(x);
}

// ---- complex products ----

// Few rows have neighbouring columns of B and C in their place; an element takes the same steps as
// alone. That pays for updates of fewer rows than there are lanes, and for sums that are too short
// for lanes of their own or end in single terms.
constexpr int64_t few_rows = 8;
template <class T>
bool sums_pay_in_lanes(int64_t n, int64_t k) {
  if (n <= Vec<T>::lanes / 2) return k < 8;  // half of the lanes are idle
  return k < 16 || (std::same_as<T, ComplexFloat> && k < 48 && k % 8 > 0);
}
template <Complex T>
[[gnu::flatten]] void multiply_few_rows(const MatrixProduct<T>& product) {
  const auto [opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc] = product;
  using V = Vec<T>;
  const bool plain = !is_transposed(opa);
  V x[most_terms_in_lanes<T>(Op::none)], rows[few_rows];
  for (int64_t j = 0; j < n; j += V::lanes) {
    const int columns = std::min<int64_t>(V::lanes, n - j);
    load_columns(int(k), b + j * ldb, ldb, columns, x);
    if (plain || !is_zero(beta)) load_columns(m, c + j * ldc, ldc, columns, rows);
    multiply_rows(opa, m, k, alpha, a, lda, x, beta, rows);
    store_columns(m, c + j * ldc, ldc, columns, rows);
  }
}

template <Complex T>
void multiply(const MatrixProduct<T>& x) {
  const auto [opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc] = x;
  const bool updates =
      !is_transposed(opa) || (opa == Op::transpose && opb == Op::conjugate_transpose);
  if (updates && !is_one(beta)) scale(m, n, beta, c, ldc);
  const bool few = updates ? m < Vec<T>::lanes && k <= most_terms_in_lanes<T>(Op::none)
                           : m < few_rows && sums_pay_in_lanes<T>(n, k);
  if (few && n > 1 && !is_transposed(opb)) return multiply_few_rows(x);
  for (int64_t j = 0; j < n; ++j) {
    const ProductColumn<T> column{
        0, m, k, alpha, opa, opb, a, lda, column_of(opb, b, ldb, j), c + j * ldc};
    if (updates)
      column.add();
    else
      column.write_sums(beta);
  }
}

}  // namespace

template <class T>
void gemm_unpacked(const MatrixProduct<T>& x) {
  if (x.m > 0 && x.n > 0) multiply(x);
}

template <class T>
void gemm_six(const MatrixProduct<T>& product) {
  const auto [opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc] = product;
  const int64_t in_fours = n / 4 * 4;
  const auto rows = [&]<class V>(std::type_identity<V>, int64_t i) {
    V x[6];
    for (int l = 0; l < 6; ++l) x[l] = load<V>(a + i + l * lda);
    for (int64_t j = 0; j < n; ++j) {
      V y[6];
      for (int l = 0; l < 6; ++l) y[l] = splat<V>(b[l + j * ldb]);
      const V sum = j < in_fours ? chain_on<0, 1, 2, 3, 4, 5>(V{}, x, y)
                                 : chain_on<0, 2, 4>(V{}, x, y) + chain_on<1, 3, 5>(V{}, x, y);
      T* at = c + i + j * ldc;
      store(at, is_zero(beta) ? splat<V>(alpha) * sum
                              : fma(splat<V>(alpha), sum, splat<V>(beta) * load<V>(at)));
    }
  };
  rows(std::type_identity<Vec<T, 4>>{}, 0);
  rows(std::type_identity<Vec<T, 2>>{}, 4);
}

template <class T>
void gemmt_unpacked(Uplo uplo, const MatrixProduct<T>& x) {
  auto [opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc] = x;
  if (n < 1 || (is_one(beta) && (is_zero(alpha) || k == 0))) return;
  const bool updates = is_zero(alpha) || !is_transposed(opa);
  for (int64_t j = 0; j < n; ++j, c += ldc) {
    const int64_t begin = uplo == Uplo::upper ? 0 : j, end = uplo == Uplo::upper ? j + 1 : n;
    if (updates && !is_one(beta)) scale(end - begin, 1, beta, c + begin, ldc);
    if (is_zero(alpha)) continue;
    const ProductColumn<T> column{begin, end, k, alpha, opa, opb, a, lda, column_of(opb, b, ldb, j),
                                  c};
    if (updates)
      column.add();
    else
      column.write_sums(beta);
  }
}

#define INSTANTIATE(p, T)                               \
  template void gemm_unpacked(const MatrixProduct<T>&); \
  template void gemmt_unpacked(Uplo, const MatrixProduct<T>&);
QEL_FOR_SDCZ(INSTANTIATE)
#undef INSTANTIATE
#define INSTANTIATE(p, T) template void gemm_six(const MatrixProduct<T>&);
QEL_FOR_SD(INSTANTIATE)
#undef INSTANTIATE

}  // namespace qel
