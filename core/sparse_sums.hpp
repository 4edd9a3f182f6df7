#pragma once

// The products of the rows of a general matrix with a vector, in the orders of the driver.

#include "core/sparse.hpp"
#include "sparse/shared/short_rows.hpp"

namespace qel::sparse {

// Rows with fewer entries than this are short: they are taken one entry at a time.
inline constexpr int64_t many_in_row = 9;

// The first `count` elements of a register, and zeros.
template <class T, int N>
inline Vec<T, N> first_of(Vec<T, N> a, int64_t count) {
  static constexpr int64_t kept[8] = {-1, -1, -1, -1};  // from some byte of the ones on
  typedef int64_t Bits __attribute__((vector_size(sizeof a)));
  Bits mask;
  const int64_t bytes = std::max<int64_t>(count, 0) * sizeof(T);
  __builtin_memcpy(&mask, reinterpret_cast<const char*>(kept + 4) - bytes, sizeof mask);
  return {(typename Vec<T, N>::Native)((Bits)a.v & mask)};
}

// A register of entries at a time. The last one takes what lies behind the row as zeros, so that
// the processor has nothing to guess but the number of registers.
template <bool far, class T, class Int, class Take>
[[gnu::noinline]] void sum_in_registers(const InTurn<T, Int> entries, const Int* ptr, int64_t first,
                                        int64_t last, const T* x, const Take take) {
  constexpr int L = sizeof(T) == 16 ? 2 : 4;
  using V = Vec<T, L>;
  const auto value = [=](int64_t i) { return load<V>(entries.value + i); };
  const auto other = [=](int64_t i) { return spblas::gather<V>(x, entries.column + i); };
  const auto fetch = [=](int64_t i) {
    constexpr int64_t ahead = 512;
    if (!far) return;
    __builtin_prefetch(entries.value + i + ahead);
    __builtin_prefetch(entries.column + i + ahead);
  };
  const int64_t all = ptr[last];
  for (int64_t r = first, i = ptr[first]; r < last; ++r) {
    const int64_t end = ptr[r + 1];
    V sum{};
    if (end - i > 8 * L) {  // or every product would wait for the one before it
      V some[4] = {};
      for (; i + 4 * L < end; i += 4 * L, fetch(i))
        EACH(k, 4) some[k] = add_product<true>(some[k], value(i + k * L), other(i + k * L));
      sum = (some[0] + some[1]) + (some[2] + some[3]);
    }
    fetch(i);
#pragma GCC unroll 1
    for (; i + L < end; i += L, fetch(i)) sum = add_product<true>(sum, value(i), other(i));
    if (i + L <= all)
      sum = add_product<true>(sum, first_of(value(i), end - i), first_of(other(i), end - i));
    else  // nothing is read behind the arrays
      for (; i < end; ++i)
        sum = add_product<true>(sum, first_lane<V>(entries.value[i]),
                                first_lane<V>(x[entries.column[i]]));
    i = end;
    take(r, sum_lanes<false>(sum));
  }
}

// A function of its own: how fast its loop is depends on where it lies.
template <class T, class Int, class Take>
[[gnu::noinline]] void sum_in_turn(const InTurn<T, Int> entries, const Int* ptr, int64_t first,
                                   int64_t last, const T* x, const Take take) {
  sum_rows(entries, ptr, first, last, x, take);
}

// Whether most rows have as many entries as one of the next three, so that the processor can learn
// where they end.
template <class Int>
bool alike(const Int* ptr, int64_t rows) {
  constexpr int64_t looks = 32;
  int64_t unlike = 0;
  for (int64_t k = 0; k < looks && rows > 1000; ++k) {
    const Int* const at = ptr + (rows - 4) * k / looks;
    const auto as_first = [=](int i) { return at[i + 1] - at[i] == at[1] - at[0]; };
    unlike += !as_first(1) && !as_first(2) && !as_first(3);
  }
  return unlike < looks / 4;
}

// Calls take(r, sum) for some rows, which follow each other.
template <class T, class Int, class Take>
[[gnu::always_inline]] inline void for_row_sums(const MatrixRecord<Int>& m, const T* values,
                                                int64_t first, int64_t last, const T* x,
                                                const Take& take) {
  if (first >= last) return;
  const Int* const ptr = m.row_begin.data;
  const InTurn<T, Int> entries(values, m.col_index.data, m.index_base);
  x -= m.index_base;
  const int64_t rows = last - first, count = int64_t{ptr[last]} - ptr[first];
  if (count < many_in_row * rows && alike(ptr + first, rows))
    sum_in_turn(entries, ptr, first, last, x, take);
  else if (m.nnz < 1 << 20)
    sum_in_registers<false>(entries, ptr, first, last, x, take);
  else
    sum_in_registers<true>(entries, ptr, first, last, x, take);
}

}  // namespace qel::sparse
