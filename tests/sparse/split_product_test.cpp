// Products with matrices in slices whose parts are stored apart, to the last bit, and the dot
// products that come with them.

#include <tuple>

#include "kernel_api/sparse_slices.hpp"
#include "sparse/shared/handle.hpp"
#include "tests/sparse/products.hpp"
#include "tests/sparse/slices.hpp"

namespace qel::test {
namespace {

// Checks sparse kernels, looked up by name, against sums rebuilt row by row in the order in which
// the kernels must add. For the sliced products, the fixture puts each random entry into a slice
// and, in the same step, into a list of its row, and the tests go through these lists to get the
// expected result. Results are compared with ==, so the order of parts, entries, lanes and slices
// is itself under test. The last test does without slices and uses a dense matrix held by the
// group record.
template <class Types>
struct SplitProduct : SparseProduct<Types> {
  using typename SparseProduct<Types>::T;
  using typename SparseProduct<Types>::Int;
  using Entries = std::vector<typename Sliced<T, Int>::Entry>;
  static constexpr size_t lanes = std::same_as<Real<T>, float> ? 8 : 4;

  // Adds a slice of random entries, and gives them to its rows.
  void add_slice(Sliced<T, Int>& part, Entries* rows, int64_t count, int64_t n) {
    // One draw in four gives a slice of width 0, the others a width from 0 to 19. Columns may
    // repeat within a row. Rows from count on only fill the slice up to its height: they get an
    // unread entry and no place in rows.
    part.add(this->random.integer(0, 3) ? this->random.integer(0, 19) : 0, [&](int64_t, int64_t r) {
      if (r >= count) return part.unread();
      rows[r].push_back({Int(this->random.integer(0, n - 1)), this->random.template value<T>()});
      return rows[r].back();
    });
  }
  static T add_all(T sum, const Entries& row, const Array<T>& x) {
    // The sum goes on from what the caller has so far, so calls can be chained over parts without
    // subtotals, which would round differently.
    for (const auto& [column, value] : row) sum = join(sum, x[column], value, true);
    return sum;
  }
  // The sum of y * own over the rows of a slice.
  static T add_dot(T sum, int64_t rows, const T* y, const T* own) {
    return add_in_lanes(lanes, rows, sum,
                        [=](T to, size_t r) { return join(to, y[r], own[r], false); });
  }
};
TYPED_TEST_SUITE(SplitProduct, Types);

// In two runs, with a row vector that is not that of x.
TYPED_TEST(SplitProduct, takes_one_part_after_the_other) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  constexpr int64_t slices = 4;
  // A last_rows of 0 and one equal to height give the same n but another argument for the kernel.
  // For height 8 both make 32 rows, while 3 makes 3 * 8 + 3 = 27.
  for (const int64_t height : {1, 3, 4, 8, 13, 21})
    for (int64_t last_rows = 0; last_rows <= height; ++last_rows) {
      const int64_t n = (slices - (last_rows > 0)) * height + last_rows;
      std::vector<typename TestFixture::Entries> first(n), second(n);
      Sliced<T, Int> a{height}, b{height};
      for (int64_t r = 0; r < n; r += height) {
        this->add_slice(a, &first[r], n - r, n);
        this->add_slice(b, &second[r], n - r, n);
      }
      const Array<T> x(n, this->random), own(n, this->random), diagonal(n, this->random);
      Array<T> halves(n), whole(n), with_dot(n), want(n);
      T dot = this->random.template value<T>(), want_dot = dot;
      for (int64_t r = 0; r < n; ++r) {
        // The order is fixed: entries of the first part, entries of the second, then own times
        // diagonal. Another order could change the last bits.
        want[r] = this->add_all(this->add_all(T{}, first[r], x), second[r], x);
        want[r] = join(want[r], own[r], diagonal[r], true);
        // This separate sum of wide products checks want itself, as equality with the kernels
        // would not show an error that both share.
        Sum<T> plain;
        plain.add(wide(own[r]) * wide(diagonal[r]));
        for (const auto* row : {&first[r], &second[r]})
          for (const auto& [column, value] : *row) plain.add(wide(value) * wide(x[column]));
        ASSERT_LT(distance(want[r], plain), 20);
      }

      for (const auto& [from, to] : {std::pair{0, 2}, {2, 2}, {2, 4}}) {
        const int64_t row = from * height;
        const Int rest = to == 4 ? last_rows : 0;
        const auto pass = [&](const Sliced<T, Int>& part) {
          // begin counts columns of slices, so a difference times height is a number of elements:
          // widths 2 and 5 before from, at height 4, give 28. The arrays move on by this while
          // begin keeps its numbers, so positions have to be taken relative to the first begin
          // passed.
          const int64_t at = (part.begin[from] - part.begin[0]) * height;
          return std::tuple{part.column.data() + at, part.value.data() + at,
                            part.begin.data() + from};
        };
        const auto call = [&](const char* name, const auto& parts, auto... list) {
          std::apply(
              [&](auto... part) {
                this->template kernel<void(Int, Int, Int, decltype(part)..., decltype(list)...)>(
                    name)(height, to - from, rest, part..., list...);
              },
              parts);
        };
        const auto both = std::tuple_cat(pass(a), pass(b));
        const T *const o = own.data() + row, *const d = diagonal.data() + row;
        // The first kernel sets the rows from one part and the second goes on from them, so the
        // two calls cannot change places. The joint kernels must reach the same bits in one pass.
        call("mv_fwd_ker", pass(a), x.data(), halves.data() + row);
        call("mv_bwd_ker", pass(b), x.data(), halves.data() + row, o, d);
        call("mv_all_ker", both, x.data(), whole.data() + row, o, d);
        call("dotmv_all_ker", both, x.data(), with_dot.data() + row, o, d, &dot);
        // A run sums its slices from zero and adds the total to dot once. The empty run {2, 2}
        // therefore brings just a zero.
        T sum{};
        for (int64_t r = row; r < std::min(to * height, n); r += height)
          sum = this->add_dot(sum, std::min(height, n - r), &want[r], &own[r]);
        want_dot = want_dot + sum;
      }
      EXPECT_TRUE(halves == want && whole == want && with_dot == want)
          << "height " << height << ", last " << last_rows;
      EXPECT_TRUE(dot == want_dot) << "height " << height << ", last " << last_rows;
    }
}

// Each thread takes its groups in its own order; one has none.
TYPED_TEST(SplitProduct, goes_by_the_groups_of_each_thread) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  // The groups have 5, 0, 26, 1 and 16 rows. Thread 0 takes groups 4 and 1, thread 1 none, and
  // thread 2 groups 0, 3 and 2.
  const std::vector<Int> start{0, 5, 5, 31, 32, 48}, list{4, 1, 0, 3, 2}, share{0, 2, 2, 5};
  const int64_t n = start.back();
  for (const int64_t height : {1, 5, 8, 13}) {
    std::vector<typename TestFixture::Entries> lower(n), upper(n);
    Sliced<T, Int> l{height}, u{height};
    l.begin = u.begin = {0};
    std::vector<Int> first_slice;
    DiagBlockFactors factors;
    Array<T> x(n, this->random), diagonal(n, this->random), y(n), halves(n), want(n);
    factors.diagonal.data = diagonal.data();
    const T start_dot = this->random.template value<T>();
    Array<T> dot(3, start_dot), want_dot = dot;
    for (int t = 0; t < 3; ++t) {
      // Slices are stored in the order in which the threads take them, not by rows. At height 8,
      // thread 0 stores two slices for group 4 and none for group 1, so first_slice becomes 0, 2,
      // 2. One number serves both parts, as they gain slices in pairs.
      first_slice.push_back(l.begin.size() - 1);
      for (int64_t i = share[t]; i < share[t + 1]; ++i) {
        T sum{};
        const int64_t end = start[list[i] + 1];
        // Slices start afresh with each group: at height 8, the 26 rows of group 2 make slices of
        // 8, 8, 8 and 2.
        for (int64_t r = start[list[i]]; r < end; r += height) {
          const int64_t rows = std::min(height, end - r);
          this->add_slice(l, &lower[r], rows, n), this->add_slice(u, &upper[r], rows, n);
          for (int64_t k = r; k < r + rows; ++k)
            want[k] = join(this->add_all(this->add_all(T{}, upper[k], x), lower[k], x), x[k],
                           diagonal[k], true);
          sum = this->add_dot(sum, rows, &want[r], &x[r]);
        }
        want_dot[t] = want_dot[t] + sum;
      }
    }
    // The pointers are taken after the last slice, since adding one can move the arrays.
    const SymgsOptRecord<T, Int> groups{Int(height),
                                        start.data(),
                                        share.data(),
                                        list.data(),
                                        first_slice.data(),
                                        {l.column.data(), l.value.data(), l.begin.data()},
                                        {u.column.data(), u.value.data(), u.begin.data()}};
    const auto multiply = [&](SparseMatrixDescriptor matrix, Array<T>& to, T* sums) {
      for (int t = 0; t < 3; ++t)
        if (sums)
          this->template kernel<void(const DiagBlockFactors*, QEL_SPARSE_MV_GROUPS(T, Int), Int,
                                     T*)>("dotmv_symgs_ker")(&factors, &groups, &matrix, x.data(),
                                                             to.data(), t, &sums[t]);
        else
          this->template kernel<void(const DiagBlockFactors*, QEL_SPARSE_MV_GROUPS(T, Int), Int)>(
              "mv_symgs_ker")(&factors, &groups, &matrix, x.data(), to.data(), t);
    };
    for (const SparseMatrixKind kind : {general, symmetric, block_triangular}) {
      y = Array<T>(n);
      multiply({kind, SparseFill::lower}, y, nullptr);
      EXPECT_TRUE(y == want) << height;
    }
    y = Array<T>(n);
    multiply({general}, y, dot.data());
    EXPECT_TRUE(y == want && dot == want_dot) << height;
    // The three triangular calls together make up the whole product, upper entries first as in
    // want. The dot products are final since the general call, so the comparison also shows that
    // triangular calls leave them alone.
    for (T* const sums : {(T*)nullptr, dot.data()}) {
      halves = Array<T>(n);
      for (const auto fill : {SparseFill::upper, SparseFill::full, SparseFill::lower})
        multiply({triangular, fill, SparseDiag::unit}, halves, sums);
      EXPECT_TRUE(halves == want && dot == want_dot) << height;
    }
  }
}

