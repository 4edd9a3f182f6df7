/*
 * Checks routines that copy, transpose, scale and add matrices, out of place, in place and in
 * batches, against references computed element by element. A Layout turns (i, j) into a position,
 * `element` reads op(X) through it, and `holds` compares the results and demands that all other
 * positions keep their bits. Tests that overwrite an operand keep a copy or a formula of the old
 * values, since the reference needs them after the call. The thread limit and the refusal of
 * memory are state of the core library, so they are set by objects that reset them at the end of
 * their scope, or reset by hand.
 */
#include "kernel_api/trans.hpp"

#include <atomic>
#include <thread>
#include <vector>

#include "core/control.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

// The letter of the precision goes between prefix and name, so omatcopy<ComplexFloat> calls
// qel_trans_avx2_qel_comatcopy.
QEL_ROUTINE(omatcopy, qel_trans_avx2_qel_, omatcopy)
QEL_ROUTINE(omatcopy2, qel_trans_avx2_qel_, omatcopy2)
QEL_ROUTINE(imatcopy, qel_trans_avx2_qel_, imatcopy)
QEL_ROUTINE(omatadd, qel_trans_avx2_qel_, omatadd)
QEL_ROUTINE(omatadd_seq, qel_trans_avx2_qel_, omatadd_seq)
QEL_ROUTINE(imatcopy_batch_strided, qel_trans_avx2_qel_, imatcopy_batch_strided)
QEL_ROUTINE(omatcopy_batch_strided, qel_trans_avx2_qel_, omatcopy_batch_strided)
QEL_ROUTINE(omatadd_batch_strided, qel_trans_avx2_qel_, omatadd_batch_strided)
QEL_ROUTINE(imatcopy_batch, qel_trans_avx2_qel_, imatcopy_batch)
QEL_ROUTINE(omatcopy_batch, qel_trans_avx2_qel_, omatcopy_batch)

// A matrix of a given ordering somewhere in an array.
struct Layout {
  char ordering;
  // `ld` is the distance between lines and `stride` that between neighbours in a line, both in
  // elements.
  size_t rows, cols, ld, stride = 1;
  // Any ordering but 'C' is taken as rows. By columns with ld 9 and stride 2, element (2, 1) is at
  // 1 * 9 + 2 * 2 = 13.
  size_t operator()(size_t i, size_t j) const {
    return ordering == 'C' ? j * ld + i * stride : i * ld + j * stride;
  }
  // Ends with the last element, without the gap behind it, so that an Array of this size has its
  // unmapped page right there. Three rows and five columns with ld 5 take 4 * 5 + 2 + 1 = 23
  // places, not 25. An empty shape is caught first, because rows - 1 would wrap around.
  size_t size() const { return rows && cols ? (*this)(rows - 1, cols - 1) + 1 : 0; }
};
// The gap comes on top of the stretched line: three rows by columns with stride 2 and gap 3 have
// ld 3 * 2 + 3 = 9.
Layout layout(char ordering, size_t rows, size_t cols, size_t gap = 0, size_t stride = 1) {
  return {ordering, rows, cols, (ordering == 'C' ? rows : cols) * stride + gap, stride};
}

// 'R' is not among them: it conjugates without transposing.
bool turns(char letter) { return letter == 'T' || letter == 'C'; }

// op(X) has the element (i, j).
template <class T>
T element(char letter, const Array<T>& x, const Layout& at, size_t i, size_t j) {
  // `at` describes X as it is stored, while i and j count in op(X), so the indices change places
  // for a letter that turns.
  const T value = x[turns(letter) ? at(j, i) : at(i, j)];
  return letter == 'R' || letter == 'C' ? conj(value) : value;
}

