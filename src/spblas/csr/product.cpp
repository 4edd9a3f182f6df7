// Products of two matrices in compressed rows.

#include "base/dispatch.hpp"
#include "spblas/csr/result.hpp"

namespace qel::spblas {
namespace {

struct EntryOfBLeads {
  template <class T>
  static T first(T a, T b) {
    return mul(b, a);
  }
  template <class T>
  static T add(T sum, T a, T b) {
    return add_product<true>(sum, b, a);
  }
};

// Whether a row of A * B has as many columns as the row before. It has where both rows of A name
// the same rows of B, as where several unknowns share a point, or where each names those that
// follow the other's and these have every column one further, as in grids.
template <class T, class Int>
class Repetition {
  // The rows of B, counted from 1, between those that the first and the last row of A name: in a
  // grid all. None where a look at them would take longer than the product.
  struct Between {
    int64_t first = 0, count = 0;
    Between(int64_t rows, const Csr<T, Int>& a) {
      if (rows < 2) return;
      Int low = std::numeric_limits<Int>::max(), high = 0;
      for (const Row<T, Int>& row : {a[0], a[rows - 1]})
        for (int64_t i = 0; i < row.count; ++i)
          low = std::min(low, row.column[i]), high = std::max(high, row.column[i]);
      const int64_t all = int64_t{high} - low + 1;
      if (0 < all && all <= int64_t{a.end[rows - 1]} - a.begin[0]) first = low, count = all;
    }
  } named;
  core::Work<bool> moved;  // whether each of them is the one before, one further

 public:
  Repetition(int64_t rows, const Csr<T, Int>& a, const Csr<T, Int>& b)
      : named(rows, a), moved(named.count, 128) {
    if (!moved.data) return;
    moved.data[0] = false;
    for (int64_t i = 1; i < named.count; ++i)
      moved.data[i] = is_moved(b[named.first + i], b[named.first + i - 1], 1);
  }
  // How far the columns have moved: 0 or 1, or -1 where they do not repeat.
  int operator()(const Row<T, Int>& row, const Row<T, Int>& before) const {
    if (row.count <= 0 || row.count != before.count) return -1;
    const bool further = row.column[0] != before.column[0];
    if ((further && !moved.data) || !is_moved(row, before, further)) return -1;
    if (!further) return 0;
    bool all = true;
    with_size<1, 8>(row.count, [&](auto count) {
      for (int64_t i = 0; i < count; ++i) {
        const uint64_t r = row.column[i] - named.first;
        all = all && r < uint64_t(named.count) && moved.data[r];
      }
    });
    return all ? 1 : -1;
  }

 private:
  static bool is_moved(const Row<T, Int>& row, const Row<T, Int>& before, Int step) {
    if (row.count != before.count) return false;
    Int differences = 0;
    with_size<1, 8>(row.count, [&](auto count) {
      for (int64_t i = 0; i < count; ++i) differences |= (row.column[i] - before.column[i]) ^ step;
    });
    return differences == 0;
  }
};

// Rows of A * B one after the other. What every term of a row adds to is kept, and serves the rows
// behind it that repeat its columns.
template <class T, class Int>
class RowProducts {
  static constexpr int64_t most = 4096;
  const Csr<T, Int>&a, &b;
  Int* place;
  Repetition<T, Int> repeats;
  int64_t before = 0, count = 0;  // of the last row
  Int* column = nullptr;
  bool known = false;  // whether its targets are
  Int target[most];

 public:
  RowProducts(int64_t rows, const Csr<T, Int>& a, const Csr<T, Int>& b, Int* place)
      : a(a), b(b), place(place), repeats(rows, a, b) {}

  int64_t write(int64_t r, int64_t stored, int64_t room, Int* to, T* value) {
    const int64_t step = r > 0 ? repeats(a[r], a[r - 1]) : -1;
    if (step < 0 || count > room || !find_targets(a[r - 1])) {
      known = false;
      count = multiply_row(a[r], b, place, stored, room, to, ElementTerms<EntryOfBLeads, T>{value});
    } else {
      for (int64_t i = 0; i < count; ++i) to[i] = column[i] + step;
      add_terms(a[r], value);
    }
    before = stored, column = to;
    return count;
  }

