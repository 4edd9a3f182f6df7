// Smoothers against their definition: each row, or row of blocks, in turn moves to the solution of
// its own equations.

#include <algorithm>

#include "kernel_api/sparse_smoothers.hpp"
#include "sparse/shared/handle.hpp"
#include "tests/sparse/blocks.hpp"
#include "tests/sparse/joined.hpp"
#include "tests/sparse/products.hpp"
#include "tests/sparse/routines.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

// Fixture of the typed tests, holding the plain model that the routines are compared with. A
// matrix is a loose list of entries, and relax() walks the whole list for one row, so neither the
// order of storage nor the choice of a triangle can influence the expected result. The model works
// in Wide<T> and on copies; system() makes the matrices and expect() compares within a tolerance.
template <class Types>
struct Smoother : SparseProduct<Types> {
  using typename SparseProduct<Types>::T;
  using typename SparseProduct<Types>::Int;
  using typename SparseProduct<Types>::Entry;
  using Stored = test::Stored<T, Int>;
  using Vector = std::vector<Wide<T>>;
  // A factor that is neither 0 nor 1, so it reaches the general path of alpha and omega. Three
  // quarters is exact in binary, so it adds no rounding of its own.
  static constexpr T some = Complex<T> ? T{Real<T>(.75)} : T(.75);

  // A matrix with a heavy diagonal of blocks, up to `longest` other entries a row, in any order.
  std::vector<Entry> system(int64_t n, int64_t longest, bool symmetric) {
    std::vector<Entry> all;
    // Positions already taken. A second draw of the same place is dropped, so a place occurs once
    // in the list and its value is not a sum.
    std::set<std::pair<int64_t, int64_t>> seen;
    // With `symmetric` the two mirrored places are entered together, so both are new or both are
    // taken, and their values stay equal.
    const auto add = [&](int64_t r, int64_t c, T value) {
      if (seen.insert({r, c}).second) all.push_back({r, c, value});
    };
    for (int64_t r = 0; r < n; ++r) {
      // Rows 4, 9, 14 and so on draw nothing themselves. Without symmetry they hold their diagonal
      // alone, which covers rows with no other unknowns; with symmetry they can still receive
      // mirrored entries, and these come on top of what a row draws.
      for (int64_t i = r % 5 == 4 ? 0 : random.integer(0, longest); i > 0; --i) {
        const int64_t c = random.integer(0, n - 1);
        // The diagonal is left to the end of the row's turn, where it gets its heavy value exactly
        // once.
        if (c == r) continue;
        const T value = random.template value<T>();
        add(r, c, value);
        if (symmetric) add(c, r, value);
      }
      // The shift grows with the permitted number of other entries: for `longest` 12 it is 26.
      // This keeps the division in relax() far from zero and the sweeps from blowing up rounding
      // errors beyond the tolerance.
      add(r, r, random.template value<T>() + T{Real<T>(2 * longest + 2)});
    }
    // The seed is n, so a failing case can be repeated with the same order. Tests that compare
    // bits rely on this list as the order of entries within a row.
    std::shuffle(all.begin(), all.end(), std::mt19937(n));
    return all;
  }

  // x(i) := x(i) + omega * (the solution of row i alone - x(i))
  static void relax(const std::vector<Entry>& a, int64_t i, Wide<T> omega, const Vector& b,
                    Vector& x) {
    // `left` becomes the residual of the row, with the diagonal term included, so adding omega *
    // left / diagonal is the same as moving towards the row's own solution. For 4 * x0 + x1 = 6 at
    // x = (1, 1), left is 1 and x0 becomes 1.25 with omega 1, which is (6 - 1) / 4.
    Wide<T> left = b[i], diagonal{};
    for (const Entry& e : a)
      if (e.row == i) {
        left -= wide(e.value) * x[e.column];
        // Summed, not assigned, so a diagonal given in several parts would count as their sum. A
        // row without one would divide by zero here, so callers have to pass a list with the full
        // diagonal.
        if (e.column == i) diagonal += wide(e.value);
      }
    x[i] += omega * left / diagonal;
  }
  // One symmetric step: scale by alpha, sweep down, sweep up. Both sweeps work in place, so a row
  // sees the new values of the rows before it in the sweep. Only the first n elements are scaled
  // and relaxed; x may be longer, and what lies behind is read as it stands.
  static Vector smoothed(const std::vector<Entry>& a, T alpha, const Array<T>& b, const Array<T>& x,
                         int64_t n) {
    const Vector right = vector(b);
    Vector y = vector(x);
    for (int64_t i = 0; i < n; ++i) y[i] *= wide(alpha);
    for (int64_t i = 0; i < n; ++i) relax(a, i, 1, right, y);
    // The decrement is in the condition, so the sweep visits n - 1 down to 0 and needs a signed
    // counter to stop.
    for (int64_t i = n; --i >= 0;) relax(a, i, 1, right, y);
    return y;
  }
  static Vector vector(const Array<T>& x) {
    Vector all;
    for (int64_t i = 0; i < x.size(); ++i) all.push_back(wide(x[i]));
    return all;
  }
  // The error is measured against 1 + |want|, so results near zero do not demand an impossible
  // relative precision. `want` must have at least as many elements as `got`. A failed ASSERT
  // leaves this helper only; the calling test goes on.
  static void expect(const Array<T>& got, const Vector& want, const std::string& what) {
    for (int64_t i = 0; i < got.size(); ++i)
      ASSERT_LT(distance(got[i], want[i], 1 + std::abs(want[i])), 30) << what << ", row " << i;
  }

  using SparseProduct<Types>::random;
};
TYPED_TEST_SUITE(Smoother, Types);

// The base of a typed test depends on the type parameter, so its types are not found by themselves
// and have to be named in each body.
#define TYPES                        \
  using T = typename TestFixture::T; \
  using Int = typename TestFixture::Int;

template <class T, class Int>
using Symgs = int32_t(QEL_SPARSE_SYMGS_DEF(T, Int));
template <class T, class Int>
using SymgsMv = int32_t(QEL_SPARSE_SYMGS_MV_DEF(T, Int));

// Either triangle of a matrix, or all of it, gives the same step. What does not count is NaN.
TYPED_TEST(Smoother, gauss_seidel_takes_one_triangle) {
  TYPES
  auto* const smooth = this->template kernel<Symgs<T, Int>>("csr__g_n_symgs_def");
  auto* const multiply = this->template kernel<SymgsMv<T, Int>>("csr__g_n_symgs_mv_def");
  for (const int64_t n : {1, 2, 45})
    for (const T alpha : {T{}, T{1}, this->some})
      for (const SparseFill fill : {SparseFill::lower, SparseFill::upper, SparseFill::full}) {
        // The sizes 1, 2 and 45 give base 1, 0 and 1, so both ways to count indices are run
        // without another loop.
        const int base = n % 2;
        // The matrix has to be truly symmetric: the expected step uses all its entries, while the
        // routine may use just one triangle and has to infer the other.
        const auto whole_matrix = this->system(n, 12, true);
        // Row 0 begins with a NaN on its diagonal and gets the proper element further on. If the
        // routine took the first one, or the sum of both, the NaN would spread into x.
        std::vector<Entry<T>> stored{{0, 0, poison<T>()}};  // another diagonal element comes later
        for (Entry<T> e : whole_matrix) {
          // `full` shares the branch of `upper`: for both, the entries left of the diagonal are
          // NaN. So a full matrix is expected to be served from its upper triangle alone.
          if (fill == SparseFill::lower ? e.column > e.row : e.column < e.row)
            e.value = poison<T>();
          stored.push_back(e);
        }
        const typename TestFixture::Stored a(n, base, base, stored, 2);
        const Array<T> b(n, this->random), start(n, this->random);
        const SparseMatrixDescriptor matrix{symmetric, fill};
        // Nobody has to set x where nothing of it counts.
        Array<T> x = is_zero(alpha) ? Array<T>(n, poison<T>()) : start, again = x, y(n);
        EXPECT_EQ(smooth(n, base, a.val.data(), a.begin.data(), a.end.data(), a.indx.data(), alpha,
                         b.data(), x.data(), &matrix),
                  0);
        const std::string name =
            testing::PrintToString(n) + " rows, fill " + testing::PrintToString(int(fill));
        // The model starts from `start` even where x was handed over as NaN. With alpha 0 the
        // start is multiplied away, so both describe the same step.
        this->expect(x, this->smoothed(whole_matrix, alpha, b, start, n), name);
        // The second routine starts from `again`, a copy of x taken before the first call. It must
        // arrive at the same x to the last bit and also deliver the product of the matrix with
        // that new x.
        EXPECT_EQ(multiply(n, base, a.val.data(), a.begin.data(), a.end.data(), a.indx.data(),
                           alpha, b.data(), again.data(), y.data(), &matrix),
                  0);
        EXPECT_EQ(again, x);
        // The factor of the last argument is 0, so y serves only to fill that place and the
        // expected value is the plain product.
        this->expect_near(this->product(whole_matrix, T{1}, T{}, x, y), y, name);
      }
}

