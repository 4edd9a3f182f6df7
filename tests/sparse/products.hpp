/*
 * Draws random matrices as lists of entries and works out, in wide arithmetic, the results that
 * kernels are held to. matrix() makes the list, meant() turns it into the entries of op(A) that
 * count under a descriptor, product() sums those, and expect_near() compares. Since meant() also
 * changes the list it is given, the arrays for a kernel have to be built from that list after the
 * call. product() has to see y before a kernel overwrites it.
 */
#pragma once

// What the tests of products behind handles share: random matrices, what a descriptor makes of
// them, and the plain product.

#include <map>
#include <set>

#include "kernel_api/sparse.hpp"
#include "tests/spblas/names.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {

using namespace sparse;
using enum SparseMatrixKind;

constexpr SparseMatrixDescriptor whole{general};
constexpr SparseOp operations[] = {SparseOp::none, SparseOp::transpose,
                                   SparseOp::conjugate_transpose};

// For typed tests: values and indices.
using Types = testing::Types<std::pair<float, int32_t>, std::pair<double, int32_t>,
                             std::pair<ComplexFloat, int32_t>, std::pair<ComplexDouble, int32_t>,
                             std::pair<float, int64_t>, std::pair<double, int64_t>,
                             std::pair<ComplexFloat, int64_t>, std::pair<ComplexDouble, int64_t>>;
// Each of them once.
using SomeTypes =
    testing::Types<std::pair<float, int32_t>, std::pair<double, int64_t>,
                   std::pair<ComplexFloat, int64_t>, std::pair<ComplexDouble, int32_t>>;

template <class Types>
struct SparseProduct : testing::Test {
  using T = typename Types::first_type;
  using Int = typename Types::second_type;
  using Entry = test::Entry<T>;

  template <class Function>
  static Function* kernel(const std::string& name) {
    // There is one map for each combination of T, Int and Function, so the short name is enough as
    // a key.
    static std::map<std::string, Function*> known;
    Function*& function = known[name];
    // A null result is not kept as an answer: the next call looks the name up again.
    if (!function)
      function = find<Function>("qel_sparse_" + std::string(1, letter<T>) + "_" + name +
                                (sizeof(Int) == 4 ? "_i4_avx2" : "_i8_avx2"));
    return function;
  }

  // Rows of up to `longest` entries in any order, some twice, and none in every fifth row.
  std::vector<Entry> matrix(int64_t m, int64_t n, int64_t longest) {
    std::vector<Entry> entries;
    // Rows come out in ascending order, only the columns within a row are unordered. n must be at
    // least 1, or there is no column to draw.
    for (int64_t r = 0; r < m; ++r)
      for (int64_t i = r % 5 == 4 ? 0 : random.integer(0, longest); i > 0; --i)
        entries.push_back({r, random.integer(0, n - 1), random.value<T>()});
    return entries;
  }

  // y := beta * y + alpha * A * x, by the entries of A.
  std::vector<Sum<T>> product(const std::vector<Entry>& a, T alpha, T beta, const Array<T>& x,
                              const Array<T>& y) {
    std::vector<Sum<T>> want;
    // One sum for each element of y, so the row of every entry must be below y.size(); nothing
    // checks it.
    for (int64_t r = 0; r < y.size(); ++r) want.emplace_back(beta, y[r]);
    for (const Entry& e : a) want[e.row].add(wide(alpha) * wide(e.value) * wide(x[e.column]));
    return want;
  }
  // A failed assertion leaves only this function, and the caller goes on.
  void expect_near(const std::vector<Sum<T>>& want, const Array<T>& y, const std::string& what) {
    for (int64_t r = 0; r < y.size(); ++r)
      ASSERT_LT(distance(y[r], want[r]), 20) << what << ", row " << r;
  }

  Random random;
};

struct Meaning {
  SparseMatrixDescriptor matrix;
  SparseOp operation;
  bool by_columns;

  bool one_of(SparseMatrixKind a, SparseMatrixKind b) const {
    return matrix.matrix_kind == a || matrix.matrix_kind == b;
  }
  bool is_diagonal() const { return one_of(diagonal, block_diagonal); }
  bool is_triangle() const { return one_of(triangular, block_triangular); }
  bool is_mirrored() const {
    return one_of(symmetric, hermitian) && matrix.fill != SparseFill::full;
  }
  // A general matrix ignores diag, so its stored diagonal counts even if the descriptor says unit.
  bool has_ones() const { return matrix.matrix_kind != general && matrix.diag == SparseDiag::unit; }

  bool counts(int64_t row, int64_t column) const {
    if (row == column) return !has_ones();
    // With fill lower, (3, 1) counts and (1, 3) does not. A symmetric or hermitian matrix with
    // fill full passes by this test, and all its entries off the diagonal count.
    if (is_triangle() || is_mirrored())
      return matrix.fill == SparseFill::lower ? column < row : column > row;
    return !is_diagonal();
  }
  template <class Entry>
  Entry mirror(const Entry& e) const {
    return {e.column, e.row, matrix.matrix_kind == hermitian ? conj(e.value) : e.value};
  }
  // Whether each call gives elements of y, or adds to those it comes to.
  bool overwrites() const {
    if (is_diagonal()) return true;
    // This must come before the next two cases, which hold only for fill full: a mirrored entry
    // also adds to a second row.
    if (is_mirrored()) return false;
    if (matrix.matrix_kind == symmetric) return operation != SparseOp::conjugate_transpose;
    // Equal to its conjugate transpose, the matrix can be taken row by row from csr unless the
    // operation is transpose; csc arrays read as rows are the transpose, so there only transpose
    // overwrites.
    if (matrix.matrix_kind == hermitian) return (operation == SparseOp::transpose) == by_columns;
    return (operation == SparseOp::none) != by_columns;
  }
  std::string name() const {
    return (testing::Message() << "kind " << int(matrix.matrix_kind) << " fill " << int(matrix.fill)
                               << " diag " << int(matrix.diag) << " operation " << int(operation)
                               << (by_columns ? " csc" : " csr"))
        .GetString();
  }
};

// The entries of op(A) that the descriptor speaks of. Spoils those of `a` that do not count.
template <class Entry>
std::vector<Entry> meant(const Meaning& m, std::vector<Entry>& a, int64_t n) {
  using T = decltype(Entry::value);
  std::vector<Entry> all;
  std::set<int64_t> seen;
  for (Entry& e : a) {
    if constexpr (Complex<T>)
      if (m.matrix.matrix_kind == hermitian && e.row == e.column) e.value.im = 0;
    // Of several diagonal entries in a row of a diagonal matrix the first one counts and the
    // others are poisoned; in other kinds repeated entries add up.
    if (!m.counts(e.row, e.column) || (m.is_diagonal() && !seen.insert(e.row).second)) {
      e.value = poison<T>();
      continue;
    }
    all.push_back(e);
    // A diagonal entry is its own mirror image and would count twice.
    if (m.is_mirrored() && e.row != e.column) all.push_back(m.mirror(e));
  }
  if (m.has_ones())
    for (int64_t i = 0; i < n; ++i) all.push_back({i, i, T{1}});
  if (m.operation == SparseOp::none) return all;
  for (Entry& e : all) {
    std::swap(e.row, e.column);
    if (m.operation == SparseOp::conjugate_transpose) e.value = conj(e.value);
  }
  return all;
}

}  // namespace qel::test
