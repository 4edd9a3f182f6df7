// Every kernel for matrices that are lists of entries, against the matrix that its letters describe
// and against plain loops in the stated order of roundings.

#include <array>
#include <cfenv>

#include "kernel_api/spblas.hpp"
#include "tests/spblas/dense.hpp"
#include "tests/spblas/names.hpp"
#include "tests/support/core.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

// Builds random lists of entries and hands them to kernels that are looked up by name, for
// products with a matrix and for solves. Product and Solve turn a name and entries counted from 0
// into one call, and List makes the three arrays in the base of the name. some_entries puts NaN
// where a kernel must not look, so that a wrong read spreads into the result. Products are
// compared with wide sums or with add_plainly, solves by multiplying the solution back. The
// kernels change a Dense in place, so the tests keep its start, or sums that begin with it, before
// they call.
template <class T, class Int>
struct List {
  Array<T> val;
  Array<Int> row, column;
  List(const std::vector<Entry<T>>& entries, int base)
      : val(entries.size()), row(entries.size()), column(entries.size()) {
    for (size_t i = 0; i < entries.size(); ++i)
      val[i] = entries[i].value, row[i] = entries[i].row + base,
      column[i] = entries[i].column + base;
  }
};

// Products with one vector, or with the columns first to last. What a kernel does not need is null.
struct Product : KernelName {
  // True selects the kernel for columns first to last, false the one for a single vector. The
  // latter takes no beta and adds to y as it stands.
  bool many;
  bool takes_range() const {  // of entries
    // These kernels for one vector can do a part of the list, given by places counted from 1. The
    // others get the number of entries instead and do the whole list in one call. With many
    // columns the range means columns, so the answer is false there.
    return !many && (is_one_of("sha") || (shape() == 'g' && base == 1));
  }
  template <class T, class Int>
  void operator()(Int first, Int last, T alpha, const std::vector<Entry<T>>& entries, Dense<T>& x,
                  Dense<T>& y, T beta = {}) const {
    const List<T, Int> a(entries, base);
    // The diagonal matrix with unit elements is the identity whatever the list holds. Its arrays
    // and their length go in as null, so a kernel that needed them would fail at once.
    const bool none = shape() == 'd' && letters[3] == 'u';
    const Int m = y.rows(), k = x.rows(), nnz = entries.size(), ldb = x.stored.ld,
              ldc = y.stored.ld;
    const T* const val = none ? nullptr : a.val.data();
    const Int* const row = none ? nullptr : a.row.data();
    const Int* const column = none ? nullptr : a.column.data();
    if (many) {
      if (const auto f =
              find<void(QEL_COO_MMOUT_PAR(T, Int))>(export_name<T, Int>("coo", "mmout_par")))
        f(&first, &last, &m, &k, &alpha, val, row, column, none ? nullptr : &nnz, x.stored.data(),
          &ldb, y.stored.data(), &ldc, &beta);
    } else if (shape() == 'd') {
      if (const auto f =
              find<void(QEL_COO_MVOUT_SEQ(T, Int))>(export_name<T, Int>("coo", "mvout_seq")))
        f(&m, nullptr, &alpha, val, row, column, none ? nullptr : &nnz, x.stored.data(),
          y.stored.data());
    } else if (const auto f =
                   find<void(QEL_COO_MVOUT_PAR(T, Int))>(export_name<T, Int>("coo", "mvout_par"))) {
      const bool range = takes_range();
      // Either the range or the number of entries goes in, the other is null. The number of rows
      // is needed for a unit diagonal alone, because that reaches rows that no entry names.
      f(range ? &first : nullptr, range ? &last : nullptr, letters[3] == 'u' ? &m : nullptr,
        nullptr, &alpha, val, row, column, range ? nullptr : &nnz, x.stored.data(),
        y.stored.data());
    }
  }
};

template <class T>
std::vector<std::string> letters_of_products() {
  // Real types get 5 names and 2 kinds of 4 triangles, 13 in all; complex ones 9 names and 5
  // kinds, 29 in all. What is added for complex types conjugates somewhere or is the
  // transpose-like partner of such a kind.
  std::vector<std::string> all{"ng__", "nal_", "nau_", "nd_n", "nd_u"}, triangles{"nt", "ns"};
  if (Complex<T>) {
    all.insert(all.end(), {"sg__", "sal_", "sau_", "sd_n"});
    triangles.insert(triangles.end(), {"st", "ss", "nh"});
  }
  for (const auto& kind : triangles)
    for (const char* triangle : {"ln", "lu", "un", "uu"}) all.push_back(kind + triangle);
  return all;
}

