#pragma once

// Products with narrow bands, whose columns fill few registers. One column after another, each
// would wait for what the one before it wrote to the same rows; here rows stay in registers until
// all their columns are added.

#include "blas/level1/axpy.hpp"
#include "blas/rows.hpp"

namespace qel {

// How a row takes the columns that reach it: ascending, all of them or without the element that
// links the columns of a pair, which belongs to the left one below the diagonal and to the right
// one above it; or descending, by themselves or in pairs of which the left column comes first.
enum class Taking { ascending, without_left_link, without_right_link, descending, pairs_down };
constexpr bool goes_down(Taking taking) { return taking >= Taking::descending; }

// A band that does not fit the second cache is fetched ahead of its use, `distance` bytes.
template <class T>
constexpr int64_t fetch_distance(int64_t n, int64_t ld) {
  return n * ld * int64_t{sizeof(T)} > 1 << 20 ? 8192 : 0;
}
inline void fetch_along(const void* begin, const void* end, int64_t distance) {
  if (distance == 0) return;
  for (const char* line = static_cast<const char*>(begin); line < end; line += 64)
    __builtin_prefetch(line + distance);
}

// Whether a band counts as narrow. Then it is read in another order than it lies in memory, which
// pays longer where it comes from a cache.
template <class T>
constexpr bool is_narrow(int64_t n, int64_t ld, int64_t diagonals,
                         int64_t widest = Complex<T> ? 272 : 640) {
  constexpr int64_t size = sizeof(T), caches = 24 << 20;
  return diagonals * size <= (n * ld * size > caches ? 144 : widest) &&
         (!fetch_distance<T>(n, ld) || ld < 2 * diagonals);
}

template <class V>
inline auto odd_lanes() {
  using T = typename V::Element;
  typename V::Native odd;
  for (int r = 0; r < V::reals; ++r) odd[r] = r * sizeof(Real<T>) / sizeof(T) % 2;
  return odd != 0;
}

struct Unchanged {
  template <class V>
  V operator()(int64_t, V row) const {
    return row;
  }
};

// Complex products are fused onto a row, or rounded first.
template <class T, bool fused = true>
struct NarrowBand {
  static constexpr int width = Vec<T>::lanes;
  static constexpr int64_t block = 256;              // rows at a time
  static constexpr int64_t most = 2048 / sizeof(T);  // diagonals
  const T* origin;                                   // where element (0, 0) is, or would be
  int64_t ld, upmost, last;  // elements lie `upmost` to `upmost - last` rows below the diagonal
  int64_t ahead = 0;         // bytes from what is added to what is fetched meanwhile

  // The rows of V that column q has, counted from the first one that has any of them.
  template <Taking taking, class V>
  auto rows_of(int64_t q) const {
    const int64_t begin = q - last + (taking == Taking::without_left_link && (q - last) % 2 != 0),
                  end = q + 1 - (taking == Taking::without_right_link && q % 2 == 0);
    return ~detail::first_lanes<T, lanes<V>>(begin) & detail::first_lanes<T, lanes<V>>(end);
  }

  // Real factors come with the other sign: idle lanes then subtract +0, which changes nothing.
  template <class V>
  static V added(V row, V element, V factor) {
    if constexpr (!Complex<T>)
      return fnma(element, factor, row);
    else if constexpr (fused)
      return chained(row, factor, element);
    else
      return std::same_as<T, ComplexFloat> ? add_product<false>(row, factor, element)
                                           : add_product<false>(row, element, factor);
  }

