// Every name of the family, built from its letters and looked up as a caller does, against the
// plain product with the matrix that the letters describe.

#include <array>
#include <string>
#include <vector>

#include "kernel_api/spblas.hpp"
#include "tests/spblas/classic.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

// One call: the letters name the kernel and say what it must do.
template <class T, class Int>
struct Product : KernelName {
  bool by_rows() const { return is_one_of("gt") && !transposed(); }
  bool takes_all() const { return shape() == 'd' || (shape() == 't' && transposed()); }
  bool from_first() const { return letters == "nsun"; }  // x and y begin with the first row
  std::string name() const {
    return export_name<T, Int>("csr", takes_all() ? "mvout_seq" : "mvout_par");
  }

  void operator()(Int first, Int last, T alpha, const Stored<T, Int>& a, const T* x, T* y, T beta,
                  Int k) const {
    const Int m = a.begin.size();
    if (takes_all()) {
      if (const auto f = find<void(QEL_CSR_MVOUT_SEQ(T, Int))>(name()))
        f(&m, &k, &alpha, a.val.data(), a.indx.data(), a.begin.data(), a.end.data(), x, y, &beta);
    } else if (const auto f = find<void(QEL_CSR_MVOUT_PAR(T, Int))>(name())) {
      const Int skipped = from_first() ? first - 1 : 0;
      // What the kernel does not need is null.
      const bool by_average = letters == "ng__" && std::same_as<T, double> && sizeof(Int) == 4;
      k -= skipped;
      f(&first, &last, by_average ? &m : nullptr, by_rows() ? nullptr : &k, &alpha, a.val.data(),
        a.indx.data(), a.begin.data(), a.end.data(), x + skipped, y + skipped, &beta);
    }
  }
};

template <class Width>
class CsrProduct : public testing::Test {};
TYPED_TEST_SUITE(CsrProduct, Widths);

template <class T, class Int, class Check>
void for_all_products(Check check) {
  for (const auto& letters : product_letters<T>())
    for (int base : {0, 1}) check(Product<T, Int>{letters, base});
}
// Rows of 0 to 70 entries in no order, some columns twice, and NaN for what is not in the matrix.
TYPED_TEST(CsrProduct, is_that_of_the_matrix_the_name_describes) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    constexpr int64_t n = 75;
    Array<T> x(n, random), y(n, random);
    const T alpha = random.value<T>(), beta = random.value<T>();
    for_all_products<T, Int>([&](const Product<T, Int>& product) {
      for (const auto [origin, gap, ranges] : {std::array{0, 0, 1}, {1, 2, 3}, {100, 1, 1}}) {
        std::vector<Entry<T>> entries;
        for (int64_t r = 0; r < n; ++r)
          for (int64_t i = r * 31 % 71; i > 0; --i) {
            const int64_t c = random.integer(0, n - 1);
            if (product.counts(r, c))
              entries.push_back({r, c, random.value<T>()});
            else  // only triangular matrices may have columns that do not exist
              entries.push_back({r, product.shape() == 't' ? far(r, c) : c, poison<T>()});
          }
        const Stored<T, Int> a(n, product.base, origin, entries, gap);

        std::vector<Wide<T>> want(n);
        std::vector<long double> size(n);
        const auto add = [&](int64_t i, Wide<T> term) {
          want[i] += term;
          size[i] += std::abs(term);
        };
        for (int64_t i = 0; i < n; ++i) add(i, wide(beta) * wide(y[i]));
        product.elements(n, a.entries, [&](int64_t i, int64_t j, T value) {
          add(i, wide(alpha) * wide(value) * wide(x[j]));
        });

        // Ranges of rows share y or add up in vectors of their own, as the kernel allows.
        Array<T> got = y;
        const int parts = product.takes_all() ? 1 : ranges;
        for (int part = 0; part < parts; ++part) {
          const Int first = n * part / parts + 1, last = n * (part + 1) / parts;
          if (product.by_rows() || part == 0) {
            product(first, last, alpha, a, x.data(), got.data(), beta, n);
          } else {
            Array<T> partial(n, T{});
            product(first, last, alpha, a, x.data(), partial.data(), beta, n);
            for (int64_t i = 0; i < n; ++i) got[i] = got[i] + partial[i];
          }
        }
        for (int64_t i = 0; i < n; ++i)
          ASSERT_LE(distance(got[i], want[i], size[i]), 8)
              << product.name() << " row " << i << " origin " << origin;
      }
    });
  });
}

