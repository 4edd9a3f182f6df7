// The order in which products add up their terms, to the last bit: a plain model of lanes and
// folds, and what each kernel is to do with them.

#include <array>

#include "kernel_api/sparse_mv.hpp"
#include "tests/sparse/products.hpp"

namespace qel::test {
namespace {

// How sum_of treats terms that fill no whole round. The two rounded kinds round each real product
// before adding it, and the other two fuse it. The backwards kinds start from the row's end. With
// apart, the leftovers go into the start value, and the sum of the rounds is added to that at the
// very end.
enum class Last { rounded, backwards, rounded_backwards, apart };

// One round takes step terms and deals them out in groups of lanes, each group to the next
// accumulator in turn. With 2 accumulators, 4 lanes and step 8, terms 0 to 3 go to the first and 4
// to 7 to the second. Accumulators and lanes must be powers of two, since fold halves them until
// one is left.
struct Order {
  int accumulators = 1, lanes = 1, step = 1;
  Last last = Last::rounded;  // the terms behind the whole rounds
  bool fused = false;         // real products in the rounds
  bool each_round = false;    // rounds are folded one by one
  bool from_zero = false;     // the rounds join the start value when they are folded
  bool halves = false;        // accumulators are folded as (0+2)+(1+3), not (0+1)+(2+3)
  bool neighbours = false;    // the last four lanes too, as (0+1)+(2+3)
  bool wide = false;          // each step in double precision
};

// Complex factors of few bits: their products are exact in the wider type, whoever leads.
template <class T>
T few_bits(Random& random) {
  // Each part is an integer of at most 11 bits, scaled by a small power of two. A product then has
  // at most 22 bits, and the difference or sum of two such products still fits a double without
  // rounding.
  if constexpr (Complex<T>)
    return {few_bits<Real<T>>(random), few_bits<Real<T>>(random)};
  else
    return std::ldexp(T(random.integer(-2047, 2047)), random.integer(-3, 3));
}
// Real factors may use all their bits, because step models both the fused and the rounded product
// exactly. Complex ones are restricted so that the order inside one complex product cannot change
// the result.
template <class T>
T factor(Random& random) {
  return Complex<T> ? few_bits<T>(random) : random.value<T>();
}

// Adds one product to a running sum. Complex numbers ignore fused and real numbers ignore wide, so
// callers may set either flag without looking at the type.
template <class T>
T step(T sum, T a, T b, bool fused, bool wide = false) {
  if constexpr (Complex<T>) {
    using Wider = std::conditional_t<sizeof(T) == 8, double, long double>;
    const Wider re = Wider(a.re) * b.re - Wider(a.im) * b.im,
                im = Wider(a.re) * b.im + Wider(a.im) * b.re;
    // With wide, the old sum is added in the wider type and rounded once. Otherwise the product is
    // first rounded to the narrow type and the addition rounds again, which can differ in the last
    // bit.
    if (wide) return {Real<T>(sum.re + re), Real<T>(sum.im + im)};
    return {sum.re + Real<T>(re), sum.im + Real<T>(im)};
  } else {
    const T product = a * b;
    return fused ? std::fma(a, b, sum) : sum + product;
  }
}

template <class T>
struct Term {
  T a, b;
};

// Reduces accumulators to one, lane by lane, and then the lanes of that one to a single number.
// The sums are taken by value because both stages overwrite them in place.
template <class T>
T fold(std::vector<std::vector<T>> sums, const Order& order) {
  while (sums.size() > 1) {
    const size_t half = sums.size() / 2;
    for (size_t a = 0; a < half; ++a) {
      // Writing to place a is harmless to later passes of this loop: they read from 2a + 2 on, or
      // from a + 1 and a + half + 1, which are not yet overwritten.
      const auto &left = sums[order.halves ? a : 2 * a],
                 &right = sums[order.halves ? a + half : 2 * a + 1];
      std::vector<T> both;
      for (size_t l = 0; l < left.size(); ++l) both.push_back(left[l] + right[l]);
      sums[a] = both;
    }
    sums.resize(half);
  }
  std::vector<T>& lane = sums[0];
  while (lane.size() > 1) {
    const size_t half = lane.size() / 2;
    // Applies only once four lanes are left, so eight lanes are first folded to four as 0+4, 1+5,
    // 2+6 and 3+7. Without neighbours, four lanes end as (0+2)+(1+3).
    if (order.neighbours && lane.size() == 4) return (lane[0] + lane[1]) + (lane[2] + lane[3]);
    for (size_t l = 0; l < half; ++l) lane[l] = lane[l] + lane[l + half];
    lane.resize(half);
  }
  return lane[0];
}

// Adds up terms as a kernel with the given order would. Whole rounds go through the accumulators
// and fold, then the leftovers are added singly. An empty list gives back the start value.
template <class T>
T sum_of(const std::vector<Term<T>>& terms, const Order& order, T start = {}) {
  // This counts terms, not rounds: 10 terms with step 4 give 8, and terms 8 and 9 are left over.
  const size_t rounds = terms.size() / order.step * order.step;
  const bool apart = order.last == Last::apart;
  T total = apart ? T{} : start;
  std::vector<std::vector<T>> sums;
  // Clears all lanes and puts the given value into lane 0 of accumulator 0, so that it takes part
  // in the additions from the first term on.
  const auto begin = [&](T first) {
    sums.assign(order.accumulators, std::vector<T>(order.lanes));
    sums[0][0] = first;
  };
  // In these two modes the start value stays in total and meets the rounds only after a fold, so
  // the lanes have to begin at zero or it would count twice.
  const bool separate = order.each_round || order.from_zero;
  begin(separate ? T{} : total);
  for (size_t i = 0; i < rounds; ++i) {
    const int group = i % order.step / order.lanes;
    T& sum = sums[group % order.accumulators][i % order.lanes];
    sum = step(sum, terms[i].a, terms[i].b, order.fused, order.wide);
    // Only the last term of a round gets past this line. Its fold joins total and the lanes start
    // again from zero, so no rounding error is carried from round to round within a lane.
    if (!order.each_round || i % order.step != size_t(order.step) - 1) continue;
    total = total + fold(sums, order);
    begin(T{});
  }
  // Without from_zero the lanes already hold the start value, so the fold replaces total instead
  // of being added to it.
  if (rounds > 0 && !order.each_round)
    total = order.from_zero ? total + fold(sums, order) : fold(sums, order);
  T& rest = apart ? start : total;
  const bool backwards = order.last == Last::backwards || order.last == Last::rounded_backwards;
  const bool rounded = order.last == Last::rounded || order.last == Last::rounded_backwards;
  for (size_t i = rounds; i < terms.size(); ++i) {
    // With 7 terms and step 4, the backwards kinds take terms 6, 5 and 4 in that order.
    const Term<T>& t = terms[backwards ? terms.size() - 1 - (i - rounds) : i];
    // Whether leftovers are fused depends on last alone; the fused flag of the order governs just
    // the whole rounds.
    rest = step(rest, t.a, t.b, !rounded, order.wide);
  }
  return apart ? start + total : total;
}

// With a step of 1 every term is a whole round, so nothing is left over and all terms go into one
// fused running sum.
constexpr Order one_by_one{.fused = true};

// Rows of 0 to 140 entries.
template <class Types>
struct SparseOrder : SparseProduct<Types> {
  using typename SparseProduct<Types>::T;
  using typename SparseProduct<Types>::Int;
  static constexpr int64_t n = 141;
  static constexpr bool single = std::same_as<Real<T>, float>, real = !Complex<T>,
                        in_s = std::same_as<T, float>;
  std::vector<Int> ptr{0}, column;
  std::vector<T> values, x;

