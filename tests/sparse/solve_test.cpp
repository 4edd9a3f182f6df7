// Triangular solves behind handles, row by row: every kernel by its name, checked by what the
// matrix makes of the solution.

#include "core/control.hpp"
#include "core_api/lapack.hpp"
#include "kernel_api/sparse_solves.hpp"
#include "kernel_api/spblas.hpp"
#include "sparse/shared/handle.hpp"
#include "tests/sparse/products.hpp"
#include "tests/sparse/routines.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

// Gives getrf<T>, the LAPACK LU factorization with row interchanges, with which Factors prepares
// whole diagonal blocks.
QEL_ROUTINE(getrf, qel_lapack_, getrf)

// A triangle of blocks; `whole` ones have a whole block on the diagonal.
struct Triangle {
  // The order of a block. With 1 a block is a single element, so the same generator also serves
  // the kernels for plain rows.
  int64_t size = 1;
  int base = 0;
  // Tests fill these by position, so their order matters to every braced list below. `unit` takes
  // the diagonal as 1 whatever is stored. `turned` asks for the transpose of the diagonal blocks,
  // while the other blocks stay as they are.
  bool upper = false, unit = false, by_columns = false, whole = false, turned = false;
  bool complete = false;  // stores a diagonal that is not read
  std::string name() const {
    return (testing::Message() << (upper ? "upper" : "lower") << " size " << size << " base "
                               << base << (unit ? " unit" : "") << (by_columns ? " columns" : "")
                               << (whole ? " whole" : "") << (turned ? " turned" : ""))
        .GetString();
  }
};

// Tests build a System, run a kernel over its rows and multiply the result by the system's
// elements, which must give back alpha * b. No second solver is needed for that, and results may
// differ in rounding; the tests of bits further down are stricter.
template <class Types>
struct SparseSolve : SparseProduct<Types> {
  using typename SparseProduct<Types>::T;
  using typename SparseProduct<Types>::Int;

  // Rows with r blocks on their side, up to `longest`, and some on the other side. What does not
  // count is NaN. Rows may lack the diagonal where it is not read.
  struct System : Triangle {
    // `begin` and `column` carry the base, as the kernels take them. `order` and `at` hold no
    // base: order[k] is the row solved at step k, and at[r] is the position of the diagonal block
    // of row r, or the place where it would stand if the row lacks it.
    Array<Int> begin, column, order, at;
    Array<T> values;
    // One zero-based entry for each scalar that counts, with unit diagonals and turned blocks
    // already applied. This is what solutions are checked against, independent of how the blocks
    // are stored.
    std::vector<Entry<T>> elements;

    System(const Triangle& t, int64_t rows, int64_t longest, Random& random)
        : Triangle(t), begin(rows + 1, t.base), order(rows), at(rows) {
      std::vector<Int> columns;
      for (int64_t r = 0; r < rows; ++r) {
        const auto add = [&](bool right) {
          // `room` counts the columns on the asked side, `own` those on the side of the triangle.
          // For a lower triangle with r = 8 and longest = 5, the left side gets 8 % 6 = 2 blocks
          // and the right side, which does not count, 8 % 3 = 2 if there is room.
          const int64_t room = right ? rows - 1 - r : r, own = upper ? rows - 1 - r : r;
          const int64_t count = std::min(room, right == upper ? own % (longest + 1) : r % 3);
          // Spreads the blocks over the side: r = 8 with two blocks on the left gives columns 3
          // and 7. Since count <= room, columns ascend without repeats. The column next to the
          // diagonal is taken whenever count > 0, which solves_as_row_by_row relies on.
          for (int64_t i = 0; i < count; ++i)
            columns.push_back(right ? r + 1 + i * room / count
                                    : r - 1 - (count - 1 - i) * room / count);
        };
        // Left side, diagonal, right side: this keeps columns ascending, and at[r] has to be
        // recorded between the first two.
        add(false);
        // An upper triangle is solved from its last row, so with 12 rows order[0] is 11.
        at[r] = columns.size(), order[upper ? rows - 1 - r : r] = r;
        // A unit system that is not `complete` lacks the diagonal in rows 0, 3, 6 and so on; at[r]
        // then points at the first block to the right, or at the end of the row. Systems that are
        // not unit store every diagonal, which Factors needs.
        if (!unit || complete || r % 3) columns.push_back(r);
        add(true);
        begin[r + 1] = columns.size() + base;
      }
      const int64_t area = size * size;
      column = Array<Int>(columns.size()), values = Array<T>(columns.size() * area);
      for (int64_t r = 0; r < rows; ++r)
        for (int64_t p = begin[r] - base; p < begin[r + 1] - base; ++p) {
          const int64_t c = columns[p];
          column[p] = c + base;
          for (int64_t k = 0; k < area; ++k) {
            // Element k of a block as its row i and column j: with size 3, k = 5 is (1, 2) by rows
            // and (2, 1) by columns.
            const int64_t i = by_columns ? k % size : k / size,
                          j = by_columns ? k / size : k % size;
            const int64_t row = r * size + i, across = c * size + j;
            // Skipped elements keep the initial NaN, so a kernel that reads one spoils its result.
            // A whole diagonal block counts entirely or, if unit, not at all. Elsewhere a scalar
            // on the diagonal counts unless unit, and the others count on the side of the
            // triangle, also inside a diagonal block.
            if (c == r && whole ? unit : row == across ? unit : (across > row) != upper) continue;
            // A row has at most (longest + 1) * size elements that count, so this factor keeps
            // their sum no larger than the largest random number. With 1 added on the diagonal,
            // solutions do not grow from row to row until rounding hides an error.
            const T small = mul(T{Real<T>(1) / ((longest + 1) * size)}, random.value<T>());
            values[p * area + k] = row == across ? small + T{1} : small;
            // The stored block stays as it is and just its entries in `elements` are transposed,
            // so a kernel passes if it solves with the transpose of what it finds.
            const bool turn = turned && c == r;
            elements.push_back({turn ? across : row, turn ? row : across, values[p * area + k]});
          }
        }
      // The ones of a unit diagonal are stored nowhere, but the product that checks the solution
      // needs them.
      for (int64_t i = 0; i < rows * size && unit; ++i) elements.push_back({i, i, T{1}});
    }
    int64_t rows() const { return order.size(); }
    // The outer bound of the side that counts, indexed by row: for lower rows begin[r], where the
    // row starts, for upper ones begin[r + 1], where it ends. at[r] is the inner bound.
    const Int* ends() const { return begin.data() + upper; }
  };