template <class Width>
class CooKernels : public testing::Test {};
TYPED_TEST_SUITE(CooKernels, Widths);

// Some rows in a run, some entries twice; what is not part of the matrix is NaN, and with one
// triangle lies far outside.
template <class T>
std::vector<Entry<T>> some_entries(const KernelName& name, int64_t m, int64_t k, Random& random) {
  std::vector<Entry<T>> entries;
  for (int64_t i = 0; i < 6 * m; ++i) {
    int64_t r = random.integer(0, m - 1), c = random.integer(0, k - 1);
    // Two of three entries stay in the row of the one before, so that i = 3, 4 and 5 share a row.
    if (i % 3 && !entries.empty()) r = entries.back().row;
    // The entry before may have been moved far outside; its followers then go to the last row.
    if (r >= m) r = m - 1;
    // Random places seldom meet the diagonal, so every eleventh entry is put there, or in the last
    // column if the row lies below the square part.
    if (i % 11 == 0) c = std::min(r, k - 1);
    const bool counts = name.counts(r, c);
    // The larger index is moved, which keeps the entry on its side of the diagonal: (2, 5) becomes
    // (2, 1000005) and is still upper. One on the diagonal moves along it. A kernel that read x or
    // wrote y before it checked the triangle would leave the arrays. For a diagonal matrix the
    // entries stay where they are and only their value is NaN.
    if (!counts && name.shape() != 'd') {
      if (r == c)
        r = c += 1000000;
      else
        (r < c ? c : r) += 1000000;
    }
    entries.push_back({r, c, counts ? random.value<T>() : poison<T>()});
  }
  return entries;
}

TYPED_TEST(CooKernels, multiply_by_the_matrix_the_name_describes) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    for (const auto& letters : letters_of_products<T>())
      for (const int base : {0, 1})
        for (const int columns : {0, 1, 3, 37}) {
          const Product product{{letters, base}, columns > 0};
          // A general matrix is not square here, so that exchanged sizes show. The other shapes
          // need as many columns as rows.
          const int64_t n = std::max(columns, 1), m = columns == 3 ? 353 : 43,
                        k = letters[1] == 'g' ? 25 : m;
          const auto entries = some_entries<T>(product, m, k, random);
          Dense<T> x(k, n, base == 1 || columns == 0, random),
              y(m, n, base == 1 || columns == 0, random);
          // The kernels for one vector have no beta, and the expected sums must then begin with y
          // itself.
          const T alpha = random.value<T>(), beta = product.many ? random.value<T>() : T{1};
          // Element (i, j) of the result is at i * n + j. The sums take the old y now, because the
          // calls overwrite it.
          std::vector<Sum<T>> want;
          for (int64_t i = 0; i < m; ++i)
            for (int64_t j = 0; j < n; ++j) want.emplace_back(beta, y(i, j));
          // Ranges hold places or columns. The unit diagonal comes with every call, and so does the
          // whole product where there is no range.
          const Int end = product.many ? columns : entries.size(), half = end / 2;
          const bool parts = product.many || product.takes_range();
          // A column lies in one of the two calls and gets the unit diagonal once. A vector whose
          // entries are split is passed to both calls, and each adds the diagonal: the expected
          // sum has it twice.
          const int calls = parts ? 2 : 1, identities = product.many ? 1 : calls;
          product.elements(0, entries, [&](int64_t i, int64_t l, T value) {
            for (int64_t j = 0; j < n; ++j)
              want[i * n + j].add(wide(alpha) * wide(value) * wide(x(l, j)));
          });
          if (letters[3] == 'u')
            for (int64_t i = 0; i < m; ++i)
              for (int64_t j = 0; j < n; ++j)
                for (int t = 0; t < identities; ++t)
                  want[i * n + j].add(wide(alpha) * wide(x(i, j)));
          // beta scales only the columns of the call, so passing it to both calls does not apply
          // it twice to any column.
          if (parts) product(Int{1}, half, alpha, entries, x, y, beta);
          product(Int(parts ? half + 1 : 1), end, alpha, entries, x, y, beta);
          for (int64_t i = 0; i < m; ++i)
            for (int64_t j = 0; j < n; ++j)
              ASSERT_LE(distance(y(i, j), want[i * n + j]), 8)
                  << letter<T> << base << letters << " row " << i << " column " << j << " of "
                  << columns;
        }
  });
}

