// Products of small integers with their offsets, for every form of dot product that the processor
// has, against sums in 64 bits.

#include "blas/level3/narrow/integer_gemm.hpp"

#include <algorithm>

#include "core_api/mode.hpp"
#include "kernel_api/integer_gemm.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

// Switches the form of dot product for the enclosing scope. The setter returns the form that was
// in force, and the destructor puts it back, so nested instances must end in reverse order, as
// scopes do. A failed assertion that leaves the test early restores it too.
class WithVnni {
 public:
  explicit WithVnni(int32_t form) : before_(qel_core_set_vnni(form)) {}
  ~WithVnni() { qel_core_set_vnni(before_); }

 private:
  int32_t before_;
};

// Those that the processor runs.
std::vector<int32_t> forms() {
  // Form 0 is taken without asking. Each other form is requested and then read back, and counts
  // only if the same number returns. The request is undone at the end of each turn of the loop.
  std::vector<int32_t> found{0};
  for (const int32_t form : {1, 2}) {
    const WithVnni vnni(form);
    if (core::qel_serv_cpuhasavxvnni() == form) found.push_back(form);
  }
  return found;
}

// Words and Bytes give the typed tests the same four names, so one template serves both entry
// families. B is signed here and unsigned in Bytes, which decides its range of values and the type
// of its offset.
struct Words {
  using A = int16_t;
  using B = int16_t;
  static constexpr auto gemm = qel_blas_avx2_xgemm_s16s16s32;
  static constexpr auto map_thread = qel_blas_avx2_gemm_s16s16s32_map_thread_to_kernel;
  static constexpr auto build = qel_blas_avx2_gemm_s16s16s32_initialize_kernel_info;
  static constexpr auto plan = qel_blas_avx2_gemm_s16s16s32_initialize_buffers;
};
struct Bytes {
  using A = int8_t;
  using B = uint8_t;
  static constexpr auto gemm = qel_blas_avx2_xgemm_s8u8s32;
  static constexpr auto map_thread = qel_blas_avx2_gemm_s8u8s32_map_thread_to_kernel;
  static constexpr auto build = qel_blas_avx2_gemm_s8u8s32_initialize_kernel_info;
  static constexpr auto plan = qel_blas_avx2_gemm_s8u8s32_initialize_buffers;
};

// Plain processors let pairs of products of bytes saturate; smaller factors keep clear of that.
template <class Kind>
int64_t largest() {
  // This bounds A only for bytes, and the answer depends on the form in force, so call it inside
  // the scope of WithVnni. With 63 the lowest pair is 2 * -64 * 255 = -32640, which fits in 16
  // bits; with 127 a pair could reach 64770.
  if (sizeof(typename Kind::A) == 2) return 32767;
  return core::qel_serv_cpuhasavxvnni() ? 127 : 63;
}

struct Shape {
  char transa, transb, offsetc;
  int64_t m, n, k;
  float alpha, beta;
  int ao, bo;
};

// Holds the operands of one product, a copy of C from before the call, and the reference result.
// Call run() once per instance: expected() starts from the copy, which a second run would not
// update.
template <class Kind>
struct Problem {
  using A = typename Kind::A;
  using B = typename Kind::B;

  // Each leading dimension exceeds the stored rows, by 3, 1 and 2, so that mixing them up or
  // ignoring them changes the result. The length of co follows offsetc: one for F, n for R, m for
  // C, and none otherwise.
  Problem(const Shape& s, int64_t most, uint64_t seed = 1)
      : s(s),
        a(s.transa == 'N' ? s.m : s.k, s.transa == 'N' ? s.k : s.m,
          (s.transa == 'N' ? s.m : s.k) + 3),
        b(s.transb == 'N' ? s.k : s.n, s.transb == 'N' ? s.n : s.k,
          (s.transb == 'N' ? s.k : s.n) + 1),
        c(s.m, s.n, s.m + 2),
        co(s.offsetc == 'F'   ? 1
           : s.offsetc == 'R' ? s.n
           : s.offsetc == 'C' ? s.m
                              : 0) {
    Random random(seed);
    const auto between = [&](int64_t low, int64_t high) {
      return [&random, low, high](auto...) { return random.integer(low, high); };
    };
    a.fill(between(-most - 1, most));
    // Unsigned elements take their whole range whatever the bound is, so the limit against
    // saturation has to come from A alone.
    b.fill(std::is_signed_v<B> ? between(-most - 1, most) : between(0, 255));
    c.fill(between(-1000000, 1000000));
    for (int32_t& x : co) x = random.integer(-1000000, 1000000);
    before = c;
  }