  // Row r starts at r(r-1)/2, for example row 10 at entry 45. Columns are drawn at random, so they
  // are unsorted and may repeat within a row; the models therefore follow storage order, not
  // column order.
  SparseOrder() {
    for (int64_t r = 0; r < n; ++r) {
      x.push_back(factor<T>(this->random));
      for (int64_t i = 0; i < r; ++i)
        column.push_back(this->random.integer(0, n - 1)), values.push_back(factor<T>(this->random));
      ptr.push_back(column.size());
    }
  }
  // The terms of a row; those that `counts` refuses leave their places empty.
  template <class Counts>
  std::vector<Term<T>> terms(int64_t r, bool conjugated, const Counts& counts) const {
    // A refused entry becomes a zero term instead of being dropped. The entries after it keep
    // their lane and round, which decides how they are rounded.
    std::vector<Term<T>> all;
    for (Int p = ptr[r]; p < ptr[r + 1]; ++p)
      all.push_back(counts(column[p])
                        ? Term<T>{conjugated ? conj(values[p]) : values[p], x[column[p]]}
                        : Term<T>{});
    return all;
  }
  std::vector<Term<T>> terms(int64_t r, bool conjugated = false) const {
    return terms(r, conjugated, [](auto) { return true; });
  }
  // The same arrays are read as rows or as columns, depending on the kernel chosen. Each pointer
  // array element serves as the end of one row and the beginning of the next.
  std::vector<T> multiply(SparseMatrixDescriptor matrix, SparseOp operation, bool by_columns,
                          T start) {
    std::vector<T> y(n, start);
    this->template kernel<int32_t(QEL_SPARSE_MV_DEFAULT(T, Int))>(by_columns ? "csc_mv_def_ker"
                                                                             : "csr_mv_def_ker")(
        0, n, 0, ptr.data(), ptr.data() + 1, column.data(), values.data(), T{1}, T{}, x.data(),
        y.data(), operation, &matrix);
    return y;
  }
  void expect_same(const std::vector<T>& want, const std::vector<T>& y, const std::string& what) {
    // Equality is exact, with no tolerance. The length of want sets what is compared, so an empty
    // want checks nothing. A failed assertion leaves this function only, and the calling test goes
    // on.
    for (size_t r = 0; r < want.size(); ++r) ASSERT_TRUE(want[r] == y[r]) << what << ", row " << r;
  }
};
TYPED_TEST_SUITE(SparseOrder, Types);

TYPED_TEST(SparseOrder, of_gathered_rows) {
  using T = typename TestFixture::T;
  constexpr bool single = TestFixture::single;
  // Each round of four is folded as (0+2)+(1+3) and added to the total, then the leftovers follow
  // from the row's end, fused.
  const Order real{.lanes = 4, .step = 4, .last = Last::backwards, .each_round = true};
  const Order real_masked{
      .lanes = 4, .step = 4, .last = Last::rounded_backwards, .each_round = true};
  const Order in_pairs{.accumulators = 2, .lanes = 2, .step = 4},
      in_pairs_wide{.accumulators = 2, .lanes = 2, .step = 4, .wide = true};
  const Order whole_row = this->real ? real : single ? Order{.lanes = 4, .step = 4} : in_pairs;
  // For float there is one lane, so only the leftovers change places: a row of 7 is added as 0, 1,
  // 2, 3, 6, 5, 4, all fused.
  const Order conjugated = this->in_s   ? Order{.step = 4, .last = Last::backwards, .fused = true}
                           : this->real ? real
                           : single     ? in_pairs_wide
                                        : in_pairs;
  const Order masked = this->real ? real_masked
                       : single   ? Order{.accumulators = 2, .lanes = 4, .step = 8}
                                  : Order{.accumulators = 4, .lanes = 2, .step = 8, .halves = true};
  std::vector<T> want[4];
  for (int64_t r = 0; r < this->n; ++r) {
    want[0].push_back(sum_of(this->terms(r), whole_row));
    want[1].push_back(sum_of(this->terms(r, true), conjugated));
    want[2].push_back(sum_of(this->terms(r, false, [=](auto c) { return c <= r; }), masked));
    // The unit diagonal is not among the terms, since only columns beyond r count. Its product is
    // x[r] itself and joins after the whole row has been summed.
    want[3].push_back(sum_of(this->terms(r, false, [=](auto c) { return c > r; }), masked) +
                      this->x[r]);
  }
  const SparseMatrixDescriptor lower{triangular, SparseFill::lower, SparseDiag::non_unit},
      upper{triangular, SparseFill::upper, SparseDiag::unit};
  this->expect_same(want[0], this->multiply(whole, SparseOp::none, false, T{}), "whole");
  // Column r of the transposed matrix gathers the same entries in the same order as row r, so the
  // expected values are shared with the plain product.
  this->expect_same(want[0], this->multiply(whole, SparseOp::transpose, true, T{}),
                    "transposed columns");
  this->expect_same(want[1], this->multiply(whole, SparseOp::conjugate_transpose, true, T{}),
                    "conjugated columns");
  this->expect_same(want[2], this->multiply(lower, SparseOp::none, false, T{}), "lower triangle");
  this->expect_same(want[3], this->multiply(upper, SparseOp::none, false, T{}),
                    "upper triangle, ones");
}

// Here row r scatters its products with x[r] over y, so each element of y is one running sum with
// no lanes. Only the order of the rows and the rounding of each step matter.
TYPED_TEST(SparseOrder, of_scattered_rows) {
  using T = typename TestFixture::T;
  for (const bool conjugated : {false, true})
    for (const bool triangle : {false, true}) {
      const T start = factor<T>(this->random);
      std::vector<T> want(this->n, start);
      for (int64_t r = 0; r < this->n; ++r)
        for (auto p = this->ptr[r]; p < this->ptr[r + 1]; ++p) {
          T& y = want[this->column[p]];
          // Products of the whole matrix are fused, those of a triangle only for conjugated float.
          // The wide flag has an effect for single precision complex numbers alone.
          if (!triangle || this->column[p] <= r)
            y = step(y, conjugated ? conj(this->values[p]) : this->values[p], this->x[r],
                     !triangle || (this->in_s && conjugated), this->single && conjugated);
        }
      const SparseMatrixDescriptor matrix{triangle ? triangular : general, SparseFill::lower,
                                          SparseDiag::non_unit};
      this->expect_same(
          want,
          this->multiply(matrix, conjugated ? SparseOp::conjugate_transpose : SparseOp::transpose,
                         false, start),
          triangle ? "triangle" : "whole");
    }
}

// One triangle stands for both: which products are conjugated, fused, and added up in strips of 64.
TYPED_TEST(SparseOrder, of_mirrored_rows) {
  using T = typename TestFixture::T;
  const struct {
    SparseMatrixKind kind;
    SparseOp operation;
    bool sum, mirror;  // conjugated
  } cases[] = {{symmetric, SparseOp::none, false, false},
               {symmetric, SparseOp::conjugate_transpose, true, true},
               {hermitian, SparseOp::none, false, true},
               {hermitian, SparseOp::transpose, true, false}};
  for (const auto& c : cases)
    for (const bool unit : {false, true}) {
      const bool fuse_sum = this->in_s ? c.sum || (unit && !c.mirror) : unit;
      const bool fuse_mirror = this->in_s ? c.mirror || (unit && !c.sum) : unit;
      // Strips concern complex numbers only, and below only rows with more than 64 stored entries.
      // Entries outside the triangle count towards that length as well.
      const bool strips =
          !this->real && (!unit || (c.sum && !c.mirror) || (this->single && (c.sum || c.mirror)));
      const int lanes = 32 / sizeof(T);
      // Four terms a round fill one accumulator of 4 lanes, or two of 2 lanes for double precision
      // complex numbers.
      const Order strip{.accumulators = std::max(1, 4 / lanes),
                        .lanes = std::min(lanes, 4),
                        .step = 4,
                        .from_zero = true};
      const T start = factor<T>(this->random);
      std::vector<T> want(this->n, start);
      for (int64_t r = 0; r < this->n; ++r) {
        // With a unit diagonal the stored entries on it are left out: row 5 then counts columns up
        // to 4, otherwise up to 5.
        const auto counts = [=](int64_t column) { return column < r + !unit; };
        const auto all = this->terms(r, c.sum, counts);
        T sum{};
        for (size_t i = 0; i < all.size(); ++i) {
          const int64_t at = this->ptr[r] + i, column = this->column[at];
          // Strictly below the diagonal, because a diagonal entry has no mirror image and would
          // otherwise count twice.
          if (column < r)
            want[column] = step(want[column], c.mirror ? conj(this->values[at]) : this->values[at],
                                this->x[r], fuse_mirror, this->single && c.mirror);
          if (counts(column) && !(strips && all.size() > 64))
            sum = step(sum, all[i].a, all[i].b, fuse_sum);
        }
        // Each strip starts from the sum so far, and its rounds are folded before they join it. A
        // row of 140 gives strips of 64, 64 and 12.
        if (strips && all.size() > 64)
          for (size_t i = 0; i < all.size(); i += 64)
            sum = sum_of({all.begin() + i, all.begin() + std::min(i + 64, all.size())}, strip, sum);
        // Earlier rows wrote only to columns below their own number, so this element still holds
        // the start value; later rows add their mirrored products to it.
        T& y = want[r];
        // With a unit diagonal, real numbers add x[r] to the sum before y joins, while complex
        // numbers add it last. The grouping changes the rounding.
        y = this->real ? (unit ? sum + this->x[r] : sum) + y
            : unit     ? (y + sum) + this->x[r]
                       : y + sum;
      }
      const SparseMatrixDescriptor matrix{c.kind, SparseFill::lower,
                                          unit ? SparseDiag::unit : SparseDiag::non_unit};
      this->expect_same(want, this->multiply(matrix, c.operation, false, start),
                        Meaning{matrix, c.operation, false}.name());
    }
}

// beta * y joins the product of short rows, and that of long ones joins beta * y.
TYPED_TEST(SparseOrder, of_ranges) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  // The round length follows the width of the index type, and the lanes are those of 32 bytes, at
  // most one round. With 4-byte indices, double gets two accumulators of 4 lanes.
  const int terms = sizeof(Int) == 4 ? 8 : 4, lanes = std::min<int>(terms, 32 / sizeof(T));
  const Order by_lanes{.accumulators = terms / lanes,
                       .lanes = lanes,
                       .step = terms,
                       .last = Last::apart,
                       .fused = true,
                       .halves = true,
                       .neighbours = this->in_s};
  const T one{1}, alpha = factor<T>(this->random), beta = factor<T>(this->random),
                  start = factor<T>(this->random);
  // All arrays but x are passed from the first row of the range on. The row pointers themselves
  // keep their offsets from the start of the matrix.
  const auto call = [&](int64_t first, int64_t last, std::vector<T>& y, const char* name, T a,
                        T b) {
    this->template kernel<void(QEL_SPARSE_MV_ROWS(T, Int))>(name)(
        first, last, 0, b, a, y.data() + first, this->x.data(),
        this->values.data() + this->ptr[first], this->ptr.data() + first,
        this->column.data() + this->ptr[first]);
  };
  std::vector<T> y(this->n), alone(this->n), joined(this->n, start), want, want_alone, want_joined;
  call(0, this->n, y, "csr_ng_n_mv_ker", one, one);
  for (int64_t r = 0; r < this->n; ++r) {
    call(r, r + 1, alone, "csr_ng_n_mv_ker", one, one);
    call(r, r + 1, joined, "csr_ng_n_mv_ker_beta", alpha, beta);
    want.push_back(sum_of(this->terms(r), by_lanes));
    // The two orders differ only for a row of exactly one round. Shorter rows have no whole round,
    // so by_lanes adds them singly and fused too.
    want_alone.push_back(sum_of(this->terms(r), r > terms ? by_lanes : one_by_one));
    if (this->real)
      want_joined.push_back(r > terms
                                ? step(step(T{}, beta, start, false), alpha, want_alone[r], true)
                                : step(step(T{}, alpha, want_alone[r], false), beta, start, true));
  }
  this->expect_same(want, y, "long rows");
  this->expect_same(want_alone, alone, "rows by themselves");
  this->expect_same(want_joined, joined, "beta");