// How a term meets alpha: x * (alpha * value), or value * (alpha * x).
template <class T, class Int>
bool scales_elements(const Product& p) {
  // The choice depends on the kernel alone, not on the numbers: on the shape, the width of the
  // indices, the unit diagonal and whether there are many columns. It must match the kernels
  // exactly, since add_plainly is compared bit for bit. Where no case applies, as for general and
  // diagonal matrices, alpha meets the value.
  const bool wide = sizeof(Int) == 8, unit = p.letters[3] == 'u';
  if (p.is_one_of("sh")) return wide;
  if (p.shape() == 'a') return wide && !p.many;
  return p.shape() == 't' && unit && (wide || p.many);
}

// Entry by entry in the order of the list, rounded as stated.
template <class T, class Int>
void add_plainly(const Product& p, T alpha, const std::vector<Entry<T>>& entries, Dense<T>& x,
                 Dense<T>& y) {
  // Both orders of two complex factors give the same product, but they can round differently. The
  // flags below therefore choose which factor comes first, and not only where alpha goes.
  const bool single = std::same_as<T, ComplexFloat>, unit = p.letters[3] == 'u';
  const bool mirrored = p.is_one_of("sha"), elements = scales_elements<T, Int>(p);
  const bool leads =
      single && p.many && !elements && (mirrored || (p.shape() == 'g' && !p.by_columns));
  // The mirrored term can have another order than the stored one: with the shape s and no unit
  // diagonal, the scaled value leads at (r, c) but not at (c, r).
  const bool leads_mirror = leads && (p.shape() == 'a' || unit);
  const auto add = [&](int64_t i, int64_t l, T value, bool factor_leads) {
    for (int64_t j = 0; j < y.columns(); ++j) {
      T& sum = y(i, j);
      const T element = x(l, j);
      if (elements && i != l)
        sum = add_product<true>(sum, value, scaled(element, alpha));
      else if (factor_leads)
        sum = add_product<true>(sum, scaled(value, alpha), element);
      else
        sum = add_product<true>(sum, element, scaled(value, alpha));
    }
  };
  for (const auto& [r, c, stored] : entries) {
    if (!p.counts(r, c)) continue;
    const T value = p.op() == 's' ? conj(stored) : stored;
    // An entry on the diagonal is its own mirror image and must be added once, not once for each
    // side.
    if (mirrored && r == c) {
      const bool exchanged = Complex<T> && !p.many && (single || p.op() == 's');
      for (int64_t j = 0; j < y.columns(); ++j)
        y(r, j) = add_product<true>(y(r, j), x(r, j),
                                    exchanged ? scaled(alpha, value) : scaled(value, alpha));
      continue;
    }
    add(r, c, value, leads);
    if (!mirrored) continue;
    // The other triangle follows at once, before the next entry, as the sums depend on that order.
    // For the shape h a value 2+3i at (r, c) gives 2-3i at (c, r), for the shape a it gives -2-3i.
    add(c, r, p.shape() == 'h' ? conj(value) : p.shape() == 'a' ? -value : value, leads_mirror);
  }
  // The unit diagonal comes after all entries. Added first, it would change the roundings of what
  // follows.
  if (unit)
    for (int64_t i = 0; i < y.rows(); ++i)
      for (int64_t j = 0; j < y.columns(); ++j) y(i, j) = add_scaled(y(i, j), x(i, j), alpha);
}

TYPED_TEST(CooKernels, round_as_stated_in_every_column) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    for (const auto& letters : letters_of_products<T>())
      for (const int base : {0, 1})
        for (const int columns : {0, 37}) {
          const Product product{{letters, base}, columns > 0};
          if (letters[1] == 'd' && letters[3] == 'u') continue;  // free
          const int64_t n = std::max(columns, 1), m = 20;
          const auto entries = some_entries<T>(product, m, m, random);
          // Both results begin with the same random numbers, so that the first addition is rounded
          // as well.
          Dense<T> x(m, n, base == 1 || columns == 0, random),
              got(m, n, base == 1 || columns == 0, random), want = got;
          const T alpha = random.value<T>();
          const Int end = product.many ? columns : entries.size();
          add_plainly<T, Int>(product, alpha, entries, x, want);
          // One call does everything: split entries would bring the unit diagonal twice, while
          // add_plainly adds it once.
          product(Int{1}, end, alpha, entries, x, got, T{1});
          for (int64_t i = 0; i < m; ++i)
            for (int64_t j = 0; j < n; ++j)
              ASSERT_TRUE(got(i, j) == want(i, j)) << letter<T> << base << letters << " row " << i
                                                   << " column " << j << " of " << columns;
        }
  });
}