// A zero beta overwrites without reading, of either sign; NaN in one part is no zero. An empty
// range still scales where a kernel adds at any column, and k bounds the scaling.
TYPED_TEST(CsrProduct, takes_beta_by_its_rule) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    const Array<T> x(3, T{1});
    for_all_products<T, Int>([&](const Product<T, Int>& product) {
      const Stored<T, Int> a(3, product.base, 0, {{0, 0, T{2}}, {1, 1, T{2}}, {2, 2, T{2}}}, 0);
      for (const T& zero : {T{}, -T{}}) {
        Array<T> y(3);
        product(1, 3, T{1}, a, x.data(), y.data(), zero, 3);
        for (const T& element : y) EXPECT_TRUE(element == element) << product.name();
      }
      T nan = poison<T>();
      if constexpr (Complex<T>) nan.re = 0;
      Array<T> y(3, T{1});
      product(1, 3, T{1}, a, x.data(), y.data(), nan, 3);
      for (const T& element : y) EXPECT_FALSE(element == element) << product.name();

      if (product.takes_all()) return;
      Array<T> scaled(3, T{1});
      product(1, 0, T{1}, a, x.data(), scaled.data(), T{3}, 2);
      const T expected = product.by_rows() ? T{1} : T{3};
      EXPECT_TRUE(scaled[0] == expected && scaled[1] == expected && scaled[2] == T{1})
          << product.name();
    });
  });
}

// The last of n + 1 rows holds all n entries, below the diagonal; y of that product.
template <class T>
struct LastRow {
  explicit LastRow(int n, int64_t origin = 0) : values(n, T{}), x(n + 1, T{1}), origin(origin) {
    x[n] = T{};
  }
  template <class Int>
  Array<T> times(const std::string& letters, int base) const {
    const int64_t n = values.size();
    std::vector<Entry<T>> entries;
    for (int64_t i = 0; i < n; ++i) entries.push_back({n, i, values[i]});
    const Stored<T, Int> a(n + 1, base, origin, entries, 0);
    Array<T> y(n + 1);
    Product<T, Int>{letters, base}(n + 1, n + 1, alpha, a, x.data(), y.data(), T{}, n + 1);
    return y;
  }
  std::vector<T> values;
  Array<T> x;
  int64_t origin;
  T alpha{1};
};

// A large number, 1 and the large number's opposite in three places of a row of zeros: the 1 gets
// lost in a partial sum that holds a large number, and stays otherwise.
struct Grouping {
  const char* letters;
  int base, n, large, one, opposite, sum;
  int64_t origin = 0;
};
template <class T, class Int>
void expect_groups(std::initializer_list<Grouping> cases) {
  for (const Grouping& c : cases) {
    LastRow<T> row(c.n, c.origin);
    const auto large = 4 / std::numeric_limits<Real<T>>::epsilon();
    row.values[c.large] = T{large};
    row.values[c.one] = T{1};
    row.values[c.opposite] = T{-large};
    EXPECT_TRUE(row.template times<Int>(c.letters, c.base)[c.n] == T{Real<T>(c.sum)})
        << Product<T, Int>{c.letters, c.base}.name() << ", " << c.n << " entries: " << c.large
        << ' ' << c.one << ' ' << c.opposite;
  }
}