  // The diagonal blocks in the forms that kernels take.
  struct Factors {
    // For each row `size` reciprocals and pivots and size * size factors, row after row. `given`
    // is made from pointers into these arrays, so they have to stay in place while a kernel uses
    // it.
    Array<T> reciprocals, factors;
    Array<int64_t> pivots;
    DiagBlockFactors given;
    explicit Factors(const System& a)
        : reciprocals(a.rows() * a.size),
          factors(a.rows() * a.size * a.size),
          pivots(a.rows() * a.size) {
      const int64_t n = a.size, area = n * n;
      // A unit system skips this loop: its diagonal may not be stored, and at[r] would then name
      // another block.
      for (int64_t r = 0; r < a.rows() && !a.unit; ++r) {
        T* const block = factors.data() + r * area;
        // A copy, since getrf overwrites the block and the kernels still read a.values.
        std::copy_n(a.values.data() + a.at[r] * area, area, block);
        // Has to come before getrf, which replaces the diagonal. Index i * (n + 1) is the diagonal
        // whether the block lies by rows or by columns.
        for (int64_t i = 0; i < n; ++i) {
          if constexpr (Complex<T>) {
            // The complex inverse is computed in the wider type and then rounded once for each
            // part.
            const auto inverse = Wide<T>(1) / wide(block[i * (n + 1)]);
            reciprocals[r * n + i] = {Real<T>(inverse.real()), Real<T>(inverse.imag())};
          } else {
            reciprocals[r * n + i] = 1 / block[i * (n + 1)];
          }
        }
        int64_t info = 0;
        // LAPACK takes the block by columns, so one that is stored by rows is factored as its
        // transpose. The kernels for rows of blocks are told by_columns and turned, and have to
        // choose the matching solve from both.
        if (a.whole) getrf<T>(n, n, block, n, pivots.data() + r * n, &info);
      }
      given.reciprocals = sparse::Array<void>(reciprocals.data());
      given.factors = sparse::Array<void>(factors.data());
      given.pivots = sparse::Array<int64_t>(pivots.data());
    }
  };

  // alpha * b, which the matrix has to give back.
  Array<T> scaled(T alpha, const Array<T>& b) {
    Array<T> x(b.size());
    x.fill([&](int64_t i) { return mul(alpha, b[i]); });
    return x;
  }
  // Compares a * x with alpha * b within the tolerance of expect_near. A NaN that a kernel picked
  // up from an element that does not count shows here as well.
  void expect_solution(const std::vector<Entry<T>>& a, const Array<T>& x, T alpha,
                       const Array<T>& b, const std::string& what) {
    this->expect_near(this->product(a, T{1}, T{}, x, b), scaled(alpha, b), what);
  }
};
TYPED_TEST_SUITE(SparseSolve, Types);

// Calls `check` with 48 triangles for each size: 64 combinations of six flags, less the 16 that
// turn a block which is not whole.
template <class Test, class Check>
void for_triangles(const std::vector<int64_t>& sizes, const Check& check) {
  for (const int64_t size : sizes)
    for (int bits = 0; bits < 64; ++bits) {
      const auto bit = [=](int i) { return (bits >> i & 1) != 0; };
      // `complete` is set for blocks that are not whole: their strict triangle counts even with a
      // unit diagonal, so every row has to store the block. A whole unit block is an identity and
      // may be absent.
      const Triangle t{size, bit(0), bit(1), bit(2), bit(3), bit(4), bit(5), !bit(4)};
      if (t.turned && !t.whole) continue;
      check(t);
    }
}

TYPED_TEST(SparseSolve, solves_rows) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  const T alpha = this->random.template value<T>();
  for (const bool upper : {false, true})
    for (const bool unit : {false, true})
      for (const int base : {0, 1}) {
        // With 90 rows and longest = 70 each length from 0 to 70 occurs on the side that counts,
        // so vector loops and their rests are both reached.
        const typename TestFixture::System a({1, base, upper, unit}, 90, 70, this->random);
        Array<T> b(a.rows(), this->random), x(a.rows()), in_place = b;
        const auto solve = this->template kernel<int32_t(QEL_SPARSE_SV_ROW(T, Int))>(
            upper ? "csr_ntu_sv_ker" : "csr_ntl_sv_ker");
        // Step k reads the solutions of earlier steps from `to`, so k has to ascend; `order` turns
        // it into the right row for both triangles.
        const auto sweep = [&](const T* from, T* to) {
          for (int64_t k = 0; k < a.rows(); ++k)
            EXPECT_EQ(solve(unit, k, alpha, a.values.data(), a.column.data(), a.ends(),
                            a.order.data(), a.at.data(), from, to, base),
                      0);
        };
        sweep(b.data(), x.data());
        // With one array for both, a kernel has to read the right side of its row before it writes
        // there, and must take the other elements from the solution.
        sweep(in_place.data(), in_place.data());
        this->expect_solution(a.elements, x, alpha, b, a.name());
        EXPECT_TRUE(x == in_place);
      }
}