// B comes by columns, the sums are kept by rows, and the result is handed back by columns.
TYPED_TEST(CooKernels, multiply_in_two_work_arrays) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    for (const auto& [m, k] : {std::pair{401, 13}, {13, 20}}) {
      const KernelName name{"ng__", 1, false};
      auto entries = some_entries<T>(name, m, k, random);
      // 6 * 401 entries are an even number, so one is dropped and 2405 are left. The smaller
      // matrix keeps its 78.
      if (m > k) entries.pop_back();  // an odd number of them
      const List<T, Int> a(entries, 1);
      // Both work arrays have as many rows as the larger of the two sizes. With 13 by 20 the sums
      // have 7 rows that no entry reaches.
      const Int rows = m, depth = k, nnz = entries.size(), first = 3, last = 11,
                most = std::max(m, k);
      Matrix<T> b(k, last, k + 2, random);
      Array<T> sums(most * last, random), work(most * last);
      // The sums are added to, so their start is part of the expected result.
      const Array<T> before = sums;
      const T alpha = random.value<T>();
      if (const auto f = find<void(QEL_COO_MMOUT_WORK_PAR(T, Int))>(
              name.export_name<T, Int>("coo", "mmout_par")))
        f(&first, &last, &rows, &depth, &alpha, a.val.data(), a.row.data(), a.column.data(), &nnz,
          b.data(), &(const Int&)Int(b.ld), nullptr, nullptr, work.data(), sums.data());
      for (int64_t j = 0; j < last; ++j) {
        std::vector<Sum<T>> want;
        for (int64_t i = 0; i < most; ++i) want.emplace_back(T{1}, before[i * last + j]);
        // Columns 1 and 2 lie before the range and get no product.
        if (j >= first - 1)
          for (const auto& [r, c, value] : entries)
            want[r].add(wide(alpha) * wide(value) * wide(b(c, j)));
        for (int64_t i = 0; i < most; ++i) {
          ASSERT_LE(distance(sums[i * last + j], want[i]), 8) << letter<T> << i << ' ' << j;
          // The copy by columns must hold all columns up to the last and all rows, also those that
          // the product left alone.
          ASSERT_TRUE(work[j * most + i] == sums[i * last + j]) << letter<T> << i << ' ' << j;
        }
      }
    }
  });
}

// Columns that lie on one another keep every update.
TEST(CooProducts, add_up_columns_at_one_place) {
  // With a distance of 0 the six columns of the result are one. The matrix is the identity and all
  // elements are 1, so each column adds 1 and the sum is 6. A kernel that loads several columns,
  // adds and then stores them would lose some.
  const int64_t first = 1, last = 6, n = 3, index[] = {1, 2, 3}, ldc = 0;
  const double alpha = 1, beta = 1;
  const std::vector<double> ones(3 * 6, 1);
  double y[3] = {};
  if (const auto f =
          find<void(QEL_COO_MMOUT_PAR(double, int64_t))>("qel_spblas_avx2_dcoo1ng__f__mmout_par"))
    f(&first, &last, &n, &n, &alpha, ones.data(), index, index, &n, ones.data(), &n, y, &ldc,
      &beta);
  for (const double element : y) EXPECT_EQ(element, 6);
}

// Solves in place for one vector, or for the columns first to last.
struct Solve : KernelName {
  // False selects the kernel for one vector, which ignores first and last.
  bool many;
  template <class T, class Int>
  void operator()(Int first, Int last, const std::vector<Entry<T>>& entries, Dense<T>& x) const {
    const List<T, Int> a(entries, base);
    const Int m = x.rows(), nnz = entries.size(), ld = x.stored.ld;
    // A diagonal solve only divides where an entry says so and gets no order; a triangular one has
    // to visit every row.
    const Int* const order = shape() == 'd' ? nullptr : &m;
    if (many) {
      if (const auto f =
              find<void(QEL_COO_SMOUT_PAR(T, Int))>(export_name<T, Int>("coo", "smout_par")))
        f(&first, &last, order, nullptr, nullptr, a.val.data(), a.row.data(), a.column.data(), &nnz,
          x.stored.data(), &ld);
    } else if (const auto f =
                   find<void(QEL_COO_SVOUT_SEQ(T, Int))>(export_name<T, Int>("coo", "svout_seq"))) {
      f(order, nullptr, nullptr, a.val.data(), a.row.data(), a.column.data(), &nnz, nullptr,
        x.stored.data());
    }
  }
};

