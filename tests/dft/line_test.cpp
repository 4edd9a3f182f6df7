/*
 * Checks transforms of complex and real lines against a direct sum in long double, compares the
 * bits of results got in different ways, and tests make_line with lengths and allocations it must
 * turn down. The helpers take the kind of transform as a template argument and build a Transform,
 * which holds the line, its memory and its work array, then call row or columns on it. The typed
 * tests run these helpers over lists of lengths, once for each type in ComplexPrecisions.
 */
#include <gtest/gtest.h>

#include <cfenv>
#include <vector>

#include "dft/line/engine.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/core.hpp"
#include "tests/support/wide.hpp"

namespace qel::dft {
namespace {

using namespace test;

// The order carries meaning: the real kinds come last, so is_real compares with real_forward (2),
// and the even values 0 and 2 are the forward ones. A kind put in between could break both
// predicates.
enum Kind { forward, backward, real_forward, real_backward };
constexpr bool is_real(Kind kind) { return kind >= real_forward; }
constexpr bool is_forward(Kind kind) { return kind % 2 == 0; }

template <class C, Kind kind>
struct Transform {
  using In = std::conditional_t<kind == real_forward, Real<C>, C>;
  using Out = std::conditional_t<kind == real_backward, Real<C>, C>;
  using L = std::conditional_t<is_real(kind), RealLine<C>, Line<C>>;

  // make_line fills line while status is initialised, and work then takes its size from
  // line.work_bytes. Members are initialised in the order of their declaration, so memory and line
  // must stay before status, and status before work. The size is rounded up to whole blocks of 64
  // bytes: 100 becomes 128. Bytes of 0xff read as NaN in either precision, which would spread to
  // results computed from elements of work that were not written.
  explicit Transform(int64_t n, bool spares_work = false, unsigned char in_work = 0xff)
      : n(n),
        status(make_line(n, memory, &line, spares_work)),
        work((line.work_bytes + 63) / 64 * 64, in_work) {}
  // Half a spectrum has n / 2 + 1 elements, 5 for n = 8 and 4 for n = 7. It is the input of
  // real_backward and the output of real_forward.
  int64_t in_size() const { return kind == real_backward ? n / 2 + 1 : n; }
  int64_t out_size() const { return kind == real_forward ? n / 2 + 1 : n; }

  void row(const In* in, Out* out, Real<C> scale = 1) {
    if constexpr (!is_real(kind))
      line.row(is_forward(kind) ? Dir::forward : Dir::backward, in, out, scale, work.data());
    else if constexpr (is_forward(kind))
      line.forward_row(in, out, scale, work.data());
    else
      line.backward_row(in, out, scale, work.data());
  }
  void columns(int64_t lines, const In* in, int64_t is, Out* out, int64_t os, Real<C> scale = 1) {
    if constexpr (!is_real(kind))
      line.columns(is_forward(kind) ? Dir::forward : Dir::backward, lines, in, is, out, os, scale,
                   work.data());
    else if constexpr (is_forward(kind))
      line.forward_columns(lines, in, is, out, os, scale, work.data());
    else
      line.backward_columns(lines, in, is, out, os, scale, work.data());
  }