 private:
  // Where the terms of the last row went.
  bool find_targets(const Row<T, Int>& last) {
    if (known) return true;
    int64_t terms = 0;
    for (int64_t i = 0; i < last.count; ++i) terms += std::max<int64_t>(b[last.column[i]].count, 0);
    if (terms > most) return false;
    Int* next = target;
    for (int64_t i = 0; i < last.count; ++i) {
      const Row<T, Int> row = b[last.column[i]];
      for (int64_t j = 0; j < row.count; ++j) *next++ = place[row.column[j]] - before;
    }
    return known = true;
  }
  void add_terms(const Row<T, Int>& row, T* value) const {
    std::fill_n(value, count, -T{});  // the first term stays as it is
    const Int* to = target;
    for (int64_t i = 0; i < row.count; ++i) {
      const T factor = row.value[i];
      const Row<T, Int> other = b[row.column[i]];
#pragma GCC unroll 4
      for (int64_t j = 0; j < other.count; ++j) {
        T& sum = value[*to++];
        sum = EntryOfBLeads::add(sum, factor, other.value[j]);
      }
    }
  }
};

// C := A * B for `rows` rows; B has n columns.
template <class T, class Int>
Int multiply(Pass pass, int64_t rows, const Csr<T, Int>& a, const Csr<T, Int>& b, int64_t n,
             const Result<T, Int>& c, int64_t stored) {
  const core::Work<Int> place(n, 128);
  if (place.refused()) return -1;
  std::fill_n(place.data, n, -1);
  if (pass != Pass::count) {
    RowProducts<T, Int> products(rows, a, b, place.data - 1);
    return c.build(
        pass, rows, stored, [](int64_t) { return 0; },
        [&](int64_t r, int64_t before, int64_t room, Int* column, T* value) {
          return products.write(r, before, room, column, value);
        });
  }
  const Repetition<T, Int> repeats(rows, a, b);
  int64_t size = 0;
  return c.build(
      pass, rows, stored,
      [&](int64_t r) {
        if (r == 0 || repeats(a[r], a[r - 1]) < 0)
          size = count_columns(a[r], b, place.data - 1, Int(-2 - r));
        return size;
      },
      [](auto&&...) { return 0; });
}

// The same in ascending columns and without zeros.
template <class T, class Int>
Int multiply_nonzero(int64_t rows, const Csr<T, Int>& a, const Csr<T, Int>& b, int64_t n,
                     const Result<T, Int>& c) {
  const core::Work<Int> place(n, 128), columns(n, 128);
  const core::Work<T> values(n, 128);
  if (place.refused() || columns.refused() || values.refused()) return -1;
  std::fill_n(place.data, n, -1);
  return c.build(
      Pass::single, rows, 0, [](int64_t) { return 0; },
      [&](int64_t r, int64_t, int64_t room, Int* column, T* value) {
        const int64_t all = multiply_row(a[r], b, place.data - 1, 0, n, columns.data,
                                         ElementTerms<EntryOfBLeads, T>{values.data});
        for (int64_t i = 0; i < all; ++i) place.data[columns.data[i] - 1] = -1;
        sort_row(all, columns.data, values.data);
        int64_t count = 0;
        for (int64_t i = 0; i < all; ++i) {
          if (is_zero(values.data[i])) continue;
          if (count == room) return room + 1;
          column[count] = columns.data[i];
          value[count++] = values.data[i] + T{};  // no part is -0
        }
        return count;
      });
}

// C := A' * B. The transpose is made as a whole: it takes the room of A and a tenth of the time.
template <class T, class Int>
Int multiply_transposed(Pass pass, bool conjugated, int64_t m, int64_t k, int64_t n,
                        const Csr<T, Int>& a, const Csr<T, Int>& b, Result<T, Int> c,
                        bool nonzero) {
  if (pass == Pass::none) {
    c.start[0] = 1;
    return 0;
  }
  const Transposed<T, Int> t(m, k, a, conjugated, pass != Pass::count);
  if (t.info) return t.info;
  if (pass == Pass::count) {
    const Int refused = multiply(pass, k, t.rows(), b, n, c, 0);
    if (refused) return refused;
    int64_t next = 1;  // more than a pointer holds is too much for any array
    for (int64_t r = 0; r < k; ++r)
      if ((next += c.start[r + 1]) > std::numeric_limits<Int>::max()) return r + 1;
    add_up(k, 1, c.start);
    return 0;
  }
  if (nonzero) {
    if (pass == Pass::fill) c.room = std::numeric_limits<Int>::max();
    return multiply_nonzero(k, t.rows(), b, n, c);
  }
  c.start[0] = 1;
  return multiply(pass, k, t.rows(), b, n, c, 0);
}

// C += op(A) * B for the rows first to last of A. Those of its transpose lie anywhere among the k
// rows of C.
template <bool transposed, class T, class Int>
void add_product(bool conjugated, int64_t first, int64_t last, int64_t k, const Csr<T, Int>& a,
                 const Csr<T, Int>& b, T* c, int64_t ldc) {
  for (int64_t r = first; r <= last; ++r) {
    const Row<T, Int> left = a[r];
    for (int64_t i = 0; i < left.count; ++i) {
      const int64_t column = left.column[i];
      if (transposed && (column < 1 || column > k)) continue;
      const T x = conjugated ? conj(left.value[i]) : left.value[i];
      const Row<T, Int> right = b[transposed ? r : column];
      T* const row = c + (transposed ? column : r) - 1 - ldc;
      for (int64_t j = 0; j < right.count; ++j) {
        T& target = row[right.column[j] * ldc];
        target = add_scaled(target, right.value[j], x);
      }
    }
  }
}

}  // namespace
}  // namespace qel::spblas