TEST(CsrOrder, groups_the_terms_of_a_general_row) {
  expect_groups<double, int64_t>({{"ng__", 0, 4, 0, 1, 2, 1},
                                  {"ng__", 0, 4, 0, 2, 1, 0},
                                  {"ng__", 0, 3, 0, 1, 2, 0},
                                  {"ng__", 1, 8, 0, 4, 2, 0}});
  expect_groups<float, int64_t>({{"ng__", 0, 16, 0, 4, 8, 1}, {"ng__", 0, 7, 0, 4, 6, 0}});
  expect_groups<float, int32_t>({{"ng__", 0, 16, 0, 4, 8, 1}, {"ng__", 0, 7, 0, 4, 6, 0}});
  expect_groups<ComplexFloat, int64_t>({{"ng__", 0, 8, 0, 2, 4, 1}, {"sg__", 0, 8, 0, 2, 4, 1}});
  expect_groups<ComplexFloat, int32_t>({{"ng__", 0, 8, 0, 2, 4, 0}, {"sg__", 0, 8, 0, 2, 4, 1}});
  expect_groups<ComplexDouble, int64_t>({{"ng__", 0, 8, 0, 2, 4, 1}, {"sg__", 0, 8, 0, 2, 4, 0}});
  expect_groups<ComplexDouble, int32_t>({{"ng__", 0, 8, 0, 2, 4, 0}, {"sg__", 0, 8, 0, 2, 4, 0}});
  // Short rows: block by block, the rest from its end. Long rows, told by the last position as it
  // is stored: lanes, and a sum for the rest.
  expect_groups<double, int32_t>({{"ng__", 0, 8, 0, 4, 1, 1},
                                  {"ng__", 0, 7, 4, 6, 5, 0},
                                  {"ng__", 0, 12, 0, 4, 1, 1},
                                  {"ng__", 0, 12, 0, 4, 1, 0, 1000},
                                  {"ng__", 0, 14, 12, 0, 13, 1, 1000}});
}

TEST(CsrOrder, groups_the_terms_of_a_stored_triangle) {
  expect_groups<double, int64_t>({{"nslu", 0, 16, 0, 4, 8, 1},
                                  {"nslu", 0, 16, 0, 8, 4, 0},
                                  {"nslu", 0, 15, 0, 4, 8, 0},
                                  {"nal_", 1, 16, 0, 4, 8, 1},
                                  {"nslu", 1, 16, 0, 4, 8, 0},
                                  {"nsln", 0, 16, 0, 4, 8, 0}});
  expect_groups<double, int32_t>({{"nslu", 0, 32, 0, 4, 8, 1},
                                  {"nslu", 0, 31, 0, 4, 8, 0},
                                  {"nal_", 0, 8, 0, 4, 2, 1},
                                  {"nal_", 1, 8, 0, 2, 4, 0},
                                  {"nal_", 1, 8, 0, 1, 2, 1}});
  expect_groups<float, int64_t>({{"nslu", 0, 32, 0, 8, 16, 1},
                                 {"nslu", 0, 32, 0, 16, 8, 0},
                                 {"nslu", 0, 16, 0, 1, 8, 1},
                                 {"nslu", 0, 7, 0, 1, 2, 0}});
  expect_groups<float, int32_t>({{"nslu", 0, 32, 0, 8, 16, 0}, {"nslu", 0, 32, 0, 16, 8, 1}});
  for (const char* letters : {"nslu", "csln", "nhlu", "thln", "cal_"}) {
    expect_groups<ComplexFloat, int64_t>(
        {{letters, 0, 16, 0, 4, 8, 1}, {letters, 0, 15, 0, 4, 8, 0}});
    expect_groups<ComplexFloat, int32_t>(
        {{letters, 0, 16, 0, 4, 8, 1}, {letters, 0, 16, 0, 8, 4, 0}});
    expect_groups<ComplexDouble, int64_t>(
        {{letters, 0, 8, 0, 2, 4, 1}, {letters, 0, 7, 0, 2, 4, 0}});
    expect_groups<ComplexDouble, int32_t>(
        {{letters, 0, 8, 0, 2, 4, 0}, {letters, 0, 8, 0, 1, 2, 1}});
  }
}