// Every result element is `want` to a few roundings, and everything else as it was.
template <class T, class Want>
testing::AssertionResult holds(const Array<T>& got, const Array<T>& before, const Layout& at,
                               Want want) {
  // Marks the positions of results, so that the second loop can tell gaps and everything behind
  // the matrix from them.
  std::vector<bool> written(got.size());
  for (size_t i = 0; i < at.rows; ++i)
    for (size_t j = 0; j < at.cols; ++j) {
      written[at(i, j)] = true;
      // Two units at size 3 allow an error of six epsilon, which suits operands between -1 and 1.
      // A result that was never written is still NaN in a poisoned array; its distance is
      // infinite, and it fails here.
      if (!(distance(got[at(i, j)], want(i, j), 3) <= 2))
        return testing::AssertionFailure() << "element " << i << ',' << j;
    }
  // Compared by bits, since the poison in untouched places is NaN and would not equal itself.
  for (int64_t k = 0; k < got.size(); ++k)
    if (!written[k] && !same_bits(got[k], before[k]))
      return testing::AssertionFailure() << "position " << k << " is no result";
  return testing::AssertionSuccess();
}

template <class T>
class Trans : public testing::Test {
 protected:
  // Made anew with the same seed for each test. Numbers are drawn in the order of the calls, so
  // another order of declarations gives other operands.
  Random random;
  // 1, 0 and something in general.
  std::vector<T> scalars() { return {T{1}, T{}, random.value<T>()}; }
};
TYPED_TEST_SUITE(Trans, Precisions);

// The last one has transposed lines a power of two apart.
const std::pair<size_t, size_t> shapes[] = {{0, 3},   {3, 0},    {1, 1},   {1, 9},  {9, 1},
                                            {3, 5},   {4, 4},    {5, 8},   {8, 17}, {17, 8},
                                            {33, 33}, {70, 100}, {512, 19}};

TYPED_TEST(Trans, copies) {
  using T = TypeParam;
  for (const auto& [rows, cols] : shapes)
    for (char ordering : {'C', 'R'})
      for (char letter : {'N', 'T', 'R', 'C'})
        for (size_t gap : {0, 3})
          for (const auto& [stride, new_stride] : {std::pair<size_t, size_t>{1, 1}, {2, 2}, {1, 2}})
            for (const T alpha : this->scalars()) {
              // `to` has the shape of op(A), so rows and columns change places for letters that
              // turn. The ordering stays the same for both.
              const Layout from = layout(ordering, rows, cols, gap, stride);
              const Layout to = turns(letter) ? layout(ordering, cols, rows, gap, new_stride)
                                              : layout(ordering, rows, cols, gap, new_stride);
              // b begins as poison: each result has to be written even when alpha is zero, and a
              // kernel that reads b spoils its result.
              const Array<T> a(from.size(), this->random), before(to.size());
              Array<T> b = before;
              // Only strides of one go to omatcopy. The other call sets bit 0x20 in the letters,
              // which makes 'C' a 'c', so lower case is tried as well.
              if (new_stride == 1)
                omatcopy<T>(ordering, letter, rows, cols, alpha, a.data(), from.ld, b.data(),
                            to.ld);
              else
                omatcopy2<T>(ordering | 0x20, letter | 0x20, rows, cols, alpha, a.data(), from.ld,
                             stride, b.data(), to.ld, new_stride);
              EXPECT_TRUE(holds(b, before, to,
                                [&](size_t i, size_t j) {
                                  return wide(alpha) * wide(element(letter, a, from, i, j));
                                }))
                  << ordering << letter << rows << 'x' << cols << " gap " << gap << " strides "
                  << stride << ',' << new_stride;
            }
}

// Large results go around the caches and are shared among threads.
TYPED_TEST(Trans, copies_large_matrices) {
  using T = TypeParam;
  // The last one has transposed lines a power of two apart.
  const struct {
    // With 1100 rows, the last gap makes the lines of a transposed result 1100 + 948 = 2048
    // elements apart. new_gap is not used for 'N', where the result has the layout of the source.
    size_t bytes, gap, new_gap;
  } cases[] = {{5'000'000, 0, 4}, {5'000'000, 5, 3}, {9'000'000, 0, 948}};
  for (int32_t threads : {1, 3})
    for (char letter : {'N', 'T'})
      for (size_t offset : {0, 1})
        for (const auto& [bytes, gap, new_gap] : cases) {
          const WithThreads limit(threads);
          const size_t rows = 1100, cols = bytes / sizeof(T) / rows;
          const Layout from = layout('R', rows, cols, gap);
          const Layout to = turns(letter) ? layout('R', cols, rows, new_gap) : from;
          const Array<T> a(from.size(), this->random);
          // A vector and not an Array, whose end is fixed to a page: the offset moves the result
          // by one element and so changes its alignment.
          std::vector<T> b(to.size() + offset);
          omatcopy<T>('R', letter, rows, cols, T{1}, a.data(), from.ld, b.data() + offset, to.ld);
          // Wrong elements are counted to get one message and not up to a million. With alpha 1
          // nothing is rounded, so == will do.
          size_t wrong = 0;
          for (size_t i = 0; i < to.rows; ++i)
            for (size_t j = 0; j < to.cols; ++j)
              wrong += !(b[to(i, j) + offset] == element(letter, a, from, i, j));
          EXPECT_EQ(wrong, 0u) << letter << threads << ' ' << offset << ' ' << gap;
        }
}

