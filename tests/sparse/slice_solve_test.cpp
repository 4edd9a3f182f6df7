// Solves with matrices in slices, to the last bit: each row against a plain model of its sums,
// which takes the solution that the kernel found. What must not be read is NaN.

#include "kernel_api/sparse_slices.hpp"
#include "tests/sparse/products.hpp"
#include "tests/sparse/slices.hpp"

namespace qel::test {
namespace {

// ---- the order of additions ----

// The parts of lead * other leave the sum; the imaginary part is formed first.
template <class T>
T leave(T sum, T lead, T other, bool fuse) {
  // The result is sum - lead * other. Swapping lead and other would round the other product of the
  // imaginary part first and could change the last bit.
  if constexpr (Complex<T>) {
    const auto re = fuse ? std::fma(lead.im, other.im, std::fma(-lead.re, other.re, sum.re))
                         : (sum.re - rounded(lead.re * other.re)) + rounded(lead.im * other.im);
    return {re, sum.im - std::fma(lead.re, other.im, rounded(lead.im * other.re))};
  } else {
    return fuse ? std::fma(-lead, other, sum) : sum - rounded(lead * other);
  }
}

// The entries of a row in its own slice. add(sum, i, fused) takes one of them.
template <class T, class Int, class Add>
T add_row(size_t count, T start, const Add& add) {
  constexpr bool wide = sizeof(Int) == 8, single = std::same_as<T, float>;
  if constexpr (Complex<T>)
    return add_in_lanes(2, count, start, [&](T sum, size_t i) {
      // Only ComplexFloat is fused, and only in whole pairs: of 5 entries, 0 to 3 are fused and 4
      // is not. ComplexDouble is never fused.
      return add(sum, i, sizeof(T) == 8 && i < count / 2 * 2);
    });
  if (!wide && !single)
    return add_in_lanes(8, count, start, [&](T sum, size_t i) { return add(sum, i, false); });
  // With 64-bit indices and 21 entries, whole is 16 and the last five are left for the loop at the
  // end. float with 32-bit indices goes in steps of 4.
  const size_t step = wide ? 8 : 4, whole = count - count % step;
  for (size_t i = 0; i < whole; i += step) {
    if (wide && !single) {  // two groups of four, the second one first
      T sum[4];
      // Each lane starts from zero and takes entry i + 4 + l before i + l; start joins only after
      // the four lanes are added up.
      for (int l = 0; l < 4; ++l) sum[l] = add(add(T{}, i + 4 + l, true), i + l, true);
      start = start + ((sum[0] + sum[2]) + (sum[1] + sum[3]));
    } else {
      // start passes through the lanes of every block, so the blocks are chained and not summed
      // apart.
      start =
          add_in_lanes(step, step, start, [&](T sum, size_t l) { return add(sum, i + l, false); });
    }
  }
  // The rest is taken from the last entry down, fused: for 21 entries and whole 16, that is 20,
  // 19, 18, 17, 16.
  for (size_t i = count; i > whole; --i) start = add(start, i - 1, true);
  return start;
}

// What is left when the columns of a slice are subtracted.
template <class T, class Entries>
T leave_columns(T left, const Entries& all, const Array<T>& solution) {
  const auto value = [&](size_t i) { return all[i].second; };
  const auto other = [&](size_t i) { return solution[all[i].first]; };
  size_t i = 0;
  // Real values go in groups of eight columns, whose products are summed first and leave the row
  // in one subtraction. Of 19 columns, two groups are formed and three are subtracted singly.
  // Complex values are all taken singly.
  if constexpr (!Complex<T>)
    for (; i + 8 <= all.size(); i += 8) {
      T sum = std::fma(value(i), other(i), rounded(value(i + 1) * other(i + 1)));
      for (size_t k = i + 2; k < i + 8; ++k) sum = std::fma(value(k), other(k), sum);
      left -= sum;
    }
  for (; i < all.size(); ++i) {
    const T a = value(i), x = other(i);
    if constexpr (Complex<T>)
      left = {left.re + std::fma(x.im, a.im, -rounded(x.re * a.re)),
              left.im - std::fma(x.im, a.re, rounded(x.re * a.im))};
    else
      left = std::fma(-a, x, left);
  }
  return left;
}

// ---- matrices ----

// A triangle, of which a call before has solved some rows: their x is known. Slices are stored in
// the order in which they are solved.
template <class T, class Int>
struct Triangle {
  using Entry = typename Sliced<T, Int>::Entry;
  struct Row {
    std::vector<Entry> columns, within;
  };
  // x has known more elements than the matrix has rows. Forward they come first and row r is
  // x[known + r]; backward they come last and row r is x[r].
  static constexpr int64_t known = 20, slices = 4;
  const bool backward;
  // With height 8 and last_rows 3 there are 3 * 8 + 3 = 27 rows; last_rows 0 means four full
  // slices, 32 rows. rows and part are initialized from these members, so they must stay declared
  // after them.
  const int64_t height, last_rows, n = (slices - (last_rows > 0)) * height + last_rows;
  std::vector<Row> rows{size_t(n)};  // in the order of the matrix
  Sliced<T, Int> part{height};
  std::vector<Int> applied;
  Array<Int> row_begin{n + 1, 0}, row_column;
  Array<T> row_value;