#define MULTIPLY(build, Int, p, T)                                                               \
  QEL_EXPORT void build##p##mcsr_notr(QEL_MCSR_NOTR(T, Int)) {                                   \
    using namespace qel::spblas;                                                                 \
    const Pass pass = decode_pass(*request, Pass::fill);                                         \
    const Int row = multiply(pass, int64_t{*last} - *first + 1, one_based(a, ja, ia + *first),   \
                             one_based(b, jb, ib), *n, result(c, jc, ic + *first - 1, nzmax),    \
                             pass == Pass::single ? *nnz_before : 0);                            \
    *info = row > 0 ? row + *first - 1 : row;                                                    \
  }                                                                                              \
  QEL_EXPORT void build##p##multcsr_trom(QEL_MULTCSR_TROM(T, Int)) {                             \
    using namespace qel::spblas;                                                                 \
    const Pass pass = decode_pass(*request, Pass::none);                                         \
    *info = multiply_transposed(pass, *conjugate == 1, *m, *k, *n, one_based(a, ja, ia + 1),     \
                                one_based(b, jb, ib), result(c, jc, ic, nzmax), false);          \
    *blocks =                                                                                    \
        std::min<Int>(*blocks, *k > 0 ? std::max<Int>(*k / std::max<Int>(*block, 1), 1) : 0);    \
    if ((pass == Pass::single || pass == Pass::fill) && *info == 0 && *sort >= 0 && *sort <= 3)  \
      sort_rows(*k, ic, 1, jc, c);                                                               \
  }                                                                                              \
  QEL_EXPORT void build##p##multcsr_tr(QEL_MULTCSR_TR(T, Int)) {                                 \
    using namespace qel::spblas;                                                                 \
    *info = multiply_transposed(decode_pass(*request, Pass::count), *conjugate != 0, *m, *k, *n, \
                                one_based(a, ja, ia + 1), one_based(b, jb, ib),                  \
                                result(c, jc, ic, nzmax), true);                                 \
  }                                                                                              \
  QEL_EXPORT void build##p##csrmultd_ker(QEL_CSRMULTD_KER(T, Int)) {                             \
    using namespace qel::spblas;                                                                 \
    if (*last < *first) return;                                                                  \
    qel::scale(int64_t{*last} - *first + 1, *n, T{}, c + (*first - 1), *ldc);                    \
    add_product<false>(*conjugate != 0, *first, *last, 0, one_based(a, ja, ia),                  \
                       one_based(b, jb, ib), c, *ldc);                                           \
  }                                                                                              \
  QEL_EXPORT void build##p##csrmultd_ker_t(QEL_CSRMULTD_KER_T(T, Int)) {                         \
    using namespace qel::spblas;                                                                 \
    if (*k > 0) qel::scale(*k, *n, T{}, c, *ldc);                                                \
    add_product<true>(*conjugate != 0, 1, *m, *k, one_based(a, ja, ia), one_based(b, jb, ib), c, \
                      *ldc);                                                                     \
  }
QEL_SPBLAS_SDCZ(MULTIPLY)
