// Products of sparse matrices with a dense result. Of symmetric ones only the upper triangle is
// read or written.

#include "blas/rows.hpp"
#include "blas/scale.hpp"
#include "sparse/orders.hpp"
#include "sparse/results/result_rows.hpp"
#include "sparse/shared/build.hpp"
#include "sparse/widened.hpp"
#include "spblas/dense.hpp"
#include "spblas/rows.hpp"

namespace qel::sparse {
namespace {

using spblas::Dense;

// The layout is only a matter of which step is 1: along a column when C goes by columns, along a
// row otherwise. The code below works with both through c.row and c.column.
template <class T>
Dense<T> dense(T* at, int64_t ld, bool by_columns) {
  return by_columns ? Dense<T>{at, 1, ld} : Dense<T>{at, ld, 1};
}
// c := beta * c for the rows first to last of the upper triangle, line by line as it is stored.
template <class T>
void scale_upper(int64_t first, int64_t last, int64_t n, T beta, const Dense<T>& c) {
  // Ends an empty range before the address of c(first, first) is formed, which could lie outside
  // C.
  if (first >= std::min(last, n)) return;
  T* const from = &c(first, first);
  // The rows reach from column `first` to n. Stored by rows that is last - first lines of up to n
  // - first elements, stored by columns n - first lines of up to last - first, so the two extents
  // change places.
  c.column == 1 ? scale_triangle(false, false, n - first, last - first, 0, beta, from, c.row)
                : scale_triangle(true, false, last - first, n - first, 0, beta, from, c.column);
}

// c(0, column) += alpha * a * B. add(sum, factor, b, paired) is how: the entries of a row of B go
// in pairs, the last of an odd number by itself.
template <class T, class Int, class Rows, class Add>
void add_row(const Row<T, Int>& a, const Rows& b, T alpha, const Dense<T>& c, const Add& add) {
  for (int64_t i = 0; i < a.count; ++i) {
    const T factor = is_one(alpha) ? a.value[i] : scaled(a.value[i], alpha);
    const Row<T, Int> row = b[a.column[i]];
    for (int64_t j = 0; j < row.count; ++j) {
      // The element is read and written again for each entry, so a column that occurs twice in a
      // row of B receives both terms.
      T& target = c(0, row.column[j]);
      // In a row of 5 entries count & ~1 is 4: entries 0 to 3 count as paired and entry 4 stands
      // alone.
      target = add(target, factor, row.value[j], j < (row.count & ~1));
    }
  }
}
// Pass::dense always leads to Order::total, and `scaled` makes each call add to C. C must
// therefore be cleared or multiplied by beta before the first product. `ld` is the step between
// lines of C, which replaces the block size set by the constructor.
template <class T>
BlockProduct<T> scaled_product(int64_t size, bool a_columns, bool b_columns, bool c_columns,
                               T alpha, int64_t ld) {
  BlockProduct<T> product(Pass::dense, size, a_columns, b_columns, c_columns);
  product.ld = ld, product.alpha = alpha, product.scaled = true;
  return product;
}
// The values of a block take b.scale places in A as well as in B, so both need the same block
// size. With size 3, block column 2 begins at element column 6. The `false` at the end changes
// nothing, as a scaled product is added in any case.
template <class T, class Int>
void add_block_row(const Row<T, Int>& a, const Entries<T, Int>& b, const BlockProduct<T>& product,
                   const Dense<T>& c) {
  for (int64_t i = 0; i < a.count; ++i) {
    const Row<T, Int> row = b[a.column[i]];
    for (int64_t j = 0; j < row.count; ++j)
      product(a.value + i * b.scale, row.value + j * b.scale, &c(0, row.column[j] * product.size),
              false);
  }
}

template <class T, class Int>
void add_upper(Int first, Int last, Int n, const Factor<T, Int>& a, const Factor<T, Int>& t,
               Int* passed, T alpha, T beta, const Dense<T>& c) {
  // The columns of A select the rows of T, hence the base of A in `right`.
  const Entries left = a.rows(0, 1), right = t.rows(a.base, 1);
  scale_upper<T>(first, last, n, beta, c);
  for (int64_t r = first; r < last; ++r) {
    // The columns of T carry its base, so C is moved back by as many columns: with t.base = 1,
    // column 1 lands on c(r, 0). For the same reason the diagonal of row r is column r + t.base.
    add_row(left[r], FromDiagonal<T, Int>{right, passed - a.base, Int(r + t.base)}, alpha,
            Dense<T>{&c(r, 0) - t.base * c.column, c.row, c.column},
            [](T sum, T factor, T b, bool) { return add_fused(sum, factor, b); });
  }
}

// A' * A from the rows of A, in double precision; each term is rounded when it joins C. Rows are
// widened in pieces.
template <class T, class Int>
void add_outer(Int first, Int last, Int n, const Factor<T, Int>& a, T alpha, T beta,
               const Dense<T>& c) {
  using W = Wide<T>;
  // A row of 150 entries goes in pieces of 64, 64 and 22. The widened values thus fit a fixed
  // array on the stack however long the row is.
  constexpr int64_t piece = 64;
  // Here `first` and `last` count rows of A, and each of them may reach any row of C. So the whole
  // triangle is scaled, once per call and before the first term.
  scale_upper<T>(0, n, n, beta, c);
  const Entries rows = a.rows(0, 1);
  for (int64_t r = first; r < last; ++r) {
    const Row<T, Int> row = rows[r];
    for (int64_t from = 0; from < row.count; from += piece) {
      const int64_t to = std::min(from + piece, row.count);
      W value[piece];
      std::transform(row.value + from, row.value + to, value, converted<W, T>);
      for (int64_t i = 0; i < row.count; ++i) {
        const W x = conj(converted<W>(row.value[i])),
                factor = is_one(alpha) ? x : mul(converted<W>(alpha), x);
        for (int64_t j = from; j < to; ++j) {
          // Columns are compared and not positions, so the entries of a row need not be sorted.
          // What would fall below the diagonal is left out.
          if (row.column[j] < row.column[i]) continue;
          T& target = c(row.column[i] - a.base, row.column[j] - a.base);
          target = converted<T>(add_product<true>(converted<W>(target), factor, value[j - from]));
        }
      }
    }
  }
}

// The sum of w * conj(value) in the order of conjugated dot products: the two products of a real
// part are rounded and added one after another.
template <class V>
struct ConjugateFactors {
  V value, w;
};
// For value = 1 + 2i and w = 3 + 4i the parts are 3 and 8. The first addition brings 3 to the real
// part and -2 to the imaginary one, the second brings 8 and 0, together 11 - 2i.
template <bool, class V>
inline V add_term(V sum, ConjugateFactors<V> f) {
  const V parts = multiply_parts(f.value, f.w);
  return sum + join_parts(parts, mul(conj(f.value), f.w)) + join_parts(swap_parts(parts), V{});
}
// The plan settles how the terms are grouped into partial sums, and with that the rounding. Other
// lanes or accumulators would change the last digits of a result.
template <class T>
constexpr SumPlan dot_order = std::same_as<T, float> ? plan({.lanes = 8})
                              : std::same_as<T, double>
                                  ? plan({.lanes = 4, .folded = true}, Rest::backwards)
                                  : plan({.accumulators = 2, .lanes = 2});

// x + the sum of w * conj(value). Whole rounds begin from zero and join x before the rest does.
template <class T, class Int>
T add_dot(T x, const Row<T, Int>& row, const T* w) {
  constexpr SumPlan order = dot_order<T>;
  const auto add = [&](T start, int64_t from, int64_t to) {
    return lane_sum<order>(to - from, start, [&]<class V>(int64_t i) {
      // w is indexed by the columns as stored, so the caller has to move it back by their base.
      const V value = load<V>(row.value + from + i),
              other = spblas::gather<V>(w, row.column + from + i);
      if constexpr (Complex<T>)
        return ConjugateFactors<V>{value, other};
      else
        return Factors<V>{other, value};
    });
  };
  // The mask needs a step that is a power of two. With a step of 8, a row of 21 entries has whole
  // = 16: the sum of the first 16 is added to x, then entries 16 to 20 go on from there. A folded
  // plan takes the whole row in one call that starts from x.
  const int64_t whole = order.stages[0].folded ? 0 : row.count & -order.stages[0].step;
  if (whole > 0) x = x + add(T{}, 0, whole);
  return add(x, whole, row.count);
}

// w += factor * conj(line), where the mirrored part of a symmetric matrix is added: in double
// precision, rounded once.
template <class T, class Line>
void add_mirrored(int64_t n, T factor, Line line, T* w) {
  using W = Wide<T>;
  constexpr int lanes = 32 / sizeof(W);
  // The second parameter only carries the type, so registers and single elements go through the
  // same operations and an element does not depend on which loop takes it.
  const auto step = [&]<class V>(int64_t j, V) {
    const auto sum = converted<W>(load<V>(w + j)), x = converted<W>(rows<V>(line, j));
    const auto wide = splat<std::remove_const_t<decltype(x)>>(converted<W>(factor));
    store(w + j, converted<T>(add_product<true>(sum, wide, conj(x))));
  };
  // With 4 lanes and n = 10, two registers take elements 0 to 7 and the last two go singly.
  int64_t j = 0;
  for (; j + lanes <= n; j += lanes) step(j, Vec<T, lanes>{});
  for (; j < n; ++j) step(j, T{});
}

// Adds alpha * A * B * A' to the upper triangle of beta * C, where B is k by k and only its upper
// triangle is read. For each row r, w first becomes alpha * (row r of A) * B, then its dot
// products with the rows of A from r on go onto row r of C. w needs k elements and must not be
// shared by calls that run at once.
template <class T, class Int>
void add_triple(Int first, Int last, Int n, Int k, const Factor<T, Int>& a, const Dense<const T>& b,
                T alpha, T beta, const Dense<T>& c, T* w) {
  const Entries rows_of_a = a.rows(0, 1);
  for (int64_t r = first; r < last && r < n; ++r) {
    std::fill_n(w, k, T{});
    const Row<T, Int> own = rows_of_a[r];
    for (int64_t i = 0; i < own.count; ++i) {
      const int64_t at = own.column[i] - a.base;
      const T factor = scaled(own.value[i], alpha);
      // Row `at` of B is put together from two pieces. For k = 5 and at = 2, w[0] and w[1] take
      // the conjugates of b(0, 2) and b(1, 2), and w[2] to w[4] take b(2, 2) to b(2, 4). The
      // diagonal belongs to the second piece only.
      with_vector(at, &b(0, at), b.row, [&](auto line) { add_mirrored(at, factor, line, w); });
      with_vector(k - at, &b(at, at), b.column, [&](auto line) {
        in_rows(w + at, 0, k - at, [&]<class V>(int64_t j) {
          store(w + at + j, add_fused(load<V>(w + at + j), splat<V>(factor), rows<V>(line, j)));
        });
      });
    }
    // Row r is scaled just before its dot products are added; the other rows of C are not touched
    // in this step.
    scale_upper<T>(r, r + 1, n, beta, c);
    // s runs to n and not to `last`, so rows of A outside the given range are read too.
    for (int64_t s = r; s < n; ++s) c(r, s) = add_dot(c(r, s), rows_of_a[s], w - a.base);
  }
}

// Of the entries that are taken in pairs the imaginary part is added by fused steps.
constexpr auto by_pairs = []<class T>(T sum, T factor, T b, bool paired) {
  // For complex values this result stands in full for the last entry of an odd row; for paired
  // entries only its real part is kept.
  const T result = add_product<true>(sum, factor, b);
  if constexpr (Complex<T>)
    if (paired) return join_parts(result, add_fused(sum, factor, b));
  return result;
};

// Rows of a product by columns, in work memory. In C itself elements of a row may lie a power of
// two apart, and would push each other out of the caches.
template <class T>
struct Panel {
  // The padding is 64 bytes. For doubles ld is 72, so neighbours in a row lie 576 bytes apart.
  // More than ld rows at a time would run into the next column.
  static constexpr int64_t height = 64, ld = height + 64 / sizeof(T);
  Array<T> lines;  // zeros between the calls
  // For doubles an ldc of 256 gives 2048 bytes and qualifies, 250 does not. Short rows are
  // excluded because clearing and copying the panel would cost more than it gains.
  static bool pays(int64_t ldc, int64_t terms_per_row) {
    return ldc * sizeof(T) % 2048 == 0 && terms_per_row > 32;
  }
  void make(int64_t columns) {
    // The memory is asked for in bytes but filled by elements. If it cannot be had, `lines.data`
    // tells the caller to work in C itself.
    if (lines.make(columns * ld * sizeof(T))) std::fill_n(lines.data, columns * ld, T{});
  }
  // Overwrites C, which therefore needs no clearing before. The zeros are put back at once because
  // the next range of rows adds to the same panel.
  void move(int64_t rows, int64_t columns, T* c, int64_t ldc) {
    for (int64_t j = 0; j < columns; ++j) {
      T* const line = lines.data + j * ld;
      std::copy_n(line, rows, c + j * ldc);
      std::fill_n(line, rows, T{});
    }
  }
};

template <class T, class Int>
SparseStatus check_dense(SparseOp op, const SparseMatrixHandle<Int>* a,
                         const SparseMatrixHandle<Int>* b, MatrixLayout layout, T* c, Int ldc) {
  using enum SparseStatus;
  // Has to come first, since the checks after it read through both handles.
  if (!a || !b || !c) return null_pointer;
  if (!known(op) || !known(layout) || ldc < 0) return invalid_value;
  QEL_TRY(check_formats(*a, *b));
  if (a->value_type != value_type_of<T>) return invalid_value;
  // Blocks must be stored by rows with indices from zero and by columns with indices from one;
  // other combinations are turned down for both matrices.
  if (a->format == SparseFormat::bsr)
    for (const MatrixRecord<Int>* m : {a->matrix.get(), b->matrix.get()})
      if (m->col_major_blocks != (m->index_base != 0)) return not_supported;
  if (!fit(op, *a, SparseOp::none, *b)) return invalid_value;
  if (a->matrix->block_size != b->matrix->block_size) return not_supported;
  // A line by itself needs no step to the next one.
  const int64_t size = a->matrix->block_size;
  // Counted in elements, not blocks. A result of 3 by 5 has 3 lines of length 5 by rows and needs
  // ldc >= 5; by columns it has 5 lines of length 3 and needs ldc >= 3.
  int64_t lines = sizes(*a, op != SparseOp::none).first * size,
          length = sizes(*b, false).second * size;
  if (layout == MatrixLayout::column_major) std::swap(lines, length);
  if (lines > 1 && ldc < length) return invalid_value;
  return lacks_values(*a) || lacks_values(*b) ? not_supported : success;
}

// C := op(A) * B from handles. A product by columns is that of the transposes by rows.
template <class T, class Int>
SparseStatus multiply_dense(SparseOp op, const SparseMatrixHandle<Int>* a,
                            const SparseMatrixHandle<Int>* b, MatrixLayout layout, T* c, Int ldc) {
  QEL_TRY(check_dense(op, a, b, layout, c, ldc));
  const bool csc = a->format == SparseFormat::csc;
  // Transposing the product for csc also turns the layout of C around, so csc with a row-major C
  // is handled as a result by columns.
  const bool by_columns = (layout == MatrixLayout::column_major) != csc;
  Operand<T, Int> left, right;
  QEL_TRY(left.find(*a, (op != SparseOp::none) != csc, op == SparseOp::conjugate_transpose));
  QEL_TRY(right.find(*b, csc, false));
  // The transposed product has its factors in reverse order. The conjugation was already requested
  // for A and moves with it.
  if (csc) std::swap(left, right);

  const MatrixRecord<Int>&l = *left.record, &r = *right.record;
  const int64_t size = l.block_size, columns = r.cols * size, terms = terms_of(l, r);
  // The rows of y are looked up by columns of x, hence the base of the left factor. Each block
  // holds size * size values.
  const Entries x = left.rows().rows(0, size * size),
                y = right.rows().rows(l.index_base, size * size);
  const auto product =
      scaled_product(size, l.col_major_blocks, r.col_major_blocks, by_columns, T{1}, ldc);
  // The 1 added to the rows keeps the division valid for a matrix without rows.
  const bool in_panels = by_columns && size == 1 && Panel<T>::pays(ldc, terms / (l.rows + 1));
  // The second argument estimates the work: one for each term, and an eighth for each element of C
  // that has to be cleared.
  return for_rows<Panel<T>>(
      l.rows, terms + l.rows * columns * size / 8,
      [&](Panel<T>& own) {
        if (in_panels) own.make(columns);
        return true;  // does without
      },
      [&](Panel<T>& own, int64_t first, int64_t last) {
        const int64_t height = (last - first) * size;
        T* const to = c + first * size * (by_columns ? 1 : ldc);
        Dense<T> rows = dense(to, ldc, by_columns);
        // The panel already holds zeros, while C is cleared here, as the products are only ever
        // added. Each range clears just its own rows.
        if (own.lines.data)
          rows = dense(own.lines.data, own.ld, true);
        else
          by_columns ? scale(height, columns, T{}, to, ldc) : scale(columns, height, T{}, to, ldc);
        // Columns of the right factor begin at its base, so the origin moves back by that many
        // block columns. This comes after the clearing, which needs the true start.
        rows.at -= r.index_base * size * rows.column;
        for (int64_t i = first; i < last; ++i, rows.at += size * rows.row)
          if (size == 1)
            add_row(x[i], y, T{1}, rows, by_pairs);
          else
            add_block_row(x[i], y, product, rows);
        if (own.lines.data) own.move(height, columns, to, ldc);
      });
}

}  // namespace
}  // namespace qel::sparse