TYPED_TEST(SparseSolve, solves_with_the_diagonal) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  const T alpha = this->random.template value<T>();
  for (const std::string name : {"csr_ntd_sv_ker", "csr_ctd_sv_ker"})
    for (const bool unit : {false, true}) {
      // With longest = 0 nothing beside the diagonal counts, but up to two NaN elements stand to
      // its right.
      const typename TestFixture::System a({1, 0, false, unit}, 20, 0, this->random);
      Array<T> b(a.rows(), this->random), x(a.rows());
      // Rows do not depend on each other here, so they can run backwards. Columns and row ends are
      // passed as null, because `at` alone leads to the diagonal.
      for (int64_t r = a.rows() - 1; r >= 0; --r)
        EXPECT_EQ(
            this->template kernel<int32_t(QEL_SPARSE_SV_DIAGONAL(T, Int))>(name)(
                unit, r, alpha, a.values.data(), nullptr, nullptr, a.at.data(), b.data(), x.data()),
            0);
      auto elements = a.elements;
      // Character 4 is the one after "csr_": the kernel with 'c' there divides by the conjugate.
      if (name[4] == 'c')
        for (auto& e : elements) e.value = conj(e.value);
      this->expect_solution(elements, x, alpha, b, name);
    }
}

// Neither the square of a diagonal nor its parts take a quotient out of range.
TYPED_TEST(SparseSolve, divides_by_large_and_small_numbers) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  using R = Real<T>;
  using Limits = std::numeric_limits<R>;
  const auto divide =
      this->template kernel<int32_t(QEL_SPARSE_SV_DIAGONAL(T, Int))>("csr_ntd_sv_ker");
  // Squaring a number near either end of the range overflows or underflows, although the quotient
  // of two numbers of like size is ordinary.
  for (const R size : {R{1}, Limits::max() / 8, Limits::min() * 8})
    for (int i = 0; i < 20; ++i) {
      T d = mul(T{size}, this->random.template value<T>()), x;
      // The first four divisors are fixed: real, imaginary, then both parts equal in size with the
      // same and with opposite signs. A zero part must not lead to a division by zero.
      if constexpr (Complex<T>)
        if (i < 4) d = {i == 1 ? 0 : size, i == 0 ? 0 : i == 3 ? -size : size};
      const T b = mul(T{size}, this->random.template value<T>());
      const Int at = 0;
      divide(0, 0, T{1}, &d, nullptr, nullptr, &at, &b, &x);
      // The wider type has range enough to divide directly, which makes this the reference.
      const Wide<T> want = wide(b) / wide(d);
      EXPECT_LT(distance(x, want, std::abs(want)), 8) << size << ' ' << i;
    }
}

TYPED_TEST(SparseSolve, solves_rows_of_blocks) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  const T alpha = this->random.template value<T>();
  // The sizes mix small blocks with 8 and 9, so that kernels with a special case for a width also
  // meet blocks beside it.
  for_triangles<TestFixture>({1, 2, 3, 4, 5, 8, 9}, [&](const Triangle& t) {
    // Twelve rows with longest = 5 give each count of blocks from 0 to 5 twice.
    const typename TestFixture::System a(t, 12, 5, this->random);
    const typename TestFixture::Factors factors(a);
    Array<T> b(a.rows() * a.size, this->random), x(b.size()), in_place = b;
    const auto solve = this->template kernel<int32_t(QEL_SPARSE_BSR_SV_ROW(T, Int))>(
        a.upper ? "bsr_ntu_sv_ker" : "bsr_ntl_sv_ker");
    const auto sweep = [&](const T* from, T* to) {
      // The factors are passed for unit systems too, though Factors then leaves them unfilled, so
      // a kernel that uses them regardless fails the check.
      for (int64_t k = 0; k < a.rows(); ++k)
        EXPECT_EQ(solve(a.unit, k, a.size, a.by_columns, alpha, a.values.data(), a.column.data(),
                        a.ends(), a.order.data(), a.at.data(), from, to, a.base, &factors.given,
                        a.whole ? block_triangular : triangular, a.turned),
                  0);
    };
    sweep(b.data(), x.data());
    sweep(in_place.data(), in_place.data());
    this->expect_solution(a.elements, x, alpha, b, a.name());
    EXPECT_TRUE(x == in_place);
  });
}

TYPED_TEST(SparseSolve, solves_with_diagonal_blocks) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  const T alpha = this->random.template value<T>();
  constexpr int64_t count = 3;
  for (const int64_t size : {1, 3, 9}) {
    // Blocks by columns, so that getrf factors the block itself and 'N' means the stored matrix.
    // With longest = 0 `elements` holds the diagonal blocks and nothing else.
    const typename TestFixture::System a({size, 0, false, false, true, true}, 4, 0, this->random);
    const typename TestFixture::Factors factors(a);
    const int64_t n = a.rows() * size;
    auto turned = a.elements;
    for (auto& e : turned) std::swap(e.row, e.column);
    for (const char trans : {'N', 'T'}) {
      Array<T> b(n, this->random), x(n);
      // The kernel gets no matrix values: the factors and pivots in `factors.given` have to
      // suffice.
      for (int64_t r = 0; r < a.rows(); ++r)
        EXPECT_EQ(
            this->template kernel<int32_t(QEL_SPARSE_BSR_SV_DIAGONAL(T, Int))>("bsr_ntd_sv_ker")(
                trans, r, size, alpha, nullptr, b.data(), x.data(), &factors.given),
            0);
      this->expect_solution(trans == 'N' ? a.elements : turned, x, alpha, b, "one column");
    }
    const auto solve =
        this->template kernel<int32_t(QEL_SPARSE_BSR_SM_DIAGONAL(T, Int))>("bsr_ntd_sm_ker");
    for (const bool by_columns : {false, true}) {
      Array<T> b(n * count, this->random), x(b.size());
      const auto layout = by_columns ? MatrixLayout::column_major : MatrixLayout::row_major;
      // Each call solves one block row for all three columns. The layout and the total number of
      // rows determine where they lie.
      for (int64_t r = 0; r < a.rows(); ++r)
        EXPECT_EQ(
            solve(r, a.rows(), size, layout, count, alpha, b.data(), x.data(), &factors.given), 0);
      for (int64_t j = 0; j < count; ++j) {
        Array<T> one(n), of_b(n);
        for (int64_t i = 0; i < n; ++i) {
          // With n = 9 and three columns, element 4 of column 2 is at 2 * 9 + 4 = 22 by columns
          // and at 4 * 3 + 2 = 14 by rows.
          const int64_t place = by_columns ? j * n + i : i * count + j;
          one[i] = x[place], of_b[i] = b[place];
        }
        this->expect_solution(a.elements, one, alpha, of_b, by_columns ? "columns" : "rows");
      }
    }
    // Filled before the refusal begins. With right side and solution in the same array, a partial
    // write would lose the right side, so the kernel has to report 2 with every element still 1.
    Array<T> x(n * count, T{1});
    const RefuseAllocation refused(1);
    EXPECT_EQ(solve(0, a.rows(), size, MatrixLayout::row_major, count, alpha, x.data(), x.data(),
                    &factors.given),
              2);
    EXPECT_TRUE(x == Array<T>(n * count, T{1}));
  }
}