// Row 3 lacks its diagonal, or memory is refused: all vectors stay as they were.
TYPED_TEST(Smoother, gauss_seidel_fails_with_nothing_written) {
  TYPES
  auto* const smooth = this->template kernel<SymgsMv<T, Int>>("csr__g_n_symgs_mv_def");
  for (const SparseFill fill : {SparseFill::lower, SparseFill::upper})
    for (const bool refused : {false, true}) {
      // The sizes are small, as only the status and the untouched vectors matter here.
      auto entries = this->system(6, 3, true);
      if (!refused)
        std::erase_if(entries, [](const Entry<T>& e) { return e.row == 3 && e.column == 3; });
      const typename TestFixture::Stored a(6, 0, 0, entries, 0);
      const Array<T> b(6, this->random), start(6, this->random), none(6);
      const SparseMatrixDescriptor matrix{symmetric, fill};
      Array<T> x = start, y = none;
      // It has to stand after the matrix and the vectors are made, since they allocate as well and
      // would otherwise meet the refusal first. `refused` converts to 1 or 0: the first allocation
      // fails, or none does.
      const RefuseAllocation first(refused);
      // Two failures with different results: 2 for refused memory and 3 for the missing diagonal.
      // Both have to be noticed before the first write to x or y, which the comparisons below
      // check.
      EXPECT_EQ(smooth(6, 0, a.val.data(), a.begin.data(), a.end.data(), a.indx.data(), this->some,
                       b.data(), x.data(), y.data(), &matrix),
                refused ? 2 : 3);
      EXPECT_EQ(x, start);
      EXPECT_EQ(y, none);
    }
}

// Rows without their diagonal, as they are and packed, where some columns count from n.
TYPED_TEST(Smoother, lu_steps_on_rows) {
  TYPES
  auto* const plain =
      this->template kernel<int32_t(QEL_SPARSE_LU_ROWS(T, Int))>("csr_lu_smoother_def_ker");
  auto* const packed =
      this->template kernel<int32_t(QEL_SPARSE_LU_PACKED(T, Int))>("csr_lu_smoother_opt_ker");
  for (const int64_t n : {1, 2, 40}) {
    auto entries = this->system(n, 30, false);
    const int64_t m = n + 3;  // columns behind the rows are read only
    for (int64_t r = 0; r < n; r += 3)
      entries.push_back({r, n + r % 3, this->random.template value<T>()});
    // These kernels take the diagonal as an array of its own, so the list is split: diagonal
    // elements go to their row's place and everything else stays in a list.
    Array<T> diagonal(n);
    std::vector<Entry<T>> others, near_first;
    for (const Entry<T>& e : entries)
      e.row == e.column ? void(diagonal[e.row] = e.value) : others.push_back(e);
    // Stable, so the entries of a row keep their random order and the kernels cannot count on
    // ascending columns.
    std::ranges::stable_sort(others, {}, &Entry<T>::row);
    const typename TestFixture::Stored a(n, 0, 0, others, 0);
    // Without gaps the end of a row is the beginning of the next, so n + 1 positions describe all
    // rows.
    Array<Int> begin(n + 1, 0);
    for (int64_t r = 0; r < n; ++r) begin[r + 1] = a.end[r];

    const Array<T> b(n, this->random), start(m, this->random);
    const auto want = this->smoothed(entries, T{1}, b, start, n);
    Array<T> x = start;
    // The rows are called 5 to 5 + n while all arrays start with the first of them. So the range
    // may supply only the number of rows, not an index into the arrays.
    EXPECT_EQ(plain(5, 5 + n, nullptr, diagonal.data(), a.val.data(), begin.data(), a.indx.data(),
                    x.data(), b.data()),
              0);
    this->expect(x, want, "plain");

    // Splits each row in two parts that are packed with different origins. Columns behind the rows
    // have to be far; taking every third column as well makes both parts occur in ordinary rows.
    const auto far = [&](const Entry<T>& e) { return e.column % 3 == 0 || e.column >= n; };
    Array<uint8_t> near_counts(n, 0), far_counts(n, 0);
    Array<int16_t> offsets(others.size());
    Array<T> values(others.size());
    int64_t at = 0;
    // Packed rows have no positions, only counts, so a row's near entries must stand directly
    // before its far ones and the rows must follow each other in order.
    for (int64_t r = 0; r < n; ++r)
      for (const bool behind : {false, true})
        for (const Entry<T>& e : others)
          if (e.row == r && far(e) == behind) {
            ++(behind ? far_counts : near_counts)[r];
            // Near columns count from the row, far ones from n. With n = 40, row 5 stores column 7
            // as 2, column 9 as 9 - 40 = -31 and column 40 as 0, so offsets of both signs occur in
            // both parts.
            offsets[at] = e.column - (behind ? n : r), values[at++] = e.value;
          }
    // The first kernel has changed x, so the second one needs the start again to be held to the
    // same result.
    x = start;
    EXPECT_EQ(packed(n, nullptr, near_counts.data(), far_counts.data(), offsets.data(),
                     values.data(), diagonal.data(), x.data(), b.data()),
              0);
    this->expect(x, want, "packed");
  }
}

// Ones on the diagonal count once, stored or not.
TYPED_TEST(Smoother, relaxes_rows) {
  TYPES
  auto* const relax = this->template kernel<int32_t(QEL_SPARSE_SOR(T, Int))>("csr_seq_fw_sor_def");
  for (const int64_t n : {1, 2, 41})
    for (const T alpha : {T{}, T{1}, this->some})
      for (const char* const diagonal : {"stored", "ones", "none"}) {
        const int base = n % 2;
        // "ones" and "none" both ask for a diagonal of ones; they differ in whether something is
        // stored there.
        const bool unit = *diagonal != 's';
        auto entries = this->system(n, 20, false), stored = entries;
        // With a diagonal of only 1 the other entries are made small too, at most 20 of them at a
        // factor of .02, so the sweep stays well behaved. `entries` keeps the ones, as the model
        // needs an explicit diagonal.
        if (unit)
          for (Entry<T>& e : entries)
            e.value = e.row == e.column ? T{1} : mul(T{Real<T>(.02)}, e.value);
        // Copied again after the scaling, so that the routine gets the same small entries as the
        // model.
        stored = entries;
        if (unit) std::erase_if(stored, [&](const Entry<T>& e) { return e.row == e.column; });
        // A stored diagonal must be ignored when ones are asked for: reading this NaN would show
        // in the first unknown and in those that depend on it.
        if (*diagonal == 'o') stored.push_back({0, 0, poison<T>()});
        const typename TestFixture::Stored a(n, base, base, stored, 2);
        const Array<T> b(n, this->random), start(n, this->random);
        auto want = this->vector(start);
        for (auto& x : want) x *= wide(alpha);
        // A single sweep down with omega .75. In contrast to the symmetric step there is no way
        // back up.
        for (int64_t i = 0; i < n; ++i)
          this->relax(entries, i, wide(this->some), this->vector(b), want);
        Array<T> x = is_zero(alpha) ? Array<T>(n) : start;
        EXPECT_EQ(relax(n, nullptr, alpha, this->some, unit, base, a.begin.data(), a.end.data(),
                        a.indx.data(), a.val.data(), x.data(), b.data()),
                  0);
        this->expect(x, want, diagonal);
      }
}