// Without memory element by element.
TYPED_TEST(Trans, copies_in_place) {
  using T = TypeParam;
  const std::pair<size_t, size_t> more[] = {{8, 32},   {32, 8},   {17, 51},  {6, 4},   {100, 150},
                                            {67, 101}, {5, 1500}, {1500, 5}, {1, 5000}};
  const std::pair<size_t, size_t> gaps[] = {{0, 0}, {3, 0}, {0, 3}, {2, 2}, {1, 90}};
  std::vector<std::pair<size_t, size_t>> all(std::begin(shapes), std::end(shapes));
  all.insert(all.end(), std::begin(more), std::end(more));
  for (const auto& [rows, cols] : all)
    for (char ordering : {'C', 'R'})
      for (char letter : {'N', 'T', 'R', 'C'})
        for (const auto& [gap, new_gap] : gaps)
          for (const T alpha : this->scalars()) {
            const Layout from = layout(ordering, rows, cols, gap);
            const Layout to = turns(letter) ? layout(ordering, cols, rows, new_gap)
                                            : layout(ordering, rows, cols, new_gap);
            // Both layouts lie over each other in one array, which has to hold the larger one.
            // What the result does not cover must keep its old value, even where it was an element
            // of the source.
            const Array<T> before(std::max(from.size(), to.size()), this->random);
            for (const bool refused : {false, true}) {
              Array<T> ab = before;
              // false gives 0, which refuses nothing; true gives 1, which refuses the first
              // allocation and those after it. The results must be the same.
              const RefuseAllocation refuse(refused, true);
              imatcopy<T>(ordering, letter, rows, cols, alpha, ab.data(), from.ld, to.ld);
              EXPECT_TRUE(holds(ab, before, to,
                                [&](size_t i, size_t j) {
                                  return wide(alpha) * wide(element(letter, before, from, i, j));
                                }))
                  << ordering << letter << rows << 'x' << cols << " gaps " << gap << ',' << new_gap
                  << " refused " << refused;
            }
          }
}

