// The last bits of the compact routines are part of their contract: whoever changes one changes
// what callers get. The models state them, and every element is compared with theirs.

#include <array>

#include "tests/lapack/compact.hpp"
#include "tests/lapack/compact_models.hpp"

namespace qel::test {
namespace {

template <class T>
Dense<T> matrix_of(const Batch<T>& batch, int64_t p) {
  Dense<T> a(batch.rows, batch.cols);
  for (int64_t i = 0; i < a.rows; ++i)
    for (int64_t j = 0; j < a.cols; ++j) a(i, j) = batch.get(p, i, j);
  return a;
}

// A batch of the same kind with matrices of another shape.
template <class T>
Batch<T> shaped(const Batch<T>& like, int64_t rows, int64_t cols) {
  return {like.layout, like.format, rows, cols, like.count};
}

// Calls test(batch, fill) for all formats and layouts, and for shapes that round in ways of their
// own. The diagonal is just large enough for every factorisation, so that last bits matter.
template <class T, class Test>
void in_all_formats(const Test& test) {
  constexpr std::array<int, 2> shapes[]{{1, 1}, {2, 2},   {3, 3}, {4, 4}, {5, 5}, {6, 6},
                                        {9, 9}, {18, 18}, {5, 2}, {2, 5}, {4, 3}, {9, 4}};
  Random random;
  const auto fill = [&](Batch<T>& batch) -> Batch<T>& {
    return batch.fill([&](int64_t, int64_t i, int64_t j) {
      return random.value<T>() + T{Real<T>(i == j ? 2 * batch.cols : 0)};
    });
  };
  for_batches<T>(shapes, 0, [&](Batch<T>& batch) { test(fill(batch), fill); });
}

// Compares every matrix p of a batch with model(place, p).
template <class T, class Model>
void expect_bits(const Batch<T>& batch, const Model& model) {
  for (int64_t p = 0; p < batch.count; ++p) {
    const Place place{batch.format, batch.layout == row_major, p % batch.w};
    const Dense<T> expected = model(place, p);
    for (int64_t i = 0; i < batch.rows; ++i)
      for (int64_t j = 0; j < batch.cols; ++j)
        ASSERT_TRUE(same_bits(batch.get(p, i, j), expected(i, j)))
            << "matrix " << p << ", element " << i << ' ' << j;
  }
}

template <class T>
class CompactRounding : public testing::Test {};
TYPED_TEST_SUITE(CompactRounding, Precisions);

TYPED_TEST(CompactRounding, Products) {
  using T = TypeParam;
  in_all_formats<T>([](Batch<T>& c, const auto& fill) {
    const int64_t m = c.rows, n = c.cols, k = m;
    for (const int32_t op_a : {111, 112, 113})
      for (const int32_t op_b : {111, 112, 113}) {
        SCOPED_TRACE(testing::Message() << op_a << ' ' << op_b);
        Batch<T> a = shaped(c, m, k), b = op_b == 111 ? shaped(c, k, n) : shaped(c, n, k);
        const Batch<T> before = fill(c);
        const T alpha = fill(a).get(0, 0, k - 1), beta = fill(b).get(0, 0, 0);
        gemm(op_a, op_b, k, alpha, a, b, beta, c);
        expect_bits(c, [&](Place at, int64_t p) {
          return multiply(at, op_a, op_b, alpha, matrix_of(a, p), matrix_of(b, p), beta,
                          matrix_of(before, p));
        });
      }
  });
}

TYPED_TEST(CompactRounding, Solutions) {
  using T = TypeParam;
  in_all_formats<T>([](Batch<T>& b, const auto& fill) {
    for (const int32_t side : {141, 142}) {
      const int64_t order = side == 141 ? b.rows : b.cols;
      Batch<T> a = shaped(b, order, order);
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
    if (a.rows != a.cols) return;
    const Batch<T> before = a;
    Real<T> work;
    invert(a, &work, 1);
    expect_bits(a, [&](Place at, int64_t p) { return invert_lu(at, matrix_of(before, p)); });
  });
}

TYPED_TEST(CompactRounding, Roots) {
  using T = TypeParam;
  in_all_formats<T>([](const Batch<T>& before, const auto&) {
    if (before.rows != before.cols) return;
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
    Batch<T> tau(column_major, a.format, std::min(a.rows, a.cols), 1, a.count, 0);
    Real<T> work;
    qr(a, tau, &work, 1);
    Dense<T> scalars(tau.rows, 1);
    const auto factor = [&](Place at, int64_t p) {
      return factor_qr(at, matrix_of(before, p), scalars);
    };
    expect_bits(a, factor);
    expect_bits(tau, [&](Place, int64_t p) {
      factor({a.format, a.layout == row_major, p % a.w}, p);
      return scalars;
    });
  });
}

}  // namespace
}  // namespace qel::test