// The last of several blocks on the diagonal counts, and a missing one is 1.
TYPED_TEST(SparseSolve, solves_whole_matrices_with_nothing_prepared) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  const T alpha = this->random.template value<T>();
  const auto solve = this->template kernel<int32_t(QEL_SPARSE_BSR_SV(T, Int))>("bsr_nt_sv_noopt");
  for_triangles<TestFixture>({1, 3, 9}, [&](Triangle t) {
    // This kernel takes no argument for turned blocks and is tried with whole ones alone. Unit
    // systems from for_triangles then lack some diagonal blocks.
    if (!t.whole || t.turned) return;
    typename TestFixture::System a(t, 12, 5, this->random);
    Array<T> b(a.rows() * a.size, this->random), x(b.size()), in_place = b;
    // Neither order nor diagonal positions nor factors are passed, so the kernel has to find and
    // factor the diagonal blocks itself, and for that it needs memory.
    const auto call = [&](const T* from, T* to, char fill) {
      return solve(a.rows(), a.size, a.by_columns, alpha, a.values.data(), a.column.data(),
                   a.begin.data(), a.begin.data() + 1, from, to,
                   a.unit ? SparseDiag::unit : SparseDiag::non_unit, a.base, fill);
    };
    const char fill = a.upper ? 'U' : 'L';
    for (const int n : {1, 2}) {
      // The temporary lives to the end of the full expression, so the refusal is in force during
      // the call. The extra parentheses make the comma an operator instead of a separator of macro
      // arguments.
      EXPECT_EQ((RefuseAllocation(n), call(b.data(), in_place.data(), fill)), 2);
      EXPECT_TRUE(in_place == b);
    }
    EXPECT_EQ(call(b.data(), x.data(), fill), 0);
    EXPECT_EQ(call(in_place.data(), in_place.data(), fill), 0);
    this->expect_solution(a.elements, x, alpha, b, a.name());
    EXPECT_TRUE(x == in_place);
    // Any letter but 'U' and 'L' is expected to select the diagonal blocks alone, and a small 'l'
    // is such a letter.
    EXPECT_EQ(call(b.data(), x.data(), 'l'), 0);
    // Keeps entries whose row and column fall into the same block; with size 3, (4, 5) stays and
    // (4, 6) goes. This changes `a`, so it has to follow the checks of the full triangle.
    std::erase_if(a.elements, [&](const auto& e) { return e.row / a.size != e.column / a.size; });
    this->expect_solution(a.elements, x, alpha, b, a.name() + " diagonal alone");
  });
}

TYPED_TEST(SparseSolve, solves_with_dense_triangles) {
  using T = typename TestFixture::T;
  for (const int64_t n : {8, 64})
    for (const bool upper : {false, true}) {
      // `a` is stored by columns. Its diagonal and its other triangle are left unset, so the
      // kernel must take the diagonal from `reciprocals`.
      Array<T> a(n * n), reciprocals(n, this->random), b(n, this->random), x(n);
      std::vector<Entry<T>> elements;
      for (int64_t j = 0; j < n; ++j) {
        for (int64_t i = upper ? 0 : j + 1; i < (upper ? j : n); ++i) {
          a[j * n + i] = mul(T{Real<T>(1) / n}, this->random.template value<T>());
          elements.push_back({i, j, a[j * n + i]});
        }
        // Powers of two have exact reciprocals: 0.5 stands for 2 and -2 for -0.5. Multiplying by
        // them adds no error to the comparison.
        reciprocals[j] = T{Real<T>(j % 2 ? 0.5 : -2)};
        elements.push_back({j, j, T{Real<T>(j % 2 ? 2 : -0.5)}});
      }
      const std::string name =
          std::string("dense_") + (upper ? "u" : "l") + "_sv" + (n == 8 ? "8x8" : "64x64");
      const auto solve = this->template kernel<void(QEL_SPARSE_DENSE_SV(T))>(name);
      Array<T> in_place = b;
      solve(a.data(), b.data(), x.data(), reciprocals.data());
      solve(a.data(), in_place.data(), in_place.data(), reciprocals.data());
      this->expect_solution(elements, x, T{1}, b, name);
      EXPECT_TRUE(x == in_place);
    }
}

// ---- orders of additions, to the last bit ----

// left less a * x, with the parts rounded as rows take them.
template <class T>
T less(T left, T a, T x) {
  // The grouping is part of the result. In the real part both products are rounded before they are
  // combined; in the imaginary part x.im * a.re enters the fma unrounded. Any rearrangement that
  // is equal in algebra may change the last bit.
  if constexpr (Complex<T>)
    return {rounded(a.im * x.im) - (rounded(a.re * x.re) - left.re),
            left.im + std::fma(-x.im, a.re, -rounded(x.re * a.im))};
  else
    return left - rounded(a * x);
}