template <class T>
std::vector<std::string> letters_of_solves(bool many) {
  std::vector<std::string> all{"nd_n"}, kinds{"nt"};
  if (Complex<T>) all.push_back("sd_n");
  // For real numbers the conjugated triangles are tried with many columns only.
  if (Complex<T> || many) kinds.push_back("st");
  for (const auto& kind : kinds)
    for (const char* triangle : {"ln", "lu", "un", "uu"}) all.push_back(kind + triangle);
  return all;
}

// With one diagonal entry a row at the end, whatever `some_entries` put there before.
template <class T>
std::vector<Entry<T>> some_triangle(const Solve& solve, int64_t m, Random& random) {
  auto entries = some_entries<T>(solve, m, m, random);
  // Small elements beside the diagonal and a diagonal moved by 2 keep the solution from growing,
  // so that a narrow bound on the error can hold. NaN stays NaN.
  for (auto& entry : entries) entry.value = scaled(entry.value, T{Real<T>(0.1)});
  // A diagonal solve divides by each diagonal entry it meets, so the earlier ones must go. A
  // triangular solve takes the last one and may keep them as a trap.
  if (solve.shape() == 'd') std::erase_if(entries, [](const auto& e) { return e.row == e.column; });
  // These m entries must stay at the end, since the test finds the valid diagonal by its place.
  // With a unit diagonal they are NaN and must not be read.
  for (int64_t r = 0; r < m; ++r)
    entries.push_back({r, r, solve.letters[3] == 'u' ? poison<T>() : random.value<T>() + T{2}});
  return entries;
}

TYPED_TEST(CooKernels, solve_with_the_matrix_the_name_describes) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    const int64_t m = 40;
    for (const int columns : {0, 1, 3, 37})
      for (const auto& letters : letters_of_solves<T>(columns > 0))
        for (const int base : {0, 1}) {
          const Solve solve{{letters, base}, columns > 0};
          const int64_t n = std::max(columns, 1);
          const auto entries = some_triangle<T>(solve, m, random);
          Dense<T> right(m, n, base == 1 || columns == 0, random), x = right, without = right;
          // Cleared right before the solve, so that a flag found afterwards comes from it, for
          // instance from a division whose result was thrown away.
          std::feclearexcept(FE_ALL_EXCEPT);
          // Of 3 columns the first call solves 1 and the second 2 to 3. One column is left to the
          // second call.
          if (columns > 1) solve(Int{1}, Int(columns / 2), entries, x);
          solve(Int(columns / 2 + 1), Int(columns), entries, x);
          ASSERT_FALSE(std::fetestexcept(FE_DIVBYZERO | FE_INVALID)) << letter<T> << letters;
          // The solution times the matrix must give back the right side, which avoids a second
          // solver to compare with.
          std::vector<Sum<T>> back(m * n);
          const auto add = [&](int64_t i, int64_t l, T value) {
            for (int64_t j = 0; j < n; ++j) back[i * n + j].add(wide(value) * wide(x(l, j)));
          };
          for (size_t e = 0; e < entries.size(); ++e) {
            const auto [r, c, value] = entries[e];
            const bool last = e >= entries.size() - m;  // earlier diagonal entries do not count
            if (solve.counts(r, c) && (r != c || last))
              add(r, c, solve.op() == 's' ? conj(value) : value);
          }
          if (letters[3] == 'u')
            for (int64_t r = 0; r < m; ++r) add(r, r, T{1});
          for (int64_t i = 0; i < m; ++i)
            for (int64_t j = 0; j < n; ++j)
              ASSERT_LE(distance(right(i, j), back[i * n + j]), 16)
                  << letter<T> << base << letters << " row " << i << " column " << j << " of "
                  << columns;

          // Refused memory changes no bit.
          for (const int refused : {1, 2, 3, 4}) {
            Dense<T> again = right;
            {
              // The refusal ends with this block, before anything is compared. One call now does
              // all columns where two did before, so equal bits also show that the split does not
              // matter.
              const RefuseAllocation refuse(refused);
              solve(Int{1}, Int(columns), entries, again);
            }
            for (int64_t i = 0; i < m; ++i)
              for (int64_t j = 0; j < n; ++j)
                ASSERT_TRUE(again(i, j) == x(i, j)) << letter<T> << letters << ' ' << refused;
          }
        }
  });
}

