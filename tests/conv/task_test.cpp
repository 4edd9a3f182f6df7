// Tasks as a core library makes and executes them, beside plain sums.

#include <gtest/gtest.h>

#include <algorithm>
#include <complex>
#include <functional>
#include <numeric>
#include <vector>

#include "core_api/memory.hpp"
#include "kernel_api/conv.hpp"
#include "simd/lane_sum.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

using Ints = std::vector<int32_t>;
using Wide = std::complex<double>;

// Lifts an element of any of the types to a double complex number, a real one with a zero
// imaginary part, so that one reference sum serves them all.
template <class T>
Wide wide(T x) {
  if constexpr (Complex<T>)
    return {x.re, x.im};
  else
    return x;
}
// Goes the other way; a real type drops the imaginary part, which lets the same test data be
// written for real and complex types.
template <class T>
T narrow(Wide x) {
  if constexpr (Complex<T>)
    return {Real<T>(x.real()), Real<T>(x.imag())};
  else
    return T(x.real());
}

// The shape of one task, with an entry per dimension in each list. start and step may stay empty,
// and then make() does not set them. Mode 1 is the direct sum and mode 2 the one by transforms.
struct Task {
  int kind, mode;  // kind 1: convolution
  Ints x, y, z, start, step;
  int internal = 0;  // precision; 0: that of the data
  int dims() const { return x.size(); }
};

// Creates a task and then applies start, step and precision as edits. The caller owns the task and
// has to delete it. Creation is expected to succeed even for impossible shapes, which are refused
// at execution.
template <class T>
ConvTask* make(const Task& t) {
  ConvTask* task = nullptr;
  // The size of the real part decides, so a single complex number counts as single although it
  // takes 8 bytes.
  const int precision = sizeof(Real<T>) == 4 ? 1 : 2;
  EXPECT_EQ(qel_conv_avx2_newtask(&task, t.kind, 0, t.mode, Complex<T> ? 2 : 1, precision, t.dims(),
                                  t.x.data(), t.y.data(), t.z.data()),
            0);
  // An empty list or a zero precision is not passed on, which leaves the task with its own
  // defaults.
  const auto edit = [&](int32_t identifier, const int32_t* value, bool given) {
    const int32_t status = given ? qel_conv_avx2_edittask(task, identifier, value) : 0;
    EXPECT_EQ(status, 0);
  };
  edit(5, t.start.data(), t.start.size());
  edit(6, t.step.data(), t.step.size());
  edit(9, &t.internal, t.internal);
  return task;
}

// Takes a task through its whole life. The status of the execution goes back to the caller, who
// may expect a failure, while the deletion has to succeed in any case.
template <class T>
int32_t execute(const Task& t, const T* x, const int32_t* sx, const T* y, const int32_t* sy, T* z,
                const int32_t* sz) {
  ConvTask* task = make<T>(t);
  const int32_t status = qel_conv_avx2_exec(task, x, sx, y, sy, z, sz);
  EXPECT_EQ(qel_conv_avx2_deletetask(&task), 0);
  return status;
}

// Counts k up like an odometer with the first dimension the fastest: for n = {2, 3} come {0, 0},
// {1, 0}, {0, 1} and so on. After the last index it returns false and leaves k at zeros, ready for
// another round. Loops test it at their end, so every extent must be at least 1.
bool next(Ints& k, const Ints& n) {
  for (size_t d = 0; d < n.size(); ++d) {
    if (++k[d] < n[d]) return true;
    k[d] = 0;
  }
  return false;
}

// Offset of element k from the lowest address. A negative step stores the dimension from its far
// end: with n = 4 and step -2, element 0 lies at 6 and element 3 at 0.
int64_t place(const Ints& k, const Ints& n, const Ints& step) {
  int64_t at = 0;
  for (size_t d = 0; d < n.size(); ++d)
    at += step[d] < 0 ? int64_t{n[d] - 1 - k[d]} * -step[d] : int64_t{k[d]} * step[d];
  return at;
}

// The reference: it goes through all of x and adds the products whose partner in y exists. start
// and step are read in every dimension, so a task that leaves them empty cannot be passed here.
template <class T>
Wide plain_sum(const Task& t, const Ints& k, const Array<T>& x, const Ints& sx, const Array<T>& y,
               const Ints& sy) {
  Wide sum = 0;
  Ints i(t.dims()), j(t.dims());
  do {
    bool meets = true;
    for (int d = 0; d < t.dims(); ++d) {
      // p is the position of result k among all possible ones. Kind 1 pairs x[i] with y[p - i],
      // the other kind with y[p + i].
      const int p = t.start[d] + k[d] * t.step[d];
      j[d] = t.kind == 1 ? p - i[d] : p + i[d];
      // One dimension out of range is enough to drop the product, and y is indexed only after all
      // have been tested.
      meets &= j[d] >= 0 && j[d] < t.y[d];
    }
    if (meets) sum += wide(x[place(i, t.x, sx)]) * wide(y[place(j, t.y, sy)]);
  } while (next(i, t.x));
  return sum;
}