  // Adds columns to C registers of rows from i on; pairs end with the last column.
  template <Taking taking, class V, int C>
  void add(int64_t i, int64_t first_column, int64_t columns, const T* factors, V (&row)[C]) const {
    constexpr int width = lanes<V>;
    const int64_t first = i - upmost;  // column
    const T *const at = origin + i + first * (ld - 1), *const t = factors + first;
    const auto add_all = [&](int64_t q) {
      EACH(c, C)
        row[c] = added(row[c], load_factor<V>(at + q * (ld - 1) + c * width * ld),
                       splat<V>(t[q + c * width]));
    };
    const auto add_some = [&](int64_t q) {
      if constexpr (width > 1) {
        const auto mask = rows_of<taking, V>(q);
        EACH(c, C) {
          const V element = load_masked<V>(at + q * (ld - 1) + c * width * ld, mask),
                  factor = splat<V>(t[q + c * width]);
          const V sum =
              added(row[c], element, V{(typename V::Native)((decltype(mask))factor.v & mask)});
          row[c] = Complex<T> ? select(mask, sum, row[c]) : sum;
        }
      }
    };
    const int64_t begin = std::max<int64_t>(first_column - first, 0),
                  end = std::min(columns - first, last + width);
    if constexpr (taking == Taking::descending) {
      int64_t q = end - 1;
      for (; q > std::max(last, begin - 1); --q) add_some(q);
      for (; q >= std::max<int64_t>(width - 1, begin); --q) add_all(q);
      for (; q >= begin; --q) add_some(q);
    } else if constexpr (taking == Taking::pairs_down) {
      const auto add_column = [&](int64_t q) {
        q >= width - 1 && q <= last ? add_all(q) : add_some(q);
      };
      int64_t q = end;
      if ((columns - first - end) % 2 != 0 && q > begin) add_column(--q);
      for (; q - begin >= 2; q -= 2) add_column(q - 2), add_column(q - 1);
      if (q > begin) add_column(begin);
    } else {
      int64_t q = begin;
      for (; q < std::min<int64_t>(end, width - 1); ++q) add_some(q);
      for (; q < std::min(end, last + 1); ++q) add_all(q);
      for (; q < end; ++q) add_some(q);
    }
  }

  // y := finish(start + alpha * A * x) for the rows top to bottom, at most `block`. A real alpha is
  // 1: a complex one would make no number of an infinite x.
  template <Taking taking, class Alpha, class Start, class Finish = Unchanged>
  void multiply(int64_t top, int64_t bottom, int64_t columns, Alpha alpha, const T* x, T* y,
                const Start& start, const Finish& finish = {}) const {
    using V = Vec<T>;
    constexpr int64_t group = 4 * width;
    T t[block + most + width];
    const int64_t first = std::max<int64_t>(top - upmost, 0),
                  end = std::min(bottom + last - upmost, columns);
    for (int64_t j = first; j < end; ++j)
      if constexpr (!Complex<T>)
        t[j - first] = x[j] * -alpha;
      else if constexpr (Complex<Alpha>)
        t[j - first] = mul(x[j], alpha);
      else
        t[j - first] = x[j];
    const auto take = [&]<class V, int C>(V, Constant<C>, int64_t i) {
      const int64_t next = i - upmost + (goes_down(taking) ? 0 : last);  // new column
      const T* const front = origin + i + next * (ld - 1);
      fetch_along(front, front + C * lanes<V> * ld, ahead);
      V row[C];
      EACH(c, C) row[c] = start.template operator()<V>(i + c * lanes<V>);
      add<taking>(i, 0, columns, t - first, row);
      EACH(c, C) store(y + i + c * lanes<V>, finish(i + c * lanes<V>, row[c]));
    };
    const int64_t whole = columns + upmost - last;  // the end of the rows that all columns reach
    if constexpr (goes_down(taking))
      for (; bottom <= whole && bottom - group >= std::max(top, upmost); bottom -= group)
        take(V{}, Constant<4>{}, bottom - group);
    int64_t i = top;
    for (; i < upmost && bottom - i >= width; i += width) take(V{}, Constant<1>{}, i);
    for (; i + group <= std::min(bottom, whole); i += group) take(V{}, Constant<4>{}, i);
    in_rows(y, i, bottom, [&]<class V>(int64_t i) { take(V{}, Constant<1>{}, i); });
  }

  // body(top, bottom) for such blocks of rows.
  template <class Body>
  static void in_blocks(int64_t begin, int64_t end, const Body& body) {
    for (; begin < end; begin += block) body(begin, std::min(begin + block, end));
  }
};

}  // namespace qel
