// The routines through which the core library prepares blocked calls of its own: block sizes and
// panels, the choice of routines, and what these compute when called through the record.

#include <algorithm>

#include "kernel_api/gemm.hpp"
#include "tests/blas/level3/product.hpp"
#include "tests/support/call.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(initialize_kernel_info, qel_blas_avx2_, gemm_initialize_kernel_info)
QEL_ROUTINE(initialize_buffers, qel_blas_avx2_, gemm_initialize_buffers)
QEL_ROUTINE(get_bufs, qel_blas_avx2_, gemm_get_bufs)
QEL_ROUTINE(free_bufs, qel_blas_avx2_, gemm_free_bufs)
QEL_ROUTINE(map_thread, qel_blas_avx2_, gemm_map_thread_to_kernel)

template <class T>
blk_info blocking_for(uint32_t thread_kind) {
  // Only word 21 of the thread's data is filled in, and the rest stays zero. The tests vary the
  // blocking through this one value.
  uint32_t thread[22] = {};
  thread[21] = thread_kind;
  blk_info blocking;
  map_thread<T>(thread, &blocking);
  return blocking;
}

// The sizes of a product, followed by the block sizes expected for it.
struct Blocks {
  int64_t m, n, k, mb, nb, kb;
};
// Follows one set of buffers from choosing its sizes through getting memory to releasing it. The
// operands have null bases because only their sizes matter here.
template <class T>
void expect_blocks(std::initializer_list<Blocks> cases) {
  const blk_info blocking = blocking_for<T>(0);
  for (const Blocks& x : cases) {
    const GemmMatDesc a = describe<T>(nullptr, x.m, x.k, x.m),
                      b = describe<T>(nullptr, x.k, x.n, x.k);
    gemm_bufs bufs;
    initialize_buffers<T>(&a, &b, &blocking, &bufs);
    EXPECT_EQ(bufs.mb, x.mb);
    EXPECT_EQ(bufs.nb, x.nb);
    EXPECT_EQ(bufs.kb, x.kb);
    // One panel of A holds a tile's rows for each of the kb steps, and ld is the distance to the
    // next panel. For doubles with tiles of 12 rows and kb = 128 that is 1536 elements.
    EXPECT_EQ(bufs.a_panel.ld, tile_rows<T> * x.kb);
    EXPECT_EQ(get_bufs<T>(&bufs), 0);
    const auto place = [](const GemmMatDesc& panel) { return (intptr_t)panel.base; };
    // Panels do not start on a border: B lies 768 bytes behind a page border and A 1664 bytes
    // behind a 2 MiB one. Code that assumes page alignment of these bases would be wrong.
    EXPECT_EQ(place(bufs.b_panel) % 4096, 768);
    EXPECT_EQ(place(bufs.a_panel) % (2 << 20), 1664);
    // A begins only after the whole of B, which in the first case takes 24 * 128 * 8 = 24576
    // bytes.
    EXPECT_GE(place(bufs.a_panel), place(bufs.b_panel) + x.nb * x.kb * int64_t(sizeof(T)));
    // Step 2 of the line that opens the second panel: skip one whole panel of kb steps, then two
    // steps of the next. With 12 rows and kb = 128 this is 12 * 130 = 1560 elements from the base.
    EXPECT_EQ(bufs.a_panel.addr(2, tile_rows<T>, &bufs.a_panel),
              static_cast<T*>(bufs.a_panel.base) + tile_rows<T> * (x.kb + 2));
    // Releasing clears raw, so the second release through the record's own routine finds nothing
    // to free. The count of live blocks in the test below would show a mismatch.
    free_bufs<T>(&bufs);
    EXPECT_EQ(bufs.raw, nullptr);
    bufs.free(&bufs);
  }
}