// ---- one triangle with ones on the diagonal, and columns behind it ----

template <class T, class Int>
struct Upper {
  // A symmetric matrix with ones on its diagonal, in the form the kernels take: the strict upper
  // triangle by rows, and apart from it the entries in columns n to m - 1. `all` writes out the
  // implied ones and the mirrored triangle, so the general model can work on the same matrix.
  int64_t n, m;
  std::vector<Entry<T>> row, behind, all;  // `all` has the whole matrix
  Array<Int> begin, column;
  Array<T> value, outer;
  Array<uint8_t> counts;
  Array<int16_t> offset;

  // The number of entries follows from the row, not from chance, so all remainders after full
  // groups occur in the kernels' loops.
  Upper(int64_t n, int64_t m, int64_t longest, Random& random)
      : n(n), m(m), begin(n + 1, 0), counts(n, 0) {
    const T small{Real<T>(.02)};
    for (int64_t r = 0; r < n; ++r) {
      all.push_back({r, r, T{1}});
      // Row r gets r % (longest + 1) entries directly right of its diagonal, cut off at n. With
      // `longest` 21 and n = 50, row 5 has columns 6 to 10 and row 22 has none.
      for (int64_t c = r + 1; c < std::min(n, r + 1 + r % (longest + 1)); ++c) {
        row.push_back({r, c, mul(small, random.value<T>())});
        all.push_back(row.back());
        // Only the model sees the mirrored entry. The kernels have to derive it from the upper
        // one.
        all.push_back({c, r, row.back().value});
      }
      begin[r + 1] = row.size();
      // Between 0 and 6 entries per row, or none at all if there are no columns behind. The same
      // column may be drawn twice; then both products count.
      for (int64_t i = 0; i < (m > n ? r % 7 : 0); ++i, ++counts[r]) {
        behind.push_back({r, random.integer(n, m - 1), mul(small, random.value<T>())});
        all.push_back(behind.back());
      }
    }
    // The arrays are made only now, since their sizes are known after the last row.
    column = Array<Int>(row.size()), value = Array<T>(row.size());
    offset = Array<int16_t>(behind.size()), outer = Array<T>(behind.size());
    for (size_t i = 0; i < row.size(); ++i) column[i] = row[i].column, value[i] = row[i].value;
    // Offsets count from n, so the first column behind the rows is 0, and the products read x from
    // there on.
    for (size_t i = 0; i < behind.size(); ++i)
      offset[i] = behind[i].column - n, outer[i] = behind[i].value;
  }
};

TYPED_TEST(Smoother, relaxes_and_multiplies_by_an_upper_triangle) {
  TYPES
  auto* const relax =
      this->template kernel<int32_t(QEL_SPARSE_SOR_UPPER(T, Int))>("csr_seq_sym_u_full_fw_sor");
  auto* const multiply =
      this->template kernel<int32_t(QEL_SPARSE_MV_UPPER(T, Int))>("csr_seq_nt_sym_full_u_mv");
  for (const int64_t n : {1, 2, 50})
    for (const int64_t m : {n, n + 9})
      for (const T alpha : {T{}, T{1}, this->some}) {
        const Upper<T, Int> a(n, m, 21, this->random);
        const Array<T> right(n, this->random), start(m, this->random);
        // The relaxation writes to its right side, so it gets a copy and `right` remains for the
        // model.
        Array<T> x = start, b = right;
        // The first n alone are scaled. Without a start the columns behind do not count.
        auto want = this->vector(start), seen = want;
        // `want` is what x has to hold in the end, `seen` is what the sweep reads. They differ for
        // alpha 0: the sweep then takes the columns behind the rows as zero, but x must keep its
        // old values there.
        for (int64_t i = 0; i < m; ++i) {
          if (i < n) want[i] *= wide(alpha);
          seen[i] = is_zero(alpha) ? Wide<T>{} : want[i];
        }
        for (int64_t i = 0; i < n; ++i) {
          this->relax(a.all, i, wide(this->some), this->vector(right), seen);
          want[i] = seen[i];
          // For alpha 0 the first n elements are NaN beforehand, so any read of them before they
          // are set would be visible.
          if (is_zero(alpha)) x[i] = poison<T>();
        }
        EXPECT_EQ(relax(n, m, alpha, this->some, a.begin.data(), a.column.data(), a.value.data(),
                        a.counts.data(), a.offset.data(), a.outer.data(), x.data(), b.data()),
                  0);
        this->expect(x, want, "relaxed");

        // With beta 0 the old y must not matter, so none is supplied.
        const Array<T> before = is_zero(alpha) ? Array<T>(n) : Array<T>(n, this->random);
        Array<T> y = before;
        const T beta = alpha;
        // The matrix is the same, but here the columns behind the rows count for every beta, as
        // the product always has an x to read.
        EXPECT_EQ(multiply(n, m, this->some, beta, a.begin.data(), a.column.data(), a.value.data(),
                           nullptr, a.counts.data(), a.offset.data(), a.outer.data(), start.data(),
                           y.data()),
                  0);
        this->expect_near(this->product(a.all, this->some, beta, start, before), y, "product");
      }
}

// ---- orders, to the last bit ----

// left less the products in groups of four or eight; the rest from its end.
template <class Sum, class T>
Sum subtract_groups(Sum left, const std::vector<std::pair<T, T>>& f, size_t step) {
  // The product is rounded to T before it is widened. Where T is float and Sum is double this
  // matters: the exact product would give other bits.
  const auto product = [&](size_t i) { return Sum(T(f[i].first * f[i].second)); };
  size_t i = 0;
  // For groups of eight, two sets of four are joined first: the later four products are rounded
  // and the earlier ones fused onto them. The sum of the four lanes is formed before it is taken
  // from `left`, lanes 0 and 2 and lanes 1 and 3 first.
  for (; i + step <= f.size(); i += step) {
    Sum p[4];
    for (int k = 0; k < 4; ++k)
      p[k] = step == 4 ? product(i + k)
                       : std::fma(f[i + k].first, f[i + k].second, product(i + k + 4));
    left -= (p[0] + p[2]) + (p[1] + p[3]);
  }
  // Runs from the last element down to i. Ten factors in groups of four leave 9 and then 8. The
  // test comes before the decrement, so the unsigned k stops properly at i = 0 too.
  for (size_t k = f.size(); k-- > i;)
    left = std::same_as<T, Sum> ? std::fma(-f[k].first, f[k].second, left) : left - product(k);
  return left;
}

