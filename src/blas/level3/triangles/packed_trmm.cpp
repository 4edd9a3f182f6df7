// TRMM with a triangle in packed storage: block by block it is copied into full storage, where GEMM
// and TRMM take it.

#include "blas/level3/gemm.hpp"
#include "blas/level3/operations.hpp"
#include "blas/level3/triangles/packed_triangle.hpp"
#include "blas/scale.hpp"
#include "core_api/memory.hpp"
#include "kernel_api/level3.hpp"

namespace qel {
namespace {

// Orders of the diagonal blocks, and the most columns of B on the left or of op(A) on the right
// that are handled at once.
constexpr int64_t block = 128, lines_at_once = 1000;
template <class T>
constexpr int64_t rows_at_once = 4096 / sizeof(T);
// A copy is at most 128 by rows_at_once for a left product and 128 by 1000 for a right one, so the
// larger counts: 1024 for float, 1000 for double, where rows_at_once is 512.
template <class T>
constexpr size_t work_bytes = block* std::max(lines_at_once, rows_at_once<T>) * sizeof(T);

// Calls visit(first, count) for pieces of [begin, end).
template <class Visit>
void for_each_part(int64_t begin, int64_t end, int64_t most, const Visit& visit) {
  for (; begin < end; begin += most) visit(begin, std::min(most, end - begin));
}

// The blocked product over one call. The work block holds one copy of a part of A at a time, so
// each copy must be used up before the next unpack.
template <class T>
struct PackedProduct : PackedCall<T> {
  using Call = PackedCall<T>;
  using Call::side, Call::op, Call::diag, Call::m, Call::n, Call::alpha, Call::a, Call::b,
      Call::ldb;
  T* work;

  T* at(int64_t i, int64_t j) const { return b + i + j * ldb; }

  // Copies the rows and columns of op(A) and returns the distance between the columns of the copy.
  int64_t unpack(int64_t row, int64_t rows, int64_t column, int64_t columns) const {
    // The caller names a part of op(A), but storage holds A, so a transposed part has its rows and
    // columns swapped. The returned distance is the row count after the swap.
    if (is_transposed(op)) std::swap(row, column), std::swap(rows, columns);
    unpack_block(a, diag, row, rows, column, columns, work, rows);
    return rows;
  }

  // Adds the rows or columns of B from s on to those of [begin, end), then multiplies them.
  void left(int64_t s, int64_t count, int64_t begin, int64_t end, int64_t j, int64_t width) const {
    for_each_part(begin, end, rows_at_once<T>, [&](int64_t t, int64_t rows) {
      const int64_t ld = unpack(t, rows, s, count);
      gemm<T>(
          {op, Op::none, rows, width, count, alpha, work, ld, at(s, j), ldb, T{1}, at(t, j), ldb});
    });
    // The diagonal block comes last: TRMM overwrites the rows of B from s on, which the GEMM calls
    // above still read.
    unpack(s, count, s, count);
    trmm<T>({side, op, diag, count, width, alpha, {work, count, count, a.uplo}, at(s, j), ldb});
  }
  void right(int64_t s, int64_t count, int64_t begin, int64_t end) const {
    for_each_part(begin, end, lines_at_once, [&](int64_t t, int64_t columns) {
      const int64_t ld = unpack(s, count, t, columns);
      // One copy of the triangle's part serves all row pieces of B.
      for_each_part(0, m, rows_at_once<T>, [&](int64_t i, int64_t rows) {
        gemm<T>({Op::none, op, rows, columns, count, alpha, at(i, s), ldb, work, ld, T{1}, at(i, t),
                 ldb});
      });
    });
    unpack(s, count, s, count);
    trmm<T>({side, op, diag, m, count, alpha, {work, count, count, a.uplo}, at(0, s), ldb});
  }

  // Blocks go towards what they are added to last, so that each is still unchanged when it is read.
  template <class Visit>
  void for_each_block(const Visit& visit) const {
    // Whether op(A) is lower; transposing turns an upper triangle into a lower one. An upper one
    // on the left and a lower one on the right are taken in ascending order.
    const bool lower = (a.uplo == Uplo::lower) != is_transposed(op);
    const bool ascending = (side == Side::left) != lower;
    if (ascending)
      for_each_part(0, a.n, block, [&](int64_t s, int64_t count) { visit(s, count, 0, s); });
    else
      for_each_part(0, a.n, block, [&](int64_t done, int64_t count) {
        // Blocks are counted from the end, so the short one comes last at the top. For order 300
        // they begin at 172, 44 and 0, with 128, 128 and 44 lines.
        visit(a.n - done - count, count, a.n - done, a.n);
      });
  }

  void run() const {
    if (side == Side::right)
      return for_each_block([&](int64_t s, int64_t count, int64_t begin, int64_t end) {
        right(s, count, begin, end);
      });
    // The columns of B do not depend on each other on the left, so each group of them goes through
    // the whole triangle by itself.
    for_each_part(0, n, lines_at_once, [&](int64_t j, int64_t width) {
      for_each_block([&](int64_t s, int64_t count, int64_t begin, int64_t end) {
        left(s, count, begin, end, j, width);
      });
    });
  }
};

template <class T>
void packed_trmm(const PackedCall<T>& x) {
  if (is_zero(x.alpha)) return scale(x.m, x.n, x.alpha, x.b, x.ldb);
  // A null block means either that B is too narrow for copying to be tried or that the allocation
  // failed; both lead to the unbuffered product.
  T* const work =
      x.m < 4 || x.n < 4 ? nullptr : static_cast<T*>(core::qel_serv_allocate(work_bytes<T>, 128));
  if (!work) return trmm_unbuffered(x);
  PackedProduct<T>{x, work}.run();
  core::qel_serv_deallocate(work);
}

}  // namespace
}  // namespace qel

// The order of the triangle is that of the side it stands on, m or n. Any transa but N means the
// transpose, and any diag but U a stored diagonal.
#define PACKED_TRMM(p, T)                                                                         \
  QEL_EXPORT void qel_blas_avx2_x##p##ptrmm(                                                      \
      const char* side, const char* uplo, const char* transa, const char* diag, const int64_t* m, \
      const int64_t* n, const T* alpha, const T* ap, T* b, const int64_t* ldb) {                  \
    using namespace qel;                                                                          \
    if (*m < 1 || *n < 1) return;                                                                 \
    const Side on = decode_side(*side);                                                           \
    const PackedTriangle<const T> triangle{ap, on == Side::left ? *m : *n, decode_uplo(*uplo)};   \
    packed_trmm<T>({on, same_letter(*transa, 'N') ? Op::none : Op::transpose,                     \
                    same_letter(*diag, 'U') ? Diag::unit : Diag::non_unit, *m, *n, *alpha,        \
                    triangle, b, *ldb});                                                          \
  }
QEL_FOR_SD(PACKED_TRMM)