  void run() {
    // The offsets are narrowed to the type of A and to the signed counterpart of B. For bytes they
    // must therefore lie in -128 to 127, even though B itself goes up to 255.
    call(Kind::gemm, &s.transa, &s.transb, &s.offsetc, s.m, s.n, s.k, s.alpha, a.data(), a.ld,
         A(s.ao), b.data(), b.ld, std::make_signed_t<B>(s.bo), s.beta, c.data(), c.ld, co.data());
  }

  int64_t sum(int64_t i, int64_t j) const {
    // Offsets are added to the elements before multiplying, which is the plain definition without
    // any sums of rows or columns. 64 bits hold the total exactly, so that wrapping is left to
    // expected().
    int64_t total = 0;
    for (int64_t p = 0; p < s.k; ++p)
      total += int64_t((s.transa == 'N' ? a(i, p) : a(p, i)) + s.ao) *
               ((s.transb == 'N' ? b(p, j) : b(j, p)) + s.bo);
    return total;
  }
  int64_t offset(int64_t i, int64_t j) const {
    return s.offsetc == 'F' ? co[0] : s.offsetc == 'R' ? co[j] : s.offsetc == 'C' ? co[i] : 0;
  }
  // Three steps in a fixed order: the product wraps to 32 bits, alpha and beta are applied, then
  // the offset is added and wraps again. Two products of -32768 by -32768 make 2147483648, which
  // the first step turns into -2147483648.
  int32_t expected(int64_t i, int64_t j) const {
    const auto product = static_cast<int32_t>(sum(i, j));
    const bool in_integers = s.alpha == 1 && (s.beta == 0 || s.beta == 1);
    // Both branches of the choice meet in double. The integer one stays far below 2^53 in size, so
    // it passes through exactly.
    const int64_t value =
        in_integers ? product + (s.beta == 1 ? int64_t(before(i, j)) : 0)
                    : std::clamp(std::round(double(s.alpha) * product +
                                            (s.beta == 0 ? 0 : double(s.beta) * before(i, j))),
                                 -2147483648., 2147483647.);
    // The offset comes after the clamp and is not clamped itself: 2147483647 with an offset of 1
    // becomes -2147483648.
    return static_cast<int32_t>(value + offset(i, j));
  }

  Shape s;
  Matrix<A> a;
  Matrix<B> b;
  Matrix<int32_t> c, before{0, 0, 0};
  Array<int32_t> co;
};

// The message reads the form in force, so compare while WithVnni is still alive. A mismatch leaves
// this function only, and the calling test goes on with its next case.
template <class Kind>
void expect_product(const Problem<Kind>& x, const char* what = "") {
  const Shape& s = x.s;
  for (int64_t j = 0; j < s.n; ++j)
    for (int64_t i = 0; i < s.m; ++i)
      ASSERT_EQ(x.c(i, j), x.expected(i, j))
          << what << " form " << core::qel_serv_cpuhasavxvnni() << ' ' << s.transa << s.transb
          << s.offsetc << ' ' << s.m << 'x' << s.n << 'x' << s.k << " alpha " << s.alpha << " beta "
          << s.beta << " ao " << s.ao << " bo " << s.bo << " at " << i << ',' << j;
}

template <class Kind>
class IntegerGemm : public testing::Test {};
using Kinds = testing::Types<Words, Bytes>;
TYPED_TEST_SUITE(IntegerGemm, Kinds);