// (1 + e)(1 - e) = 1 - e * e is rounded to 1 unless it is fused.
template <class T>
constexpr Real<T> e = std::same_as<Real<T>, float> ? 0x1p-13 : 0x1p-28;

TEST(CsrOrder, groups_the_terms_of_a_triangle) {
  expect_groups<double, int64_t>({{"ntln", 0, 16, 0, 4, 8, 1},
                                  {"ntln", 0, 16, 0, 8, 4, 0},
                                  {"ntln", 1, 16, 0, 4, 8, 0},
                                  {"ntlu", 1, 16, 0, 4, 8, 1}});
  expect_groups<double, int32_t>({{"ntln", 0, 16, 0, 4, 8, 0}});
  expect_groups<float, int64_t>({{"ntln", 0, 32, 0, 8, 16, 0}, {"ntln", 0, 32, 0, 1, 8, 1}});
  // Groups behind the rounds go on in the lanes of their sum, or have a round of their own; single
  // terms have a sum of their own, or go on.
  expect_groups<float, int32_t>({{"ntln", 0, 40, 0, 32, 8, 1},
                                 {"ntln", 0, 40, 0, 32, 1, 0},
                                 {"ntln", 1, 40, 0, 32, 1, 1},
                                 {"ntln", 0, 34, 32, 0, 33, 1},
                                 {"ntln", 1, 34, 32, 0, 33, 0}});
  expect_groups<ComplexDouble, int64_t>({{"stln", 0, 16, 0, 4, 8, 0}});
}

// Here all entries of the row lie in the other triangle.
TEST(CsrOrder, reads_no_infinity_where_nothing_counts) {
  const auto check = []<class T>(T) {
    LastRow<T> row(32);
    std::fill_n(row.x.begin(), 32, T{std::numeric_limits<Real<T>>::infinity()});
    for (const char* letters : {"nsuu", "ntuu"})
      EXPECT_TRUE(row.template times<int64_t>(letters, 0)[32] == T{}) << letter<T> << letters;
  };
  for_all_precisions(check);
}

TEST(CsrOrder, fuses_the_terms_of_real_rows_as_stated) {
  const auto fuses = []<class T, class Int>(const char* letters, int base, int n, int next, T,
                                            Int) {
    LastRow<T> row(n);
    row.values[0] = -1;
    row.values[next] = 1 + e<T>;
    row.x[next] = 1 - e<T>;
    return row.template times<Int>(letters, base)[n] != 0;
  };
  EXPECT_TRUE(fuses("ng__", 0, 8, 4, double{}, int64_t{}));
  EXPECT_FALSE(fuses("ng__", 0, 3, 1, double{}, int64_t{}));
  EXPECT_TRUE(fuses("ng__", 0, 16, 8, float{}, int64_t{}));
  EXPECT_FALSE(fuses("ng__", 0, 16, 8, float{}, int32_t{}));
  EXPECT_TRUE(fuses("nslu", 0, 16, 8, float{}, int64_t{}));
  EXPECT_FALSE(fuses("nslu", 0, 16, 8, float{}, int32_t{}));
  EXPECT_TRUE(fuses("nslu", 0, 64, 32, float{}, int32_t{}));
  EXPECT_TRUE(fuses("nsln", 0, 2, 1, float{}, int32_t{}));
}

