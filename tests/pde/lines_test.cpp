// Transforms of neighbouring lines, as the solvers use them, against the sums that define them.

#include "core_api/memory.hpp"
#include "pde/trig.hpp"
#include "tests/support/arrays.hpp"

namespace qel::pde {
namespace {

template <class T>
class Lines : public testing::Test {};
TYPED_TEST_SUITE(Lines, test::RealPrecisions);

// One kind of transform with the nodes it uses, from low to n - high, and the definition of its
// forward sums. Amplitudes are numbered over the same range as the nodes.
struct Case {
  Kind kind;
  int low, high;  // nodes that are left out at the ends
  // Forward: what value j gives to amplitude k; `edge` for ends that count half.
  long double (*factor)(int64_t j, int64_t k, int64_t n);
};

long double sine(int64_t k, int64_t n) { return dft::sine(k, n); }
long double cosine(int64_t k, int64_t n) { return dft::cosine(k, n); }
// For j from 0 to n the remainder is 0 only at the two ends, which count 1 while the inner nodes
// count 2.
int64_t weight(int64_t j, int64_t n) { return j % n ? 2 : 1; }

constexpr Case cases[] = {
    {Kind::sine1, 1, 1, [](int64_t j, int64_t k, int64_t n) { return 2 * sine(j * k, 2 * n); }},
    {Kind::cosine1, 0, 0,
     [](int64_t j, int64_t k, int64_t n) { return weight(j, n) * cosine(j * k, 2 * n); }},
    {Kind::cosine2, 0, 1,
     [](int64_t j, int64_t k, int64_t n) { return weight(j, n) * cosine(j * (2 * k + 1), 4 * n); }},
    {Kind::sine2, 1, 0,
     [](int64_t j, int64_t k, int64_t n) { return weight(j, n) * sine(j * (2 * k - 1), 4 * n); }},
    {Kind::periodic, 0, 1,
     [](int64_t j, int64_t k, int64_t n) {
       // Cosines come first and sines after them in falling order: for n = 5 amplitudes 0, 1 and 2
       // are cosines, and 3 and 4 are the sines of 2 and 1.
       return 2 * k <= n ? cosine(j * k, n) : sine(j * (n - k), n);
     }},
};

TYPED_TEST(Lines, ForwardIsItsSumsAndBackwardTheWayBack) {
  using T = TypeParam;
  using V = Group<T>;
  test::Random random;
  for (const Case& c : cases)
    for (const int64_t n : {2, 3, 4, 5, 16, 17, 255}) {
      SCOPED_TRACE(testing::Message() << "kind " << int(c.kind) << ", n " << n);
      dft::Memory memory;
      Trig<V> trig;
      ASSERT_EQ(trig.make(c.kind, n, memory), dft::ok);
      core::Work<char> work(trig.work_bytes(), 64);
      core::Work<V> given(n + 1, 64), found(n + 1, 64);
      // A V holds one value for each of its lines side by side, so this is node j of line l.
      const auto element = [](V* x, int64_t j, int l) -> T& {
        return reinterpret_cast<T*>(x + j)[l];
      };
      for (int64_t j = 0; j <= n; ++j)
        for (int l = 0; l < V::lines; ++l) {
          // Nodes that are left out hold NaN, which would spoil the sums if the transform used
          // them.
          const bool used = c.low <= j && j <= n - c.high;
          element(given.data, j, l) = used ? random.value<T>() : test::poison<T>();
        }
      const auto in = [&](int64_t k) { return given.data[k]; };
      const auto out = [&](int64_t k, const V& v) { found.data[k] = v; };
      trig.forward(work.data, in, out);
      // The bound for the way back grows with the square root of n, and the forward sums get that
      // root once more: for n = 16 these are 80 and 320 epsilons.
      const T tolerance = 20 * std::sqrt(T(n)) * std::numeric_limits<T>::epsilon();
      for (int64_t k = c.low; k <= n - c.high; ++k)
        for (int l = 0; l < V::lines; ++l) {
          long double sum = 0;
          for (int64_t j = c.low; j <= n - c.high; ++j)
            sum += c.factor(j, k, n) * element(given.data, j, l);
          ASSERT_NEAR(element(found.data, k, l), sum, tolerance * std::sqrt(T(n))) << k << " " << l;
        }
      // Works in place: the amplitudes are read from found and the results written over them,
      // while given keeps the values to compare with.
      trig.backward(
          work.data, [&](int64_t k) { return found.data[k]; }, out);
      // Neither direction scales, so there and back multiplies by n for periodic lines and by 2 *
      // n for the others, 16 and 32 for n = 16.
      const T factor = c.kind == Kind::periodic ? n : 2 * n;
      for (int64_t j = c.low; j <= n - c.high; ++j)
        for (int l = 0; l < V::lines; ++l)
          ASSERT_NEAR(element(found.data, j, l) / factor, element(given.data, j, l), tolerance)
              << j;
    }
}

}  // namespace
}  // namespace qel::pde
