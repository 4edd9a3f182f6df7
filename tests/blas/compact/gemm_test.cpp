/*
 * Holds the compact pack, unpack and gemm kernels to results worked out one element at a time.
 * Packing is compared number for number with a batch filled by definition, and unpacking must
 * return the matrices it started from. Products are compared in wider arithmetic within a
 * tolerance, while a separate test uses sums that cancel to pin down the order of additions, which
 * a tolerance would hide.
 */
#include <array>
#include <vector>

#include "tests/blas/compact/batch.hpp"

namespace qel::test {
namespace {

template <class T>
T element(const T& x, int32_t op) {
  // Code 112 transposes without conjugating; callers do the transposing by swapping indices.
  return op == 113 ? conj(x) : x;
}

TYPED_TEST(Compact, PacksAndUnpacks) {
  using T = TypeParam;
  Random random;
  for (const int32_t format : {181, 182, 183})
    for (const int32_t layout : {column_major, row_major})
      for (const int64_t gap : {0, 3})
        for (const auto [m, n, count] : {std::array{1, 1, 1}, {3, 5, 7}, {17, 2, 16}, {4, 4, 33}}) {
          Batch<T> batch(layout, format, m, n, count, gap), packed = batch;
          std::vector<Matrix<T>> matrices, back;
          std::vector<T*> from, to;
          // Matrix is addressed by columns, so a row-major case stores the transpose: m = 3, n = 5
          // becomes 5 rows and 3 columns, read as (j, i) below.
          const int64_t rows = layout == column_major ? m : n, cols = m + n - rows, ld = rows + gap;
          for (int p = 0; p < count; ++p) {
            random.fill(matrices.emplace_back(rows, cols, ld));
            back.emplace_back(rows, cols, ld);
          }
          // Addresses are collected only after both vectors have stopped growing, since growth
          // relocates their elements.
          for (int p = 0; p < count; ++p)
            from.push_back(matrices[p].data()), to.push_back(back[p].data());
          batch.fill([&](int64_t p, int64_t i, int64_t j) {
            // Lanes that pad the last group are expected to hold identity matrices: with 33 floats
            // matrices in 16 lanes, those are the last 15 of 48.
            if (p >= count) return T{static_cast<Real<T>>(i == j)};
            return layout == column_major ? matrices[p](i, j) : matrices[p](j, i);
          });
          pack(packed, from.data(), ld);
          ASSERT_TRUE(packed.a == batch.a) << format << ' ' << layout << ' ' << m << ' ' << n;
          unpack(packed, to.data(), ld);
          for (int p = 0; p < count; ++p) ASSERT_TRUE(back[p].all == matrices[p].all);
        }
}

// Every case has a batch whose last group is not full: it must not be touched.
TYPED_TEST(Compact, MultipliesFullGroups) {
  using T = TypeParam;
  Random random;
  const std::array<T, 3> factors = {T{1}, T{0}, random.value<T>()};
  int turn = 0;
  for (const int32_t format : {0, 181, 182, 183})
    for (const int32_t layout : {column_major, row_major})
      for (const int32_t ta : {111, 112, 113})
        for (const int32_t tb : {111, 112, 113})
          for (const auto [m, n, k] : {std::array{1, 1, 1},
                                       {2, 3, 2},
                                       {5, 4, 9},
                                       {8, 1, 16},
                                       {9, 17, 5},
                                       {3, 2, 70},
                                       {3, 5, 0}}) {
            // With w = 4 the count is 10, and matrices 8 and 9 lie in a third group that is half
            // full. Format 0 has w = 1, so w / 2 is 0 and nothing is left over.
            const int64_t w = lanes<T>(format), full = 2 * w, count = full + w / 2;
            // Nine turns go through the nine pairs of factors. There are seven shapes, which has
            // no common divisor with nine, so over the nine pairs of ta and tb a shape meets each
            // pair of factors once.
            const T alpha = factors[turn % 3], beta = factors[++turn / 3 % 3];
            Batch<T> a(layout, format, ta == 111 ? m : k, ta == 111 ? k : m, count),
                b(layout, format, tb == 111 ? k : n, tb == 111 ? n : k, count),
                c(layout, format, m, n, count);
            a.fill(random), b.fill(random), c.fill(random);
            // With beta zero, c is output only: poison that is read would show up in the result.
            // The copy for comparison has to be taken after this.
            if (is_zero(beta)) c.fill([](auto...) { return poison<T>(); });
            const Batch<T> before = c;
            gemm(ta, tb, k, alpha, a, b, beta, c);
            SCOPED_TRACE(testing::Message() << format << ' ' << layout << ' ' << ta << ' ' << tb
                                            << ' ' << m << ' ' << n << ' ' << k);
            ASSERT_TRUE(intact(c, before, [&](int64_t p, auto...) { return p < full; }));
            for (int64_t p = 0; p < full; ++p)
              for (int64_t i = 0; i < m; ++i)
                for (int64_t j = 0; j < n; ++j) {
                  Wide<T> sum = 0;
                  // With k = 0 the sum stays zero and c is expected to become beta * c.
                  for (int64_t q = 0; q < k; ++q)
                    sum += wide(element(ta == 111 ? a.get(p, i, q) : a.get(p, q, i), ta)) *
                           wide(element(tb == 111 ? b.get(p, q, j) : b.get(p, j, q), tb));
                  sum *= wide(alpha);
                  // Skipped for a zero beta, because the old elements are poison then and even
                  // zero times poison would spoil the sum.
                  if (!is_zero(beta)) sum += wide(beta) * wide(before.get(p, i, j));
                  ASSERT_LE(distance(c.get(p, i, j), sum, 2 * k + 2), 4)
                      << p << ' ' << i << ' ' << j;
                }
          }
}

// One matrix in all lanes: rows that only an exact order of operations tells apart.
template <class T>
T sum_of(int32_t format, std::vector<T> terms, T alpha, T c, int lane = 0) {
  const int64_t k = terms.size(), w = lanes<T>(format);
  Batch<T> a(column_major, format, 1, k, w), b(column_major, format, k, 1, w),
      sum(column_major, format, 1, 1, w);
  // A row of ones times the column of terms, so the result is c + alpha * (terms[0] + terms[1] +
  // ...), rounded in the order in which the kernel adds.
  a.fill([](auto...) { return T{1}; });
  b.fill([&](int64_t, int64_t q, int64_t) { return terms[q]; });
  sum.fill([&](auto...) { return c; });
  gemm(111, 111, k, alpha, a, b, T{1}, sum);
  return sum.get(lane, 0, 0);
}

TEST(CompactGemm, AddsInTheOrderOfTheFormat) {
  // Doubles from 2^53 on are 2 apart, so big + 1 rounds back to big. In turn, seven gives 1 + big
  // = big, then big - big = 0; backwards, big cancels first and the 1 survives. In eight, pairing
  // 0 with 4 cancels big before the 1 is added.
  constexpr double big = 0x1p53;
  // Whole registers take the terms in turn. Narrower ones take eight at a time, 0 with 4, 1 with 5
  // and so on, and the last ones backwards.
  const std::vector<double> seven = {1, big, 0, 0, 0, 0, -big},
                            eight = {big, 1, 0, 0, -big, 0, 0, 0};
  for (const int32_t format : {0, 181}) {
    EXPECT_EQ(sum_of<double>(format, seven, 1, 0), 1);
    EXPECT_EQ(sum_of<double>(format, eight, 1, 0), 1);
  }
  for (const int32_t format : {182, 183}) {
    EXPECT_EQ(sum_of<double>(format, seven, 1, 0), 0);
    EXPECT_EQ(sum_of<double>(format, eight, 1, 0), 0);
  }
  // The two products that alpha * term adds to an imaginary part change places in every other lane.
  const std::vector<ComplexDouble> term = {{1, -big}};
  // The imaginary part starts at big and receives 1 * -big and 1 * 1. Lane 0 takes -big first and
  // ends at 1; lane 1 takes the 1 first, loses it and ends at 0.
  EXPECT_EQ(sum_of<ComplexDouble>(182, term, {1, 1}, {0, big}, 0).im, 1);
  EXPECT_EQ(sum_of<ComplexDouble>(182, term, {1, 1}, {0, big}, 1).im, 0);
}

}  // namespace
}  // namespace qel::test
