// Products of coordinate matrices with one vector and with dense matrices. Exports call
// multiply() or multiply_columns(), which lead to add_entries() of entries.hpp.

#include "spblas/entries.hpp"
#include "trans/copy.hpp"

namespace qel::spblas {
namespace {

// Adds alpha times a matrix, held as a list of entries, times one or more columns into the result.
// Each export's name is parsed at compile time into a Variant, whose shape decides which stored
// entries count and whether they are mirrored; add_matrix() turns that into a filter for the entry
// loop. A unit diagonal is not taken from the list but added afterwards by add_identity(). The
// vector products add into y as it stands, while the dense ones first scale C by beta. One dense
// product instead works on a transposed copy of B in the caller's buffers.
constexpr Mirror mirror_of(Variant v) {
  return v.shape == Shape::symmetric       ? Mirror::same
         : v.shape == Shape::hermitian     ? Mirror::conjugate
         : v.shape == Shape::antisymmetric ? Mirror::minus
                                           : Mirror::none;
}
constexpr bool is_mirrored(Variant v) { return mirror_of(v) != Mirror::none; }
// An antisymmetric matrix has a zero diagonal, so no identity is added for it even when the unit
// flag is set.
constexpr bool has_identity(Variant v) { return v.unit && v.shape != Shape::antisymmetric; }

// Adds the entries of any kind of matrix to the columns of one panel.
template <Order how, bool mirrored, int count, class T, class Int, class X, class Y>
inline void add_matrix(Variant v, const Coo<T, Int>& a, T alpha, X x, Y y) {
  // The filter comes in as a type of its own, so each kind of matrix gets its own instance of the
  // entry loop.
  const auto add = [&](auto use) {
    add_entries<how, mirrored, count>(a, use, mirror_of(v), is_conjugated(v.op), alpha, x, y);
  };
  // One triangle stands for both here, so stored entries on the other side are skipped rather than
  // counted twice. The second flag leaves out the diagonal as well, either because it is an
  // implied one or because it must be zero.
  if constexpr (mirrored) {
    add(OneTriangle{v.upper, v.unit || v.shape == Shape::antisymmetric});
  } else if constexpr (how.element_first) {
    // Stored diagonal entries are skipped whatever v.unit says, so this order suits only triangles
    // whose diagonal comes from add_identity().
    add(OneTriangle{v.upper, true});
  } else {
    if (v.shape == Shape::general) return add(Everything{});
    // With factor_leads[0] set, only general matrices add anything; a triangle or diagonal would
    // fall through silently, so order() must not pair them.
    if constexpr (!how.factor_leads[0]) {
      if (v.shape == Shape::diagonal) return add(DiagonalOnly{});
      add(OneTriangle{v.upper, v.unit});
    }
  }
}

template <Order how, bool mirrored, class T, class Int>
[[gnu::noinline]] void multiply(Variant v, const Coo<T, Int>& a, const Int* m, T alpha, const T* x,
                                T* y) {
  // Moving the pointers back by the base lets stored indices be used unchanged: with base 1, row
  // index 1 addresses (y - 1)[1], which is y[0]. The column distance is 0 because there is just
  // one column.
  add_matrix<how, mirrored, 1>(v, a, alpha, SeparateColumns<const T>{x - v.base, 0},
                               SeparateColumns<T>{y - v.base, 0});
  // m is read only here, so products without an implied diagonal never follow the pointer.
  if (has_identity(v)) add_identity<T>(*m, alpha, x, y);
}

// Blocks of entries stay in the caches for all columns.
constexpr int64_t block = 2048;

template <bool by_columns, Order how, bool mirrored, class T, class Int>
[[gnu::noinline]] void multiply_columns(const Variant& v,
                                        const DenseProduct<T, Int, Coo<T, Int>>& p) {
  // The names bind by position and must follow the field order of DenseProduct. The exports below
  // pass a null pointer for n, so it must not be read.
  const auto [range, m, n, k, alpha, a, b, c, beta] = p;
  const int64_t rows = v.shape == Shape::triangular ? *k : *m, width = range.end - range.begin;
  // Scaling has to come before any entry is added, or beta would multiply the new sums too.
  scale_columns<by_columns>(rows, range, beta, c);
  for_all_panels<by_columns, 4, true, block>(
      a, a.count, range, b.counted_from(v.base, by_columns), c.counted_from(v.base, by_columns),
      [&](auto count, Range some, auto x, auto y) {
        // The panel width arrives as a compile-time constant and serves as a template argument.
        // Each block of entries adds to what earlier blocks left in C.
        add_matrix<how, mirrored, count>(v, a.part(some), alpha, x, y);
      });
  if (!has_identity(v)) return;
  // The range picks columns of C in both layouts. With range {2, 5}, m = 4 and ld = 10, storage by
  // columns gives 3 lines of 4 elements from offset 20, and storage by rows gives 4 lines of 3
  // elements from offset 2.
  const int64_t lines = by_columns ? width : *m, length = by_columns ? *m : width,
                from = by_columns ? range.begin * b.ld : range.begin,
                to = by_columns ? range.begin * c.ld : range.begin;
  for (int64_t i = 0; i < lines; ++i)
    add_identity(length, alpha, b.first + from + i * b.ld, c.first + to + i * c.ld);
}

// sums += alpha * A * B by rows, where B comes by columns; `work` takes it by rows and hands the
// sums back by columns.
template <class T, class Int>
[[gnu::noinline]] void multiply_in_work(int64_t first, int64_t last, int64_t m, int64_t k, T alpha,
                                        const Coo<T, Int>& a, Operand<const T> b, T* work,
                                        T* sums) {
  // Here `first` and `last` count from one and both are included, so last < 1 means that there are
  // no columns.
  if (last < 1) return;
  const auto transpose = [](int64_t lines, int64_t length, const T* from, int64_t ld, T* to,
                            int64_t ld_to) {
    // The test must precede the casts, since a negative extent would become a huge size_t.
    if (lines > 0 && length > 0)
      trans::copy<T>(Op::transpose, {size_t(lines), size_t(length)}, T{1}, {from, size_t(ld), 1},
                     {to, size_t(ld_to), 1});
  };
  constexpr Variant v = variant("1ng__c");
  constexpr Order how = order<T, Int>(v, false);
  // In `c` alpha leads the values, but for the last of an odd number, which leads it.
  const int64_t pairs =
      std::same_as<T, ComplexFloat> ? std::max<int64_t>(a.count, 0) & ~1 : a.count;
  const auto multiply = [&](auto count, Range some, auto x, auto y) {
    const auto add = [&](const Coo<T, Int>& part, T by) {
      add_entries<how, false, count>(part, Everything{}, Mirror::none, false, by, x, y);
    };
    // For ComplexFloat with 7 entries, pairs is 6: entries 0 to 5 are scaled by alpha, and entry 6
    // goes in as a matrix of one entry whose value is alpha and whose factor is a.value[6]. A
    // block {2048, 2049} has an empty first part. For other types pairs equals the count and the
    // second call never runs.
    const int64_t end = std::min(some.end, pairs);
    add(a.part({some.begin, end}), alpha);
    if (end < some.end) add({&alpha, a.row + end, a.column + end, 1}, a.value[end]);
  };
  // All columns up to `last` are copied, even those before `first`, so that column numbers stay
  // valid in the buffer. With last = 3, element (r, j) of B lands in work[r * 3 + j].
  transpose(last, k, b.first, b.ld, work, last);
  for_panels<false, 4, true, block>({0, a.count}, {first - 1, last},
                                    Operand<T>{work, last}.counted_from(v.base, false),
                                    Operand<T>{sums, last}.counted_from(v.base, false), multiply);
  // This overwrites the copy of B, which is no longer needed. It reads max(m, k) rows of `last`
  // values from `sums`, so the caller must have filled all of them beforehand, including rows that
  // the product does not reach.
  transpose(std::max(m, k), last, sums, last, work, std::max(m, k));
}

}  // namespace
}  // namespace qel::spblas