TYPED_TEST(Smoother, upper_triangle_keeps_its_orders) {
  TYPES
  if constexpr (!Complex<T>) {
    auto* const relax =
        this->template kernel<int32_t(QEL_SPARSE_SOR_UPPER(T, Int))>("csr_seq_sym_u_full_fw_sor");
    auto* const multiply =
        this->template kernel<int32_t(QEL_SPARSE_MV_UPPER(T, Int))>("csr_seq_nt_sym_full_u_mv");
    // Only this pair of types takes the row in groups of eight. Inside this test the name hides
    // the function wide().
    constexpr bool wide = std::same_as<T, double> && sizeof(Int) == 8;
    const int64_t n = 70, m = 80;
    const T alpha = .75, omega = 1.3;
    const Upper<T, Int> a(n, m, 30, this->random);
    const Array<T> start(m, this->random);
    // One loop models both kernels: `want` and `left` follow the relaxation, `sums` the product.
    // They share the right side and the start but do not influence each other.
    Array<T> b(n, this->random), left = b, x = start, want = start, y = b, sums = b;
    // In the product omega plays the part of beta, so the old y is scaled by it before anything is
    // added. Only the first n unknowns are scaled by alpha.
    for (int64_t i = 0; i < n; ++i) want[i] *= alpha, sums[i] *= omega;
    for (int64_t i = 0; i < n; ++i) {
      std::vector<std::pair<T, T>> row, behind, outer;
      // Begins with the start itself, which is the product with the implied 1 on the diagonal.
      T t = start[i];
      for (const Entry<T>& e : a.row)
        if (e.row == i) {
          row.push_back({e.value, want[e.column]});
          t += T(e.value * start[e.column]);
          // The mirrored entry: its product goes to a later row. Since columns are larger than i,
          // sums[i] has received all such parts by the time row i is completed.
          sums[e.column] = std::fma(e.value, T(alpha * start[i]), sums[e.column]);
        }
      // The relaxation subtracts these products and the multiplication adds them. Negated values
      // let both use subtract_groups().
      for (const Entry<T>& e : a.behind)
        if (e.row == i)
          behind.push_back({e.value, start[e.column]}),
              outer.push_back({-e.value, start[e.column]});
      sums[i] = std::fma(alpha, subtract_groups(t, outer, 4), sums[i]);

      using Sum = std::conditional_t<std::same_as<T, float>, double, T>;
      // The columns behind the rows are taken off first and the row itself second. The mirrored
      // parts of earlier rows are already contained in left[i].
      const Sum s = subtract_groups(subtract_groups(Sum(left[i]), behind, 4), row, wide ? 8 : 4);
      // Both branches are omega * s + (1 - omega) * x, yet rounded differently: in single
      // precision the second product is rounded to float and the rest is done in double, otherwise
      // the difference s - x is formed first.
      if constexpr (std::same_as<T, float>)
        want[i] = float(std::fma(double(omega), s, double((1 - omega) * want[i])));
      else
        want[i] = std::fma(omega, s - want[i], want[i]);
      // Passes the new unknown on to the rows below through the mirrored entries. It has to follow
      // the update of want[i], and it is the reason why b is changed by the call.
      for (const Entry<T>& e : a.row)
        if (e.row == i) left[e.column] = std::fma(-e.value, want[i], left[e.column]);
    }
    relax(n, m, alpha, omega, a.begin.data(), a.column.data(), a.value.data(), a.counts.data(),
          a.offset.data(), a.outer.data(), x.data(), b.data());
    EXPECT_EQ(x, want);
    EXPECT_EQ(b, left);
    multiply(n, m, alpha, omega, a.begin.data(), a.column.data(), a.value.data(), nullptr,
             a.counts.data(), a.offset.data(), a.outer.data(), start.data(), y.data());
    EXPECT_EQ(y, sums);
  }
}

// In single precision the 1 between two large products would be lost.
TYPED_TEST(Smoother, upper_triangle_is_summed_in_double_precision) {
  // Row 0 is 0 - (2^30 + 1 - 2^30), so x[0] must be exactly -1. From the end of the row the sum
  // runs 2^30, 2^30 - 1, -1; in float the middle one would round back to 2^30 and leave 0. The
  // other rows are empty, and with m = n nothing behind them is read.
  TYPES
  const T one{1}, big{Real<T>(1 << 30)}, value[] = {big, one, -big};
  const Int begin[] = {0, 3, 3, 3, 3}, column[] = {1, 2, 3};
  T x[] = {one, one, one, one}, b[] = {T{}, one, one, one};
  this->template kernel<int32_t(QEL_SPARSE_SOR_UPPER(T, Int))>("csr_seq_sym_u_full_fw_sor")(
      4, 4, one, one, begin, column, value, nullptr, nullptr, nullptr, x, b);
  EXPECT_TRUE(x[0] == -one);
}

// sum - a * x as the lower triangle takes it: for complex numbers the product is completed from
// separately rounded parts and then subtracted, for real ones it is fused.
template <class T>
T minus(T sum, T a, T x) {
  if constexpr (Complex<T>)
    return {sum.re - (rounded(a.re * x.re) - rounded(a.im * x.im)),
            sum.im - (rounded(a.re * x.im) + rounded(a.im * x.re))};
  else
    return std::fma(-a, x, sum);
}
// sum + a * x with other roundings than minus(): the complex real part is fused onto the sum at
// once, while the imaginary part is finished as a product before the sum joins.
template <class T>
T plus(T sum, T a, T x) {
  if constexpr (Complex<T>)
    return {std::fma(a.re, x.re, sum.re) - rounded(a.im * x.im),
            std::fma(a.im, x.re, rounded(a.re * x.im)) + sum.im};
  else
    return std::fma(a, x, sum);
}
// Complex division by way of the ratio of the smaller to the larger part of d, so no squares are
// formed that could overflow. For (1 + 2i) / (3 + 4i): r is .75, the inverse is 1 / 6.25 = .16,
// and the result is 2.75 * .16 + .5 * .16 i = .44 + .08i.
template <class T>
T ratio(T x, T d) {
  if constexpr (Complex<T>) {
    const bool turned = std::abs(d.im) >= std::abs(d.re);
    const auto large = turned ? d.im : d.re, small = turned ? d.re : d.im, r = small / large,
               inverse = 1 / std::fma(r, small, large);
    if (turned) return {std::fma(x.re, r, x.im) * inverse, std::fma(x.im, r, -x.re) * inverse};
    return {(x.re + rounded(r * x.im)) * inverse, (x.im - rounded(r * x.re)) * inverse};
  } else {
    return x / d;
  }
}

// Three passes over the lower triangle have the bits of five plain ones.
TYPED_TEST(Smoother, gauss_seidel_keeps_the_order_of_a_lower_triangle) {
  TYPES
  if constexpr (!std::same_as<T, ComplexFloat>) {
    const int64_t n = 60;
    // Not symmetric on purpose: the entries above the diagonal are unrelated to those below, and
    // the call announces the lower triangle, so they must not have an effect.
    const auto entries = this->system(n, 20, false);
    const typename TestFixture::Stored a(n, 0, 0, entries, 0);
    const Array<T> b(n, this->random);
    Array<T> x(n, this->random), want = x, sum(n, T{}), diagonal(n);
    // Visits the entries of row i left of the diagonal in the order of the list. The bits depend
    // on that order.
    const auto each = [&](int64_t i, auto take) {
      for (const Entry<T>& e : entries)
        if (e.row == i && e.column < i) take(e.value, e.column);
    };
    for (const Entry<T>& e : entries)
      if (e.row == e.column) diagonal[e.row] = e.value;
    for (int64_t i = 0; i < n; ++i) want[i] = mul(this->some, want[i]);
    // First pass: the mirrored upper triangle times the scaled start. It has to be finished before
    // the sweep down, which overwrites these values.
    for (int64_t i = 0; i < n; ++i)
      each(i, [&](T value, int64_t c) { sum[c] = plus(sum[c], value, want[i]); });
    // Sweep down. sum[i] holds the part of the later unknowns with their old values, and want[c]
    // is already new for every c below i.
    for (int64_t i = 0; i < n; ++i) {
      want[i] = b[i] - sum[i];
      each(i, [&](T value, int64_t c) { want[i] = minus(want[i], value, want[c]); });
      want[i] = ratio(want[i], diagonal[i]);
    }
    // The lower triangle times the result of the sweep down, accumulated from zero with fused().
    // On the way up this part stays fixed.
    for (int64_t i = 0; i < n; ++i) {
      sum[i] = T{};
      each(i, [&](T value, int64_t c) { sum[i] = fused(sum[i], value, want[c]); });
    }
    for (int64_t i = 0; i < n; ++i) want[i] = b[i] - sum[i];
    // Sweep up by columns: once unknown i is final, its mirrored products are taken off the
    // earlier rows, which have not been divided yet.
    for (int64_t i = n; --i >= 0;) {
      want[i] = ratio(want[i], diagonal[i]);
      each(i, [&](T value, int64_t c) { want[c] = minus(want[c], value, want[i]); });
    }
    const SparseMatrixDescriptor matrix{symmetric, SparseFill::lower};
    this->template kernel<Symgs<T, Int>>("csr__g_n_symgs_def")(
        n, 0, a.val.data(), a.begin.data(), a.end.data(), a.indx.data(), this->some, b.data(),
        x.data(), &matrix);
    EXPECT_EQ(x, want);
  }
}

