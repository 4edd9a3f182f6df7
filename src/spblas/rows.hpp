#pragma once

// Stored rows and sums over them. Columns are used as they are stored: a kernel shifts its vectors
// by the index base once, so that x[column] is right, and counts its rows from the base too.

#include "base/compressed.hpp"
#include "blas/level1/map.hpp"
#include "blas/level3/scale.hpp"
#include "kernel_api/spblas.hpp"
#include "simd/lane_sum.hpp"
#include "spblas/variant.hpp"

namespace qel::spblas {

// Fetches what a loop that is at entry i comes to soon, in this row or behind it. The processor
// does so too, but stops at the end of each page; from nine lines ahead the two hinder each other.
// Inline always: the compiler drops calls that do nothing but prefetch.
template <class T, class Int>
[[gnu::always_inline]] inline void fetch_ahead(const Row<T, Int>& row, int64_t i) {
  constexpr int64_t ahead = 512;
  __builtin_prefetch(reinterpret_cast<const char*>(row.value + i) + ahead);
  __builtin_prefetch(reinterpret_cast<const char*>(row.column + i) + ahead);
}

// Calls take(i) for the entries of a row in turn and fetches ahead.
template <class T, class Int, class Take>
inline void for_entries(const Row<T, Int>& row, int64_t from, int64_t to, const Take& take) {
  constexpr int together = 4;  // at most a cache line
  int64_t i = from;
  for (; i + together <= to; i += together) {
    fetch_ahead(row, i);
#pragma GCC unroll 4
    for (int j = 0; j < together; ++j) take(i + j);
  }
  for (; i < to; ++i) take(i);
}

// The columns on the stored side of the diagonal of a row, with or without the diagonal. One
// comparison serves both triangles.
template <class Int>
struct Side {
  Int flip, limit;
  Side(bool upper, Int row, bool with_diagonal)
      : flip(upper ? -1 : 0), limit((row ^ flip) + with_diagonal) {}
  bool operator()(Int column) const { return (column ^ flip) < limit; }
  template <class Columns>  // a vector of them; too long to be returned
  void operator()(const Columns& column, Columns& counts) const {
    counts = (column ^ flip) < limit;
  }
};
// All columns but that of the diagonal.
template <class Int>
struct Beside {
  Int own;
  bool operator()(Int column) const { return column != own; }
  template <class Columns>
  void operator()(const Columns& column, Columns& counts) const {
    counts = column != own;
  }
};
struct EveryColumn {
  bool operator()(int64_t) const { return true; }
};

// column[i] of a group. Loads bound the sums, so one load brings two columns of 32 bits.
template <class Int>
inline int64_t column_at(const Int* column, int i) {
  if constexpr (sizeof(Int) == 8) return column[i];
  int64_t pair;
  __builtin_memcpy(&pair, column + (i & ~1), sizeof pair);
  return i % 2 == 0 ? int32_t(pair) : pair >> 32;
}

// x[column[0]], x[column[1]], ... in a register, or the first alone. Elements lie `step` apart.
template <class V, class T, class Int>
inline V gather(const T* x, const Int* column, int64_t step = 1) {
  if constexpr (lanes<V> == 1) {
    return x[*column * step];
  } else if constexpr (sizeof(T) == 16) {
    static_assert(lanes<V> == 2);
    return {_mm256_loadu2_m128d(&x[column[1] * step].re, &x[column[0] * step].re)};
  } else {  // a ComplexFloat moves as one number
    using Word = std::conditional_t<sizeof(T) == 4, float, double>;
    typedef Word Words __attribute__((vector_size(sizeof(V))));
    Words picked;
#pragma GCC unroll 8
    for (int i = 0; i < V::lanes; ++i) picked[i] = load<Word>(x + column_at(column, i) * step);
    return {(typename V::Native)picked};
  }
}

// `a` with zeros for the elements whose column does not count.
template <class T, class Int, class Counted>
inline T masked(T a, const Int* column, const Counted& counted) {
  return counted(*column) ? a : T{};
}
template <class T, int N, class Int, class Counted>
inline Vec<T, N> masked(const Vec<T, N>& a, const Int* column, const Counted& counted) {
  typedef Int Columns __attribute__((vector_size(N * sizeof(Int))));
  typedef std::conditional_t<sizeof(T) == 4, int32_t, int64_t> Parts
      __attribute__((vector_size(N * sizeof(T))));
  Columns columns;
  __builtin_memcpy(&columns, column, sizeof columns);
  Columns in;
  counted(columns, in);
  Parts mask;  // an integer covers an element, or a part of a ComplexDouble
  if constexpr (sizeof(T) == 16)
    mask = Parts{in[0], in[0], in[1], in[1]};
  else
    mask = __builtin_convertvector(in, Parts);
  return {(typename Vec<T, N>::Native)((Parts)a.v & mask)};
}

// The sum of value * x[column] over the entries that count, in the order of `plan`; the others take
// their places as zeros. A plain value leads in whole groups; a conjugated one never does.
// `Terms` tells how they are added.
template <SumPlan plan, bool conjugated, template <class> class Terms = Factors, class T, class Int,
          class Counted = EveryColumn>
inline T row_sum(const Row<T, Int>& row, const T* x, Counted counted = {}, T start = {}) {
  return lane_sum<plan>(row.count, start, [&]<class V>(int64_t i) {
    const Int* column = row.column + i;
    if constexpr (lanes<V> == 1 && !std::same_as<Counted, EveryColumn>)
      if (!counted(*column)) return Terms<V>{};
    V value = load<V>(row.value + i), other = gather<V>(x, column);
    if constexpr (std::same_as<Counted, EveryColumn>) {
      if constexpr (lanes<V> != 1) fetch_ahead(row, i);
    } else if constexpr (lanes<V> != 1) {  // the mirrors follow, and fetch
      value = masked(value, column, counted);
      other = masked(other, column, counted);
    }
    if constexpr (conjugated) return Terms<V>{other, conj(value)};
    if constexpr (lanes<V> == 1) return Terms<V>{other, value};
    return Terms<V>{value, other};
  });
}

// What a kernel does to y before it adds at any column.
template <class T>
[[gnu::noinline]] void scale_result(int64_t k, T beta, T* y) {
  scale(k, 1, beta, y, k);
}

// sum + scaled(element, factor), fused for real elements.
template <class T>
inline T add_scaled(T sum, T element, T factor) {
  return std::same_as<Real<T>, float> ? add_product<true>(sum, factor, element)
                                      : add_product<true>(sum, element, factor);
}

// y += alpha * x: the unit diagonal, which no matrix stores.
template <class T>
inline void add_identity(int64_t m, T alpha, const T* x, T* y) {
  map(
      m, [=]<class V>(V& y, const V& x) { y = add_product<true>(y, x, splat<V>(alpha)); },
      Strided<T>{y, 1}, Strided<const T>{x, 1});
}

}  // namespace qel::spblas

// Exports a product with one vector through multiply<variant>() of the including file.
#define QEL_CSR_MVOUT(name, build, Int, p, T)                                   \
  QEL_EXPORT void build##p##csr##name##__mvout_par(QEL_CSR_MVOUT_PAR(T, Int)) { \
    qel::spblas::multiply<qel::spblas::variant(#name), T, Int>(                 \
        *first, *last, *m, *k, *alpha, {val, indx, pntrb, pntre}, x, y, *beta); \
  }
