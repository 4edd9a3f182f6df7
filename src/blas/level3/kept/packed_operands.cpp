// Operands that a caller keeps in a buffer of his own, untransposed, for many products. Those of
// float and double are always scaled, those of halves unless the factor is one, all others never.

#include "kernel_api/packed_operands.hpp"

#include "blas/level3/narrow/narrow.hpp"
#include "kernel_api/gemm.hpp"
#include "kernel_api/gemm_records.hpp"
#include "trans/copy.hpp"

namespace qel {
namespace {

// ---- the size of the buffer ----

// Bytes for each element, for each line, and beside them.
struct Room {
  int64_t element, line, for_a, for_b;
  bool guesses;  // takes every other operand for B
};
template <class T>
constexpr Room real_room{sizeof(T), 0, 0x600700, 0x600380, false};
// The 4 bytes for a line also count for the lines that padding adds. With elements of one byte and
// m = k = 100, both sizes are padded to 2560, so A takes (2560 + 4) * 2560 = 6563840 bytes plus
// for_a.
constexpr Room integer_room(int64_t element) { return {element, 4, 0x602700, 0x602380, false}; }
constexpr Room narrow_room(int64_t element) { return {element, 0, 0x401080, 0x401080, true}; }

// A is sized by m and k, B by n and k. Padding adds a quarter step even to a size of zero, so an
// empty operand still gets a size above zero.
int64_t packed_size(const Room& room, char identifier, int64_t m, int64_t n, int64_t k) {
  const bool is_a = same_letter(identifier, 'A');
  // A letter that is neither A nor B gives zero, unless the room guesses: then it is sized as B.
  if (!is_a && !room.guesses && !same_letter(identifier, 'B')) return 0;
  // Whole pages and a bit more, so that the columns do not all meet in the same cache sets.
  const auto padded = [&](int64_t size) {
    // The step is 2048 bytes, counted in elements, and the quarter on top is 512 bytes. For float,
    // k = 1000 becomes 1024 + 128 = 1152 elements, or 4608 bytes.
    const int64_t step = 2048 / room.element;
    return round_up(size, step) + step / 4;
  };
  return (room.element * padded(k) + room.line) * padded(is_a ? m : n) +
         (is_a ? room.for_a : room.for_b);
}

// ---- the operand ----

// What happens to an element on its way.
struct Keep {
  // V is a vector in the main loop of copy and a single element in the rest of a column, so a
  // change has to take both.
  template <class V>
  V operator()(V x) const {
    return x;
  }
};
template <class T>
struct Scale {
  T factor;
  template <class V>
  V operator()(V x) const {
    return x * splat<V>(factor);
  }
};
struct ScaleHalves {
  float factor;
  uint16_t operator()(uint16_t x) const { return to_half(factor * widen<Half>(x)); }
  // copy passes vectors of trans::tile_edge<uint16_t> lanes, which has to be 8 to fit this
  // overload. The product is formed in float and goes back to halves at the end.
  Vec<uint16_t, 8> operator()(Vec<uint16_t, 8> x) const {
    uint16_t elements[8];
    store(elements, x);
    Half::narrow(Half::widen(elements) * splat<Vec<float>>(factor), elements);
    return load<Vec<uint16_t, 8>>(elements);
  }
};

// out := change(source), rows by cols.
template <class T, class Change>
void copy(int64_t rows, int64_t cols, const Change& change, const T* source, int64_t ld, T* out,
          int64_t ldd) {
  using V = Vec<T, trans::tile_edge<T>>;
  for (int64_t j = 0; j < cols; ++j, source += ld, out += ldd) {
    int64_t i = 0;
    // Whole vectors first, then single elements, so that nothing beyond rows is read or written:
    // the gap up to ldd stays as it was. With 8 lanes and 19 rows, i is 0 and 8, then 16 to 18.
    for (; i + V::lanes <= rows; i += V::lanes) store(out + i, change(load<V>(source + i)));
    for (; i < rows; ++i) out[i] = change(source[i]);
  }
}

template <class T, class Change>
void pack_operand(char identifier, char trans, int64_t m, int64_t n, int64_t k,
                  const Change& change, const T* source, int64_t ld, T* out, int64_t ldd) {
  const bool is_a = same_letter(identifier, 'A');
  // The shape of the operand as it is kept, whatever trans says about the source.
  const int64_t rows = is_a ? m : k, cols = is_a ? k : n;
  // Has to come before the casts to size_t below, which would turn a negative size into a huge
  // one.
  if (rows <= 0 || cols <= 0) return;
  // Any letter but N transposes. The elements are real, so there is nothing to conjugate.
  if (same_letter(trans, 'N'))
    copy(rows, cols, change, source, ld, out, ldd);
  else
    trans::transpose<T>({size_t(rows), size_t(cols)}, change, {source, size_t(ld), 1},
                        {out, size_t(ldd), 1});
}

}  // namespace
}  // namespace qel

#define SIZE(name, room)                                                              \
  QEL_EXPORT int64_t qel_blas_avx2_##name##_pack_get_size(                            \
      const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k) { \
    return qel::packed_size(qel::room, *identifier, *m, *n, *k);                      \
  }
// The element size of a room has to match the type T in the PACK line of the same name.
SIZE(sgemm, real_room<float>)
SIZE(dgemm, real_room<double>)
SIZE(gemm_s16s16s32, integer_room(2))
SIZE(gemm_s8u8s32, integer_room(1))
SIZE(hgemm, narrow_room(2))
SIZE(gemm_bf16bf16f32, narrow_room(2))
SIZE(gemm_f16f16f32, narrow_room(2))
SIZE(gemm_e4m3e4m3f32, narrow_room(1))
SIZE(gemm_e5m2e5m2f32, narrow_room(1))

#define PACK(name, T, Factor, ...)                                                                \
  QEL_EXPORT void qel_blas_avx2_x##name##_pack(                                                   \
      const char* identifier, const char* trans, const int64_t* m, const int64_t* n,              \
      const int64_t* k, [[maybe_unused]] const Factor* alpha, const T* source, const int64_t* ld, \
      T* out, const int64_t* ldd) {                                                               \
    const auto pack = [&](const auto& change) {                                                   \
      qel::pack_operand(*identifier, *trans, *m, *n, *k, change, source, *ld, out, *ldd);         \
    };                                                                                            \
    __VA_ARGS__;                                                                                  \
  }
PACK(sgemm, float, float, pack(qel::Scale{*alpha}))
PACK(dgemm, double, double, pack(qel::Scale{*alpha}))
PACK(hgemm, uint16_t, uint16_t, const float factor = qel::widen<qel::Half>(*alpha);
     factor == 1 ? pack(qel::Keep{}) : pack(qel::ScaleHalves{factor}))
PACK(gemm_f16f16f32, uint16_t, void, pack(qel::Keep{}))
PACK(gemm_bf16bf16f32, uint16_t, void, pack(qel::Keep{}))
PACK(gemm_s16s16s32, uint16_t, void, pack(qel::Keep{}))
PACK(gemm_e4m3e4m3f32, uint8_t, void, pack(qel::Keep{}))
PACK(gemm_e5m2e5m2f32, uint8_t, void, pack(qel::Keep{}))
PACK(gemm_s8u8s32, uint8_t, void, pack(qel::Keep{}))