// Replays one row in scalar code with the lanes, folds and rest the kernel is expected to use,
// then compares bits. A change to a kernel's vector width or order of additions has to be made
// here as well.
TYPED_TEST(SparseSolve, takes_rows_in_their_order) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  // Elements that are summed side by side: eight in single precision, four for the other types.
  // Doubles add the lanes to the result after each group, the others once after the last group.
  constexpr int lanes = std::same_as<T, float> ? 8 : 4;
  constexpr bool folds_each = std::same_as<T, double>;
  // Up to 40 elements give five full groups of eight and every possible rest.
  for (int64_t count = 0; count <= 40; ++count)
    for (const bool upper : {false, true}) {
      Array<T> values(count, this->random), x(count + 1, this->random);
      Array<Int> column(count);
      // An upper row is row 0 and refers to 1 up to count; a lower row is row `count` and refers
      // to 0 up to count - 1. Neither refers to itself.
      column.fill([&](int64_t i) { return i + upper; });
      const Int row = upper ? 0 : count, ends = upper ? count : 0, zero = 0;
      Array<Int> at(row + 1), end(row + 1);
      at[row] = upper ? 0 : count, end[row] = ends;
      // The kernel runs in place, so the right side has to be saved before the call.
      const T b = x[row];
      // Single precision takes upper rows from their end.
      const auto place = [&](int64_t i) {
        return std::same_as<T, float> && upper ? count - 1 - i : i;
      };
      const auto element = [&](int64_t i) { return values[place(i)]; };
      const auto solved = [&](int64_t i) { return x[column[place(i)]]; };
      T want = b;
      // With 21 elements and eight lanes, 16 go through the lanes and 5 are left for the rest.
      const int64_t taken = count / lanes * lanes;
      T sum[8] = {};
      // Halves the lanes until one is left: eight give ((0+4)+(2+6))+((1+5)+(3+7)), four give
      // (0+2)+(1+3). The sums already hold negated products, hence the addition to `want`.
      // Clearing them lets doubles start the next group from zero.
      const auto fold = [&] {
        for (int half = lanes / 2; half > 0; half /= 2)
          for (int l = 0; l < half; ++l) sum[l] = sum[l] + sum[l + half];
        want = want + sum[0];
        std::fill_n(sum, 8, T{});
      };
      for (int64_t i = 0; i < taken; ++i) {
        // Lanes of a group that is taken from its end are in the order of memory.
        const int lane = i % lanes;
        // Undoes the reversal within a group. With 10 elements the first group is positions 2 to
        // 9, lane 0 holding position 2; positions 1 and 0 are left for the rest.
        const int64_t from = std::same_as<T, float> && upper ? i - lane + lanes - 1 - lane : i;
        sum[lane] = less(sum[lane], element(from), solved(from));
        if (folds_each && lane == lanes - 1) fold();
      }
      if (taken && !folds_each) fold();
      for (int64_t i = taken; i < count; ++i) {
        // Doubles take the rest with a fused step that rounds once, and in upper rows from the
        // end: with 7 elements the order is 6, 5, 4.
        if constexpr (std::same_as<T, double>) {
          const int64_t from = upper ? taken + count - 1 - i : i;
          want = std::fma(-element(from), solved(from), want);
        } else {
          want = less(want, element(i), solved(i));
        }
      }
      // One step with order[0] = row, a unit diagonal and alpha = 1, so that neither a division
      // nor a scaling hides the order of additions.
      this->template kernel<int32_t(QEL_SPARSE_SV_ROW(T, Int))>(upper ? "csr_ntu_sv_ker"
                                                                      : "csr_ntl_sv_ker")(
          1, 0, T{1}, values.data(), column.data(), end.data(), &row, at.data(), x.data(), x.data(),
          zero);
      EXPECT_TRUE(same_bits(x[row], want)) << count << (upper ? " upper" : " lower");
    }
}

// As the classic solve does, where there is nothing to divide by.
TYPED_TEST(SparseSolve, takes_blocks_as_the_classic_solve) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  for (const int64_t size : {1, 2, 3, 6, 9})
    for (const bool upper : {false, true})
      for (const bool by_columns : {false, true}) {
        // The second value is the base: blocks by columns go with base 1 and blocks by rows with
        // base 0, as the two classic routines expect. The diagonal is unit but stored in every
        // row, because its strict triangle counts.
        const typename TestFixture::System a(
            {size, by_columns, upper, true, by_columns, false, false, true}, 12, 5, this->random);
        Array<T> x(a.rows() * size, this->random), want = x;
        // Unit triangles need no reciprocals, so the factors may be null.
        for (int64_t k = 0; k < a.rows(); ++k)
          this->template kernel<int32_t(QEL_SPARSE_BSR_SV_ROW(T, Int))>(upper ? "bsr_ntu_sv_ker"
                                                                              : "bsr_ntl_sv_ker")(
              true, k, size, by_columns, T{1}, a.values.data(), a.column.data(), a.ends(),
              a.order.data(), a.at.data(), x.data(), x.data(), a.base, nullptr, triangular, 0);
        // The classic routine takes its arguments by address, flags included, so each needs a
        // variable of the index type.
        const Int lower = !upper, nonunit = 0, rows = a.rows(), one = 1, n = size, shift = 0;
        find<void(QEL_BSR_SOLVE(T, Int))>(build<Int>() + letter<T> +
                                          (by_columns ? "bsr_gauss" : "bsr_cspblas_gauss"))(
            &lower, &nonunit, &rows, &one, &n, a.values.data(), a.column.data(), a.begin.data(),
            a.begin.data() + 1, want.data(), &rows, &shift);
        EXPECT_TRUE(x == want) << a.name();
      }
}

