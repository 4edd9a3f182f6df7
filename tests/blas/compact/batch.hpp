/*
 * Stores equally sized matrices with their elements interleaved in groups, and gives the compact
 * kernels wrappers that take such batches. A test fills a Batch, hands it to pack, unpack, gemm or
 * trsm, and reads elements back; set and get go through one index formula, so it alone defines the
 * layout the kernels are held to. A copy taken before the call lets intact tell whether anything
 * outside the permitted elements changed. The typed suite at the end is shared by the tests that
 * include this header.
 */
#pragma once

// A batch of matrices in compact storage as its definition has it, one number at a time.

#include "kernel_api/compact.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {

enum : int32_t { row_major = 101, column_major = 102 };

// Matrices side by side in a group; unknown formats hold plain ones, one after the other.
template <class T>
int64_t lanes(int32_t format) {
  // The bytes of a register divided by the size of a real number, also for complex T: format 182
  // gives (16 << 1) / 8 = 4 lanes for double and for complex double alike.
  return format == 181 || format == 182 || format == 183 ? (16 << (format - 181)) / sizeof(Real<T>)
                                                         : 1;
}

template <class T>
struct Batch {
  using R = Real<T>;
  static constexpr int parts = sizeof(T) / sizeof(R);
  // The gap makes ld larger than the matrix needs, so a kernel that takes one for the other goes
  // astray. The number of groups is rounded up: 7 matrices in 4 lanes need (7 + 3) / 4 = 2.
  Batch(int32_t layout, int32_t format, int64_t rows, int64_t cols, int64_t count, int64_t gap = 2)
      : layout(layout),
        format(format),
        rows(rows),
        cols(cols),
        count(count),
        ld((layout == column_major ? rows : cols) + gap),
        w(lanes<T>(format)),
        groups((count + w - 1) / w),
        a(groups * group_size()) {}

  T get(int64_t matrix, int64_t i, int64_t j) const {
    const R* x = &a[at(matrix, i, j)];
    // The w real parts of a slot come first and its w imaginary parts after them.
    if constexpr (Complex<T>)
      return {x[0], x[w]};
    else
      return *x;
  }
  void set(int64_t matrix, int64_t i, int64_t j, T value) {
    R* x = &a[at(matrix, i, j)];
    if constexpr (Complex<T>)
      x[0] = value.re, x[w] = value.im;
    else
      *x = value;
  }
  // Lanes beyond the count are set as well.
  template <class Value>
  Batch& fill(const Value& value) {
    // value is also asked for matrices from count up to groups * w - 1, so it must have an answer
    // for them. Padding between columns or rows is not written.
    for (int64_t p = 0; p < groups * w; ++p)
      for (int64_t i = 0; i < rows; ++i)
        for (int64_t j = 0; j < cols; ++j) set(p, i, j, value(p, i, j));
    return *this;
  }
  Batch& fill(Random& random) {
    return fill([&](auto...) { return random.value<T>(); });
  }
  R* data() { return a.data(); }

  int32_t layout, format;
  int64_t rows, cols, count, ld, w, groups;
  // Has to stay the last member: its size comes from group_size(), which reads layout, rows, cols,
  // ld and w, and members are initialised in the order of declaration.
  Array<R> a;

 private:
  int64_t group_size() const { return (layout == column_major ? cols : rows) * ld * w * parts; }
  int64_t at(int64_t matrix, int64_t i, int64_t j) const {
    // Take double, format 182, by columns, 3 x 5 with ld 5: a group has 5 * 5 * 4 = 100 numbers,
    // and element (2, 1) of matrix 6 is at 1 * 100 + 7 * 4 + 2 = 130.
    const int64_t slot = layout == column_major ? j * ld + i : i * ld + j;
    return matrix / w * group_size() + slot * w * parts + matrix % w;
  }
};

// Whether `now` differs from `before` only where may_change(matrix, i, j).
template <class T, class Where>
bool intact(Batch<T> now, const Batch<T>& before, const Where& may_change) {
  // Works on its own copy: permitted elements are put back first, so that comparing the whole
  // arrays also covers padding and the lanes beyond the count.
  for (int64_t p = 0; p < now.groups * now.w; ++p)
    for (int64_t i = 0; i < now.rows; ++i)
      for (int64_t j = 0; j < now.cols; ++j)
        if (may_change(p, i, j)) now.set(p, i, j, before.get(p, i, j));
  return now.a == before.a;
}

// The exports with batches for their addresses, leading dimensions, format and count.
#define COMPACT(p, T)                                                                            \
  inline void pack(Batch<T>& to, const T* const* from, int64_t ld) {                             \
    qel_blas_avx2_x##p##gepack_compact(to.layout, to.rows, to.cols, from, ld, to.data(), to.ld,  \
                                       to.format, to.count);                                     \
  }                                                                                              \
  inline void unpack(Batch<T>& from, T* const* to, int64_t ld) {                                 \
    qel_blas_avx2_x##p##geunpack_compact(from.layout, from.rows, from.cols, to, ld, from.data(), \
                                         from.ld, from.format, from.count);                      \
  }                                                                                              \
  inline void gemm(int32_t ta, int32_t tb, int64_t k, T alpha, Batch<T>& a, Batch<T>& b, T beta, \
                   Batch<T>& c) {                                                                \
    qel_blas_avx2_x##p##gemm_compact(c.layout, ta, tb, c.rows, c.cols, k, alpha, a.data(), a.ld, \
                                     b.data(), b.ld, beta, c.data(), c.ld, c.format, c.count);   \
  }                                                                                              \
  inline void trsm(int32_t side, int32_t uplo, int32_t op, int32_t diag, T alpha, Batch<T>& a,   \
                   Batch<T>& b) {                                                                \
    qel_blas_avx2_x##p##trsm_compact(b.layout, side, uplo, op, diag, b.rows, b.cols, alpha,      \
                                     a.data(), a.ld, b.data(), b.ld, b.format, b.count);         \
  }
// Layout, sizes, format and count come from the batch that is written, or read in unpack; a and b
// in gemm, and a in trsm, must agree with it.
QEL_FOR_SDCZ(COMPACT)
#undef COMPACT

template <class T>
class Compact : public testing::Test {};
TYPED_TEST_SUITE(Compact, Precisions);

}  // namespace qel::test