class Tasks {
 public:
  Random random;
  int pick(int low, int high) { return random.integer(low, high); }
  Task task(int dims, int longest, int mode) {
    Task t{pick(1, 2), mode};
    for (int d = 0; d < dims; ++d) {
      // Operands of nx and ny elements meet in nx + ny - 1 positions, which is the length of the
      // full result.
      const int nx = pick(1, longest), ny = pick(1, d ? longest : 3 * longest), all = nx + ny - 1;
      // Mostly a start in the first third, otherwise the very last position: with all = 10 that is
      // 0 to 3, or 9.
      const int first = pick(0, 3) ? pick(0, all - 1) / 3 : all - 1,
                q = pick(0, 2) ? 1 : pick(1, 4);
      t.x.push_back(nx), t.y.push_back(ny), t.step.push_back(q);
      // Positions of a convolution count from 0, those of a correlation from -(nx - 1), where the
      // last element of x meets the first of y.
      t.start.push_back(first - (t.kind == 1 ? 0 : nx - 1));
      // Keeps the last result within the full one: with all = 10, first = 3 and q = 4 there are at
      // most 6 / 4 + 1 = 2 results, at 3 and 7.
      t.z.push_back(pick(1, (all - 1 - first) / q + 1));
    }
    return t;
  }
  // Strides, and how many elements they span.
  std::pair<Ints, int64_t> strides(const Ints& n, bool may_repeat) {
    Ints s;
    int64_t span = 1;
    for (const int m : n) {
      // A step is at least the span of the dimensions before it, so that different indices never
      // share a place; a doubled one leaves gaps.
      const int step = span * pick(1, 2);
      // For n = {3, 2}, step 2 gives a span of 2 * 2 + 1 = 5, and then step 5 one of 5 * 1 + 5 =
      // 10. The farthest element is at 4 + 5 = 9.
      span = int64_t{step} * (m - 1) + span;
      // A step of 0 reads one element again and again. That suits operands but not results, which
      // would overwrite each other.
      s.push_back(may_repeat && !pick(0, 9) ? 0 : pick(0, 2) ? step : -step);
    }
    return {s, span};
  }
  template <class T>
  Array<T> small_integers(int64_t n) {
    Array<T> a(n);
    // Products of such small integers add up without rounding, even in floats as long as sums stay
    // below 2^24. The bound of zero for mode 1 rests on this.
    a.fill([&](auto) { return narrow<T>(Wide(pick(-8, 8), pick(-8, 8))); });
    return a;
  }
};

// Executes one task with random strides and holds every result against plain_sum. A failed ASSERT
// leaves only this function, so callers that loop have to look at HasFatalFailure themselves.
template <class T>
void compare(Tasks& tasks, const Task& t) {
  const auto [sx, nx] = tasks.strides(t.x, true);
  const auto [sy, ny] = tasks.strides(t.y, true);
  const auto [sz, nz] = tasks.strides(t.z, false);
  const auto x = tasks.small_integers<T>(nx), y = tasks.small_integers<T>(ny);
  Array<T> z(nz), expected(nz);
  ASSERT_EQ(execute(t, x.data(), sx.data(), y.data(), sy.data(), z.data(), sz.data()), 0);
  double taps = 1;
  // The most products that one result can have; the bound for the other modes grows with it.
  for (int d = 0; d < t.dims(); ++d) taps *= std::min(t.x[d], t.y[d]);
  const double bound = t.mode == 1 ? 0 : 200 * (1 + taps) * std::numeric_limits<Real<T>>::epsilon();
  Ints k(t.dims());
  do {
    const int64_t at = place(k, t.z, sz);
    const Wide sum = plain_sum(t, k, x, sx, y, sy);
    ASSERT_LE(std::abs(wide(z[at]) - sum), bound)
        << "dims " << t.dims() << " kind " << t.kind << " mode " << t.mode << " at " << at;
    // A result that has passed is replaced by what the untouched array holds there. After the loop
    // z can equal expected only if nothing between the results was written.
    z[at] = expected[at];
  } while (next(k, t.z));
  EXPECT_EQ(z, expected) << "something was written between the results";
}

