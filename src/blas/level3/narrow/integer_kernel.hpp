#pragma once

// The register tile of products of small integers. It counts the depth of a line in bytes: four of
// them, two 16-bit or four 8-bit values, make a word of a 32-bit lane. All sums are modulo 2^32, so
// their order is free.

#include <algorithm>

#include "base/dispatch.hpp"
#include "simd/vec.hpp"

namespace qel {

using Words = Vec<uint32_t>;

// ---- steps: the products within each lane are added to its sum ----

struct PairWords {
  using A = int16_t;
  using B = int16_t;
  static constexpr int vectors = 2;
  static Words step(Words sum, Words a, Words b) {
    return {sum.v + (Words::Native)_mm256_madd_epi16((__m256i)a.v, (__m256i)b.v)};
  }
};

// The sum of the first two products of a lane, and that of the last two, saturate at 16 bits.
struct PairBytes {
  using A = int8_t;
  using B = uint8_t;
  static constexpr int vectors = 2;
  static Words step(Words sum, Words a, Words b) {
    const __m256i pairs = _mm256_maddubs_epi16((__m256i)b.v, (__m256i)a.v);
    return {sum.v + (Words::Native)_mm256_madd_epi16(pairs, _mm256_set1_epi16(1))};
  }
};

// The dot products of AVX-VNNI and of AVX-512 VNNI are the same but for their encoding. Spelled out
// here they need no compiler flag, under which other functions could pick up such instructions too.
enum class Vnni { none, avx, avx512 };

#define DOT_STEP(name, Plain, instruction)                                             \
  template <Vnni form>                                                                 \
  struct name : Plain {                                                                \
    static constexpr int vectors = 3;                                                  \
    static Words step(Words sum, Words a, Words b) {                                   \
      if constexpr (form == Vnni::avx)                                                 \
        asm("%{vex%} " instruction " %2, %1, %0" : "+x"(sum.v) : "x"(b.v), "x"(a.v));  \
      else                                                                             \
        asm("%{evex%} " instruction " %2, %1, %0" : "+x"(sum.v) : "x"(b.v), "x"(a.v)); \
      return sum;                                                                      \
    }                                                                                  \
  };
DOT_STEP(DotWords, PairWords, "vpdpwssd")
DOT_STEP(DotBytes, PairBytes, "vpdpbusd")
#undef DOT_STEP

template <class Step>
inline constexpr int panel_rows = Step::vectors* Words::lanes;
inline constexpr int panel_columns = 4;

// ---- panels: of each line 4 bytes, line after line, until less are left; then 2 and 1 ----

// Calls work(bytes) for each group of bytes that the lines of a panel have.
template <class Work>
[[gnu::always_inline]] inline void for_each_group(int64_t depth, const Work& work) {
  for (int64_t g = depth / 4; g > 0; --g) work(Constant<4>{});
  if (depth & 2) work(Constant<2>{});
  if (depth & 1) work(Constant<1>{});
}

template <int bytes>
inline __m128i load_bytes(const void* p) {
  if constexpr (bytes == 16) return _mm_loadu_si128(static_cast<const __m128i*>(p));
  if constexpr (bytes == 8) return _mm_loadl_epi64(static_cast<const __m128i*>(p));
  if constexpr (bytes == 4) return (__m128i)_mm_load_ss(static_cast<const float*>(p));
}

// A group of eight lines or four, each in a lane of its own. Where a panel has less, what follows
// is read as well: up to 28 bytes behind the last panel.
template <int bytes, int lines = Words::lanes>
inline Words load_lines(const char* p) {
  if constexpr (bytes * lines == 32) {
    return load<Words>(p);
  } else {
    const __m128i group = load_bytes<bytes * lines>(p);
    return {(Words::Native)(bytes == 4   ? _mm256_zextsi128_si256(group)
                            : bytes == 2 ? _mm256_cvtepu16_epi32(group)
                                         : _mm256_cvtepu8_epi32(group))};
  }
}

// Such a group from a matrix whose elements at one depth lie side by side: words of `depth`
// elements for 4 or 8 lines.
template <int lines, int depth, class T>
inline Vec<uint32_t, lines> interleaved(const T* source, int64_t from_depth) {
  __m128i run[depth], low, high;
  for (int p = 0; p < depth; ++p) run[p] = load_bytes<lines * sizeof(T)>(source + p * from_depth);
  if constexpr (sizeof(T) == 2) {
    low = _mm_unpacklo_epi16(run[0], run[1]);
    high = _mm_unpackhi_epi16(run[0], run[1]);
  } else {
    const __m128i first = _mm_unpacklo_epi8(run[0], run[1]);
    const __m128i second = _mm_unpacklo_epi8(run[2], run[3]);
    low = _mm_unpacklo_epi16(first, second);
    high = _mm_unpackhi_epi16(first, second);
  }
  using Native = typename Vec<uint32_t, lines>::Native;
  if constexpr (lines == 8)
    return {(Native)_mm256_set_m128i(high, low)};
  else
    return {(Native)low};
}

// The first `count` words at p, at most eight, and zeros; nothing else is read.
inline Words load_words(const void* p, int64_t count) {
  const auto mask = (__m256i)detail::first_lanes<uint32_t, Words::lanes>(count);
  return {(Words::Native)_mm256_maskload_epi32(static_cast<const int*>(p), mask)};
}

// The group of one line in all lanes.
template <int bytes>
inline Words splat_line(const char* p) {
  uint32_t word = 0;
  __builtin_memcpy(&word, p, bytes);
  return splat<Words>(word);
}

// The sums over the depth of some lines of a panel that is `height` lines high: of up to eight in a
// panel of A, of four in one of B. Wider loads would wait for what has just been stored.
template <class Step, bool is_a>
Words line_sums(int64_t depth, int64_t height, const char* panel, int64_t first) {
  constexpr int count = is_a ? Words::lanes : panel_columns;
  constexpr uint32_t ones = sizeof(typename Step::A) == 2 ? 0x10001 : 0x1010101;
  Words sums{};
  for_each_group(depth, [&](auto bytes) {
    const Words lines = load_lines<bytes, count>(panel + first * bytes);
    sums = is_a ? Step::step(sums, lines, splat<Words>(ones))
                : Step::step(sums, splat<Words>(ones), lines);
    panel += height * bytes;
  });
  return sums;
}

// ---- the product of a packed A, m by depth, and B, depth by n ----

// What the offsets add to each line of the product: factor * sums[i] + own[i].
struct LineOffsets {
  uint32_t factor;
  const uint32_t *sums, *own;  // null for none