// A shape with gaps between its lines gets no memory to keep them in.
TEST(TransInPlace, takes_large_shapes) {
  const WithThreads several(3);
  // `one` brings the element type as well as the value 1 for alpha.
  const auto run = [](auto one, size_t rows, size_t cols, size_t gap = 0, size_t new_gap = 0) {
    const size_t ld = cols + gap, new_ld = rows + new_gap;
    std::vector<decltype(one)> ab(std::max(rows * ld, cols * new_ld));
    // Each element is its own position, so the expected value follows from the indices and no copy
    // is needed. The float run has 70 * 160'000 = 11.2 million elements, below 2^24, so its
    // numbers are still exact and distinct.
    for (size_t i = 0; i < ab.size(); ++i) ab[i] = one * i;
    // The gap serves as the number of the first refused allocation: 0 refuses nothing, 1 refuses
    // all. Only the last run below has such a gap; new_gap has no part in this.
    const RefuseAllocation refuse(gap, true);
    imatcopy<decltype(one)>('R', 'T', rows, cols, one, ab.data(), ld, new_ld);
    size_t wrong = 0;
    for (size_t i = 0; i < rows; ++i)
      for (size_t j = 0; j < cols; ++j) wrong += ab[j * new_ld + i] != one * (i * ld + j);
    EXPECT_EQ(wrong, 0u) << rows << 'x' << cols;
  };
  run(1.f, 70, 160'000);     // more runs than there are marks for
  run(1., 2050, 4100);       // runs that are longer than the buffer
  // Both leading dimensions are 620, the second as 600 + 20, although the shape is no square.
  run(1., 600, 620, 0, 20);  // part of a square that threads would share
  run(1., 500, 400, 1, 1);   // more elements than there are marks for
}

TYPED_TEST(Trans, threads_share_a_square) {
  using T = TypeParam;
  // Keeps the matrix near 2100 * 2100 bytes, about 4.4 MB, in every precision: n is 1050 for float
  // and 525 for ComplexDouble.
  const size_t n = 2100 / std::sqrt(sizeof(T));  // enough for eight threads
  for (int32_t threads : {1, 3, 8})
    for (size_t order : {size_t{257}, size_t{510}, n, n + 5}) {  // 510: lines of 513 elements
      const WithThreads limit(threads);
      const Layout at = layout('C', order, order, 3);
      const Array<T> before(at.size(), this->random);
      Array<T> ab = before;
      imatcopy<T>('C', 'T', order, order, T{1}, ab.data(), at.ld, at.ld);
      // The reference reads the copy made before the call, since each element has been overwritten
      // by its mirror image. The gaps of three are checked too.
      EXPECT_TRUE(holds(ab, before, at, [&](size_t i, size_t j) { return wide(before[at(j, i)]); }))
          << order << " by " << threads;
    }
}

TYPED_TEST(Trans, adds) {
  using T = TypeParam;
  for (const auto& [rows, cols] : shapes)
    for (char ordering : {'C', 'R'})
      for (char lettera : {'N', 'T', 'R', 'C'})
        for (char letterb : {'N', 'T', 'R', 'C'}) {
          // C has a gap of 2, a turned A one of 1 and a turned B none, so leading dimensions that
          // are mixed up show. C starts as poison and must not be read.
          const Layout at = layout(ordering, rows, cols, 2);
          const Layout fa = turns(lettera) ? layout(ordering, cols, rows, 1) : at;
          const Layout fb = turns(letterb) ? layout(ordering, cols, rows) : at;
          const Array<T> a(fa.size(), this->random), b(fb.size(), this->random), before(at.size());
          const T alpha = this->random.template value<T>(), beta = this->random.template value<T>();
          Array<T> c = before;
          omatadd<T>(ordering, lettera, letterb, rows, cols, alpha, a.data(), fa.ld, beta, b.data(),
                     fb.ld, c.data(), at.ld);
          EXPECT_TRUE(holds(c, before, at,
                            [&](size_t i, size_t j) {
                              return wide(alpha) * wide(element(lettera, a, fa, i, j)) +
                                     wide(beta) * wide(element(letterb, b, fb, i, j));
                            }))
              << ordering << lettera << letterb << rows << 'x' << cols;
        }
}

// C is an operand, with every letter; also without memory for the sum, where only two different
// readings of C cannot be had and a warning says so.
TYPED_TEST(Trans, adds_to_an_operand) {
  using T = TypeParam;
  // Says which operand is C itself; the one that is not comes from `other`.
  enum { first, second, both };
  const size_t m = 20;
  for (int which : {first, second, both})
    for (char lettera : {'N', 'T', 'R', 'C'})
      for (char letterb : {'N', 'T', 'R', 'C'})
        // C's own leading dimension, or another one
        for (const auto& [n, gap] : {std::pair<size_t, size_t>{20, 0}, {20, 3}, {15, 0}})
          for (bool refused : {false, true}) {
            // The operand is stored as m x n, or as n x m if its letter turns it, so that op gives
            // m x n either way.
            const auto operand = [&](char letter, size_t gap) {
              return turns(letter) ? layout('C', n, m, gap) : layout('C', m, n, gap);
            };
            const Layout at = operand('N', 3);
            // `gap` is for an operand that is C, read there with a leading dimension of its own: C
            // is written with 20 + 3 = 23, but may be read with 20. An operand in `other` has a
            // gap of 3.
            const Layout fa = operand(lettera, which == second ? 3 : gap);
            const Layout fb = operand(letterb, which == first ? 3 : gap);
            // Room for the largest layout here, 20 lines that are 23 apart.
            const Array<T> before(m * (m + 3), this->random);
            const Array<T> other(m * (m + 3), this->random);
            Array<T> c = before;
            const T alpha = this->random.template value<T>(),
                    beta = this->random.template value<T>();
            const T* a = which == second ? other.data() : c.data();
            const T* b = which == first ? other.data() : c.data();
            // The refusal lasts until the end of this statement, so the checks below have memory
            // again.
            const std::string warning = warnings_of(RefuseAllocation(refused, true), [&] {
              omatadd<T>('C', lettera, letterb, m, n, alpha, a, fa.ld, beta, b, fb.ld, c.data(),
                         at.ld);
            });
            const auto name = testing::Message()
                              << which << lettera << letterb << n << gap << refused;
            // A warning is accepted only if memory was refused and C is read by two different
            // letters. C must then be as it was before, and there is no sum to check.
            if (!warning.empty()) {
              EXPECT_TRUE(refused && which == both && lettera != letterb) << name;
              EXPECT_TRUE(c == before) << name;
              continue;
            }
            // Where the operand was C, its old values are in `before`; c holds the sum by now.
            const auto& xa = which == second ? other : before;
            const auto& xb = which == first ? other : before;
            EXPECT_TRUE(holds(c, before, at, [&](size_t i, size_t j) {
              return wide(alpha) * wide(element(lettera, xa, fa, i, j)) +
                     wide(beta) * wide(element(letterb, xb, fb, i, j));
            })) << name;
          }
  // Memory that the sums took for themselves has been given back, also after refusals.
  EXPECT_EQ(qel_core_live_blocks(), 0);
}

TYPED_TEST(Trans, adds_large_matrices_on_threads) {
  using T = TypeParam;
  const size_t rows = 900, cols = 5'000'000 / sizeof(T) / rows;
  const WithThreads limit(3);
  for (const char* letters : {"NN", "NT", "TT"}) {
    const Layout at = layout('C', rows, cols), turned = layout('C', cols, rows);
    const Layout fa = turns(letters[0]) ? turned : at, fb = turns(letters[1]) ? turned : at;
    // Without gaps, both shapes have rows * cols elements, so one size does for either letter.
    const Array<T> a(at.size(), this->random), b(at.size(), this->random), before(at.size());
    Array<T> c = before;
    omatadd<T>('C', letters[0], letters[1], rows, cols, T{2}, a.data(), fa.ld, T{-1}, b.data(),
               fb.ld, c.data(), at.ld);
    EXPECT_TRUE(holds(c, before, at, [&](size_t i, size_t j) {
      return wide(T{2}) * wide(element(letters[0], a, fa, i, j)) -
             wide(element(letters[1], b, fb, i, j));
    })) << letters;
  }
}

// Blocks take another order in sums that are far larger than the caches.
TEST(TransSums, take_large_shapes) {
  const size_t rows = 2100, cols = 1100;
  std::vector<double> a(rows * cols), b(rows * cols), c(rows * cols);
  // Position (i, j) must become (i * cols + j) - (j * rows + i). These are whole numbers that
  // double holds exactly, so any order of blocks has to give the same result.
  for (size_t k = 0; k < c.size(); ++k) a[k] = k, b[k] = -0.5 * k;
  omatadd_seq<double>('R', 'N', 'T', rows, cols, 1., a.data(), cols, 2., b.data(), rows, c.data(),
                      cols);
  size_t wrong = 0;
  for (size_t i = 0; i < rows; ++i)
    for (size_t j = 0; j < cols; ++j)
      wrong += c[i * cols + j] != a[i * cols + j] + 2 * b[j * rows + i];
  EXPECT_EQ(wrong, 0u);
}

TYPED_TEST(Trans, a_zero_scalar_drops_its_operand) {
  using T = TypeParam;
  const T half{0.5}, x{2}, nan = poison<T>();
  T c{};
  // The NaN would spoil the sum if it were multiplied by zero, so the operand has to be left out.
  // A negative zero counts as zero, and 0.5 * 2 = 1 remains.
  omatadd<T>('C', 'N', 'T', 1, 1, -T{}, &nan, 1, half, &x, 1, &c, 1);
  EXPECT_TRUE(c == T{1});
  omatadd<T>('C', 'N', 'T', 1, 1, half, &x, 1, T{}, &nan, 1, &c, 1);
  EXPECT_TRUE(c == T{1});
  // Unlike the additions, a copy with alpha zero still reads its operand, and 0 * NaN is NaN. c
  // was 1 before, so leaving it alone would fail here as well.
  omatcopy<T>('C', 'T', 1, 1, T{}, &nan, 1, &c, 1);  // a copy multiplies
  EXPECT_FALSE(c == c);
  // The other one goes by its letter, and may be C.
  for (char letter : {'N', 'T', 'R', 'C'})
    for (bool own : {false, true}) {
      const Layout at = layout('C', 5, 3), from = turns(letter) ? layout('C', 3, 5) : at;
      const Array<T> a(at.size(), this->random);
      Array<T> sum = a;
      // &nan points to a single element where a 5 x 3 matrix is announced, so the dropped operand
      // must not be walked through either.
      omatadd<T>('C', letter, 'N', 5, 3, half, own ? sum.data() : a.data(), from.ld, T{}, &nan, 5,
                 sum.data(), 5);
      // Reads a and not sum, which is overwritten when it is the operand.
      const auto want = [&](size_t i, size_t j) {
        return wide(half) * wide(element(letter, a, from, i, j));
      };
      EXPECT_TRUE(holds(sum, a, at, want)) << letter << own;
    }
}

TYPED_TEST(Trans, invalid_letters_and_empty_shapes_do_nothing) {
  using T = TypeParam;
  const Array<T> before(12, this->random);
  Array<T> x = before;
  T* const none = nullptr;
  omatcopy<T>('C', 'N', 0, 5, T{2}, none, 5, none, 5);
  imatcopy<T>('C', 'T', 5, 0, T{2}, none, 5, 5);
  omatadd<T>('C', 'N', 'T', 0, 5, T{2}, none, 5, T{2}, none, 5, none, 5);
  // The source is null, so the letters have to be checked before anything is read.
  omatcopy<T>('C', 'x', 2, 2, T{2}, none, 2, x.data(), 2);
  omatcopy<T>('x', 'N', 2, 2, T{2}, none, 2, x.data(), 2);
  omatadd<T>('C', 'N', 'x', 2, 2, T{2}, none, 2, T{2}, none, 2, x.data(), 2);
  imatcopy<T>('x', 'T', 3, 4, T{2}, x.data(), 3, 4);
  // Lines that overlap have no transpose in place.
  imatcopy<T>('C', 'T', 3, 4, T{2}, x.data(), 0, 4);
  // By columns, lines of the 3 x 4 source need at least 3 places and those of the result at least
  // 4. Here 2 and then 3 are too few.
  imatcopy<T>('C', 'T', 3, 4, T{2}, x.data(), 2, 4);
  imatcopy<T>('C', 'T', 3, 4, T{2}, x.data(), 3, 3);
  EXPECT_TRUE(x == before);
  // A square in place looks the same in both orderings, and additions take any other for rows.
  imatcopy<T>('x', 'T', 3, 3, T{1}, x.data(), 3, 3);
  EXPECT_TRUE(x[1] == before[3]);
  // By rows, the two elements are neighbours, and x[1] is a result. By columns, the second one
  // would be at position 9.
  omatadd<T>('x', 'N', 'N', 1, 2, T{1}, before.data(), 9, T{1}, before.data(), 9, x.data(), 9);
  EXPECT_TRUE(x[1] == before[1] + before[1]);
}

TYPED_TEST(Trans, batches) {
  using T = TypeParam;
  // Threads share each of two large matrices, or many small ones.
  const struct {
    size_t count, rows, cols;
  } cases[] = {{0, 5, 7},
               {1, 5, 7},
               {2, 1'900'000 / sizeof(T) / 701, 701},
               {1'200'000 / sizeof(T) / 35, 5, 7}};
  for (const auto& [count, rows, cols] : cases) {
    const WithThreads limit(8);
    // Five places stay free behind each matrix, and there is room for one matrix more than the
    // count, which no call may touch. It also gives a count of zero something to check.
    const size_t size = rows * cols + 5, room = count + 1;
    const Array<T> a(size * room, this->random);
    Array<T> b(size * room), in_place = a, sum(size * room), groups(size * room),
                             groups_in_place = a;
    omatcopy_batch_strided<T>('C', 'T', rows, cols, T{2}, a.data(), rows, size, b.data(), cols,
                              size, count);
    imatcopy_batch_strided<T>('C', 'T', rows, cols, T{2}, in_place.data(), rows, cols, size, count);
    omatadd_batch_strided<T>('C', 'N', 'N', rows, cols, T{1}, a.data(), rows, size, T{1}, a.data(),
                             rows, size, sum.data(), rows, size, count);
    // The same in groups: none, some, the rest.
    const size_t sizes[] = {0, count / 3, count - count / 3};
    const size_t m[] = {1, rows, rows}, n[] = {1, cols, cols};
    const T factors[] = {T{7}, T{2}, T{2}};
    // One list of pointers runs through all groups, so the second group begins where the first one
    // ends.
    std::vector<const T*> from;
    std::vector<T*> to, own;
    for (size_t k = 0; k < count; ++k) {
      from.push_back(a.data() + k * size);
      to.push_back(groups.data() + k * size);
      own.push_back(groups_in_place.data() + k * size);
    }
    omatcopy_batch<T>('C', "NTT", m, n, factors, from.data(), m, to.data(), n, 3, sizes);
    imatcopy_batch<T>('C', "NTT", m, n, factors, own.data(), m, n, 3, sizes);
    for (size_t k = 0; k < room; ++k)
      for (size_t i = 0; i < rows * cols; ++i) {
        // Position i of the result is row i % cols of column i / cols, which is read from the
        // source with both exchanged. For 5 x 7 and i = 9 that is row 2, column 1, hence 2 * 5 + 1
        // = 11.
        const size_t at = k * size + i, source = k * size + i % cols * rows + i / cols;
        const T twice = a[source] + a[source];
        EXPECT_TRUE(same_bits(b[at], k < count ? twice : poison<T>()));
        EXPECT_TRUE(same_bits(sum[at], k < count ? a[at] + a[at] : poison<T>()));
        EXPECT_TRUE(in_place[at] == (k < count ? twice : a[at]));
      }
    // Covers the gaps too, since whole arrays are compared by bits.
    EXPECT_TRUE(groups == b);
    EXPECT_TRUE(groups_in_place == in_place);
  }
}

// Threads share the large one, and copy the small ones as well.
TYPED_TEST(Trans, a_batch_with_one_large_matrix) {
  using T = TypeParam;
  const WithThreads limit(4);
  // The groups have 2 + 1 + 3 = 6 matrices, and `count` is the index of the last one, so loops
  // include it. The large one is number 2.
  const size_t large = 800, small = 3, count = 5, sizes[] = {2, 1, 3}, m[] = {small, large, small};
  const T factors[] = {T{2}, T{2}, T{2}};
  std::vector<Array<T>> a, b;
  std::vector<const T*> from;
  std::vector<T*> to;
  for (size_t k = 0; k <= count; ++k) {
    const size_t n = k == 2 ? large : small;
    a.emplace_back(n * n, this->random), b.emplace_back(n * n);
  }
  // Taken only now that both vectors are complete: growing copies their arrays to other places,
  // and earlier pointers would dangle.
  for (size_t k = 0; k <= count; ++k) from.push_back(a[k].data()), to.push_back(b[k].data());
  omatcopy_batch<T>('C', "TTT", m, m, factors, from.data(), m, to.data(), m, 3, sizes);
  // The large matrix is sampled at each 97th position. 97 has no common factor with 800, so the
  // samples still reach all its rows.
  for (size_t k = 0; k <= count; ++k)
    for (size_t n = k == 2 ? large : small, i = 0; i<n * n; i += n> small ? 97 : 1) {
      const T x = a[k][i % n * n + i / n];
      ASSERT_TRUE(b[k][i] == x + x) << k << ' ' << i;
    }
}

// Somebody else sets the number of threads all the time.
TEST(TransBatches, leave_no_matrix_out) {
  std::atomic<bool> done = false;
  // The limit may change while a batch is being divided. A division that relies on two readings of
  // it could leave out a matrix.
  std::thread other([&] {
    while (!done)
      for (const int32_t threads : {8, 1}) qel_core_set_threads(threads);
  });
  constexpr size_t n = 600, size = n * n, sizes[] = {1, 1}, order[] = {n, n};
  const double factors[] = {1, 1};
  std::vector<double> a(size, 1), b(2 * size);
  const double* const from[] = {a.data(), a.data()};
  double* const to[] = {b.data(), b.data() + size};
  int left_out = 0;
  for (int i = 0; i < 300; ++i) {
    // The source is all ones, so a zero that is still here after the call shows that the matrix
    // was not copied. One element for each matrix is enough.
    b[0] = b[size] = 0;
    omatcopy_batch<double>('C', "NN", order, order, factors, from, order, to, order, 2, sizes);
    left_out += b[0] == 0 || b[size] == 0;
  }
  // The flag comes first, or join would wait for ever. The limit is reset only after the join,
  // since the other thread could change it again.
  done = true, other.join();
  qel_core_set_threads(0);
  EXPECT_EQ(left_out, 0);
}

// Copies with alpha = 1 that move bits, and those that multiply.
TEST(TransBits, are_moved_or_multiplied) {
  const float inf = std::numeric_limits<float>::infinity();
  const auto copy = [](char letter, ComplexFloat alpha, ComplexFloat x, size_t ld) {
    ComplexFloat out;
    qel_trans_avx2_qel_comatcopy('C', letter, 1, 1, alpha, &x, ld, &out, 1);
    return out;
  };
  // The negative zero must not keep alpha from counting as 1. It also tells the two ways apart: in
  // a product, the real part is 1 * -0 - (-0 * inf), which is NaN, while a move keeps the bits and
  // a conjugation only turns a sign.
  const ComplexFloat one{1, -0.f}, x{-0.f, inf};
  EXPECT_TRUE(same_bits(copy('N', one, x, 1), x));
  EXPECT_TRUE(same_bits(copy('T', one, x, 5), x));
  EXPECT_TRUE(same_bits(copy('C', one, x, 5), ComplexFloat{-0.f, -inf}));
  EXPECT_TRUE(std::isnan(copy('N', one, x, 5).re));
  EXPECT_TRUE(std::isnan(copy('R', one, x, 1).re));
}

// fma(second, y, first * x): which product is rounded first follows from the letters, and from C
// being an operand.
TEST(TransBits, one_product_of_a_real_sum_is_rounded_first) {
  // a * a is 1 + 2e + e * e, and rounding drops the last term, 2^-60. The product that is rounded
  // first lacks it and the fused one has it, so the sum is e * e with the sign of the fused
  // product. It would be zero if both were rounded.
  const double e = std::ldexp(1, -30), a = 1 + e,
               b = -(1 + e);  // a * a has e * e below the last bit
  const auto sum = [&](char lettera, char letterb) {
    double c;
    qel_trans_avx2_qel_domatadd('C', lettera, letterb, 1, 1, a, &a, 1, b, &a, 1, &c, 1);
    return c;
  };
  const double b_fused = -e * e;  // -(a * a) exact + rounded a * a
  for (const char* letters : {"NN", "NT", "TC", "CT", "CC", "NC"})
    EXPECT_EQ(sum(letters[0], letters[1]), b_fused) << letters;
  // Here the product of B is rounded first and that of A is fused, so the sign is the other one.
  for (const char* letters : {"TN", "CN", "TT"})
    EXPECT_EQ(sum(letters[0], letters[1]), -b_fused) << letters;
  // The values and letters are those of "NN" above, but B is now C itself, and this alone changes
  // which product is rounded first.
  double c = a;
  qel_trans_avx2_qel_domatadd('C', 'N', 'N', 1, 1, a, &a, 1, b, &c, 1, &c, 1);
  EXPECT_EQ(c, -b_fused);
}

}  // namespace
}  // namespace qel::test