using namespace qel;
using namespace qel::sparse;

// Builds a Factor from parameters that share a prefix, so the parameter lists have to keep these
// names.
#define GIVEN(a) \
  { a##_base, a, a##_col, a##_start, a##_end }
#define B_ROWS(T, Int, scale) Factor<T, Int>{0, b, b_col, b_start, b_end}.rows(0, scale)

// Kernels with `alf` in their name take alpha, the others do without.
#define SPMMD(name, factor, w, Int, p, T, ...)                                            \
  QEL_EXPORT int32_t qel_sparse_##p##_csr_ng_n_spmmd_##name##f_ker_##w##_avx2(            \
      QEL_SPMMD_F(T, Int) __VA_OPT__(, ) __VA_ARGS__) {                                   \
    add_row(Row<T, Int>{a, a_col, count}, B_ROWS(T, Int, 1), factor, dense(c, ldc, true), \
            by_pairs);                                                                    \
    return 0;                                                                             \
  }                                                                                       \
  QEL_EXPORT int32_t qel_sparse_##p##_csr_ng_n_spmmd_##name##c_ker_##w##_avx2(            \
      QEL_SPMMD_C(T, Int) __VA_OPT__(, ) __VA_ARGS__) {                                   \
    if (n > 0) scale(n, 1, beta, c + offset, 1);                                          \
    add_row(Row<T, Int>{a, a_col, count}, B_ROWS(T, Int, 1), factor, dense(c, 0, false),  \
            by_pairs);                                                                    \
    return 0;                                                                             \
  }