TYPED_TEST(IntegerGemm, is_the_product_with_its_offsets) {
  constexpr std::pair<float, float> factors[] = {{1, 0}, {1, 1}, {0.5, 0}, {2, -1}, {-0.001, 0.5}};
  constexpr std::pair<int, int> offsets[] = {{0, 0}, {0, 5}, {-7, 0}, {-128, 127}};
  const int64_t before = qel_core_live_blocks();
  for (const int32_t form : forms()) {
    const WithVnni vnni(form);
    int turn = 0;
    for (const int64_t m : {1, 7, 15, 16, 24, 41, 50})
      for (const int64_t n : {1, 3, 4, 23, 200, 1025})
        for (const int64_t k : {1, 2, 3, 6, 49, 257, 777, 1601}) {
          // Skipped sizes do not advance turn, so the cycles of factors, offsets and letters go on
          // without gaps. 50 x 200 x 49 is still run, 50 x 200 x 257 is not.
          if (m * n * k > 600000) continue;
          const auto [alpha, beta] = factors[turn % 5];
          // The factors change each turn and the offsets every fifth, so twenty turns meet all
          // pairs of the two. The turn also seeds the random values.
          const auto [ao, bo] = offsets[turn / 5 % 4];
          Problem<TypeParam> x(
              {"NT"[turn % 2], "NTC"[turn % 3], "FRCX"[turn / 3 % 4], m, n, k, alpha, beta, ao, bo},
              largest<TypeParam>(), turn);
          x.run();
          expect_product(x);
          ++turn;
        }
  }
  EXPECT_EQ(qel_core_live_blocks(), before);
}

// 10001 rows exceed 9984, the row block expected for a tall C without dot products in
// blocks_follow_from_the_sizes. With beta 0 the result is formed in integers, with beta 2 in
// floating point.
TYPED_TEST(IntegerGemm, has_more_rows_than_a_block) {
  for (const float beta : {0.f, 2.f}) {
    Problem<TypeParam> x({'N', 'T', 'C', 10001, 5, 9, 1, beta, 3, -2}, largest<TypeParam>());
    x.run();
    expect_product(x);
  }
}

TYPED_TEST(IntegerGemm, goes_on_without_memory) {
  const int64_t before = qel_core_live_blocks();
  for (const int64_t refused : {1, 2}) {
    // The bound of 60 holds for any form, as no form is chosen here: a pair of bytes reaches at
    // most 2 * 61 * 255 = 31110 in size.
    Problem<TypeParam> x({'T', 'N', 'R', 70, 9, 20, 3, 2, 3, -2}, 60);
    const std::string warnings = warnings_of(RefuseAllocation(refused), [&] { x.run(); });
    // The size of an element of A picks the routine name that the warning must contain. The
    // product must be right despite the refusal.
    EXPECT_NE(warnings.find(sizeof(*x.a.data()) == 1 ? "GEMM_S8U8S32" : "GEMM_S16S16S32"),
              std::string::npos);
    expect_product(x, "refused");
  }
  EXPECT_EQ(qel_core_live_blocks(), before);
}

TYPED_TEST(IntegerGemm, only_scales_when_there_is_no_product) {
  struct Case {
    int32_t c;
    float beta;
    int32_t co, result;
  };
  // 2.5 rounds to 3. 2147483647 doubled is clamped first, then the offset of 1 wraps it to the
  // minimum. A beta of 1 stays in integers, so 16777217 + 7 is exact, while a beta of 0.5 gives
  // 8388608.
  constexpr Case cases[] = {{5, 0.5, 0, 3},
                            {-5, 0.5, 0, -3},
                            {2147483647, 2, 1, -2147483647 - 1},
                            {(1 << 24) + 1, 0.5, 0, 1 << 23},  // C is taken in single precision
                            {(1 << 24) + 1, 1, 7, (1 << 24) + 8},
                            {3, std::numeric_limits<float>::quiet_NaN(), 0, -2147483647 - 1}};
  for (const Case& x : cases)
    for (const int64_t k : {0, 5}) {
      Array<int32_t> c(1, x.c);
      // Two ways lead to no product: a depth of 0 with alpha 1, and a depth of 5 with alpha -0. A
      // and B are null in both, so reading either would fail.
      call(TypeParam::gemm, 'N', 'N', 'F', 1, 1, k, k ? -0.f : 1.f, nullptr, 1, 1, nullptr, 1, 1,
           x.beta, c.data(), 1, &x.co);
      EXPECT_EQ(c[0], x.result) << x.c << ' ' << x.beta;
    }
}

// ---- through the records ----