template <class T>
class Convolution : public testing::Test {};
TYPED_TEST_SUITE(Convolution, Precisions);

TYPED_TEST(Convolution, IsThePlainSum) {
  Tasks tasks;
  // Indexed by the number of dimensions, so the first entry is not used. Extents shrink as
  // dimensions grow, because the plain sum visits all of x for every result.
  const int longest[] = {0, 60, 14, 6, 4, 3, 2, 2};
  for (int i = 0; i < 1400 && !this->HasFatalFailure(); ++i) {
    const int dims = 1 + i % 7;
    Task t = tasks.task(dims, longest[dims], tasks.pick(0, 2));
    // Only single precision data choose between single and double sums; double data keep the
    // precision of their own.
    if (sizeof(Real<TypeParam>) == 4) t.internal = tasks.pick(1, 2);
    compare<TypeParam>(tasks, t);
  }
  // Here the modes are 0 and 2 only, with one dimension and operands of up to 2500 and 7500
  // elements.
  for (int i = 0; i < 30 && !this->HasFatalFailure(); ++i)  // blocks, and both ends of them
    compare<TypeParam>(tasks, tasks.task(1, i % 3 ? 300 : 2500, 2 * (i % 2)));
}

// Large enough for several threads, which share blocks, tiles, or the rows of a volume.
TYPED_TEST(Convolution, IsTheSameOnManyThreads) {
  using T = TypeParam;
  Tasks tasks;
  const WithThreads five(5);
  // The third task asks for a part: its second dimension starts at 20 with step 3, so its 230
  // results end at 20 + 229 * 3 = 707, short of the last position, 711.
  for (Task t : {Task{1, 1, {100}, {60000}, {60099}}, Task{2, 1, {12, 13}, {500, 400}, {511, 412}},
                 Task{1, 1, {12, 13}, {500, 700}, {490, 230}, {17, 20}, {1, 3}},
                 Task{1, 1, {3, 2, 4}, {64, 66, 65}, {66, 67, 68}}}) {
    const auto count = [](const Ints& n) {
      return std::accumulate(n.begin(), n.end(), int64_t{1}, std::multiplies());
    };
    const int64_t nx = count(t.x), nz = count(t.z);
    const auto x = tasks.small_integers<T>(nx), y = tasks.small_integers<T>(count(t.y));
    Array<T> direct(nz), fft(nz);
    // Null strides stand for elements without gaps, the first dimension the fastest.
    ASSERT_EQ(execute<T>(t, x.data(), nullptr, y.data(), nullptr, direct.data(), nullptr), 0);
    t.mode = 2;
    ASSERT_EQ(execute<T>(t, x.data(), nullptr, y.data(), nullptr, fft.data(), nullptr), 0);
    const double bound = 200 * nx * std::numeric_limits<Real<T>>::epsilon();
    for (int64_t k = 0; k < nz; ++k)
      ASSERT_LE(std::abs(wide(fft[k]) - wide(direct[k])), bound) << t.dims() << " at " << k;
  }
}

// Parts of a result, whatever their steps, have the bits of the whole.
TYPED_TEST(Convolution, OfOneDimensionHasOneOrder) {
  using T = TypeParam;
  Tasks tasks;
  for (const int taps : {1, 7, 8, 9, 31, 64, 101}) {
    const int n = 150, all = n + taps - 1;
    const Array<T> x(taps, tasks.random), y(n, tasks.random);
    Array<T> whole(all);
    ASSERT_EQ(execute<T>({1, 1, {taps}, {n}, {all}}, x.data(), nullptr, y.data(), nullptr,
                         whole.data(), nullptr),
              0);
    for (int i = 0; i < 40; ++i) {
      // The count is limited by the start, so that a part ends at the last of all results or
      // before it.
      const int start = tasks.pick(0, all - 1), count = tasks.pick(1, all - start);
      const int32_t step = tasks.pick(1, 3);
      Array<T> part((count - 1) * step + 1), spread(2 * n - 1);
      // y is stored backwards in every second place. With a stride of -2 the first element is read
      // from the far end, spread[298], which holds y[0].
      for (int j = 0; j < n; ++j) spread[2 * j] = y[n - 1 - j];
      const int32_t back = -2;
      ASSERT_EQ(execute<T>({1, 1, {taps}, {n}, {count}, {start}}, x.data(), nullptr, spread.data(),
                           &back, part.data(), &step),
                0);
      for (int j = 0; j < count; ++j)
        ASSERT_TRUE(same_bits(part[j * step], whole[start + j])) << taps << " taps, " << start + j;
    }
  }
}