// `first` and `last` are positions in the entry list, counted from one and both included: 3 and 7
// give pointers moved by 2 and a count of 5. Entries may hit any row, so calls running at the same
// time need a y of their own.
#define MVOUT_RANGE(name, build, Int, p, T)                                                        \
  QEL_EXPORT void build##p##coo##name##__mvout_par(QEL_COO_MVOUT_PAR(T, Int)) {                    \
    constexpr auto v = qel::spblas::variant(#name);                                                \
    (void)nnz;                                                                                     \
    qel::spblas::multiply<qel::spblas::order<T, Int>(v, true), qel::spblas::is_mirrored(v), T,     \
                          Int>(                                                                    \
        v,                                                                                         \
        {val + *first - 1, rowind + *first - 1, colind + *first - 1, int64_t{*last} - *first + 1}, \
        m, *alpha, x, y);                                                                          \
  }
// The range is ignored and each call adds the whole product, so one product must be one call.
#define MVOUT_ALL(name, build, Int, p, T)                                       \
  QEL_EXPORT void build##p##coo##name##__mvout_par(QEL_COO_MVOUT_PAR(T, Int)) { \
    constexpr auto v = qel::spblas::variant(#name);                             \
    (void)first, (void)last;                                                    \
    qel::spblas::multiply<qel::spblas::order<T, Int>(v, true), false, T, Int>(  \
        v, {val, rowind, colind, *nnz}, m, *alpha, x, y);                       \
  }
// With a unit diagonal the entry list is not read at all, and the identity alone is added.
#define MVOUT_SEQ(name, build, Int, p, T)                                                         \
  QEL_EXPORT void build##p##coo##name##__mvout_seq(QEL_COO_MVOUT_SEQ(T, Int)) {                   \
    constexpr auto v = qel::spblas::variant(#name);                                               \
    if (v.unit) return qel::spblas::add_identity<T>(*m, *alpha, x, y);                            \
    qel::spblas::multiply<qel::spblas::Order{}, false, T, Int>(v, {val, rowind, colind, *nnz}, m, \
                                                               *alpha, x, y);                     \
  }