// A row with a large number, 1 and the opposite on both sides of its diagonal: the last 1 is only
// there in the end if the row begins far from the newest unknown.
TYPED_TEST(Smoother, rows_end_with_their_newest_unknown) {
  // 2^60 swallows a 1 in any of the tested precisions, so exact results reveal the order of the
  // sum.
  TYPES
  const T one{1}, big{Real<T>(1ll << 60)};
  const auto check = [&](const Array<T>& x, const std::vector<int>& want) {
    for (int64_t i = 0; i < x.size(); ++i) EXPECT_TRUE(x[i] == T{Real<T>(want[i])}) << i;
  };
  // Row 5 shows what the sweep down made of row 2.
  const std::vector<Entry<T>> lu{{2, 0, -big}, {2, 1, one}, {2, 3, one}, {2, 4, big}, {5, 2, one}};
  // Going down, row 2 has x1 as its newest unknown. Columns 4, 3, 0, 1 give -2^60, still -2^60, 0
  // and at last -1. Taking them as stored would lose both ones and end at 0. Going up, x3 is the
  // newest and comes last in the same way.
  const typename TestFixture::Stored rows(6, 0, 0, lu, 0);
  const Array<T> ones(6, one);
  Array<Int> begin(7, 0);
  for (int64_t r = 0; r < 6; ++r) begin[r + 1] = rows.end[r];
  Array<T> b = ones, x = ones;
  b[2] = b[5] = T{};
  this->template kernel<int32_t(QEL_SPARSE_LU_ROWS(T, Int))>("csr_lu_smoother_def_ker")(
      0, 6, nullptr, ones.data(), rows.val.data(), begin.data(), rows.indx.data(), x.data(),
      b.data());
  // x5 is minus the x2 that the sweep down left, and the sweep up handles row 5 before row 2. So
  // the 1 at the end proves the order down, and the -1 at x2 the order up.
  check(x, {1, 1, -1, 1, 1, 1});

  // The same row with its diagonal stored in the middle. x[2] starts at 0, so the diagonal term
  // cannot disturb the sum.
  std::vector<Entry<T>> sor{{2, 0, -big}, {2, 1, one}, {2, 2, one}, {2, 3, one}, {2, 4, big}};
  for (int64_t r : {0, 1, 3, 4, 5}) sor.push_back({r, r, one});
  const typename TestFixture::Stored whole_rows(6, 0, 0, sor, 0);
  x = ones, x[2] = T{};
  this->template kernel<int32_t(QEL_SPARSE_SOR(T, Int))>("csr_seq_fw_sor_def")(
      6, nullptr, one, one, 0, 0, whole_rows.begin.data(), whole_rows.end.data(),
      whole_rows.indx.data(), whole_rows.val.data(), x.data(), b.data());
  // There is only the sweep down here. Row 5 has no other entries and a right side of 0, so it
  // ends at 0.
  check(x, {1, 1, -1, 1, 1, 0});

  // From a start of 0 the sweep down leaves x0 = 0 and the others 1. Going up, row 0 is summed
  // from its far end: -2^60, 0, -1. In stored order the 1 would be taken first and lost, giving 0.
  const typename TestFixture::Stored upper(
      4, 0, 0,
      {{0, 0, one}, {0, 1, one}, {0, 2, -big}, {0, 3, big}, {1, 1, one}, {2, 2, one}, {3, 3, one}},
      0);
  const SparseMatrixDescriptor matrix{symmetric, SparseFill::upper};
  Array<T> right(4, one), found(4, T{});
  right[0] = T{};
  this->template kernel<Symgs<T, Int>>("csr__g_n_symgs_def")(
      4, 0, upper.val.data(), upper.begin.data(), upper.end.data(), upper.indx.data(), one,
      right.data(), found.data(), &matrix);
  check(found, {-1, 1, 1, 1});
}

// ---- blocks ----

// The blocks of a matrix as they are, and each side in a list.
template <class T, class Int>
struct Sides {
  // The same blocks in two forms: `a` has whole rows with the diagonal, the lists have one side
  // each without it. `inverses` has one block per row and stands in for the inverted diagonal; the
  // sweeps only multiply by it, so random blocks will do.
  Rows<T, Int> a;
  Array<T> inverses;
  struct List {
    std::vector<Int> columns;
    std::vector<T> values;
    Array<Int> counts;
  } lower, upper;
  // lower_at has one more element than there are rows, upper_at exactly one per row, because the
  // upper list is filled backwards.
  std::vector<int64_t> lower_at{0}, upper_at;  // where the blocks of a row begin

  Sides(Int rows, Int size, Int base, Random& random)
      : a(some_rows<T, Int>(rows, rows, size, base, false, random)),
        inverses(int64_t{rows} * size * size, random) {
    // Divided by the size of a block, so products of blocks do not grow with it and one tolerance
    // fits all sizes.
    const auto small = [&](int64_t) { return mul(T{Real<T>(1. / size)}, random.value<T>()); };
    a.value.fill(small), inverses.fill(small);
    for (List* list : {&lower, &upper}) list->counts = Array<Int>(rows, 0);
    upper_at.resize(rows);
    const auto add = [&](List& list, int64_t r, bool before) {
      for (int64_t p = a.start[r] - base; p < a.start[r + 1] - base; ++p) {
        const int64_t c = a.column[p] - base, area = size * size;
        // Skips the diagonal block and those of the other side. `before` selects the columns
        // smaller than the row.
        if (c == r || (c < r) != before) continue;
        // Columns keep the base of the matrix, since the list kernels are given that base too.
        list.columns.push_back(a.column[p]), ++list.counts[r];
        list.values.insert(list.values.end(), &a.value[p * area], &a.value[p * area] + area);
      }
    };
    for (int64_t r = 0; r < rows; ++r)
      add(lower, r, true), lower_at.push_back(lower.columns.size());
    // The upper list begins with the last row, in the order the sweep up needs it. The position is
    // noted before the row's blocks are added. Hence a range of rows starts in the list at
    // upper_at[last - 1].
    for (int64_t r = rows; --r >= 0;) upper_at[r] = upper.columns.size(), add(upper, r, false);
  }
};

// Owns a generated kernel for one block times one vector and releases it at the end of its scope,
// so it must outlive each plan that points to its handle. The blocks are stored by rows while gemm
// expects columns, hence the "T"; beta 0 replaces the target.
template <class T>
struct Generated {
  JitGemmHandle<T>* handle = nullptr;
  explicit Generated(int64_t size) {
    const int64_t one = 1;
    const T alpha{1}, beta{};
    using Create =
        int32_t(JitGemmHandle<T>**, const char*, const char*, const int64_t*, const int64_t*,
                const int64_t*, const T*, const int64_t*, const int64_t*, const T*, const int64_t*);
    find<Create>(std::string("qel_blas_avx2_qel_jit_create_") + letter<T> + "gemm")(
        &handle, "T", "N", &size, &one, &size, &alpha, &size, &size, &beta, &size);
  }
  ~Generated() { find<int32_t(void*)>("qel_blas_avx2_qel_jit_destroy")(handle); }
};