// The stated order of additions, on both sides of an end too: taps that meet nothing leave the
// others in their lanes. The shorter operand gives the taps.
template <class T>
void check_order() {
  constexpr int lanes = sizeof(T) == 4 ? 8 : 4, ny = 90;
  Random random;
  for (const int nx : {3, 8, 21, 64, 101}) {
    const int all = nx + ny - 1, taps = std::min(nx, ny);
    const Array<T> x(nx, random), y(ny, random);
    // u is the shorter operand, which gives the taps, and v the longer one. At 101 elements x is
    // the longer, as y has 90.
    const Array<T>&u = nx < ny ? x : y, &v = nx < ny ? y : x;
    // With zeros on both sides every tap finds a factor, even beyond an end of v. Those taps add
    // zero, and the others keep their places in the lanes.
    Array<T> z(all), padded(v.size() + 2 * taps, T{});
    std::copy_n(v.data(), v.size(), padded.data() + taps);
    ASSERT_EQ(execute<T>({2, 1, {nx}, {ny}, {all}}, x.data(), nullptr, y.data(), nullptr, z.data(),
                         nullptr),
              0);
    for (int k = 0; k < all; ++k) {
      // Result k pairs tap 0 with the element at k - (nx - 1) of y, which the padding of nx moves
      // to k + 1. If y gives the taps, v is x and the window moves backwards, from all - k.
      const T* const beside = padded.data() + (nx < ny ? k + 1 : all - k);
      const T sum = lane_sum<plan({.lanes = lanes})>(taps, T{}, [&]<class V>(int64_t j) {
        return Factors<V>{load<V>(u.data() + j), load<V>(beside + j)};
      });
      ASSERT_TRUE(same_bits(z[k], sum)) << nx << " elements of x, " << k;
    }
  }
}
TEST(Correlation, AddsInLanes) {
  check_order<float>();
  check_order<double>();
}

// In several dimensions term by term, the first dimension the fastest, whichever is the longest.
TEST(Correlation, AddsTermByTerm) {
  Random random;
  for (const Task& t : {Task{2, 1, {3, 4}, {100, 3}, {102, 6}, {-2, -3}, {1, 1}},
                        Task{2, 1, {3, 4}, {3, 100}, {5, 103}, {-2, -3}, {1, 1}},
                        Task{2, 1, {3, 4, 2}, {2, 90, 3}, {4, 46, 4}, {-2, -3, -1}, {1, 2, 1}},
                        Task{2, 1, {3, 4, 2}, {2, 3, 90}, {4, 6, 91}, {-2, -3, -1}, {1, 1, 1}}}) {
    const auto dense = [](const Ints& n) {
      // Steps of a dense array with its size as one more entry: {3, 4} gives {1, 3, 12}. place()
      // does not look at the last, which serves as the length below.
      Ints step{1};
      for (const int m : n) step.push_back(step.back() * m);
      return step;
    };
    const Ints sx = dense(t.x), sy = dense(t.y), sz = dense(t.z);
    const Array<double> x(sx.back(), random), y(sy.back(), random);
    Array<double> z(sz.back());
    ASSERT_EQ(execute(t, x.data(), nullptr, y.data(), nullptr, z.data(), nullptr), 0);
    Ints k(t.dims());
    do {
      double sum = 0;
      Ints i(t.dims()), j(t.dims());
      do {
        bool meets = true;
        for (int d = 0; d < t.dims(); ++d) {
          j[d] = t.start[d] + k[d] * t.step[d] + i[d];
          meets &= j[d] >= 0 && j[d] < t.y[d];
        }
        if (meets) sum += x[place(i, t.x, sx)] * y[place(j, t.y, sy)];
      } while (next(i, t.x));
      // Equality is exact on random doubles, so the additions have to come in the order of this
      // loop, and not only to a close value.
      ASSERT_EQ(z[place(k, t.z, sz)], sum) << t.dims() << " dimensions";
    } while (next(k, t.z));
  }
}

TEST(ConvolutionOfSingles, KeepsDoubleSums) {
  // The sum is 2^24 + 1 - 2^24. A float cannot hold 2^24 + 1, so single sums would end at 0,
  // double ones at 1.
  const float x[] = {1, 1, 1}, y[] = {1 << 24, 1, -(1 << 24)};
  for (const int mode : {0, 1, 2}) {
    float z = 0;
    // One result at position 2, where all three products meet, with the last entry asking for
    // double sums.
    Task t{1, mode, {3}, {3}, {1}, {2}, {}, 2};
    EXPECT_EQ(execute<float>(t, x, nullptr, y, nullptr, &z, nullptr), 0);
    EXPECT_EQ(z, 1);
  }
}

