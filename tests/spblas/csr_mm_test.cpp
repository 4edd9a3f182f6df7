// Every name of the family against the plain product with the matrix that its letters describe, and
// the orders of the additions.

#include <array>

#include "kernel_api/spblas.hpp"
#include "tests/spblas/classic.hpp"
#include "tests/spblas/dense.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

struct Sizes {
  int64_t m, n, k;
};

template <class T, class Int>
struct Product : KernelName {
  bool takes_all() const { return shape() == 'd'; }
  bool takes_rows() const { return shape() == 'g' && !transposed() && !by_columns; }
  std::string name() const {
    return export_name<T, Int>("csr", takes_all() ? "mmout_seq" : "mmout_par");
  }

  // What the kernel does not need is null.
  void operator()(Int first, Int last, Sizes given, T alpha, const Stored<T, Int>& a, Dense<T>& b,
                  Dense<T>& c, T beta) const {
    const Int m = given.m, n = given.n, k = given.k, ldb = b.stored.ld, ldc = c.stored.ld;
    if (takes_all()) {
      const bool unit = letters[3] == 'u';
      if (const auto f = find<void(QEL_CSR_MMOUT_SEQ(T, Int))>(name()))
        f(&m, &n, nullptr, &alpha, unit ? nullptr : a.val.data(), unit ? nullptr : a.indx.data(),
          unit ? nullptr : a.begin.data(), unit ? nullptr : a.end.data(), b.stored.data(), &ldb,
          c.stored.data(), &ldc, &beta);
    } else if (const auto f = find<void(QEL_CSR_MMOUT_PAR(T, Int))>(name())) {
      f(&first, &last, takes_rows() ? nullptr : &m, takes_rows() ? &n : nullptr,
        transposed() ? &k : nullptr, &alpha, a.val.data(), a.indx.data(), a.begin.data(),
        a.end.data(), b.stored.data(), &ldb, c.stored.data(), &ldc, &beta);
    }
  }
};

template <class Width>
class CsrProducts : public testing::Test {};
TYPED_TEST_SUITE(CsrProducts, Widths);

// check(Product) for all names
template <class Int, class Check>
void for_all_products(Check check) {
  for_all_precisions([&]<class T>(T) {
    for (const auto& letters : product_letters<T>())
      for (int base : {0, 1})
        for (bool by_columns : {false, true}) check(Product<T, Int>{letters, base, by_columns});
  });
}

// Rows of 0 to 19 entries in no order, some columns twice. What is not part of the matrix is NaN,
// and beside the triangle in a column far outside.
template <class T>
std::vector<Entry<T>> random_entries(const KernelName& kernel, int64_t m, int64_t k,
                                     Random& random) {
  std::vector<Entry<T>> entries;
  for (int64_t r = 0; r < m; ++r)
    for (int64_t i = r * 7 % 20; i > 0; --i) {
      const int64_t c = random.integer(0, k - 1);
      if (kernel.counts(r, c))
        entries.push_back({r, c, random.value<T>()});
      else
        entries.push_back({r, far(r, c), poison<T>()});
    }
  return entries;
}

TYPED_TEST(CsrProducts, are_those_of_the_matrix_the_name_describes) {
  using Int = TypeParam;
  for_all_products<Int>([]<class T>(const Product<T, Int>& product) {
    Random random;
    const T alpha = random.value<T>(), beta = random.value<T>();
    for (const int64_t n : {1, 3, std::same_as<T, float> ? 71 : 37}) {
      const int64_t m = n == 3 && product.by_columns && product.base ? 523 : 23,
                    k = product.shape() == 'g' ? 17 : m;
      const int64_t in = product.transposed() ? m : k, out = product.transposed() ? k : m;
      const Stored<T, Int> a(m, product.base, n, random_entries<T>(product, m, k, random), n % 2);
      Dense<T> b(in, n, product.by_columns, random), c(out, n, product.by_columns, random);
      std::vector<Sum<T>> want(out * n);
      for (int64_t r = 0; r < out; ++r)
        for (int64_t j = 0; j < n; ++j) want[r * n + j] = Sum<T>(beta, c(r, j));
      product.elements(m, a.entries, [&](int64_t r, int64_t i, T value) {
        for (int64_t j = 0; j < n; ++j)
          want[r * n + j].add(wide(alpha) * wide(value) * wide(b(i, j)));
      });

      const int64_t range = product.takes_rows() ? m : n, half = range / 2;
      if (!product.takes_all()) product(1, half, {m, n, k}, alpha, a, b, c, beta);
      product(half + 1, range, {m, n, k}, alpha, a, b, c, beta);
      for (int64_t r = 0; r < out; ++r)
        for (int64_t j = 0; j < n; ++j)
          ASSERT_LE(distance(c(r, j), want[r * n + j]), 8)
              << product.name() << " row " << r << " column " << j << " of " << n;
    }
  });
}

// A zero beta overwrites without reading, of either sign; NaN in one part is no zero. An empty
// range and m = 0 leave C as it is, but for the rows that a transposed product scales.
TYPED_TEST(CsrProducts, take_beta_and_empty_ranges_by_their_rules) {
  using Int = TypeParam;
  for_all_products<Int>([]<class T>(const Product<T, Int>& product) {
    constexpr int64_t m = 3, n = 5;
    const Stored<T, Int> a(m, product.base, 0, {{0, 0, T{2}}, {1, 1, T{2}}, {2, 2, T{2}}}, 0);
    Dense<T> b(m, n, product.by_columns, T{1});
    const auto multiplied = [&](Int last, Sizes sizes, T beta, T old) {
      Dense<T> c(m, n, product.by_columns, old);
      product(1, last, sizes, T{1}, a, b, c, beta);
      return c;
    };
    const auto expect = [&](Dense<T> c, auto matches) {
      for (int64_t r = 0; r < m; ++r)
        for (int64_t j = 0; j < n; ++j) EXPECT_TRUE(matches(r, c(r, j))) << product.name();
    };
    const Int range = product.takes_rows() ? m : n;
    const T one{1}, three{3};
    T nan = poison<T>();
    if constexpr (Complex<T>) nan.re = 0;
    for (const T& zero : {T{}, -T{}})
      expect(multiplied(range, {m, n, m}, zero, poison<T>()), [](int, T c) { return c == c; });
    expect(multiplied(range, {m, n, m}, nan, one), [](int, T c) { return !(c == c); });

    const Stored<T, Int> empty(m, product.base, 0, {}, 0);
    // Without entries a diagonal matrix leaves -0 as it is.
    if (std::floating_point<T> && product.letters == "nd_n") {
      Dense<T> c(m, n, product.by_columns, -T{});
      product(1, range, {m, n, m}, one, empty, b, c, one);
      expect(c, [](int, T c) { return same_bits(c, -T{}); });
    }
    // Without entries a transposed one reads nothing of the other.
    if (product.transposed() && product.letters[3] != 'u') {
      Dense<T> nothing(0, n, product.by_columns, one, 0), c(m, n, product.by_columns, one);
      product(1, range, {m, n, m}, one, empty, nothing, c, three);
      expect(c, [=](int, T c) { return c == three; });
    }

    const auto untouched = [=](int, T c) { return c == one; };
    if (!product.takes_all()) expect(multiplied(0, {m, n, 2}, three, one), untouched);
    if (product.transposed())
      expect(multiplied(range, {0, n, 2}, three, one),
             [=](int r, T c) { return c == (r < 2 ? three : one); });
    else if (!product.takes_rows())
      expect(multiplied(range, {0, n, 2}, three, one), untouched);
  });
}

}  // namespace
}  // namespace qel::test