TEST(GemmRecords, block_sizes_follow_from_the_product) {
  const int64_t before = qel_core_live_blocks();
  // Sizes are rounded up to whole tiles, so 3 rows become 12 and 7 columns become 8. A depth of
  // 301 is split almost evenly, with 151 for the larger part, while a short one of 40 still gets
  // 128.
  expect_blocks<double>({{3, 2000, 40, 12, 24, 128}, {9000, 7, 301, 5004, 8, 151}});
  expect_blocks<float>({{24, 1000, 48, 24, 384, 128}, {25, 1000, 47, 48, 24, 128}});
  expect_blocks<ComplexFloat>({{13, 191, 257, 24, 192, 129}});
  expect_blocks<ComplexDouble>({{6, 1, 384, 6, 2, 192}, {1, 200, 300, 6, 96, 150}});
  EXPECT_EQ(qel_core_live_blocks(), before);
}

TEST(GemmRecords, the_kind_of_a_thread_decides_the_mode) {
  const auto tile = [](const blk_info& x) { return std::pair(x.m_r, x.n_r); };
  // Only kinds 1 and 3 lead to a mode other than 2, and a kind as high as 9 is treated like 0.
  // Tile and rounding stay the same throughout.
  for (const auto& [kind, mode] : {std::pair{0, 2}, {1, 4}, {2, 2}, {3, 32}, {4, 2}, {9, 2}}) {
    const blk_info blocking = blocking_for<double>(kind);
    EXPECT_EQ(blocking.mode, mode);
    EXPECT_EQ(tile(blocking), std::pair(int64_t{12}, int64_t{4}));
    EXPECT_EQ(blocking.pack_round, 16);
  }
  EXPECT_EQ(tile(blocking_for<float>(5)), std::pair(int64_t{16}, int64_t{6}));
  EXPECT_EQ(tile(blocking_for<ComplexDouble>(5)), std::pair(int64_t{4}, int64_t{3}));
}

TEST(GemmRecords, a_packed_buffer_tells_where_its_panel_is) {
  const int64_t m = 30, k = 20;
  const GemmMatDesc a = describe<double>(nullptr, m, k, m), b = describe<double>(nullptr, k, 1, k);
  blk_info blocking = blocking_for<double>(0);
  // The scheme has to be set before initialize_buffers gets the blocking. The mode is set
  // afterwards, because initialize_buffers chooses one itself.
  blocking.buffer_scheme = blk_info::packed_scheme;
  gemm_bufs bufs;
  initialize_buffers<double>(&a, &b, &blocking, &bufs);
  bufs.mode = gemm_bufs::a_only;
  // The 30 rows are rounded up to 36 and the depth of 20 to 128, so the panel takes 36 * 128 * 8 =
  // 36864 bytes. The second number is a fixed extra that comes on top.
  EXPECT_EQ(bufs.size(&bufs), 36 * 128 * 8 + 6293248);
  ASSERT_EQ(bufs.get(&bufs), 0);
  const auto* header = static_cast<const int64_t*>(bufs.header);
  // The first word of the header is the distance from the header to the panel, counted in elements
  // and not in bytes. The second is the number of rows in a block.
  EXPECT_EQ(static_cast<const double*>(bufs.header) + header[0], bufs.a_panel.base);
  EXPECT_EQ(header[1], bufs.mb);
  bufs.free(&bufs);
  // For a mode it does not serve, get reports 1 instead of handing out memory.
  bufs.mode = 6;
  EXPECT_EQ(bufs.get(&bufs), 1);
}