// What is not finite reaches the results that it belongs to, and no others.
TYPED_TEST(Convolution, KeepsToItselfWhatIsNotFinite) {
  using T = TypeParam;
  const int taps = 11, n = 70, all = n + taps - 1;
  for (const double bad : {std::numeric_limits<double>::infinity(), std::nan("")})
    for (const int dims : {1, 2})
      for (const int bad_tap : {-1, 0, taps - 1})
        for (const int bad_element : {-1, 0, 35, n - 1}) {
          // Everything else is one, so a result that is not finite can come only from the bad
          // places. An index of -1 stands for none.
          Array<T> x(taps, narrow<T>(1)), y(n, narrow<T>(1)), z(all);
          if (bad_tap >= 0) x[bad_tap] = narrow<T>(bad);
          if (bad_element >= 0) y[bad_element] = narrow<T>(bad);
          Task t{1, 1, {taps}, {n}, {all}};
          // A second dimension of extent 1 keeps the numbers the same and sends them through a
          // task of two dimensions.
          if (dims == 2) t.x.push_back(1), t.y.push_back(1), t.z.push_back(1);
          ASSERT_EQ(execute<T>(t, x.data(), nullptr, y.data(), nullptr, z.data(), nullptr), 0);
          for (int k = 0; k < all; ++k) {
            // Tap 10 takes part in results 10 to 79, element 35 in results 35 to 45. These have to
            // show it and the rest must stay finite.
            const bool tap = bad_tap >= 0 && k >= bad_tap && k - bad_tap < n;
            const bool element = bad_element >= 0 && k >= bad_element && k - bad_element < taps;
            ASSERT_EQ(std::isfinite(wide(z[k]).real()), !tap && !element)
                << dims << " dimensions, " << k;
          }
        }
}

// Elements and taps beside the part of a result that is asked for play no part, on either road.
TYPED_TEST(Convolution, ReadsWhatAPartNeeds) {
  using T = TypeParam;
  const T one = narrow<T>(1), infinity = narrow<T>(std::numeric_limits<double>::infinity());
  for (const int kind : {1, 2})
    for (const int mode : {1, 2})
      for (const int dims : {1, 2})
        for (const bool long_x : {false, true}) {
          const int nx = long_x ? 900 : 100, ny = long_x ? 100 : 900, nz = 80;
          // the first results of a convolution need the first taps and elements, those of a
          // correlation the last taps
          Array<T> x(nx, infinity), y(ny, infinity), z(nz);
          // Result k of a convolution needs x[0] to x[k], of a correlation the last k + 1 elements
          // of x, and y[0] to y[k] in both. The rest stays infinite.
          for (int i = 0; i < nz; ++i) {
            x[kind == 1 ? i : nx - 1 - i] = one;
            y[i] = one;
          }
          Task t{kind, mode, {nx}, {ny}, {nz}};
          if (dims == 2) t.x.push_back(1), t.y.push_back(1), t.z.push_back(1);
          ASSERT_EQ(execute<T>(t, x.data(), nullptr, y.data(), nullptr, z.data(), nullptr), 0);
          // Result k is a sum of k + 1 products of ones, and any infinite factor that got in would
          // spoil it.
          for (int k = 0; k < nz; ++k)
            ASSERT_NEAR(wide(z[k]).real(), k + 1, 1e-3)
                << "kind " << kind << " mode " << mode << " dims " << dims << " at " << k;
        }
}

// Results may take the place of either operand.
TYPED_TEST(Convolution, WorksInPlace) {
  using T = TypeParam;
  Tasks tasks;
  for (const int mode : {0, 1, 2})
    for (const Task& t :
         {Task{1, mode, {20}, {9000}, {9000}, {10}}, Task{2, mode, {100}, {9000}, {9000}, {-50}},
          Task{1, mode, {3, 3}, {90, 80}, {90, 80}, {1, 1}},
          Task{2, mode, {90, 80}, {20, 30}, {90, 80}, {-80, -60}}}) {
      const int last = t.dims() - 1, nx = t.x[0] * (last ? t.x[1] : 1),
                ny = t.y[0] * (last ? t.y[1] : 1), nz = t.z[0] * (last ? t.z[1] : 1);
      auto x = tasks.small_integers<T>(nx), y = tasks.small_integers<T>(ny);
      Array<T> z(nz);
      // The reference has to be computed first, since the second run destroys the operand whose
      // place it takes.
      ASSERT_EQ(execute<T>(t, x.data(), nullptr, y.data(), nullptr, z.data(), nullptr), 0);
      // Results have the extents of the larger operand in each of these tasks, so they fill its
      // place exactly.
      T* const place = nx > ny ? x.data() : y.data();
      ASSERT_EQ(execute<T>(t, x.data(), nullptr, y.data(), nullptr, place, nullptr), 0);
      const double bound = mode == 1 ? 0 : 1e4 * std::numeric_limits<Real<T>>::epsilon() * nx;
      for (int k = 0; k < nz; ++k)
        ASSERT_LE(std::abs(wide(place[k]) - wide(z[k])), bound) << "mode " << mode << " at " << k;
    }
}