  Words from(int64_t i, int64_t count) const {
    Words offsets{};
    if (sums) offsets.v = factor * load_words(sums + i, count).v;
    if (own) offsets += load_words(own + i, count);
    return offsets;
  }
};

struct IntegerProduct {
  int64_t m, n, depth;
  const char *a, *b;
  const void* a_in_place;  // null where A is only in panels; else strips of eight rows and more are
  int64_t from_depth;      // read there, whose columns lie so many elements apart
  int64_t from_column;     // in bytes, where B is no panel but columns as they lie; else 0
  LineOffsets rows, columns;
  uint32_t constant;
  bool accumulate;
  uint32_t* c;
  int64_t ldc;

  bool has_offsets() const {
    return rows.sums || rows.own || columns.sums || columns.own || constant;
  }
};

// Where a strip of A is read from.
struct PanelRows {
  const char* at;
  int64_t height;

  template <int bytes>
  Words rows(int64_t r) const {
    return load_lines<bytes>(at + r * bytes);
  }
  template <int bytes>
  void advance() {
    at += bytes * height;
  }
};
template <class T>
struct RowsInPlace {
  const T* at;
  int64_t from_depth;

  template <int bytes>
  Words rows(int64_t r) const {
    if constexpr (bytes == sizeof(T))
      return load_lines<bytes>(reinterpret_cast<const char*>(at + r));
    else if constexpr (bytes == 2)
      return {(Words::Native)_mm256_cvtepu16_epi32(
          _mm_unpacklo_epi8(load_bytes<8>(at + r), load_bytes<8>(at + r + from_depth)))};
    else
      return interleaved<Words::lanes, bytes / sizeof(T)>(at + r, from_depth);
  }
  template <int bytes>
  void advance() {
    at += bytes / sizeof(T) * from_depth;
  }
};

// ---- tiles: rows in V vectors by W columns ----

// The last vector of several ends with the last row and may repeat some of the rows before it; a
// single one may have rows to spare.
template <int V>
constexpr int64_t first_row(int v, int64_t height) {
  return v > 0 && v == V - 1 ? height - Words::lanes : v * Words::lanes;
}

template <int V, int W>
[[gnu::always_inline]] inline void add_offsets(const IntegerProduct& x, int64_t i, int64_t j,
                                               int64_t height, Words (&sum)[W][V]) {
  const Words columns = x.columns.from(j, W);
  EACH(v, V) {
    const int64_t first = first_row<V>(v, height);
    const Words rows = x.rows.from(i + first, height - first);
    EACH(w, W) sum[w][v] += rows + splat<Words>(columns[w] + x.constant);
  }
}

template <int V, int W>
[[gnu::always_inline]] inline void write_sums(Words (&sum)[W][V], int64_t height, bool accumulate,
                                              uint32_t* c, int64_t ldc) {
  const auto write = [&](const auto& get, const auto& put) {
#pragma GCC unroll 4
    for (int w = 0; w < W; ++w, c += ldc) {
      if (accumulate)
        EACH(v, V) sum[w][v] += get(c + first_row<V>(v, height));
      EACH(v, V) put(c + first_row<V>(v, height), sum[w][v]);
    }
  };
  if (V > 1 || height == Words::lanes)
    write([](uint32_t* at) { return load<Words>(at); },
          [](uint32_t* at, Words values) { store(at, values); });
  else
    write([&](uint32_t* at) { return load_words(at, height); },
          [&](uint32_t* at, Words values) { store_partial(at, values, height); });
}

// The strip that begins at row i by all whole groups of W columns, from column j on.
template <class Step, int V, int W, class Strip>
[[gnu::noinline]] void multiply_strip(const Strip& strip, const IntegerProduct& x, int64_t i,
                                      int64_t j) {
  const int64_t height = std::min<int64_t>(V * Words::lanes, x.m - i), ldc = x.ldc;
  const bool with_offsets = x.has_offsets();
  for (; j + W <= x.n; j += W) {
    uint32_t* const c = x.c + i + j * ldc;
    // C comes from afar while the sums are formed. What shares a line with rows above is at hand.
    EACH(w, W)
      for (int back = 1; back <= V * Words::lanes; back += 16)
        __builtin_prefetch(c + w * ldc + height - back);
    Words sum[W][V] = {};
    if (with_offsets) add_offsets(x, i, j, height, sum);
    Strip a = strip;
    const char* b = x.b + j * (x.from_column ? x.from_column : x.depth);
    const auto multiply_groups = [&]<int bytes>(Constant<bytes>, int64_t count) {
      const int64_t from_column = x.from_column ? x.from_column : bytes;
      const int64_t from_group = x.from_column ? bytes : bytes * W;
      for (; count > 0; --count, a.template advance<bytes>(), b += from_group) {
        Words rows[V];
        EACH(v, V) rows[v] = a.template rows<bytes>(first_row<V>(v, height));
        EACH(w, W) {
          const Words column = splat_line<bytes>(b + w * from_column);
          EACH(v, V) sum[w][v] = Step::step(sum[w][v], rows[v], column);
        }
      }
    };
    multiply_groups(Constant<4>{}, x.depth >> 2);
    if (x.depth & 2) multiply_groups(Constant<2>{}, 1);
    if (sizeof(typename Step::A) == 1 && x.depth & 1) multiply_groups(Constant<1>{}, 1);
    write_sums(sum, height, x.accumulate, c, ldc);
  }
}

// The rows of one strip with all columns; `height` is that of the tiles in vectors.
template <class Step, int height, class Strip>
[[gnu::always_inline]] inline void multiply_rows(const Strip& strip, const IntegerProduct& x,
                                                 int64_t i) {
  const int64_t whole = x.n / panel_columns * panel_columns;
  if (whole) multiply_strip<Step, height, panel_columns>(strip, x, i, 0);
  with_constant<1, panel_columns - 1>(
      x.n - whole, [&](auto width) { multiply_strip<Step, height, width>(strip, x, i, whole); });
}

template <class Step>
void multiply(const IntegerProduct& x) {
  using A = typename Step::A;
  for (int64_t i = 0; i < x.m; i += panel_rows<Step>) {
    const int64_t height = std::min<int64_t>(panel_rows<Step>, x.m - i);
    with_constant<1, Step::vectors>((height + 7) / Words::lanes, [&](auto v) {
      if (x.a_in_place && height >= Words::lanes)
        multiply_rows<Step, v>(
            RowsInPlace<A>{static_cast<const A*>(x.a_in_place) + i, x.from_depth}, x, i);
      else
        multiply_rows<Step, v>(PanelRows{x.a + i * x.depth, height}, x, i);
    });
  }
}

}  // namespace qel