// Whole groups of four entries go to four sums; an upper triangle begins with the last entry.
TYPED_TEST(CooKernels, add_up_solved_rows_in_groups_of_four) {
  using Int = TypeParam;
  // Four sums give 1e16 - 1e16 = 0 and three times 1 + 1 = 2, together 6. Added one after another,
  // the first three ones would vanish in 1e16 and the total would be 3.
  const std::array<double, 8> row{1e16, 1, 1, 1, -1e16, 1, 1, 1};
  for (const int base : {0, 1})
    for (const bool upper : {false, true}) {
      std::vector<Entry<double>> entries;
      // The upper row is written from the back, value and column alike, so that reading it from
      // the last entry meets the numbers in the same order as the lower one.
      for (int64_t i = 0; i < 8; ++i)
        entries.push_back({upper ? 0 : 8, upper ? 8 - i : i, row[upper ? 7 - i : i]});
      Dense<double> x(9, 1, true, 1.0);
      Solve{{upper ? "ntuu" : "ntlu", base}, false}(Int{1}, Int{1}, entries, x);
      EXPECT_EQ(x(upper ? 0 : 8, 0), 1 - 6);
    }
}

// The last of several diagonal entries counts, a missing one is 0; a division takes them in turn.
TYPED_TEST(CooKernels, take_the_diagonal_by_its_rule) {
  using Int = TypeParam;
  const std::vector<Entry<double>> entries{{0, 0, 2}, {0, 0, 4}, {2, 2, 8}};
  Dense<double> x(3, 1, true, 1.0), y = x;
  // Row 0 gives 1 / 4 and row 1, which has no diagonal, 1 / 0. The diagonal solve below divides
  // twice, 1 / 2 / 4 = 0.125, and leaves row 1 as it was.
  Solve{{"ntln", 0}, false}(Int{1}, Int{1}, entries, x);
  EXPECT_EQ(x(0, 0), 0.25);
  EXPECT_EQ(x(1, 0), INFINITY);
  EXPECT_EQ(x(2, 0), 0.125);
  Solve{{"nd_n", 0}, false}(Int{1}, Int{1}, entries, y);
  EXPECT_EQ(y(0, 0), 0.125);
  EXPECT_EQ(y(1, 0), 1);

  // The leading part of a larger matrix.
  constexpr int64_t beyond = 1 << 30;
  Dense<double> z(1, 1, true, 1.0);
  Solve{{"ntln", 0}, false}(Int{1}, Int{1},
                            std::vector<Entry<double>>{{0, 0, 2}, {beyond, beyond, 4}}, z);
  EXPECT_EQ(z(0, 0), 0.5);

  // The quotient is 1, but the squares of the parts overflow or underflow in a plain complex
  // division, and near the ends of the range even sums or reciprocals of the parts do.
  for (const double size : {1e200, 1.7e308, 1e-200, 5e-324}) {
    Dense<ComplexDouble> z(1, 1, true, {size, size});
    Solve{{"ntln", 0}, false}(Int{1}, Int{1},
                              std::vector<Entry<ComplexDouble>>{{0, 0, {size, size}}}, z);
    EXPECT_LE(distance(z(0, 0), {1, 0}, 1), 4) << size;
  }
}

// Without entries only beta and the unit diagonal take effect, without columns nothing does. A zero
// beta of either sign overwrites; NaN in one part is no zero.
TYPED_TEST(CooKernels, take_beta_by_its_rule) {
  using Int = TypeParam;
  using T = ComplexDouble;
  Dense<T> x(2, 2, true, T{1});
  const Product product{{"ntlu", 1}, true};
  for (const T& beta : {T{}, -T{}}) {
    Dense<T> y(2, 2, true);
    product(Int{1}, Int{2}, T{3}, {}, x, y, beta);
    EXPECT_TRUE(y(1, 1) == T{3});
  }
  Dense<T> y(2, 2, true, T{1});
  // The range 2 to 1 is empty, so not even the zero beta may clear y.
  product(Int{2}, Int{1}, T{3}, {}, x, y, T{});
  EXPECT_TRUE(y(1, 1) == T{1});
  // The product with NaN must reach y, which the comparison of an element with itself shows.
  product(Int{1}, Int{2}, T{3}, {}, x, y, T{0, NAN});
  EXPECT_FALSE(y(1, 1) == y(1, 1));
}

}  // namespace
}  // namespace qel::test
