// The last bits of the compact routines are part of their contract; the models state them.

#include "tests/lapack/compact.hpp"
#include "tests/lapack/compact_models.hpp"

namespace qel::test {
namespace {

template <class T>
Dense<T> matrix_of(const Batch<T>& batch, int64_t lane) {
  Dense<T> a(batch.rows, batch.cols);
  for (int64_t i = 0; i < a.rows; ++i)
    for (int64_t j = 0; j < a.cols; ++j) a(i, j) = batch.get(lane, i, j);
  return a;
}

// Calls test(batch, fill) for square matrices in all formats, layouts and some orders. The elements
// on the diagonal are large enough for every factorisation.
template <class T, class Test>
void in_all_formats(const Test& test) {
  Random random;
  const auto fill = [&](Batch<T>& batch) -> Batch<T>& {
    return batch.fill([&](int64_t, int64_t i, int64_t j) {
      return random.value<T>() + T{Real<T>(i == j ? 30 : 0)};
    });
  };
  for (const int32_t format : {181, 182, 183})
    for (const int32_t layout : {column_major, row_major})
      for (const int n : {1, 2, 3, 4, 5, 6, 9, 18}) {
        SCOPED_TRACE(testing::Message() << format << ' ' << layout << ' ' << n);
        Batch<T> batch(layout, format, n, n, lanes<T>(format), 0);
        test(fill(batch), fill);
        if (testing::Test::HasFatalFailure()) return;
      }
}

// Compares every matrix of a batch with model(place, lane).
template <class T, class Model>
void expect_bits(const Batch<T>& batch, const Model& model) {
  for (int64_t lane = 0; lane < batch.w; ++lane) {
    const Place place{batch.format, batch.layout == row_major, lane};
    const Dense<T> expected = model(place, lane);
    for (int64_t i = 0; i < batch.rows; ++i)
      for (int64_t j = 0; j < batch.cols; ++j)
        ASSERT_TRUE(same_bits(batch.get(lane, i, j), expected(i, j)))
            << "lane " << lane << ", element " << i << ' ' << j;
  }
}

template <class T>
class CompactRounding : public testing::Test {};
TYPED_TEST_SUITE(CompactRounding, Precisions);

TYPED_TEST(CompactRounding, Products) {
  using T = TypeParam;
  in_all_formats<T>([](Batch<T>& c, const auto& fill) {
    Batch<T> a = c, b = c;
    for (const int32_t op_a : {111, 112, 113})
      for (const int32_t op_b : {111, 112, 113}) {
        SCOPED_TRACE(testing::Message() << op_a << ' ' << op_b);
        const Batch<T> before = fill(c);
        const T alpha = fill(a).get(0, 0, c.cols - 1);
        gemm(op_a, op_b, c.rows, alpha, a, fill(b), T{1}, c);
        expect_bits(c, [&](Place at, int64_t p) {
          return multiply(at, op_a, op_b, alpha, matrix_of(a, p), matrix_of(b, p),
                          matrix_of(before, p));
        });
      }
  });
}

TYPED_TEST(CompactRounding, Solutions) {
  using T = TypeParam;
  in_all_formats<T>([](Batch<T>& b, const auto& fill) {
    Batch<T> a = b;
    for (const int32_t side : {141, 142})
      for (const int32_t uplo : {121, 122})
        for (const int32_t op : {111, 112, 113})
          for (const int32_t diag : {131, 132}) {
            SCOPED_TRACE(testing::Message() << side << ' ' << uplo << ' ' << op << ' ' << diag);
            const Batch<T> before = fill(b);
            const T alpha = fill(a).get(0, 0, a.cols - 1);
            trsm(side, uplo, op, diag, alpha, a, b);
            expect_bits(b, [&](Place at, int64_t p) {
              return solve(at, side, uplo, op, diag, alpha, matrix_of(a, p), matrix_of(before, p));
            });
          }
  });
}

TYPED_TEST(CompactRounding, LowerAndUpper) {
  using T = TypeParam;
  in_all_formats<T>([](Batch<T>& a, const auto&) {
    const Batch<T> before = a;
    lu(a);
    expect_bits(a, [&](Place at, int64_t p) { return factor_lu(at, matrix_of(before, p)); });
  });
}

TYPED_TEST(CompactRounding, Inverses) {
  using T = TypeParam;
  in_all_formats<T>([](Batch<T>& a, const auto&) {
    const Batch<T> before = a;
    Real<T> work;
    invert(a, &work, 1);
    expect_bits(a, [&](Place at, int64_t p) { return invert_lu(at, matrix_of(before, p)); });
  });
}

TYPED_TEST(CompactRounding, Roots) {
  using T = TypeParam;
  in_all_formats<T>([](const Batch<T>& before, const auto&) {
    for (const int32_t uplo : {121, 122}) {
      SCOPED_TRACE(uplo);
      Batch<T> a = before;
      cholesky(uplo, a);
      expect_bits(
          a, [&](Place at, int64_t p) { return factor_cholesky(at, uplo, matrix_of(before, p)); });
    }
  });
}

TYPED_TEST(CompactRounding, Reflectors) {
  using T = TypeParam;
  in_all_formats<T>([](Batch<T>& a, const auto&) {
    const Batch<T> before = a;
    Batch<T> tau(column_major, a.format, a.rows, 1, a.count, 0);
    Real<T> work;
    qr(a, tau, &work, 1);
    Dense<T> scalars(a.rows, 1);
    const auto factor = [&](Place at, int64_t p) {
      return factor_qr(at, matrix_of(before, p), scalars);
    };
    expect_bits(a, factor);
    expect_bits(tau, [&](Place, int64_t p) {
      factor({a.format, a.layout == row_major, p}, p);
      return scalars;
    });
  });
}

}  // namespace
}  // namespace qel::test