struct Refused {
  Task task;
  int32_t status;
  int missing = 0;  // bits: x, y, z
};

TEST(ConvolutionTask, RefusesWhatCannotBe) {
  // Of 3 and 4 elements there are 6 positions: 0 to 5 for kind 1, -2 to 3 for kind 2. Hence a
  // start of 6 or -1, or of -3 or 4, is refused, and so is a seventh result. Rows with several
  // faults fix which one is reported: in one dimension a zero extent of x comes before a missing
  // y, while in two a missing z comes before it.
  const Refused cases[] = {
      {{1, 1, {3}, {4}, {6}}, -2331, 7},
      {{1, 1, {0}, {4}, {6}}, -2311, 6},
      {{1, 1, {3}, {4}, {6}}, -2332, 2},
      {{1, 1, {3}, {0}, {6}}, -2312, 4},
      {{1, 1, {3}, {4}, {0}}, -2313},
      {{1, 1, {3}, {4}, {7}}, -2303},
      {{1, 1, {3}, {4}, {1}, {6}}, -2302},
      {{1, 1, {3}, {4}, {1}, {-1}}, -2302},
      {{2, 1, {3}, {4}, {1}, {-3}}, -2302},
      {{2, 0, {3}, {4}, {1}, {4}}, -2302},
      {{1, 0, {3}, {4}, {1}, {0}, {0}}, -2303},
      {{1, 0, {3}, {4}, {3}, {0}, {INT32_MAX}}, -2303},
      {{1, 0, {INT32_MAX}, {INT32_MAX}, {1}}, -2302},
      {{1, 0, {0, 3}, {4, 4}, {1, 1}}, -2333, 4},
      {{1, 2, {3, 0}, {4, 4}, {1, 1}, {9, 0}}, -2302},
      {{1, 2, {3, 3}, {4, 4}, {1, 7}}, -2303},
      {{1, 2, {3, 0}, {4, 4}, {1, 1}}, -2311},
      {{1, 2, {3, 3}, {4, 0}, {1, 1}}, -2312},
      {{1, 2, {3, 3}, {4, 4}, {1, 0}}, -2313},
      {{1, 0, {}, {}, {}}, -2301, 7},
      {{1, 0, Ints(9, 1), Ints(9, 1), Ints(9, 1)}, -2301},
      {{1, 0, {3}, {4}, {6}, {}, {}, 1}, -2000},
  };
  const double x[64] = {}, y[64] = {};
  for (const Refused& c : cases) {
    // The first element is a mark: a refused task must not write to its results.
    double z[64] = {77};
    Task t = c.task;
    const int32_t none = 0;
    // data() of an empty vector may be null, which would make the creation fail and not the
    // execution that is meant here.
    t.x.reserve(1), t.y.reserve(1), t.z.reserve(1);  // no null pointers
    ConvTask* task = make<double>(t);
    const auto run = [&](int missing) {
      return qel_conv_avx2_exec(task, missing & 1 ? nullptr : x, nullptr, missing & 2 ? nullptr : y,
                                nullptr, missing & 4 ? nullptr : z, nullptr);
    };
    EXPECT_EQ(run(c.missing), c.status);
    EXPECT_EQ(z[0], 77);
    // failed for good
    ConvTask* copy = nullptr;
    // All pointers are given this time, yet the first status has to come back, from edits and
    // copies as well. Only deletion still works.
    EXPECT_EQ(run(0), c.status);
    EXPECT_EQ(qel_conv_avx2_edittask(task, 3, &none), c.status);
    EXPECT_EQ(qel_conv_avx2_copytask(&copy, task), c.status);
    EXPECT_EQ(copy, nullptr);
    EXPECT_EQ(qel_conv_avx2_deletetask(&task), 0);
    EXPECT_EQ(task, nullptr);
  }
  double z = 0;
  const int32_t zero = 0;
  // A step of zero is refused for results even when there is only one of them.
  EXPECT_EQ(execute<double>({1, 0, {1}, {1}, {1}}, x, nullptr, y, nullptr, &z, &zero), -2323);
}

