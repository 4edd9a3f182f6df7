// One row of a sum of sparse matrices, for elements and blocks.

#include "base/compressed.hpp"
#include "base/dispatch.hpp"
#include "kernel_api/sparse_products.hpp"
#include "sparse/orders.hpp"

namespace qel::sparse {
namespace {

// One operand's row as the adders below see it: `base` is subtracted from its stored column
// numbers, and `columns` is compared with the layout of C to decide whether blocks must be
// transposed on the way.
template <class T, class Int>
struct Summand {
  Row<T, Int> row;
  Int base;
  bool columns;  // how its blocks are stored
};

// write(to, from_a, from_b) for the elements of one block of C; `turn` where a block is stored the
// other way
template <class Size, class Write>
inline void for_elements(Size size, bool turn_a, bool turn_b, const Write& write) {
  // A single element reads the same in both layouts, so the turn flags do not matter.
  if (size == 1) return write(0, 0, 0);
  for (int64_t r = 0; r < size; ++r)
    for (int64_t c = 0; c < size; ++c) {
      // With size 2, r = 0 and c = 1 give at = 1 and other = 2, the mirrored place in the block.
      const int64_t at = r * size + c, other = c * size + r;
      write(at, turn_a ? other : at, turn_b ? other : at);
    }
}

// Writes alpha * A + B for one row by walking both rows together, so their columns have to ascend.
// `column` and `value` need room for the union of both rows; the length is not returned.
template <class T, class Int, class Size>
void add_sorted(Size size, const Summand<T, Int>& a, const Summand<T, Int>& b, Int base,
                bool columns, Int* column, T* value, T alpha) {
  const int64_t scale = size * size;
  // An index below zero means that this row has no entry in the column. The two bases may differ,
  // hence their difference.
  merge(a.row, b.row, Int(a.base - b.base), [&](int64_t i, int64_t j) {
    const T *x = a.row.value + i * scale, *y = b.row.value + j * scale;
    for_elements(
        size, a.columns != columns, b.columns != columns, [&](int64_t to, int64_t p, int64_t q) {
          value[to] = j < 0 ? scaled(x[p], alpha) : i < 0 ? y[q] : add_fused(y[q], alpha, x[p]);
        });
    *column++ = i < 0 ? b.row.column[j] - b.base + base : a.row.column[i] - a.base + base;
    value += scale;
  });
}

// The same sum for rows in any order: A's entries come first, in their order, then the columns
// that only B has. `place` is indexed by zero-based column and must be zero for the columns of
// both rows on entry.
template <class T, class Int, class Size>
void add_unsorted(Size size, const Summand<T, Int>& a, const Summand<T, Int>& b, Int base,
                  bool columns, Int* column, T* value, T alpha, Int* place) {
  const int64_t scale = size * size;
  for (int64_t i = 0; i < a.row.count; ++i) {
    const Int c = a.row.column[i] - a.base;
    // Positions are kept plus one, so that zero can mean absent: the entry at i = 0 leaves 1.
    column[i] = c + base, place[c] = i + 1;
    for_elements(size, a.columns != columns, false, [&](int64_t to, int64_t p, int64_t) {
      value[i * scale + to] = scaled(a.row.value[i * scale + p], alpha);
    });
  }
  // A negative count skips the loops, and B then starts at 0.
  int64_t count = std::max<int64_t>(a.row.count, 0);
  for (int64_t j = 0; j < b.row.count; ++j) {
    const Int c = b.row.column[j] - b.base;
    const bool found = place[c] != 0;
    // With three entries in A, the first column found only in B goes to position 3.
    const int64_t at = found ? place[c] - 1 : count++;
    if (!found) column[at] = c + base;
    for_elements(size, b.columns != columns, false, [&](int64_t to, int64_t q, int64_t) {
      T& target = value[at * scale + to];
      // A new entry is assigned, not added to, since the memory of C may hold anything.
      target = found ? target + b.row.value[j * scale + q] : b.row.value[j * scale + q];
    });
  }
  // Columns only in B were never marked, so clearing A's leaves `place` ready for the next row.
  for (int64_t i = 0; i < a.row.count; ++i) place[a.row.column[i] - a.base] = 0;
}

}  // namespace
}  // namespace qel::sparse

using namespace qel::sparse;

// The value and column pointers already point at the row's first entry; start and end only give
// its length, widened before the subtraction.
#define OPERAND(a) \
  { {a, a##_col, int64_t{*a##_end} - *a##_start}, a##_base, a##_columns != 0 }
#define ADD(w, Int, p, T)                                                                      \
  QEL_EXPORT void qel_sparse_##p##_add_sorted_ker_##w##_avx2(QEL_ADD_SORTED(T, Int)) {         \
    qel::with_size<1, 1>(size, [&](auto n) {                                                   \
      add_sorted<T, Int>(n, OPERAND(a), OPERAND(b), c_base, c_columns != 0, c_col, c, alpha);  \
    });                                                                                        \
  }                                                                                            \
  QEL_EXPORT void qel_sparse_##p##_add_unsorted_ker_##w##_avx2(QEL_ADD_UNSORTED(T, Int)) {     \
    qel::with_size<1, 1>(size, [&](auto n) {                                                   \
      add_unsorted<T, Int>(n, OPERAND(a), OPERAND(b), c_base, c_columns != 0, c_col, c, alpha, \
                           marker);                                                            \
    });                                                                                        \
  }
QEL_SPARSE_SDCZ(ADD)