// Several panels begin a page, single ones lie behind its start.
TEST(GemmRecords, every_mode_has_room_for_its_panels) {
  const int64_t before = qel_core_live_blocks(), none = -1;
  const GemmMatDesc a = describe<double>(nullptr, 30, 20, 30),
                    b = describe<double>(nullptr, 20, 10, 20);
  // Each case gives the buffer scheme, the mode, the number of panels and the expected place of A
  // and B within a page. A place of none means that the panel must have no base after get, as for
  // both panels in the mode named both.
  const struct {
    uint32_t scheme, mode;
    int64_t copies, a, b;
  } cases[] = {{0, gemm_bufs::a_only, 1, 1664, none}, {0, gemm_bufs::b_only, 1, none, 768},
               {0, gemm_bufs::many_b, 3, none, 0},    {2, gemm_bufs::a_only, 1, 1664, none},
               {2, gemm_bufs::b_only, 1, none, 768},  {2, gemm_bufs::both, 1, none, none},
               {2, gemm_bufs::many_b, 3, none, 0},    {2, gemm_bufs::many_a, 3, 0, none}};
  for (const auto& x : cases) {
    blk_info blocking = blocking_for<double>(0);
    blocking.buffer_scheme = x.scheme;
    gemm_bufs bufs;
    initialize_buffers<double>(&a, &b, &blocking, &bufs);
    // These values replace what initialize_buffers chose, so they must come after it and before
    // get.
    bufs.mode = x.mode, bufs.copies = x.copies;
    ASSERT_EQ(bufs.get(&bufs), 0);
    ASSERT_EQ(x.scheme ? bufs.carve(bufs.raw, &bufs) : 0, 0);  // the same block again
    for (const auto& [panel, place] : {std::pair{&bufs.a_panel, x.a}, {&bufs.b_panel, x.b}}) {
      ASSERT_EQ(panel->base != nullptr, place != none) << x.scheme << ' ' << x.mode;
      if (place == none) continue;
      EXPECT_EQ((intptr_t)panel->base % 4096, place) << x.scheme << ' ' << x.mode;
      const int64_t size = x.copies * panel->rows * panel->cols * panel->elem_size;
      // Writes to every byte of all copies, so a block that is too small is overrun here and not
      // later in some kernel.
      std::memset(panel->base, 1, size);
      // The end is measured from the start of the raw block, so it includes any gap before the
      // panel. It is compared with the promised size only where the scheme provides a size
      // routine.
      const int64_t end = (intptr_t)panel->base + size - (intptr_t)bufs.raw;
      EXPECT_TRUE(!bufs.size || end <= bufs.size(&bufs)) << x.mode;
    }
    bufs.free(&bufs);
  }
  EXPECT_EQ(qel_core_live_blocks(), before);
}

// The core library packs A itself and lets the driver do the rest; the sums are then not cut.
TEST(GemmRecords, the_driver_multiplies_with_an_a_that_is_packed) {
  Random random;
  const int64_t m = 29, n = 300, k = 500;
  Matrix<double> a(m, k, m, random), b(n, k, n, random), c(m, n, m);
  const GemmMatDesc a_block = describe(a.data(), m, k, m);
  // B is stored as n by k, but the descriptor gets the sizes of op(B), which is k by n. The
  // leading dimension remains that of the stored matrix.
  const GemmMatDesc b_block = describe(b.data(), k, n, n, Op::transpose);
  const GemmMatDesc c_block = describe(c.data(), m, n, m);
  GemmOpDesc<double> op{.alpha = 1, .beta = 0, .op = Operation::gemm};
  // A thread of kind 1 leads to buffers for B only, as checked below. The base of the A panel is
  // then the caller's to supply.
  const blk_info blocking = blocking_for<double>(1);
  kernel_info<double> info;
  initialize_kernel_info<double>(&op, &a_block, &b_block, nullptr, &blocking, &info);
  gemm_bufs bufs;
  initialize_buffers<double>(&a_block, &b_block, &blocking, &bufs);
  EXPECT_EQ(bufs.mode, gemm_bufs::b_only);
  // Left to itself the depth would be cut, as 301 is in the block size test. The change must
  // precede get, which receives nothing but bufs and so can learn the depth only there.
  bufs.kb = k;
  ASSERT_EQ(bufs.get(&bufs), 0);
  Array<double> panel(m * k);
  // This comes after get, so that getting memory for B cannot replace the caller's own panel.
  bufs.a_panel.base = panel.data();
  const double alpha = 2;
  // The factor 2 goes into the packed A, and op.alpha stays 1 so that it is not applied again.
  info.pack_a(&a_block, &bufs.a_panel, &alpha, nullptr);
  EXPECT_EQ(info.driver(&op, &a_block, &b_block, &c_block, &bufs, &info), 0);
  for (int64_t j = 0; j < n; ++j) {
    double sum = 0;
    // Row 3 lies in a full tile of 12 rows, and 300 columns are whole tiles of 4. Such a tile adds
    // all its steps to one sum, so a plain chain of fused steps gives the exact bits.
    for (int64_t p = 0; p < k; ++p) sum = fma(2 * a(3, p), b(j, p), sum);
    EXPECT_EQ(c(3, j), sum);
  }
  bufs.free(&bufs);
}