TEST(ConvolutionTask, IsEditedCopiedAndDeleted) {
  const int32_t nx = 2, ny = 3, nz = 2, back = -1, one = 1;
  const double x[] = {1, 10}, y[] = {1, 2, 3};
  ConvTask *task = nullptr, *copy = nullptr;
  EXPECT_EQ(qel_conv_avx2_newtask(&task, 1, 0, 0, 1, 2, 1, nullptr, &ny, &nz), -5);
  // x and its stride are bound to the task here, so that execx later takes only y and z. The
  // stride of -1 makes x read as {10, 1}.
  ASSERT_EQ(qel_conv_avx2_newtaskx(&task, 1, 0, 0, 1, 2, 1, &nx, &ny, &nz, x, &back), 0);
  int32_t start = 1;
  ASSERT_EQ(qel_conv_avx2_edittask(task, 5, &start), 0);
  ASSERT_EQ(qel_conv_avx2_edittask(task, 3, &one), 0);
  ASSERT_EQ(qel_conv_avx2_edittask(task, 4, &nz), 0);
  // The edit must have taken the value and not the address: from position 3 the results would not
  // be those expected below.
  start = 3;
  ASSERT_EQ(qel_conv_avx2_copytask(&copy, task), 0);
  EXPECT_EQ(copy->mode, 1);
  EXPECT_EQ(copy->opaque_option, 2);
  EXPECT_EQ(qel_conv_avx2_edittask(task, 2, &one), -2212);
  // The original goes before the copy is executed, so the copy may not lean on anything that
  // belongs to it.
  EXPECT_EQ(qel_conv_avx2_deletetask(&task), 0);
  double z[2];
  ASSERT_EQ(qel_conv_avx2_execx(copy, y, nullptr, z, nullptr), 0);  // {10, 1} with {1, 2, 3}
  // Positions 1 and 2 of the convolution: 10 * 2 + 1 * 1 = 21 and 10 * 3 + 1 * 2 = 32.
  EXPECT_EQ(z[0], 21);
  EXPECT_EQ(z[1], 32);

  copy->extension = copy;  // only looked at
  // An extension without a function to copy it makes the copy fail, and the target is null
  // afterwards.
  EXPECT_EQ(qel_conv_avx2_copytask(&task, copy), -2230);
  EXPECT_EQ(task, nullptr);
  // The pointer leads to the task itself, so it has to be taken out before the deletion gets to
  // see an extension.
  copy->extension = nullptr;
  EXPECT_EQ(qel_conv_avx2_edittask(copy, 20, &one), -2211);
  EXPECT_EQ(qel_conv_avx2_deletetask(&copy), 0);
  // The first deletion has set the pointer to null, and deleting null succeeds; only a missing
  // address is an error.
  EXPECT_EQ(qel_conv_avx2_deletetask(&copy), 0);
  EXPECT_EQ(qel_conv_avx2_deletetask(nullptr), -5);
}

// Without a start, only kind 2 begins where the operands first meet.
TEST(ConvolutionTask, BeginsWhereItsKindSays) {
  // Kind 1 starts with 1 * 1 and kind 2 with 10 * 1, where one pair meets. The others start at
  // position 0 of a correlation, 1 * 1 + 10 * 2 = 21.
  const double x[] = {1, 10}, y[] = {1, 2, 3}, first[] = {21, 1, 10, 21};
  for (const int kind : {0, 1, 2, 3})
    for (const int mode : {0, 1, 2}) {
      double z = 0;
      EXPECT_EQ(execute<double>({kind, mode, {2}, {3}, {1}}, x, nullptr, y, nullptr, &z, nullptr),
                0);
      EXPECT_EQ(z, first[kind]) << kind;
    }
}

