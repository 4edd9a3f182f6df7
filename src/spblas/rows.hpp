#pragma once

// Stored rows and sums over them. Columns are used as they are stored: a kernel shifts its vectors
// by the index base once, so that x[column] is right, and counts its rows from the base too.

#include "base/compressed.hpp"
#include "blas/level1/map.hpp"
#include "blas/scale.hpp"
#include "kernel_api/spblas.hpp"
#include "spblas/orders.hpp"

namespace qel::spblas {

// Calls take(i) for the entries of a row in turn.
template <class T, class Int, class Take>
inline void for_entries(const Row<T, Int>&, int64_t from, int64_t to, const Take& take) {
#pragma GCC unroll 4
  for (int64_t i = from; i < to; ++i) take(i);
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
  if constexpr (sizeof(Int) != 4) return column[i];
  int64_t pair;
  __builtin_memcpy(&pair, column + (i & ~1), sizeof pair);
  return i % 2 == 0 ? int32_t(pair) : pair >> 32;
}

// x[column[0]], x[column[1]], ... in a register, or the first alone.
template <class V, class T, class Int>
inline V gather(const T* x, const Int* column) {
  if constexpr (lanes<V> == 1) return x[*column];
  return gathered<V>([=](int i) { return x + column_at(column, i); });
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
    if constexpr (!std::same_as<Counted, EveryColumn> && lanes<V> != 1) {
      value = masked(value, column, counted);
      other = masked(other, column, counted);
    }
    if constexpr (conjugated) return Terms<V>{other, conj(value)};
    if constexpr (lanes<V> == 1) return Terms<V>{other, value};
    return Terms<V>{value, other};
  });
}

// f(x) for complex elements of single precision, where f takes two at a time in double precision.
template <class F>
inline Vec<ComplexFloat, 2> in_double(Vec<ComplexFloat, 2> x, const F& f) {
  const Vec<ComplexDouble, 2> wide{widened(Vec<float, 4>{x.v}).v};
  return {narrowed(Vec<double, 4>{f(wide).v}).v};
}
template <class F>
inline Vec<ComplexFloat, 4> in_double(Vec<ComplexFloat, 4> x, const F& f) {
  const auto low = in_double(half_of<0>(x), f), high = in_double(half_of<1>(x), f);
  return {(Vec<ComplexFloat, 4>::Native)_mm256_set_m128(high.v, low.v)};
}

// What a kernel does to y before it adds at any column.
template <class T>
[[gnu::noinline]] void scale_result(int64_t k, T beta, T* y) {
  scale(k, 1, beta, y, k);
}

using qel::add_scaled;  // beside the overloads that some storages bring

// y += alpha * x: the unit diagonal, which no matrix stores.
template <class T>
inline void add_identity(int64_t m, T alpha, const T* x, T* y) {
  map(
      m, [=]<class V>(V& y, const V& x) { y = add_scaled(y, x, splat<V>(alpha)); },
      Strided<T>{y, 1}, Strided<const T>{x, 1});
}

}  // namespace qel::spblas

// Exports a product with one vector through multiply<variant>() of the including file. Sizes are
// handed on by address: what a kernel does not need may be null.
#define QEL_CSR_MVOUT(name, build, Int, p, T)                                   \
  QEL_EXPORT void build##p##csr##name##__mvout_par(QEL_CSR_MVOUT_PAR(T, Int)) { \
    qel::spblas::multiply<qel::spblas::variant(#name), T, Int>(                 \
        *first, *last, m, k, *alpha, {val, indx, pntrb, pntre}, x, y, *beta);   \
  }