// Which factor leads a complex product shows in its imaginary part. The value of one entry meets
// x in the row's sum and x of the row in the mirrored or transposed term.
struct Leading {
  const char* letters;
  int base, n, place;
  bool value_leads;
};
template <class T, class Int>
void expect_leading(bool in_sum, std::initializer_list<Leading> cases) {
  for (const Leading& c : cases) {
    const Product<T, Int> product{c.letters, c.base};
    const bool conjugated = product.op() == 'c' || product.op() == 's' ||
                            (product.shape() == 'h' && (product.op() == 't') == in_sum);
    LastRow<T> row(c.n);
    const T value{1 + e<T>, -1};
    row.values[c.place] = conjugated ? conj(value) : value;
    row.x[in_sum ? c.place : c.n] = T{1, 1 - e<T>};
    const T got = row.template times<Int>(c.letters, c.base)[in_sum ? c.n : c.place];
    EXPECT_EQ(got.im, c.value_leads ? -e<T> * e<T> : 0) << product.name() << ' ' << c.n;
  }
}

TEST(CsrOrder, lets_the_stated_factor_lead_in_row_sums) {
  expect_leading<ComplexFloat, int64_t>(true, {{"ng__", 0, 4, 0, true},
                                               {"ng__", 0, 5, 4, false},
                                               {"sg__", 0, 4, 0, false},
                                               {"nsln", 0, 1, 0, true},
                                               {"thln", 1, 1, 0, true},
                                               {"nhln", 0, 16, 0, true},
                                               {"nhln", 0, 1, 0, false},
                                               {"thln", 0, 16, 0, false}});
  expect_leading<ComplexFloat, int32_t>(true, {{"nsln", 0, 1, 0, false}, {"thln", 1, 1, 0, false}});
  expect_leading<ComplexDouble, int64_t>(true, {{"nsln", 0, 1, 0, true},
                                                {"csln", 1, 1, 0, false},
                                                {"thln", 1, 1, 0, false},
                                                {"nal_", 0, 8, 0, true},
                                                {"cal_", 0, 8, 0, false}});
  expect_leading<ComplexDouble, int32_t>(true, {{"nsln", 0, 1, 0, false}});
}

TEST(CsrOrder, lets_the_stated_factor_lead_in_mirrored_and_transposed_terms) {
  expect_leading<ComplexFloat, int64_t>(false, {{"tg__", 0, 1, 0, false},
                                                {"nsln", 0, 1, 0, false},
                                                {"nslu", 0, 1, 0, false},
                                                {"nhlu", 0, 1, 0, false},
                                                {"nhln", 0, 1, 0, true}});
  expect_leading<ComplexFloat, int32_t>(false, {{"nsln", 0, 1, 0, false}, {"nslu", 0, 1, 0, true}});
  expect_leading<ComplexDouble, int64_t>(false, {{"nsln", 0, 1, 0, true}, {"nslu", 0, 1, 0, true}});
}

// The average length of the rows decides how the transposed product takes them.
TEST(CsrOrder, follows_the_average_row_in_transposed_products) {
  expect_leading<ComplexFloat, int64_t>(false, {{"tg__", 0, 5, 4, false},
                                                {"tg__", 0, 7, 0, false},
                                                {"tg__", 0, 7, 6, true},
                                                {"cg__", 1, 29, 28, true},
                                                {"cg__", 1, 30, 0, true},
                                                {"cg__", 1, 30, 29, false}});
}

// In single precision a diagonal entry within a whole block of eight is rounded before it is added.
TEST(CsrOrder, rounds_diagonal_entries_within_blocks) {
  for (const int place : {0, 8}) {
    std::vector<Entry<float>> entries;
    for (int i = 0; i < 9; ++i) entries.push_back({0, i == place ? 0 : i + 1, 1 + e<float>});
    const Stored<float, int64_t> a(1, 0, 0, entries, 0);
    float x = 1 - e<float>, y = -1;
    Product<float, int64_t>{"nd_n", 0}(1, 1, 1, a, &x, &y, 1, 1);
    EXPECT_EQ(y, place == 8 ? -e<float> * e<float> : 0) << place;
  }
}

