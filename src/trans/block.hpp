#pragma once

// The two ways in which results reach memory: along a line, and as square blocks that are
// transposed in registers.

#include "simd/transpose.hpp"
#include "trans/map.hpp"

namespace qel::trans {

using std::size_t;

inline constexpr size_t cache_line = 64;

// Results beyond this size go around the caches: they would be gone before anyone reads them.
inline constexpr size_t cached_result = 4 << 20;

template <bool streamed, class T, int N>
inline void put(T* p, Vec<T, N> x) {
  if constexpr (streamed && sizeof x == 32)
    _mm256_stream_si256(reinterpret_cast<__m256i*>(p), (__m256i)x.v);
  else
    store(p, x);
}

// Elements in front of the first cache line that begins at or behind p, which lies on a multiple of
// the element size.
template <class T>
inline size_t until_line(const T* p) {
  return -reinterpret_cast<uintptr_t>(p) % cache_line / sizeof(T);
}
template <class T>
inline bool is_aligned(const T* p) {
  return reinterpret_cast<uintptr_t>(p) % sizeof(T) == 0;
}

// out[k] = value(V{}, k), which gives as many elements from k on as V holds.
template <bool streamed, class T, class Value>
inline void write_line(size_t n, T* out, Value value) {
  using V = Vec<T>;
  size_t k = 0;
  if constexpr (streamed) {  // whole cache lines only: others would be read first
    for (const size_t head = std::min(n, until_line(out)); k < head; ++k) out[k] = value(T{}, k);
    for (; k + 2 * V::lanes <= n; k += 2 * V::lanes) {
      put<true>(out + k, value(V{}, k));
      put<true>(out + k + V::lanes, value(V{}, k + V::lanes));
    }
  }
  for (; k + V::lanes <= n; k += V::lanes) store(out + k, value(V{}, k));
  for (; k < n; ++k) out[k] = value(T{}, k);
}

// Lines of a square that is transposed in registers, of half the length for narrow elements.
template <class T>
inline constexpr int tile_edge = (sizeof(T) < 4 ? 16 : 32) / sizeof(T);

// `rows` by `columns` register tiles, transposed. Two tiles below each other are written as whole
// cache lines; a block of two by two reads whole lines as well.
template <class T, int rows, int columns, int lanes = tile_edge<T>>
struct Block {
  static constexpr int height = rows * lanes, width = columns * lanes;
  Vec<T, lanes> tile[columns][rows][lanes];

  template <class Map>
  [[gnu::always_inline]] void read_transposed(Map map, const T* a, size_t lda) {
    EACH(i, rows)
      EACH(j, columns) {
        load_transposed(a + i * lanes * lda + j * lanes, lda, tile[j][i]);
        for (auto& x : tile[j][i]) x = map(x);
      }
  }
  template <bool streamed = false>
  [[gnu::always_inline]] void write(T* b, size_t ldb) const {
    EACH(j, columns)
      EACH(k, lanes)
        EACH(i, rows) put<streamed>(b + (j * lanes + k) * ldb + i * lanes, tile[j][i][k]);
  }
};

}  // namespace qel::trans