  Triangle(Random& random, int64_t height, int64_t last_rows, bool backward)
      : backward(backward), height(height), last_rows(last_rows) {
    // A small value in a column that is solved before row r.
    const auto entry = [&](int64_t r) -> Entry {
      // The range is never empty: the row solved first can still draw from the 20 known elements.
      return {backward ? random.integer(r + 1, n + known - 1) : random.integer(0, known + r - 1),
              mul(T{0.125}, random.value<T>())};
    };
    for (int64_t s = 0; s < slices; ++s) {
      const int64_t first = first_row(s), count = rows_of(s);
      // Slice 1 has no columns to subtract, the others up to 19.
      applied.push_back(s == 1 ? 0 : random.integer(0, 19));
      // Forward kernels are told how many columns to apply, so a slice may hold up to two more
      // that must stay unread. Backward kernels get no such count, and every stored column is
      // applied.
      const int64_t unread = backward || ends(s) ? 0 : random.integer(0, 2);
      part.add(applied[s] + unread, [&](int64_t j, int64_t i) {
        if (j >= applied[s] || i >= count) return part.unread();
        // Columns are limited by the row of the slice that is solved first, not by their own row,
        // so they refer only to rows solved before the whole slice. Entries in within may also
        // refer to rows of the same slice.
        rows[first + i].columns.push_back(entry(backward ? first + count - 1 : first));
        return rows[first + i].columns.back();
      });
    }
    for (int64_t r = 0; r < n; ++r) {
      row_begin[r + 1] = row_begin[r] + (r % 5 == 2 ? 0 : random.integer(0, 40));
      for (int64_t i = row_begin[r]; i < row_begin[r + 1]; ++i) rows[r].within.push_back(entry(r));
    }
    row_column = Array<Int>(row_begin[n]), row_value = Array<T>(row_begin[n]);
    int64_t at = 0;
    for (const Row& row : rows)
      for (const Entry& e : row.within) row_column[at] = e.first, row_value[at++] = e.second;
  }
  bool ends(int64_t s) const { return last_rows > 0 && s == (backward ? 0 : slices - 1); }
  int64_t rows_of(int64_t s) const { return ends(s) ? last_rows : height; }
  // Backward, slice 0 holds the last rows of the matrix: for height 8 and 27 rows with last_rows
  // 3, the slices start at rows 24, 16, 8 and 0.
  int64_t first_row(int64_t s) const { return backward ? n - rows_of(0) - s * height : s * height; }
};

// ---- solves ----

template <class Types>
struct SliceSolve : SparseProduct<Types> {};
TYPED_TEST_SUITE(SliceSolve, Types);

TYPED_TEST(SliceSolve, substitutes_row_by_row) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  // Flags left out of the table below are false.
  struct Kernel {
    std::string name;
    bool backward, unit, keeps, corrects;
  };
  const Kernel kernels[] = {
      {"fwd_ker_u", false, true},       {"fwd_ker_n", false, false},
      {"fwd_ker0", false, false, true}, {"fwd_ker1", false, false, true, true},
      {"bwd_ker0_u", true, true},       {"bwd_ker0", true, false},
      {"bwd_ker1", true, false, true}};
  for (const int64_t height : {1, 3, 4, 8, 13})
    for (int64_t last_rows = 0; last_rows <= height; ++last_rows)
      for (const auto& [name, backward, unit, keeps, corrects] : kernels) {
        const Triangle<T, Int> a(this->random, height, last_rows, backward);
        const int64_t n = a.n, first = backward ? 0 : a.known;
        const bool in_place = last_rows % 2;
        Array<T> x(n + a.known, this->random), b(n, this->random), reciprocals(n, this->random),
            sums(n), correction(n, this->random);
        // In place, the right-hand side already lies where the solution goes. Otherwise unsolved
        // elements are poison, so a kernel that reads one too early spoils its result.
        for (int64_t r = 0; r < n; ++r) x[first + r] = in_place ? b[r] : poison<T>();
        const Array<T> corrected = correction;

        // Slice 0 alone, then an empty range, then the other three, which depend on the x that the
        // first call found.
        for (const auto& [from, to] : {std::pair{0, 1}, {1, 1}, {1, 4}}) {
          const int64_t row = a.first_row(from), at = (a.part.begin[from] - 5) * height;
          const auto solve = [&](auto... more) {
            const auto call = [&](auto... list) {
              // The function type is made from the argument types, so the casts to Int and const
              // void* are part of the signature.
              this->template kernel<void(decltype(list)...)>("sv_" + name)(list...);
            };
            // Without from < to, the empty backward call (1, 1) would take slice 0 for its last
            // one and pass last_rows.
            const Int rest = from < to && (a.ends(from) || a.ends(to - 1)) ? last_rows : 0;
            const auto with = [&](auto... applied) {
              call(Int(height), Int(to - from), rest, a.part.column.data() + at,
                   a.part.value.data() + at, a.part.begin.data() + from, applied...,
                   (const void*)nullptr, a.row_begin.data() + row, a.row_column.data(),
                   a.row_value.data(), in_place ? x.data() + first + row : b.data() + row, x.data(),
                   x.data() + first + row, more...);
            };
            backward ? with() : with(a.applied.data() + from);
          };
          T *const kept = sums.data() + row, *const r = reciprocals.data() + row;
          // corrects is asked first because fwd_ker1 has keeps set as well.
          corrects ? solve(kept, correction.data() + row, r)
          : keeps  ? solve(kept, r)
          : unit   ? solve()
                   : solve(r);
        }

        for (int64_t r = 0; r < n; ++r) {
          const auto& [columns, within] = a.rows[r];
          T sum = b[r], left;
          if (backward) {
            // Backward, the products are summed from zero and then taken from b in one step;
            // forward, each leaves b in turn. So sum, which is compared with the kept sums, means
            // something different in each direction.
            sum = {};
            for (const auto& [c, v] : columns) sum = join(sum, x[c], v, true);
            sum = add_row<T, Int>(within.size(), sum, [&](T to, size_t i, bool fuse) {
              return join(to, within[i].second, x[within[i].first], fuse);
            });
            left = b[r] - sum;
          } else {
            sum = leave_columns(sum, columns, x);
            left = sum = add_row<T, Int>(within.size(), sum, [&](T from, size_t i, bool fuse) {
              return leave(from, x[within[i].first], within[i].second, fuse);
            });
          }
          // The correction goes in after sum is set, so the kept sums do not contain it.
          if (corrects) left = left - corrected[r];
          Sum<T> plain(T{1}, b[r]);
          for (const auto* entries : {&columns, &within})
            for (const auto& [c, v] : *entries) plain.add(-wide(v) * wide(x[c]));
          if (corrects) plain.add(-wide(corrected[r]));
          // Holds the model itself to a plain wide sum, so that a wrong model cannot agree
          // unnoticed with a kernel that errs likewise.
          ASSERT_LT(distance(left, plain), 20) << name;
          ASSERT_TRUE(x[first + r] == (unit ? left : mul(left, reciprocals[r])))
              << name << " height " << height << " last " << last_rows << " row " << r;
          ASSERT_TRUE(!keeps || sums[r] == sum) << name;
          // The correction must come back cleared to positive zero; a comparison with == would
          // also accept -0.
          ASSERT_TRUE(!corrects || same_bits(correction[r], T{})) << name;
        }
      }
}

}  // namespace
}  // namespace qel::test