TEST(GemmRecords, codes_of_other_precisions_stand_for_gemm) {
  const GemmMatDesc a = describe<double>(nullptr, 5, 5, 5);
  const blk_info blocking = blocking_for<double>(0);
  // For doubles the record then carries the routines of a plain product, and the null triangle
  // driver tells a caller that no triangle is computed.
  for (int code : {2, 4, 6, 10, 11, 12, 13, 14, 15}) {
    const GemmOpDesc<double> op{.op = static_cast<Operation>(code)};
    kernel_info<double> info;
    initialize_kernel_info<double>(&op, &a, &a, nullptr, &blocking, &info);
    EXPECT_STREQ(info.name, "DGEMM");
    EXPECT_EQ(info.triangle_driver, nullptr);
  }
}

// Callers compute several parts of C with one descriptor. Only without memory it says what is left.
TEST(GemmRecords, a_triangle_leaves_the_descriptor_alone) {
  const int64_t n = 9, diagonal = 0;
  Random random;
  Matrix<double> a(n, n, n, random), c(n, n, n, random);
  const GemmMatDesc a_block = describe(a.data(), n, n, n), c_block = describe(c.data(), n, n, n);
  GemmOpDesc<double> op{.alpha = 1, .beta = 2, .op = Operation::syrk};
  const blk_info blocking = blocking_for<double>(0);
  kernel_info<double> info;
  initialize_kernel_info<double>(&op, &a_block, &a_block, nullptr, &blocking, &info);
  // No buffers are passed, so the driver has to get memory itself. That is what lets the refusal
  // below reach it.
  const auto run = [&] {
    return info.triangle_driver(&op, &a_block, &a_block, &c_block, &diagonal, nullptr, &info);
  };
  EXPECT_EQ(run(), 0);
  EXPECT_EQ(op.beta, 2);
  warnings_of(RefuseAllocation(1), [&] { EXPECT_EQ(run(), 2); });
  // After the refusal, a beta of 1 means that C has already been scaled by 2. A caller that
  // finishes the work from this record then adds only the product and does not scale a second
  // time.
  EXPECT_EQ(op.beta, 1);
}

// Neither does a solve whose B needs no scaling: threads may share one that cannot be written.
TEST(GemmRecords, a_solve_reads_a_descriptor_without_a_factor) {
  // A constant object with static storage may lie in memory that cannot be written, so even
  // storing an unchanged value could end the program. The driver takes a pointer to a mutable
  // record, hence the cast below.
  static constexpr GemmOpDesc<double> op{
      .alpha = 1, .uplo = 1, .diag = 1, .transb = 3, .op = Operation::trsm};
  const int64_t n = 30;
  Random random;
  Matrix<double> a(n, n, n), b(n, n, n, random);
  // A is twice the identity, so the solve must halve B exactly. The last row is checked because it
  // is solved after all others.
  a.fill([](int64_t i, int64_t j) { return 2. * (i == j); });
  const Matrix<double> before = b;
  const GemmMatDesc b_block = describe(b.data(), n, n, n),
                    a_block =
                        describe(a.data(), n, n, n, Op::none,
                                 GemmMatDesc::lower_triangle | GemmMatDesc::non_unit_diagonal);
  const blk_info blocking = blocking_for<double>(0);
  kernel_info<double> info;
  initialize_kernel_info<double>(&op, &a_block, &b_block, nullptr, &blocking, &info);
  // The solve works in place on B, so there is no C, and without buffers the driver looks after
  // its own memory.
  EXPECT_EQ(info.driver(const_cast<GemmOpDesc<double>*>(&op), &a_block, &b_block, nullptr, nullptr,
                        &info),
            0);
  EXPECT_EQ(b(n - 1, 0), before(n - 1, 0) / 2);
}