// Its upper triangle is not read.
TYPED_TEST(SplitProduct, knows_two_triangles_of_a_dense_matrix) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  using Wider = std::conditional_t<Complex<T>, ComplexDouble, double>;
  const auto widened = [](T a) -> Wider {
    if constexpr (Complex<T>)
      return {a.re, a.im};
    else
      return a;
  };
  const auto narrowed = [](Wider a) -> T {
    if constexpr (Complex<T>)
      return {Real<T>(a.re), Real<T>(a.im)};
    else
      return T(a);
  };
  for (const Int n : {8, 16, 64})
    for (const auto kind : {general, triangular})
      for (const auto fill : {SparseFill::lower, SparseFill::upper}) {
        Array<T> dense(n * n);
        for (int r = 0; r < n; ++r)
          for (int c = 0; c <= r; ++c) dense[r * n + c] = this->random.template value<T>();
        const SymgsOptRecord<T, Int> groups{.dense_size = n, .dense_values = dense.data()};
        const SparseMatrixDescriptor matrix{kind, fill};
        const Array<T> x(n, this->random), old(n, this->random);
        Array<T> want = old;
        // Only these two combinations are carried out. For the others want stays equal to old, so
        // the kernel must not touch y.
        const bool lower = n == 64 && kind == triangular && fill == SparseFill::lower,
                   upper = n == 8 && kind == triangular && fill == SparseFill::upper;
        for (int r = 0; r < n; ++r) {
          // Each product is rounded in T before it is widened, and only the sum runs in the wider
          // type. Widening the factors first would give other bits.
          const auto add = [&](Wider sum, int row, int column, int other) {
            return sum + widened(mul(dense[row * n + column], x[other]));
          };
          if (lower)
            want[r] =
                narrowed(add_in_lanes(this->lanes, r + 1, Wider{},
                                      [&](Wider sum, size_t i) { return add(sum, r, i, i); }) +
                         widened(old[r]));
          // The upper product leaves out the diagonal, replaces y and takes its elements mirrored
          // from below: row 0 of order 8 sums dense[8 * i] * x[i] for i from 1 to 7, and row 7
          // becomes 0. The lower one includes the diagonal and adds to old.
          Wider sum{};
          for (int i = r + 1; i < n; ++i) sum = add(sum, i, r, i);
          if (upper) want[r] = narrowed(sum);
        }
        for (const char* name : {"mv_symgs_ker_1thr", "dotmv_symgs_ker_1thr"}) {
          Array<T> y = old;
          this->template kernel<void(const void*, QEL_SPARSE_MV_GROUPS(T, Int))>(name)(
              nullptr, &groups, &matrix, x.data(), y.data());
          EXPECT_TRUE(y == want) << name << " of order " << n;
        }
      }
}

}  // namespace
}  // namespace qel::test