// ---- drivers ----

using enum SparseStatus;

template <class Types>
struct SparseSolveDriver : SparseSolve<Types> {
  using typename SparseSolve<Types>::T;
  using typename SparseSolve<Types>::Int;
  using typename SparseSolve<Types>::System;
  using Call = Routines<T, Int>;

  // The rows of a system, or with CSC its columns. In disorder each has its last entry first.
  struct Handle {
    // The create calls get pointers into these arrays, so they are kept here until the destructor
    // has destroyed the handle.
    System a;
    SparseFormat format;
    SparseMatrixHandle<Int>* handle;

    Handle(System given, SparseFormat format, bool disorder) : a(std::move(given)), format(format) {
      const int64_t area = a.size * a.size;
      // Moves the last entry of each row to its front: columns 3 7 8 become 8 3 7. Afterwards `at`
      // no longer fits such rows, so a test that also calls the row kernels must not ask for
      // disorder.
      for (int64_t r = 0; r < a.rows() && disorder; ++r) {
        const int64_t from = a.begin[r] - a.base, to = a.begin[r + 1] - a.base;
        // A row without entries has no last one, and to - 1 would lie before its start.
        if (from == to) continue;
        std::rotate(&a.column[from], &a.column[to - 1], a.column.data() + to);
        // A block moves as a unit of `area` values, in step with its column.
        std::rotate(&a.values[from * area], &a.values[(to - 1) * area],
                    a.values.data() + to * area);
      }
      const Int n = a.rows(), *const begin = a.begin.data();
      const auto layout = a.by_columns ? MatrixLayout::column_major : MatrixLayout::row_major;
      EXPECT_EQ(
          format == SparseFormat::bsr
              ? Call::create_bsr(&handle, a.base, layout, n, n, a.size, begin, begin + 1,
                                 a.column.data(), a.values.data())
              : (format == SparseFormat::csr ? Call::create_csr : Call::create_csc)(
                    &handle, a.base, n, n, begin, begin + 1, a.column.data(), a.values.data()),
          success);
    }
    ~Handle() { Call::destroy(handle); }
    int64_t length() const { return a.rows() * a.size; }

    SparseMatrixDescriptor descriptor(bool diagonal_alone) const {
      // With CSC the same arrays are read as columns, which transposes the matrix, so an upper
      // system is described as lower.
      const bool upper = a.upper != (format == SparseFormat::csc);
      return {diagonal_alone ? a.whole ? block_diagonal : diagonal
              : a.whole      ? block_triangular
                             : triangular,
              upper ? SparseFill::upper : SparseFill::lower,
              a.unit ? SparseDiag::unit : SparseDiag::non_unit};
    }
    std::vector<Entry<T>> elements(SparseOp operation, bool diagonal_alone) const {
      auto all = a.elements;
      // The diagonal alone means whole blocks or single scalars, to match the kind that
      // `descriptor` gives.
      const int64_t size = a.whole ? a.size : 1;
      if (diagonal_alone)
        std::erase_if(all, [=](const auto& e) { return e.row / size != e.column / size; });
      for (auto& e : all) {
        // CSC transposes once and a transposed operation once more. Rows and columns change places
        // if exactly one of them applies; if both do, they cancel out.
        if ((format == SparseFormat::csc) != (operation != SparseOp::none))
          std::swap(e.row, e.column);
        if (operation == SparseOp::conjugate_transpose) e.value = conj(e.value);
      }
      return all;
    }
  };

  // One vector, in place too, and in both layouts several, which differ by powers of two.
  void expect_solved(const Handle& h, SparseOp operation, bool diagonal_alone, Array<T>* same) {
    const SparseMatrixDescriptor d = h.descriptor(diagonal_alone);
    const std::string name = h.a.name() + " format " + std::to_string(int(h.format)) +
                             " operation " + std::to_string(int(operation)) +
                             (diagonal_alone ? " diagonal" : "");
    const int64_t n = h.length(), count = 31;  // strips of every width, and a rest
    // A fixed seed gives the same alpha and b in each call for a handle, without which the
    // comparison with `same` would mean nothing.
    Random numbers(7);
    const T alpha = numbers.value<T>();
    Array<T> b(n, numbers), x(n), in_place = b;
    EXPECT_EQ(Call::trsv(operation, &d, h.handle, alpha, b.data(), x.data()), success) << name;
    Call::trsv(operation, &d, h.handle, alpha, in_place.data(), in_place.data());
    EXPECT_TRUE(x == in_place) << name;
    this->expect_solution(h.elements(operation, diagonal_alone), x, alpha, b, name);
    EXPECT_TRUE(!same->size() || x == *same) << name << " with a plan";
    *same = x;
    for (const bool by_columns : {false, true}) {
      // Steps from one row and from one column to the next. The larger is one more than needed, so
      // a gap between lines shows whether the leading dimension is respected: with n = 14 it is 15
      // by columns and 32 by rows.
      const int64_t row = by_columns ? 1 : count + 1, column = by_columns ? n + 1 : 1;
      Array<T> all((n - 1) * row + (count - 1) * column + 1), result = all;
      // Scaling by 1, -2 or 4 is exact, so each column has to be the first one scaled, bit for
      // bit, whatever the width of the strip it was solved in.
      const auto factor = [](int64_t j) {
        return T{Real<T>(j % 3 == 0 ? 1 : j % 3 == 1 ? -2 : 4)};
      };
      for (int64_t i = 0; i < n; ++i)
        for (int64_t j = 0; j < count; ++j) all[i * row + j * column] = mul(factor(j), b[i]);
      const Int ld = std::max(row, column);
      EXPECT_EQ(Call::trsm(operation, &d, h.handle, alpha,
                           by_columns ? MatrixLayout::column_major : MatrixLayout::row_major,
                           all.data(), count, ld, result.data(), ld),
                success);
      // Column 0 has the factor 1, so it solves the same system as the single vector and serves as
      // reference for the rest.
      for (int64_t i = 0; i < n; ++i) x[i] = result[i * row];
      this->expect_solution(h.elements(operation, diagonal_alone), x, alpha, b, name + " columns");
      for (int64_t i = 0; i < n; ++i)
        for (int64_t j = 0; j < count; ++j)
          ASSERT_TRUE(same_bits(result[i * row + j * column], mul(factor(j), x[i])))
              << name << " column " << j;
    }
  }
};
TYPED_TEST_SUITE(SparseSolveDriver, Types);
// The longest test runs once for each type: the others show what the width of indices changes.
template <class Types>
struct SparseSystems : SparseSolveDriver<Types> {};
TYPED_TEST_SUITE(SparseSystems, SomeTypes);