// For a unit diagonal the count is set to 0, so stored entries are ignored while beta and the
// identity still take effect. Columns 2 to 4, counted from one, become the range {1, 4}.
#define MMOUT(name, build, Int, p, T)                                                              \
  QEL_EXPORT void build##p##coo##name##__mmout_par(QEL_COO_MMOUT_PAR(T, Int)) {                    \
    constexpr auto v = qel::spblas::variant(#name);                                                \
    constexpr bool none = v.shape == qel::spblas::Shape::diagonal && v.unit;                       \
    if (*last < *first) return;                                                                    \
    const qel::spblas::Coo<T, Int> a{val, rowind, colind, none ? 0 : *nnz};                        \
    qel::spblas::multiply_columns<v.by_columns, qel::spblas::order<T, Int>(v, false),              \
                                  qel::spblas::is_mirrored(v), T, Int>(                            \
        v, {{int64_t{*first} - 1, *last}, m, nullptr, k, *alpha, a, {b, *ldb}, {c, *ldc}, *beta}); \
  }
#define MMOUT_WORK(name, build, Int, p, T)                                                     \
  QEL_EXPORT void build##p##coo##name##__mmout_par(QEL_COO_MMOUT_WORK_PAR(T, Int)) {           \
    qel::spblas::multiply_in_work<T, Int>(*first, *last, *m, *k, *alpha,                       \
                                          {val, rowind, colind, *nnz}, {b, *ldb}, work, sums); \
  }
// The name selects the code, but the macro must fit it: MVOUT_ALL fixes `mirrored` to false, so a
// name for which is_mirrored() holds belongs under MVOUT_RANGE, or its other triangle would be
// lost.
#define ALL(...)                                            \
  MVOUT_ALL(0ng__c, __VA_ARGS__)                            \
  MVOUT_RANGE(1ng__f, __VA_ARGS__)                          \
  QEL_SPBLAS_TRIANGLES(MVOUT_ALL, nt, __VA_ARGS__)          \
  QEL_SPBLAS_TRIANGLES(MVOUT_RANGE, ns, __VA_ARGS__)        \
  QEL_SPBLAS_STRICT_TRIANGLES(MVOUT_RANGE, na, __VA_ARGS__) \
  QEL_SPBLAS_BASES(MVOUT_SEQ, nd_n, __VA_ARGS__)            \
  QEL_SPBLAS_BASES(MVOUT_SEQ, nd_u, __VA_ARGS__)            \
  QEL_SPBLAS_BASES(MMOUT, ng__, __VA_ARGS__)                \
  QEL_SPBLAS_TRIANGLES(MMOUT, nt, __VA_ARGS__)              \
  QEL_SPBLAS_TRIANGLES(MMOUT, ns, __VA_ARGS__)              \
  QEL_SPBLAS_STRICT_TRIANGLES(MMOUT, na, __VA_ARGS__)       \
  QEL_SPBLAS_BASES(MMOUT, nd_n, __VA_ARGS__)                \
  QEL_SPBLAS_BASES(MMOUT, nd_u, __VA_ARGS__)                \
  MMOUT_WORK(1ng__c, __VA_ARGS__)
#define COMPLEX(...)                                        \
  MVOUT_ALL(0sg__c, __VA_ARGS__)                            \
  MVOUT_RANGE(1sg__f, __VA_ARGS__)                          \
  QEL_SPBLAS_TRIANGLES(MVOUT_ALL, st, __VA_ARGS__)          \
  QEL_SPBLAS_TRIANGLES(MVOUT_RANGE, ss, __VA_ARGS__)        \
  QEL_SPBLAS_TRIANGLES(MVOUT_RANGE, nh, __VA_ARGS__)        \
  QEL_SPBLAS_STRICT_TRIANGLES(MVOUT_RANGE, sa, __VA_ARGS__) \
  QEL_SPBLAS_BASES(MVOUT_SEQ, sd_n, __VA_ARGS__)            \
  QEL_SPBLAS_BASES(MMOUT, sg__, __VA_ARGS__)                \
  QEL_SPBLAS_TRIANGLES(MMOUT, st, __VA_ARGS__)              \
  QEL_SPBLAS_TRIANGLES(MMOUT, ss, __VA_ARGS__)              \
  QEL_SPBLAS_TRIANGLES(MMOUT, nh, __VA_ARGS__)              \
  QEL_SPBLAS_STRICT_TRIANGLES(MMOUT, sa, __VA_ARGS__)       \
  QEL_SPBLAS_BASES(MMOUT, sd_n, __VA_ARGS__)
QEL_SPBLAS_SDCZ(ALL)
QEL_SPBLAS_CZ(COMPLEX)