// The first letter of `layout` decides the storage of C: f is by columns, c by rows. The kernels
// with _n_ multiply A by a second matrix t, those with _t_ need only the rows of A.
#define SYRKD(name, factor, layout, w, Int, p, T, ...)                                           \
  QEL_EXPORT void qel_sparse_##p##_csr__g_n_syrkd_##name##layout##_ker_##w##_avx2(               \
      QEL_SYRKD_N(T, Int), __VA_ARGS__ __VA_OPT__(, ) T beta, T* c, Int ldc) {                   \
    add_upper<T, Int>(first, last, n, GIVEN(a), GIVEN(t), passed, factor, beta,                  \
                      dense(c, ldc, #layout[0] == 'f'));                                         \
  }                                                                                              \
  QEL_EXPORT void qel_sparse_##p##_csr__g_t_syrkd_##name##layout##_ker_##w##_avx2(               \
      QEL_SYRKD_T(T, Int), __VA_ARGS__ __VA_OPT__(, ) T beta, T* c, Int ldc) {                   \
    add_outer<T, Int>(first, last, n, GIVEN(a), factor, beta, dense(c, ldc, #layout[0] == 'f')); \
  }
// `row` is the work line of k elements that add_triple fills anew for each row.
#define SYPRD(layout, w, Int, p, T)                                                              \
  QEL_EXPORT void qel_sparse_##p##_csr__g_n_syprd_##layout##_ker_##w##_avx2(QEL_SYPRD(T, Int)) { \
    constexpr bool by_columns = #layout[0] == 'f';                                               \
    add_triple<T, Int>(first, last, n, k, GIVEN(a), dense(b, ldb, by_columns), alpha, beta,      \
                       dense(c, ldc, by_columns), row);                                          \
  }
// A size of zero or less does nothing. The kernel by columns leaves the scaling of C to its
// caller, the one by rows does it first, over `size` lines of n elements. `offset` counts blocks:
// offset 2 with size 3 starts at element 6. Products of sizes are formed in 64 bits, as a narrower
// Int could overflow.
#define BSR_SPMMD(w, Int, p, T)                                                                  \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ng_n_spmmd_f_ker_##w##_avx2(QEL_BSR_SPMMD_F(T, Int)) { \
    if (size > 0)                                                                                \
      add_block_row(Row<T, Int>{a, a_col, count}, B_ROWS(T, Int, int64_t{size} * size),          \
                    scaled_product(size, a_columns, b_columns, true, alpha, ldc),                \
                    dense(c, ldc, true));                                                        \
    return 0;                                                                                    \
  }                                                                                              \
  QEL_EXPORT int32_t qel_sparse_##p##_bsr_ng_n_spmmd_c_ker_##w##_avx2(QEL_BSR_SPMMD_C(T, Int)) { \
    if (size <= 0) return 0;                                                                     \
    if (n > 0) scale(n, size, beta, c + int64_t{offset} * size, ldc);                            \
    add_block_row(Row<T, Int>{a, a_col, count}, B_ROWS(T, Int, int64_t{size} * size),            \
                  scaled_product(size, a_columns, b_columns, false, alpha, ldc),                 \
                  dense(c, ldc, false));                                                         \
    return 0;                                                                                    \
  }
// An empty first argument gives the kernel names without alf_, whose factor is the constant one;
// the others take alpha as a further parameter.
#define DENSE(w, Int, p, T)                    \
  SPMMD(, T{1}, w, Int, p, T)                  \
  SPMMD(alf_, alpha, w, Int, p, T, T alpha)    \
  SYRKD(, T{1}, c, w, Int, p, T)               \
  SYRKD(, T{1}, f, w, Int, p, T)               \
  SYRKD(alf_, alpha, c, w, Int, p, T, T alpha) \
  SYRKD(alf_, alpha, f, w, Int, p, T, T alpha) \
  SYPRD(c, w, Int, p, T) SYPRD(f, w, Int, p, T) BSR_SPMMD(w, Int, p, T)
QEL_SPARSE_SDCZ(DENSE)

#define HANDLES(w, Int, p, T)                                                           \
  QEL_EXPORT SparseStatus qel_sparse_##p##_spmmd_##w##_avx2(QEL_SPARSE_SPMMD(T, Int)) { \
    return multiply_dense(operation, a, b, layout, c, ldc);                             \
  }
QEL_SPARSE_SDCZ(HANDLES)