template <class Kind>
struct Records {
  // The descriptors hold addresses of the members ao and bo and of the arrays of x. A Records must
  // therefore not be copied or moved, and x must outlive it. Taking the addresses in op before ao
  // and bo get their values is fine, since nothing reads them yet.
  Records(Problem<Kind>& x, uint32_t thread_kind)
      : op{.alpha = x.s.alpha,
           .beta = x.s.beta,
           .offsetc = OffsetKind::by_column,
           .kind = 11,
           .ao = &ao,
           .bo = &bo,
           .co = x.co.data()},
        ao(x.s.ao),
        bo(x.s.bo),
        a{describe(x.a.data(), x.s.m, x.s.k, x.a.ld), &ao, nullptr, same},
        b{describe(x.b.data(), x.s.k, x.s.n, x.b.ld), &bo, nullptr, same},
        c{describe(x.c.data(), x.s.m, x.s.n, x.c.ld), x.co.data(), nullptr, by_column} {
    uint32_t thread[22] = {};
    thread[21] = thread_kind;
    // The order matters: the first call fills blocking, build takes it to fill info, and plan
    // reads the blocking inside info.
    unchanged = Kind::map_thread(thread, &blocking);
    Kind::build(&op, &a, &b, &c, &blocking, &info);
    Kind::plan(&a, &b, &info.blocking, &bufs);
  }
  static const void* same(int64_t, int64_t, const IntegerMatDesc* x) { return x->offset; }
  static const void* by_column(int64_t, int64_t j, const IntegerMatDesc* x) {
    // There is one offset per column, so a problem that is driven must use 'R'. The tests that
    // pass 'X' have an empty co and only plan or allocate.
    return static_cast<const int32_t*>(x->offset) + j;
  }
  int32_t drive(IntegerBufs* given) { return info.driver(&op, &a, &b, &c, given, &info); }

  IntegerOpDesc op;
  typename Kind::A ao;
  std::make_signed_t<typename Kind::B> bo;
  IntegerMatDesc a, b, c;
  blk_info blocking;
  uint64_t unchanged;
  IntegerKernelInfo info;
  IntegerBufs bufs;
};

// The core library packs A itself and lets the driver do the rest.
TYPED_TEST(IntegerGemm, multiplies_with_an_a_that_is_packed) {
  for (const int32_t form : forms()) {
    const WithVnni vnni(form);
    for (const float beta : {1.f, 3.f}) {
      Problem<TypeParam> x({'N', 'N', 'R', 50, 401, 1999, 1, beta, -3, 2}, largest<TypeParam>());
      Records<TypeParam> r(x, 1);
      // Thread kind 1 plans memory for B alone, so the test itself has to supply the panel of A
      // and its sums.
      EXPECT_EQ(r.bufs.mode, IntegerBufs::b_only);
      ASSERT_EQ(r.bufs.get(&r.bufs), 0);
      // The panel gets 28 bytes beyond its m * k elements: 14 words or 28 bytes.
      const int64_t spare = 28 / sizeof(*x.a.data());
      Array<typename TypeParam::A> panel(x.s.m * x.s.k + spare);
      Array<int32_t> sums(x.s.m);
      r.bufs.a_panel.base = panel.data();
      r.bufs.a_panel.sums = sums.data();
      // Packing A takes the offset of B, because expanding the product with offsets leaves the row
      // sums of A times bo. Base and sums must be set before this call.
      r.info.pack_a(&r.a, &r.bufs.a_panel, nullptr, nullptr, r.op.bo);
      EXPECT_EQ(r.drive(&r.bufs), 0);
      expect_product(x, "packed A");
      r.bufs.free(&r.bufs);
    }
  }
}

