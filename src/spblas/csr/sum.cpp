// Sums of two matrices in compressed rows.

#include "spblas/csr/result.hpp"

namespace qel::spblas {
namespace {

// C := A + beta * B. The entries of B lead, or beta: always, or as long as A's row has entries
// left. Counting reads no beta.
template <bool beta_leads, class T, class Int>
Int add(Pass pass, int64_t rows, const Csr<T, Int>& a, const T* beta, const Csr<T, Int>& b,
        const Result<T, Int>& c, bool always = false) {
  // With Pass::count, build() stores each row's own size in start[r + 1]. With Pass::single it
  // packs rows from position 1 and returns the number of the first row that does not fit, and with
  // Pass::fill it takes the positions already in start.
  return c.build(
      pass, rows, 0,
      [&](int64_t r) {
        int64_t count = 0;
        // One call comes for each entry of the sum, and a column found in both rows counts once.
        merge(a[r], b[r], Int{}, [&](int64_t, int64_t) { ++count; });
        return count;
      },
      [&](int64_t r, int64_t, int64_t room, Int* column, T* value) {
        const Row<T, Int> left = a[r], right = b[r];
        const T factor = *beta;
        // Entries of A's row not yet passed; at 0 what remains comes from B alone.
        int64_t count = 0, open = left.count;
        merge(left, right, Int{}, [&](int64_t i, int64_t j) {
          // Beyond the room nothing is written but counting goes on, so build() sees a count above
          // room and reports the row.
          if (count < room) {
            // A negative index means that side has no entry in this column.
            column[count] = i < 0 ? right.column[j] : left.column[i];
            if (j < 0) {
              value[count] = left.value[i];
            } else {
              T x = right.value[j], y = factor;
              // With beta_leads and not always, A's columns 1, 4 and B's 2, 4, 6 give beta the
              // lead in 2 and 4, while in 6 open is 0 and B's value leads.
              if (beta_leads && (always || open > 0)) std::swap(x, y);
              value[count] = i < 0 ? mul(x, y) : add_product<true>(left.value[i], x, y);
            }
          }
          // Lowered only after the value is formed, so A's last entry still counts as open for its
          // own column.
          open -= i >= 0;
          ++count;
        });
        return count;
      });
}

// What a caller wants sorted, before rows are counted or built at once.
template <class T, class Int>
void sort_operands(Pass pass, int64_t sort, int64_t rows, const Int* ia, Int* ja, T* a,
                   int64_t rows_of_b, const Int* ib, Int* jb, T* b) {
  // Sorting reorders the caller's arrays in place. Pass::fill leaves them as they are, and
  // Pass::none touches nothing.
  if (pass != Pass::single && pass != Pass::count) return;
  // 1 sorts A, 2 sorts B, 3 both; other values sort neither.
  if (sort == 1 || sort == 3) sort_rows(rows, ia, 1, ja, a);
  if (sort == 2 || sort == 3) sort_rows(rows_of_b, ib, 1, jb, b);
}

}  // namespace
}  // namespace qel::spblas

// In the plain sum, first and last give only the number of rows, and the arrays are read from
// their own beginnings. The transposed sum first turns B, of n rows, into one of m rows, without
// values when only counting; if memory is refused, its code goes to info and C is not built.
#define ADD(build, Int, p, T)                                                                    \
  QEL_EXPORT void build##p##mcsradd_notr(QEL_MCSRADD_NOTR(T, Int)) {                             \
    using namespace qel::spblas;                                                                 \
    const Pass pass = decode_pass(*request, Pass::none);                                         \
    const int64_t rows = int64_t{*last} - *first + 1;                                            \
    sort_operands(pass, *sort, rows, ia, ja, a, rows, ib, jb, b);                                \
    *info = add<false>(pass, rows, one_based<T, Int>(a, ja, ia + 1), beta,                       \
                       one_based<T, Int>(b, jb, ib + 1), result(c, jc, ic, nzmax));              \
  }                                                                                              \
  QEL_EXPORT void build##p##mcsradd_tr(QEL_MCSRADD_TR(T, Int)) {                                 \
    using namespace qel::spblas;                                                                 \
    const Pass pass = decode_pass(*request, Pass::none);                                         \
    *info = 0;                                                                                   \
    if (pass == Pass::none) return;                                                              \
    sort_operands(pass, *sort, *m, ia, ja, a, *n, ib, jb, b);                                    \
    const Transposed<T, Int> t(*n, *m, one_based<T, Int>(b, jb, ib + 1), *conjugate != 0,        \
                               pass != Pass::count);                                             \
    constexpr bool beta_leads = std::same_as<T, ComplexDouble> && wide<Int>;                     \
    *info = t.info ? t.info                                                                      \
                   : add<beta_leads>(pass, *m, one_based<T, Int>(a, ja, ia + 1), beta, t.rows(), \
                                     result(c, jc, ic, nzmax), *conjugate != 0);                 \
  }
// Only double complex with wide indexes gets add<true>, and only in the transposed sum.
QEL_SPBLAS_SDCZ(ADD)

// Rows whose positions count from 0 are known by the first of them.
#define SORT(build, Int, p, T)                                                           \
  QEL_EXPORT void build##p##sortrow(QEL_SORTROW(T, Int)) {                               \
    const int base = *first != 1 || ia[0] != 0;                                          \
    qel::spblas::sort_rows(int64_t{*last} - *first + 1, ia + (*first - 1), base, ja, a); \
  }
QEL_SPBLAS_SDCZ(SORT)