// A copy gets an extension of its own, and each is released with its task.
void* number(int value) {
  // The block comes from the library's own allocator, so that the count of live blocks includes
  // it. The callbacks below do not free it; the library does.
  return new (core::qel_serv_malloc(sizeof(int), alignof(int))) int(value);
}
// Not a local variable, because a lambda that becomes a plain function pointer cannot capture one.
int released = 0;
TEST(ConvolutionTask, CopiesAndReleasesItsExtension) {
  const int32_t n = 1;
  const int64_t before = qel_core_live_blocks();
  ConvTask *task = nullptr, *copy = nullptr;
  ASSERT_EQ(qel_conv_avx2_newtask(&task, 1, 0, 0, 1, 2, 1, &n, &n, &n), 0);
  task->extension = number(1);
  // The callback gets the address of the pointer to the original's extension and puts a new block
  // in its place, here with 2 for the copy.
  task->extension_copy = [](ConvTask*, void** extension) {
    *extension = number(*static_cast<int*>(*extension) + 1);
    return 0;
  };
  task->extension_free = [](ConvTask*, void* extension) {
    released = *static_cast<int*>(extension);
    return 0;
  };
  ASSERT_EQ(qel_conv_avx2_copytask(&copy, task), 0);
  EXPECT_EQ(qel_conv_avx2_deletetask(&copy), 0);
  EXPECT_EQ(released, 2);

  task->extension_copy = [](ConvTask*, void**) { return 1; };
  EXPECT_EQ(qel_conv_avx2_copytask(&copy, task), -2230);
  EXPECT_EQ(copy, nullptr);
  task->extension_free = nullptr;
  // Without a function to release the extension the deletion reports an error, but the count below
  // shows that the memory is given back all the same.
  EXPECT_EQ(qel_conv_avx2_deletetask(&task), -2240);
  EXPECT_EQ(qel_core_live_blocks(), before);
}

// A task keeps its transforms. Another start leaves other lengths to transform.
TEST(ConvolutionTask, IsExecutedAgainAfterAChange) {
  Tasks tasks;
  const Task first{1, 2, {9, 12}, {30, 20}, {16, 15}, {0, 0}},
      second{1, 2, {9, 12}, {30, 20}, {16, 15}, {8, 11}};
  const auto x = tasks.small_integers<double>(108), y = tasks.small_integers<double>(600);
  ConvTask* task = make<double>(first);
  // The repeated first task can use what was kept, the second must not, and the return to the
  // first has to replace it once more.
  for (const Task& t : {first, first, second, first}) {
    Array<double> z(240), expected(240);
    // Any edit of the start, even to the same value, takes back the mark that the task has been
    // checked; the next execution sets it again.
    ASSERT_EQ(qel_conv_avx2_edittask(task, 5, t.start.data()), 0);
    EXPECT_EQ(task->checked, 0);
    ASSERT_EQ(qel_conv_avx2_exec(task, x.data(), nullptr, y.data(), nullptr, z.data(), nullptr), 0);
    EXPECT_EQ(task->checked, 1);
    // A new task that has kept nothing gives the reference, and the results have to be equal, not
    // just close.
    ASSERT_EQ(execute<double>(t, x.data(), nullptr, y.data(), nullptr, expected.data(), nullptr),
              0);
    EXPECT_EQ(z, expected);
  }
  EXPECT_EQ(qel_conv_avx2_deletetask(&task), 0);
}

TEST(ConvolutionTask, LeavesNothingBehindWithoutMemory) {
  const Task tasks[] = {{1, 1, {70}, {900}, {969}},
                        {2, 0, {70}, {900}, {969}},
                        {1, 1, {9, 12}, {30, 20}, {38, 31}, {}, {2, 1}},
                        {1, 2, {9, 12}, {30, 20}, {38, 31}}};
  for (Task t : tasks) {
    // Every second of the 38 positions in the first dimension leaves 19 results, at 0 to 36.
    if (t.step.size()) t.z[0] = 19;
    const std::vector<double> x(1000, 1.), y(1000, 1.), untouched(2000, 77.);
    int refusals = 0;
    // Refuses the first allocation, then the second and so on, until an execution gets through
    // without meeting a refusal. Thus each allocation fails once.
    for (int32_t status = -1; status; ++refusals) {
      std::vector<double> z = untouched;
      const int64_t before = qel_core_live_blocks();
      ConvTask* task = make<double>(t);
      {
        // The refusal ends with this scope, before the deletion and the vectors of the next round.
        // The task was made before it, so only the execution is hit.
        const RefuseAllocation refuse(refusals + 1);
        status = qel_conv_avx2_exec(task, x.data(), nullptr, y.data(), nullptr, z.data(), nullptr);
      }
      EXPECT_EQ(qel_conv_avx2_deletetask(&task), 0);
      EXPECT_EQ(qel_core_live_blocks(), before);
      if (!status) break;
      ASSERT_EQ(status, -2001);
      // A failed execution must leave all results as they were, so every allocation that can fail
      // has to come before the first write.
      ASSERT_EQ(z, untouched);
    }
    // The break skips the increment, so this counts failed runs. Zero would mean that nothing was
    // ever refused and the loop had shown nothing.
    EXPECT_GT(refusals, 0);
  }
}

}  // namespace
}  // namespace qel::test