  // With a diagonal matrix; x leads the products of the sum, and all their steps are fused.
  T dot, sum{};
  std::vector<Int> diagonal(this->n + 1);
  // The numbers 0 to n serve both as row pointers and as columns, so row r has the single entry r
  // in column r.
  for (int64_t r = 0; r <= this->n; ++r) diagonal[r] = r;
  // This must come after the expected values above, as terms() reads x. Full-precision complex
  // numbers are fine from here on: the dot product is modelled by fma, and the pattern multiplies
  // by one, which is exact.
  for (T& element : this->x) element = this->random.template value<T>();
  this->template kernel<void(QEL_SPARSE_DOTMV_ROWS(T, Int))>("csr_ng_n_dotmv_ker")(
      0, this->n, 0, T{}, one, y.data(), &dot, this->x.data(), this->values.data(), diagonal.data(),
      diagonal.data());
  for (int64_t r = 0; r < this->n; ++r) {
    const T a = this->x[r], b = y[r];
    if constexpr (Complex<T>)
      sum = {std::fma(-a.im, b.im, std::fma(a.re, b.re, sum.re)),
             std::fma(a.im, b.re, std::fma(a.re, b.im, sum.im))};
    else
      sum = std::fma(a, b, sum);
  }
  EXPECT_TRUE(dot == sum);