  int64_t n;
  Memory memory;
  L line{};
  Status status;
  Array<unsigned char> work;  // full of NaN, unless that would take too long
};

using WideComplex = std::complex<long double>;

// Element k is exp(+2 pi i k / n), so backward sums take the table as it is and forward sums take
// its conjugates.
std::vector<WideComplex> roots_of_one(int64_t n) {
  std::vector<WideComplex> roots(n);
  for (int64_t k = 0; k < n; ++k) roots[k] = std::polar(1.0L, 2 * std::acos(-1.0L) * k / n);
  return roots;
}

// Divides n by p where it can, else tries the next p, until n is no more than p. With p = 2, 12
// goes to 6 and 3, then p becomes 3 and is the answer. For n = 1 the loop does not run and the
// answer is 2.
int64_t largest_prime_factor(int64_t n) {
  int64_t p = 2;
  while (p < n) n % p ? ++p : n /= p;
  return p;
}

// The relative error of some results of one line, in units of epsilon.
template <class C, Kind kind, class X, class Y>
double error_of_line(const std::vector<WideComplex>& roots, X in, Y out) {
  const int64_t n = roots.size(), results = kind == real_forward ? n / 2 + 1 : n;
  std::vector<WideComplex> x(n);
  for (int64_t j = 0; j < (kind == real_backward ? n / 2 + 1 : n); ++j) {
    x[j] = wide(in(j));
    if (kind != real_backward) continue;
    // The half that is not given follows from x[n - j] = conj(x[j]): for n = 8, elements 7, 6 and
    // 5 come from 1, 2 and 3. Elements 0 and n / 2 mirror themselves, so just their real parts
    // count. For j = 0 the mirrored index would be n, past the end.
    if (j == 0 || 2 * j == n)
      x[j] = x[j].real();
    else
      x[n - j] = std::conj(x[j]);
  }
  const int64_t places = std::min<int64_t>(results, n > 20000 ? 6 : 60);
  long double gap = 0, size = 0;
  for (int64_t i = 0; i < places; ++i) {
    // Spreads the places evenly from the first result to the last: 1024 results at 60 places give
    // k = 0, 17, 34 and so on to 1023. Taking i itself when all results are checked also avoids a
    // division by zero for n = 1, which has one place.
    const int64_t k = places == results ? i : (results - 1) * i / (places - 1);
    WideComplex want = 0;
    // at is j * k modulo n, kept by addition so that it stays a valid index: for n = 8 and k = 3
    // it runs 0, 3, 6, 1, 4.
    for (int64_t j = 0, at = 0; j < n; ++j, at = (at + k) % n)
      want += x[j] * (is_forward(kind) ? std::conj(roots[at]) : roots[at]);
    gap += std::norm(WideComplex(wide(out(k))) - want);
    size += std::norm(want);
  }
  return std::sqrt(gap / size) / epsilon<C>;
}

template <class C, Kind kind>
void expect_accurate(const std::vector<WideComplex>& roots, bool spares_work = false) {
  const int64_t n = roots.size();
  const double bound = largest_prime_factor(n) > 40 ? 5 : 3;  // the convolution may serve it
  Transform<C, kind> transform(n, spares_work);
  ASSERT_EQ(transform.status, ok);
  ASSERT_EQ(transform.line.n, n);
  Random random(n);
  for (const int64_t lines : {0, 1, 3, 9}) {  // 0: a row
    SCOPED_TRACE(testing::Message() << "n " << n << ", kind " << kind << ", lines " << lines);
    // Three lines get steps of 5 and 4, so there are gaps after them, and mixing up the two steps
    // would show.
    const int64_t width = std::max<int64_t>(lines, 1), is = lines ? width + 2 : 1,
                  os = lines ? width + 1 : 1;
    using T = Transform<C, kind>;
    Matrix<typename T::In> in(width, transform.in_size(), is, random);
    Matrix<typename T::Out> out(width, transform.out_size(), os);
    if constexpr (kind == real_backward)  // not to be read
      for (int64_t l = 0; l < width; ++l) {
        in(l, 0).im = poison<Real<C>>();
        // An odd n has no middle element: for n = 5 the last input, 2, is an ordinary complex
        // number whose imaginary part counts.
        if (n % 2 == 0) in(l, n / 2).im = poison<Real<C>>();
      }
    if (lines)
      transform.columns(lines, in.data(), is, out.data(), os);
    else
      transform.row(in.data(), out.data());
    for (int64_t l = 0; l < width; l += 4) {
      EXPECT_LT(
          (error_of_line<C, kind>(
              roots, [&](int64_t j) { return in(l, j); }, [&](int64_t k) { return out(l, k); })),
          bound);
      if constexpr (kind == real_forward) {
        EXPECT_EQ(out(l, 0).im, 0);
        EXPECT_TRUE(n % 2 || out(l, n / 2).im == 0);
      }
    }
  }
}

template <class C>
void expect_all_accurate(int64_t n) {
  const auto roots = roots_of_one(n);
  expect_accurate<C, forward>(roots);
  expect_accurate<C, backward>(roots);
  expect_accurate<C, real_forward>(roots);
  expect_accurate<C, real_backward>(roots);
}

std::vector<int64_t> lengths() {
  std::vector<int64_t> all{2243, 1164, 841,  375,  411,   999,   1001,   1000,
                           1009, 1024, 2187, 4099, 16384, 65536, 1 << 18};
  for (int64_t n = 1; n <= 512; ++n) all.push_back(n);  // most have functions of their own
  return all;
}

template <class C>
struct Lines : testing::Test {};
TYPED_TEST_SUITE(Lines, ComplexPrecisions);

TYPED_TEST(Lines, MatchTheDefinition) {
  for (const int64_t n : lengths()) expect_all_accurate<TypeParam>(n);
}

// Long rows that go without work memory of their size; a prime length cannot.
TYPED_TEST(Lines, SpareWorkMemory) {
  for (const int64_t n : {65536, 84375, 65537}) {
    const auto roots = roots_of_one(n);
    expect_accurate<TypeParam, forward>(roots, true);
    expect_accurate<TypeParam, backward>(roots, true);
    const Transform<TypeParam, forward> transform(n, true);
    // 65536 elements of 8 bytes, the smaller complex type, are just 512 KiB, so staying below that
    // means the row has no work array of its own size.
    EXPECT_EQ(transform.line.engine->row_bytes() < size_t{512 << 10}, n != 65537);
  }
}

// One line by itself, in place, off alignment, and among others that are full of NaN.
template <class C, Kind kind>
void expect_equal_bits(int64_t n) {
  SCOPED_TRACE(testing::Message() << "n " << n << ", kind " << kind);
  using T = Transform<C, kind>;
  using In = typename T::In;
  using Out = typename T::Out;
  T transform(n);
  ASSERT_EQ(transform.status, ok);
  const Real<C> scale = 0.7;
  Random random;
  const Array<In> in(transform.in_size(), random);
  const auto bytes = [](const auto& x) { return x.size() * sizeof(x[0]); };

  Array<Out> row(transform.out_size());
  transform.row(in.data(), row.data(), scale);
  // In place, the array must hold the longer side: 8 real doubles are 64 bytes but their 5 results
  // 80. The extra real leaves room for the shifted start.
  Array<unsigned char> memory(std::max(bytes(in), bytes(row)) + sizeof(Real<C>));
  for (const size_t offset : {size_t{0}, sizeof(Real<C>)}) {
    void* const place = memory.data() + offset;
    std::memcpy(place, in.data(), bytes(in));
    transform.row(static_cast<In*>(place), static_cast<Out*>(place), scale);
    EXPECT_EQ(std::memcmp(place, row.data(), bytes(row)), 0) << offset;
  }

  // Columns are compared with this single column and not with the row above, so row and columns
  // may differ from each other in their last bits.
  Matrix<Out> alone(1, row.size(), 1);
  transform.columns(1, in.data(), 1, alone.data(), 1, scale);
  const int64_t lines = 11;
  for (const int64_t l : {0, 5, 10}) {
    // At the second distance, rows of some lengths crowd in few sets of the caches.
    for (const int64_t step : {lines, int64_t{n <= 1024 ? 256 : 16}}) {
      Matrix<In> x(lines, in.size(), step);
      Matrix<Out> y(lines, row.size(), step);
      for (int64_t j = 0; j < in.size(); ++j) x(l, j) = in[j];
      transform.columns(lines, x.data(), step, y.data(), step, scale);
      int64_t equal = 0;
      for (int64_t k = 0; k < row.size(); ++k) equal += same_bits(y(l, k), alone(0, k));
      EXPECT_EQ(equal, row.size()) << "line " << l << ", step " << step;
      // Counts down from the matches found above, so zero means that as many elements match in
      // place as apart. Real kinds are left out because their input and output differ in type and
      // length.
      if constexpr (!is_real(kind)) {
        transform.columns(lines, x.data(), step, x.data(), step, scale);
        for (int64_t k = 0; k < row.size(); ++k) equal -= same_bits(x(l, k), alone(0, k));
        EXPECT_EQ(equal, 0) << "in place, line " << l << ", step " << step;
      }
    }
  }
}

// The last of several lines, which fills no vector, is as the first one.
template <class C, Kind kind>
void expect_equal_columns(int64_t n) {
  using T = Transform<C, kind>;
  T transform(n, false, 0);
  ASSERT_EQ(transform.status, ok);
  constexpr int64_t last = 4, lines = last + 1;
  Matrix<typename T::In> x(lines, transform.in_size(), lines);
  Matrix<typename T::Out> y(lines, transform.out_size(), lines);
  Random random;
  for (int64_t j = 0; j < x.cols; ++j) x(0, j) = x(last, j) = random.value<typename T::In>();
  transform.columns(lines, x.data(), lines, y.data(), lines);
  int64_t equal = 0;
  for (int64_t k = 0; k < y.cols; ++k) equal += same_bits(y(0, k), y(last, k));
  EXPECT_EQ(equal, y.cols) << "n " << n << ", kind " << kind;
}

TYPED_TEST(Lines, HaveTheSameBitsEverywhere) {
  for (const int64_t n :
       {1,   2,   7,   8,   13,  15,  16,  17,  30,  34,   47,   51,   64,   97,   105,
        106, 168, 234, 351, 375, 391, 509, 512, 692, 1024, 1009, 2048, 8192, 32768}) {
    expect_equal_bits<TypeParam, forward>(n);
    expect_equal_bits<TypeParam, backward>(n);
    expect_equal_bits<TypeParam, real_forward>(n);
    expect_equal_bits<TypeParam, real_backward>(n);
  }
  for (int64_t n = 1; n <= 2100; ++n) {  // to beyond the longest columns
    expect_equal_columns<TypeParam, forward>(n);
    expect_equal_columns<TypeParam, backward>(n);
    expect_equal_columns<TypeParam, real_forward>(n);
    expect_equal_columns<TypeParam, real_backward>(n);
  }
}

// What others may have left on the stack.
template <class T>
[[gnu::noinline]] void leave_infinities() {
  // 64 KiB are filled below the caller's frame, where the next call will put its own. Without
  // volatile the writes could be dropped, and without noinline the array could become part of the
  // caller's frame.
  volatile T place[(1 << 16) / sizeof(T)];
  for (volatile T& x : place) x = std::numeric_limits<T>::infinity();
}
template <class C, Kind kind>
void expect_no_exception(int64_t n) {
  using T = Transform<C, kind>;
  T transform(n);
  auto* const work = reinterpret_cast<Real<C>*>(transform.work.data());
  const int64_t size = transform.work.size() / sizeof *work, lines = 5;
  Random random;
  const Matrix<typename T::In> in(lines, transform.in_size(), lines, random);
  Matrix<typename T::Out> out(lines, transform.out_size(), lines);
  for (const bool row : {true, false}) {
    // Infinities serve here because arithmetic on quiet NaN raises no flag, while infinity minus
    // infinity or times zero raises FE_INVALID. They are written anew for each round, since the
    // transform before may have overwritten them.
    std::fill_n(work, size, std::numeric_limits<Real<C>>::infinity());
    leave_infinities<Real<C>>();
    std::feclearexcept(FE_ALL_EXCEPT);
    row ? transform.row(in.data(), out.data())
        : transform.columns(lines, in.data(), lines, out.data(), lines);
    EXPECT_FALSE(std::fetestexcept(FE_INVALID))
        << "n " << n << ", kind " << kind << ", row " << row;
  }
}

TYPED_TEST(Lines, RaiseNoExceptionForWhatLiesInTheirMemory) {
  for (const int64_t n : lengths()) {
    expect_no_exception<TypeParam, forward>(n);
    expect_no_exception<TypeParam, backward>(n);
    expect_no_exception<TypeParam, real_forward>(n);
    expect_no_exception<TypeParam, real_backward>(n);
  }
}

// Result 0 of equal numbers is their sum. With a long prime length, one chain would lose two
// digits.
TYPED_TEST(Lines, AddUpManyNumbers) {
  using R = Real<TypeParam>;
  const int64_t n = 5099;
  Transform<TypeParam, forward> t(n);
  std::vector<TypeParam> x(n, {R(.1), 0});
  t.row(x.data(), x.data());
  // The sum is compared with n times the rounded R(.1), multiplied in double, so that the rounding
  // of .1 itself is not counted as an error of the transform.
  EXPECT_NEAR(x[0].re / (R(.1) * double(n)), 1, 12 * std::numeric_limits<R>::epsilon());
}

TYPED_TEST(Lines, AreNotMadeWithoutMemoryOrLength) {
  const auto made = [](int64_t n, auto line) {
    Memory memory;
    return make_line(n, memory, &line);
  };
  for (const int64_t n : {0, -5}) {
    EXPECT_EQ(made(n, Line<TypeParam>{}), invalid);
    EXPECT_EQ(made(n, RealLine<TypeParam>{}), invalid);
  }
  // Sizes in bytes would overflow 64 bits here: at 8 bytes an element, the first length wraps to 0
  // and the second to 8, which an allocator would gladly grant.
  for (const int64_t n : {int64_t{1} << 62, (int64_t{1} << 61) + 1}) {
    EXPECT_EQ(made(n, Line<TypeParam>{}), no_memory);
    EXPECT_EQ(made(n, RealLine<TypeParam>{}), no_memory);
  }
  const int64_t before = qel_core_live_blocks();
  for (const int64_t n : {16, 15, 375, 509, 1000, 8192, 1009, 2018}) {
    const auto expect_refusals = [&](auto line) {
      Status status = no_memory;
      int64_t refused = 0;
      // Refuses a later allocation in each round until make_line gets through. More than one round
      // shows that a refusal was reported, and the count of live blocks shows that neither failed
      // nor finished lines left memory behind.
      while (status != ok) {
        RefuseAllocation refuse(++refused);
        status = made(n, line);
        ASSERT_TRUE(status == ok || status == no_memory);
      }
      EXPECT_GT(refused, 1);
      EXPECT_EQ(qel_core_live_blocks(), before);
    };
    expect_refusals(Line<TypeParam>{});
    expect_refusals(RealLine<TypeParam>{});
  }
}

}  // namespace
}  // namespace qel::dft
