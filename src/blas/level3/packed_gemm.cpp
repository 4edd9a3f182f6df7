// Operands that a caller keeps in a buffer of his own, scaled and untransposed, for many products.

#include "blas/level3/records.hpp"
#include "kernel_api/gemm.hpp"
#include "simd/transpose.hpp"

namespace qel {
namespace {

// Whole pages and a bit more, so that the columns do not all meet in the same cache sets.
template <class T>
int64_t padded(int64_t size) {
  // A step is 2048 bytes: 256 doubles or 512 floats. The quarter step comes after rounding up, so
  // 1000 doubles give 1024 + 64 = 1088, and so does an exact 1024.
  constexpr int64_t step = 2048 / sizeof(T);
  return (size + step - 1) / step * step + step / 4;
}

// An identifier other than A or B yields 0. The descriptors carry null data because there is no
// operand yet, just its sizes.
template <class T>
int64_t packed_size(char identifier, int64_t m, int64_t n, int64_t k) {
  const bool is_a = same_letter(identifier, 'A');
  if (!is_a && !same_letter(identifier, 'B')) return 0;
  const GemmMatDesc a = describe<T>(nullptr, m, k, m), b = describe<T>(nullptr, k, n, k);
  blk_info blocking;
  default_blocking<T>(&blocking);
  blocking.buffer_scheme = blk_info::packed_scheme;
  gemm_bufs bufs;
  initialize_buffers<T>(&a, &b, &blocking, &bufs);
  // The mode and the padded sizes are set after initialize_buffers has filled the record and
  // before size is called, so that they are what it computes from.
  bufs.mode = is_a ? gemm_bufs::a_only : gemm_bufs::b_only;
  bufs.mb = padded<T>(m);
  bufs.nb = padded<T>(n);
  bufs.kb = padded<T>(k);
  return bufs.size(&bufs);
}

// out := alpha * source, rows by cols.
template <class T>
void copy(int64_t rows, int64_t cols, T alpha, const T* source, int64_t ld, T* out, int64_t ldd) {
  for (int64_t j = 0; j < cols; ++j, source += ld, out += ldd)
    for (int64_t i = 0; i < rows; ++i) out[i] = alpha * source[i];
}

// The same from a source that holds the transpose.
template <class T>
void copy_transposed(int64_t rows, int64_t cols, T alpha, const T* source, int64_t ld, T* out,
                     int64_t ldd) {
  using V = Vec<T>;
  constexpr int64_t side = V::lanes;
  const V factor = splat<V>(alpha);
  int64_t j = 0;
  for (; j + side <= cols; j += side) {
    int64_t i = 0;
    for (; i + side <= rows; i += side) {
      V block[side];
#pragma GCC unroll 8
      // Vector r takes elements j to j + side - 1 of source column i + r. After the transposition
      // it holds rows i to i + side - 1 of output column j + r.
      for (int r = 0; r < side; ++r) block[r] = load<V>(source + j + (i + r) * ld) * factor;
      transpose(block);
#pragma GCC unroll 8
      for (int r = 0; r < side; ++r) store(out + i + (j + r) * ldd, block[r]);
    }
    // With four lanes, 9 rows and 10 columns, the blocks cover rows 0 to 7 of columns 0 to 7, this
    // loop does row 8 of those columns, and the last loop does columns 8 and 9 whole.
    for (; i < rows; ++i)
      for (int64_t r = j; r < j + side; ++r) out[i + r * ldd] = alpha * source[r + i * ld];
  }
  for (; j < cols; ++j)
    for (int64_t i = 0; i < rows; ++i) out[i + j * ldd] = alpha * source[j + i * ld];
}

}  // namespace
}  // namespace qel

// The packed A is m by k and the packed B is k by n, whatever the layout of the source. A letter
// other than 'N' in trans selects the transposing copy.
#define PACKED_GEMM(p, T)                                                                          \
  QEL_EXPORT int64_t qel_blas_avx2_##p##gemm_pack_get_size(                                        \
      const char* identifier, const int64_t* m, const int64_t* n, const int64_t* k) {              \
    return qel::packed_size<T>(*identifier, *m, *n, *k);                                           \
  }                                                                                                \
  QEL_EXPORT void qel_blas_avx2_x##p##gemm_pack(const char* identifier, const char* trans,         \
                                                const int64_t* m, const int64_t* n,                \
                                                const int64_t* k, const T* alpha, const T* source, \
                                                const int64_t* ld, T* out, const int64_t* ldd) {   \
    using namespace qel;                                                                           \
    const bool is_a = same_letter(*identifier, 'A');                                               \
    const auto copy_all = same_letter(*trans, 'N') ? copy<T> : copy_transposed<T>;                 \
    copy_all(is_a ? *m : *k, is_a ? *k : *n, *alpha, source, *ld, out, *ldd);                      \
  }
QEL_FOR_SD(PACKED_GEMM)