  // A pattern of four entries a row and more goes by lanes where numbers are real.
  const Order pattern =
      this->real ? Order{.lanes = 4, .step = 4, .neighbours = this->in_s} : Order{};
  this->template kernel<void(QEL_SPARSE_MV_PATTERN(T, Int))>("csr_ng_n_mv_ker_b")(
      0, this->n, 0, T{}, one, y.data(), this->x.data(), this->ptr.data(), this->column.data());
  std::vector<T> want_pattern;
  for (int64_t r = 0; r < this->n; ++r) {
    auto all = this->terms(r);
    for (auto& t : all) t.a = one;
    want_pattern.push_back(sum_of(all, pattern));
  }
  this->expect_same(want_pattern, y, "pattern");
}

// Three dense blocks lie one after another, row by row, and the result is y + (r - block * x).
TYPED_TEST(SparseOrder, of_block_diagonals) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  const int terms = this->single ? 8 : 4, lanes = std::min<int>(terms, 32 / sizeof(T));
  const Order order{
      .accumulators = terms / lanes, .lanes = lanes, .step = terms, .from_zero = true};
  for (int64_t size = 1; size < 20; ++size) {
    std::vector<T> r, y, want;
    for (int64_t i = 0; i < 3 * size; ++i) {
      r.push_back(factor<T>(this->random)), y.push_back(factor<T>(this->random));
      std::vector<Term<T>> minus, plus;
      for (int64_t j = 0; j < size; ++j) {
        // Row i of all blocks together starts at i * size, while x is read from the first column
        // of its block: with size 3, row 7 uses x[6] to x[8].
        plus.push_back({this->values[i * size + j], this->x[i / size * size + j]});
        minus.push_back({-plus.back().a, plus.back().b});
      }
      const Order of_four =
          this->in_s ? one_by_one : Order{.lanes = 4, .step = 4, .neighbours = true};
      // Real blocks of four add y and r first and subtract the finished sum. The others start from
      // r and add negated products, which rounds differently. The expected value is taken before
      // the kernel overwrites y.
      want.push_back(this->real && size == 4 ? (y[i] + r[i]) - sum_of(plus, of_four)
                                             : y[i] + sum_of(minus, order, r[i]));
    }
    this->template kernel<int32_t(QEL_SPARSE_MV_BLOCK_DIAGONAL(T, Int))>("block_diag_mv_ker")(
        0, 3, size, this->values.data(), this->x.data(), r.data(), y.data());
    this->expect_same(want, y, std::to_string(size));
  }
}