// How many sums the steps of whole groups of four go to in turn, for tiles of h by w elements.
// These orders are promised; they are not derived here.
struct Order {
  int64_t h, w;
  int sums;
};
// Tile sizes differ between precisions, so each has a table of its own. A size missing from its
// table, such as 4 by 2 for floats, counts as one sum in the test of mixed panels.
template <class T>
constexpr std::initializer_list<Order> orders;
template <>
constexpr std::initializer_list<Order> orders<float> = {
    {24, 4, 1}, {16, 2, 1}, {8, 4, 2}, {8, 2, 1}, {8, 1, 2}, {4, 4, 2}, {4, 1, 2},
    {2, 4, 2},  {2, 2, 1},  {2, 1, 2}, {1, 4, 1}, {1, 2, 1}, {1, 1, 2}};
template <>
constexpr std::initializer_list<Order> orders<double> = {
    {12, 4, 1}, {12, 1, 1}, {8, 4, 1}, {8, 1, 4}, {4, 4, 2}, {4, 2, 1}, {4, 1, 4},
    {2, 4, 1},  {2, 2, 1},  {2, 1, 2}, {1, 4, 2}, {1, 2, 2}, {1, 1, 2}};
template <>
constexpr std::initializer_list<Order> orders<ComplexFloat> = {{12, 2, 1}, {8, 2, 1}, {8, 1, 1},
                                                               {4, 2, 2},  {4, 1, 1}, {2, 2, 2},
                                                               {2, 1, 1},  {1, 2, 2}, {1, 1, 1}};
template <>
constexpr std::initializer_list<Order> orders<ComplexDouble> = {
    {6, 2, 1}, {6, 1, 1}, {4, 2, 1}, {4, 1, 1}, {2, 2, 2}, {2, 1, 1}, {1, 2, 2}, {1, 1, 1}};

// Rebuilds the rounding of a kernel. With k = 5 and two sums, terms 0 and 2 go to the first, 1 and
// 3 to the second, both are joined, and term 4 is added to the total. With k = 3 there is no whole
// group and everything goes straight to the total.
template <class R, class Term>
R sum_in_order(int64_t k, int sums, const Term& term) {
  R sum[4] = {};
  int64_t p = 0;
  for (; p < k / 4 * 4; ++p) sum[p % sums] = term(p, sum[p % sums]);
  // The pairing matters when four sums are in use, because another order of additions could round
  // differently. Sums not in use are zero here.
  R total = (sum[0] + sum[1]) + (sum[2] + sum[3]);
  for (; p < k; ++p) total = term(p, total);
  return total;
}

// The selectors x and y pick real parts from the elements, so for complex types each pairing of
// parts has its own ordered sum. Each step is fused, with a single rounding.
template <class T>
T product_in_order(const Matrix<T>& a, const Matrix<T>& b, int64_t i, int64_t j, int sums) {
  return sum_by_parts<T>([&](auto x, auto y) {
    return sum_in_order<Real<T>>(
        a.cols, sums, [&](int64_t p, Real<T> sum) { return fma(x(a(i, p)), y(b(p, j)), sum); });
  });
}