// A whole call fetches ahead where a few rows do not: the bits are the same.
TEST(LargeCsrProduct, is_that_of_its_parts) {
  constexpr int32_t n = 60000, part = 1000;
  Random random;
  std::vector<int32_t> start{0}, column;
  for (int32_t r = 0; r < n; start.push_back(column.size()), ++r)
    for (int32_t step : {300, 20, 1, 0})
      if (r >= step && (step != 20 || r % 50 != 7)) column.push_back(r - step);
  const Array<double> value(column.size(), random), x(n, random);
  const double one = 1;
  for (const std::string name : {"dcsr0ng__c", "dcsr0nslnc"}) {
    const auto multiply =
        find<void(QEL_CSR_MVOUT_PAR(double, int32_t))>(build<int32_t>() + name + "__mvout_par");
    const auto rows = [&](int32_t first, int32_t last, std::vector<double>& y) {
      multiply(&first, &last, &n, &n, &one, value.data(), column.data(), start.data(),
               start.data() + 1, x.data(), y.data(), &one);
    };
    std::vector<double> whole(n, 1), parts(n, 1);
    rows(1, n, whole);
    for (int32_t r = 0; r < n; r += part) rows(r + 1, r + part, parts);
    EXPECT_EQ(whole, parts) << name;
  }
}

// Two products outside the pattern, on rows of 0, 3, 6 and 9 entries with one column twice.
TYPED_TEST(CsrProduct, without_factors_overwrites_y) {
  using Int = TypeParam;
  const auto multiply =
      find<void(QEL_CSR_GEMVOUT_PAR(double, Int))>(build<Int>() + "dcsr1ng__f__gemvout_par");
  Array<Int> begin(5), indx(18);
  Array<double> val(18), x(9), y(5);
  for (int r = 0, at = 1; r < 5; ++r) begin[r] = at, at += std::array{0, 3, 6, 9, 0}[r];
  for (int i = 0; i < 18; ++i) val[i] = i + 1, indx[i] = i == 7 ? 7 : i % 9 + 1;
  for (int i = 0; i < 9; ++i) x[i] = 10 - i;
  const Int first = 1, last = 4;
  multiply(&first, &last, nullptr, nullptr, nullptr, val.data(), indx.data(), begin.data(), nullptr,
           x.data(), y.data());
  double want[4] = {};
  for (int r = 0; r < 4; ++r)
    for (int i = begin[r] - 1; i < begin[r + 1] - 1; ++i) want[r] += val[i] * x[indx[i] - 1];
  for (int r = 0; r < 4; ++r) EXPECT_EQ(y[r], want[r]) << r;
  EXPECT_TRUE(std::isnan(y[4]));
}

// The diagonal first, last, in the middle and missing; whether it is expected first or last changes
// nothing. Column 2 comes twice in a row, side by side.
TYPED_TEST(CsrProduct, of_a_symmetric_matrix_adds_to_y) {
  using Int = TypeParam;
  const auto add = find<void(QEL_CSRSYMMVS(double, Int))>(build<Int>() + "dcsrsymmvs");
  const std::vector<std::vector<int>> columns{
      {0, 2, 1}, {}, {2}, {0, 3, 1}, {0, 1, 2, 2, 4}, {0, 1, 2, 2, 3, 4, 6, 7, 8, 5}, {}, {}, {}};
  for (Int base : {0, 1}) {
    std::vector<Int> begin{0}, indx;
    std::vector<double> val, x, want;
    for (int i = 0; i < 9; ++i) x.push_back(i + 1), want.push_back(100);
    for (int r = 0; r < 9; ++r) {
      for (int c : columns[r]) {
        indx.push_back(c + base);
        val.push_back(val.size() + 2);
        want[r] += val.back() * x[c];
        if (c != r) want[c] += val.back() * x[r];
      }
      begin.push_back(indx.size());
    }
    for (Int diagonal_last : {0, 1}) {
      std::vector<double> y(9, 100);
      const Int n = 9;
      add(&diagonal_last, &n, val.data(), indx.data(), begin.data(), x.data(), y.data(), nullptr,
          &base);
      EXPECT_EQ(y, want);
    }
  }
}

}  // namespace
}  // namespace qel::test
