// Triangles in skyline storage: row i of a lower triangle, or column i of an upper one, is stored
// from its first entry to the diagonal.

#include "base/divided.hpp"
#include "blas/level1/axpy.hpp"
#include "blas/level1/dot.hpp"
#include "kernel_api/spblas_matrices.hpp"
#include "spblas/rows.hpp"

namespace qel::spblas {
namespace {

// How the triangle, or what is beside its diagonal, takes part.
struct Share {
  // A negative sign adds the part with -alpha, any positive one with alpha; the size of the number
  // plays no role.
  int sign;  // 0: not at all
  bool diagonal;
};

template <class T, class Int>
struct Skyline {
  const T* value;
  // Needs one element more than there are lines, since the end of line i is start[i + 1].
  const Int* start;
  struct Line {
    const T* value;
    int64_t count, first;
  };
  Line operator[](int64_t i) const {
    const int64_t count = int64_t{start[i + 1]} - start[i];
    return {value + (start[i] - start[0]), count, i + 1 - count};
  }
};

// C += alpha * (rows + columns) * B, where stored lines are taken as rows, as columns, or as both.
template <class T, class Int>
void multiply(int64_t m, int64_t n, Share rows, Share columns, T alpha, const Skyline<T, Int>& a,
              const T* b, int64_t ldb, T* c, int64_t ldc) {
  for (int64_t i = 0; i < m; ++i) {
    const auto line = a[i];
    // The diagonal is the last entry of a line, so a length shorter by one leaves it out: of 3
    // entries 2 remain. For an empty line this gives -1, which the tests for > 0 below catch.
    const int64_t in_row = line.count - !rows.diagonal, in_column = line.count - !columns.diagonal;
    for (int64_t j = 0; j < n; ++j) {
      const T* x = b + j * ldb;
      T* y = c + j * ldc;
      // As a row, the line gathers from x into the single element y[i].
      if (rows.sign && in_row > 0) {
        const T sum = dot(in_row, x + line.first, 1, line.value, 1);
        y[i] = add_scaled(y[i], sum, rows.sign < 0 ? -alpha : alpha);
      }
      // As a column, the same line spreads x[i] over y from line.first on. x is read after y has
      // been written, so B and C must not overlap.
      if (columns.sign && in_column > 0)
        axpy(in_column, scaled(x[i], columns.sign < 0 ? -alpha : alpha), line.value, 1,
             y + line.first, 1);
    }
  }
}

// x := the inverse of the triangle, or of its transpose, times x. A diagonal that is not stored is
// 0.
template <class T, class Int>
void solve(bool transposed, bool unit, int64_t m, const Skyline<T, Int>& a, T* x) {
  // A unit triangle ignores the value in the diagonal's place, but that place must still be
  // stored, because the last entry of a line is never used as an off-diagonal one.
  const auto divide = [&](const auto& line, T y) {
    return unit ? y : divided(y, line.count > 0 ? line.value[line.count - 1] : T{});
  };
  // Lines taken as rows need the solved elements before i, so they run forwards. Lines taken as
  // columns run backwards: x[i] is final once all later lines have been subtracted from it.
  for (int64_t step = 0; step < m; ++step) {
    const int64_t i = transposed ? m - 1 - step : step;
    const auto line = a[i];
    const int64_t count = std::max<int64_t>(line.count - 1, 0);
    if (transposed) {
      x[i] = divide(line, x[i]);
      // Removes the solved x[i] from the equations of the earlier elements, which are divided in
      // later steps.
      axpy(count, -x[i], line.value, 1, x + line.first, 1);
    } else {
      x[i] = divide(line, x[i] - dot(count, x + line.first, 1, line.value, 1));
    }
  }
}

}  // namespace
}  // namespace qel::spblas

// A lower triangle as it is and a transposed upper one both take lines as rows; the other two
// cases take them as columns. The ! on both flags makes any nonzero value count as set. In the
// symmetric product only the row part may carry the diagonal, or it would be added twice; the
// anti-symmetric one leaves it out and gives the two parts opposite signs.
#define SKYLINE(build, Int, p, T)                                                                  \
  QEL_EXPORT void build##p##skymmgk(QEL_SKYMMGK(T, Int)) {                                         \
    using namespace qel::spblas;                                                                   \
    const bool rows = !*transposed == !*upper;                                                     \
    const Share used{1, *diagonal != 0};                                                           \
    multiply<T, Int>(*m, *n, rows ? used : Share{}, rows ? Share{} : used, *alpha, {val, pntr}, b, \
                     *ldb, c, *ldc);                                                               \
  }                                                                                                \
  QEL_EXPORT void build##p##skymmkk(QEL_SKYMMKK(T, Int)) {                                         \
    using namespace qel::spblas;                                                                   \
    const int sign = !*transposed == !*upper ? 1 : -1;                                             \
    multiply<T, Int>(*m, *n, {sign, false}, {-sign, false}, *alpha, {val, pntr}, b, *ldb, c,       \
                     *ldc);                                                                        \
  }                                                                                                \
  QEL_EXPORT void build##p##skymmsk(QEL_SKYMMSK(T, Int)) {                                         \
    using namespace qel::spblas;                                                                   \
    multiply<T, Int>(*m, *n, {1, *diagonal != 0}, {1, false}, *alpha, {val, pntr}, b, *ldb, c,     \
                     *ldc);                                                                        \
  }                                                                                                \
  QEL_EXPORT void build##p##skysvk(QEL_SKYSVK(T, Int)) {                                           \
    qel::spblas::solve<T, Int>(!*transposed != !*upper, *diagonal == 0, *m, {val, pntr}, x);       \
  }
QEL_SPBLAS_SDCZ(SKYLINE)