// A * B through the routines of a record.
template <class T>
Matrix<T> packed_product(const Matrix<T>& a, const Matrix<T>& b) {
  const int64_t m = a.rows, n = b.cols, k = a.cols;
  Matrix<T> c(m, n, m);
  const GemmMatDesc a_block = describe(a.data(), m, k, m);
  const GemmMatDesc b_block = describe(b.data(), k, n, k);
  const GemmMatDesc c_block = describe(c.data(), m, n, m);
  const GemmOpDesc<T> op{.op = Operation::gemm};
  const blk_info blocking = blocking_for<T>(0);
  kernel_info<T> info;
  initialize_kernel_info<T>(&op, &a_block, &b_block, nullptr, &blocking, &info);

  // Exactly m * k and k * n elements suffice, because leftover lines go into narrower panels and
  // are not padded to a full tile.
  Array<T> a_packed(m * k), b_packed(k * n);
  GemmMatDesc a_panel{.base = a_packed.data()}, b_panel{.base = b_packed.data()};
  // The zero is passed as beta, so that multiply overwrites C and what the matrix held before does
  // not count.
  const T one{1}, zero{};
  const int64_t diagonal = 0;
  info.pack_a(&a_block, &a_panel, &one, &diagonal);
  info.pack_b(&b_block, &b_panel, &one, &diagonal);
  // Packing fills in the sizes of the panel, with the steps k as its rows. multiply gets no sizes
  // of its own and depends on them.
  EXPECT_EQ(a_panel.rows, k);
  info.multiply(&one, &a_panel, &b_panel, &zero, &c_block, &diagonal);
  return c;
}

template <class T>
class GemmTile : public testing::Test {};
TYPED_TEST_SUITE(GemmTile, Precisions);

TYPED_TEST(GemmTile, adds_in_the_promised_order) {
  using T = TypeParam;
  Random random;
  for (const bool strict : {false, true}) {
    // Strict mode uses one sum for every tile, so the table applies only to the other mode.
    const WithMode mode(strict ? 0x10002 : 1);
    // The depths cover a product with no whole group of four (3), one group with a rest (5), and
    // nine groups with a rest (37).
    for (const auto [h, w, sums] : orders<T>)
      for (const int64_t k : {3, 5, 37}) {
        const int64_t n = w == tile_columns<T> ? 11 * w : w;  // whole panels also in company
        const Matrix<T> a(h, k, h, random), b(k, n, k, random), c = packed_product(a, b);
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < h; ++i)
            EXPECT_TRUE(same_bits(c(i, j), product_in_order(a, b, i, j, strict ? 1 : sums)))
                << h << 'x' << w << 'x' << k << " strict " << strict;
      }
  }
}

// The width of the panel that has row or column i of `count`; the widest have `full`.
int64_t panel_width(int64_t full, int64_t count, int64_t i) {
  int64_t end = count / full * full;
  if (i < end) return full;
  int64_t width = 16;
  while (i >= (end += count % full & width)) width /= 2;
  return width;
}

TYPED_TEST(GemmTile, keeps_the_order_of_its_panel_beside_others) {
  using T = TypeParam;
  Random random;
  for (const bool strict : {false, true}) {
    const WithMode mode(strict ? 0x10002 : 1);
    // These sizes leave rests of several widths: 7 rows of doubles are split into 4, 2 and 1,
    // whereas complex doubles have a full panel of 6 and one row.
    for (const int64_t m : {3, 5, 6, 7})
      for (const int64_t n : {1, 2, 3, 7}) {
        const int64_t k = 37;
        const Matrix<T> a(m, k, m, random), b(k, n, k, random), c = packed_product(a, b);
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < m; ++i) {
            const int64_t h = panel_width(tile_rows<T>, m, i),
                          w = panel_width(tile_columns<T>, n, j);
            const auto order = std::find_if(orders<T>.begin(), orders<T>.end(),
                                            [=](const Order& o) { return o.h == h && o.w == w; });
            // An element's order of sums depends on the panels it lies in and not on the size of
            // the whole product.
            const int sums = strict || order == orders<T>.end() ? 1 : order->sums;
            EXPECT_TRUE(same_bits(c(i, j), product_in_order(a, b, i, j, sums)))
                << m << 'x' << n << " at " << i << ',' << j << " strict " << strict;
          }
      }
  }
}