TYPED_TEST(SparseSystems, are_solved_in_every_format_with_and_without_a_plan) {
  using T = typename TestFixture::T;
  using Call = typename TestFixture::Call;
  using enum SparseFormat;
  for (const auto& [format, size] : {std::pair{csr, 1}, {csc, 1}, {bsr, 1}, {bsr, 3}})
    for (int bits = 0; bits < 64; ++bits) {
      const auto bit = [=](int i) { return (bits >> i & 1) != 0; };
      // Blocks by columns go with base 1 here, and bit 3 asks for whole blocks even in formats of
      // single elements.
      const Triangle t{size, bit(0), bit(1), bit(2), format == bsr && bit(0), bit(3)};
      const typename TestFixture::Handle h({t, 14, 6, this->random}, format, bit(4));
      for (const SparseOp operation : operations) {
        const SparseMatrixDescriptor d = h.descriptor(bit(5));
        // Empty for each operation, so the comparison is between the solves before and after
        // `optimize`. From the second operation on, the handle comes with the hints of those
        // before.
        Array<T> x;
        this->expect_solved(h, operation, bit(5), &x);
        if (format == csc) continue;  // takes no hints for solves
        EXPECT_EQ(Call::sv_hint(h.handle, operation, &d, 10), success);
        EXPECT_EQ(Call::optimize(h.handle), success);
        EXPECT_TRUE(h.handle->hints->plan);
        this->expect_solved(h, operation, bit(5), &x);
      }
    }
}

// To the last bit, whether most rows wait for the one before or not.
TYPED_TEST(SparseSolveDriver, solves_as_row_by_row) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  using Call = typename TestFixture::Call;
  for (int bits = 0; bits < 8; ++bits) {
    const bool upper = bits & 1, unit = bits & 2, apart = bits & 4;
    // Unit systems have 90 rows and the others 601. The diagonal is stored everywhere, so the
    // entry beside it is at at[r] - 1 or at[r] + 1.
    typename TestFixture::System a({1, 1, upper, unit, false, false, false, true}, unit ? 90 : 601,
                                   unit ? 30 : 70, this->random);
    for (int64_t r = 0; r < a.rows() && apart;
         ++r) {  // the entry beside the diagonal goes far away
      // `beside` is a zero-based position and `begin` has base 1, hence the + 1 in the check that
      // it lies in row r. The entry then names the first or the last column. `elements` is not
      // adjusted, so this test compares with the row kernel instead of calling expect_solution.
      const int64_t beside = a.at[r] + (upper ? 1 : -1), far = upper ? a.rows() : 1;
      if (a.begin[r] <= beside + 1 && beside + 1 < a.begin[r + 1]) a.column[beside] = far;
    }
    const typename TestFixture::Handle h(std::move(a), SparseFormat::csr, false);
    const SparseMatrixDescriptor d = h.descriptor(false);
    const T alpha = this->random.template value<T>();
    const Array<T> b(h.length(), this->random);
    Array<T> x(h.length()), column = x, want = x;
    EXPECT_EQ(Call::trsv(SparseOp::none, &d, h.handle, alpha, b.data(), x.data()), success);
    EXPECT_EQ(Call::trsm(SparseOp::none, &d, h.handle, alpha, MatrixLayout::column_major, b.data(),
                         1, h.length(), column.data(), h.length()),
              success);
    const auto solve = this->template kernel<int32_t(QEL_SPARSE_SV_ROW(T, Int))>(
        upper ? "csr_ntu_sv_ker" : "csr_ntl_sv_ker");
    // The reference: the row kernel, one step after the other in the plain order. It uses at and
    // ends(), which hold because the handle was made without disorder.
    for (int64_t k = 0; k < h.length(); ++k)
      solve(unit, k, alpha, h.a.values.data(), h.a.column.data(), h.a.ends(), h.a.order.data(),
            h.a.at.data(), b.data(), want.data(), h.a.base);
    EXPECT_TRUE(x == want && column == want) << h.a.name() << (apart ? " apart" : "");
  }
}

// x changes only when all memory is there, and a plan is not missed.
TYPED_TEST(SparseSolveDriver, does_without_memory_what_it_can) {
  using T = typename TestFixture::T;
  using Call = typename TestFixture::Call;
  const T one{1};
  for (const bool whole : {false, true}) {
    const typename TestFixture::Handle h({{3, 1, false, false, false, whole}, 9, 4, this->random},
                                         SparseFormat::bsr, true);
    const SparseMatrixDescriptor d = h.descriptor(false);
    const int64_t n = h.length(), before = qel_core_live_blocks();
    const Array<T> b(2 * n, one);
    // Refuses the first allocation, then the second and so on, until a solve gets by without
    // meeting the refusal. Each failure has to free what it took and leave x alone, although x is
    // also the right side.
    for (int64_t refused = 1;; ++refused) {
      Array<T> x = b;
      const RefuseAllocation refuse(refused);
      const SparseStatus status = Call::trsm(SparseOp::transpose, &d, h.handle, one,
                                             MatrixLayout::row_major, x.data(), 2, 2, x.data(), 2);
      EXPECT_EQ(qel_core_live_blocks(), before);
      EXPECT_EQ(x == b, status != success);
      if (status == success) {
        // Success after more than five attempts shows that at least five allocations were each
        // refused once.
        EXPECT_GT(refused, 5);
        break;
      }
      EXPECT_EQ(status, no_memory);
    }
    EXPECT_EQ(Call::sm_hint(h.handle, SparseOp::none, &d, MatrixLayout::row_major, 2, 10), success);
    {
      // The block ends the refusal before the solves below. `optimize` reports success although it
      // could make no plan, and the solves have to work without one.
      const RefuseAllocation refuse(1, true);
      EXPECT_EQ(Call::optimize(h.handle), success);
    }
    EXPECT_FALSE(h.handle->hints->plan);
    Array<T> x;
    this->expect_solved(h, SparseOp::none, false, &x);
  }
}