// The alternative tile is another than that of the kernel.
TYPED_TEST(IntegerGemm, keeps_its_panels_for_every_kind_of_thread) {
  const int64_t before = qel_core_live_blocks();
  for (const int32_t form : forms()) {
    const WithVnni vnni(form);
    // Each pair is a thread kind and the mode expected from it. Kind 1 is left to the test with a
    // packed A.
    for (const auto& [kind, mode] : {std::pair{0, 2}, {2, 2}, {3, 32}, {5, 16}, {6, 2}})
      for (const bool given : {false, true}) {
        Problem<TypeParam> x({'N', 'N', 'R', 100, 500, 60, 1, 1, -3, 2}, largest<TypeParam>());
        Records<TypeParam> r(x, kind);
        EXPECT_EQ(r.unchanged, kind != 5);
        EXPECT_EQ(r.info.blocking.mode, mode);
        // The driver gets either no plan or one on which get was never called; the count of live
        // blocks at the end shows that nothing stays behind.
        r.drive(given ? &r.bufs : nullptr);
        expect_product(x, "thread kind");
      }
  }
  EXPECT_EQ(qel_core_live_blocks(), before);
}

TYPED_TEST(IntegerGemm, goes_on_without_memory_for_each_part_of_c) {
  Problem<TypeParam> x({'N', 'N', 'R', 8, 6, 5, 1, 3, 2, -3}, 60);
  Records<TypeParam> r(x, 0);
  const RefuseAllocation all(1, true);
  // Columns 0 to 3 and 4 to 5 are driven apart, with B and C cut alike. The second part must find
  // its offsets at co[4] and co[5], and beta 3 must reach each column once.
  for (const auto& [first, columns] : {std::pair{0, 4}, {4, 2}}) {
    const IntegerMatDesc b = part(r.b, 0, first, x.s.k, columns),
                         c = part(r.c, 0, first, x.s.m, columns);
    r.info.driver(&r.op, &r.a, &b, &c, nullptr, &r.info);
  }
  expect_product(x, "in parts, refused");
}

TYPED_TEST(IntegerGemm, blocks_follow_from_the_sizes) {
  struct Case {
    int64_t m, n, k, mb, nb, kb;
  };
  const auto expect = [](std::initializer_list<Case> cases) {
    for (const Case& x : cases) {
      Problem<TypeParam> problem({'N', 'N', 'X', 1, 1, 1, 1, 1, 0, 0}, 1);
      Records<TypeParam> r(problem, 0);
      // Only the sizes in the descriptors are changed. The data remain a single element, so these
      // records can be planned but not driven.
      r.a.rows = x.m, r.a.cols = r.b.rows = x.k, r.b.cols = x.n;
      TypeParam::plan(&r.a, &r.b, &r.info.blocking, &r.bufs);
      EXPECT_EQ(r.bufs.mb, x.mb);
      EXPECT_EQ(r.bufs.nb, x.nb);
      EXPECT_EQ(r.bufs.kb, x.kb);
    }
  };
  const WithVnni plain(0);
  // Rows go up to a multiple of 16, as 20 to 32, and a shallow depth of 40 is planned as 128. A
  // depth of 257 is halved upwards to 129, while 5000 stops at 384.
  expect({{1, 100, 40, 16, 24, 128},
          {20, 100, 48, 32, 100, 128},
          {20000, 1000, 257, 9984, 384, 129},
          {1, 1, 767, 16, 4, 384},
          {1, 1, 5000, 16, 4, 384}});
  // The nested object lasts for this branch only, after which form 0 is back. The branch is taken
  // if any form other than 0 is reported. Rows now go by 24: 1 becomes 24 and 30 becomes 48.
  if (const WithVnni dot(2); core::qel_serv_cpuhasavxvnni()) {
    const int64_t deepest = sizeof(typename TypeParam::A) == 1 ? 768 : 384;
    expect({{1, 1000, 1535, 24, 192, deepest}, {30, 1, 256, 48, 4, 256}});
  }
}