TYPED_TEST(Smoother, lu_steps_on_blocks) {
  TYPES
  constexpr bool real = !Complex<T>;
  using Plan = BlockPlan<Real<T>, Int>;
  using Down = int32_t(QEL_SPARSE_LU_DOWN(T, Int));
  using Up = int32_t(QEL_SPARSE_LU_UP(T, Int));
  using ListDown = std::conditional_t<real, int32_t(QEL_SPARSE_LU_LIST_DOWN(T, Int), const Plan*),
                                      int32_t(QEL_SPARSE_LU_LIST_DOWN(T, Int))>;
  using ListUp = std::conditional_t<real, int32_t(QEL_SPARSE_LU_LIST_UP(T, Int), const Plan*),
                                    int32_t(QEL_SPARSE_LU_LIST_UP(T, Int))>;
  auto* const down = this->template kernel<Down>("bsr_ng_lu_smoother_lower_solve_def");
  auto* const up = this->template kernel<Up>("bsr_ng_lu_smoother_upper_solve_def");
  auto* const list_down = this->template kernel<ListDown>("bsr_ng_fused_lower_solve");
  auto* const list_up = this->template kernel<ListUp>("bsr_ng_fused_upper_solve");
  // Columns from `limit` on do not count in the sweep up, and `cut` splits the rows over two
  // calls.
  const Int rows = 11, limit = 9, cut = 4;
  // With blocks of size 0 there is nothing to do, so no pointer may be followed although the range
  // has rows.
  EXPECT_EQ(down(0, rows, nullptr, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(up(0, rows, rows, nullptr, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), 0);
  for (const Int size : {1, 2, 3, 4, 5, 8, 9, 17}) {
    const Int base = size % 2;
    const Sides<T, Int> s(rows, size, base, this->random);
    const int64_t n = rows * size, area = size * size;
    const Array<T> right(n, this->random), before(n, this->random);
    const std::string name = "blocks of " + std::to_string(size);

    // By the definition: entries of one side, an inverse block for each row.
    auto left = this->vector(right), z = std::vector<Wide<T>>(n), y = this->vector(before);
    // Multiplies the blocks of row r whose columns lie in [low, high) with z, and hands over each
    // product with its row inside the block. Element i of a block is row i / size, column i %
    // size.
    const auto each = [&](int64_t r, int64_t low, int64_t high, auto take) {
      for (int64_t p = s.a.start[r] - base; p < s.a.start[r + 1] - base; ++p)
        for (int64_t i = 0, c = s.a.column[p] - base; i < area && low <= c && c < high; ++i)
          take(i / size, wide(s.a.value[p * area + i]) * z[c * size + i % size]);
    };
    const auto apply = [&](int64_t r, const Wide<T>* from, auto take) {
      for (int64_t i = 0; i < area; ++i)
        take(r * size + i / size, wide(s.inverses[r * area + i]) * from[i % size]);
    };
    // Down: the blocks before the diagonal reduce the right side, then the inverse block gives the
    // unknowns. z starts at zero, so adding sets it.
    for (int64_t r = 0; r < rows; ++r) {
      each(r, 0, r, [&](int64_t i, Wide<T> product) { left[r * size + i] -= product; });
      apply(r, &left[r * size], [&](int64_t i, Wide<T> product) { z[i] += product; });
    }
    const auto found = z;
    // Up: the later unknowns give a correction that the inverse block turns into a change of z,
    // and the finished z is added to y. Rows from limit - 1 on have no columns left and are only
    // added.
    for (int64_t r = rows; --r >= 0;) {
      std::vector<Wide<T>> sum(size);
      each(r, r + 1, limit, [&](int64_t i, Wide<T> product) { sum[i] += product; });
      apply(r, sum.data(), [&](int64_t i, Wide<T> product) { z[i] -= product; });
      for (int64_t i = 0; i < size; ++i) y[r * size + i] += z[r * size + i];
    }

    const auto &values = s.a.value, &inverses = s.inverses;
    const auto& [columns, start] = std::tie(s.a.column, s.a.start);
    Array<T> b = right, x(n), total = before;
    // The second range needs the unknowns of the first, so ranges go upwards here, and the sweep
    // up below takes them in reverse. The range {3, 3} is empty and must change nothing.
    for (const auto& [first, last] : {std::pair<Int, Int>{0, cut}, {cut, rows}, {3, 3}})
      EXPECT_EQ(down(first, last, inverses.data(), size, nullptr, values.data(), start.data(),
                     columns.data(), b.data(), x.data()),
                0);
    this->expect(b, left, name + ", left");
    this->expect(x, found, name + ", down");
    const Array<T> solved = x;
    {
      // The braces end the refusal before the proper calls. The status has to be 2 with x and
      // total untouched.
      const RefuseAllocation all(1);
      EXPECT_EQ(up(0, rows, limit, inverses.data(), size, nullptr, values.data(), start.data(),
                   columns.data(), x.data(), total.data()),
                2);
      EXPECT_TRUE(x == solved && total == before);
    }
    for (const auto& [first, last] : {std::pair<Int, Int>{cut, rows}, {0, cut}})
      EXPECT_EQ(up(first, last, limit, inverses.data(), size, nullptr, values.data(), start.data(),
                   columns.data(), x.data(), total.data()),
                0);
    this->expect(x, z, name + ", up");
    this->expect(total, y, name + ", total");

    // The same from lists, where all columns count.
    Array<T> sum((real ? 2 : 1) * size, T{});
    // Runs both sweeps from the lists. The plan is an optional last argument, as only the real
    // kernels have that parameter.
    const auto lists = [&](const auto*... plan) {
      int32_t status = 0;
      b = right, total = before;
      x = real ? Array<T>(n) : solved;
      for (const auto& [first, last] : {std::pair<Int, Int>{0, cut}, {cut, rows}})
        status |=
            list_down(first, last, inverses.data(), size, nullptr, base,
                      s.lower.values.data() + s.lower_at[first] * area, s.lower.counts.data(),
                      s.lower.columns.data() + s.lower_at[first], b.data(), x.data(), plan...);
      // Leaves before the comparisons, so a refused plan is reported by its status alone.
      if (status) return status;
      this->expect(b, left, name + ", left by list");
      this->expect(x, found, name + ", down by list");
      x = solved;
      // Rows go downwards as in the list. Values and columns are passed from row last - 1 on,
      // while the counts are indexed by the row itself and stay unshifted.
      for (const auto& [first, last] : {std::pair<Int, Int>{cut, rows}, {0, cut}})
        status |= list_up(first, last, inverses.data(), size, nullptr, base,
                          s.upper.values.data() + s.upper_at[last - 1] * area,
                          s.upper.counts.data(), s.upper.columns.data() + s.upper_at[last - 1],
                          x.data(), total.data(), sum.data(), plan...);
      return status;
    };
    // A plan without a kernel must be refused with 5 and nothing written. The call with null
    // pointers shows that this is decided before any data is read.
    if constexpr (real) {
      const Generated<T> product(size);
      const Plan plan{{}, product.handle}, none{};
      EXPECT_EQ(lists(&none), 5);
      EXPECT_TRUE(b == right && x == Array<T>(n));
      EXPECT_EQ(list_up(0, rows, inverses.data(), size, nullptr, base, nullptr, nullptr, nullptr,
                        nullptr, nullptr, nullptr, &none),
                5);
      EXPECT_EQ(lists(&plan), 0);
    } else {
      EXPECT_EQ(lists(), 0);
    }
    // The lists have no limit on columns, so the expected values come from the block kernel with
    // limit = rows, which was held to the model above.
    Array<T> whole_x = solved, whole_total = before;
    up(0, rows, rows, inverses.data(), size, nullptr, values.data(), start.data(), columns.data(),
       whole_x.data(), whole_total.data());
    this->expect(x, this->vector(whole_x), name + ", up by list");
    this->expect(total, this->vector(whole_total), name + ", total by list");
    // The caller's work space has to come back as zeros in its first `size` elements, ready for
    // the next call.
    for (int64_t i = 0; i < size; ++i) EXPECT_TRUE(is_zero(sum[i]));
  }
}

// ---- through the core library ----

// The neighbours of points in a plane.
template <class Entry>
std::vector<Entry> plane(int64_t side) {
  using T = decltype(Entry::value);
  // Each row has 4.5 on its diagonal and -1 for up to four neighbours, so the diagonal outweighs
  // the rest. A pair is added in both directions when its later point is reached, which leaves the
  // rows out of column order.
  std::vector<Entry> all;
  for (int64_t r = 0; r < side * side; ++r) {
    all.push_back({r, r, T{Real<T>(4.5)}});
    if (r >= side) all.push_back({r, r - side, -T{1}}), all.push_back({r - side, r, -T{1}});
    // The first point of a line has no left neighbour: with side 3, point 3 is tied to 0 but not
    // to 2.
    if (r % side) all.push_back({r, r - 1, -T{1}}), all.push_back({r - 1, r, -T{1}});
  }
  return all;
}

// Ten steps on every road, without a plan and with one; on rows in no order, on ordered ones, and
// on more of them than do without memory.
TYPED_TEST(Smoother, drivers_step_as_defined) {
  TYPES
  using Call = Routines<T, Int>;
  constexpr SparseMatrixDescriptor lower{symmetric, SparseFill::lower, SparseDiag::non_unit},
      full{symmetric, SparseFill::full, SparseDiag::non_unit},
      ones{symmetric, SparseFill::full, SparseDiag::unit},  // what hints for sorv take
      upper{Complex<T> ? symmetric : hermitian, SparseFill::upper, SparseDiag::non_unit};
  for (const int64_t side : {7, 8, 9}) {
    const int64_t n = side * side;
    auto entries = plane<Entry<T>>(side);
    // Sorting the whole list by column puts the entries of each row in ascending order as well.
    if (side > 7) std::ranges::sort(entries, {}, &Entry<T>::column);
    const typename TestFixture::Stored a(n, 1, 1, entries, 2);
    const Array<T> b(n, this->random), start(n, this->random);
    const auto right = this->vector(b);
    // Takes ten steps on one handle, first as created and then after hint and optimize, and
    // follows each with the model. The planned round must repeat the bits of the first, so a plan
    // may change the speed but not the order of sums.
    const auto steps = [&](const std::string& name, bool sor, const auto& hint, const auto& step) {
      SparseMatrixHandle<Int>* handle;
      ASSERT_EQ(Call::create_csr(&handle, 1, n, n, a.begin.data(), a.end.data(), a.indx.data(),
                                 a.val.data()),
                SparseStatus::success);
      Array<T> first;
      for (const bool planned : {false, true}) {
        if (planned) {
          EXPECT_EQ(hint(handle), SparseStatus::success);
          EXPECT_EQ(Call::optimize(handle), SparseStatus::success);
        }
        Array<T> x = start;
        auto want = this->vector(start);
        for (int k = 0; k < 10; ++k) {
          EXPECT_EQ(step(handle, x.data()), SparseStatus::success) << name;
          for (int64_t i = 0; i < n; ++i)
            this->relax(entries, i, sor ? wide(this->some) : 1, right, want);
          // For sor the counter starts at 0 and the loop ends at once; the other smoothers also
          // sweep back up.
          for (int64_t i = sor ? 0 : n; --i >= 0;) this->relax(entries, i, 1, right, want);
        }
        this->expect(x, want, name);
        if (planned) {
          EXPECT_EQ(x, first) << name;
        }
        first = x;
      }
      Call::destroy(handle);
    };
    for (const auto& matrix : {whole, lower, upper, full}) {
      const auto hint = [&](auto* h) { return Call::symgs_hint(h, SparseOp::none, &matrix, 10); };
      steps("symgs", false, hint, [&](auto* h, T* x) {
        return Call::symgs(SparseOp::none, &matrix, h, T{1}, b.data(), x);
      });
      Array<T> y(n);
      steps("symgs_mv", false, hint, [&](auto* h, T* x) {
        return Call::symgs_mv(SparseOp::none, &matrix, h, T{1}, b.data(), x, y.data());
      });
      // A fresh handle without a plan, for what steps() does not cover: other values of alpha, and
      // the product that comes with the step.
      SparseMatrixHandle<Int>* handle;
      Call::create_csr(&handle, 1, n, n, a.begin.data(), a.end.data(), a.indx.data(), a.val.data());
      for (const T alpha : {this->some, T{}}) {
        Array<T> x = is_zero(alpha) ? Array<T>(n, poison<T>()) : start;
        EXPECT_EQ(
            Call::symgs_mv(SparseOp::none, &matrix, handle, alpha, b.data(), x.data(), y.data()),
            SparseStatus::success);
        this->expect(x, this->smoothed(entries, alpha, b, start, n), "scaled");
        this->expect_near(this->product(entries, T{1}, T{}, x, y), y, "A * x");
      }
      Call::destroy(handle);
    }
    steps(
        "lu_smoother", false,
        [](auto* h) {
          // Complex matrices are hinted for the symmetric step instead, and lu_smoother has to get
          // along with that plan.
          return (Complex<T> ? Call::symgs_hint : Call::lu_hint)(h, SparseOp::none, &whole, 10);
        },
        [&](auto* h, T* x) {
          const RefuseAllocation all(h->hints != nullptr, true);  // a plan has what it takes
          return Call::lu_smoother(SparseOp::none, &whole, h, b.data(), x);
        });
    for (const auto& matrix : {whole, full})
      steps(
          "sorv", true, [&](auto* h) { return Call::sorv_hint(110, h, &ones, 10); },
          [&](auto* h, T* x) {
            return Call::sorv(110, &matrix, h, this->some, T{1}, b.data(), x);
          });
  }
}

// A diagonal element that stands twice is the sum of both, wherever they stand.
TEST(Smoothers, add_up_the_diagonal) {
  const int32_t ptr[] = {0, 3, 5}, column[] = {0, 1, 0, 1, 0};
  // Row 0 holds 1 and 3 on its diagonal with another entry between them, so it counts as 4. Down:
  // x0 = 3 / 4 = .75 and x1 = (3 - .75) / 4 = .5625; up: x0 = (3 - .5625) / 4. All of these are
  // exact in binary, so they can be compared for equality. With alpha 0, x needs no start.
  const double twice[] = {1, 1, 3, 4, 1}, b[] = {3, 3};
  SparseMatrixHandle<int32_t>* a;
  qel_sparse_d_create_csr_i4_avx2(&a, 0, 2, 2, ptr, ptr + 1, column, twice);
  double x[2];
  EXPECT_EQ(qel_sparse_d_symgs_i4(SparseOp::none, &whole, a, 0, b, x), SparseStatus::success);
  EXPECT_EQ(x[1], (3 - 0.75) / 4);
  EXPECT_EQ(x[0], (3 - x[1]) / 4);
  qel_sparse_destroy_i4_avx2(a);
}

// Blocks that are multiples of one keep to its multiples of a vector: where they are multiplied by
// single steps go, blocks go.
TYPED_TEST(Smoother, drivers_step_on_blocks) {
  TYPES
  using Call = Routines<T, Int>;
  const int64_t n = 25, size = 3;
  const T one[3][3] = {{T{3}, T{1}, T{}}, {T{-1}, T{2}, T{1}}, {T{2}, T{}, T{4}}};
  // `image` is the block `one` times `along`: 3 - 2 = 1, -1 - 4 + 3 = -2 and 2 + 12 = 14. With the
  // right side along `image` and the start along `along`, each step on blocks is the step on
  // single numbers times `along`.
  const T along[3] = {T{1}, T{-2}, T{3}}, image[3] = {T{1}, T{-2}, T{14}};
  const auto entries = plane<Entry<T>>(5);
  const Array<T> single(n, this->random), begins(n, this->random);
  Array<T> b(n * size), start(n * size);
  for (int64_t i = 0; i < n * size; ++i) {
    b[i] = mul(single[i / size], image[i % size]);
    start[i] = mul(begins[i / size], along[i % size]);
  }
  const auto want = this->smoothed(entries, T{1}, single, begins, n);
  for (const MatrixLayout layout : {MatrixLayout::row_major, MatrixLayout::column_major})
    // Rows follow each other, also behind another one, or leave gaps.
    for (const auto& [gap, before] : {std::pair{0, 0}, {0, 1}, {1, 0}}) {
      const typename TestFixture::Stored a(n, 0, 0, entries, gap);
      Array<Int> ptr(n + 1, before);
      // With `before` 1 the positions begin at 1, and the arrays are handed over one block earlier
      // in return, so the same blocks are addressed.
      for (int64_t r = 0; r < n; ++r) ptr[r + 1] = a.end[r] + before;
      Array<T> blocks(a.val.size() * size * size);
      for (int64_t i = 0; i < blocks.size(); ++i) {
        // For size 3, element 14 is in block 1, row 1, column 2. A layout by columns swaps the two
        // indices into `one`.
        const int64_t r = i / size % size, c = i % size;
        blocks[i] =
            mul(a.val[i / size / size], layout == MatrixLayout::row_major ? one[r][c] : one[c][r]);
      }
      SparseMatrixHandle<Int>* handle;
      ASSERT_EQ(Call::create_bsr(&handle, 0, layout, n, n, size, gap ? a.begin.data() : ptr.data(),
                                 gap ? a.end.data() : ptr.data() + 1, a.indx.data() - before,
                                 blocks.data() - before * size * size),
                SparseStatus::success);
      Array<T> first;
      for (const bool planned : {false, true}) {
        // Complex types have no plan for this; their second round simply repeats the first and
        // must give the same bits.
        if (planned && !Complex<T>) {
          EXPECT_EQ(Call::lu_hint(handle, SparseOp::none, &whole, 10), SparseStatus::success);
          EXPECT_EQ(Call::optimize(handle), SparseStatus::success);
          EXPECT_TRUE(handle->hints->plan);
        }
        Array<T> x = start;
        EXPECT_EQ(Call::lu_smoother(SparseOp::none, &whole, handle, b.data(), x.data()),
                  SparseStatus::success);
        for (int64_t i = 0; i < n * size; ++i)
          ASSERT_LT(distance(x[i], want[i / size] * wide(along[i % size]), 3), 100) << i;
        if (planned && !gap) {  // the product takes rows with gaps in another way
          EXPECT_EQ(x, first);
        }
        first = x;
      }
      // Without memory x stays as it was, whichever piece is refused.
      for (int64_t k = 1;; ++k) {
        Array<T> x = start;
        const RefuseAllocation one_piece(k);
        if (Call::lu_smoother(SparseOp::none, &whole, handle, b.data(), x.data()) ==
            SparseStatus::success)
          break;
        EXPECT_EQ(x, start) << k;
      }
      Call::destroy(handle);
    }
}

TEST(Smoothers, refuse_what_they_do_not_serve) {
  using enum SparseStatus;
  const int32_t ptr[] = {0, 2, 3}, column[] = {0, 1, 0};  // row 1 has no diagonal
  // Twelve values because the handle of blocks reads three blocks of 2 x 2; the others use the
  // first three.
  const double values[12] = {2, 1, 1}, b[] = {1, 1};
  SparseMatrixHandle<int32_t>*a, *wide, *pattern, *blocks, *csc, *empty;
  qel_sparse_d_create_csr_i4_avx2(&a, 0, 2, 2, ptr, ptr + 1, column, values);
  // One row and two columns: not square, so there is no diagonal for every unknown.
  qel_sparse_d_create_csr_i4_avx2(&wide, 0, 1, 2, ptr, ptr + 1, column, values);
  qel_sparse_d_create_csr_i4_avx2(&pattern, 0, 2, 2, ptr, ptr + 1, column, nullptr);
  qel_sparse_d_create_csr_i4_avx2(&empty, 0, 2, 2, ptr, ptr + 1, nullptr, nullptr);
  qel_sparse_d_create_csc_i4_avx2(&csc, 0, 2, 2, ptr, ptr + 1, column, values);
  qel_sparse_d_create_bsr_i4_avx2(&blocks, 0, MatrixLayout::row_major, 2, 2, 2, ptr, ptr + 1,
                                  column, values);
  using Fill = SparseFill;
  using Diag = SparseDiag;
  const SparseMatrixDescriptor lower{symmetric, Fill::lower, Diag::non_unit},
      ones{symmetric, Fill::full, Diag::unit}, triangle{triangular, Fill::lower, Diag::non_unit};
  const SparseOp none = SparseOp::none, transpose = SparseOp::transpose,
                 conjugate = SparseOp::conjugate_transpose;
  double x[] = {3, 4}, y[] = {5, 6};
  // One line per call with the status expected of each smoother. Where symgs gives invalid_value
  // for `lower`, the kind of matrix is served and the missing diagonal of row 1 is what fails.
  // With `ones` the diagonal need not be stored, so sorv succeeds on the same matrix.
  const struct {
    SparseOp operation;
    const SparseMatrixDescriptor& matrix;
    SparseMatrixHandle<int32_t>* a;
    SparseStatus symgs, lu, sor;
  } cases[] = {{none, whole, nullptr, null_pointer, null_pointer, null_pointer},
               {none, whole, a, invalid_value, invalid_value, invalid_value},
               {none, whole, wide, invalid_value, invalid_value, invalid_value},
               {none, whole, pattern, not_supported, not_supported, not_supported},
               {none, whole, csc, not_supported, not_supported, not_supported},
               {none, whole, blocks, not_supported, invalid_value, not_supported},
               {none, lower, a, invalid_value, not_supported, not_supported},
               {transpose, lower, a, invalid_value, not_supported, not_supported},
               {conjugate, lower, a, not_supported, not_supported, not_supported},
               {transpose, whole, a, not_supported, not_supported, invalid_value},
               {none, ones, a, not_supported, not_supported, success},
               {none, ones, empty, not_supported, not_supported, success},
               {none, whole, empty, invalid_value, invalid_value, invalid_value},
               {none, lower, empty, invalid_value, not_supported, not_supported},
               {none, triangle, a, not_supported, not_supported, not_supported}};
  for (const auto& c : cases) {
    // The position in the table, to tell the cases apart in a message.
    const int64_t number = &c - cases;
    EXPECT_EQ(qel_sparse_d_symgs_i4(c.operation, &c.matrix, c.a, 2, b, x), c.symgs) << number;
    EXPECT_EQ(qel_sparse_d_symgs_mv_i4(c.operation, &c.matrix, c.a, 2, b, x, y), c.symgs) << number;
    EXPECT_EQ(qel_sparse_d_lu_smoother_i4(c.operation, &c.matrix, c.a, b, x), c.lu) << number;
    // None of the cases is a success for symgs or lu, so x and y must hold their values after each
    // of them.
    EXPECT_TRUE(x[0] == 3 && x[1] == 4 && y[0] == 5 && y[1] == 6) << number;
    double relaxed[] = {3, 4};
    EXPECT_EQ(qel_sparse_d_sorv_i4(110, &c.matrix, c.a, 1, 2, b, relaxed), c.sor) << number;
    // x must change exactly when sorv succeeds. For `ones` on `a`, alpha 2 makes 6 and 8 of the
    // start, and row 0 moves to 1 - 8 = -7.
    EXPECT_EQ(relaxed[0] == 3, c.sor != success) << number;
  }
  EXPECT_EQ(qel_sparse_d_symgs_mv_i4(none, &whole, a, 2, b, x, nullptr), null_pointer);
  EXPECT_EQ(qel_sparse_d_sorv_i4(111, &ones, a, 1, 2, b, x), not_supported);
  EXPECT_EQ(qel_sparse_d_sorv_i4(113, &ones, a, 1, 2, b, x), invalid_value);
  for (auto* handle : {a, wide, pattern, csc, blocks, empty}) qel_sparse_destroy_i4_avx2(handle);
}

}  // namespace
}  // namespace qel::test