TEST(SparseSolveDrivers, refuse_what_they_do_not_serve) {
  // Row 0 holds 2 on the diagonal, row 1 holds 3 in column 0 and no diagonal, and row 2 holds
  // column 2 twice. The matrix is therefore solvable with a unit diagonal, and refused with a
  // stored one because of row 1.
  const int32_t ptr[] = {0, 1, 2, 4}, column[] = {0, 0, 2, 2};
  const double values[] = {2, 3, 1, 3}, b[] = {2, 5, 8};
  SparseMatrixHandle<int32_t>*a, *wide, *pattern, *empty;
  qel_sparse_d_create_csr_i4_avx2(&a, 0, 3, 3, ptr, ptr + 1, column, values);
  qel_sparse_d_create_csr_i4_avx2(&wide, 0, 2, 3, ptr, ptr + 1, column, values);
  qel_sparse_d_create_csr_i4_avx2(&pattern, 0, 3, 3, ptr, ptr + 1, column, nullptr);
  qel_sparse_d_create_csr_i4_avx2(&empty, 0, 3, 3, ptr, ptr + 1, nullptr, nullptr);
  const auto kind = [](SparseMatrixKind k, SparseDiag diag = SparseDiag::unit) {
    return SparseMatrixDescriptor{k, SparseFill::lower, diag};
  };
  double x[3] = {7, 7, 7};
  const struct {
    SparseMatrixDescriptor matrix;
    SparseMatrixHandle<int32_t>* a;
    const double* b;
    SparseStatus status;
  } cases[] = {{kind(triangular), nullptr, b, null_pointer},
               {kind(triangular), a, nullptr, null_pointer},
               {kind(SparseMatrixKind(27)), a, b, invalid_value},
               {kind(general), a, b, not_supported},
               {kind(symmetric), a, b, not_supported},
               {kind(hermitian), a, b, not_supported},
               {kind(triangular), wide, b, invalid_value},
               {kind(triangular), pattern, b, not_supported},
               {kind(triangular, SparseDiag::non_unit), a, b, invalid_value},
               {kind(diagonal, SparseDiag::non_unit), a, b, invalid_value},
               {kind(triangular, SparseDiag::non_unit), empty, b, invalid_value}};
  // Both drivers have to give the same status for each case; a failure prints the index of the
  // case.
  for (const auto& c : cases) {
    EXPECT_EQ(qel_sparse_d_trsv_i4(SparseOp::none, &c.matrix, c.a, 1, c.b, x), c.status)
        << &c - cases;
    EXPECT_EQ(qel_sparse_d_trsm_i4(SparseOp::none, &c.matrix, c.a, 1, MatrixLayout::row_major, c.b,
                                   1, 1, x, 1),
              c.status)
        << &c - cases;
  }
  const SparseMatrixDescriptor ones = kind(triangular);
  const auto columns = [&](uint32_t layout, int32_t count, int32_t ldb, int32_t ldx) {
    return qel_sparse_d_trsm_i4(SparseOp::none, &ones, a, 1, MatrixLayout(layout), b, count, ldb, x,
                                ldx);
  };
  // An unknown layout, no columns, rows shorter than the two columns they hold, and columns
  // shorter than the three rows of x.
  EXPECT_EQ(columns(103, 1, 3, 3), invalid_value);
  EXPECT_EQ(columns(101, 0, 3, 3), invalid_value);
  EXPECT_EQ(columns(101, 2, 1, 2), invalid_value);
  EXPECT_EQ(columns(102, 1, 3, 2), invalid_value);
  // None of the refused calls may have written to x.
  for (const double element : x) EXPECT_EQ(element, 7);

  // A handle without columns and values acts as an empty matrix, so a unit diagonal leaves 2 * b,
  // which is 4, 10, 16.
  EXPECT_EQ(qel_sparse_d_trsv_i4(SparseOp::none, &ones, empty, 2, b, x), success);
  EXPECT_TRUE(x[0] == 4 && x[1] == 10 && x[2] == 16);
  for (auto* handle : {a, wide, pattern, empty}) qel_sparse_destroy_i4_avx2(handle);

  // An element that stands twice is the sum of both.
  const int32_t twice[] = {0, 1, 2, 4}, places[] = {0, 1, 2, 2};
  // Now each row has a diagonal: 2, 3 and 1 + 3 = 4. The last solution is 8 / 4 = 2, where either
  // entry alone would give 8 or 8 / 3.
  const SparseMatrixDescriptor stored = kind(triangular, SparseDiag::non_unit);
  qel_sparse_d_create_csr_i4_avx2(&a, 0, 3, 3, twice, twice + 1, places, values);
  EXPECT_EQ(qel_sparse_d_trsv_i4(SparseOp::none, &stored, a, 1, b, x), success);
  EXPECT_EQ(x[2], 2);
  qel_sparse_destroy_i4_avx2(a);
}

}  // namespace
}  // namespace qel::test