// The dot products of slices with rows of one entry, the number 1: y = x.
TYPED_TEST(SparseOrder, of_dot_products_over_slices) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  const std::vector<T> ones(this->n, T{1});
  std::vector<Int> column(this->n);
  for (int64_t r = 0; r < this->n; ++r) column[r] = r;
  const int terms = this->single ? 8 : 4, lanes = std::min<int>(terms, 32 / sizeof(T));
  for (const int height : {4, 8, 13}) {
    const int64_t slices = 9;
    std::vector<Int> begin;
    std::vector<T> y(slices * height);
    for (int64_t s = 0; s <= slices; ++s) begin.push_back(s * height);
    T dot, want{};
    std::vector<T> row(height);
    for (int64_t s = 0; s < slices; ++s) {
      std::vector<Term<T>> slice;
      for (int r = 0; r < height; ++r) {
        const T own = this->x[s * height + r];
        // For heights 4 and 8 each row position is a lane that runs fused through all slices, and
        // the lanes are folded once after the last slice.
        slice.push_back({own, own}), row[r] = step(row[r], own, own, true);
      }
      // At height 13 the dot product is carried from slice to slice instead. Each slice has one
      // round of 8 and 5 leftovers, or three rounds of 4 and one leftover.
      if (height == 13)
        want = sum_of(
            slice,
            Order{.accumulators = terms / lanes, .lanes = lanes, .step = terms, .from_zero = true},
            want);
    }
    if (height == 13) {
      this->template kernel<void(Int, QEL_SPARSE_DOTMV_SLICES(T, Int))>("ESB_SpDOTMV")(
          height, 0, slices, 0, nullptr, ones.data(), column.data(), begin.data(), begin.data() + 1,
          this->x.data(), y.data(), &dot, nullptr, T{1}, T{});
    } else {
      want = fold<T>({row}, {.neighbours = this->in_s});
      this->template kernel<void(QEL_SPARSE_DOTMV_SLICES(T, Int))>(height == 4 ? "ESB_SpDOTMV_4"
                                                                               : "ESB_SpDOTMV_8")(
          0, slices, 0, nullptr, ones.data(), column.data(), begin.data(), begin.data() + 1,
          this->x.data(), y.data(), &dot, nullptr, T{1}, T{});
    }
    EXPECT_TRUE(dot == want) << height;
  }
}

TYPED_TEST(SparseOrder, of_merged_vectors) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  constexpr int64_t n = 13;
  for (int count = 0; count < 12; ++count) {
    std::vector<T> vectors(12 * n), y(n), want;
    for (auto* all : {&vectors, &y})
      for (T& e : *all) e = this->random.template value<T>();
    for (int64_t r = 0; r < n; ++r) {
      // For 8, 10 and 11 vectors y leads the sum, and for the other counts it joins last. With 8
      // this is ((y + v0) + v1) and so on, with 9 it is (v0 + ... + v8) + y.
      const bool y_first = count == 8 || count > 9;
      T sum = y_first ? y[r] : vectors[r];
      // Starts at vector 1 when vector 0 already opened the sum, and at 0 when y did.
      for (int k = !y_first; k < count; ++k) sum = sum + vectors[k * n + r];
      want.push_back(count == 0 ? y[r] : y_first ? sum : sum + y[r]);
    }
    this->template kernel<void(QEL_SPARSE_MERGE1(T, Int))>("csr_mv_merge1")(
        0, n, n, count, vectors.data(), y.data());
    this->expect_same(want, y, std::to_string(count));
  }
}

}  // namespace
}  // namespace qel::test
