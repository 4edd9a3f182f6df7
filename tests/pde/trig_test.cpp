// Sine and cosine transforms against the sums that define them: of one line by the exports, and of
// neighbouring lines as the solvers use them.

#include "pde/trig.hpp"

#include <array>
#include <atomic>
#include <thread>
#include <vector>

#include "core_api/memory.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/core.hpp"

namespace qel {
namespace {

long double sine(int64_t k, int64_t n) { return dft::sine(k, n); }
long double cosine(int64_t k, int64_t n) { return dft::cosine(k, n); }
int64_t weight(int64_t j, int64_t n) { return j % n ? 2 : 1; }

// What value j gives to result k.
using Factor = long double (*)(int64_t j, int64_t k, int64_t n);

// A sum runs over nodes low to n - high, and so do the results. Both factors take the summed index
// first and the result second, so in backward the first argument is the wave and the second the
// node. For types 0 to 5, forward and then backward multiplies the values by 2n, which the scales
// of 1 / n and .5 in the exports take back.
struct Sums {
  int low, high;  // nodes at the ends that take no part
  Factor forward, backward;
};
// By type, and the periodic transform of the solvers behind them.
constexpr Sums sums[] = {
    {1, 1, [](int64_t j, int64_t k, int64_t n) { return 2 * sine(j * k, 2 * n); },
     [](int64_t k, int64_t j, int64_t n) { return 2 * sine(j * k, 2 * n); }},
    {0, 0, [](int64_t j, int64_t k, int64_t n) { return weight(j, n) * cosine(j * k, 2 * n); },
     [](int64_t k, int64_t j, int64_t n) { return weight(k, n) * cosine(j * k, 2 * n); }},
    {0, 1,
     [](int64_t j, int64_t k, int64_t n) { return weight(j, n) * cosine(j * (2 * k + 1), 4 * n); },
     [](int64_t k, int64_t j, int64_t n) { return 2 * cosine(j * (2 * k + 1), 4 * n); }},
    {1, 0,
     [](int64_t j, int64_t k, int64_t n) { return weight(j, n) * sine(j * (2 * k - 1), 4 * n); },
     [](int64_t k, int64_t j, int64_t n) { return 2 * sine(j * (2 * k - 1), 4 * n); }},
    {0, 1,
     [](int64_t j, int64_t k, int64_t n) { return 2 * cosine((2 * j + 1) * (2 * k + 1), 8 * n); },
     [](int64_t k, int64_t j, int64_t n) { return 2 * cosine((2 * j + 1) * (2 * k + 1), 8 * n); }},
    {0, 1,
     [](int64_t j, int64_t k, int64_t n) { return 2 * sine((2 * j + 1) * (2 * k + 1), 8 * n); },
     [](int64_t k, int64_t j, int64_t n) { return 2 * sine((2 * j + 1) * (2 * k + 1), 8 * n); }},
    {0, 1,
     [](int64_t j, int64_t k, int64_t n) {
       // Results up to n / 2 are cosines of wave k, later ones sines of wave n - k: with n = 5,
       // results 0, 1, 2 are the cosines of waves 0, 1, 2 and results 3, 4 the sines of waves 2,
       // 1.
       return 2 * k <= n ? cosine(j * k, n) : sine(j * (n - k), n);
     },
     [](int64_t k, int64_t j, int64_t n) {
       // On the way back a wave with both a cosine and a sine counts twice. Wave 0, and wave n / 2
       // of an even n, have a cosine alone and count once: n = 4 gives 1, 2, 1, 2.
       return (2 * k % n ? 2 : 1) * (2 * k <= n ? cosine(j * k, n) : sine(j * (n - k), n));
     }},
};

// The largest error among some results, in units in the last place of the largest of them.
template <class T, class Before, class After>
double error(const Sums& s, bool forward, int64_t n, double scale, Before before, After after) {
  const Factor factor = forward ? s.forward : s.backward;
  long double error = 0, largest = 0;
  // Each sum costs about n steps, so long lines are only sampled: n = 1024 checks every 21st
  // result, while lines below 50 are checked in full. The sums themselves still run over all nodes
  // that take part.
  for (int64_t k = s.low; k <= n - s.high; k += 1 + n / 50) {
    long double sum = 0;
    for (int64_t j = s.low; j <= n - s.high; ++j) sum += factor(j, k, n) * before(j);
    largest = std::max(largest, std::abs(scale * sum));
    error = std::max(error, std::abs(scale * sum - after(k)));
    // std::max keeps its first argument when the second is NaN, so a NaN result would leave the
    // error as it was. Infinity is returned rather than NaN because a caller puts this value
    // through std::max too.
    if (after(k) != after(k)) return INFINITY;
  }
  return error / largest / std::numeric_limits<T>::epsilon();
}

// In short lines, types 0 and 1 add up the errors of all waves.
double limit(int64_t type, int64_t n) { return type > 1 ? 4 : n > 255 ? 6 : 2 + std::sqrt(n); }

constexpr int64_t lengths[] = {2, 3, 4, 5, 16, 17, 200, 255, 1024};
// Types 0 and 1 take other ways when one line has an odd length, twice an odd one with a small
// factor or without, and multiples of these.
constexpr int64_t long_lengths[] = {270, 274, 450, 962, 1000, 1002, 9996, 9999};

// The exports of one precision, by both of their names.
template <class T>
struct Calls;
// Entry 0 of each array is the name with one underscore after avx2, entry 1 the one with two.
// std::array deduces one element type from both, so this compiles only while their signatures
// agree.
#define CALLS(p, T)                                                                      \
  template <>                                                                            \
  struct Calls<T> {                                                                      \
    static constexpr std::array init{qel_pdett_avx2_##p##_init_trig_transform,           \
                                     qel_pdett_avx2__##p##_init_trig_transform};         \
    static constexpr std::array commit{qel_pdett_avx2_##p##_commit_trig_transform,       \
                                       qel_pdett_avx2__##p##_commit_trig_transform};     \
    static constexpr std::array forward{qel_pdett_avx2_##p##_forward_trig_transform,     \
                                        qel_pdett_avx2__##p##_forward_trig_transform};   \
    static constexpr std::array backward{qel_pdett_avx2_##p##_backward_trig_transform,   \
                                         qel_pdett_avx2__##p##_backward_trig_transform}; \
  };
CALLS(s, float)
CALLS(d, double)

template <class T>
class Transforms : public testing::Test {};
TYPED_TEST_SUITE(Transforms, test::RealPrecisions);

TYPED_TEST(Transforms, OfOneLineAreTheirSums) {
  using T = TypeParam;
  test::Random random;
  const auto check = [&](int64_t type, int64_t n, double most) {
    SCOPED_TRACE(testing::Message() << "type " << type << ", n " << n);
    const Sums& s = sums[type];
    const int name = n % 2;  // even lengths call the first, odd ones the second
    TrigParams params;
    // Types 0 to 3 store both ends and need n + 1 values. Types 4 and 5 have factors in 2j + 1,
    // for points between the nodes, and need n.
    test::Array<T> reals(2), f(type < 4 ? n + 1 : n, random);
    void* handle;
    int64_t status;
    Calls<T>::init[name](&n, &type, &params, reals.data(), &status);
    // This is the tolerance for ends that ought to be 0. f is random there too, and for type 0
    // commit could answer 1 instead of the 0 asserted below. It has to follow init, which sets up
    // reals.
    reals[0] = 1;
    Calls<T>::commit[name](f.data(), &handle, &params, reals.data(), &status);
    ASSERT_EQ(status, 0);
    // The exports work in place, so each direction is compared with a copy taken just before it,
    // and backward starts from what forward left.
    for (const bool forward : {true, false}) {
      const test::Array<T> before = f;
      const double factor = forward ? 1.0 / n : .5;
      (forward ? Calls<T>::forward : Calls<T>::backward)[name](f.data(), &handle, &params,
                                                               reals.data(), &status);
      ASSERT_EQ(status, 0);
      EXPECT_LE(error<T>(
                    s, forward, n, factor, [&](int64_t j) { return before[j]; },
                    [&](int64_t k) { return f[k]; }),
                most);
    }
    qel_pdett_avx2__free_trig_transform(&handle, &params, &status);
    EXPECT_EQ(status, 0);
  };
  for (int64_t type = 0; type < 6; ++type)
    for (const int64_t n : lengths) check(type, n, limit(type, n));
  for (const int64_t type : {0, 1}) {
    for (const int64_t n : long_lengths) check(type, n, limit(type, n));
    check(type, 2294, 12);  // each sum has up to 15 waves
  }
}

TYPED_TEST(Transforms, OfNeighbouringLinesAreTheirSums) {
  using T = TypeParam;
  using V = pde::Group<T>;
  test::Random random;
  for (const pde::Kind kind : {pde::Kind::sine1, pde::Kind::cosine1, pde::Kind::cosine2,
                               pde::Kind::sine2, pde::Kind::periodic})
    for (const int64_t n : lengths) {
      SCOPED_TRACE(testing::Message() << "kind " << int(kind) << ", n " << n);
      // The other kinds index the table by their own number, so the order of the enum has to agree
      // with that of the table.
      const Sums& s = sums[kind == pde::Kind::periodic ? 6 : int(kind)];
      dft::Memory memory;
      pde::Trig<V> trig;
      ASSERT_EQ(trig.make(kind, n, memory), dft::ok);
      const core::Work<char> work(trig.work_bytes(), 64);
      const core::Work<V> before(n + 1, 64), after(n + 1, 64);
      const auto element = [](V* x, int64_t j, int l) -> T& {
        return reinterpret_cast<T*>(x + j)[l];
      };
      // Nodes that take no part hold poison in all lines. If a transform read one, NaN would reach
      // the results and error would answer infinity.
      for (int64_t j = 0; j <= n; ++j)
        for (int l = 0; l < V::lines; ++l)
          element(before.data, j, l) =
              s.low <= j && j <= n - s.high ? random.value<T>() : test::poison<T>();
      // Unlike the exports, these read through in and write through out, so both directions start
      // from the same values. Their results are the bare sums, hence the scale of 1.
      for (const bool forward : {true, false}) {
        const auto in = [&](int64_t k) { return before.data[k]; };
        const auto out = [&](int64_t k, const V& v) { after.data[k] = v; };
        forward ? trig.forward(work.data, in, out) : trig.backward(work.data, in, out);
        double worst = 0;
        for (int l = 0; l < V::lines; l += 3)
          worst = std::max(
              worst, error<T>(
                         s, forward, n, 1, [&](int64_t j) { return element(before.data, j, l); },
                         [&](int64_t k) { return element(after.data, k, l); }));
        EXPECT_LE(worst, limit(int(kind), n));
      }
    }
}

// One transform of 4 intervals, without messages.
struct Quiet {
  TrigParams params;
  double reals[2], f[5] = {0, 1, 2, 3, 0};
  void* handle = nullptr;
  int64_t status;

  explicit Quiet(int64_t type = 0) {
    const int64_t n = 4;
    qel_pdett_avx2_d_init_trig_transform(&n, &type, &params, reals, &status);
    params.errors = params.warnings = 0;
  }
  // This runs in every test, so free has to accept a null handle after a failed commit and a
  // second call after a test has freed already.
  ~Quiet() { free(); }
  int64_t commit() { return call(qel_pdett_avx2_d_commit_trig_transform); }
  int64_t forward() { return call(qel_pdett_avx2_d_forward_trig_transform); }
  int64_t backward() { return call(qel_pdett_avx2_d_backward_trig_transform); }
  int64_t free() {
    qel_pdett_avx2_free_trig_transform(&handle, &params, &status);
    return status;
  }

 private:
  template <class Call>
  int64_t call(Call function) {
    // A call leaves its status in params as well, and the next one looks there: a status other
    // than 0 makes it answer -10000 until a test clears it.
    function(f, &handle, &params, reals, &status);
    EXPECT_EQ(status, params.status);
    return status;
  }
};

TEST(TransformCalls, AnswerBadInputByStatusAndBlockTheNextCall) {
  const struct {
    const char* what;
    void (*change)(Quiet&);
    // What commit has to answer. Positive answers add up: 10 for a negative number of threads and
    // 1 for an end that is not 0 give 11. In the case of 2^61 intervals the doubles alone would
    // take 2^64 bytes, more than 64 bits can count.
    int64_t commit;
  } cases[] = {
      {"no interval", [](Quiet& q) { q.params.n = 1; }, -100},
      {"type 6", [](Quiet& q) { q.params.type = 6; }, -100},
      {"type -1", [](Quiet& q) { q.params.type = -1; }, -100},
      {"no memory is as long", [](Quiet& q) { q.params.n = 1L << 61, q.params.type = 4; }, -1000},
      {"failed before", [](Quiet& q) { q.params.status = -100; }, -10000},
      {"an end that is not 0", [](Quiet& q) { q.f[4] = 1; }, 1},
      {"a negative tolerance", [](Quiet& q) { q.reals[0] = -1; }, 10},
      {"negative threads, and an end", [](Quiet& q) { q.params.threads = -4, q.f[0] = -1; }, 11},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Quiet q;
    c.change(q);
    EXPECT_EQ(q.commit(), c.commit);
    EXPECT_EQ(q.forward(), -10000);
    EXPECT_EQ(q.f[2], 2);
    EXPECT_EQ(q.free(), 0);
  }
}

TEST(TransformCalls, NeedACommitThatFits) {
  Quiet q;
  EXPECT_EQ(q.backward(), -10000);
  q.params.status = 0;
  ASSERT_EQ(q.commit(), 0);
  // Clears the status first, so that each answer comes from n, type and the handle, not from the
  // refusal before.
  const auto with = [&](int64_t n, int64_t type) {
    q.params.status = 0, q.params.n = n, q.params.type = type;
    return q.forward();
  };
  EXPECT_EQ(with(0, 0), -10000);
  EXPECT_EQ(with(1, 0), -100);
  EXPECT_EQ(with(4, 7), -100);
  EXPECT_EQ(with(5, 0), -10000);
  EXPECT_EQ(with(4, 1), -10000);
  EXPECT_EQ(q.f[2], 2);
  // The refusals have not spoilt the handle. This call also leaves the status at 0, so the -10000
  // after free is due to the handle alone.
  EXPECT_EQ(with(4, 0), 0);
  EXPECT_EQ(q.free(), 0);
  EXPECT_EQ(q.forward(), -10000);
}

TEST(TransformCalls, ReportRefusedMemory) {
  for (const int64_t type : {0, 4}) {
    int64_t refused = 0;
    // Round after round the next allocation is refused, until commit makes fewer than that and
    // succeeds. The successful round is counted too, so more than 3 rounds mean at least three
    // allocations.
    for (int64_t status = -1000; status; ++refused) {
      ASSERT_LT(refused, 50);
      // q is made before refuse and destroyed after it, so init and the last free are spared and
      // only commit meets the refusal.
      Quiet q(type);
      const test::RefuseAllocation refuse(refused + 1);
      status = q.commit();
      EXPECT_EQ(status, q.handle ? 0 : -1000);
    }
    EXPECT_GT(refused, 3);
  }
}

// Each caller has its own data and parameters.
TEST(TransformCalls, OfSeveralThreadsMayShareAHandle) {
  for (const int64_t type : {0, 3, 4}) {
    const int64_t n = 300;
    TrigParams params;
    double reals[2];
    void* handle;
    int64_t status;
    qel_pdett_avx2_d_init_trig_transform(&n, &type, &params, reals, &status);
    params.threads = 4;
    const std::vector<double> zeros(n + 1);
    qel_pdett_avx2_d_commit_trig_transform(const_cast<double*>(zeros.data()), &handle, &params,
                                           reals, &status);
    ASSERT_EQ(status, 0);
    std::atomic<double> worst = 0;
    const auto there_and_back = [&](int phase) {
      // Calls write their status into the parameters, so each thread needs a copy. The handle and
      // reals are shared, which requires transforms that do not write to them.
      TrigParams mine = params;
      int64_t status;
      std::vector<double> f(n + 1);
      for (int i = 0; i < 2000; ++i) {
        // phase gives each thread other values: at k = 1 the four store 7, 8, 9 and 0. If threads
        // mixed up their working values, the errors would be far above 1e-12.
        for (int64_t k = 1; k < n; ++k) f[k] = (k * 7 + phase) % 10;
        f[0] = f[n] = 0;
        qel_pdett_avx2_d_forward_trig_transform(f.data(), &handle, &mine, reals, &status);
        qel_pdett_avx2_d_backward_trig_transform(f.data(), &handle, &mine, reals, &status);
        for (int64_t k = 1; k < n; ++k) {
          const double error = std::abs(f[k] - (k * 7 + phase) % 10);
          if (error > worst) worst = error;
        }
      }
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back(there_and_back, i);
    for (std::thread& t : threads) t.join();
    EXPECT_LT(worst, 1e-12) << "type " << type;

    // Refused memory leaves the values as they are.
    std::vector<double> f(n + 1, 1);
    params.errors = 0;
    {
      // That forward can fail here shows that it allocates working memory during the call instead
      // of keeping it in the handle, which is what lets threads share one.
      const test::RefuseAllocation refuse(1);
      qel_pdett_avx2_d_forward_trig_transform(f.data(), &handle, &params, reals, &status);
    }
    EXPECT_EQ(status, -1000);
    EXPECT_EQ(f, std::vector<double>(n + 1, 1));
    qel_pdett_avx2_free_trig_transform(&handle, &params, &status);
  }
}

TEST(TransformCalls, LeaveTheEndsThatTakeNoPart) {
  const struct {
    int64_t type;
    bool bare;
    // NaN marks an end that takes part and is not compared. Unless bare is set, the end that types
    // 2 and 3 leave out is scaled like a result: 8 / 4 = 2 forward and 8 * .5 = 4 backward. With
    // bare it stays 8. Type 0 sets f[0] to 0 either way.
    double forward[2], backward[2];  // f[0] and f[4] from 8 and 8
  } cases[] = {{0, false, {0, 2}, {0, 8}},     {0, true, {0, 8}, {0, 8}},
               {2, true, {NAN, 8}, {NAN, 8}},  {2, false, {NAN, 2}, {NAN, 4}},
               {3, false, {2, NAN}, {4, NAN}}, {3, true, {NAN, 8}, {NAN, 8}}};
  for (const auto& c : cases)
    for (const bool forward : {true, false}) {
      SCOPED_TRACE(testing::Message() << "type " << c.type << ", bare " << c.bare << forward);
      Quiet q(c.type);
      q.params.bare = c.bare;
      ASSERT_EQ(q.commit(), 0);
      // Only now, because commit would answer 1 for type 0 if it saw ends that are not 0.
      q.f[0] = q.f[4] = 8;
      ASSERT_EQ(forward ? q.forward() : q.backward(), 0);
      const double* const ends = forward ? c.forward : c.backward;
      for (const int i : {0, 1})
        EXPECT_TRUE(std::isnan(ends[i]) || q.f[4 * i] == ends[i]) << i << ": " << q.f[4 * i];
    }
}

TEST(TransformCalls, OnlyCheckWhenNothingIsToBePrepared) {
  Quiet q;
  q.params.prepares = 0;
  // An address that is no handle shows that commit leaves the pointer alone. It has to be taken
  // out again below, before the destructor passes it to free.
  void* const mine = q.handle = &q;
  EXPECT_EQ(q.commit(), 0);
  EXPECT_EQ(std::exchange(q.handle, nullptr), mine);
}

}  // namespace
}  // namespace qel