// The panels that triangular operations put together themselves must have this layout. Their lines
// are the rows of op(A) or the columns of op(B).
template <class T, class Pack>
void expect_panels(char operand, Op op, Pack pack) {
  Random random;
  // True if a line is a stored column, as for a transposed A or a plain B. It decides how x is
  // shaped and indexed below.
  const bool is_a = operand == 'A', across = is_a == is_transposed(op);
  const int64_t lines = 35, k = 19, full = is_a ? tile_rows<T> : tile_columns<T>;
  for (const int64_t ld : {lines, int64_t{128}})  // columns a multiple of 1 KiB apart go in parts
    for (const T factor : {T{1}, -T{1}, T{0.3}}) {
      Matrix<T> x(across ? k : lines, across ? lines : k, ld, random);
      // A zero shows how the sign is changed: negation turns it into -0, but subtracting it from
      // zero would not.
      x(3, 4) = T{};
      Array<T> packed(lines * k);
      GemmMatDesc panel{.base = packed.data()};
      const GemmMatDesc source = describe(x.data(), is_a ? lines : k, is_a ? k : lines, ld, op);
      pack(&source, &panel, &factor, nullptr);
      EXPECT_EQ(panel.rows, k);
      EXPECT_EQ(panel.cols, lines);
      int64_t at = 0;
      for (int64_t first = 0, width; first < lines; first += width) {
        width = panel_width(full, lines, first);
        for (int64_t p = 0; p < k; ++p)
          for (int64_t i = first; i < first + width; ++i) {
            const T stored = across ? x(p, i) : x(i, p);
            const T element = is_conjugated(op) ? conj(stored) : stored;
            // Factors of 1 and -1 must not be multiplied in. Every other factor is expected to
            // give the rounded product.
            const T want = is_one(factor)    ? element
                           : is_one(-factor) ? -element
                                             : rounded_product(element, factor);
            EXPECT_TRUE(same_bits(packed[at++], want))
                << operand << int(op) << ' ' << i << ' ' << p;
          }
      }
    }
}
TEST(GemmPack, panels_hold_the_scaled_operand_step_by_step) {
  expect_panels<double>('A', Op::none, qel_blas_avx2_dgemm_copyan);
  expect_panels<double>('A', Op::transpose, qel_blas_avx2_dgemm_copyat);
  expect_panels<double>('B', Op::none, qel_blas_avx2_dgemm_copybn);
  expect_panels<double>('B', Op::transpose, qel_blas_avx2_dgemm_copybt);
  expect_panels<ComplexDouble>('A', Op::none, qel_blas_avx2_zgemm_copyan);
  expect_panels<ComplexDouble>('A', Op::transpose, qel_blas_avx2_zgemm_copyat);
  expect_panels<ComplexDouble>('A', Op::conjugate_transpose, qel_blas_avx2_zgemm_copyac);
  expect_panels<ComplexDouble>('B', Op::none, qel_blas_avx2_zgemm_copybn);
  expect_panels<ComplexDouble>('B', Op::transpose, qel_blas_avx2_zgemm_copybt);
  expect_panels<ComplexDouble>('B', Op::conjugate_transpose, qel_blas_avx2_zgemm_copybc);
}

// Signs of zeros and infinite parts show whether parts were multiplied that need not be.
TEST(GemmPack, complex_factors_of_one_only_change_signs) {
  const double inf = std::numeric_limits<double>::infinity();
  const ComplexDouble x{-0.0, inf};
  const GemmMatDesc source = describe(&x, 1, 1, 1, Op::conjugate_transpose);
  const auto packed = [&](ComplexDouble factor) {
    ComplexDouble result;
    GemmMatDesc panel{.base = &result};
    qel_blas_avx2_zgemm_copybc(&source, &panel, &factor, nullptr);
    return result;
  };
  // The conjugate of x is (-0, -inf). A negative zero in the factor's imaginary part still lets it
  // count as one, so the element is just copied.
  EXPECT_TRUE(same_bits(packed({1, -0.0}), ComplexDouble{-0.0, -inf}));
  EXPECT_TRUE(same_bits(packed({-1, 0}), ComplexDouble{0.0, inf}));
  EXPECT_TRUE(std::isnan(packed({0.5, 0}).re));  // infinity times the zero part
  // A NaN is no zero, so this factor is not taken for one despite its real part.
  EXPECT_TRUE(std::isnan(packed({1, std::nan("")}).im));
}

}  // namespace
}  // namespace qel::test