// Those of several panels lie behind the last one.
TYPED_TEST(IntegerGemm, sums_have_pages_behind_the_panels) {
  const int64_t before = qel_core_live_blocks();
  Problem<TypeParam> problem({'N', 'N', 'X', 30, 10, 20, 1, 1, 0, 0}, 1);
  for (const auto& [scheme, mode, copies, of_a] : {std::tuple{0, IntegerBufs::a_only, 1, true},
                                                   {0, IntegerBufs::b_only, 1, false},
                                                   {0, IntegerBufs::many_b, 3, false},
                                                   {2, IntegerBufs::many_b, 3, false},
                                                   {2, IntegerBufs::many_a, 3, true}}) {
    Records<TypeParam> r(problem, 0);
    r.info.blocking.buffer_scheme = scheme;
    TypeParam::plan(&r.a, &r.b, &r.info.blocking, &r.bufs);
    // The scheme is set before plan, which reads it. Mode and copies are replaced after plan and
    // before get, so the allocation follows them.
    r.bufs.mode = mode, r.bufs.copies = copies;
    ASSERT_EQ(r.bufs.get(&r.bufs), 0);
    const IntegerMatDesc& panel = of_a ? r.bufs.a_panel : r.bufs.b_panel;
    const int64_t size = copies * panel.rows * panel.cols * panel.elem_size;
    // Writing every copy of the panel, and the sums below, touches the memory that get promised.
    // The sums must start on a page boundary at or after the last panel byte.
    std::memset(panel.base, 1, size);
    EXPECT_EQ((intptr_t)panel.sums % 4096, 0);
    EXPECT_GE((intptr_t)panel.sums, (intptr_t)panel.base + size);
    std::fill_n(panel.sums, panel.cols, 1);
    r.bufs.free(&r.bufs);
  }
  EXPECT_EQ(qel_core_live_blocks(), before);
}

// A depth of 278 is cut into two odd halves, each of which ends with a single product.
TEST(IntegerGemmBytes, pairs_saturate_without_dot_products) {
  // One product is 32385, so two make 64770 and stop at 32767. A depth of 7 gives three such pairs
  // and one product: 98301 + 32385 = 130686.
  constexpr int32_t product = 127 * 255, pair = 32767;
  for (const int32_t form : forms()) {
    const WithVnni vnni(form);
    for (const auto& [k, saturated] : {std::pair{7, 3 * pair + product},
                                       {256, 128 * pair},
                                       {278, 138 * pair + 2 * product},
                                       {800, 400 * pair}}) {
      const std::vector<int8_t> a(k, 127);
      const std::vector<uint8_t> b(k, 255);
      int32_t c = 0;
      call(qel_blas_avx2_xgemm_s8u8s32, 'N', 'N', 'X', 1, 1, k, 1.f, a.data(), 1, 0, b.data(), k, 0,
           0.f, &c, 1, nullptr);
      // Forms other than 0 add without the 16-bit step, so their result is exact.
      EXPECT_EQ(c, form ? k * product : saturated) << k;
    }
  }
}

TEST(IntegerRounding, halves_go_away_from_zero) {
  constexpr double inf = std::numeric_limits<double>::infinity();
  constexpr double nan = std::numeric_limits<double>::quiet_NaN();
  // Values beyond the range stop at its ends, and NaN gives the minimum, the same as minus
  // infinity. The expected values of the tests of gemv use this function too.
  constexpr std::pair<double, int32_t> cases[] = {{2.5, 3},
                                                  {-2.5, -3},
                                                  {0.49, 0},
                                                  {3e9, 2147483647},
                                                  {-3e9, -2147483647 - 1},
                                                  {2147483647.4, 2147483647},
                                                  {inf, 2147483647},
                                                  {-inf, -2147483647 - 1},
                                                  {nan, -2147483647 - 1}};
  for (const auto& [x, rounded] : cases) EXPECT_EQ(round_i32(x), rounded) << x;
}

// Another core library may know more forms of the instructions than this one.
TEST(IntegerGemm, only_its_own_code_picks_the_wide_encoding) {
  const IntegerMatDesc x{};
  const auto multiply_of = [&](uint64_t form) {
    const IntegerOpDesc op{};
    uint32_t thread[22] = {};
    blk_info blocking;
    Words::map_thread(thread, &blocking);
    // The flag is overwritten after map_thread has filled the record and before build chooses the
    // kernel from it.
    blocking.kernel_flag = form;
    IntegerKernelInfo info;
    Words::build(&op, &x, &x, nullptr, &blocking, &info);
    return info.multiply;
  };
  EXPECT_NE(multiply_of(1), multiply_of(2));
  EXPECT_EQ(multiply_of(3), multiply_of(1));
  // Flags that are not known here, such as 3 or all bits set, must fall back to the kernel of form
  // 1.
  EXPECT_EQ(multiply_of(~uint64_t{0}), multiply_of(1));
}

}  // namespace
}  // namespace qel::test
